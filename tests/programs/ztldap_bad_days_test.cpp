// Whatever fails, ztldap takes nobody out of the extract, and goes on.
#include "ztldap_fixture.h"

#include "admindb/directories/directory_import.h"
#include "runtime/db/transaction.h"
#include "runtime/text.h"

#include <QTcpServer>
#include <QTcpSocket>

namespace {

// Stands between the program and a server, and tells of each request for a page before it passes.
class PageWatcher : public QTcpServer {
public:
    PageWatcher(quint16 target, const std::function<void(const QByteArray&)>& onPage)
    {
        listen(QHostAddress::LocalHost);
        connect(this, &QTcpServer::newConnection, [=, this] {
            QTcpSocket* const client = nextPendingConnection();
            auto* const server = new QTcpSocket(client);
            server->connectToHost(QHostAddress::LocalHost, target);
            connect(client, &QTcpSocket::readyRead, server, [=] {
                const QByteArray request = client->readAll();
                if (request.contains("1.2.840.113556.1.4.319"))
                    onPage(request);
                server->write(request);
            });
            connect(server, &QTcpSocket::readyRead, client,
                    [=] { client->write(server->readAll()); });
            connect(server, &QTcpSocket::errorOccurred, client, &QTcpSocket::disconnectFromHost);
        });
    }
};

bool waitsForALock(TestDatabase& database)
{
    return waitFor(
        [&] {
            return database.read("SELECT count(*) FROM pg_stat_activity WHERE datname = "
                                 "current_database() AND wait_event_type = 'Lock'") != "0";
        },
        60000);
}

// It accepts connections, and never says a word.
void enterSilentServer(ImportSystem& system, QTcpServer& silent)
{
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    DB_LDAPServer server;
    server.host = "127.0.0.1";
    server.port = silent.serverPort();
    system.enter(server);
}

} // namespace

TEST(Ztldap, AServerThatFailsKeepsItsRowsAndTheNextOneIsRead)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    QString many;
    for (int i = 0; i < 2500; ++i)
        many += person(fillText("cn=u%1", i));
    DirectoryServer large(system.certificates(), many);
    DirectoryServer small(system.certificates(), person("cn=ann"));
    DirectoryServer emptied(system.certificates(), person("cn=ann"));

    int userPages = 0;
    const PageWatcher watcher(large.record(0).port, [&](const QByteArray& request) {
        if (request.contains("person") && ++userPages == 5)
            large.kill();
    });
    DB_LDAPServer watched = large.record(kEDirectory);
    watched.port = watcher.serverPort();
    for (int i = 0; i < 3; ++i)
        system.enter(small.record(kEDirectory));
    system.enter(watched);
    system.enter(emptied.record(kEDirectory));
    const qint64 last = system.enter(small.record(kEDirectory));
    // No margin stands in for a failure that isn't noticed.
    system.database.run("UPDATE admin.ldap_server SET orphan_limit_pcnt = 100 WHERE id < 5");

    QByteArray log = system.importOnce();
    ASSERT_EQ(system.statuses(), "0 0 0 0 0 0");
    EXPECT_EQ(userPages, 3);
    EXPECT_EQ(system.rows(4).size(), 2501);
    const auto rowsOfTheFailing = [&] {
        return system.rows(1) + system.rows(2) + system.rows(3) + system.rows(4) + system.rows(5);
    };
    const QStringList before = rowsOfTheFailing();

    system.database.run("UPDATE admin.ldap_server SET password = (SELECT password FROM "
                        "admin.ldap_server WHERE id = 4) WHERE id = 1;"
                        "UPDATE admin.ldap_server SET base_dn = 'ou=no,' || base_dn WHERE id = 2;"
                        "UPDATE admin.ldap_server SET port = 1 WHERE id = 3");
    emptied.remove("cn=ann");
    small.add(person("cn=bob"));
    log += system.importOnce();
    EXPECT_EQ(system.statuses(), "3 3 3 3 8 0");
    EXPECT_TRUE(rowsOfTheFailing() == before);
    EXPECT_EQ(system.rows(last).size(), 3);

    QStringList reported;
    for (const QJsonValue server : system.lastReport())
        reported.append(QString::number(server["status"].toInt()));
    EXPECT_EQ(reported.join(' '), "3 3 3 3 8 0");
    EXPECT_TRUE(log.contains("\"ldap_simple_bind_s (simple w/user + password)\": Invalid cred"));
    for (const DirectoryServer* server : {&large, &small})
        EXPECT_FALSE(log.contains(server->record(0).password.toUtf8()));
}

