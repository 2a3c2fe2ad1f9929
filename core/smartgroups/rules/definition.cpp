/*
 * Turns smart group definitions into rule trees and back. When reading,
 * deserializeSmartGroupDefinition picks the JSON or the legacy reader; the JSON one checks the
 * document, then builds one logical rule with a flat list of expression rules. Each expression
 * goes through makeStoredRule, which checks its names before its qualifier is decoded. Writing
 * goes the opposite way and stores keys, not internal values, wherever a field has options. What
 * can't be read gives null, or a logical rule marked incomplete if it was just one of the
 * expressions.
 */
#include "smartgroups/rules/definition.h"

#include "rest/json.h"
#include "runtime/log.h"
#include "smartgroups/rules/definition_readers.h"

#include <QJsonArray>
#include <QJsonDocument>

namespace {

constexpr int kVersion = 2;
constexpr QLatin1StringView kDocumentType("smart_group");

QVariant decodeOptionsValue(const ExpressionField& field, const QString& key)
{
    const QVariant value = field.optionForKey(key).value;
    if (!value.isValid())
        logMessage(kLogFatal,
                   "[%1] Error parsing smart group. Could not find option name \"%2\". Smart group "
                   "will be incomplete.",
                   __func__, key);
    return value;
}

// The order counts: a field with options is decoded by its key, whatever else it is. For a
// directory field the first element of the list is kept, so {dn, name} becomes dn, and an empty
// list an empty string.
QVariant decodeQualifier(const ExpressionField& field, const QVariant& qualifier)
{
    if (field.options)
        return decodeOptionsValue(field, qualifier.toString());
    if (field.isDirectoryField())
        return qualifier.toStringList().value(0);
    if (field.type != ExpressionField::Report)
        return qualifier;
    HashTaggedJsonQuery query(qualifier.toMap());
    const qulonglong hash = query.updateHash();
    // The hash is computed anew from the stored query, and replaces one that came with it.
    query.jsonQuery.insert(QStringLiteral("hash"), hash);
    return query.jsonQuery;
}

// Keeps the text beside the row, because a row that wasn't found can't tell its name for the log.
template <typename Row>
Named<Row> named(const QJsonValue& key)
{
    return {Row::forKey(key.toString()), key.toString()};
}

RulePtr deserializeExpressionRule(const QJsonObject& object)
{
    const auto rule = makeStoredRule(named<ExpressionField>(object["source"]),
                                     named<ExpressionDataType>(object["data_type"]),
                                     named<ExpressionOperator>(object["operator"]), "name");
    // The qualifier can't be decoded earlier, since its meaning depends on the field of the
    // finished rule.
    if (rule)
        rule->setValue(decodeQualifier(rule->field(), object["qualifier"].toVariant()));
    return rule;
}

RulePtr deserializeLogicalRule(const QJsonObject& object)
{
    const auto logic = named<LogicalOperator>(object["logic"]);
    if (!logic.row) {
        logMessage(kLogFatal, "[%1] Unknown logical operator name: %2. Invalid logical rule.",
                   __func__, logic.as);
        return nullptr;
    }
    const auto rule = std::make_shared<LogicalRule>(logic.row->type);
    for (const QJsonValue element : object["expressions"].toArray()) {
        if (const RulePtr child = deserializeExpressionRule(element.toObject())) {
            rule->appendChild(child);
            continue;
        }
        // A bad expression doesn't discard the rest, but it must leave this mark: under a logic
        // that demands all expressions, a missing one would let more devices match.
        rule->isIncomplete = true;
        logMessage(kLogWarn,
                   "[%1] Failed to construct a child rule from json. The corresponding "
                   "LogicalRule will be incomplete.",
                   __func__);
    }
    return rule;
}

RulePtr readJsonDefinition(const QByteArray& definition)
{
    // Gives a null rule of the right type, so each check below can log and leave in one statement.
    const auto refuse = [](const char* text, const auto&... values) {
        logMessage(kLogFatal, text, "deserialize", values...);
        return RulePtr();
    };
    QJsonParseError error;
    const QJsonObject document = QJsonDocument::fromJson(definition, &error).object();
    if (error.error != QJsonParseError::NoError)
        return refuse("[%1] Could not decode JSON with smart group definition: %2",
                      error.errorString());
    if (document["type"].toString() != kDocumentType)
        return refuse("[%1] The JSON document does not contain a smart group definition.");
    // A missing version reads as 0 and is refused like any other that isn't 2.
    if (const int version = document["version"].toInt(); version != kVersion)
        return refuse("[%1] Unsupported smart group definition format version %2. The minimum "
                      "supported version is %3 and the current version is %4.",
                      version, kVersion, kVersion);
    const QJsonObject criteria = document["criteria"].toObject();
    if (criteria.isEmpty())
        return refuse("[%1] The smart group definition lacks a criteria.");
    return deserializeLogicalRule(criteria);
}

// The counterpart of deserializeExpressionRule; the four names must stay the same in both. A value
// with options is stored by its key, which decodeOptionsValue looks up again.
QJsonObject serializeExpressionRule(const ExpressionRule& rule)
{
    const ExpressionField& field = rule.field();
    return {{"source", field.key},
            {"data_type", rule.dataType().key},
            {"operator", rule.expressionOperator().key},
            {"qualifier", field.options ? QJsonValue(field.optionForValue(rule.value()).key)
                                        : QJsonValue::fromVariant(rule.value())}};
}

QJsonObject serializeLogicalRule(const LogicalRule& rule)
{
    // The reader takes every element for an expression rule, so a nested logical rule couldn't be
    // read back. It is logged and left out, while the others are still written.
    QJsonArray expressions;
    for (const RulePtr& child : rule.children()) {
        if (const auto* expression = dynamic_cast<const ExpressionRule*>(child.get()))
            expressions.append(serializeExpressionRule(*expression));
        else
            logMessage(kLogFatal,
                       "[%1] Invalid smart group definition. Nested logical rules are currently "
                       "not supported. These will be skipped while saving the smart group and will "
                       "therefore be missing.",
                       __func__);
    }
    return {{"logic", rule.logicalOperator().key}, {"expressions", expressions}};
}

} // namespace

