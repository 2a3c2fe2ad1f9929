#include "runtime/log.h"
#include "smartgroups/rules/definition.h"
#include "smartgroups/rules/expression.h"
#include "smartgroups/rules/rule_model.h"
#include "support/smart_groups.h"

#include <QHostAddress>
#include <QTemporaryDir>

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

// What has been logged since the last call.
std::string takeLog()
{
    static const QTemporaryDir folder;
    static QFile file(folder.filePath("log"));
    if (!file.isOpen()) {
        setupLogging(file.fileName(), kLogInfo, false, "test");
        file.open(QIODevice::ReadOnly | QIODevice::Unbuffered);
    }
    return file.readAll().toStdString();
}

template <typename... Values>
QByteArray streamed(const Values&... values)
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream.setVersion(QDataStream::Qt_4_0);
    (stream << ... << values);
    return bytes;
}

QByteArray legacyRule(int field, int dataType, const QVariant& value, int comparison)
{
    return streamed(QString("ExpressionRule"), qint16(field), qint16(dataType), value,
                    qint32(comparison));
}

QByteArray legacyLogic(int logic, const QByteArrayList& children)
{
    return streamed(QString("LogicalRule"), qint32(children.size())) + children.join() +
           streamed(qint32(logic));
}

QByteArray legacy(const QByteArray& root)
{
    return '\1' + root;
}

QByteArray nested(int levels, QByteArray rule)
{
    while (--levels > 0)
        rule = legacyLogic(1, {rule});
    return legacy(rule);
}

const QByteArray kBeginsWithLab = legacyRule(0, 0, "LAB", 3);
const QVariantMap kQuery{{"name", "old"}, {"criteria", QVariantList{1, QStringList{"a"}}}};

std::vector<PerUserExpressionData> clients()
{
    std::vector<PerUserExpressionData> all(6);
    const auto set = [&](ucgid_t id, const char* name, const char* comment, char platform,
                         const char* address) -> PerUserExpressionData& {
        PerUserExpressionData& client = all[id - 1];
        client.ucgId = id;
        client.name = name;
        client.comment = comment;
        client.platform = quint8(platform);
        client.setAddress(QHostAddress(QString(address)));
        return client;
    };
    set(1, "LAB-01", "room 10", 'z', "192.168.10.25").ldapUserEntries = {50, 51};
    set(2, "lab-02", "10", '3', "10.0.0.7").ldapComputerEntries = {52};
    set(3, "Server", "9", 'g', "0.0.0.0").ldapUserEntries = {52};
    set(4, "Pad", nullptr, 0, nullptr).iosDeviceType = kIPad;
    set(5, "Phone", nullptr, 0, nullptr).iosDeviceType = kIPhone;
    set(6, "a", "", 0, nullptr); // an Android device
    return all;
}

// The ids of those that match, written one after the other.
std::string matches(const QByteArray& definition)
{
    const RulePtr root = deserializeSmartGroupDefinition(definition);
    EvaluationContext context;
    context.groupMembers = {{{"cn=staff", true}, DirectoryMembers({51, 52})},
                            {{"cn=staff", false}, DirectoryMembers({52, 9000})}};
    for (const HashTaggedJsonQuery& query : inventoryQueriesOf(root.get())) {
        if (query.jsonQuery["name"] != "unanswered")
            context.reportResults[query] = {2, 5, 77};
    }
    ExpressionBuilder builder;
    builder.setRule(root.get(), context);
    std::string ids;
    for (const PerUserExpressionData& client : clients()) {
        if (builder.evaluate(client))
            ids += std::to_string(client.ucgId);
    }
    return ids;
}

} // namespace

