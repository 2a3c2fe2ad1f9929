/*
 * Checks connections, queries, chunked cursors, row streams, transactions and advisory locks
 * against a real PostgreSQL server. Each case runs twice, once per road in TestDatabase. Work goes
 * through the fixture's connection, while ids() and database.read() look from outside its
 * transactions, so they show what was committed and not what is merely pending. Cursors, streams
 * and inner transactions share the connection with whatever surrounds them, so the order in which
 * scopes end is part of what is tested.
 */
#include "runtime/db/cursor.h"
#include "runtime/db/query.h"
#include "runtime/db/row_stream.h"
#include "runtime/db/transaction.h"
#include "support/database.h"

#include <gmock/gmock.h>

#include <QTimeZone>

#include <thread>

using namespace ZT;

namespace {

// Catches the named type and whatever derives from it; another exception passes through and fails
// the test. The fallback sentence makes a missing throw show up as a plain text mismatch.
template <typename Exception, typename Work>
std::string messageOf(const Work& work)
{
    try {
        work();
    } catch (const Exception& exception) {
        return exception.what();
    }
    return "nothing was thrown";
}

} // namespace

// Everything here must hold straight on the server and through the pooler.
class DatabaseLayer : public testing::TestWithParam<TestDatabase::Road> {
protected:
    // The connection is taken from database, so database has to be declared first; members are
    // destroyed in reverse, which lets go of the connection before the database it belongs to.
    DatabaseLayer() : database(GetParam()), connection(database.connection())
    {
        database.run(
            "CREATE TABLE item (id bigint PRIMARY KEY, name text, flag boolean, number integer, "
            "data bytea, at timestamptz, serial numeric); GRANT ALL ON item TO django");
    }

    // Runs on the shared connection and therefore joins whatever transaction or savepoint is open
    // there. Columns after id are left out and become null.
    void insert(int id)
    {
        DatabaseQuery(connection).execDirect(fillText("INSERT INTO item VALUES (%1)", id));
    }
    // Gives the committed ids in ascending order, such as "1 4". An empty table makes string_agg
    // return null, which arrives here as "".
    QString ids()
    {
        return database.read("SELECT string_agg(id::text, ' ' ORDER BY id) FROM item");
    }

    TestDatabase database;
    DatabaseConnectionPtr connection;
};

// The empty prefix keeps the test names short, and the lambda adds the road, as in
// DatabaseLayer.ValuesComeBackAsTheyWereBound/Direct.
INSTANTIATE_TEST_SUITE_P(, DatabaseLayer,
                         testing::Values(TestDatabase::Direct, TestDatabase::Pooled),
                         [](const auto& info) {
                             return info.param == TestDatabase::Direct ? "Direct" : "Pooled";
                         });

