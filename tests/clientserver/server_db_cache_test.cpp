/*
 * Tests ServerDBCache against a real PostgreSQL database. Logons, fileset statuses and clears go
 * into the cache's memory at once, and a cycle carries them to the tables: syncData() inside a
 * transaction, then commit(), then committed() on the object that syncData() returned. The cache
 * answers from what a cycle has loaded, so a test that changes a table by SQL needs a sync()
 * before it asks. The tests let cycles fail, wait and meet other sessions, and check that reports
 * are neither lost nor written over newer data.
 */
#include "admindb/locks.h"
#include "clientserver/cache/server_db_cache.h"

#include "clientserver/cache/preferences.h"
#include "messaging/client_certificates.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "support/database.h"
#include "support/wait_for.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <QUuid>

#include <gtest/gtest.h>

#include <thread>

namespace {

// Three clients cover the usual cases: row 1 has a machine ID, a serial number and a prior name,
// row 2 has none of these and is locked, and row 3 is archived. Each ucg_id is the row's id plus
// 100, so a mix-up of the two shows.
class ServerCache : public testing::Test {
protected:
    ServerCache()
    {
        setPrefs({});
        database.run(
            "INSERT INTO admin.user (id, ucg_id, name, prior_name, unique_machine_id, "
            "serial_or_mac, platform, state, management_mode, status, new_user_flag, "
            "needs_inventory_client) VALUES "
            "(1, 101, 'Lab-1', 'Old-1', 'M1', 'S1', 'W', 0, 1, 0, 0, 1),"
            "(2, 102, 'Lab-2', NULL, NULL, NULL, 'W', 0, 0, 1, 0, 0),"
            "(3, 103, 'Gone', NULL, 'M3', 'S3', 'W', 1, 0, 0, 0, 0);"
            "INSERT INTO admin.user_clone_group (id, name, type) VALUES (500, 'Waiting', 13)");
    }

    // Runs one cycle. committed() may only follow a commit() that succeeded. Without a commit, the
    // early return destroys first the cycle and then the transaction, which rolls back, and the
    // cache has to keep that cycle's reports for the next one.
    void sync(bool commit = true, bool mayWait = true)
    {
        ZT::DatabaseTransaction transaction("test", database.connection());
        auto cycle = cache.syncData(mayWait);
        if (!commit)
            return;
        transaction.commit();
        cycle.committed();
    }

    ClientReport device(const char* name, const char* machineId, const char* serial = "")
    {
        return {.name = name,
                .machineId = machineId,
                .serialOrMac = serial,
                .address = QHostAddress("10.0.0.7"),
                .platform = 'W'};
    }
    LogonVerdict verdictOn(const ClientReport& device, const char* version = "14.0.0",
                           const RequestSender& sender = kBooster)
    {
        return cache.registerLogon(device, version, sender);
    }
    bool logOn(const ClientReport& device, const char* version = "14.0.0",
               const RequestSender& sender = kBooster)
    {
        return verdictOn(device, version, sender).client != nullptr;
    }
    QString addressOf(int row)
    {
        return database.read(QString("SELECT ip_address FROM admin.user WHERE id = %1").arg(row));
    }

    // A sender with speaksForOthers needn't be the device that it reports, so tests that aren't
    // about the sender can log on any client.
    static inline const RequestSender kBooster{.speaksForOthers = true};
    static inline const QString kAddress = "167772167";

    TestDatabase database;
    ServerDBCache cache;
};

} // namespace

