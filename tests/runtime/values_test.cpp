/*
 * Checks small conversions and comparisons of values, versions, type names and records. Each test
 * is independent of the others. Where there is a pair of functions, such as packing and unpacking,
 * the test goes there and back, and a fixed number or two pins down the layout as well.
 */
#include "peers/legacy_records.h"
#include "peers/version_compare.h"
#include "runtime/clock.h"
#include "runtime/db/sql_text.h"
#include "runtime/names/object_types.h"
#include "runtime/values.h"

#include <QDateTime>

#include <gtest/gtest.h>

namespace {

TEST(Values, NullIsNotEmpty)
{
    // Id 0 becomes a null variant. An empty but non-null text, the number 0 and midnight are
    // values.
    for (const QVariant& null :
         {QVariant(), QVariant(QString()), QVariant(QByteArray()), QVariant(QDate()),
          QVariant(QTime()), QVariant(QDateTime()), nullableIdVariant(0)})
        EXPECT_TRUE(isNullOrEmpty(null)) << null.typeName();
    for (const QVariant& value : {QVariant(""), QVariant(QByteArray("")), QVariant(0),
                                  QVariant(QTime(0, 0)), nullableIdVariant(7)})
        EXPECT_FALSE(isNullOrEmpty(value)) << value.typeName();
}

TEST(Values, KindsForComparison)
{
    EXPECT_EQ(variantKind(QVariant(1.5F)), VariantKind::Number);
    EXPECT_EQ(variantKind(QVariant(QChar('a'))), VariantKind::Other);
    // The type decides and not the content: a null date and time is still of that kind.
    EXPECT_EQ(variantKind(QVariant(QDateTime())), VariantKind::DateTime);
    EXPECT_EQ(variantKind(QVariant()), VariantKind::Other);
}

TEST(Values, SqlInList)
{
    EXPECT_EQ(sqlInList("id", {3}), "id IN (3)");
    EXPECT_TRUE(sqlInList("id", {}).isNull());
    // The order of the ids isn't fixed, so both are accepted. The second id is the largest of 32
    // bits and must not come out as -1.
    const QString two = sqlInList("id", {3, 4294967295});
    EXPECT_TRUE(two == "id IN (3,4294967295)" || two == "id IN (4294967295,3)")
        << two.toStdString();
}

TEST(Values, PackedPairsKeepTheirSigns)
{
    for (const std::pair<qint32, qint32>& pair :
         {std::pair(1, -1), std::pair(-1, 1), std::pair(-7, 0)})
        EXPECT_EQ(unpackInt32Pair(packInt32Pair(pair.first, pair.second)), pair);
    // The first number fills the low half (0xffffffff) and the second the high one (1). If the
    // sign of -1 spread upwards, it would wipe out the second.
    EXPECT_EQ(packInt32Pair(-1, 1), 0x1ffffffffLL);
}

TEST(Values, TwelveHourClock)
{
    for (int hour = 0; hour < 24; ++hour) {
        const auto [twelve, isAfternoon] = to12HourClock(hour);
        EXPECT_TRUE(twelve >= 1 && twelve <= 12) << hour;
        EXPECT_EQ(from12HourClock(twelve, isAfternoon), hour);
    }
    // Midnight is 12 in the morning and not 0.
    EXPECT_EQ(to12HourClock(0), std::pair(12, false));
    EXPECT_EQ(to12HourClock(13), std::pair(1, true));
}

TEST(Versions, CompareByPartsAsNumbers)
{
    // Parts are compared as numbers, 10 after 9, and only as far as both texts go: 1.2 is at least
    // 1.2.5. An empty text counts as 0, which is enough for 0.1 but not for 1.
    const struct {
        const char* first;
        const char* second;
        bool atLeast;
    } cases[] = {
        {"1.10", "1.9", true}, {"1.2", "1.3", false}, {"1.2", "1.2.5", true},
        {"2", "1.9", true},    {"", "0.1", true},     {"", "1", false},
    };
    for (const auto& [first, second, atLeast] : cases)
        EXPECT_EQ(versionAtLeast(first, second), atLeast) << first << " " << second;
    // The last argument lets later versions match too. 11.0 is later than 10.15 although its
    // second number is smaller.
    EXPECT_TRUE(versionPairMatches({11, 0}, 10, 15, true));
    EXPECT_FALSE(versionPairMatches({10, 14}, 10, 15, true));
    EXPECT_FALSE(versionPairMatches({11, 0}, 10, 15, false));
}

TEST(Versions, DebianParts)
{
    // The revision starts at the last hyphen, so rc1 stays with the upstream part. An epoch that
    // is no number counts as 0.
    const struct {
        const char* text;
        int epoch;
        const char* upstream;
        const char* revision;
    } cases[] = {
        {" 1:2.30-1ubuntu4\n", 1, "2.30", "1ubuntu4"},
        {"2.30", 0, "2.30", ""},
        {"x:2.30-rc1-2", 0, "2.30-rc1", "2"},
    };
    for (const auto& [text, epoch, upstream, revision] : cases) {
        const DebianVersion version = parseDebianVersion(text);
        EXPECT_EQ(version.epoch, epoch) << text;
        EXPECT_EQ(version.upstreamVersion, upstream);
        EXPECT_EQ(version.debianRevision, revision);
    }
}

TEST(ObjectTypes, NumbersOutsideTheTable)
{
    EXPECT_STREQ(objectTypeName(12), "?");
    EXPECT_STREQ(objectTypeName(13), "USER");
    EXPECT_STREQ(objectTypeName(36), "ZEPHTOR_POLICY_FILESET");
    EXPECT_STREQ(objectTypeName(51), "CHROMEBOOK_APP_FILESET");
    EXPECT_STREQ(objectTypeName(52), "?");
    EXPECT_STREQ(permissionLevelName(4), "?");
}

TEST(LegacyRecords, ConvertOnceOnly)
{
    // A record is nothing but its ten words, so a second conversion back has only these to see
    // that it has nothing left to do. Word 5 keeps its byte order throughout.
    TenWordRecord record{0x5a547244, 1, 2, 3, 4, 0x61626364, 6, 7, 8, 9};
    const TenWordRecord original = record;
    recordToNetworkOrder(record);
    EXPECT_EQ(record[1], 0x01000000U);
    EXPECT_EQ(record[5], original[5]);
    recordFromNetworkOrder(record);
    recordFromNetworkOrder(record);
    EXPECT_EQ(record, original);
}

} // namespace
