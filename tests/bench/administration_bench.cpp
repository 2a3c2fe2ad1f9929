// Three large jobs of the admin side, each beside the least that it has to do: the status of all
// clients, the import of a directory's groups, and the check of all files' CRCs.
#include "filesets/store/fileset_paths.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "support/admin_requests.h"
#include "support/admin_server.h"
#include "support/bench_report.h"
#include "support/filesets.h"
#include "support/message_text.h"

#include <libpq-fe.h>
#include <zlib.h>

#include <cstdio>

namespace {

// The best of three rounds, in milliseconds.
double timed(
    const std::function<void()>& work, const std::function<void()>& prepare = [] {})
{
    // The smallest time is the one least disturbed by other work on the machine. The preparation
    // runs before the clock starts in each round, so its cost isn't counted.
    double best = 1e9;
    for (int round = 0; round < 3; ++round) {
        prepare();
        QElapsedTimer clock;
        clock.start();
        work();
        best = std::min(best, double(clock.nsecsElapsed()) / 1e6);
    }
    return best;
}

QString statusOfAllClients()
{
    constexpr int kClients = 100000; // every fifth is a mobile device
    // Together the two queries give one row for each client: 80000 from the user table and the
    // 20000 mobile devices that have no row there.
    constexpr const char* kStatements[] = {
        "SELECT u.ucg_id, u.free_root_space, (SELECT max(extract(epoch FROM greatest("
        "gc.last_check_in, gc.last_connected_to_ztxserver))::bigint) FROM "
        "public.generic_genericclient gc WHERE gc.zephtor_id = u.ucg_id), u.ip_address, "
        "u.model_version, u.status, u.platform, u.unique_machine_id FROM admin.user u "
        "WHERE u.ucg_id IS NOT NULL",
        "SELECT mci.ucg_id, mci.udid, gc.zephtor_client_locked, gc.device_product_name, os.type, "
        "extract(epoch FROM greatest(gc.last_check_in, gc.last_connected_to_ztxserver))::bigint "
        "FROM admin.mobile_client_info mci "
        "LEFT JOIN public.generic_genericclient gc ON gc.zephtor_id = mci.ucg_id "
        "LEFT JOIN public.generic_operatingsystem os ON os.id = gc.operating_system_id "
        "WHERE mci.udid IS NOT NULL "
        "AND NOT EXISTS (SELECT FROM admin.user u WHERE u.unique_machine_id = mci.udid)"};

    AdminServer server;
    TestDatabase& database = server.system.database;
    // Multiples of five go to the mobile table and the others to the user table, while the generic
    // table has them all. ANALYZE gives the planner its statistics before either side is timed.
    database.run(fillText(
        "INSERT INTO admin.user (ucg_id, name, unique_machine_id, ip_address, platform) "
        "SELECT n, 'lab-' || n, md5(n::text), 167772160 + n, 'L' FROM generate_series(1, %1) n "
        "WHERE mod(n, 5) <> 0;"
        "INSERT INTO admin.mobile_client_info SELECT n, md5(n::text) FROM generate_series(5, %1, "
        "5) n;"
        "INSERT INTO public.generic_genericclient (zephtor_id, last_check_in) "
        "SELECT n, now() FROM generate_series(1, %1) n; ANALYZE",
        kClients));
    // The least that the job needs: the same rows fetched over the same kind of connection,
    // without building an answer. The count proves that no client was left out.
    const double plain = timed([&] {
        int rows = 0;
        for (const char* statement : kStatements)
            rows += PQntuples(
                ZT::DatabaseResult(PQexec(database.connection()->handle(), statement)).get());
        EXPECT_EQ(rows, kClients);
    });
    // Logging on happens outside the measurement.
    const auto console = server.logOn(server.openSession("anna"));
    QByteArray answer;
    const double served = timed(
        [&] { answer = console->ask(gpb_server::ZTS_SERVER_GET_ALL_CLIENT_STATS).value().data; });
    // Only the last round's answer is decoded, and after the clock has stopped, so the client's
    // own work doesn't count against the server.
    EXPECT_EQ(messageIn<gpb_server::UserStatusDataResponse>(answer).userstatus_size(), kClients);
    return QString::asprintf(
        "the status of %d clients: %.0f ms, plain libpq %.0f ms: %.2f times as "
        "long (goal: at most 2)\n",
        kClients, served, plain, served / plain);
}

QString importOfGroups()
{
    constexpr int kGroups = 5000, kFewGroups = 500;
    TestDatabase database;
    AdminRequests admin;
    database.run("INSERT INTO admin.ldap_server (id, flags) VALUES (1, 1)");
    const auto clear = [&] {
        database.run("TRUNCATE admin.user_clone_group, admin.smart_filter, admin.ldap_extract, "
                     "admin.admin_trigger_event CASCADE");
    };
    const auto import = [&](int groups) {
        return timed(
            [&] {
                // One packet for each group and two more. An import that stopped early would look
                // fast, and this count exposes it.
                EXPECT_EQ(admin.ask(gpb_server::ZTS_MERGE_AUTO_UPDATES_FROM_LDAP).packets.size(),
                          size_t(groups) + 2);
            },
            [&] {
                // Each round has to start without groups, or the second would find those of the
                // first. In the rows below, the parent is (n + 8) / 10 in whole numbers: 0 for the
                // domain at n = 1, then 1 for n = 2 to 11, and 2 from n = 12 on.
                clear();
                // A domain; each group has ten below it.
                database.run(fillText(
                    "INSERT INTO admin.ldap_extract (id, server_id, parent_id, type, dn, rdn) "
                    "SELECT n, 1, (n + 8) / 10, CASE n WHEN 1 THEN 5 ELSE 1 END, "
                    "'cn=group ' || n || ',dc=example,dc=org', 'group ' || n "
                    "FROM generate_series(1, %1 + 1) n;"
                    "SELECT admin.atomic_upsert_admin_trigger_event_ldap_extract_insert()",
                    groups));
            });
    };
    // The yardstick is one prepared insert for each group in a single transaction, with the commit
    // inside the measurement.
    const double plain = timed(
        [&] {
            ZT::DatabaseTransaction transaction("inserts", database.connection());
            ZT::DatabaseQuery insert(
                database.connection(),
                "INSERT INTO admin.user_clone_group (type, name) VALUES (14, ?)");
            for (int n = 0; n < kGroups; ++n) {
                insert.bindValues(fillText("group %1", n));
                insert.exec();
            }
            transaction.commit();
        },
        clear);
    // The two sizes show how the cost grows. If the time rises in step with the number of groups,
    // the last ratio is about 1; if it rose with the square, ten times the groups would give about
    // 10.
    const double many = import(kGroups), few = import(kFewGroups);
    return QString::asprintf(
        "the import of %d groups: %.0f ms, single inserts %.0f ms: %.2f times as long (goal: at "
        "most 10); a group costs %.2f times what it does among %d (goal: at most 1)\n",
        kGroups, many, plain, many / plain, (many / kGroups) / (few / kFewGroups), kFewGroups);
}

QString checkOfCrcs()
{
    constexpr int kFiles = 1000, kSize = 1 << 20;
    TestDatabase database;
    // Must come before the first use of pathOf, which takes the data folder from these paths.
    EXPECT_TRUE(initServerPaths(defaultServerBasePath()));
    const auto pathOf = [](int id) {
        return filesetRevisionZtdPath(serverPaths().dataFolder, id, 'D');
    };
    // The files all have the same content, so one CRC is right for each of them.
    for (int id = 1; id <= kFiles; ++id)
        writeFork(pathOf(id), QByteArray(kSize, 'x'));
    uLong crc = 0;
    // Besides the time, this yields the CRC that the rows below are filled with, so it has to run
    // before their text is put together.
    const double plain = timed([&] {
        std::vector<Bytef> piece(51200);
        for (int id = 1; id <= kFiles; ++id) {
            FILE* const file = std::fopen(qPrintable(pathOf(id)), "rb");
            // Each file starts from 0. What is left after the last one is the CRC of a single
            // file.
            crc = 0;
            while (const size_t count = std::fread(piece.data(), 1, piece.size(), file))
                crc = crc32(crc, piece.data(), uInt(count));
            std::fclose(file);
        }
    });
    // Every hundredth CRC is wrong.
    const QString rows = fillText(
        "DELETE FROM admin.file; INSERT INTO admin.file (id, parent_id, name, data_fork_size, "
        "crc_data_fork) SELECT n, 99, n, %1, %2 * sign(mod(n, 100)) FROM generate_series(1, %3) n",
        kSize, crc, kFiles);
    const double checked = timed(
        [] {
            QProcess program;
            program.start(buildPath("bin/ztxserver"), {"-F"});
            EXPECT_TRUE(program.waitForFinished(60000));
            // The program corrects the ten wrong rows and reports each. That is why the rows are
            // written anew before each round: a second run would find nothing to correct.
            EXPECT_EQ(program.readAll().count("Re-written"), kFiles / 100);
        },
        [&] { database.run(rows); });
    // Measured on its own because the check above includes it and the zlib loop doesn't. It is
    // reported beside the ratio, not taken off it.
    const double start = timed([] { QProcess::execute(buildPath("bin/ztxserver"), {"-p"}); });
    return QString::asprintf("-F on %d files of 1 MiB: %.0f ms, zlib alone %.0f ms: %.2f times as "
                             "long (goal: at most 1.3); %.0f ms of it are the program's start\n",
                             kFiles, checked, plain, checked / plain, start);
}

// The goals stand in the reported text, and the jobs don't compare their times with them; what
// they check is that the work was done in full.
TEST(AdministrationBench, StatusOfAllClients)
{
    reportFromOwnFolders(statusOfAllClients);
}

TEST(AdministrationBench, ImportOfGroups)
{
    reportFromOwnFolders(importOfGroups);
}

TEST(AdministrationBench, CheckOfCrcs)
{
    reportFromOwnFolders(checkOfCrcs);
}

} // namespace