TEST_F(ServerCache, DecidesWhoMayLogOn)
{
    // This client has a serial number but no machine ID, so its first accepted logon is what ties
    // it to a machine.
    database.run("INSERT INTO admin.user (id, ucg_id, name, serial_or_mac, new_user_flag) "
                 "VALUES (4, 104, 'Boxed', 'S4', 0)");
    sync();
    // The order of the cases counts, because an accepted logon changes the cache before any cycle.
    // Boxed refuses M6 with the serial S9, takes M6 with the stored S4, and from then on belongs
    // to M6, so M7 is refused although it brings S4 as well. For Lab-1 both IDs have to agree, but
    // an empty serial number isn't compared. Lab-2 has nothing stored and takes any device.
    const struct {
        const char* name;
        const char* machineId;
        const char* serial;
        ucgid_t id; // 0: refused
    } cases[] = {
        {"LAB-1", "M1", "S1", 101}, {"lab-1", "M1", "", 101},   {"lab-1", "M1", "S9", 0},
        {"lab-1", "M9", "S1", 0},   {"old-1", "M1", "", 101},   {"Lab-2", "any", "any", 102},
        {"Gone", "M3", "S3", 0},    {"Waiting", "M4", "", 0},   {"new", "M5", "", 0},
        {"Boxed", "M6", "S9", 0},   {"Boxed", "M6", "S4", 104}, {"Boxed", "M7", "S4", 0},
    };
    for (const auto& c : cases) {
        const auto client = verdictOn(device(c.name, c.machineId, c.serial)).client;
        EXPECT_EQ(client ? client->ucg_id : 0, c.id) << c.name << c.machineId;
    }
    // A device that still uses its prior name is found by it, and the verdict tells it the present
    // name. It brought no serial number, so S1 is the one that the cache knows.
    const LogonVerdict verdict = verdictOn(device("old-1", "M1"));
    ASSERT_TRUE(verdict.client);
    EXPECT_EQ(verdict.client->name, "Lab-1");
    EXPECT_EQ(verdict.client->serial_or_mac, "S1");
    EXPECT_EQ(verdict.client->management_mode, ZTIClient::ManagementMode::InventoryOnly);
    EXPECT_TRUE(verdict.needsInventoryClient);
    EXPECT_TRUE(verdictOn(device("Gone", "M3")).isArchived);
}

TEST_F(ServerCache, WritesLogonsOnceTheyAreCommitted)
{
    sync();
    ASSERT_TRUE(logOn(device("Lab-1", "M1")));
    // The cycle writes the address, but the rollback takes it away again. The report has to
    // survive in the cache, or the later cycles would have nothing to write.
    sync(false);
    EXPECT_EQ(addressOf(1), "0") << "rolled back";

    // A newer report of the same device replaces what comes back from the failed cycle.
    ClientReport newer = device("Lab-1", "M1");
    newer.address = QHostAddress("10.0.0.8");
    sync(false);
    ASSERT_TRUE(logOn(newer));
    ASSERT_TRUE(logOn(device("Lab-2", "M2", "S2")));
    sync();
    EXPECT_EQ(addressOf(1), "167772168");
    EXPECT_EQ(addressOf(2), kAddress);
    EXPECT_EQ(database.read("SELECT unique_machine_id FROM admin.user WHERE id = 2"), "M2");

    // Setting the addresses to 0 behind the cache's back makes a second write visible: a report
    // that was still queued after its commit would bring the old address back.
    database.run("UPDATE admin.user SET ip_address = 0");
    sync();
    EXPECT_EQ(addressOf(1), "0") << "nothing is written twice";
}

TEST_F(ServerCache, KeepsLogonsWhenTheConnectionIsLostInACycle)
{
    sync();
    ASSERT_TRUE(logOn(device("Lab-1", "M1")));
    // The connection goes after syncData() has handed over its reports and before the commit.
    // commit() throws, committed() isn't reached, and unwinding destroys the cycle as if it had
    // been rolled back.
    EXPECT_ANY_THROW({
        ZT::DatabaseTransaction transaction("test", database.connection());
        auto cycle = cache.syncData();
        database.killConnections();
        transaction.commit();
        cycle.committed();
    });
    sync();
    EXPECT_EQ(addressOf(1), kAddress);
}

