/*
 * Turns a tree of rules into one function built of smaller ones, so that what depends on the rules
 * alone is worked out once and not again for each client. `setRule` walks the tree through
 * `compile`: an expression becomes a test of the client's data, and a logical rule joins the tests
 * of its children. Groups and reports are looked up in the context during that walk and their
 * members are copied into the tests. A change to the rules or the context therefore has no effect
 * until `setRule` is called again.
 */
#include "smartgroups/rules/expression.h"

#include "runtime/names/platforms.h"

#include <QHostAddress>

#include <algorithm>
#include <bitset>

namespace {

using Predicate = ExpressionBuilder::Predicate;
using Client = const PerUserExpressionData&;
using TextOfClient = QString PerUserExpressionData::*;
using Codes = std::bitset<256>;
using enum ExpressionOperator::Type;

// For a rule that can't match. Unlike an empty predicate it counts as a part, so under All it
// makes the whole fail.
bool nobody(Client)
{
    return false;
}

// The tests take views of both texts, so the returned function has to own a copy of `value` for
// them to point into.
template <typename Test>
Predicate testOf(TextOfClient member, const QString& value, Test test)
{
    return [member, value, test](Client client) { return test(client.*member, value); };
}

// Texts are compared directly, without making a variant for each client; other values go through
// the operator's own `evaluate`. Both ways have to agree: equality and parts of a text respect
// case, the order of two texts doesn't.
Predicate compareText(TextOfClient member, const ExpressionOperator& comparison,
                      const QVariant& value)
{
    using Text = QStringView;
    constexpr auto kAnyCase = Qt::CaseInsensitive;
    const QString text = value.toString();
    // Empty texts, of which Qt has two kinds, are left to the operator as well.
    if (value.typeId() == QMetaType::QString && !text.isEmpty()) {
        switch (comparison.type) {
        case Is:
            return testOf(member, text, [](Text a, Text b) { return a == b; });
        case Contains:
            return testOf(member, text, [](Text a, Text b) { return a.contains(b); });
        case Begins:
            return testOf(member, text, [](Text a, Text b) { return a.startsWith(b); });
        case Ends:
            return testOf(member, text, [](Text a, Text b) { return a.endsWith(b); });
        case Less:
            return testOf(member, text, [](Text a, Text b) { return a.compare(b, kAnyCase) < 0; });
        case Greater:
            return testOf(member, text, [](Text a, Text b) { return a.compare(b, kAnyCase) > 0; });
        case LessOrEqual:
            return testOf(member, text, [](Text a, Text b) { return a.compare(b, kAnyCase) <= 0; });
        case GreaterOrEqual:
            return testOf(member, text, [](Text a, Text b) { return a.compare(b, kAnyCase) >= 0; });
        // These ask for a list, which a text isn't, so the operator itself answers below.
        case In:
        case NotIn:
            break;
        }
    }
    return [member, evaluate = comparison.evaluate, value](Client client) {
        return evaluate(client.*member, value);
    };
}

// The named choices stand for several codes or for a family; other numbers are taken as a single
// code.
QList<quint8> platformsOf(int code)
{
    switch (code) {
    case kAnyWindowsPlatform:
        return windowsPlatformCodes();
    case kAnyMacPlatform:
        return ppcMacPlatformCodes() + intelMacPlatformCodes();
    case kPpcMacPlatform:
        return ppcMacPlatformCodes();
    case kIntelMacPlatform:
        return intelMacPlatformCodes();
    case kSiliconMacPlatform:
        return {};
    default:
        // A single code must fit in a byte and not be 0, which marks clients of no known platform.
        // 7 gives {7}; 256 would become 0 as a byte, differs from it and gives nothing.
        return code > 0 && code == quint8(code) ? QList<quint8>{quint8(code)} : QList<quint8>();
    }
}

// The lists are resolved here once. The client's code is a byte, so it can't reach past the 256
// bits.
Predicate hasPlatform(int option)
{
    Codes codes;
    for (const quint8 code : platformsOf(option))
        codes.set(code);
    return [codes](Client client) { return codes[client.platform]; };
}

// A range covers both cases: option 4 accepts the types 1 to 3, option 2 just 2 to 2. Type 0, a
// client without such a device, is outside of each range, and options such as 0 or 5 match nobody.
Predicate hasDeviceType(int option)
{
    if (option < kIPad || option > kAnyIosDevice)
        return nobody;
    const int first = option == kAnyIosDevice ? kIPad : option;
    const int last = option == kAnyIosDevice ? kIPhone : option;
    return [first, last](Client client) {
        return client.iosDeviceType >= first && client.iosDeviceType <= last;
    };
}

// With a set of clients no other operator has a meaning.
template <typename IsIn>
Predicate membership(const ExpressionRule& rule, IsIn isIn)
{
    const ExpressionOperator::Type type = rule.expressionOperator().type;
    if (type != In && type != NotIn)
        return nobody;
    return [isIn, wanted = type == In](Client client) { return isIn(client) == wanted; };
}

// A missing key gives an empty value instead of an error. For a group or report that means no
// members: In then matches nobody and NotIn everybody.
template <typename Map>
typename Map::mapped_type valueIn(const Map& map, const typename Map::key_type& key)
{
    const auto found = map.find(key);
    return found == map.end() ? typename Map::mapped_type() : found->second;
}

// One entry in the group is enough for In, while NotIn needs all entries to be outside. A client
// without entries therefore passes NotIn.
Predicate isInDirectoryGroup(DirectoryEntries PerUserExpressionData::*entries,
                             const ExpressionRule& rule, const EvaluationContext& context)
{
    const DirectoryMembers members = valueIn(context.groupMembers, DirectoryGroup::namedBy(rule));
    return membership(rule, [entries, members](Client client) {
        return std::ranges::any_of(client.*entries,
                                   [&](quint32 entry) { return members.contains(entry); });
    });
}

// The ids of a report must be in ascending order in the context, as the binary search relies on it
// and nothing here sorts them.
Predicate isInReport(const ExpressionRule& rule, const EvaluationContext& context)
{
    const UcgIDVector ids =
        valueIn(context.reportResults, HashTaggedJsonQuery(rule.value().toMap()));
    return membership(rule, [ids](Client client) {
        return std::binary_search(ids.constData(), ids.constData() + ids.size(), client.ucgId);
    });
}

// The tests made here outlive the rule, so they hold copies of its value and no reference to it.
Predicate compileExpression(const ExpressionRule& rule, const EvaluationContext& context)
{
    const ExpressionOperator& comparison = rule.expressionOperator();
    switch (rule.field().type) {
    case ExpressionField::ClientName:
        return compareText(&PerUserExpressionData::name, comparison, rule.value());
    case ExpressionField::ClientComment:
        return compareText(&PerUserExpressionData::comment, comparison, rule.value());
    case ExpressionField::IpAddress:
        return compareText(&PerUserExpressionData::address, comparison, rule.value());
    case ExpressionField::IpSubnet:
        // Without an address a client is in no subnet.
        return [fits = compareText(&PerUserExpressionData::subnet, comparison, rule.value()),
                isNegated = comparison.type == NotIn](Client client) {
            // The operator would take the missing subnet for an empty text, which is less than "5"
            // and begins with an empty value.
            return client.subnet.isEmpty() ? isNegated : fits(client);
        };
    case ExpressionField::LegacyInventory:
        // The value of the rule is ignored. The truth value passed instead is no text, so the
        // operator's `evaluate` is used.
        return compareText(&PerUserExpressionData::name, comparison, false);
    // An option stands for a list of codes, whatever operator the rule names.
    case ExpressionField::Platform:
        return hasPlatform(rule.value().toInt());
    case ExpressionField::DeviceType:
        return hasDeviceType(rule.value().toInt());
    case ExpressionField::LdapUser:
        return isInDirectoryGroup(&PerUserExpressionData::ldapUserEntries, rule, context);
    case ExpressionField::LdapComputer:
        return isInDirectoryGroup(&PerUserExpressionData::ldapComputerEntries, rule, context);
    case ExpressionField::Report:
        return isInReport(rule, context);
    }
    return nobody;
}

// Empty for a rule that asks nothing; the logical rule above it then doesn't count it.
Predicate compile(const Rule* rule, const EvaluationContext& context)
{
    // Both casts give null for a null rule, so a missing root or child ends as an empty predicate.
    if (const auto* expression = dynamic_cast<const ExpressionRule*>(rule))
        return compileExpression(*expression, context);
    const auto* const logical = dynamic_cast<const LogicalRule*>(rule);
    if (!logical)
        return {};
    std::vector<Predicate> parts;
    for (const RulePtr& child : logical->children()) {
        if (Predicate part = compile(child.get(), context))
            parts.push_back(std::move(part));
    }
    // A single part needs no wrapper, since All and Any agree on it: All of A and an empty Any is
    // just A. With no parts the result must stay empty, or an empty All would match everybody.
    if (parts.size() < 2)
        return parts.empty() ? Predicate() : std::move(parts.front());
    // The first part that fails decides for All, the first that holds for Any.
    const bool decisive = logical->logicalOperator().type == LogicalOperator::Any;
    return [parts = std::move(parts), decisive](Client client) {
        for (const Predicate& part : parts) {
            if (part(client) == decisive)
                return decisive;
        }
        // No part was decisive: under All each one held, under Any none did.
        return !decisive;
    };
}

} // namespace

void PerUserExpressionData::setAddress(const QHostAddress& ipAddress)
{
    const quint32 number = ipAddress.toIPv4Address(); // 0 is none
    address = number ? ipAddress.toString() : QString();
    subnet = number ? QString::number(number >> 8 & 0xff) : QString();
}

// The key under which a group's members are found in the context. The name is compared exactly,
// case included, so whoever fills the context should take the key from here. Data types other than
// RecursiveGroup count as direct.
DirectoryGroup DirectoryGroup::namedBy(const ExpressionRule& rule)
{
    return {rule.value().toString(), rule.dataType().type == ExpressionDataType::RecursiveGroup};
}

// Replaces the earlier tree even when the new one is empty. The assignment isn't guarded, so no
// thread may be in `evaluate` meanwhile.
bool ExpressionBuilder::setRule(const Rule* root, const EvaluationContext& context)
{
    m_tree = compile(root, context);
    return bool(m_tree);
}