TEST(Rules, EveryFieldAndOperatorInBothForms)
{
    const char* const direct = "ldap_group_specifier_non_recursive";
    const struct {
        QJsonObject rule;
        const char* matches;
    } cases[] = {
        {rule("client_name", "is", "LAB-01"), "1"},
        {rule("client_name", "is", "lab-01"), ""},
        {rule("client_name", "contains", "ab-"), "2"},
        {rule("client_name", "begins", "P"), "45"},
        {rule("client_name", "ends", "e"), "5"},
        {rule("client_name", "<", "Lab-02"), "16"},
        {rule("client_name", "<=", "Lab-02"), "126"},
        {rule("client_name", ">", "pad"), "35"},
        {rule("client_name", ">=", "pad"), "345"},
        {rule("client_name", "in", QJsonArray{"Pad", "server"}), "4"},
        {rule("client_name", "in_not", QJsonArray{"Pad", "Server"}), "1256"},
        {rule("client_name", "in", "a"), ""}, // a text is no list of characters
        {rule("client_name", "in_not", "a"), "123456"},
        {rule("client_comment", "is", ""), "456"}, // NULL or empty
        {rule("client_comment", "begins", ""), "123456"},
        {rule("client_comment", "contains", "10"), "12"},
        {rule("client_comment", "contains", 10), "12"},
        {rule("client_comment", "<", "9"), "2456"}, // as texts
        {rule("client_comment", "<", 10), "3"},     // as numbers, which come before all texts
        {rule("client_platform", "is", "W"), "1"},
        {rule("client_platform", "is", "x"), "23"},
        {rule("client_platform", "is", "i"), "2"},
        {rule("client_platform", "is", "X"), "3"},
        {rule("client_platform", "is", "z"), "1"},
        {rule("client_platform", "is", "D"), ""},
        {rule("client_platform", "contains", "z"), "1"},
        {rule("client_platform", "is", "?"), ""},
        {rule("ios_device_type", "is", "ipad"), "4"},
        {rule("ios_device_type", "is", "ipod"), ""},
        {rule("ios_device_type", "is", "iphone"), "5"},
        {rule("ios_device_type", "is", "any_ios"), "45"},
        {rule("ios_device_type", "is", "watch"), ""},
        {rule("client_ip", "is", "0.0.0.0"), ""}, // that is none
        {rule("client_ip", "begins", "192.168."), "1"},
        {rule("client_ip", "contains", "10."), "12"},
        {rule("client_ip", "ends", ".7"), "2"},
        {rule("client_subnet", "is", "10"), "1"},
        {rule("client_subnet", "is", "0", "ip"), "2"},
        {rule("client_subnet", "contains", "a"), ""},
        {rule("client_subnet", "begins", ""), "12"},
        {rule("client_subnet", "ends", "0"), "12"},
        {rule("client_subnet", "in", QJsonArray{"10", ""}), "1"},
        {rule("client_subnet", "in_not", QJsonArray{"10", ""}), "23456"},
        {rule("ldap_user", "in", "cn=staff"), "13"},
        {rule("ldap_user", "in", "cn=staff", direct), "3"},
        {rule("ldap_user", "in_not", "cn=staff"), "2456"},
        {rule("ldap_user", "begins", "cn=staff"), ""},
        {rule("ldap_user", "in", ""), ""},
        {rule("ldap_computer", "in", QJsonArray{"cn=staff", "Staff"}, direct), "2"},
        {rule("ldap_computer", "in", "CN=staff"), ""},
        {inReport("some"), "25"},
        {inReport("unanswered"), ""},
        {rule("legacy_inventory", "in", "Pad"), ""},
    };
    for (const auto& [stored, expected] : cases) {
        const QByteArray json = allOf({stored});
        SCOPED_TRACE(json.constData());
        EXPECT_EQ(matches(json), expected);

        const RulePtr root = deserializeSmartGroupDefinition(json);
        EXPECT_EQ(matches(serializeSmartGroupDefinition(root.get())), expected);
        const ExpressionRule* const read = collectExpressionRules(root.get()).value(0);
        ASSERT_TRUE(read);
        EXPECT_EQ(matches(legacy(legacyRule(read->field().type, read->dataType().type,
                                            read->value(), read->expressionOperator().type))),
                  expected);
    }
}

TEST(Rules, AreCombined)
{
    const QJsonObject isMac = rule("client_platform", "is", "x");
    const QJsonObject hasDash = rule("client_name", "contains", "-");
    const QByteArray isPhone = legacyRule(8, 4, 3, 1);
    const std::pair<QByteArray, const char*> cases[] = {
        {allOf({isMac, hasDash}), "2"},
        {anyOf({isMac, hasDash, inReport("some")}), "1235"},
        {allOf({}), ""},
        {anyOf({}), ""},
        {allOf({rule("hostname", "is", "x"), hasDash}), "12"},
        {allOf({rule("hostname", "is", "x")}), ""},
        {legacy(legacyLogic(
             0, {kBeginsWithLab, legacyLogic(1, {isPhone, legacyRule(9, 5, kQuery, 0)})})),
         "15"},
        {legacy(legacyLogic(1, {legacyLogic(0, {}), isPhone})), "5"},
        {legacy(legacyLogic(1, {legacyLogic(1, {})})), ""},
        {legacy(legacyLogic(1, {legacyRule(42, 0, "x", 1), isPhone})), "5"},
        {legacy(legacyRule(2, 4, 0, 1)), ""}, // not those without a platform
        {legacy(legacyRule(8, 4, 7, 1)), ""},
        {nested(100, kBeginsWithLab), "1"},
    };
    for (const auto& [definition, expected] : cases)
        EXPECT_EQ(matches(definition), expected) << definition.toPercentEncoding().constData();
}