TEST(Ztldap, WhatARemovedServerLeavesStaysUntilTheNextOneHasBeenRead)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    const DirectoryServer old(system.certificates(),
                              person("cn=ann") + person("cn=bob") + person("cn=cy"));
    bool isRemovedAmidARead = false;
    const PageWatcher watcher(old.record(0).port, [&](const QByteArray&) {
        if (isRemovedAmidARead)
            system.database.run("DELETE FROM admin.ldap_server");
    });
    DB_LDAPServer watched = old.record(kEDirectory);
    watched.port = watcher.serverPort();
    system.enter(watched);
    system.importOnce();
    const QStringList before = system.rows(1);
    ASSERT_EQ(before.size(), 4);
    isRemovedAmidARead = true;
    system.importOnce();
    EXPECT_EQ(system.rows(1), before);
    system.importOnce();
    EXPECT_EQ(system.rows(1), before);

    const DirectoryServer next(system.certificates(), person("cn=ann"));
    system.enter(next.record(kOpenDirectory)); // a mistake: as such it shows nothing
    system.importOnce();
    EXPECT_EQ(system.rows(1), before);
    system.database.run(
        fillText("UPDATE admin.ldap_server SET server_type = %1", int(kEDirectory)));
    system.importOnce();
    EXPECT_EQ(system.statuses(), "0");
    EXPECT_EQ(system.rows(2).size(), 2);
    EXPECT_EQ(system.database.read("SELECT count(*) FROM admin.ldap_extract"), "2");
}

TEST(Ztldap, AServerThatTakesAnothersPlaceAndShowsNothingEmptiesNoGroup)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    const DirectoryServer directory(system.certificates(), person("cn=ann"));
    system.enter(directory.record(kEDirectory));
    system.enter(directory.record(kEDirectory));
    system.importOnce();
    const QStringList before = system.rows(1);
    ASSERT_EQ(before.size(), 2);
    system.database.run("DELETE FROM admin.ldap_server WHERE id = 1");
    system.enter(directory.record(kOpenDirectory)); // a mistake
    system.importOnce();
    EXPECT_EQ(system.statuses(), "0 0");
    EXPECT_EQ(system.rows(1), before);
    system.database.run(
        fillText("UPDATE admin.ldap_server SET server_type = %1", int(kEDirectory)));
    system.importOnce();
    EXPECT_EQ(system.rows(1), QStringList());
    EXPECT_EQ(system.rows(3).size(), 2);
}

TEST(Ztldap, TheOldExtractCanBeReadDuringTheMoveAndOutlivesItsEnd)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    DirectoryServer slapd(system.certificates(), person("cn=ann"));
    system.enter(slapd.record(kEDirectory));
    system.importOnce();
    const QStringList before = system.rows(1);
    slapd.add(person("cn=bob"));
    {
        // The event is the move's last step.
        const ZT::DatabaseTransaction hold("", system.database.connection());
        system.database.connection()->execute("LOCK TABLE admin.admin_trigger_event");
        ImporterProcess importer;
        ASSERT_TRUE(importer.waitForLog("Inserting event in admin_trigger_event"));
        EXPECT_EQ(system.database.read("SET lock_timeout = '1s';"
                                       "SELECT count(*) FROM admin.ldap_extract"),
                  "2");
    }
    EXPECT_EQ(system.rows(1), before);
    EXPECT_EQ(extractedRows(system.database, 1, "ldap_extract_tmp").size(), 3);
}

TEST(Ztldap, EndsWhileADirectoryIsSilent)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    QTcpServer silent;
    enterSilentServer(system, silent);
    ImporterProcess importer;
    ASSERT_TRUE(waitFor([&] { return silent.hasPendingConnections(); }, 60'000));
    importer.process.terminate();
    ASSERT_TRUE(importer.process.waitForFinished());
    EXPECT_EQ(importer.process.exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(importer.process.exitCode(), 0);
}

TEST(Ztldap, TheMoveKeepsTheGroupsThatTheAdminServerMakesMeanwhile)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    const DirectoryServer slapd(system.certificates(), person("cn=ann"));
    system.enter(slapd.record(kEDirectory));
    system.importOnce();

    const auto connection = system.database.connection();
    ZT::DatabaseTransaction merge("", connection);
    std::ignore = importLdapGroups(connection, [](auto&&...) { return QByteArray(); });
    ImporterProcess importer;
    ASSERT_TRUE(waitsForALock(system.database));
    connection->execute("UPDATE admin.ldap_extract SET ucg_id = 77 WHERE type = 5");
    merge.commit();
    ASSERT_TRUE(importer.waitForLog("to ldap_extract - done"));
    EXPECT_EQ(system.database.read("SELECT ucg_id FROM admin.ldap_extract WHERE type = 5"), "77");
}

TEST(Ztldap, TheMoveWritesOnlyWhatDiffers)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    DirectoryServer slapd(system.certificates(), person("cn=ann"));
    system.enter(slapd.record(kEDirectory));
    system.importOnce();
    const QString writers =
        "SELECT string_agg(xmin::text, ' ' ORDER BY id) FROM admin.ldap_extract";
    const QString before = system.database.read(writers);
    slapd.add(person("cn=bob"));
    system.importOnce();
    EXPECT_EQ(system.rows(1).size(), 3);
    EXPECT_TRUE(system.database.read(writers).startsWith(before + ' '));
}

