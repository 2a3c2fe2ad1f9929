// What the database layer costs beside plain libpq that runs the same statements, reads through the
// same cursor and converts the same values.
#include "runtime/db/cursor.h"
#include "runtime/db/query.h"
#include "support/database.h"

#include <QCoreApplication>
#include <QElapsedTimer>

#include <libpq-fe.h>
#include <sys/resource.h>

#include <cstdio>
#include <cstdlib>

using namespace ZT;

namespace {

constexpr int kRounds = 15;
constexpr int kQueries = 1000;
constexpr int kRows = 100000;
// addPlain() and addRow() read these columns by position, 0 to 4. The queries for a single row
// repeat the same list and have to keep its order.
const char* const kColumns = "SELECT id, name, number, flag, data FROM item";

// Uses each converted value, so that neither side can skip a conversion, and gives both sides one
// number to be compared by.
struct Sum {
    qint64 value = 0;

    // Row 3, for example, adds 3 for the id, 15 for "Client number 3", 3 for the number, 0 for the
    // flag and 32 for the hash: 53 in all.
    void add(qint64 id, const QString& name, int number, bool flag, const QByteArray& data)
    {
        value += id + name.size() + number + flag + data.size();
    }
};

void addPlain(Sum& sum, const PGresult* result, int row)
{
    // bytea arrives in text form as \x and two hex digits for each byte, so the 32 bytes of a hash
    // take 66 characters, and the first two are skipped. fromRawData() spares a copy of the digits
    // before they are decoded.
    const char* const data = PQgetvalue(result, row, 4);
    sum.add(
        std::strtoll(PQgetvalue(result, row, 0), nullptr, 10),
        QString::fromUtf8(PQgetvalue(result, row, 1), PQgetlength(result, row, 1)),
        std::atoi(PQgetvalue(result, row, 2)), *PQgetvalue(result, row, 3) == 't',
        QByteArray::fromHex(QByteArray::fromRawData(data + 2, PQgetlength(result, row, 4) - 2)));
}

void addRow(Sum& sum, const AbstractDatabaseQuery& query)
{
    sum.add(query.valueLongLong(0), query.valueString(1), query.valueInt(2), query.valueBool(3),
            query.valueByteArray(4));
}

DatabaseResult plain(PGconn* handle, const char* sql)
{
    return DatabaseResult(PQexec(handle, sql));
}

// One round trip for each id from 1 to 1000, with the id bound as text. Each id exists, so row 0
// can be read without looking at the row count.
qint64 queriesPlain(PGconn* handle)
{
    Sum sum;
    for (int id = 1; id <= kQueries; ++id) {
        const QByteArray text = QByteArray::number(id);
        const char* const values[] = {text};
        const DatabaseResult result(
            PQexecParams(handle, "SELECT id, name, number, flag, data FROM item WHERE id = $1", 1,
                         nullptr, values, nullptr, nullptr, 0));
        addPlain(sum, result.get(), 0);
    }
    return sum.value;
}

qint64 queries(const DatabaseConnectionPtr& connection)
{
    Sum sum;
    for (int id = 1; id <= kQueries; ++id) {
        // A new query object for each id, so its construction and the handling of the ?
        // placeholder are part of the measured cost.
        DatabaseQuery query(connection,
                            "SELECT id, name, number, flag, data FROM item WHERE id = ?");
        query.addBindValue(id);
        query.next();
        addRow(sum, query);
    }
    return sum.value;
}

qint64 rowsPlain(PGconn* handle)
{
    Sum sum;
    // A cursor WITHOUT HOLD exists only inside its transaction, so BEGIN must come first and
    // COMMIT last.
    plain(handle, "BEGIN");
    plain(handle,
          (QByteArray("DECLARE plain NO SCROLL CURSOR WITHOUT HOLD FOR ") + kColumns).constData());
    // An empty batch marks the end: 100,000 rows take 100 full fetches and one that finds nothing.
    for (;;) {
        const DatabaseResult result = plain(handle, "FETCH FORWARD 1000 FROM plain");
        const int count = PQntuples(result.get());
        for (int row = 0; row < count; ++row)
            addPlain(sum, result.get(), row);
        if (count == 0)
            break;
    }
    plain(handle, "CLOSE plain");
    plain(handle, "COMMIT");
    return sum.value;
}

qint64 rows(const DatabaseConnectionPtr& connection)
{
    Sum sum;
    // Gets the same 1000 that rowsPlain() fetches at a time, so that the two sides are alike.
    DatabaseChunkedSelect select(connection, kColumns, 1000);
    while (select.next())
        addRow(sum, select);
    return sum.value;
}

// Both sides in turns, so that a busy machine slows both; the best round of each counts.
template <typename Ours, typename Yardstick>
void compare(const char* what, int count, const Ours& ours, const Yardstick& yardstick)
{
    // Index 0 belongs to plain libpq and index 1 to the layer under test. Both start at the
    // largest value, so the first round replaces them.
    qint64 best[] = {INT64_MAX, INT64_MAX};
    for (int round = 0; round < kRounds; ++round) {
        QElapsedTimer time;
        time.start();
        const qint64 expected = yardstick();
        best[0] = std::min(best[0], time.nsecsElapsed());
        time.start();
        const qint64 sum = ours();
        best[1] = std::min(best[1], time.nsecsElapsed());
        // Equal sums alone are not enough: if both sides read nothing, both would be 0 and agree.
        // Since a time for wrong values means nothing, the program ends here.
        if (sum != expected || sum == 0) {
            std::printf("%s: the values differ\n", what);
            std::exit(1);
        }
    }
    // Times are in nanoseconds, so dividing by the count and by 1000 gives microseconds for one
    // item: 50,000,000 ns for 1000 queries is 50 us each.
    std::printf("%-40s %.2f  (%.2f us each, plain libpq %.2f us)\n", what,
                double(best[1]) / double(best[0]), double(best[1]) / count / 1000,
                double(best[0]) / count / 1000);
}

long peakMemory() // KiB
{
    // ru_maxrss is the highest value since the process began and never falls. The difference
    // between two readings is therefore only what goes beyond all earlier peaks, and 0 if nothing
    // does.
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
}

} // namespace

