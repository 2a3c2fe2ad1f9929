/*
 * Checks that a stored query survives the way from a map into Query and back, and what makes a
 * query valid. The fixture rebuilds the component registry with a single component, Client, before
 * each of its tests; a "*" column is expanded from there. Several tests begin with the same stored
 * query and alter a copy of it. The last two tests need no registry and cover the defaults of
 * ScheduleData and the sizes of the permission key sets.
 */
#include "inventory/query.h"
#include "peers/permission_key_sets.h"
#include "peers/schedule_data.h"

#include <QJsonDocument>

#include <gtest/gtest.h>

namespace {

QVariantMap fromJson(const char* json)
{
    return QJsonDocument::fromJson(json).toVariant().toMap();
}

// The criteria form a tree: an "and" of a criterion, an "or" group with two more, and a last
// criterion. Keys such as "not" and "unit" stand on some criteria only, and the way back must
// neither add nor lose them.
const char* const kStoredQuery = R"({
    "main_component": "Client", "name": "Old Macs", "sort_order": "desc", "sort_column": "Client.name",
    "options": {"include_archived_clients": true},
    "fields": [{"component": "Client", "column": "name", "display_name": "Device"},
               {"component": "Client", "column": "*"},
               {"component": "Client", "column": "age"}],
    "criteria": {"logic": "and", "expressions": [
        {"component": "Client", "column": "name", "operator": "is", "qualifier": "a", "not": true},
        {"logic": "or", "expressions": [
            {"component": "Client", "column": "age", "operator": "in", "qualifier": [1, 2], "unit": ""},
            {"component": "Client", "column": "age", "operator": ">", "qualifier": 0}]},
        {"component": "Client", "column": "name", "operator": "is", "qualifier": "d"}]}})";

class InventoryQuery : public testing::Test {
protected:
    InventoryQuery()
    {
        // The registry is not part of the fixture, so it is filled anew for each test. Note is no
        // value type, which makes the column notes a relation.
        rebuildComponentRegistry(fromJson(R"({"Client": {"fields": [
            {"column": "name", "type": "string", "display_name": "Name"},
            {"column": "age", "type": "int", "display_name": "Age"},
            {"column": "notes", "type": "Note"}]}})"));
    }
};

} // namespace

TEST_F(InventoryQuery, KeepsWhatIsStored)
{
    const QVariantMap stored = fromJson(kStoredQuery);
    Query query = Query::fromVariantMap(stored);
    EXPECT_EQ(query.mainComponent, "Client");
    EXPECT_FALSE(query.isAscending);
    EXPECT_TRUE(query.isValid());
    EXPECT_EQ(query.toVariantMap(), stored);

    // criteria() flattens the tree from left to right, so the two qualifiers of the nested group
    // come between "a" and "d".
    QVariantList qualifiers;
    for (const InventoryQueryCriterion& criterion : query.criteria.criteria())
        qualifiers.append(criterion.qualifier);
    EXPECT_EQ(qualifiers, (QVariantList{"a", QVariantList{1, 2}, 0, "d"}));
}

TEST_F(InventoryQuery, RefusesWhatCannotBeAnswered)
{
    const Query good = Query::fromVariantMap(fromJson(kStoredQuery));
    Query query = good;
    query.columns.clear();
    EXPECT_FALSE(query.isValid());

    query = good;
    query.mainComponent.clear();
    EXPECT_FALSE(query.isValid());

    query = good;
    // One empty qualifier is enough to refuse the whole query, although the other criteria are
    // complete.
    query.criteria.group.expressions[0].criterion.qualifier = "";
    EXPECT_FALSE(query.isValid());

    query = good;
    // Having no criteria at all is different from having an empty one: the query stays valid, and
    // the key is left out when it is written.
    query.criteria = {};
    EXPECT_TRUE(query.isValid()) << "every device";
    EXPECT_FALSE(query.toVariantMap().contains("criteria"));
}

TEST_F(InventoryQuery, KnowsEmptyQualifiers)
{
    using Type = ZTIFieldType;
    // A single empty item makes the whole list count as empty. In contrast, 0 and false below are
    // real values; only the null one is empty.
    EXPECT_TRUE(isQualifierEmpty(Type::String, QVariantList{"a", ""}, "in"));
    EXPECT_TRUE(isQualifierEmpty(Type::String, QVariantList(), "in"));
    EXPECT_FALSE(isQualifierEmpty(Type::String, QVariantList{"a", "b"}, "in"));
    EXPECT_FALSE(isQualifierEmpty(Type::Int, 0, "is"));
    EXPECT_FALSE(isQualifierEmpty(Type::Bool, false, "is"));
    EXPECT_TRUE(isQualifierEmpty(Type::Int, QVariant(), "is"));
}

TEST_F(InventoryQuery, DescribesItsResults)
{
    // The "*" gives name and age but not the relation notes, and its fields carry no display name.
    // Columns that are also listed by themselves are not merged with it. The separate age has no
    // display name in the query and takes "Age" from the registry.
    const QueryReturnFieldList expected{{"Client", "name", "Device"},
                                        {"Client", "name", ""},
                                        {"Client", "age", ""},
                                        {"Client", "age", "Age"}};
    EXPECT_EQ(queryReturnFields(Query::fromVariantMap(fromJson(kStoredQuery))), expected);
}

TEST_F(InventoryQuery, WritesCriteriaSparely)
{
    // The qualifier is written even when it is null, while the other members are left out at their
    // defaults.
    EXPECT_EQ(InventoryQueryCriterion().toVariantMap(), (QVariantMap{{"qualifier", QVariant()}}));
    EXPECT_TRUE((NamedId{7, {}}.toVariantMap().isEmpty()));
    EXPECT_TRUE(querySortAscending({}));
    // The order is case-sensitive: "ASC" does not count as ascending, whereas a missing order
    // does.
    EXPECT_FALSE(querySortAscending({{"sort_order", "ASC"}}));
}

TEST(ScheduleData, StandsForEveryValueByDefault)
{
    // A missing entry reads as "*", but a stored null reads as empty text. Setting an empty text
    // brings "*" back.
    ScheduleData schedule = ScheduleData::fromVariantMap({{"minute", 5}, {"hour", QVariant()}});
    EXPECT_EQ(schedule.minute(), "5");
    EXPECT_EQ(schedule.hour(), "");
    EXPECT_EQ(schedule.dayOfWeek(), "*");
    schedule.setMinute("");
    EXPECT_EQ(schedule.minute(), "*");
}

TEST(PermissionKeys, CoverAllAreas)
{
    // A key added to or dropped from a set changes these totals, so the numbers have to move along
    // with the sets.
    EXPECT_EQ(allPermissionKeys().size(), 55u);
    EXPECT_EQ(preferencesPermissionKeys().size(), 13u);
    EXPECT_EQ(usersPermissionKeys(), PermissionKeys{"ztauth.users.administer"});
}