TEST_F(ServerCache, OneLogonThatTheDatabaseRefusesHoldsUpNoOther)
{
    sync();
    // 500 UUIDs of 32 hex digits each make 16,000 bytes, while an entry of a PostgreSQL B-tree can
    // hold about 2,700.
    QByteArray tooLongForItsIndex; // and it can't be compressed
    for (int i = 0; i < 500; ++i)
        tooLongForItsIndex += QUuid::createUuid().toRfc4122().toHex();
    // The refused report is queued first and shares its cycle with a good one. An error in
    // PostgreSQL aborts the whole transaction unless a savepoint or a retry contains it, so the
    // good report arrives only if the cache keeps the two apart.
    ASSERT_TRUE(logOn(device("Lab-2", tooLongForItsIndex)));
    ASSERT_TRUE(logOn(device("Lab-1", "M1")));
    sync();
    EXPECT_EQ(addressOf(1), kAddress);
    EXPECT_EQ(addressOf(2), "0");
}

TEST_F(ServerCache, KeepsTheLatestReportsWhileCyclesComeAndFail)
{
    // The rows get the ids 1000 to 1099, one for each client.
    constexpr int kClients = 100, kThreads = 4, kCycles = 20;
    database.run(QString("INSERT INTO admin.user (id, ucg_id, name, unique_machine_id, platform, "
                         "state, new_user_flag) SELECT i, i, 'many-' || i, 'M' || i, 'W', 0, 0 "
                         "FROM generate_series(1000, %1) i")
                     .arg(999 + kClients));
    sync();
    std::atomic<bool> isOver{false};
    std::array<quint32, kClients> latest{};
    std::vector<std::thread> threads;
    for (int t = 0; t < kThreads; ++t)
        threads.emplace_back([&, t] {
            for (quint32 address = 1; !isOver; ++address) {
                // Each thread has clients of its own: thread 1 reports 1, 5, 9 and so on. So every
                // element of latest has a single writer and needs no lock, and the addresses of a
                // client only go up.
                for (int i = t; i < kClients; i += kThreads) {
                    const QByteArray number = QByteArray::number(1000 + i);
                    ClientReport report = device("many-" + number, "M" + number);
                    report.address = QHostAddress(address);
                    EXPECT_TRUE(logOn(report));
                    latest[size_t(i)] = address;
                }
            }
        });
    // Every other cycle is rolled back while the threads go on reporting. A report that returns
    // from a failed cycle must not replace a newer one that came in meanwhile.
    for (int cycle = 0; cycle < kCycles; ++cycle)
        sync(cycle % 2 == 0);
    isOver = true;
    for (std::thread& thread : threads)
        thread.join();
    // One more failed cycle after the last report makes sure that even the final addresses have to
    // come back once before they are written.
    sync(false);
    sync();
    QStringList expected;
    for (const quint32 address : latest)
        expected += QString::number(address);
    EXPECT_EQ(database.read("SELECT string_agg(ip_address::text, ',' ORDER BY id) FROM admin.user "
                            "WHERE id >= 1000"),
              expected.join(','));
}

TEST_F(ServerCache, DoesNotBringBackAClientThatWasAddedAnew)
{
    sync();
    ASSERT_TRUE(logOn(device("Lab-1", "M1")));
    // The row gets another ucg_id between the logon and the cycle, as if the client had been
    // deleted and added again. The queued report belongs to 101, which no row has any more, so it
    // must neither change the row nor keep 101 known.
    database.run("UPDATE admin.user SET ucg_id = 201 WHERE id = 1");
    sync();
    EXPECT_EQ(database.read("SELECT ucg_id FROM admin.user WHERE id = 1"), "201");
    EXPECT_TRUE(cache.isKnownClient(201));
    EXPECT_FALSE(cache.isKnownClient(101));

    // Lab-2 had no machine ID, so the cache has accepted M2 in memory. By the time of the cycle
    // the row says M8, and the report has to give way as a whole: neither its machine ID nor its
    // address is written.
    ASSERT_TRUE(logOn(device("Lab-2", "M2")));
    database.run("UPDATE admin.user SET unique_machine_id = 'M8' WHERE id = 2");
    sync();
    EXPECT_EQ(database.read("SELECT unique_machine_id FROM admin.user WHERE id = 2"), "M8")
        << "the client has been given to another computer";
    EXPECT_EQ(addressOf(2), "0");
}