int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    // Each way of connecting gets a database of its own with the same rows, so neither finds
    // tables that the other has used.
    for (const auto road : {TestDatabase::Direct, TestDatabase::Pooled}) {
        TestDatabase database(road);
        database.run("CREATE TABLE item (id bigint PRIMARY KEY, name text, number integer, flag "
                     "boolean, data "
                     "bytea); GRANT ALL ON item TO django");
        database.run(
            fillText("INSERT INTO item SELECT i, 'Client number ' || i, i % 1000, i % 2 = 0, "
                     "sha256(i::text::bytea) FROM generate_series(1, %1) i; ANALYZE item",
                     kRows));
        const auto connection = database.connection();
        std::printf("%s, cost as a ratio to plain libpq:\n",
                    road == TestDatabase::Direct ? "direct" : "through the pooler");
        // Both sides work on the same connection, one through the layer and one through its raw
        // handle, so the road to the server is the same for both.
        compare(
            "  a bound query of one row", kQueries, [&] { return queries(connection); },
            [&] { return queriesPlain(connection->handle()); });
        compare(
            "  100,000 rows through a cursor", kRows, [&] { return rows(connection); },
            [&] { return rowsPlain(connection->handle()); });

        const long before = peakMemory();
        qint64 count = 0;
        // The join repeats each of the 100,000 items ten times, which makes a million rows.
        // Holding them all at once would show clearly in the peak; reading them in portions should
        // not.
        DatabaseChunkedSelect million(connection, "SELECT a.* FROM item a, generate_series(1, 10)");
        while (million.next())
            ++count;
        std::printf("  %lld rows through a cursor: %ld KiB more memory at the peak\n", count,
                    peakMemory() - before);
    }
}
