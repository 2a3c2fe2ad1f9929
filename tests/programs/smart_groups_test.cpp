// Smart groups in the two running servers.

#include "admindb/settings/preferences.h"
#include "messaging/messaging_controller.h"
#include "proto/messages.h"
#include "runtime/db/transaction.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/settings.h"
#include "support/admin_server.h"
#include "support/change_feed.h"
#include "support/model_update.h"
#include "support/reports.h"
#include "transport/trust/serial_number.h"

#include <QRegularExpression>

#include <gmock/gmock.h>

using namespace gpb_server;
using testing::HasSubstr;

namespace {

// Smart groups are defined in a test database, and their members are compared in the places where
// they show: the stored memberships, the clones in the consoles' tree, and the answers to a
// device. The client server keeps the stored members and the admin server the tree, so most tests
// run both and wait until each agrees. The companion plays the inventory service, whose report
// answers can be changed, held back or refused. Names, definitions, reports, notices and signals
// are then changed one at a time, to see who moves and who stays.
const char* const kServing = "ZT Server Process: now listening";
const char* const kReports = "POST inv/api/v1/query/execute/";
const QByteArray kLab = allOf({rule("client_name", "begins", "LAB")});
// What a device sends about itself, here with the user who is logged on. "Ann" has to match the
// directory's uid "ann" in spite of the capital.
const char* const kAnn = R"(json={"ucgId":101,"client":[{"clientName":"A","shortName":"Ann"}]})";
constexpr int kPatienceMs = 60'000;

// Reads again and again until the text matches or the patience runs out. The last value found is
// kept outside the lambda, so that the failure can show it.
bool becomes(WholeSystem& system, const QString& sql, const char* expected)
{
    QString found;
    if (waitFor([&] { return (found = system.database.read(sql)) == expected; }, kPatienceMs))
        return true;
    ADD_FAILURE() << "expected " << expected << ", found " << found.toStdString();
    return false;
}

void announce(const char* subject, const QByteArray& payload = "{}")
{
    // Made at the first call and kept for later ones. The first call waits for the connection, as
    // a notice published before it could get lost.
    static msg::nats::MessagingController* const notifier = [] {
        auto* controller = new msg::nats::MessagingController(QCoreApplication::instance());
        msg::nats::loadNatsConfiguration(*controller, "test");
        EXPECT_TRUE(waitFor([&] { return controller->isConnected(); }));
        return controller;
    }();
    notifier->publish({subject, payload, nullptr, 0});
}

// Client 101, with the certificate "lab".
void addDevice(WholeSystem& system)
{
    system.runTestCa({"issue", "lab", "--san", "DNS:client.nats.zephtor"});
    // The row needs the serial number of this very certificate, so it has to be issued and read
    // before the insert.
    const QSslCertificate certificate =
        QSslCertificate::fromPath(system.certificates() + "/lab.crt").value(0);
    system.database.run(
        desktopClient(101, "LAB-1") +
        QString("INSERT INTO public.generic_genericclient (id, zephtor_id) VALUES (101, 101);"
                "INSERT INTO public.ztauth_clientcertificate (client_id, serial_number, pem_data) "
                "VALUES (101, %1, '%2')")
            .arg(decimalSerialNumber(certificate), certificate.toPem()));
}

// What the device prints; empty when it gets no answer.
std::string askAsDevice(WholeSystem& system, const QString& road, const QStringList& fields)
{
    // The tool's exit code isn't looked at. A device that is refused shows as an empty text, which
    // the tests compare with "".
    QProcess tool;
    tool.start(buildPath("bin/ztdevice"),
               QStringList{road, "localhost", "--identity", system.certificates() + "/lab", "--ca",
                           system.certificates() + "/ca_for_clients.crt", "ZSsi"} +
                   fields);
    tool.waitForFinished();
    return tool.readAllStandardOutput().toStdString();
}

// Has to be called before a server is started; the tests do so first of all.
void rebuildWithoutPause()
{
    createSettings(QSettings::SystemScope, "zephtor", "ztxserver")
        ->setValue("smartFilterStartInterval", 0);
}

// Without waiting for the server's own checks, which come every five seconds.
bool treeBecomes(AdminServer& admin, ConsoleClient& console, const char* expected)
{
    // Not valid at first, so the console asks for a check at once and then at most every 200 ms.
    // The tree itself is read in every round.
    QElapsedTimer lastCheck;
    (void)waitFor(
        [&] {
            if (!lastCheck.isValid() || lastCheck.hasExpired(200)) {
                EXPECT_EQ(resultOf(console.ask(ZTS_CHECK_FOR_SMART_FILTER_REBUILD)), 0);
                lastCheck.start();
            }
            return admin.system.database.read(kClonesInTree) == expected;
        },
        kPatienceMs);
    return admin.system.database.read(kClonesInTree) == expected;
}

} // namespace