TEST_P(DatabaseLayer, ValuesComeBackAsTheyWereBound)
{
    // The last second before the clocks in Berlin jump from 2:00 to 3:00, so a wrong offset would
    // move the value by an hour.
    const QDateTime at(QDate(2026, 3, 29), QTime(1, 59, 59, 123), QTimeZone("Europe/Berlin"));
    // The length has to be given, since the first byte is zero and would end a C string. Zero,
    // backslash, 0xff and the quote would each suffer if bytes were treated as text.
    const QByteArray bytes("\0\x01\\x\xff'", 6);
    DatabaseQuery query(connection, "INSERT INTO item VALUES (?, ?, ?, ?, ?, ?, ?) RETURNING *");
    // 4000000000 is above the signed 32-bit limit of 2147483647. The second true goes into an
    // integer column and comes back as 1. The long number is 2^128 - 1, which neither a 64-bit
    // integer nor a double can hold exactly, so it is read as a string.
    query.bindValues(quint32(4000000000), "Zoë's \"\\x41\" ?", true, true, bytes, at,
                     "340282366920938463463374607431768211455");
    ASSERT_TRUE(query.next());

    EXPECT_EQ(query.value(0), QVariant(qlonglong(4000000000)));
    EXPECT_EQ(query.valueUInt(0), 4000000000);
    EXPECT_EQ(query.value(1), QVariant("Zoë's \"\\x41\" ?"));
    EXPECT_EQ(query.value(2), QVariant(true));
    EXPECT_EQ(query.value(3), QVariant(1));
    EXPECT_EQ(query.value(4), QVariant(bytes));
    EXPECT_EQ(query.value(5), QVariant(at));
    EXPECT_EQ(QDateTime::fromString(query.valueString(5), Qt::ISODate), at);
    EXPECT_EQ(query.valueString(6), "340282366920938463463374607431768211455");
    EXPECT_EQ(query.numRowsAffected(), 1);
    EXPECT_FALSE(query.next());
    // Past the last row a getter gives its zero value instead of the row read before.
    EXPECT_EQ(query.valueInt(0), 0);

    // The zone of the session must not matter.
    query.execDirect(
        "SET LOCAL TimeZone TO 'Asia/Kolkata'; SELECT '2026-01-02 05:30:00.5+05:30'::timestamptz");
    ASSERT_TRUE(query.next());
    // 05:30:00.5 at an offset of +05:30 is half a second past midnight in UTC, whatever zone the
    // session displays.
    EXPECT_EQ(query.valueDateTime(0).toString(Qt::ISODateWithMs), "2026-01-02T00:00:00.500Z");
}

// A null QString or QByteArray is stored as an empty value, not as NULL. An empty QVariant, a
// typed QVariant without a value and an invalid QDateTime do become NULL, and typed getters then
// give false or 0.
TEST_P(DatabaseLayer, NullIsWhatIsAbsentAndNothingElse)
{
    DatabaseQuery query(
        connection,
        "INSERT INTO item VALUES (1, ?, ?, ?, ?, ?) RETURNING name, flag, number, data, at");
    query.bindValues(QString(), QVariant(), QVariant(QMetaType::fromType<int>()), QByteArray(),
                     QDateTime());
    ASSERT_TRUE(query.next());
    EXPECT_FALSE(query.isNull(0));
    EXPECT_FALSE(query.isNull(3));
    for (const int column : {1, 2, 4}) {
        EXPECT_TRUE(query.isNull(column)) << column;
        EXPECT_EQ(query.value(column), QVariant()) << column;
    }
    EXPECT_FALSE(query.valueBool(1));
    EXPECT_EQ(query.valueInt(2), 0);
}

TEST_P(DatabaseLayer, ATextEndsAtAZeroByteInsteadOfSpoilingTheTransaction)
{
    DatabaseTransaction transaction("batch", connection, true);
    DatabaseQuery query(connection, "SELECT length(:name::text)");
    // Eleven bytes: four before the zero byte, the zero and six after it. PostgreSQL text can't
    // hold a zero byte, and an error from the server would abort the transaction around it, so the
    // text is cut and its length is 4.
    query.bindValue(":name", QString::fromUtf8("PC-7\0; rest", 11));
    EXPECT_EQ(query.scalarInt(), 4);
}

TEST_P(DatabaseLayer, AQueryIsRunAgainWithNewValues)
{
    for (int id = 1; id <= 3; ++id)
        insert(id);
    DatabaseQuery query(connection, "SELECT id FROM item WHERE id = ? OR id = ?");
    // Once a run is over, addBindValue starts again at the first placeholder. Both get the same
    // id, so exactly one row matches.
    for (int id = 1; id <= 3; ++id) {
        query.addBindValue(id);
        query.addBindValue(id);
        EXPECT_EQ(query.nextUInt(), unsigned(id));
        EXPECT_FALSE(query.next());
    }
    query.setQueryAndPrepare("SELECT count(*) FROM item WHERE id = ANY(:ids::bigint[])");
    // Of 1, 3 and 9 the table holds two. An empty array is still a valid array that matches
    // nothing, so no special case is needed for an empty list.
    query.bindValue(":ids", idArray(std::vector<quint64>{1, 3, 9}));
    EXPECT_EQ(query.scalarInt(), 2);
    query.bindValue(":ids", idArray(std::vector<quint64>{}));
    EXPECT_EQ(query.scalarInt(), 0);
}

