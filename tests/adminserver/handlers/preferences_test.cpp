// Saving preferences, on a running admin server.
#include "runtime/text.h"
#include "support/admin_server.h"
#include "support/change_feed.h"
#include "support/database_keys.h"
#include "support/message_text.h"

#include <QJsonDocument>
#include <QTcpSocket>

#include <gmock/gmock.h>

#include <future>

using namespace admin_result;
using namespace gpb_server;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// The star stands for the verb, so both the PUT that sets the login server and the DELETE that
// removes it count as requests of this pattern.
const char* const kLoginServer = "* ldap/api/v1/configuration/";
const char* const kInventory = "PUT inv/api/v1/configuration";
const char* const kCustomFields = "POST inv/api/v1/custom_field/schedule_ldap_extract/";

// Both passwords begin with 'hush', so a search for that one word finds either of them where it
// must not appear. The id 0 is the one that "ldap_auth_server_id: 0" refers to in the tests.
const QString kDirectory = "ldapServer { id: 0 host: 'dc1' port: 636 baseDN: 'dc=a' username: 'u' "
                           "password: 'hush-ldap' protocol: LDAPS displayName: 'Main' } ";
const QString kProxy = "proxy_server_credentials { authentications { protocol: HTTPProtocol "
                       "hostname: 'proxy' port: 8080 username: 'p' password: 'hush-proxy' } } ";

// Starts an admin server, logs anna on and waits for the requests that follow from this, so that
// tests count from a known state. save() and stored() talk to the server as a console does;
// requests() and callsSince() read what the companion has recorded.
struct Office {
    Office()
    {
        // The console is a member, so anna has logged on before this body runs. A synchronization
        // still under way could put its fingerprint request among those that callsSince() lists.
        EXPECT_TRUE(server.process.waitForLog("Fingerprint synchronization succeeded!"));
        // With the first session the services hear what an earlier process may have left out.
        EXPECT_TRUE(waitFor([&] { return !companion.requests(kInventory).isEmpty(); }));
        EXPECT_EQ(companion.requests(kLoginServer).size(), 1);
    }

    int save(const QString& text)
    {
        // The server name is put into the message here, so save("") sends preferences that hold
        // nothing else and thereby removes directories, proxies and login server.
        return resultOf(console->ask(ZTS_ADMIN_SET_PREFERENCES, {},
                                     bytesOf<Preferences>("serverName: 's' " + text)));
    }
    int save(const Preferences& preferences, ConsoleClient* by = nullptr)
    {
        return resultOf((by ? by : console.get())
                            ->ask(ZTS_ADMIN_SET_PREFERENCES, {},
                                  QByteArray::fromStdString(preferences.SerializeAsString())));
    }
    Preferences stored()
    {
        return messageIn<Preferences>(console->ask(ZTS_ADMIN_GET_PREFERENCES).value().data);
    }
    // Since anna has logged on.
    QList<QJsonObject> requests(const char* pattern) const
    {
        // This compares addresses, not text: callers have to pass the constants themselves, since
        // the same words in another literal need not be equal. The bool then serves as the number
        // of requests to skip, 0 or 1.
        const bool wasToldAtLogon = pattern == kLoginServer || pattern == kInventory;
        return companion.requests(pattern).mid(wasToldAtLogon);
    }

    // What the server has waited for, in order, from the `first` request of the companion on.
    QStringList callsSince(qsizetype first) const
    {
        // Requests for custom fields and imaging users are left out, as they may arrive after the
        // save has been answered and would spoil an exact list.
        QStringList calls;
        for (const QJsonObject& request : companion.requests().mid(first)) {
            const QString path = request["path"].toString().section('?', 0, 0);
            if (path.contains("configuration") || path.contains("fingerprint"))
                calls += request["verb"].toString() + ' ' + path;
        }
        return calls;
    }
    static bool showsDirectoryInMetrics()
    {
        QTcpSocket socket;
        socket.connectToHost(QHostAddress::LocalHost, 21102);
        socket.write("GET /metrics HTTP/1.0\r\n\r\n");
        socket.waitForDisconnected();
        // The dot does not match a line break, so label and value have to be on one line. The line
        // break after the 1 keeps out values such as 10.
        return QString(socket.readAll())
            .contains(QRegularExpression(R"(system="ldap_extract".*\} 1\n)"));
    }