// Consoles lock, archive and add clients all the while.
TEST_F(ServerCache, WaitsForAConsoleWithoutHoldingWhatThatMayWant)
{
    sync();
    // True when one session of this database waits for a lock while the rows of 102 and 103 are
    // both free. SKIP LOCKED leaves out a row that the waiting cycle holds, so the count would
    // fall to 1 if it had locked one of them.
    const auto isWaitingWithoutRows = [&] {
        return waitFor([&] {
                   return database.read("SELECT count(*) FROM pg_stat_activity WHERE datname = "
                                        "current_database() AND wait_event_type = 'Lock'") == "1";
               }) &&
               database.read("SELECT count(*) FROM (SELECT FROM admin.user WHERE ucg_id > 101 "
                             "FOR UPDATE SKIP LOCKED) free") == "2";
    };
    const auto console = ZT::DatabaseMgr::createConnection("console", false);
    // The optional lets the test end the console's transaction at a chosen moment: reset() rolls
    // it back, and that releases its locks.
    std::optional<ZT::DatabaseTransaction> change(std::in_place, "adds a client", console);
    console->advisoryTransactionLock(kNewClientsLock);
    ASSERT_TRUE(logOn(device("Lab-2", "M2")));
    ASSERT_TRUE(logOn(device("Lab-1", "M1")));
    cache.clearNeedsInventoryClient(102);
    // The unknown name is refused, but the cycle still has to deal with it, and for that it needs
    // kNewClientsLock, which the console holds. It must ask for this lock before it touches the
    // rows of the other two clients.
    ASSERT_FALSE(logOn(device("newcomer", "M5")));
    const auto cycle = [this] {
        sync();
        // The cycle runs on a thread of its own, which gives its connection back before it ends.
        ZT::DatabaseMgr::releaseThreadConnection();
    };
    std::thread withNewcomer(cycle);
    EXPECT_TRUE(isWaitingWithoutRows());
    change.reset();
    withNewcomer.join();
    EXPECT_EQ(addressOf(2), kAddress);

    change.emplace("locks a client", console);
    console->execute("SELECT FROM admin.user WHERE ucg_id = 101 FOR UPDATE");
    // Now the console holds the row of 101, and no newcomer is involved. The reports come in as
    // 102 and then 101, so a cycle that locked rows in the order of arrival would hold 102 while
    // it waits for 101, and a console that wants both could end in a deadlock with it.
    ASSERT_TRUE(logOn(device("Lab-2", "M2")));
    ASSERT_TRUE(logOn(device("Lab-1", "M1")));
    std::thread withoutNewcomer(cycle);
    EXPECT_TRUE(isWaitingWithoutRows());
    change.reset();
    withoutNewcomer.join();
}