TEST(Rules, ValuesOfDifferentTypesHaveAnOrder)
{
    const auto isLess = [](const QVariant& left, const QVariant& right) {
        return variantLessThan(left, right, Qt::CaseInsensitive, true);
    };
    const QDate day(2024, 1, 6);
    const std::pair<QVariant, QVariant> ascending[] = {
        {"abc", "ABD"},
        {"10", "9"},
        {9, " 10 "},
        {-1, 2u},
        {1.5, 2.5},
        {false, true},
        {0, true},
        {"x", QVariant()},
        {" 2024-01-05 ", day},
        {day, "2024-01-06T00:00:01"},
        {day, day.addDays(1).startOfDay()},
        {QDate(), day},
        {day, "no date"},
        {QTime(1, 0), QTime(2, 0)},
    };
    for (const auto& [left, right] : ascending) {
        SCOPED_TRACE((left.toString() + " < " + right.toString()).toStdString());
        EXPECT_TRUE(isLess(left, right));
        EXPECT_FALSE(isLess(right, left));
    }
    EXPECT_FALSE(isLess("ABC", "abc") || isLess("abc", "ABC"));
}

TEST(Definitions, BadOnesAreRefusedWithTheirReason)
{
    const auto changed = [](const char* from, const char* to) {
        return allOf({}).replace(from, to);
    };
    const QByteArray whole = legacy(legacyLogic(1, {kBeginsWithLab}));
    const QByteArray ruleHead = streamed(QString("ExpressionRule"), qint16(0), qint16(0));
    const char* const ends = "End of stream reached before the rule could be constructed.";
    const std::pair<QByteArray, const char*> cases[] = {
        {"{", "[deserialize] Could not decode JSON with smart group definition: "},
        {changed("smart_group", "report"),
         "[deserialize] The JSON document does not contain a smart group definition."},
        {changed(":2", ":\"2\""), "Unsupported smart group definition format version 0. The "
                                  "minimum supported version is 2 and the current version is 2."},
        {changed("criteria", "other"), "The smart group definition lacks a criteria."},
        {changed("all", "ALL"),
         "[deserializeLogicalRule] Unknown logical operator name: ALL. Invalid logical rule."},
        {legacy(legacyLogic(2, {})), "Unknown logical operator type: 2. Invalid logical rule."},
        {legacy(legacyRule(10, 0, "", 1)), "Unknown field type: 10. Invalid expression rule."},
        {legacy(legacyRule(0, 6, "", 1)), "Unknown data type: 6. Invalid expression rule."},
        {legacy(legacyRule(0, 0, "", 9)), "Unknown expression operator type: 9."},
        {whole.chopped(4), ends},
        {legacy(kBeginsWithLab.chopped(1)), ends},
        {legacy(streamed(QString("LogicalRule"), qint32(-1)) + kBeginsWithLab), ends},
        {legacy(ruleHead + streamed(quint32(9), quint32(0xfffffff0))), ends},
        {nested(101, kBeginsWithLab), "more than 100 levels"},
        {legacy(legacyLogic(0, {kBeginsWithLab, nested(100, kBeginsWithLab).mid(1)})),
         "more than 100 levels"},
        {legacy(ruleHead + streamed(quint32(9), quint32(1)).repeated(200'000)),
         "more than 100 levels"},
        {legacy(ruleHead + streamed(quint32(127), "QObject*", qint32(1))), "unknown type 127"},
    };
    takeLog();
    for (const auto& [definition, reason] : cases) {
        EXPECT_FALSE(deserializeSmartGroupDefinition(definition)) << reason;
        EXPECT_THAT(takeLog(), HasSubstr(reason));
    }
    EXPECT_FALSE(deserializeSmartGroupDefinition({}));
    EXPECT_FALSE(deserializeSmartGroupDefinition(' ' + allOf({})));
    EXPECT_EQ(takeLog(), "");
    for (qsizetype size = 1; size < whole.size(); ++size)
        EXPECT_FALSE(deserializeSmartGroupDefinition(whole.left(size))) << size;
}

TEST(Definitions, BadRulesAreLeftOutWithTheirReason)
{
    const std::pair<QJsonObject, const char*> cases[] = {
        {rule("hostname", "is", "x"), "Unknown field type: hostname"},
        {rule("client_name", "is", "x", "text"), "Unknown data type: text"},
        {rule("client_name", "IS", "x"), "Unknown expression operator name: IS"},
        {rule("ldap_user", "in", "x", "string"),
         "The data type \"string\" is not allowed for field type \"LDAP User\""},
        {{{"logic", "any"}}, "Unknown field type: "},
    };
    takeLog();
    for (const auto& [bad, reason] : cases) {
        EXPECT_EQ(matches(allOf({bad, rule("client_name", "is", "Pad")})), "4");
        const std::string log = takeLog();
        EXPECT_THAT(log, HasSubstr(std::string("[deserializeExpressionRule] ") + reason +
                                   ". Invalid expression rule."));
        EXPECT_THAT(log, HasSubstr("Failed to construct a child rule from json."));
    }
    deserializeSmartGroupDefinition(allOf({rule("client_platform", "is", "?")}));
    EXPECT_THAT(takeLog(), HasSubstr("Could not find option name \"?\"."));
}

TEST(Definitions, AreWrittenAsJson)
{
    EXPECT_EQ(directoryGroupDefinition("cn=a", "A"),
              R"({"criteria":{"expressions":[{"data_type":"ldap_group_specifier_non_recursive",)"
              R"("operator":"in","qualifier":["cn=a","A"],"source":"ldap_computer"},)"
              R"({"data_type":"ldap_group_specifier_recursive","operator":"in",)"
              R"("qualifier":["cn=a","A"],"source":"ldap_user"}],"logic":"any"},)"
              R"("type":"smart_group","version":2})");

    takeLog();
    const RulePtr root = deserializeSmartGroupDefinition(
        legacy(legacyLogic(1, {legacyRule(2, 4, int('W'), 1), legacyLogic(0, {kBeginsWithLab})})));
    EXPECT_EQ(serializeSmartGroupDefinition(root.get()),
              allOf({rule("client_platform", "is", "W")}));
    EXPECT_THAT(takeLog(), HasSubstr("Nested logical rules are currently not supported."));
    EXPECT_EQ(serializeSmartGroupDefinition(collectExpressionRules(root.get())[0]), "");
    EXPECT_THAT(takeLog(), HasSubstr("lacks a top-level logical rule"));
}

TEST(Rules, DescribeThemselvesAndNameTheirQueries)
{
    const RulePtr root = deserializeSmartGroupDefinition(legacy(legacyLogic(
        1, {legacyRule(0, 0, "LAB", 1), legacyRule(2, 4, 87, 1), legacyRule(9, 5, kQuery, 0)})));
    EXPECT_EQ(root->toString().toStdString(),
              "Logical (AND), with 3 children\r\n"
              "Client Name equals Text Literal (value=LAB num items 1)\r\n"
              "Client OS Platform equals Text Replacement ID (value=87, length of value=2)\r\n"
              R"(Report in Query (query is {"criteria":[1,["a"]],"name":"old"}))");

    const RulePtr twice =
        deserializeSmartGroupDefinition(anyOf({inReport("a"), inReport("b"), inReport("a")}));
    const UniqueJsonQueries queries = inventoryQueriesOf(twice.get());
    ASSERT_EQ(queries.size(), 2u);
    EXPECT_EQ(queries.begin()->jsonQuery["hash"].toULongLong(), queries.begin()->hash);
}

TEST(Rules, AreEditedThroughTheirModel)
{
    const auto named = [](const char* name) {
        return std::make_shared<ExpressionRule>(ExpressionField::ClientName,
                                                ExpressionOperator::Ends, name);
    };
    RuleModel model;
    const auto names = [&] {
        QString all;
        for (int row = 0; row < model.rowCount(); ++row) {
            const auto* rule = dynamic_cast<ExpressionRule*>(model.ruleFor(model.index(row, 0)));
            all += rule ? rule->value().toString() : "*";
        }
        return all;
    };
    const auto inner = std::make_shared<LogicalRule>();
    inner->appendChild(named("x"));
    const auto first = named("a");
    for (const RulePtr& rule : QList<RulePtr>{first, inner, named("c")})
        model.appendRule(rule);
    EXPECT_EQ(model.parent(model.index(0, 0, model.index(1, 0))), model.index(1, 0));
    EXPECT_FALSE(model.parent(model.index(1, 0)).isValid());
    EXPECT_FALSE(model.removeRows(2, 2));
    EXPECT_FALSE(model.replaceRule({}, named("z")));
    EXPECT_TRUE(model.replaceRule(model.index(0, 0), named("b")));
    EXPECT_TRUE(model.replaceRule(model.index(2, 0), named("d")));
    EXPECT_EQ(names(), "b*d");
    EXPECT_FALSE(first->parent());
    model.removeRule(inner.get());
    model.removeRule(first.get());
    EXPECT_EQ(names(), "bd");

    first->setField(ExpressionField::Platform);
    EXPECT_EQ(first->value(), "a");
    EXPECT_EQ(first->expressionOperator().type, ExpressionOperator::Is);
    first->setField(ExpressionField::LdapUser);
    EXPECT_FALSE(first->value().isValid());
    EXPECT_EQ(first->expressionOperator().type, ExpressionOperator::In);
    EXPECT_EQ(ExpressionField::availableFields().size(), 9);
}
