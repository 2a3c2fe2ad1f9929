/*
 * Checks how inventory fields turn text into typed values and stored values into text for display.
 * Text goes through fieldTypeFromName and fieldValueFromText; stored values go through a field
 * built from a map, whose toDisplayValue rewrites them as a choice's label, a formatted number or
 * a unit type. The last test formats the unit types directly. The tests share only the locale that
 * is set before the first of them.
 */
#include "inventory/component_registry.h"
#include "inventory/value_types.h"

#include <QTimeZone>

#include <gtest/gtest.h>

// LC_ALL overrides LC_NUMERIC and LANG, so this one variable is enough to get "1.5 kB" and not
// "1,5 kB" on a machine set to another language.
class FieldTypes : public testing::Test {
protected:
    // The units are written in the system's locale.
    static void SetUpTestSuite() { qputenv("LC_ALL", "C"); }
};

TEST_F(FieldTypes, ReadsValuesOfChoices)
{
    struct Case {
        const char* type;
        const char* text;
        QVariant value;
    };
    const QDateTime time(QDate(2024, 1, 5), QTime(10, 11, 12), Qt::UTC);
    // Text that does not parse gives the default of its type: "12abc" becomes 0, not 12, and an
    // ISO date becomes an invalid QDate. A bool is an int here, so 5000000000 does not fit and
    // gives 0, while a bytesize has 64 bits.
    const Case cases[] = {
        {"int", "12", qlonglong(12)},
        {"int", "12abc", qlonglong(0)},
        {"bytesize", "5000000000", qlonglong(5000000000)},
        {"bool", "1", 1},
        {"bool", "5000000000", 0},
        {"float", "0.5", 0.5},
        {"date", "Fri Jan 5 2024", QDate(2024, 1, 5)},
        {"date", "2024-01-05", QDate()},
        {"datetime", " 2024-01-05T10:11:12Z ", time},
        {"ip", "10.0.0.1", "10.0.0.1"},
        {"String", "a relation", "a relation"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.text);
        const QVariant value = fieldValueFromText(fieldTypeFromName(c.type), c.text);
        EXPECT_EQ(value, c.value);
        // QVariant finds an int 1 equal to a qlonglong 1, so the type needs a check of its own.
        EXPECT_EQ(value.typeId(), c.value.typeId());
    }
    EXPECT_EQ(fieldTypeFromName("jsonlist"), ZTIFieldType::JsonList);
    // A name that is no value type, even an empty one, counts as a relation and not as an error.
    EXPECT_EQ(fieldTypeFromName(""), ZTIFieldType::Relation);
    EXPECT_EQ(fieldTypeFromName("OperatingSystem"), ZTIFieldType::Relation);
}

TEST_F(FieldTypes, ShowsStoredValues)
{
    // QVariant::toString gives an empty string for a custom type without a registered converter,
    // so this comes before the unit values are turned into text.
    registerInventoryValueTypes();
    const auto shown = [](const char* type, QVariant value, const QVariantList& choices = {}) {
        const QVariantMap field{{"type", type}, {"choices", choices}};
        ZTIFieldMeta::fromMap("Client", field).toDisplayValue(value);
        return value;
    };
    // An entry is a value and then its label; the lookup has to cope with entries that lack the
    // label or both.
    const QVariantList choices{QStringList{"1", "One"}, QStringList{"2"}, QStringList()};

    // The stored number 1 finds the choice "1", so matching bridges the two types. 7 matches no
    // choice and stays a number.
    EXPECT_EQ(shown("int", 1, choices), "One");
    EXPECT_EQ(shown("int", "2", choices), "2") << "a choice without a label shows its value";
    EXPECT_EQ(shown("int", "7", choices), 7);
    EXPECT_EQ(shown("int", "", choices), "") << "no value is no number";
    EXPECT_FALSE(shown("int", QVariant(), choices).isValid());
    EXPECT_EQ(shown("float", 2.5), "2.5000");
    EXPECT_EQ(shown("bytesize", 1536).toString(), "1.5 kB");
    EXPECT_EQ(shown("timespan", 61).toString(), "1 minutes");
    EXPECT_EQ(shown("jsonlist", QVariantList{"a", "b"}), "a,b");
    EXPECT_EQ(shown("jsondict", QVariantMap{{"a", 1}}), QByteArray("{\n    \"a\": 1\n}\n"));
}

TEST_F(FieldTypes, WritesUnits)
{
    // The unit is chosen before rounding to one decimal: 1048575 is below 1 MB, so it is written
    // as 1023.999 kB rounded to 1024 kB. Above TB there is no larger unit.
    const std::pair<quint64, const char*> sizes[] = {{0, "0 B"},
                                                     {1024, "1 kB"},
                                                     {1050, "1 kB"},
                                                     {1536, "1.5 kB"},
                                                     {1048575, "1024 kB"},
                                                     {1048576, "1 MB"},
                                                     {2048ULL << 40, "2048 TB"}};
    for (const auto& [value, text] : sizes)
        EXPECT_EQ(ZTByteSize(value).toString(), text);

    const std::pair<quint64, const char*> frequencies[] = {
        {999, "999 Hz"}, {1000, "1 kHz"}, {2400000000, "2.4 GHz"}};
    for (const auto& [value, text] : frequencies)
        EXPECT_EQ(ZTHertz(value).toString(), text);

    // Seconds show only below one minute: 90061 is 86400 + 3600 + 60 + 1, and the last second is
    // dropped.
    const std::pair<quint64, const char*> spans[] = {{0, "0 seconds"},
                                                     {59, "59 seconds"},
                                                     {60, "1 minutes"},
                                                     {7201, "2 hours"},
                                                     {90061, "1 days 1 hours 1 minutes"}};
    for (const auto& [value, text] : spans)
        EXPECT_EQ(TimespanField(value).toString(), text);

    // As a signed number 1ULL << 63 would be negative and sort before 1, so the comparison has to
    // be unsigned.
    EXPECT_TRUE(QVariant::compare(QVariant::fromValue(ZTByteSize(1)),
                                  QVariant::fromValue(ZTByteSize(1ULL << 63))) < 0);
}