// The check of a foreign key keeps its plan, and the one of a small table reads all of it. Nor do
// the statistics of a pilot lead to reading the whole fleet's rows for the report of a few.
TEST_F(ServerCache, WritesTheScriptsOfAFleetAsFastAfterAPilot)
{
    constexpr int kPilot = 3, kFleet = 200, kFilesets = 10;
    database.run(
        fillText("INSERT INTO admin.user (id, ucg_id, name, unique_machine_id, new_user_flag) "
                 "SELECT i, i, i, i, 0 FROM generate_series(1000, %1) i;"
                 "INSERT INTO admin.fileset (id, name) SELECT i, i FROM generate_series(1, %2) i;"
                 "INSERT INTO admin.fileset_revision (id, fileset_id) "
                 "SELECT i, i FROM generate_series(1, %2) i",
                 1000 + kFleet, kFilesets));
    sync();
    const auto report = [&](ucgid_t first, ucgid_t last) {
        gpb_client::FilesetStatus status;
        status.set_status(4);
        status.add_scripts()->set_file_id(71);
        for (ucgid_t id = first; id <= last; ++id) {
            for (quint32 revision = 1; revision <= kFilesets; ++revision) {
                status.set_fs_revision_id(revision);
                ASSERT_TRUE(cache.updateFilesetStatus(id, status));
            }
        }
    };
    // Both ends count, so the pilot is 4 clients with 10 filesets each, 40 statuses. ANALYZE then
    // makes the planner believe that the table is about that small.
    report(1000, 1000 + kPilot);
    sync();
    database.run("ANALYZE admin.user_status");

    struct Work {
        int scans = 0, rowsByIndex = 0, newRows = 0;
    };
    // Measures what one cycle does to user_status. The view pg_stat_xact_user_tables counts for
    // the current transaction, so both readings have to happen inside it, and their difference is
    // the cycle's share.
    const auto workOfCycle = [&] {
        const auto soFar = [&] {
            ZT::DatabaseQuery query(database.connection(),
                                    "SELECT seq_scan, idx_tup_fetch, n_tup_ins "
                                    "FROM pg_stat_xact_user_tables "
                                    "WHERE relid = 'admin.user_status'::regclass");
            Work work;
            if (query.next())
                work = {query.valueInt(0), query.valueInt(1), query.valueInt(2)};
            return work;
        };
        ZT::DatabaseTransaction transaction("test", database.connection());
        const Work before = soFar();
        auto cycle = cache.syncData();
        const Work after = soFar();
        // Read before the commit, to show that the cycle leaves sequential scans enabled for
        // whatever follows in the same transaction.
        EXPECT_EQ(database.read("SHOW enable_seqscan"), "on");
        transaction.commit();
        cycle.committed();
        return Work{after.scans - before.scans, after.rowsByIndex - before.rowsByIndex,
                    after.newRows - before.newRows};
    };
    // Client 1003 reports a second time, so the new rows are those of 1004 to 1200: 197 clients
    // with 10 filesets, 1,970 rows.
    report(1000 + kPilot, 1000 + kFleet);
    const Work fleet = workOfCycle();
    // A few scans of the whole table are all right, but one for each written row would be nearly
    // two thousand.
    EXPECT_LT(fleet.scans, 5);
    EXPECT_GE(fleet.newRows, (kFleet - kPilot) * kFilesets);
    report(1001, 1001);
    // One client reports its 10 filesets while the table holds at least 1,970 rows. Fetching 200
    // or more by index would mean that the cycle reads the rows of other clients too.
    EXPECT_LT(workOfCycle().rowsByIndex, kFleet);
}

TEST_F(ServerCache, LeavesTheDatabaseAloneWhileTheModelChanges)
{
    sync();
    ASSERT_TRUE(logOn(device("Lab-1", "M1")));
    auto adminServer = ZT::DatabaseMgr::createConnection("admin server", false);
    {
        ZT::DatabaseTransaction change("change", adminServer);
        ASSERT_TRUE(adminServer->advisoryTransactionLock(kCycleLock));
        // This sync() has to return although the lock is taken: the transaction that holds it ends
        // on this same thread, a few lines further down, so waiting would hang the test. The
        // report stays queued.
        sync();
        EXPECT_EQ(addressOf(1), "0");
    }
    sync();
    EXPECT_EQ(addressOf(1), kAddress);
}