TEST(SmartGroups, DevicesAndTheWebApplicationLearnTheMembers)
{
    if (!inOwnFolders(Network::Own))
        return;
    WholeSystem system;
    addDevice(system);
    system.database.run(desktopClient(102, "Office") + mobileClient(103, 24, "LAB-Pad") +
                        mobileClient(104, 38, "LAB-Droid"));
    // Held by a pointer, because the process is ended and replaced by another one further down.
    auto server = std::make_unique<ServerProcess>("-s");
    ASSERT_TRUE(server->waitForLog("public key for client request/reply stored"));
    ASSERT_TRUE(server->waitForLog(kServing));

    // Group 7 takes the names that begin with LAB: 101, 103 and 104, but not 102, which is
    // "Office". Group 8 stays empty, since no iPad is recorded yet.
    system.database.run(smartGroup(7, kLab) +
                        smartGroup(8, allOf({rule("ios_device_type", "is", "ipad")})));
    updateModel();
    ASSERT_TRUE(becomes(system, kStoredMembers, "7:101,103,104"));
    const auto hasTold = [&](const char* request, const QByteArray& body) {
        const auto isSo = [&](const auto& one) { return one["body"].toString() == body; };
        return waitFor(
            [&] { return std::ranges::any_of(system.companion->requests(request), isSo); },
            kPatienceMs);
    };
    // The bodies must match exactly. The Android service is told of 104 and the other one of m103;
    // the computer 101 is in neither, although it is a member too.
    EXPECT_TRUE(hasTold("POST android/emm/update_smart_groups/*", R"({"104":[7]})"));
    EXPECT_TRUE(hasTold("POST api/mdm_command/smart_groups", "\n\x08\n\x04m103\x10\x07"));

    const std::string wide = askAsDevice(system, "--tls", {"json={\"ucgId\":101}"});
    EXPECT_THAT(wide, HasSubstr("smart group 7, filter 7, since "));
    EXPECT_EQ(askAsDevice(system, "--nats", {"json={\"ucgId\":101}"}), wide);
    // The same client asked for in another form gets a different answer that still names the
    // group.
    const std::string narrow = askAsDevice(system, "--tls", {"ucgId=101"});
    EXPECT_THAT(narrow, HasSubstr("smart group 7, filter 7, since "));
    EXPECT_NE(narrow, wide);
    // The certificate belongs to client 101, so asking for 102 brings nothing.
    EXPECT_EQ(askAsDevice(system, "--tls", {"ucgId=102"}), "") << "another client's";
    {
        const auto connection = system.database.connection();
        ZT::DatabaseTransaction outOfReach("test", connection);
        // LOCK without a mode shuts out readers too, until the transaction ends. An answer that
        // comes now can't have been read from these tables.
        connection->execute("LOCK admin.smart_group_membership, admin.user_identity, admin.user");
        EXPECT_EQ(askAsDevice(system, "--tls", {kAnn}), wide);
    }

    // xmin is the number of the transaction that wrote a row. It changes even when a row is
    // replaced by an equal one, so the comparison shows whether the restart has written anything.
    const QString rows = "SELECT string_agg(xmin || ' ' || m::text, ',' ORDER BY member_ucg_id) "
                         "FROM admin.smart_group_membership m";
    const QString before = system.database.read(rows);
    server->signal(SIGTERM);
    ASSERT_EQ(server->waitForEnd(), 0);
    server = std::make_unique<ServerProcess>("-s");
    ASSERT_TRUE(server->waitForLog(kServing, kPatienceMs));
    EXPECT_EQ(system.database.read(rows), before);
    // The whole answer is compared, including its "since", which therefore has to outlast the
    // restart.
    EXPECT_EQ(askAsDevice(system, "--tls", {"json={\"ucgId\":101}"}), wide);

    // No notice and no model update follows: the server has to see the new device by itself and
    // put 103 into group 8.
    system.database.run("INSERT INTO public.ios_device (udid, device_type) VALUES ('m103', 1)");
    EXPECT_TRUE(becomes(system, kStoredMembers, "7:101,103,104 8:103"));
}