// The two ways to read one number differ when there is no row: nextUInt gives 0, which looks like
// a stored zero, while scalarUInt throws.
TEST_P(DatabaseLayer, AScalarNeedsARow)
{
    DatabaseQuery query(connection, "SELECT id FROM item");
    EXPECT_EQ(query.nextUInt(), 0u);
    EXPECT_EQ(messageOf<DatabaseMgrException>([&] { query.scalarUInt(); }),
              "The code expected to retrieve a value/result from it's SQL and got none");
}

TEST_P(DatabaseLayer, AMistakeInBindingIsNoWrite)
{
    DatabaseQuery query(connection, "UPDATE item SET name = ? WHERE id = ?");
    // Too few values are noticed by exec, too many already by addBindValue. The failed exec also
    // drops "all"; otherwise the 2 below would be the third value and throw too early.
    query.addBindValue("all");
    EXPECT_THROW(query.exec(), DatabaseSQLException);
    query.addBindValue(1);
    query.addBindValue(2);
    EXPECT_THROW(query.addBindValue(3), DatabaseSQLException);
}

TEST_P(DatabaseLayer, AnErrorNamesTheStatementButNoValue)
{
    insert(7);
    DatabaseQuery insertion(connection, "INSERT INTO item (id, name) VALUES (?, ?)");
    insertion.bindValues(7, "secret");
    // For 23505, a duplicate key, the server adds a detail line such as "Key (id)=(7) already
    // exists". That must not reach the message, while the statement appears as written, with its
    // question marks.
    const std::string duplicate = messageOf<DatabaseSQLException>([&] { insertion.exec(); });
    EXPECT_THAT(duplicate, testing::StartsWith("SQL exception code: 23505, msg: duplicate key"));
    EXPECT_THAT(duplicate, testing::EndsWith("query: INSERT INTO item (id, name) VALUES (?, ?)"));
    EXPECT_THAT(duplicate, testing::Not(testing::HasSubstr("(7)")));

    DatabaseQuery number(connection, "SELECT ?::integer");
    number.addBindValue("secret");
    // For 22P02 the server quotes the unreadable input in its main message, so leaving out the
    // detail line would not be enough here.
    EXPECT_THAT(
        messageOf<DatabaseSQLException>([&] { number.exec(); }),
        testing::AllOf(testing::HasSubstr("22P02"), testing::Not(testing::HasSubstr("secret"))));
}

TEST_P(DatabaseLayer, RowsComeInChunks)
{
    database.run("INSERT INTO item (id) SELECT generate_series(1, 2500)");
    // With chunks of 1000 these are no row, a part of a chunk, an end that falls exactly on a
    // chunk border, and two full chunks followed by 500 rows.
    for (const int wanted : {0, 1, 1000, 2500}) {
        DatabaseChunkedSelect rows(
            connection, fillText("SELECT id FROM item WHERE id <= %1 ORDER BY id", wanted), 1000);
        int count = 0;
        while (rows.next())
            ASSERT_EQ(rows.valueInt(0), ++count);
        EXPECT_EQ(count, wanted);
        EXPECT_FALSE(rows.next());
    }
    // A cursor needs a transaction. Where none was open, the one used for the select must be gone
    // with the object.
    EXPECT_FALSE(connection->hasTransaction());
}

