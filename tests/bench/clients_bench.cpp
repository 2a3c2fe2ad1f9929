// What a console waits for with a large fleet, through the real admin server, beside plain libpq.
#include "proto/messages.h"
#include "runtime/text.h"
#include "support/admin_server.h"

#include <libpq-fe.h>

#include <cstdio>

using namespace gpb_server;

namespace {

constexpr int kClients = 100000;
constexpr int kRounds = 3;

// Milliseconds, the best of a few rounds.
template <typename Work>
double timeOf(
    Work work, const std::function<void()>& prepare = [] {})
{
    // Starts above what a round can take, so the first round always replaces it.
    double best = 1e12;
    for (int round = 0; round < kRounds; ++round) {
        // Preparation runs before each round and outside the clock, so emptying a table, for
        // example, is not counted as part of the work.
        prepare();
        QElapsedTimer clock;
        clock.start();
        work();
        best = std::min(best, double(clock.nsecsElapsed()) / 1e6);
    }
    return best;
}

// The goal is only printed beside the ratio; nothing fails when it is missed. For example, 300
// beside 200 gives a ratio of 1.50.
void report(const char* what, double measured, double yardstick, const char* unit, double goal)
{
    printf("%-52s %8.1f beside %8.1f %-3s ratio %5.2f, goal at most %.0f\n", what, measured,
           yardstick, unit, measured / yardstick, goal);
}

// PQexec() returns after the whole result has arrived, so the time includes the transfer of all
// rows. libpq gives an empty message for a statement that succeeded.
void runPlain(PGconn* handle, const char* sql)
{
    const ZT::DatabaseResult result(PQexec(handle, sql));
    EXPECT_STREQ(PQresultErrorMessage(result.get()), "");
}

} // namespace