TEST(SmartGroups, WhoIsToldOfANewModelIsToldOfItsGroups)
{
    if (!inOwnFolders(Network::Own))
        return;
    WholeSystem system;
    addDevice(system);
    // Filters have to be published as well as stored if no model update follows before the server
    // starts.
    system.database.run(smartGroup(7, kLab) + kPublishFilters);
    ServerProcess server("-s");
    ASSERT_TRUE(server.waitForLog(kServing));
    // Its groups first, then the model's number.
    const QStringList requests{"json={\"ucgId\":101}", "ZTtk", "user_id=101", "model_version=0"};
    updateModel(); // the first one at all has no members to take over
    const auto isToldOf = [&](int model) {
        // The word boundary keeps model 1 from being found in 10 or 12.
        const QRegularExpression number(QString("last_model_version\\W+%1\\b").arg(model));
        return waitFor(
            [&] {
                return number.match(QString::fromStdString(askAsDevice(system, "--tls", requests)))
                    .hasMatch();
            },
            kPatienceMs);
    };
    ASSERT_TRUE(isToldOf(1));
    EXPECT_THAT(askAsDevice(system, "--tls", requests), HasSubstr("smart group 7"));
    // The client is called LAB-1. The first definition therefore takes it out of group 7 and the
    // second brings it back.
    for (const auto& [name, isMember] : {std::pair("LAB-2", false), {"LAB-1", true}}) {
        system.database.run(smartGroup(7, allOf({rule("client_name", "is", name)})));
        const int model = updateModel();
        ASSERT_TRUE(isToldOf(model));
        // Asked afresh: in the run that first showed the number, the groups had been asked for
        // before it.
        const std::string answer = askAsDevice(system, "--tls", requests);
        EXPECT_EQ(answer.find("smart group 7") != std::string::npos, isMember) << answer;
    }
}