TEST_P(DatabaseLayer, AStreamGivesTheConnectionBackHoweverItEnds)
{
    database.run("INSERT INTO item (id) SELECT generate_series(1, 2500)");
    // Lives outside the lambda so that it still tells how many rows came when read() is left by an
    // exception.
    int count = 0;
    const auto read = [&](const char* select, int most = 5000) {
        DatabaseRowStream rows(connection, select);
        // The limit is tested before next(), so with most = 3 the stream is abandoned after the
        // third row while the server still has more to send.
        for (count = 0; count < most && rows.next();)
            EXPECT_EQ(rows.valueInt(0), ++count);
        return count;
    };
    EXPECT_EQ(read("SELECT id FROM item WHERE id < 0"), 0);
    EXPECT_EQ(read("SELECT id FROM item ORDER BY id", 3), 3);
    // Row 2000 divides by zero. The 1999 rows before it have been delivered by then, so a caller
    // may already have used rows of a select that fails.
    EXPECT_THROW(read("SELECT i, 1 / (2000 - i) FROM generate_series(1, 2500) i"),
                 DatabaseSQLException);
    EXPECT_EQ(count, 1999);
    // The session ends itself at row 2000. Losing the server must throw and not look like the end
    // of the rows, and the same connection object must work again right afterwards.
    EXPECT_THROW(read("SELECT i, CASE WHEN i = 2000 THEN pg_terminate_backend(pg_backend_pid()) END"
                      " FROM generate_series(1, 1000000) i",
                      1000000),
                 DatabaseSQLException)
        << "half a result is none";

    // Inside an open transaction a stream must leave that transaction alone, also when it is given
    // up early; otherwise the second read or the commit would fail.
    DatabaseTransaction transaction("reading", connection);
    EXPECT_EQ(read("SELECT id FROM item ORDER BY id", 3), 3);
    EXPECT_EQ(read("SELECT id FROM item ORDER BY id"), 2500);
    transaction.commit();
}

// A cursor that a rollback has closed must not fail once more and spoil what is around it.
TEST_P(DatabaseLayer, ACursorDiesWithItsSavepointAlone)
{
    DatabaseTransaction outer("outer", connection);
    insert(1);
    {
        DatabaseTransaction inner("inner", connection);
        DatabaseChunkedSelect rows(connection, "SELECT id FROM item");
        EXPECT_TRUE(rows.next());
        // rows is destroyed after this call, when its cursor no longer exists. An error at that
        // point would abort outer and make its commit throw.
        inner.rollback();
    }
    outer.commit();
    EXPECT_EQ(ids(), "1");
}

TEST_P(DatabaseLayer, InnerTransactionsAreSavepoints)
{
    {
        DatabaseTransaction outer("outer", connection);
        insert(1);
        {
            DatabaseTransaction dropped("dropped", connection);
            insert(2);
            // deeper commits, but only into dropped, which ends without a commit. Hence both 2 and
            // 3 are lost.
            DatabaseTransaction deeper("deeper", connection);
            insert(3);
            deeper.commit();
        }
        {
            DatabaseTransaction kept("kept", connection, DatabaseTransaction::CommitOnDestroy);
            insert(4);
        }
        // 1 and 4 are pending until outer commits, so nothing can be seen from outside yet.
        EXPECT_EQ(ids(), "");
        outer.commit();
    }
    EXPECT_EQ(ids(), "1 4");
    {
        // Without CommitOnDestroy a transaction that is never committed is rolled back when it
        // goes out of scope.
        DatabaseTransaction forgotten("forgotten", connection);
        insert(5);
    }
    EXPECT_EQ(ids(), "1 4");
}

TEST_P(DatabaseLayer, AFailedSavepointLeavesTheOuterTransactionUsable)
{
    DatabaseTransaction outer("outer", connection);
    insert(1);
    {
        DatabaseTransaction inner("inner", connection);
        insert(2);
        // The duplicate 1 aborts everything since the savepoint, including the 2. Committing inner
        // must report that, yet also return to the savepoint, or the insert of 3 would be refused.
        EXPECT_THROW(insert(1), DatabaseSQLException);
        EXPECT_THROW(inner.commit(), DatabaseSQLException);
    }
    insert(3);
    outer.commit();
    EXPECT_EQ(ids(), "1 3");
}

