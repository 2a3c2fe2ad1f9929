// The command line of ztldap, its schedule, and the life of an entry that leaves the directory.
#include "ztldap_fixture.h"

#include "runtime/paths.h"
#include "support/sandboxed_program.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// With the domain these make five rows. The tests below remove two people at most, which is 40 %
// and stays under the margin of 50 %; a loss above it would be refused with the status 8.
const QString kPeople = person("cn=ann") + person("cn=bob") + person("cn=cy") + person("cn=dee");

// Reads and empties the queue in one statement, so a call reports what has come since the call
// before. Events of other tables are deleted too, though not returned.
QString events(TestDatabase& database)
{
    return database.read("WITH gone AS (DELETE FROM admin.admin_trigger_event RETURNING *) "
                         "SELECT string_agg(change_type || ' ' || primary_key, ', ' "
                         "ORDER BY primary_key) FROM gone WHERE table_name = 'ldap_extract'");
}

} // namespace

TEST(Ztldap, AnswersItsCommandLineWithoutALog)
{
    // -console with its empty argument must not get in the way of -V, while an unknown option wins
    // even over a -V after it. Asking for help ends with 1, like a wrong call.
    const struct {
        QStringList arguments;
        int exitCode;
        const char* output;
    } cases[] = {
        {{"-console", "", "-V"}, 0, "^ztldap \\d+\\.\\d+\\.\\d+\n$"},
        {{"-VV"}, 0, "^ztldap \\d+ \\(\\w*\\)\n$"},
        {{"-h"}, 1, "^Usage: ztldap \\[-Vh\\?\\]\n    -d "},
        {{"-x", "-V"}, 1, "^Usage"},
        {{"-i"}, 1, "^Usage"},
        {{"-i", "5m"}, 1, "^Usage"},
        {{"-d", "-o", "seven"}, 1, "^Usage"},
    };
    for (const auto& [arguments, exitCode, output] : cases) {
        SCOPED_TRACE(arguments.join(' ').toStdString());
        const Sandbox sandbox;
        SandboxedProgram program(sandbox, "ztldap", arguments, "ztldap.log");
        ASSERT_TRUE(program.waitForEnd());
        EXPECT_EQ(program.exitCode(), exitCode);
        EXPECT_TRUE(QString(program.output()).contains(QRegularExpression(output)));
        EXPECT_FALSE(QFile::exists(sandbox.logFile("ztldap.log")));
    }
}

TEST(Ztldap, ListsTheServersWithoutTheirPasswordsWhileTheServiceRuns)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    QFile::remove("/usr/local/etc/server.lvl");
    DB_LDAPServer server;
    server.host = "directory.example";
    server.password = "top-secret";
    system.enter(server);
    // Stays alive to the end of the test, because the refusal of -o depends on a running service.
    const ImporterProcess service({"-i", "3600"});
    ASSERT_TRUE(waitFor([&] { return !system.reports().empty(); }, 60000));
    // Inserted after the service has reported its first import. The count below shows that -l
    // leaves this table alone.
    system.database.run("INSERT INTO admin.ldap_extract_tmp (server_id, type) VALUES (99, 5)");

    // The database is named only in the .env file.
    QDir().mkpath("/usr/local/etc/zephtor");
    QFile env("/usr/local/etc/zephtor/.env");
    ASSERT_TRUE(env.open(QIODevice::WriteOnly));
    env.write("PGDATABASE=" + qgetenv("PGDATABASE") + "\n");
    env.close();
    // Must follow the write above, which still needs the value. Programs started from here on no
    // longer inherit it.
    qunsetenv("PGDATABASE");

    ImporterProcess list({"-l"});
    ASSERT_TRUE(list.process.waitForFinished());
    EXPECT_EQ(list.process.exitCode(), 1);
    const QByteArray output = list.process.readAll();
    EXPECT_TRUE(output.contains("id: 1 host: \"directory.example\" port: 389 "));
    EXPECT_FALSE(output.contains("top-secret"));
    EXPECT_EQ(system.database.read("SELECT count(*) FROM admin.ldap_extract_tmp"), "1");
    ImporterProcess one({"-o", "1"});
    ASSERT_TRUE(one.process.waitForFinished(60000));
    EXPECT_EQ(one.process.exitCode(), 10);
    EXPECT_TRUE(one.process.readAll().contains("stop the service first"));
}