TEST(SmartGroups, ReportsAndIdentitiesMoveAClientInBothServers)
{
    if (!inOwnFolders(Network::Own))
        return;
    rebuildWithoutPause();
    AdminServer admin;
    WholeSystem& system = admin.system;
    addDevice(system);
    system.companion->change(kReports, {{"json", reportAnswer({101})}});
    // Ann is below cn=staff through her parent_id 1, so a client with the user name "ann" belongs
    // to group 8. So far nobody has reported that name, and only group 7 has a member.
    system.database.run(
        "INSERT INTO admin.ldap_extract (id, server_id, parent_id, type, dn, uid_part) "
        "VALUES (1, 1, 0, 1, 'cn=staff', NULL), (2, 1, 1, 2, 'cn=ann', 'ann');" +
        smartGroup(7, allOf({inReport("old")})) +
        smartGroup(8, allOf({rule("ldap_user", "in", "cn=staff")})) + kPublishFilters);
    const auto console = admin.logOn(admin.openSessionWithAllKeys("anna"));
    ServerProcess server("-s");
    ASSERT_TRUE(server.waitForLog(kServing));
    // Read without waiting: the members must be stored by the time the server listens.
    EXPECT_EQ(system.database.read(kStoredMembers), "7:101");
    ASSERT_TRUE(treeBecomes(admin, *console, "7:101"));

    system.companion->change(kReports, {{"json", reportAnswer({})}});
    // A console asks the admin server, but the stored members change too, so the request has to
    // reach the client server.
    EXPECT_EQ(resultOf(console->ask(ZTS_REFRESH_SMART_GROUP, {7})), 0);
    ASSERT_TRUE(becomes(system, kStoredMembers, ""));
    ASSERT_TRUE(treeBecomes(admin, *console, ""));

    // The device reports its user before the refresh, as the refresh is what brings the new name
    // into the groups.
    EXPECT_NE(askAsDevice(system, "--tls", {kAnn}), "");
    EXPECT_EQ(resultOf(console->ask(ZTS_REFRESH_ALL_SMART_GROUPS)), 0);
    EXPECT_TRUE(becomes(system, kStoredMembers, "8:101"));
    EXPECT_TRUE(becomes(system, kClonesInTree, "8:101")); // by the server's own check
}

TEST(SmartGroups, ConsolesAndDevicesAgreeWhileModelsChangeAndReportsAreLate)
{
    if (!inOwnFolders(Network::Own))
        return;
    rebuildWithoutPause();
    AdminServer admin;
    WholeSystem& system = admin.system;
    addDevice(system);
    Reports reports(system.certificates());
    system.companion->change(kReports, Reports::kByName);
    for (const char* report : {"quick", "late", "endless"})
        reports.answer(report, {101});
    system.database.run(smartGroup(6, kLab) + smartGroup(7, allOf({inReport("quick")})) +
                        smartGroup(8, allOf({inReport("late")})) +
                        smartGroup(9, allOf({inReport("endless")})) + kPublishFilters);
    const auto console = admin.logOn(admin.openSessionWithAllKeys("anna"));
    ServerProcess server("-s");
    ASSERT_TRUE(server.waitForLog(kServing));
    // Both places must come to the same members. They are waited for one after the other, each
    // with its own patience.
    const auto bothShow = [&](const char* members) {
        EXPECT_TRUE(becomes(system, kStoredMembers, members));
        EXPECT_TRUE(treeBecomes(admin, *console, members)) << members;
    };
    const auto publish = [&](int group, const QByteArray& definition) {
        system.database.run(smartGroup(group, definition));
        updateModel();
    };
    const QByteArray office = allOf({rule("client_name", "is", "Office")});
    bothShow("6:101 7:101 8:101 9:101");

    // From here on "quick" answers with nobody, while the other two don't answer until they are
    // released.
    reports.answer("quick", {});
    reports.hold("late");
    reports.hold("endless");
    publish(6, office);
    EXPECT_EQ(resultOf(console->ask(ZTS_REFRESH_ALL_SMART_GROUPS)), 0);
    // The client is called LAB-1 and not Office, so group 6 loses it, and group 7 loses it by its
    // report. Groups 8 and 9 keep the members they had, as their reports are still awaited.
    bothShow("8:101 9:101");
    publish(6, kLab); // while both are awaited
    bothShow("6:101 8:101 9:101");
    // Only "late" is let go. Group 8 empties, and group 9 must not be disturbed by that.
    reports.release("late", {});
    bothShow("6:101 9:101");
    // Group 9 now has a rule about the name, so it no longer depends on the report that never
    // comes.
    publish(9, office);
    bothShow("6:101");
}