// The server answers both commits without an error of its own, or only at the very end.
TEST_P(DatabaseLayer, ACommitThatKeepsNothingThrows)
{
    // The deferred reference is checked at commit and not at the insert, which moves the error for
    // item 99 to the very end.
    database.run("CREATE TABLE part (item bigint REFERENCES item DEFERRABLE INITIALLY DEFERRED); "
                 "GRANT ALL ON part TO django");
    for (const char* statement :
         {"INSERT INTO item VALUES (2), (2)", "INSERT INTO part VALUES (99)"}) {
        DatabaseTransaction transaction("refused", connection);
        insert(1);
        // Only the duplicate 2 fails here. It is swallowed so that commit is reached in a
        // transaction already aborted, which PostgreSQL answers with a rollback and no error.
        try {
            DatabaseQuery(connection).execDirect(statement);
        } catch (const DatabaseSQLException&) {
        }
        EXPECT_THROW(transaction.commit(), DatabaseSQLException) << statement;
        EXPECT_FALSE(connection->hasTransaction());
        EXPECT_EQ(ids(), "");
    }
    insert(3);
    EXPECT_EQ(ids(), "3");
}

TEST_P(DatabaseLayer, LocksLieInARangeOfTheirOwn)
{
    // The upper half has all its bits set, the lower half is 5. pg_locks shows them as classid
    // ffffffff and objid 5, whereas the small key 7 appears under classid 5a544c4b.
    const quint64 large = (quint64(0xFFFFFFFF) << 32) | 5;
    DatabaseTransaction transaction("lock", connection);
    EXPECT_TRUE(connection->advisoryTransactionLock(7, DatabaseConnection::SharedLock));
    EXPECT_TRUE(connection->advisoryTransactionLock(large));
    EXPECT_EQ(
        database.read(
            "SELECT string_agg(to_hex(classid::bigint) || ':' || objid, ' ' ORDER BY objid) FROM "
            "pg_locks WHERE locktype = 'advisory' AND database = (SELECT oid FROM pg_database "
            "WHERE "
            "datname = current_database())"),
        "ffffffff:5 5a544c4b:7");

    // Locks of one's own session never conflict, so a second connection has to look. Key 7 is held
    // shared: it counts as held but not as exclusively held, another shared lock succeeds, and an
    // exclusive try returns false instead of waiting. The join comes before transaction ends, so
    // the locks last throughout.
    std::thread([&] {
        const auto other = database.connection();
        EXPECT_TRUE(other->isAdvisoryLockHeld(7));
        EXPECT_FALSE(other->isAdvisoryLockHeld(7, true));
        EXPECT_TRUE(other->isAdvisoryLockHeld(large, true));
        EXPECT_FALSE(other->isAdvisoryLockHeld(8));
        DatabaseTransaction attempt("try", other);
        EXPECT_TRUE(other->advisoryTransactionLock(7, DatabaseConnection::TryLock |
                                                          DatabaseConnection::SharedLock));
        EXPECT_FALSE(other->advisoryTransactionLock(7, DatabaseConnection::TryLock));
    }).join();
}

TEST_P(DatabaseLayer, ThreadsWorkSideBySide)
{
    // Each round inserts an id, then reads its own range in chunks of 7 through a cursor in an
    // inner transaction. The last row must be the id just inserted, though it is uncommitted.
    // Rounds with an even id end without a commit of outer, which leaves 25 odd ids per thread, 50
    // in all.
    const auto work = [&](int first) {
        const auto own = database.connection();
        for (int id = first; id < first + 50; ++id) {
            DatabaseTransaction outer("outer", own);
            DatabaseQuery query(own, "INSERT INTO item (id, name) VALUES (?, ?)");
            query.bindValues(id, QString::number(id));
            query.exec();
            DatabaseTransaction inner("inner", own);
            DatabaseChunkedSelect rows(
                own,
                fillText("SELECT name FROM item WHERE id >= %1 AND id < %2 ORDER BY id", first,
                         first + 50),
                7);
            int last = 0;
            while (rows.next())
                last = rows.valueInt(0);
            ASSERT_EQ(last, id);
            inner.commit();
            if (id % 2)
                outer.commit();
        }
    };
    std::thread one(work, 1000), two(work, 2000);
    one.join();
    two.join();
    EXPECT_EQ(database.read("SELECT count(*) || ' ' || bool_and(id % 2 = 1) FROM item"), "50 true");
}