    // The order of these members counts: the references and the console are made from the server,
    // so it comes first and is destroyed last.
    AdminServer server;
    TestDatabase& database = server.system.database;
    Companion& companion = *server.system.companion;
    std::unique_ptr<ConsoleClient> console = server.logOn(server.openSessionWithAllKeys("anna"));
};

TEST(SavedPreferences, ReachTheDatabaseTheServicesAndTheClientServer)
{
    if (!inOwnFolders(Network::Own))
        return;
    Office office;
    ServerProcess clientServer("-s");
    ASSERT_TRUE(clientServer.waitForLog("now listening"));
    ASSERT_TRUE(clientServer.waitForLog("stored in K/V bucket"));
    ChangeFeed feed(office.server);
    const qsizetype first = office.companion.requests().size();

    // The login server is named by its id within this message: 0 is kDirectory, which comes
    // second, after the server with -1. What is stored may bear another number, so the test
    // compares it with the id of the second stored server and not with 0.
    ASSERT_EQ(office.save("ldapServer { id: -1 host: 'other' } " + kDirectory + kProxy +
                          "ldap_auth_server_id: 0 bandwidthLimit: 77 "
                          "imagingsettings { items { uuid: 'i' user_data: 'ivy:hush-imaging' } } "
                          "mdm { host: '127.0.0.1' server_ssl_port: 443 "
                          "      inventory_clear_ldap_custom_field_if_no_match: true }"),
              kDone);
    const Preferences stored = office.stored();
    EXPECT_EQ(stored.bandwidthlimit(), 77);
    // Nobody is there, but a firewall may lead consoles on.
    EXPECT_EQ(messageIn<PreLoginDjangoServerData>(
                  office.console->ask(ZTS_ADMIN_REQUEST_PRE_LOGON_INFO).value().data)
                  .server_ssl_port(),
              443);
    ASSERT_EQ(stored.ldapserver_size(), 2);
    EXPECT_EQ(stored.ldap_auth_server_id(), stored.ldapserver(1).id());
    EXPECT_EQ(stored.ldapserver(1).password(), "hush-ldap");
    EXPECT_EQ(stored.proxy_server_credentials().authentications(0).password(), "hush-proxy");
    EXPECT_TRUE(office.showsDirectoryInMetrics());

    // Nothing has to be waited for here: these calls are over when the save is answered, and their
    // order is part of what is tested.
    EXPECT_THAT(office.callsSince(first),
                ElementsAre("PUT /ldap/api/v1/configuration/", "PUT /inv/api/v1/configuration",
                            "GET /api/fingerprint"));
    const QJsonObject login = office.requests(kLoginServer).at(0);
    EXPECT_EQ(login["body"].toString(),
              R"({"base_dn":"dc=a","hostname":"dc1","password":"hush-ldap","port":636,)"
              R"("protocol":1,"server_cert_check":0,"server_type":0,"username":"u"})");
    EXPECT_TRUE(login["headers"].toObject().toVariantMap().values().contains("anna"));
    EXPECT_EQ(office.requests(kInventory).at(0)["body"].toString(),
              R"({"clear_ldap_custom_field_if_no_match":true})");
    EXPECT_TRUE(waitFor([&] {
        return office.requests(kCustomFields).size() == 1 &&
               office.requests("POST auth/api/v1/imaging_users").size() == 1 &&
               office.requests("POST imaging/*").size() == 1;
    }));
    EXPECT_TRUE(clientServer.waitForLog("DjangoService configuration changed to 127.0.0.1"));

    const ChangePacket packet = feed.packets(1).at(0);
    EXPECT_EQ(messageIn<Preferences>(QByteArray::fromStdString(packet.payload())).bandwidthlimit(),
              77);
    EXPECT_TRUE(office.server.auditTrail().contains("added ldap server\n\tname: Main"));
    // encode(password, 'escape') leaves printable characters as they are, so a password kept as
    // plain text would show up as 'hush-ldap'. string_agg joins the rows, so one search covers
    // both servers.
    for (const QByteArray& text :
         {QByteArray::fromStdString(packet.SerializeAsString()), office.server.auditTrail(),
          office.server.process.log(), clientServer.log(), storedProxyBytes(),
          office.database
              .read("SELECT string_agg(encode(password, 'escape'), '') FROM admin.ldap_server")
              .toUtf8()})
        EXPECT_THAT(text.toStdString(), Not(HasSubstr("hush")));

    // Removed servers take their extracts with them.
    office.database.run("INSERT INTO admin.ldap_extract (id, server_id, type) "
                        "SELECT id, id, 5 FROM admin.ldap_server");
    // The two servers have been given one extract each. Without the first server, 'other', the
    // extract of 'dc1' is left, which makes 1.
    const QString extracts = "SELECT count(*) FROM admin.ldap_extract";
    Preferences fewer = stored;
    fewer.mutable_ldapserver()->DeleteSubrange(0, 1);
    ASSERT_EQ(office.save(fewer), kDone);
    EXPECT_EQ(office.database.read(extracts), "1");
    // But groups keep their members until the first import of one that takes its place, whatever is
    // saved until then.
    Preferences replaced = fewer;
    // The login server's id is cleared because it names the entry that is about to change. With
    // the id -1 that entry becomes a new server, and the one it replaces is gone.
    replaced.clear_ldap_auth_server_id();
    replaced.mutable_ldapserver(0)->set_id(-1);
    ASSERT_EQ(office.save(replaced), kDone);
    EXPECT_EQ(office.database.read(extracts), "1");
    ASSERT_EQ(office.save(office.stored()), kDone);
    EXPECT_EQ(office.database.read(extracts), "1");
    Preferences another = office.stored();
    another.add_ldapserver()->set_id(-1);
    ASSERT_EQ(office.save(another), kDone);
    another = office.stored();
    another.mutable_ldapserver()->DeleteSubrange(0, 1);
    ASSERT_EQ(office.save(another), kDone);
    EXPECT_EQ(office.database.read(extracts), "1");
    ASSERT_EQ(office.save(""), kDone);
    EXPECT_EQ(office.database.read(extracts), "1");
    EXPECT_EQ(office.requests(kLoginServer).last()["verb"], "DELETE");
    EXPECT_FALSE(office.showsDirectoryInMetrics());
    EXPECT_EQ(storedProxyBytes(), "");
    EXPECT_EQ(office.requests(kCustomFields).size(), 1);
}