TEST(SmartGroups, NoticesBringOtherUserNamesPeriodsAndProxies)
{
    if (!inOwnFolders(Network::Own))
        return;
    rebuildWithoutPause();
    AdminServer admin;
    WholeSystem& system = admin.system;
    // At the start m101, which is client 101, has the user ann. The notices below take the name
    // away from it and give it to 102.
    system.companion->change("POST inv/api/v1/auth_usernames",
                             {{"json", QJsonObject{{"m101", "ann"}}}});
    system.database.run(
        desktopClient(101, "LAB-1") + desktopClient(102, "LAB-2") +
        "UPDATE admin.user SET unique_machine_id = 'machine-102' WHERE ucg_id = 102;"
        "INSERT INTO admin.ldap_extract (id, server_id, parent_id, type, dn, uid_part) "
        "VALUES (1, 1, 0, 1, 'cn=staff', NULL), (2, 1, 1, 2, 'cn=ann', 'ann');" +
        smartGroup(8, allOf({rule("ldap_user", "in", "cn=staff")})) + kPublishFilters);
    const auto console = admin.logOn(admin.openSessionWithAllKeys("anna"));
    ServerProcess server("-s");
    ASSERT_TRUE(server.waitForLog(kServing));
    ASSERT_TRUE(becomes(system, kStoredMembers, "8:101"));

    // Said again until it shows: a server may not listen yet, or still be loading all names.
    const auto announceUntil = [](const auto& notices, const auto& shows) {
        QElapsedTimer last;
        return waitFor(
            [&] {
                // At most one round of notices every 300 ms; between them the condition isn't
                // looked at either.
                if (last.isValid() && !last.hasExpired(300))
                    return false;
                last.start();
                notices();
                return bool(shows());
            },
            kPatienceMs);
    };
    const auto usersOf102 = [&] {
        UserStatusDataResponse all;
        EXPECT_TRUE(readProtobufFromByteArray(
            all, console->ask(ZTS_SERVER_GET_ALL_CLIENT_STATS).value().data));
        // The client is found by its machine id. When it isn't listed the result is empty, which
        // simply lets the caller try again.
        for (const UserStatusData& status : all.userstatus()) {
            if (status.uniquemachineid() == "machine-102")
                return status.authusername() + ' ' + status.ldapuser();
        }
        return std::string();
    };
    EXPECT_TRUE(announceUntil(
        [] {
            announce(nats_subjects::kMdmAuthUsernameChanged, R"({"udid":"m101","name":"bob"})");
            announce(nats_subjects::kMdmAuthUsernameChanged,
                     R"({"udid":"machine-102","name":"Ann"})");
            announce(nats_subjects::kMdmLdapUserChanged,
                     R"({"udid":"machine-102","user":"a.smith"})");
            // Comes after the names, so that the groups are worked out with the new ones. "bob"
            // isn't in the directory, so 101 leaves group 8 and 102 joins it as Ann.
            announce(nats_subjects::kServerRefreshAllSmartGroups);
        },
        [&] {
            return usersOf102() == "Ann a.smith" && system.database.read(kStoredMembers) == "8:102";
        }));
    EXPECT_TRUE(treeBecomes(admin, *console, "8:102"));

    // The stored preferences are read first and only two periods changed, so that writing them
    // back keeps the rest.
    Preferences preferences = DB_Preferences::getPreferences(system.database.connection(), true);
    preferences.mutable_mdm()->set_smart_group_inventory_refresh_period(15);
    preferences.mutable_mdm()->set_fast_smart_group_inventory_refresh_period(2);
    DB_Preferences::updateToDB(system.database.connection(), preferences);
    EXPECT_TRUE(announceUntil([] { announce(nats_subjects::kServerMdmConfigChanged); },
                              [&] {
                                  // The line about the proxy must be there more than once, so that
                                  // one from the start alone isn't taken for the effect of the
                                  // notice.
                                  const QByteArray log = server.log();
                                  return log.contains("every 15 minutes, fast ones every 2") &&
                                         log.count("Network proxy will use") > 1;
                              }));
}