TEST_F(ServerCache, WritesTheLastReportsThoughAQueryHoldsTheModelForAMoment)
{
    sync();
    ASSERT_TRUE(logOn(device("Lab-1", "M1")));
    auto adminServer = ZT::DatabaseMgr::createConnection("admin server", false);
    std::optional<ZT::DatabaseTransaction> query(std::in_place, "query", adminServer);
    ASSERT_TRUE(
        adminServer->advisoryTransactionLock(kCycleLock, ZT::DatabaseConnection::SharedLock));
    std::thread lastCycle([&] {
        // mayWait is about the reports and not about the cycle. With true, a cycle that finds
        // kCycleLock taken leaves the reports for a later one. With false, it goes on trying
        // within its transaction, as the last cycle of a server has to.
        sync(true, false);
        ZT::DatabaseMgr::releaseThreadConnection();
    });
    // Between two tries the session is idle in its transaction, with the try as its latest query.
    // Seeing that proves that the cycle has met the lock before the query lets go.
    EXPECT_TRUE(waitFor([&] {
        return database.read("SELECT count(*) FROM pg_stat_activity WHERE datname = "
                             "current_database() AND state = 'idle in transaction' "
                             "AND query LIKE 'select pg_try_advisory%'") == "1";
    }));
    query.reset();
    lastCycle.join();
    EXPECT_EQ(addressOf(1), kAddress);
}

TEST_F(ServerCache, ClearsWhatClientsHaveTakenNoticeOf)
{
    sync();
    // Nobody has logged on as 101 yet, so the cache knows no version for it and drops the request.
    cache.queuePriorNameClear(101, "Old-1");
    sync();
    const auto priorName = [&] {
        return database.read("SELECT coalesce(prior_name, 'none') FROM admin.user WHERE id = 1");
    };
    EXPECT_EQ(priorName(), "Old-1") << "its version isn't known";

    ASSERT_TRUE(logOn(device("Lab-1", "M1"), "13.2.0"));
    cache.queuePriorNameClear(101, "Old-1");
    cache.clearNeedsInventoryClient(101);
    EXPECT_FALSE(verdictOn(device("Lab-1", "M1")).needsInventoryClient)
        << "not again before the cycle";
    sync();
    EXPECT_EQ(priorName(), "none");
    EXPECT_EQ(database.read("SELECT needs_inventory_client FROM admin.user WHERE id = 1"), "0");

    // The request names the prior name that the client has seen. The row has got another one
    // since, so clearing it would hide a rename that the client doesn't know about.
    cache.queuePriorNameClear(101, "Old-1");
    database.run("UPDATE admin.user SET name = 'Newest', prior_name = 'Lab-1' WHERE id = 1");
    sync();
    EXPECT_EQ(priorName(), "Lab-1") << "renamed once more";

    database.run("UPDATE admin.user SET prior_name = 'Old' WHERE id = 2");
    // The name matches here, but a client that logged on with 13.1.9 can't have its prior name
    // cleared.
    ASSERT_TRUE(logOn(device("Lab-2", "M2"), "13.1.9"));
    cache.queuePriorNameClear(102, "Old");
    sync();
    EXPECT_EQ(database.read("SELECT prior_name FROM admin.user WHERE id = 2"), "Old");
}

