// What a cycle costs, each beside the least that the database needs for the same rows in the same
// run.

#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "clientserver/dispatch.h"
#include "messaging/message.h"
#include "proto/messages.h"
#include "runtime/db/fast_copy.h"
#include "runtime/db/transaction.h"
#include "support/database.h"
#include "support/tls_server.h"

#include <gtest/gtest.h>
#include <libpq-fe.h>

#include <cstdio>
#include <thread>

#include <dlfcn.h>

namespace {

using Clock = std::chrono::steady_clock;

// One call to libpq, copied so that it can be replayed after the caller's own strings are gone. A
// statement sent through PQexec() has no values.
struct Statement {
    QByteArray text;
    std::vector<std::optional<QByteArray>> values; // all in text form
};

// While this is null, the two functions below only pass their calls on.
std::vector<Statement>* recorded = nullptr; // while it is set, what the code under test sends

// RTLD_NEXT looks for the name behind this program in the search order and so finds the library's
// function. Calling it by its plain name would lead back into the function below without end.
template <typename Function>
Function* original(const char* name)
{
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

} // namespace

// These two stand in front of the library's.
PGresult* PQexec(PGconn* connection, const char* text)
{
    if (recorded)
        recorded->push_back({text, {}});
    return original<decltype(PQexec)>("PQexec")(connection, text);
}

PGresult* PQexecParams(PGconn* connection, const char* text, int count, const Oid* types,
                       const char* const* values, const int* lengths, const int* formats,
                       int format)
{
    // Types, lengths and formats are passed on but not recorded, so a replay is faithful only for
    // values that are text ending in a zero byte. A null pointer stands for SQL NULL and is kept
    // as an empty optional, distinct from an empty string.
    if (recorded) {
        Statement& statement = recorded->emplace_back(Statement{text, {}});
        for (const char* value : std::span(values, count))
            statement.values.push_back(value ? std::optional<QByteArray>(value) : std::nullopt);
    }
    return original<decltype(PQexecParams)>("PQexecParams")(connection, text, count, types, values,
                                                            lengths, formats, format);
}

namespace {

double millisecondsOf(const std::function<void()>& work)
{
    const auto start = Clock::now();
    work();
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// Ids begin at 1001: with 1000 clients they run to 2000. Both sequences are then set to the last
// id, so rows added later go on from there and do not collide with these.
void addClients(TestDatabase& database, int count)
{
    database.run(fillText(
        "INSERT INTO admin.user (id, ucg_id, name, unique_machine_id, platform, state, "
        "new_user_flag) SELECT i, i, 'client-' || i, 'M' || i, 'L', 0, 0 "
        "FROM generate_series(1001, 1000 + %1) i;"
        "INSERT INTO public.generic_genericclient (id, zephtor_id) SELECT id, id FROM admin.user;"
        "INSERT INTO public.generic_genericdesktopclient (genericclient_ptr_id) "
        "SELECT id FROM admin.user;"
        "SELECT setval(pg_get_serial_sequence('admin.user', 'id'), 1000 + %1), "
        "setval('admin.user_clone_group_id_seq', 1000 + %1); ANALYZE",
        count));
}

void inTransaction(const ZT::DatabaseConnectionPtr& connection, const std::function<void()>& work)
{
    // The commit is reached only if `work` returns normally. Its time belongs to the measurement,
    // as callers time this whole function.
    ZT::DatabaseTransaction transaction("bench", connection);
    work();
    transaction.commit();
}

// Does one full cycle: the cache syncs inside the transaction, and committed() is called only once
// the database has accepted it. Timing this function therefore includes the commit.
void cycle(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseTransaction transaction("bench", connection);
    Cycle cycle = ServerDBCache::instance().syncData();
    transaction.commit();
    cycle.committed();
}

// Sends the recorded statements in order and stops for no error, but each error fails the test.
// These calls pass through the functions above as well, so `recorded` must be null here, or the
// list would grow while it is being read.
void replay(PGconn* connection, const std::vector<Statement>& statements)
{
    for (const Statement& statement : statements) {
        // Holds only pointers into the recorded values, which stay unchanged during the call.
        // Missing ones become null pointers again, that is, SQL NULL.
        std::vector<const char*> values;
        for (const auto& value : statement.values)
            values.push_back(value ? value->constData() : nullptr);
        PGresult* const result = values.empty()
                                     ? PQexec(connection, statement.text)
                                     : PQexecParams(connection, statement.text, int(values.size()),
                                                    nullptr, values.data(), nullptr, nullptr, 0);
        EXPECT_STREQ(PQresultErrorMessage(result), "") << statement.text.constData();
        PQclear(result);
    }
}

// Handles one tickle within this process, so its time contains no network. The same id is used in
// the request and as the sender. It gives false if the request cannot be read or handled.
bool tickle(ucgid_t id)
{
    gpb_client::Tickle tickle;
    tickle.set_user_id(id);
    tickle.set_model_version(1);
    const msg::Message message{
        "", requestBytes("ZTtk", 0, serializeToByteArray(tickle)), nullptr, {id, 1, "M"}};
    NatsChannel channel(message);
    BoosterRequest request;
    return channel.readRequest(request) && ZTServerHandleRequest(request, channel);
}

} // namespace

TEST(DeviceReportsBench, WriteBack)
{
    constexpr int kClients = 1000, kStatuses = 50, kRounds = 3;
    constexpr char kColumns[] = "user_id, fileset_revision_id, status_value, last_status";
    TestDatabase database;
    addClients(database, kClients);
    database.run(fillText("INSERT INTO admin.fileset (id) SELECT generate_series(1, %1);"
                          "INSERT INTO admin.fileset_revision (id, fileset_id) "
                          "SELECT id, id FROM admin.fileset; ANALYZE admin.fileset, "
                          "admin.fileset_revision",
                          kStatuses));
    const auto connection = database.connection();
    // The two sets have the same 1000 * 50 = 50,000 keys and differ only in the status, 2 or 3.
    // Written after the first, the second therefore changes each row and adds none. `rows` holds
    // the same data ready for COPY, in the order of kColumns.
    StatusReports reports[2];
    ZT::CopyRows rows[2];
    for (const int changed : {0, 1}) {
        for (ucgid_t client = 1001; client <= 1000 + kClients; ++client) {
            for (quint32 revision = 1; revision <= kStatuses; ++revision) {
                auto& status = reports[changed].fullStatusMap[client][revision];
                status.set_fs_revision_id(revision);
                status.set_status(2 + changed);
                rows[changed].add(client, revision, 0, 2 + changed);
            }
        }
    }
    const auto ours = [&](int changed) { writeFilesetStatuses(connection, reports[changed], {}); };
    // The least that an upsert needs: copy into a temporary table, then one INSERT from there. ON
    // COMMIT DROP frees the table's name for the next pass, which is why each pass must run in a
    // transaction of its own.
    const auto bare = [&](int changed) {
        connection->execute("CREATE TEMPORARY TABLE bare (user_id bigint, fileset_revision_id "
                            "bigint, status_value int, last_status int) ON COMMIT DROP");
        databaseFastCopy(connection, "bare", {rows[changed].text()});
        connection->execute(
            fillText("INSERT INTO admin.user_status (%1) SELECT * FROM bare ON CONFLICT (user_id, "
                     "fileset_revision_id) DO UPDATE SET status_value = EXCLUDED.status_value, "
                     "last_status = EXCLUDED.last_status",
                     kColumns));
    };
    // Always copies the first set. COPY cannot update, so a second pass would collide with the
    // keys that are already there.
    const auto plainCopy = [&](int) {
        databaseFastCopy(connection, fillText("admin.user_status (%1)", kColumns),
                         {rows[0].text()});
    };

    // The best of each: others use the machine as well.
    double best[3][2] = {{1e9, 1e9}, {1e9, 1e9}, {1e9, 1e9}};
    // The order fixes the first index of `best`: 0 for ours, 1 for COPY and upsert, 2 for the
    // plain COPY.
    const std::function<void(int)> ways[] = {ours, bare, plainCopy};
    for (int round = 0; round < kRounds; ++round) {
        for (int way = 0; way < 3; ++way) {
            // Each way begins with an empty table, so pass 0 inserts and pass 1 meets the rows
            // that pass 0 has left. The plain COPY has pass 0 only.
            database.run("TRUNCATE admin.user_status CASCADE");
            for (int changed = 0; changed < (way == 2 ? 1 : 2); ++changed) {
                const double time =
                    millisecondsOf([&] { inTransaction(connection, [&] { ways[way](changed); }); });
                best[way][changed] = std::min(best[way][changed], time);
                // Counting rows by their new status shows that all 50,000 have been written, and
                // in pass 1 that none kept the old value.
                EXPECT_EQ(database
                              .read(fillText("SELECT count(*) FROM admin.user_status "
                                             "WHERE last_status = %1",
                                             2 + changed))
                              .toInt(),
                          kClients * kStatuses);
                // Done outside the clock, so the pass with changes is planned with figures for a
                // full table rather than an empty one.
                database.run("ANALYZE admin.user_status");
            }
        }
    }
    for (const int changed : {0, 1})
        std::printf("%-8s rows %5.0f ms   COPY and upsert %5.0f ms   ratio %.2f (goal: at most 1.5)"
                    "   to a plain COPY %.2f\n",
                    changed ? "changed" : "new", best[0][changed], best[1][changed],
                    best[0][changed] / best[1][changed], best[0][changed] / best[2][0]);
}

TEST(DeviceReportsBench, Cycle)
{
    setPrefs({});
    // Collects the number of statements for each size of fleet. A set keeps equal numbers once, so
    // a single entry at the end means that the number does not grow with the clients.
    std::set<size_t> statementCounts;
    for (const int clients : {1000, 10'000, 100'000}) {
        TestDatabase database;
        addClients(database, clients);
        const auto connection = database.connection();
        // Comes before the logons because each of them must find its client in the cache, which
        // ASSERT_TRUE demands below.
        cycle(connection);
        // Each client logs on and sends a tickle with model version 1, so the measured cycle has
        // something to write for each row. The count after the cycle checks that all of it has
        // arrived.
        for (ucgid_t id = 1001; id <= ucgid_t(1000 + clients); ++id) {
            const ClientReport device{.name = fillText("client-%1", id),
                                      .machineId = fillText("M%1", id),
                                      .platform = 'L'};
            ASSERT_TRUE(
                ServerDBCache::instance().registerLogon(device, "17.0", {.provenId = id}).client);
            ASSERT_TRUE(tickle(id));
        }

        std::vector<Statement> statements;
        double slowestTickle = 0, time = 0;
        {
            // A device goes on sending tickles while the cycle runs, to show how long the cycle
            // holds up a request. The thread stops and is joined at the end of this block, so
            // slowestTickle is read only after the last write to it.
            const std::jthread device([&](const std::stop_token& stop) {
                while (!stop.stop_requested()) {
                    slowestTickle =
                        std::max(slowestTickle, millisecondsOf([] { EXPECT_TRUE(tickle(1001)); }));
                    std::this_thread::sleep_for(std::chrono::milliseconds(1));
                }
            });
            // Set only around the measured cycle, so neither the setup nor the checks get into the
            // recording.
            recorded = &statements;
            time = millisecondsOf([&] { cycle(connection); });
            recorded = nullptr;
        }
        EXPECT_EQ(database.read("SELECT count(*) FROM admin.user WHERE model_version = 1").toInt(),
                  clients);
        // An UPDATE in PostgreSQL leaves the old row versions behind. Without this the replay
        // would work on a larger table than the cycle did, and the ratio would flatter the cycle.
        database.run("VACUUM FULL admin.user"); // as compact as the cycle has found it
        const double plain = millisecondsOf([&] {
            inTransaction(connection, [&] {
                // All but the commit, which is made here.
                replay(connection->handle(), {statements.begin(), statements.end() - 1});
            });
        });
        statementCounts.insert(statements.size());
        std::printf("%6d clients: %zu statements, %5.0f ms   plain libpq %5.0f ms   ratio %.2f "
                    "(goal: at most 2)   slowest tickle %.1f ms\n",
                    clients, statements.size(), time, plain, time / plain, slowestTickle);
    }
    EXPECT_EQ(statementCounts.size(), 1u);
}

// With 100,000 clients: what 50,000 unknown devices that log on at once add to each cycle, until
// all have their rows.
TEST(DeviceReportsBench, Strangers)
{
    constexpr int kClients = 100'000, kStrangers = 50'000;
    ServerDBCache& cache = ServerDBCache::instance();
    // Four cases, each with a fresh database: with or without a group that new clients join, and
    // with one serial number for all or one for each. The cache is a single instance that stays
    // the same through all of them.
    for (const bool join : {false, true}) {
        for (const bool shareSerial : {false, true}) {
            TestDatabase database;
            addClients(database, kClients);
            // Group 12 is there in each case, but only the preference below, set when `join` is
            // true, names it as the group for new clients.
            database.run("INSERT INTO admin.user_clone_group (id, type, name) "
                         "VALUES (12, 14, 'New'); ANALYZE");
            gpb_server::Preferences preferences;
            if (join)
                preferences.set_committed_auto_add_new_desktop_clients(12);
            setPrefs(preferences);
            const auto connection = database.connection();
            cycle(connection);
            // The cycle just before has already taken in the clients, so this one has nothing new
            // to do. Its time is subtracted below to leave what the strangers add.
            const double idle = millisecondsOf([&] { cycle(connection); });
            // The second pass sends the same machines again. The total expected is the same for
            // both passes, so a device that logs on twice must not get a second row.
            for (const char* when : {"at first", "again"}) {
                int strangers = 0;
                for (int i = 0; i < kStrangers; ++i) {
                    const QString machine = fillText("stranger-%1", i);
                    const ClientReport device{.name = machine,
                                              .machineId = machine,
                                              .serialOrMac =
                                                  shareSerial ? "Default string" : machine,
                                              .platform = 'L'};
                    // Counts the logons for which the cache had no client yet; only these need
                    // cycles afterwards.
                    strangers +=
                        !cache.registerLogon(device, "17.0", {.machineId = machine}).client;
                }
                double longest = 0;
                // Allows one cycle for every 5000 strangers begun: 50,000 get 10 cycles and 12,000
                // would get 3. If a cycle took in fewer, rows would be missing and the count below
                // would fail. Only the longest cycle is kept, as the goal applies to each one.
                for (int judged = 0; judged < strangers; judged += 5000)
                    longest = std::max(longest, millisecondsOf([&] { cycle(connection); }));
                EXPECT_EQ(database.read("SELECT count(*) FROM admin.user").toInt(),
                          kClients + kStrangers);
                std::printf("%5d strangers %s that %s, %s: %5.0f ms longer at most than %5.0f "
                            "(goal: 5000)\n",
                            strangers, when, join ? "join" : "wait",
                            shareSerial ? "one serial for all" : "serials of their own",
                            longest - idle, idle);
            }
        }
    }
    // Waits up to five minutes for tasks the cache still has under way, after the last case, and
    // fails the test if the wait returns false.
    EXPECT_TRUE(cache.waitForTasks(std::chrono::minutes(5)));
}
