// Setting a level on a subtree of 20,000 items through the running server, until its answer, beside
// the same upsert through plain libpq.
#include "runtime/names/object_key.h"
#include "runtime/text.h"
#include "support/admin_server.h"
#include "support/bench_report.h"
#include "support/change_feed.h"

#include <libpq-fe.h>

#include <cstdio>

namespace {

// Times two ways of giving administrator 2 a level on item 900 and all below it: a request to the
// running server and the bare statement. measure alternates between them for five rounds, empties
// the table before each, and reports the best time of both. The count includes the group itself,
// so 19,999 clients are added below it.
constexpr int kItems = 20000;
constexpr int kRounds = 5;

// The path pattern matches item 900 as well as its descendants, and the statement returns one row
// for each of them.
constexpr char kUpsert[] =
    "WITH data AS (SELECT * FROM admin.user_clone_group WHERE path ~ '*.900.*'), "
    "ins AS (INSERT INTO admin.admin_ucg_permissions (admin_id, ucg_id, permissions) "
    "SELECT 2, id, 1 FROM data ON CONFLICT (admin_id, ucg_id) DO UPDATE SET permissions = 1) "
    "SELECT data.id, COALESCE(data.name, orig.name), COALESCE(data.comment, orig.comment), "
    "data.parent_id FROM data LEFT JOIN admin.user_clone_group orig ON orig.id = data.original_id";

QString measure()
{
    AdminServer server;
    TestDatabase& database = server.system.database;
    database.run(fillText("INSERT INTO admin.user_clone_group (id, type) VALUES (900, 14);"
                          "INSERT INTO admin.user_clone_group (type, name, parent_id) "
                          "SELECT 13, 'lab-' || n, 900 FROM generate_series(2, %1) n; ANALYZE",
                          kItems));
    const QString key = server.openSessionWithAllKeys("anna");
    server.logOn(key);
    // Has to listen before the first change, as the packets of every round are counted.
    ChangeFeed feed(server);

    // Both start from an empty table; the best round of each counts.
    const auto timed = [&](auto work) {
        // Emptied before the clock starts, so both insert all rows and neither merely updates
        // those of the other.
        database.run("TRUNCATE admin.admin_ucg_permissions");
        QElapsedTimer clock;
        clock.start();
        work();
        return double(clock.nsecsElapsed()) / 1e6;
    };
    double plain = 1e9, served = 1e9;
    for (int round = 0; round < kRounds; ++round) {
        PGconn* const handle = database.connection()->handle();
        // Connected outside the timed part.
        const auto console = server.connect(key);
        plain = std::min(plain, timed([&] {
                             const ZT::DatabaseResult rows(PQexec(handle, kUpsert));
                             EXPECT_EQ(PQntuples(rows.get()), kItems);
                         }));
        served = std::min(served, timed([&] {
                              EXPECT_EQ(resultOf(console->ask(
                                            gpb_server::ZTS_USERADMIN_SET_CLIENTS_GROUP_PERMISSION,
                                            {2, 900, 1, 1, KeyType::Device})),
                                        0);
                          }));
        // Takes this round's packets off the feed, so that they aren't counted in the next. This
        // wait isn't timed.
        EXPECT_EQ(feed.packets(kItems).size(), size_t(kItems));
    }
    return QString::asprintf(
        "a level on %d items: %.0f ms, plain libpq %.0f ms: %.2f times as long "
        "(goal: at most 3)\n",
        kItems, served, plain, served / plain);
}

TEST(ItemLevelsBench, OnASubtree)
{
    reportFromOwnFolders(measure);
}

} // namespace