TEST(Ztldap, ConsolesLearnOfAMoveThatFailedUntilItIsMadeUpFor)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    const DirectoryServer slapd(system.certificates(), person("cn=ann"));
    system.enter(slapd.record(kEDirectory));

    const auto connection = system.database.connection();
    std::optional<ZT::DatabaseTransaction> leftOpen(std::in_place, "", connection);
    connection->execute("LOCK TABLE admin.ldap_extract IN ROW EXCLUSIVE MODE");
    ImporterProcess importer;
    ASSERT_TRUE(importer.waitForLog("open transactions hold admin.ldap_extract: process "));
    ASSERT_TRUE(waitFor([&] { return !system.reports().empty(); }));
    EXPECT_EQ(system.lastReport().first().toObject()["status"].toInt(), 6);
    leftOpen.reset();
    EXPECT_TRUE(waitFor([&] { return system.statuses() == "0"; }));
    EXPECT_EQ(system.rows(1).size(), 2);
}

TEST(Ztldap, AMoveThatKeepsFailingIsTriedLessOften)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    const DirectoryServer slapd(system.certificates(), person("cn=ann"));
    system.enter(slapd.record(kEDirectory));
    system.database.run("ALTER TABLE admin.ldap_extract ADD CONSTRAINT never CHECK (false)");
    ImporterProcess importer;
    ASSERT_TRUE(importer.waitForLog("next try to publish the extract follows in ten minutes"));
    system.database.run("UPDATE admin.ldap_server SET manual_sync = true");
    for (int i = 0; i < 3; ++i)
        ASSERT_TRUE(importer.waitForTick());
    EXPECT_EQ(importer.log().count("copy of ldap_extract_tmp table failed"), 3);
    EXPECT_EQ(system.statuses(), "6");
}

TEST(Ztldap, TheServerThatHasWaitedLongestIsReadFirst)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    for (const int port : {1, 2, 3}) {
        DB_LDAPServer server;
        server.host = "127.0.0.1";
        server.port = port;
        system.enter(server);
    }
    ImporterProcess importer;
    ASSERT_TRUE(importer.waitForTick());
    const auto before = importer.log().size();
    system.database.run("UPDATE admin.ldap_server SET manual_sync = true, "
                        "last_extract_date = last_extract_date - 60 * (id % 3)");
    ASSERT_TRUE(importer.waitForTick());
    QString order;
    for (const QByteArray& line : importer.log().mid(before).split('\n')) {
        if (line.contains("extracting from LDAP server"))
            order += QString(line).section(':', -1).left(1);
    }
    EXPECT_EQ(order, "213");
}

TEST(Ztldap, NobodyWaitsForAServerThatMayTakeLong)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    QTcpServer silent;
    enterSilentServer(system, silent);
    system.database.run("UPDATE admin.ldap_server SET last_extraction_status = 3");
    const DirectoryServer slapd(system.certificates(), person("cn=ann"));
    for (int i = 0; i < 2; ++i)
        system.enter(slapd.record(kEDirectory));
    const ImporterProcess importer;
    EXPECT_TRUE(waitFor([&] { return system.statuses() == "3 0 0"; }));
    EXPECT_EQ(system.rows(3).size(), 2);
    EXPECT_FALSE(importer.log().contains("extraction will be skipped"));
}

TEST(Ztldap, StartsWithoutTheDatabaseAndOutlivesItsLoss)
{
    if (!inOwnFolders(Network::Own))
        return;
    const ImportSystem system;
    DatabaseServer postgres;
    TestDatabase database(TestDatabase::Direct, postgres);
    DirectoryServer slapd(system.certificates(), person("cn=ann"));
    DB_LDAPServer server = slapd.record(kEDirectory);
    server.keep_removed = 9;
    storeDirectoryServer(database, server);
    // Only what is done at the start removes this orphan, and makes the server due.
    database.run("UPDATE admin.ldap_server SET last_extract_date = extract(epoch FROM now());"
                 "INSERT INTO admin.ldap_extract_tmp (server_id, type, dn, flags) "
                 "VALUES (1, 2, 'cn=old', 4)");

    postgres.stop();
    ImporterProcess importer({"-d", "-i", "1"});
    ASSERT_TRUE(importer.waitForLog("given up until the next check"));
    postgres.start();
    ASSERT_TRUE(importer.waitForLog("to ldap_extract - done"));
    EXPECT_THAT(extractedRows(database, 1),
                testing::ElementsAre("Domain dc=example,dc=org", "User cn=ann 'Ann' ann"));

    slapd.add(person("cn=bob"));
    const auto failures = [&] { return importer.log().count("cannot open database connection"); };
    const auto before = failures();
    postgres.stop();
    ASSERT_TRUE(waitFor([&] { return failures() > before; }));
    postgres.start();
    database.connection()->execute("UPDATE admin.ldap_server SET manual_sync = true");
    EXPECT_TRUE(waitFor([&] { return extractedRows(database, 1).size() == 3; }));
}