TEST(SavedPreferences, CountByTheirCommitAlone)
{
    if (!inOwnFolders(Network::Own))
        return;
    Office office;
    // A lone 0xff announces a further byte that does not come, so this cannot be read as a message
    // at all. Readable messages with unusable ports get another result.
    EXPECT_EQ(resultOf(office.console->ask(ZTS_ADMIN_SET_PREFERENCES, {}, "\xff")),
              kInvalidParameter);
    // Nobody could log on any more.
    for (const char* port : {"admin_ssl_port: 1", "server_ssl_port: 204430"})
        EXPECT_EQ(office.save(fillText("bandwidthLimit: 5 mdm { host: 'localhost' %1 }", port)),
                  kWrongParameter)
            << port;
    EXPECT_EQ(office.stored().bandwidthlimit(), 0);

    // A deferred constraint trigger runs at the commit, so the insert itself succeeds and the
    // commit fails. A service told or a proxy stored before the commit was certain would be
    // noticed by the checks that follow.
    office.database.run(
        "CREATE FUNCTION refuse() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RAISE ''no''; END';"
        "CREATE CONSTRAINT TRIGGER refuse AFTER INSERT ON admin.ldap_server INITIALLY DEFERRED "
        "FOR EACH ROW EXECUTE FUNCTION refuse()");
    const qsizetype first = office.companion.requests().size();
    EXPECT_EQ(office.save(kDirectory + kProxy + "ldap_auth_server_id: 0"), kDatabaseError);
    EXPECT_THAT(office.callsSince(first), ElementsAre());
    EXPECT_FALSE(office.showsDirectoryInMetrics());
    EXPECT_EQ(storedProxyBytes(), "");
    office.database.run("DROP FUNCTION refuse CASCADE");

    // Without the id of a login server there is none, although the new server's id is 0 too.
    office.companion.change("*", {{"status", 500}});
    // Services that answer with 500 do not change the result, since the preferences are committed
    // all the same. Their failures are found in the log.
    EXPECT_EQ(office.save(kDirectory), kDone);
    EXPECT_FALSE(office.stored().has_ldap_auth_server_id());
    const std::string log = office.server.process.log().toStdString();
    EXPECT_THAT(log, HasSubstr("Could not delete LDAP authentication server"));
    EXPECT_THAT(log, HasSubstr("Could not update inventory preferences"));
    EXPECT_THAT(log, HasSubstr("Fingerprint synchronization error"));
    EXPECT_THAT(office.requests(kCustomFields), ElementsAre());
    // They learn it all the same, once they are well.
    office.companion.change("*", {});
    const auto isTold = [&](const char* request) {
        return office.requests(request).last()["status"].toInt() == 200;
    };
    // No save comes in between: the server repeats both requests by itself.
    EXPECT_TRUE(waitFor([&] { return isTold(kLoginServer) && isTold(kInventory); }));
}