TEST(Ztldap, ExtractsWhatIsDueOrAskedFor)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    DirectoryServer slapd(system.certificates(), person("cn=ann"));
    const qint64 read = system.enter(slapd.record(kEDirectory));
    const qint64 login = system.enter(slapd.record(kEDirectory));
    // Both look freshly read, so by time alone neither is due; the first tick after a start takes
    // them all the same.
    system.database.run(
        "UPDATE admin.ldap_server SET last_extract_date = extract(epoch FROM now())");
    system.importOnce();
    EXPECT_EQ(system.rows(login).size(), 2);
    EXPECT_EQ(events(system.database), "insert 1");

    // From now on the second one is for logging on only.
    system.database.run("UPDATE admin.ldap_server SET last_extraction_status = NULL;"
                        "INSERT INTO admin.preferences (id, ldap_auth_server) VALUES (1, 2)");
    ImporterProcess importer;
    ASSERT_TRUE(importer.waitForTick());
    // The statuses were cleared, so both zeros are new: the second server is handled too, although
    // its rows are dropped.
    EXPECT_EQ(system.statuses(), "0 0");
    EXPECT_THAT(system.rows(login), IsEmpty());
    EXPECT_EQ(events(system.database), "insert 1, auth_extracted 2017");

    // bob shows who is really read: a server that is read again has one row more.
    slapd.add(person("cn=bob"));
    ASSERT_TRUE(importer.waitForTick());
    EXPECT_EQ(system.rows(read).size(), 2);
    EXPECT_EQ(events(system.database), "");
    ASSERT_TRUE(waitFor([&] { return system.lastReport().size() == 1; }));
    QJsonObject report = system.lastReport()[0].toObject();
    // Taking the time out leaves an object that can be compared as a whole, so an additional field
    // would fail, too.
    EXPECT_EQ(QDateTime::fromString(report.take("time").toString(), Qt::ISODate).toSecsSinceEpoch(),
              system.database.read("SELECT last_extract_date FROM admin.ldap_server WHERE id = 1")
                  .toLongLong());
    EXPECT_EQ(report, QJsonObject({{"hostname", "127.0.0.1"},
                                   {"port", slapd.record(0).port},
                                   {"protocol", 0},
                                   {"type", "EDirectory"},
                                   {"status", 0},
                                   {"status_text", "OK"}}));

    // Server 2 may give rows again and is asked for by hand, so it finds bob: the domain and two
    // people make 3. Server 1 is not due and keeps its 2.
    system.database.run("UPDATE admin.preferences SET extract_from_ldap_auth = 1;"
                        "UPDATE admin.ldap_server SET manual_sync = true WHERE id = 2");
    ASSERT_TRUE(importer.waitForTick());
    EXPECT_EQ(system.rows(read).size(), 2);
    EXPECT_EQ(system.rows(login).size(), 3);
    EXPECT_EQ(events(system.database), "insert 1");
    EXPECT_EQ(system.database.read("SELECT count(*) FROM admin.ldap_server WHERE manual_sync"),
              "0");

    // One second more than 15 minutes makes both servers due when no -i is given.
    system.database.run("UPDATE admin.ldap_server SET last_extract_date = last_extract_date - 901");
    ASSERT_TRUE(importer.waitForTick());
    EXPECT_EQ(system.rows(read).size(), 3);
    EXPECT_EQ(events(system.database), "insert 1, auth_extracted 2017");

    // The clock is set back by a day.
    system.database.run(
        "UPDATE admin.ldap_server SET last_extract_date = last_extract_date + 86400");
    // The last extraction now lies in the future. The servers must count as due instead of waiting
    // until the clock has caught up.
    ASSERT_TRUE(importer.waitForTick());
    EXPECT_EQ(events(system.database), "insert 1, auth_extracted 2017");
}

