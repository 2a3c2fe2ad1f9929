/*
 * Cuts connections and stops servers beneath the database layer and checks what its users notice.
 * Inside a transaction a loss must surface as an exception, since earlier statements are gone with
 * it; outside one it is mended without a word. The LostDatabase tests run twice, straight to the
 * server and through the pooler. A connection belongs to its thread, so database.connection()
 * gives the same one again until it is released or the thread ends.
 */
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "support/database.h"
#include "support/wait_for.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QTcpServer>

#include <atomic>
#include <thread>

#include <unistd.h>

using namespace ZT;

namespace {

QString logPath()
{
    // The first call opens the log, later ones only return its path. The folder is declared first
    // because opening needs it, and it is removed when the process ends.
    static const QTemporaryDir folder;
    static const bool open = [] {
        setupLogging(folder.filePath("log"), kLogInfo, false, "test");
        return true;
    }();
    Q_UNUSED(open);
    return folder.filePath("log");
}

// What has been logged since it was made.
class LogSince {
public:
    // Asking for the path also opens the log, so an object of this class has to exist before the
    // events that it is to count.
    LogSince() : m_start(QFileInfo(logPath()).size()) {}

    int count(const QString& text) const
    {
        QFile file(logPath());
        // -1 means that the log couldn't be read. It differs from any real count, so an expected 0
        // can't be met by accident.
        return file.open(QIODevice::ReadOnly) && file.seek(m_start)
                   ? int(file.readAll().count(text.toUtf8()))
                   : -1;
    }

private:
    qint64 m_start;
};

int openSockets()
{
    int count = 0;
    // The entries are links to targets such as "socket:[4711]", which don't exist as files. QDir
    // lists such broken links only with QDir::System.
    for (const QFileInfo& entry : QDir("/proc/self/fd").entryInfoList(QDir::System | QDir::Files))
        count += entry.symLinkTarget().contains("socket:");
    return count;
}

} // namespace

class LostDatabase : public testing::TestWithParam<TestDatabase::Road> {
protected:
    void insert(const DatabaseConnectionPtr& connection, int id)
    {
        DatabaseQuery(connection).execDirect(fillText("INSERT INTO item VALUES (%1)", id));
    }
    static void createTable(TestDatabase& database)
    {
        database.run("CREATE TABLE item (id integer); GRANT ALL ON item TO django");
    }
};

INSTANTIATE_TEST_SUITE_P(, LostDatabase,
                         testing::Values(TestDatabase::Direct, TestDatabase::Pooled),
                         [](const auto& info) {
                             return info.param == TestDatabase::Direct ? "Direct" : "Pooled";
                         });

TEST_P(LostDatabase, InsideATransactionNothingIsKeptAndNothingRunsOnItsOwn)
{
    TestDatabase database(GetParam());
    createTable(database);
    {
        const auto connection = database.connection();
        DatabaseTransaction outer("outer", connection);
        insert(connection, 1);
        DatabaseTransaction inner("inner", connection);
        insert(connection, 2);
        database.killConnections();
        // The loss is noticed here. From now on everything on this thread has to fail until both
        // transactions are gone, even asking for a connection: a fresh one would know nothing of
        // the transaction, and row 4 would be committed on its own.
        EXPECT_THROW(insert(connection, 3), DatabaseSQLException);
        // A handler that goes on all the same.
        EXPECT_THROW(insert(connection, 4), DatabaseSQLException);
        EXPECT_THROW(database.connection(), DatabaseSQLException);
        EXPECT_THROW(DatabaseTransaction("another", connection), DatabaseSQLException);
        // A rollback has nothing left to undo and succeeds. A commit must not, because rows 1 and
        // 2 are lost.
        EXPECT_NO_THROW(inner.rollback());
        EXPECT_THROW(outer.commit(), DatabaseSQLException);
    }
    // With the transactions gone the thread gets a working connection again, and 5 is the only
    // row.
    insert(database.connection(), 5);
    EXPECT_EQ(database.read("SELECT string_agg(id::text, ' ') FROM item"), "5");
}

TEST_P(LostDatabase, BetweenTransactionsNobodyNotices)
{
    DatabaseServer server;
    TestDatabase database(GetParam(), server);
    createTable(database);
    const auto connection = database.connection();
    insert(connection, 1);
    database.killConnections();
    // The same connection object is used throughout and reconnects inside. A transaction may do so
    // too as long as it is only beginning, since nothing in it can have been lost yet.
    insert(connection, 2);
    server.stop();
    server.start();
    DatabaseTransaction transaction("after the restart", connection);
    insert(connection, 3);
    transaction.commit();
    EXPECT_EQ(database.read("SELECT count(*) FROM item"), "3");
}

TEST_P(LostDatabase, ADeadServerIsGivenUpAfterTenAttempts)
{
    DatabaseServer server;
    TestDatabase database(GetParam(), server);
    const auto connection = database.connection();
    server.stop();

    const LogSince log;
    try {
        // The constructor is what throws; the line after it is reached only if a transaction began
        // without a server.
        DatabaseTransaction("transaction", connection);
        ADD_FAILURE() << "a transaction without a server";
    } catch (const DatabaseMgrException& exception) {
        EXPECT_EQ(exception.code(), DatabaseMgrException::NotOpened);
    }
    // Of ten attempts the first nine announce how many are left, from 9 down to 1, each once. The
    // space after the number keeps "1" from matching "10".
    for (int left = 1; left <= 9; ++left)
        EXPECT_EQ(log.count(fillText("retries left %1 ", left)), 1) << left;
    EXPECT_EQ(log.count("|FATAL|test|cannot open"), 2) << "one at once, one at the end";

    server.start();
    // Giving up isn't final: the next request for a connection tries again.
    EXPECT_EQ(DatabaseQuery(database.connection(), "SELECT 1").scalarInt(), 1);
}

