/*
 * Fills the registries of components, field types and reports from small JSON documents and checks
 * what lookups make of them. The registries are shared by the whole process, so a test rebuilds
 * the one it needs before asking, and a rebuild replaces the former content. Lookups walk from a
 * component to its base, which the test data uses for shadowed names, missing bases and circles.
 * The last test rebuilds while eight threads read.
 */
#include "inventory/ZTIDesktopClient.h"
#include "inventory/component_registry.h"

#include <QJsonDocument>

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace {

// Malformed JSON gives an empty map, so a slip in the test data looks like an empty registry.
QVariantMap fromJson(const QByteArray& json)
{
    return QJsonDocument::fromJson(json).toVariant().toMap();
}

// Keeps order and duplicates, since the tests compare both.
QStringList columnsOf(const QList<ZTIFieldMeta>& fields)
{
    QStringList columns;
    for (const ZTIFieldMeta& field : fields)
        columns.append(field.column);
    return columns;
}

// Devices with two relations, one of them hidden.
const QByteArray kDevices = R"({
    "Client": {"is_client_component": true, "hidden_fields": ["secrets"], "fields": [
        {"column": "name", "type": "string", "display_name": "Name", "default_in_query": true},
        {"column": "managed", "type": "bool", "choices": [["1", "certainly"]]},
        {"column": "notes", "type": "Note", "multiple": true, "direction": "backward"},
        {"column": "secrets", "type": "Secret"}]},
    "DesktopClient": {"base_component": "Client", "is_client_component": true, "fields": [
        {"column": "bios", "type": "string"},
        {"column": "name", "type": "string", "display_name": "Computer name"}]},
    "Note": {"parent": "Client", "private": true},
    "Secret": {"parent": "Client"},
    "Lost": {"base_component": "Gone", "fields": [{"column": "a"}]},
    "Egg": {"base_component": "Hen", "fields": [{"column": "shell", "type": "int"}]},
    "Hen": {"base_component": "Egg", "fields": [{"column": "feathers", "type": "int"}]}})";

} // namespace

TEST(ComponentRegistry, IsEmptyBeforeTheServiceHasAnswered)
{
    // Clears what an earlier test in the same process may have left.
    rebuildComponentRegistry({});
    EXPECT_TRUE(ZTIComponentRegistry::isEmpty());
    EXPECT_EQ(ZTIDesktopClient::classMeta().name, "");
    EXPECT_EQ(ZTIDesktopClient::deviceNameMeta().type, ZTIFieldType::NoType);
}

TEST(ComponentRegistry, FindsInheritedFields)
{
    rebuildComponentRegistry(fromJson(kDevices));
    const ZTIComponentMeta desktop = findClassMeta("DesktopClient");

    // Own fields come first, then those of the base. "name" appears twice because the derived
    // field doesn't remove the inherited one.
    EXPECT_EQ(columnsOf(desktop.allFields()),
              QStringList({"bios", "name", "name", "managed", "notes", "secrets"}));
    // The relations "notes" and "secrets" drop out.
    EXPECT_EQ(columnsOf(desktop.scalarFields()), QStringList({"bios", "name", "name", "managed"}));
    // Client's "name" alone is marked default_in_query; the one of DesktopClient isn't, and
    // doesn't inherit the mark.
    EXPECT_EQ(columnsOf(desktop.defaultQueryFields()), QStringList({"name"}));
    // The nearest field wins, so the derived label hides "Name".
    EXPECT_EQ(findPropertyMeta(desktop, "name").displayName, "Computer name");
    // An inherited field still names the component that declares it.
    EXPECT_EQ(findPropertyMeta(desktop, "managed").component, "Client");
    EXPECT_TRUE(desktop.hasField("managed"));
    EXPECT_FALSE(desktop.hasField("Managed"));
    EXPECT_EQ(desktop.baseComponentMeta().name, "Client");

    // A base component that isn't there ends the line, and so does a circle.
    EXPECT_EQ(columnsOf(findClassMeta("Lost").allFields()), QStringList({"a"}));
    // Egg and Hen are each other's base. The walk stops before it meets Hen again, so each field
    // comes once.
    EXPECT_EQ(columnsOf(findClassMeta("Hen").allFields()), QStringList({"feathers", "shell"}));
    // A search without a hit must end in the circle as well.
    EXPECT_FALSE(findClassMeta("Egg").hasField("wings"));
}

TEST(ComponentRegistry, ReadsTypesAndRelations)
{
    rebuildComponentRegistry(fromJson(kDevices));
    const ZTIFieldMeta managed = findPropertyMeta("Client", "managed");
    // The data gives a label for "1" only; the choice for false is added with a label of its own,
    // and "1" becomes the bool true.
    ASSERT_EQ(managed.choices.size(), 2);
    EXPECT_EQ(managed.choices[0].value, true);
    EXPECT_EQ(managed.choices[1].label, "false");

    const ZTIFieldMeta notes = findPropertyMeta("Client", "notes");
    // "Note" is no scalar type, so it is taken as the name of the related component.
    EXPECT_EQ(notes.type, ZTIFieldType::Relation);
    EXPECT_EQ(notes.relatedComponent, "Note");
    EXPECT_EQ(notes.multiple, ZTIFieldMeta::Several);
    EXPECT_EQ(notes.direction, ZTIFieldMeta::Backward);

    const ZTIFieldMeta untyped = findPropertyMeta("Lost", "a");
    // Without a type, a field counts as a relation, to one component and forward.
    EXPECT_EQ(untyped.type, ZTIFieldType::Relation);
    EXPECT_EQ(untyped.multiple, ZTIFieldMeta::One);
    EXPECT_EQ(untyped.direction, ZTIFieldMeta::Forward);
}