TEST(Ztldap, AnOrphanStaysForItsTimeAndKeepsItsRowWhenItReturns)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    DirectoryServer slapd(system.certificates(), kPeople);
    DB_LDAPServer server = slapd.record(kEDirectory);
    // A row stays, marked as gone, through two imports without its entry; the third removes it.
    server.keep_removed = 3;
    system.enter(server);
    system.importOnce();
    // A row made anew would not have this number, so it tells whether bob gets his old row back.
    system.database.run("UPDATE admin.ldap_extract SET ucg_id = 77 WHERE rdn = 'cn=bob'");
    const auto bob = [&] {
        return system.database.read("SELECT concat_ws(' ', id, ucg_id, flags, "
                                    "disappeared_times_count) FROM admin.ldap_extract "
                                    "WHERE rdn = 'cn=bob'");
    };
    const QString before = bob();

    slapd.remove("cn=ann");
    slapd.remove("cn=bob");
    system.importOnce();
    system.importOnce();
    EXPECT_THAT(system.rows(1).filter("gone"),
                ElementsAre("User cn=ann 'Ann' ann (gone 2)", "User cn=bob 'Bob' bob (gone 2)"));
    // bob returns before the third import without him; ann misses that one, too, and loses her
    // row.
    slapd.add(person("cn=bob"));
    system.importOnce();
    EXPECT_THAT(system.rows(1).filter("ann"), IsEmpty());
    EXPECT_EQ(bob(), before);
}

TEST(Ztldap, WhereGroupsAreMadeAnOrphanWaitsForTheAdminServer)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    DirectoryServer slapd(system.certificates(), kPeople);
    DB_LDAPServer server = slapd.record(kEDirectory);
    server.keep_removed = 2;
    server.flags = 1;
    system.enter(server);
    // The mark 16 can go only to a row that an earlier import has found gone, hence the order:
    // mark, then import. bob doesn't get it.
    const auto importAfterMerge = [&] {
        system.database.run("UPDATE admin.ldap_extract SET flags = flags | 16 "
                            "WHERE flags & 4 <> 0 AND rdn = 'cn=ann'");
        system.importOnce();
        return system.rows(1).filter("gone");
    };
    importAfterMerge();
    slapd.remove("cn=ann");
    slapd.remove("cn=bob");
    importAfterMerge();
    EXPECT_EQ(importAfterMerge().size(), 2);
    // The first import finds both, the second misses them, and before the third ann gets her mark.
    // The fourth drops her row, while bob, at 3, has outlasted his keep_removed of 2.
    EXPECT_THAT(importAfterMerge(), ElementsAre("User cn=bob 'Bob' bob (gone 3)"));
}

TEST(Ztldap, CleansAndExtractsOnlyTheServerThatItIsGiven)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    DirectoryServer slapd(system.certificates(), kPeople);
    DB_LDAPServer server = slapd.record(kEDirectory);
    server.keep_removed = 9;
    system.enter(server);
    system.enter(server);
    system.importOnce();
    slapd.remove("cn=ann");
    system.importOnce();

    // With -d the old rows of server 2 go before it is read again, so ann disappears at once in
    // spite of the 9. Server 1 is left out: its count stays at 1, where another import would make
    // it 2.
    system.importOnce({"-o", "2", "-d"});
    EXPECT_THAT(system.rows(1).filter("ann"), ElementsAre("User cn=ann 'Ann' ann (gone 1)"));
    EXPECT_THAT(system.rows(2).filter("ann"), IsEmpty());
    EXPECT_EQ(system.lastReport().size(), 1);
}