// The three rows must be found before the data type is checked against the field, since that check
// dereferences them. operatorsBy serves the log text alone: "name" gives "Unknown expression
// operator name: ...".
std::shared_ptr<ExpressionRule> makeStoredRule(const Named<ExpressionField>& field,
                                               const Named<ExpressionDataType>& dataType,
                                               const Named<ExpressionOperator>& comparison,
                                               const char* operatorsBy)
{
    const auto refuse = [](const char* text, const auto&... values) {
        logMessage(kLogFatal, "[deserializeExpressionRule] %1. Invalid expression rule.",
                   fillText(text, values...));
        return nullptr;
    };
    if (!field.row)
        return refuse("Unknown field type: %1", field.as);
    if (!dataType.row)
        return refuse("Unknown data type: %1", dataType.as);
    if (!comparison.row)
        return refuse("Unknown expression operator %1: %2", operatorsBy, comparison.as);
    if (!field.row->isDataTypeAllowed(dataType.row->type))
        return refuse("The data type \"%1\" is not allowed for field type \"%2\"",
                      dataType.row->key, field.row->displayName());
    const auto rule = std::make_shared<ExpressionRule>(field.row->type, comparison.row->type);
    rule->applyDataType(dataType.row->type);
    return rule;
}

RulePtr deserializeSmartGroupDefinition(const QByteArray& definition, bool flag)
{
    if (definition.isEmpty())
        return nullptr;
    // The very first byte decides the format: a brace means JSON, and anything else goes to the
    // legacy reader. Null comes back for an empty definition as well as for one that was refused.
    const RulePtr root = definition.startsWith('{') ? readJsonDefinition(definition)
                                                    : readLegacyDefinition(definition);
    if (root)
        root->flag = flag;
    return root;
}

QByteArray serializeSmartGroupDefinition(const Rule* root)
{
    // The cast also gives null when root is null. The empty result then reads back as no rule at
    // all.
    const auto* const logical = dynamic_cast<const LogicalRule*>(root);
    if (!logical) {
        logMessage(kLogFatal,
                   "[%1] Invalid smart group definition. The smart group lacks a top-level logical "
                   "rule (all/any). As a result, the saved smart group will contain no rules.",
                   "serialize");
        return {};
    }
    return toJsonBytes({{"type", kDocumentType},
                        {"version", kVersion},
                        {"criteria", serializeLogicalRule(*logical)}});
}

// Matches when the computer or the user is in the directory group, as the root is Any. Both rules
// hold the list {dn, name}, and it is written out whole, so the name stays in the stored text
// although decodeQualifier keeps just the first element for a directory field.
QByteArray directoryGroupDefinition(const QString& dn, const QString& name)
{
    const QStringList group{dn, name};
    const auto computers = std::make_shared<ExpressionRule>(ExpressionField::LdapComputer,
                                                            ExpressionOperator::In, group);
    computers->applyDataType(ExpressionDataType::DirectGroup);
    LogicalRule root(LogicalOperator::Any);
    root.appendChild(computers);
    root.appendChild(
        std::make_shared<ExpressionRule>(ExpressionField::LdapUser, ExpressionOperator::In, group));
    return serializeSmartGroupDefinition(&root);
}