TEST(ComponentRegistry, ListsComponents)
{
    rebuildComponentRegistry(fromJson(kDevices));
    EXPECT_EQ(ZTIComponentRegistry::clientComponents().size(), 2);
    EXPECT_EQ(ZTIComponentRegistry::subCategoryComponents().size(), 0);
    // Note is private and listed only on request.
    EXPECT_TRUE(ZTIComponentRegistry::components(true).contains("Note"));
    EXPECT_FALSE(ZTIComponentRegistry::components(false).contains("Note"));

    // What is listed below the base component belongs to the derived one as well. A component
    // behind a hidden relation stays out, but only where the relation is hidden.
    const auto belowClient = findClassMeta("Client").subComponents;
    ASSERT_EQ(belowClient.size(), 1);
    // Secret has the parent Client too, but Client hides the relation "secrets" that leads to it.
    EXPECT_EQ(belowClient[0].name, "Note");
    // DesktopClient hides nothing itself, so both Note and Secret are listed.
    EXPECT_EQ(findClassMeta("DesktopClient").subComponents.size(), 2);

    // A copy taken before the rebuild keeps its fields, so a caller may go on using it.
    const ZTIComponentMeta old = findClassMeta("Client");
    rebuildComponentRegistry({{"Note", QVariantMap()}});
    EXPECT_EQ(findClassMeta("Client").name, "");
    EXPECT_TRUE(old.hasField("name"));
}

TEST(ComponentRegistry, KeepsFieldTypesAndReports)
{
    rebuildFieldTypeRegistry(fromJson(R"({
        "string": {"list": [["is", "equals"], ["in"], [], ["begins", "begins with", "int"]],
                   "default": "begins", "is": "is"},
        "Client": {"default": "first"}, "OperatingSystem": {"default": "second"}})"));
    EXPECT_TRUE(hasFieldTypes());
    const ZTIFieldOperatorList texts = fieldTypeRegistry().value(ZTIFieldType::String);
    // Four entries are given, and the empty one is skipped.
    ASSERT_EQ(texts.operators.size(), 3);
    EXPECT_EQ(texts.findOperator(texts.equalityOperator).label, "equals");
    // Without a label, the operator's own name serves as one.
    EXPECT_EQ(texts.findOperator("in").label, "in");
    EXPECT_EQ(texts.findOperator("begins").valueType, ZTIFieldType::Int);
    // The data sets no inequality operator, and looking up one that isn't there gives an operator
    // without a type.
    EXPECT_EQ(texts.findOperator(texts.inequalityOperator).valueType, ZTIFieldType::NoType);
    // Neither Client nor OperatingSystem is a scalar type, so both stand for Relation. The map is
    // sorted by name, and the default of Client, the earlier one, holds.
    EXPECT_EQ(fieldTypeRegistry().value(ZTIFieldType::Relation).defaultOperator, "first");

    rebuildReportMetadata({QVariantMap{{"type", 3}, {"name", "Old"}},
                           QVariantMap{{"type", 3}, {"name", "New"}, {"description", "Text"}},
                           QVariantMap{{"type", 300}, {"name", "Far"}}});
    // Type 3 is given twice, and the later entry wins.
    EXPECT_EQ(reportName(3), "New");
    EXPECT_EQ(reportDescription(3), "Text");
    // Just the low eight bits of the type count: 300 - 256 = 44.
    EXPECT_EQ(reportName(44), "Far");
    EXPECT_EQ(reportName(1), "");
}

TEST(ComponentRegistry, ReadersSeeWholeTables)
{
    // All fields of one generation carry its number.
    const auto generation = [](int number) {
        QVariantMap components;
        for (const char* name : {"Base", "Middle", "Top"}) {
            const QVariantMap field{{"column", QString(name) + "_field"},
                                    {"description", QString::number(number)}};
            components.insert(name, QVariantMap{{"fields", QVariantList{field}}});
        }
        // toMap() returns a copy, so the changed component has to be put back.
        const auto derive = [&](const char* name, const char* base) {
            QVariantMap component = components[name].toMap();
            component.insert("base_component", base);
            components[name] = component;
        };
        derive("Top", "Middle");
        derive("Middle", "Base");
        return components;
    };
    // Must come before the readers start, or they would count the missing components as torn.
    rebuildComponentRegistry(generation(0));

    std::atomic<bool> isOver = false;
    std::atomic<int> torn = 0;
    std::vector<std::thread> readers;
    for (int i = 0; i < 8; ++i) {
        readers.emplace_back([&] {
            while (!isOver) {
                // This lookup and the next may see different generations, so each is checked only
                // for being complete.
                const ZTIComponentMeta middle = findClassMeta("Middle");
                if (middle.fields.size() != 1 ||
                    findPropertyMeta("Top", "Base_field").column.isEmpty())
                    ++torn;
                // One call returns one table, so the descriptions of Base and Top in it must carry
                // the same number.
                const auto all = ZTIComponentRegistry::components(true);
                if (all["Base"].fields[0].description != all["Top"].fields[0].description)
                    ++torn;
            }
        });
    }
    for (int number = 1; number <= 300; ++number)
        rebuildComponentRegistry(generation(number));
    // Must come before the joins, as the readers loop until it is set.
    isOver = true;
    for (std::thread& reader : readers)
        reader.join();
    EXPECT_EQ(torn, 0);
    // The last rebuild is the one that stays, and it is reached through two bases.
    EXPECT_EQ(findPropertyMeta("Top", "Base_field").description, "300");
}
