/*
 * Writes rows with databaseFastCopy and reads them back through ordinary queries, to show that the
 * text CopyRows builds loses nothing. It also covers copies that the server refuses, and variants
 * that can't be bound as a single value. The fixture's one connection is shared by copy, queries
 * and transaction, so a failed copy must leave it ready for the next command.
 */
#include "runtime/db/fast_copy.h"

#include "runtime/db/attempt.h"
#include "support/database.h"

#include <QJsonObject>

#include <gtest/gtest.h>

namespace {

class FastCopy : public testing::Test {
protected:
    FastCopy()
    {
        connection->execute("CREATE TABLE copied (id bigint PRIMARY KEY, name text, data bytea, "
                            "at timestamptz, flag boolean)");
    }
    int count() { return ZT::DatabaseQuery(connection, "SELECT count(*) FROM copied").scalarInt(); }

    // Tab, line end and backslash structure PostgreSQL's COPY text, "\N" is its null and "\." its
    // end mark. Braces, commas, quotes and the word NULL matter in array literals instead.
    const QStringList awkward{"",    "tab\there", "line\r\nbreak", "\\.", "\\N",
                              "a\\", "\"{,}\"",   "NULL",          "ü€"};
    TestDatabase database;
    const ZT::DatabaseConnectionPtr connection = std::make_shared<ZT::DatabaseConnection>("copy");
};

TEST_F(FastCopy, StoresEveryValueAsItIs)
{
    const QByteArray data("\0\\\n\xff", 4);
    const QDateTime at = QDateTime::fromMSecsSinceEpoch(1700000000123, Qt::OffsetFromUTC, 7200);
    ZT::CopyRows rows;
    for (qsizetype id = 0; id < awkward.size(); ++id)
        rows.add(id, awkward[id], data, at, true);
    // An empty optional, nullopt and an invalid QDateTime all become NULL, unlike the empty text
    // in the first row. Id 100 sorts this row last.
    rows.add(100, std::optional<QString>(), std::nullopt, QDateTime(), false);
    // The cut after seven characters lies inside the first row, so chunks need not end where rows
    // do.
    databaseFastCopy(connection, "copied", {rows.text().left(7), rows.text().mid(7)});

    ZT::DatabaseQuery query(connection, "SELECT name, data, at, flag FROM copied ORDER BY id");
    for (const QString& name : awkward) {
        ASSERT_TRUE(query.next());
        EXPECT_FALSE(query.isNull(0));
        EXPECT_EQ(query.valueString(0), name);
        EXPECT_EQ(query.valueByteArray(1), data);
        EXPECT_EQ(query.valueDateTime(2), at);
        EXPECT_TRUE(query.valueBool(3));
    }
    ASSERT_TRUE(query.next());
    EXPECT_TRUE(query.isNull(0) && query.isNull(1) && query.isNull(2));

    ZT::DatabaseQuery found(connection, "SELECT count(*) FROM copied WHERE name = ANY(?::text[])");
    found.bindValues(ZT::textArray(awkward));
    EXPECT_EQ(found.scalarInt(), awkward.size());
}

TEST_F(FastCopy, ARefusedRowLeavesNothingAndTheConnectionUsable)
{
    ZT::DatabaseTransaction transaction({}, connection);
    // An unknown table fails at once, a repeated key only with the second chunk, and the bad "x"
    // is followed by 4 MiB, so the error can come while data is still being sent.
    const std::pair<const char*, QByteArrayList> refused[] = {
        {"missing", {}},
        {"copied (id)", {"1\n", "1\n"}},
        {"copied (id)", {"1\nx\n", QByteArray(1 << 22, '\n')}}};
    for (const auto& copy : refused)
        EXPECT_FALSE(ZT::attempt(
            connection, [&] { databaseFastCopy(connection, copy.first, copy.second); }, "%1"));
    databaseFastCopy(connection, "copied", {});
    EXPECT_EQ(count(), 0);
}

TEST_F(FastCopy, ListsAndMapsAreNotBoundAsEmptyTexts)
{
    for (const QVariant& value : {QVariant(QStringList{"a", "b"}), QVariant(QVariantList{1}),
                                  QVariant(QVariantMap()), QVariant(QJsonObject())}) {
        ZT::DatabaseQuery query(connection, "INSERT INTO copied (id, name) VALUES (1, ?)");
        // Binding accepts the value; the refusal comes from exec, before any row is stored.
        query.addBindValue(value);
        EXPECT_THROW(query.exec(), ZT::DatabaseSQLException) << value.typeName();
    }
    EXPECT_EQ(count(), 0);
}

} // namespace