TEST_P(LostDatabase, PooledTasksGiveTheirConnectionsBack)
{
    TestDatabase database(GetParam());
    const int before = openSockets();
    constexpr int kThreads = 4;
    std::atomic<int> sum = 0;
    std::vector<std::thread> workers;
    for (int i = 0; i < kThreads; ++i) {
        workers.emplace_back([&] {
            for (int task = 0; task < 50; ++task) {
                // Each task takes a connection and gives it back: 4 threads with 50 tasks that add
                // 1 make the 200 below.
                sum += DatabaseQuery(database.connection(), "SELECT 1").scalarInt();
                DatabaseMgr::releaseThreadConnection();
            }
            database.connection(); // the end of the thread closes this one
        });
    }
    for (std::thread& worker : workers)
        worker.join();
    EXPECT_EQ(sum, 200);
    // Counted after the threads have been joined, so the connection that each left open at its end
    // must be closed by now.
    EXPECT_EQ(openSockets(), before);
    // The pooler keeps its own for those who come next, but needs no more than were busy at once.
    const int kept = GetParam() == TestDatabase::Direct ? 0 : kThreads;
    EXPECT_TRUE(waitFor([&] { return database.connectionCount() <= kept; }));
}

TEST(DatabaseStart, TakesTheConnectionThatTheThreadHas)
{
    TestDatabase database;
    // A row whose id is ahead of the sequence. The start has to move the sequence past it, so the
    // next value is 501.
    database.run("INSERT INTO admin.ldap_extract_tmp (id, server_id, type) VALUES (500, 1, 1)");
    const auto connection = database.connection();
    EXPECT_EQ(DatabaseMgr::openAdminDatabaseAtStartup(), 0);
    EXPECT_EQ(database.connection(), connection);
    EXPECT_EQ(database.read("SELECT nextval('admin.ldap_extract_tmp_id_seq')"), "501");

    // The start needs this function. Without it the failure comes back as -1 and not as an
    // exception.
    database.run("DROP FUNCTION admin.reset_ldap_extract_tmp_number_fountain()");
    EXPECT_EQ(DatabaseMgr::openAdminDatabaseAtStartup(), -1);
}

TEST(DatabaseStart, AQueryOutlivesTheReleaseOfItsConnection)
{
    TestDatabase database(TestDatabase::Direct);
    {
        DatabaseQuery query(database.connection(), "SELECT generate_series(1, 2)");
        EXPECT_EQ(query.nextUInt(), 1u);
        // The thread lets go of its connection, but the query still holds it. So the second row
        // can be read, scalarInt() gives the 1 of the first row again, and the server counts one
        // connection until the query is destroyed.
        DatabaseMgr::releaseThreadConnection();
        EXPECT_EQ(query.nextUInt(), 2u);
        EXPECT_EQ(query.scalarInt(), 1);
        EXPECT_EQ(database.connectionCount(), 1);
    }
    EXPECT_TRUE(waitFor([&] { return database.connectionCount() == 0; }));
}

// As where a name has an IPv6 address that leads nowhere, or the first of two servers is switched
// off.
TEST(DatabaseStart, TheNextAddressServesWhereOneIsSilent)
{
    TestDatabase database(TestDatabase::Direct);
    QTcpServer silent;
    const QString address = fillText("127.%1.%2.1", getpid() >> 8 & 0xff, getpid() & 0xff);
    // The system accepts connections to a listening socket, but nobody ever answers on them. So
    // connecting succeeds, and only a limit on the wait for an answer leads on to the next
    // address. The value of Direct serves as the port number.
    ASSERT_TRUE(silent.listen(QHostAddress(address), TestDatabase::Direct));
    // libpq tries the hosts of a comma-separated PGHOST in order, so the silent one comes first.
    qputenv("PGHOST", address.toUtf8() + ',' + qgetenv("PGHOST"));
    EXPECT_EQ(DatabaseQuery(database.connection(), "SELECT 1").scalarInt(), 1);
}

TEST(DatabasePort, FollowsTheEnvironment)
{
    // PGPORT wins over the switch, and one that isn't a number gives 0, not the default. Without
    // it, only the exact value "1" of SKIP_PGBOUNCER selects 9432; "true" has no effect.
    const struct {
        const char* port;
        const char* skip;
        unsigned expected;
    } cases[] = {{"5433", "1", 5433},
                 {"many", "", 0},
                 {nullptr, "1", 9432},
                 {nullptr, "true", 9433},
                 {nullptr, nullptr, 9433}};
    for (const auto& given : cases) {
        // A null pointer unsets the variable, so that nothing from the surroundings of the test or
        // from the case before shows through.
        given.port ? qputenv("PGPORT", given.port) : qunsetenv("PGPORT");
        given.skip ? qputenv("SKIP_PGBOUNCER", given.skip) : qunsetenv("SKIP_PGBOUNCER");
        EXPECT_EQ(databasePort(), given.expected);
    }
}