// The earlier save is held up at the login service while a later one runs to its end. Whatever the
// earlier one still does after that must not bring its own values back.
TEST(SavedPreferences, AreNotUndoneByAnEarlierSaveThatHasWaitedForAService)
{
    if (!inOwnFolders(Network::Own))
        return;
    Office office;
    // The name goes into the proxy's password, the directory's host and the imaging user, so that
    // each destination shows whose save it holds: settings("late") gives 'late', 'late' and
    // 'late:word'.
    const auto settings = [](const QString& user) {
        return QString(kProxy).replace("hush-proxy", user) +
               QString(kDirectory).replace("dc1", user) + "ldap_auth_server_id: 0 " +
               fillText("imagingsettings { items { uuid: 'i' user_data: '%1:word' } }", user);
    };
    const QString key = office.server.openSessionWithAllKeys("bert");
    office.companion.change(kLoginServer, {{"delay", 4}});
    auto earlier = std::async(std::launch::async, [&] {
        return resultOf(office.server.logOn(key)->ask(
            ZTS_ADMIN_SET_PREFERENCES, {},
            bytesOf<Preferences>("serverName: 's' " + settings("early"))));
    });
    // Services are told after the commit, so once this request has arrived the earlier save is
    // stored and waiting. The delay is lifted only then, so that it does not hold up the later
    // save.
    ASSERT_TRUE(waitFor([&] { return office.requests(kLoginServer).size() == 1; }));
    office.companion.change(kLoginServer, {});
    EXPECT_EQ(office.save(settings("late")), kDone);
    EXPECT_EQ(earlier.get(), kDone);

    EXPECT_EQ(office.stored().proxy_server_credentials().authentications(0).password(), "late");
    EXPECT_TRUE(waitFor([&] {
        const QList<QJsonObject> users = office.requests("POST auth/api/v1/imaging_users");
        return !users.isEmpty() && users.last()["body"].toString().contains("late");
    }));
    // Which of the two the service has taken last, nobody knows: it is told again.
    ASSERT_TRUE(waitFor([&] { return office.requests(kLoginServer).size() == 3; }));
    EXPECT_THAT(office.requests(kLoginServer).last()["body"].toString().toStdString(),
                HasSubstr("late"));
}