TEST(SmartGroups, ConsolesSeeClonesComeAndGoAndConvertGroups)
{
    if (!inOwnFolders(Network::Own))
        return;
    rebuildWithoutPause();
    AdminServer admin;
    TestDatabase& database = admin.system.database;
    const auto console = admin.logOn(admin.openSessionWithAllKeys("anna"));
    ChangeFeed feed(admin);
    // Group 8 gets other flags, group 9 loses its filter, and 555 is listed as enrolled although
    // there is no such item. Only group 7 can have clones.
    database.run(desktopClient(101, "LAB-1") + desktopClient(102, "LAB-2") +
                 smartGroup(7, kLab, true) + smartGroup(8, allOf({})) + smartGroup(9, allOf({})) +
                 "UPDATE admin.user_clone_group SET flags = 3 WHERE id = 8;"
                 "UPDATE admin.user_clone_group SET serial_or_mac = 'C02' WHERE id = 102;"
                 "DELETE FROM admin.smart_filter WHERE id = 9;"
                 "INSERT INTO admin.auto_enrolled_device VALUES (102), (555);"
                 "INSERT INTO admin.admin_ucg_permissions VALUES (5, 7, 2)");
    ASSERT_TRUE(treeBecomes(admin, *console, "7:101,102"));
    auto packets = feed.packets(3);
    ASSERT_EQ(packets.size(), 3u);
    EXPECT_EQ(packets[0].change_type(), ZTS_NEW_AUTOADD_USERS);
    // One entry, for 102: the unknown 555 must not show up in the packet.
    ASSERT_EQ(packets[0].ucg_data_size(), 1);
    EXPECT_EQ(packets[0].ucg_data(0).name(), "LAB-2");
    EXPECT_EQ(packets[0].ucg_data(0).serialormac(), "C02");
    EXPECT_EQ(packets[1].change_type(), ZTS_CLONE_BATCH_CREATE);
    ASSERT_EQ(packets[1].ucg_data_size(), 2);
    const UserClientGroupCloneData clone = packets[1].ucg_data(0);
    EXPECT_THAT(clone.ShortDebugString(), HasSubstr("parent_id: 7 original_id: 101 type: 15"));
    // There was one permission, for group 7. Each of the two clones gets its own, which makes
    // three.
    EXPECT_EQ(database.read("SELECT count(*) FROM admin.admin_ucg_permissions"), "3");
    UserClientGroupCloneDataList tree;
    ASSERT_TRUE(
        readProtobufFromByteArray(tree, console->ask(ZTS_GET_ALL_USERS_AND_GROUPS).value().data));
    EXPECT_THAT(tree.ShortDebugString(), HasSubstr("parent_id: 7 original_id: 102 type: 15"));

    // The clone of 101 gets an association and a status, and the original a status too. Renaming
    // 101 to Office then takes the clone out of the group, and what belonged to the clone has to
    // go with it.
    database.run(
        QString("INSERT INTO admin.fileset (id) VALUES (1);"
                "INSERT INTO admin.fileset_revision (id, fileset_id) VALUES (1, 1);"
                "INSERT INTO admin.association (user_group_id, fileset_or_group_id) "
                "VALUES (%1, 1);"
                "INSERT INTO admin.user_status (user_id, fileset_revision_id, last_status) "
                "VALUES (%1, 1, 14), (101, 1, 14);"
                "UPDATE admin.user_clone_group SET name = 'Office' WHERE id = 101")
            .arg(clone.id()));
    ASSERT_TRUE(treeBecomes(admin, *console, "7:102"));
    packets = feed.packets(2);
    ASSERT_EQ(packets.size(), 2u);
    EXPECT_EQ(packets[1].change_type(), ZTS_UCG_BATCH_DELETE);
    EXPECT_EQ(packets[1].delete_item_response().ShortDebugString(),
              "items { id: " + std::to_string(clone.id()) + " type: 15 }");
    // The status of the original must stay, as only its clone has been deleted.
    EXPECT_EQ(database.read("SELECT string_agg(user_id::text, ',') FROM admin.user_status"), "101");
    EXPECT_EQ(database.read("SELECT count(*) FROM admin.association"), "0")
        << "nobody could find it, and its revision could never be deleted";

    // No group at all, an id that doesn't exist, a client instead of a group, and the group whose
    // filter was deleted. Reading and refreshing must give the same result for each.
    const std::pair<quint64, int> refusals[] = {{0, -105}, {55, -107}, {101, -110}, {9, 108}};
    for (const auto& [group, result] : refusals) {
        EXPECT_EQ(resultOf(console->ask(ZTS_READ_SMART_FILTER, {group})), result);
        EXPECT_EQ(resultOf(console->ask(ZTS_REFRESH_SMART_GROUP, {group})), result);
    }
    const auto definition = console->ask(ZTS_READ_SMART_FILTER, {7});
    ASSERT_EQ(resultOf(definition), 0);
    EXPECT_EQ(definition->data, kLab);
    EXPECT_EQ(definition->frame.datafield1(), 1u);
    EXPECT_EQ(resultOf(console->ask(ZTS_EXECUTE_SMART_FILTER_REBUILD_RESULTS)), 0);
    // Takes the packets that have come so far off the feed, so that they aren't mixed up with
    // those of the conversion.
    feed.packets(9);

    // Returns the error as text, or else the items that were converted. An empty text thus means
    // that the request succeeded and changed nothing.
    const auto convert = [&](const QList<quint64>& groups) -> std::string {
        ConvertSmartGroupToStandardResponse message;
        for (const quint64 group : groups) {
            gpb_server::ObjectKey& key = *message.mutable_items()->add_objectkeys();
            key.set_objectid(group);
            key.set_objecttype(1);
        }
        const auto answer =
            console->ask(ZTS_CONVERT_SG_TO_STANDARD, {}, serializeToByteArray(message));
        if (resultOf(answer) != 0)
            return std::to_string(resultOf(answer));
        EXPECT_TRUE(readProtobufFromByteArray(message, answer->data));
        return message.items().ShortDebugString();
    };
    EXPECT_EQ(convert({}), "-1");
    EXPECT_EQ(convert({8, 9, 55}), "");
    database.run("INSERT INTO admin.admin_ucg_permissions VALUES (1, 9, 2)");
    // One group that may not be converted refuses the whole request. Group 7 must be untouched by
    // it, or the next request couldn't convert it.
    EXPECT_EQ(convert({7, 9}), "-4");
    // Group 8 is passed over without an error, and 7 comes back with the type of a standard group,
    // although 1 was sent as its type.
    EXPECT_EQ(convert({8, 7}), "objectKeys { objectID: 7 objectType: 14 }");
    packets = feed.packets(4);
    ASSERT_EQ(packets.back().ucg_data_size(), 1);
    EXPECT_THAT(packets.back().ucg_data(0).ShortDebugString(),
                HasSubstr("type: 14 flags: 0 name: \"Group 7\""));

    // "Hall" no longer begins with LAB, yet 102 stays in group 7, because that group has no rule
    // any more. The new group 10 takes it in as well.
    database.run("UPDATE admin.user_clone_group SET name = 'Hall' WHERE id = 102;" +
                 smartGroup(10, allOf({rule("client_name", "is", "Hall")})));
    EXPECT_TRUE(treeBecomes(admin, *console, "10:102 7:102"));
}