TEST_F(ServerCache, AnswersFromMemory)
{
    // Before the first cycle the cache is empty, and these two answer with a default instead of
    // waiting for the database or throwing.
    EXPECT_EQ(cache.getModelNumber(), 0);
    EXPECT_EQ(cache.getState(101), ZTIClient::State::Invalid);
    database.run(
        "INSERT INTO admin.fileset (id, name) VALUES (7, 'Office');"
        "INSERT INTO admin.fileset_revision (id, fileset_id, is_default) VALUES (7, 7, true), "
        "(8, 7, false); INSERT INTO admin.fileset_dependencies VALUES (8, 7, 7, 0);"
        "INSERT INTO public.generic_clientavailablepackage (id, zephtor_client_version) "
        "VALUES (1, '17.1');"
        "INSERT INTO public.generic_genericclient (id, zephtor_id, state) VALUES (11, 101, 1);"
        "INSERT INTO public.generic_genericdesktopclient (genericclient_ptr_id, upgrade_status, "
        "available_custom_package_id) VALUES (11, 5, 1)");
    sync();
    EXPECT_TRUE(cache.isClientLocked(102));
    EXPECT_FALSE(cache.isClientLocked(101));
    EXPECT_TRUE(cache.isArchived(103));
    EXPECT_EQ(cache.getAllowedUser(101).name, "Lab-1");
    EXPECT_THROW(cache.getAllowedUser(9), std::out_of_range);
    const auto dependents = [&] { return cache.statusModel()->dependencies.size(); };
    EXPECT_EQ(dependents(), 1u);
    EXPECT_TRUE(cache.getKioskCategories().contains("Applications"));
    // The upgrade data come from the generic_ tables: archived is true because of state 1 there,
    // although admin.user has 0 for the same client. Only a custom package is assigned, so the
    // public one stays blank, and 102 has no row there and throws.
    const ClientUpgradeInfo upgrade = cache.getCachedClientData(101);
    EXPECT_EQ(upgrade.customPackage.clientVersion, "17.1");
    EXPECT_EQ(upgrade.publicPackage.clientVersion, "");
    EXPECT_EQ(upgrade.upgrade_status, 5);
    EXPECT_TRUE(upgrade.archived);
    EXPECT_THROW(cache.getCachedClientData(102), std::out_of_range);

    // Dependencies change with the model only.
    database.run("DELETE FROM admin.fileset_dependencies");
    sync();
    EXPECT_EQ(dependents(), 1u);
    // The mark makes the next cycle read the dependencies again. A rollback must leave it set, or
    // the change would go unnoticed until the model changes once more.
    cache.markModelChanged();
    sync(false);
    EXPECT_TRUE(cache.isModelChanged()) << "the next cycle has to do it again";
    sync();
    EXPECT_EQ(dependents(), 0u);
}

TEST_F(ServerCache, TellsWhereTheServicesAre)
{
    gpb_server::Preferences preferences;
    preferences.mutable_mdm()->set_host("mdm.example");
    preferences.mutable_mdm()->set_server_ssl_port(1443);
    // The two ports differ, so taking the one for the other would show.
    preferences.mutable_mdm()->set_admin_ssl_port(1445);
    preferences.mutable_inventorysettings()->set_host("inventory.example");
    cache.setMDMPreferences(preferences);
    EXPECT_EQ(cache.getMdmServerData().host(), "mdm.example");
    EXPECT_EQ(cache.getMdmServerData().server_ssl_port(), 1443);
    EXPECT_EQ(cache.getDjangoServerData().host(), "inventory.example");

    // Without an mdm part the cache falls back to localhost and port 20443 and doesn't keep the
    // earlier host.
    preferences.clear_mdm();
    cache.setMDMPreferences(preferences);
    EXPECT_EQ(cache.getMdmServerData().host(), "localhost");
    EXPECT_EQ(cache.getMdmServerData().server_ssl_port(), 20443);
}

TEST_F(ServerCache, JudgesALogonByTheMachineIdThatItBrings)
{
    sync();
    // These senders don't speak for others. One with a provenId must be the client that the report
    // resolves to, and one with a machineId must bring the same ID in the report; otherwise
    // registerLogon() throws instead of refusing.
    EXPECT_TRUE(logOn(device("Lab-1", "M1"), "14.0", {.provenId = 101}));
    EXPECT_TRUE(logOn(device("Lab-2", "M7"), "14.0", {.machineId = "M7"})) << "added by hand";
    EXPECT_THROW(logOn(device("Lab-2", "M7"), "14.0", {.machineId = "M8"}), WrongSender);
    EXPECT_THROW(logOn(device("Lab-1", "M1"), "14.0", {.provenId = 102}), WrongSender);
    // Two devices of one name are a conflict to resolve, whoever they are.
    EXPECT_NO_THROW(logOn(device("Lab-1", "M9"), "14.0", {.provenId = 102}));
}