TEST(SavedPreferences, OfWhoMayOnlyEnrolChangeFourValues)
{
    if (!inOwnFolders(Network::Own))
        return;
    Office office;
    ASSERT_EQ(
        office.save(kDirectory + kProxy +
                    "ldap_auth_server_id: 0 bandwidthLimit: 77 auto_add_new_desktop_clients: 5"),
        kDone);
    // A device that waits to be added, for which the web application has a group already.
    office.database.run(
        "INSERT INTO admin.user_clone_group (id, type, name) VALUES (6, 14, 'Phones');"
        "INSERT INTO public.ios_preferences (key, value) "
        "VALUES ('committed_auto_add_new_mobile_clients', '6');"
        "INSERT INTO public.ios_device (udid, device_name, serial_number) VALUES ('u', 'Phone', "
        "'S')");
    // Taking what is stored as the base makes the comparison below cover all other fields,
    // passwords included. The wish does not mention the group for new desktop clients, and this
    // clears the 5 saved before.
    Preferences expected = office.stored();
    expected.clear_auto_add_new_desktop_clients();
    expected.set_auto_add_new_mobile_clients(6);
    expected.set_auto_conflict_resolution_type(ConflictResolutionType(1));
    expected.set_default_license_assignment(LicenseAssignmentType(1));

    const auto enrolment = office.server.logOn(
        office.server.openSession("bert", "ztauth.clients.manage_automatic_enrollment"));
    const auto wish = messageIn<Preferences>(bytesOf<Preferences>(
        "serverName: 'mine' bandwidthLimit: 1 auto_add_new_mobile_clients: 6 "
        "auto_conflict_resolution_type: 1 default_license_assignment: 1 mdm { host: 'evil' }"));
    ASSERT_EQ(office.save(wish, enrolment.get()), kDone);
    EXPECT_EQ(office.stored().DebugString(), expected.DebugString());
    // The wish names no directory. Had it been passed on in place of the stored preferences, the
    // last request would not carry this password.
    EXPECT_THAT(office.requests(kLoginServer).last()["body"].toString().toStdString(),
                HasSubstr("hush-ldap"));
    EXPECT_EQ(office.database.read("SELECT name FROM admin.user_clone_group WHERE parent_id = 6"),
              "Phone");

    // Having all keys does not help ivy: an imaging session sees the directory, but not its
    // password.
    const auto imaging =
        office.server.logOn(office.server.openSessionWithAllKeys("ivy", {"--imaging"}));
    for (ConsoleClient* const console : {enrolment.get(), imaging.get()}) {
        const auto seen =
            messageIn<Preferences>(console->ask(ZTS_ADMIN_GET_PREFERENCES).value().data);
        EXPECT_EQ(seen.ldapserver_size(), 1);
        EXPECT_THAT(seen.ShortDebugString(), Not(HasSubstr("hush")));
    }
}

// An empty password has two meanings. If the stored one can't be decrypted, the console was shown
// an empty one and merely sends it back, so the stored one is kept. If it can be decrypted, an
// empty one deletes it.
TEST(SavedPreferences, KeepSecretsThatCantBeDecrypted)
{
    if (!inOwnFolders(Network::Own))
        return;
    Office office;
    useDatabaseKey('k');
    ASSERT_EQ(office.save(kDirectory + kProxy + "ldap_auth_server_id: 0"), kDone);

    useDatabaseKey('x');
    Preferences seen = office.stored();
    EXPECT_EQ(seen.ldapserver(0).password(), "");
    seen.mutable_ldapserver(0)->set_displayname("Renamed");
    ASSERT_EQ(office.save(seen), kDone);
    EXPECT_EQ(office.requests(kLoginServer).size(), 1) << "the service keeps its password";

    // With the first key back the password is readable again, so the save under 'x' has changed
    // the display name and left the secret as it was.
    useDatabaseKey('k');
    seen = office.stored();
    EXPECT_EQ(seen.ldapserver(0).displayname(), "Renamed");
    EXPECT_EQ(seen.ldapserver(0).password(), "hush-ldap");
    EXPECT_EQ(seen.proxy_server_credentials().authentications_size(), 1);

    seen.mutable_ldapserver(0)->clear_password();
    ASSERT_EQ(office.save(seen), kDone);
    EXPECT_EQ(office.stored().ldapserver(0).password(), "");
}

} // namespace