TEST(SmartGroups, TheClientServerStartsWithoutALateOrRefusedReportButNotWithoutTheInventory)
{
    if (!inOwnFolders(Network::Own))
        return;
    WholeSystem system;
    // The membership is stored beforehand. If it is still there later, it was kept, because the
    // report never confirms it here.
    system.database.run(desktopClient(101, "LAB-1") + smartGroup(7, allOf({inReport("old")})) +
                        kPublishFilters +
                        "INSERT INTO admin.smart_group_membership VALUES (7, 7, 101)");
    // 503 counts as the whole inventory being offline, and the server ends with 10. The 500
    // further down counts against the one report only, and the server starts.
    system.companion->change(kReports, {{"status", 503}});
    {
        ServerProcess server("-s");
        EXPECT_EQ(server.waitForEnd(), 10);
        EXPECT_TRUE(server.log().contains("Inventory server is offline, not starting the server"));
    }
    system.companion->change(kReports, {{"status", 500}}); // of the one report that there is
    {
        ServerProcess server("-s");
        EXPECT_TRUE(server.waitForLog(kServing));
        EXPECT_EQ(system.database.read(kStoredMembers), "7:101");
    }
    system.companion->change(kReports, {{"delay", 300}});
    system.database.run(smartGroup(8, kLab) + kPublishFilters);
    ServerProcess server("-s");
    ASSERT_TRUE(server.waitForLog(kServing));
    // Group 8 is worked out by name and stored, although the report of group 7 is still awaited.
    EXPECT_EQ(system.database.read(kStoredMembers), "7:101 8:101");
    // A group without rules has no members, rather than all clients.
    system.database.run(smartGroup(8, allOf({})));
    updateModel();
    EXPECT_TRUE(becomes(system, kStoredMembers, "7:101"));
}