TEST(Clients, AreListedAndAssociated)
{
    // The first process only starts the same program again inside the sandbox and returns. The
    // variable is set before that because the child inherits the environment. The temporary folder
    // lasts until the child has ended.
    if (!hasOwnFolders()) { // as inOwnFolders, but with the output shown
        const QTemporaryDir folder;
        qputenv("TEST_HAS_OWN_FOLDERS", "1");
        EXPECT_EQ(QProcess::execute(sourcePath("tools/sandbox"),
                                    {"-n", folder.path(), QCoreApplication::applicationFilePath()}),
                  0);
        return;
    }
    AdminServer server;
    TestDatabase& database = server.system.database;
    // Clients get ids from 1 to 100,000, and 30 neighbours share a comment: i = 30 to 59 are all
    // in 'room 1', by integer division. Filesets 200 to 299 are the ones that the associations
    // below point to. ANALYZE gives the planner figures for the new rows before anything is timed.
    database.run(
        fillText("ALTER TABLE admin.user_clone_group DISABLE TRIGGER USER;"
                 "INSERT INTO admin.user_clone_group (id, type, name, comment, serial_or_mac) "
                 "SELECT i, 13, 'computer-' || i, 'room ' || i / 30, 'C02X' || i "
                 "FROM generate_series(1, %1) i;"
                 "INSERT INTO admin.user (ucg_id, name, unique_machine_id) "
                 "SELECT id, name, md5(name) FROM admin.user_clone_group;"
                 "INSERT INTO admin.fileset (id, name) SELECT i, 'fileset ' || i "
                 "FROM generate_series(200, 299) i;"
                 "INSERT INTO admin.fileset_revision (id, fileset_id, is_default) "
                 "SELECT id, id, true FROM admin.fileset; ANALYZE",
                 kClients));
    const QString key = server.openSessionWithAllKeys("anna", {"--user-ids", "2"});
    auto console = server.logOn(key);
    const ZT::DatabaseConnectionPtr connection = database.connection();
    connection->ensureOpen();
    PGconn* const handle = connection->handle();

    qsizetype answerSize = 0;
    // ASSERT_EQ needs a function that returns nothing, so the size of the answer goes out through
    // `answerSize`. A failed request leaves only this lambda, and the previous size then stays.
    const auto ask = [&](AdminRequestType code, const QByteArray& data = {}) {
        const auto answer = console->ask(code, {1}, data);
        ASSERT_EQ(resultOf(answer), 0);
        answerSize = answer->data.size();
    };

    // Taken before the first listing. A peak never falls, so the later difference is what the
    // listings added to it. The plain query does not disturb it, as its result is held in this
    // process and not in the server.
    const qint64 peakBefore = server.process.peakMemoryKiB();
    const double tree = timeOf([&] { ask(ZTS_GET_ALL_USERS_AND_GROUPS); });
    // The yardstick is a single query for the clients with their joins, received in full as text
    // but not converted.
    report("100,000 clients listed", tree, timeOf([&] {
               runPlain(handle, "SELECT c.id, c.parent_id, c.original_id, c.type, c.flags, c.name, "
                                "c.comment, c.state, c.serial_or_mac, c.management_mode, "
                                "coalesce(m.udid, u.unique_machine_id), m.ucg_id IS NOT NULL, "
                                "u.ucg_id IS NOT NULL FROM admin.user_clone_group c "
                                "LEFT JOIN admin.user u ON u.ucg_id = c.id LEFT JOIN "
                                "admin.mobile_client_info m ON m.ucg_id = c.id "
                                "AND m.udid IS NOT NULL");
           }),
           "ms", 2);
    // Both figures become MiB: the peak comes in KiB and is divided by 1024, the answer in bytes
    // and is divided by 1 << 20.
    report("growth of the server's peak memory, and the answer",
           double(server.process.peakMemoryKiB() - peakBefore) / 1024,
           double(answerSize) / (1 << 20), "MiB", 4);

    const auto empty = [&] { database.run("TRUNCATE admin.association CASCADE"); };
    // The list is built and serialized once, outside the clock, and each round sends it to an
    // emptied table. Filesets go round in a circle of 100: i = 250 gets 250, and i = 300 gets 200
    // again.
    const auto create = [&](int count) {
        Associations list;
        for (int i = 1; i <= count; ++i) {
            Association& association = *list.add_associations();
            association.set_user_id(quint64(i));
            association.set_fileset_or_group_id(quint32(200 + i % 100));
        }
        const QByteArray data = serializeToByteArray(list);
        return timeOf([&] { ask(ZTS_ASSOCIATION_BATCH_CREATE, data); }, empty);
    };
    // All inserts share one transaction, so the yardstick pays for 10,000 round trips but for just
    // one commit.
    const auto insertOneByOne = [&] {
        runPlain(handle, "BEGIN");
        for (int i = 1; i <= 10000; ++i) {
            const QByteArray client = QByteArray::number(i);
            const QByteArray fileset = QByteArray::number(200 + i % 100);
            // These pointers refer to the two byte arrays above, which must live until
            // PQexecParams() returns. Without types or lengths the values go as text and the
            // server works out their types.
            const char* const values[] = {client, fileset};
            PQclear(PQexecParams(handle,
                                 "INSERT INTO admin.association (user_group_id, "
                                 "fileset_or_group_id) VALUES ($1, $2) RETURNING id",
                                 2, nullptr, values, nullptr, nullptr, 0));
        }
        runPlain(handle, "COMMIT");
    };
    const double few = create(1000);
    const double many = create(10000);
    report("10,000 associations created, and single inserts", many, timeOf(insertOneByOne, empty),
           "ms", 5);
    // Milliseconds for 1,000 associations are microseconds for one. If 10,000 take 500 ms, many /
    // 10 is 50 us each; with 60 ms for 1,000, the ratio is 0.83. More than 1 would mean that
    // larger batches cost more for each association.
    report("one of 10,000, and one of 1,000", many / 10, few, "us", 1);

    // The last round of single inserts has left its 10,000 rows. They go first, so that the next
    // statement gives each row of the group table exactly one association.
    empty();
    database.run("INSERT INTO admin.association (user_group_id, fileset_or_group_id) "
                 "SELECT id, 200 + id % 100 FROM admin.user_clone_group; ANALYZE");
    console = server.logOn(key); // the inserts may have lasted longer than a console may be idle
    const double associations = timeOf([&] { ask(ZTS_GET_ASSOCIATION_INFO_BATCH); });
    report("100,000 associations listed", associations, timeOf([&] {
               runPlain(handle, "SELECT a.*, string_agg(afr.fileset_revision_id::text, '|') "
                                "FROM admin.association a "
                                "LEFT JOIN admin.association_fileset_revision afr "
                                "ON afr.association_id = a.id GROUP BY a.id");
           }),
           "ms", 2);
}