TEST_F(ServerCache, KnowsWhoseCertificatesAre)
{
    // The first serial number has 40 digits and exceeds even 128 bits, so it has to be handled as
    // decimal text. Serial 6 belongs to two clients, which leaves it without an owner, and serial
    // 7 has a revoked and a valid row, of which the revoked one wins.
    database.run(
        "INSERT INTO public.generic_genericclient (id, zephtor_id) VALUES (11, 101), (12, 102);"
        "INSERT INTO public.ztauth_clientcertificate (client_id, serial_number, pem_data, "
        "revocation_date) VALUES (11, 1234567890123456789012345678901234567890, '', NULL), "
        "(12, 5, '', NULL), (11, 6, '', NULL), (12, 6, '', NULL), (11, 7, '', now()), "
        "(11, 7, '', NULL)");
    sync();
    msg::ClientCertificates& owners = *cache.certificates();
    EXPECT_EQ(owners.find("1234567890123456789012345678901234567890")->owner.id, 101u);
    EXPECT_EQ(owners.find("6")->owner.id, 0u) << "its rows disagree";
    EXPECT_TRUE(owners.find("7")->isRevoked);
    EXPECT_FALSE(owners.find("8"));
    const msg::ClientCertificatePtr known = owners.find("5");
    sync();
    EXPECT_EQ(owners.find("5"), known) << "only what has changed is made anew";

    // Between two cycles a certificate is read again once.
    const auto moveTo = [&](int client) {
        database.run(QString("UPDATE ztauth_clientcertificate SET client_id = %1").arg(client));
    };
    // The update moves all certificates, so from here on the rows of serial 6 agree as well.
    moveTo(11);
    owners.readAgainSoon("5");
    EXPECT_TRUE(waitFor([&] { return owners.find("5")->owner.id == 101; }));
    moveTo(12);
    // Serial 5 has used up its one reading before the next cycle, so the second request does
    // nothing. Serial 6 is asked for after it, and once that has changed, 5 has had its turn too
    // and must still show 101.
    owners.readAgainSoon("5");
    owners.readAgainSoon("6");
    EXPECT_TRUE(waitFor([&] { return owners.find("6")->owner.id == 102; }));
    EXPECT_EQ(owners.find("5")->owner.id, 101u);
    sync();
    EXPECT_EQ(owners.find("5")->owner.id, 102u);
}

TEST(ServerCacheAlone, RefusesStrangersWithoutWaitingForADatabaseThatIsAway)
{
    // The test stops its database server, so it starts one of its own instead of sharing it with
    // other tests.
    DatabaseServer server;
    TestDatabase database(TestDatabase::Pooled, server);
    setPrefs({});
    ServerDBCache cache;
    {
        ZT::DatabaseTransaction transaction("test", database.connection());
        // Nothing is queued, so this cycle is there to load the clients. After it the cache can
        // tell from memory that a name is unknown.
        cache.syncData().committed();
    }
    server.stop();
    QElapsedTimer clock;
    clock.start();
    EXPECT_FALSE(cache.registerLogon({.name = "Nobody"}, "14.0", {}).client);
    EXPECT_LT(clock.elapsed(), 1000);
    // The server is back before the cache and the database are destroyed.
    server.start();
}

TEST_F(ServerCache, RunsTasksInTheirOrder)
{
    // order has no lock: that works because the tasks run one after another, and because each adds
    // its number before it raises done, which the test awaits before it reads order.
    std::vector<int> order;
    std::atomic<int> done = 0;
    for (int i = 0; i < 50; ++i)
        cache.enqueueTask([&, i] {
            order.push_back(i);
            ++done;
            // Task 3 counts itself before it throws, so done reaches 50 only if the exception
            // doesn't stop the tasks behind it.
            if (i == 3)
                throw std::runtime_error("one that fails");
        });
    ASSERT_TRUE(waitFor([&] { return done == 50; }));
    EXPECT_TRUE(std::ranges::is_sorted(order));
}