namespace {

// Both servers are brought to wait for a report that doesn't come, and then get the signal. They
// have to end within 15 seconds, without taking the missing answer for an empty one.
void endDuringAHangingReport(int signal, int exitCodeOfClientServer)
{
    rebuildWithoutPause();
    AdminServer admin;
    WholeSystem& system = admin.system;
    system.companion->change(kReports, {{"json", reportAnswer({101})}});
    system.database.run(desktopClient(101, "LAB-1") + smartGroup(7, allOf({inReport("old")})) +
                        kPublishFilters);
    ServerProcess server("-s");
    ASSERT_TRUE(treeBecomes(admin, *admin.logOn(admin.openSessionWithAllKeys("anna")), "7:101"));
    // Both servers must have finished their first pass, so that the waiting seen below belongs to
    // the next one.
    ASSERT_TRUE(server.waitForLog("fast filter evaluation thread completed"));
    ASSERT_TRUE(admin.process.waitForLog("done merging changes"));

    // Whichever report a pass asks for now, it gets no answer.
    const auto waits = [](const ServerProcess& process) {
        const QByteArray log = process.log();
        return log.lastIndexOf("Smart Filter: waiting for results") >
               log.lastIndexOf("Smart Filter: finished waiting");
    };
    system.companion->change(kReports, {{"json", reportAnswer({})}, {"delay", 300}});
    // Another report name, so that the answer already given for "old" is of no use and a new
    // request has to be made.
    system.database.run(smartGroup(7, allOf({inReport("new")})) + kPublishFilters);
    announce(nats_subjects::kServerUpdateModelFinished);
    ASSERT_TRUE(waitFor([&] { return waits(server) && waits(admin.process); }, kPatienceMs));

    server.signal(signal);
    admin.process.signal(signal);
    EXPECT_EQ(server.waitForEnd(15'000), exitCodeOfClientServer);
    EXPECT_EQ(admin.process.waitForEnd(15'000), 0);
    // The answer held back would have emptied the group. The old member in both places shows that
    // nothing was written on the way out.
    EXPECT_EQ(system.database.read(kStoredMembers), "7:101");
    EXPECT_EQ(system.database.read(kClonesInTree), "7:101");
}

} // namespace

TEST(SmartGroups, SigtermEndsBothServersDuringAHangingReport)
{
    if (inOwnFolders(Network::Own))
        endDuringAHangingReport(SIGTERM, 0);
}

// With SIGQUIT the client server ends with 100 instead of 0, while the admin server ends with 0 as
// it does for SIGTERM.
TEST(SmartGroups, SigquitEndsBothServersDuringAHangingReport)
{
    if (inOwnFolders(Network::Own))
        endDuringAHangingReport(SIGQUIT, 100);
}
