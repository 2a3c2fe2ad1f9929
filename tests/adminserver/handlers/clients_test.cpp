// An administrator and the fleet, on a running admin server.
#include "admindb/locks.h"
#include "filesets/store/fileset_paths.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "runtime/names/nats_subjects.h"
#include "support/admin_requests.h"
#include "support/administrator.h"
#include "support/message_text.h"

#include <QJsonArray>
#include <QJsonDocument>

#include <gmock/gmock.h>

#include <future>

using namespace admin_result;
using namespace gpb_server;
using testing::HasSubstr;
using Items = UserClientGroupCloneDataList;

namespace {

const char* const kInventory = "POST inv/api/v1/client/update_or_create/*";
const char* const kDevicesAdded = "POST ztone/api/v1/devices/internal/devices/added";
const char* const kRevert = "GET schema/api/v1/revert_schema*";

QByteArray items(const QStringList& entries)
{
    return bytesOf<Items>("userData { id: " + entries.join(" } userData { id: ") + " }");
}

// With a group "Lab" (10).
struct Fleet : Administrator {
    Fleet() { run("INSERT INTO admin.user_clone_group (id, type, name) VALUES (10, 14, 'Lab')"); }
};

} // namespace

TEST(Clients, AreAddedOnlyWhenTheListIsSoundAndReportedOnceCommitted)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    fleet.run("INSERT INTO admin.user_clone_group (id, type, name, serial_or_mac) "
              "VALUES (11, 13, 'old', 'TAKEN');"
              "INSERT INTO admin.user (name, unique_machine_id, platform) "
              "VALUES ('pc-1', 'machine-1', 'L')");
    const std::pair<const char*, int> refusals[] = {
        {"type: 14 name: 'group'", kWrongParameter},
        {"type: 13 name: 'a' parent_id: 11", kItemNotFound},
        {"type: 13 name: 'OLD'", kItemExists},
        {"type: 13 name: 'a' SerialOrMAC: 'taken'", kSerialExists},
        {"type: 13 name: 'pc-1' platform: 87", kNameOfNewClient}};
    for (const auto& [entry, result] : refusals) {
        EXPECT_EQ(fleet.change(ZTS_NEW_USERS, {},
                               items({"1 type: 13 name: 'fine'", QString("2 ") + entry})),
                  result);
        EXPECT_EQ(messageIn<Items>(fleet.answer.data).userdata().at(0).id(), 2u);
        EXPECT_EQ(fleet.packet.ucg_data_size(), 0);
    }
    EXPECT_EQ(fleet.read("SELECT count(*) FROM admin.user_clone_group"), "2");
    EXPECT_EQ(fleet.sent(kInventory).size() + fleet.sent(kDevicesAdded).size(), 0);

    // A commit that fails tells nobody.
    const QByteArray list =
        items({"0 type: 13 name: 'PC-1' parent_id: 10 platform: 76",
               "0 type: 13 name: 'pc-2' comment: 'by the door' SerialOrMAC: 'C02X'",
               "0 type: 24 name: 'old' SerialOrMAC: 'DMP1' "
               "mobile_info { platform: 'IOS' device_id: 'DMP1' }"});
    fleet.run("ALTER TABLE admin.user_clone_group ADD CONSTRAINT late UNIQUE (name) "
              "DEFERRABLE INITIALLY DEFERRED");
    EXPECT_EQ(fleet.change(ZTS_NEW_USERS, {}, list), kDatabaseError);
    EXPECT_EQ(fleet.sent(kInventory).size() + fleet.sent(kDevicesAdded).size(), 0);
    fleet.run("ALTER TABLE admin.user_clone_group DROP CONSTRAINT late");

    ASSERT_EQ(fleet.change(ZTS_NEW_USERS, {}, list), kDone);
    EXPECT_EQ(fleet.rows("id, type, name, state", "admin.user_clone_group WHERE id > 11"),
              "1003 13 PC-1 3;1004 13 pc-2 3;1005 24 old 3");
    const Items added = messageIn<Items>(fleet.answer.data);
    ASSERT_EQ(added.userdata_size(), 3);
    EXPECT_EQ(added.userdata(0).mobile_info().device_id(), "machine-1");
    EXPECT_EQ(fleet.packet.ucg_data().at(2).DebugString(), added.userdata(2).DebugString());
    EXPECT_THAT(fleet.record, HasSubstr("id: '1004, name: 'pc-2'"));

    const QList<QJsonObject> inventory = fleet.sent(kInventory);
    ASSERT_EQ(inventory.size(), 2);
    EXPECT_TRUE(inventory[0]["path"].toString().endsWith(
        "?model_name=DesktopClient&ios_type=&already_locked=1"));
    EXPECT_EQ(QJsonDocument::fromJson(inventory[0]["body"].toString().toUtf8())[1]["zephtor_id"],
              1004);
    EXPECT_TRUE(inventory[1]["path"].toString().contains("IOSClient&ios_type=IOS"));
    EXPECT_THAT(inventory[1]["body"].toString().toStdString(), HasSubstr("\"enrollment_state\":0"))
        << "not enrolled yet";
    // The first logon tells which machine the second one is.
    EXPECT_EQ(fleet.rows("name, needs_inventory_client", "admin.user WHERE ucg_id IN (1003, 1004)"),
              "pc-1 0;pc-2 1");
    EXPECT_TRUE(fleet.sent("POST *accept_certificate_signing_request*")
                    .value(0)["body"]
                    .toString()
                    .contains("machine-1"));
    EXPECT_EQ(fleet.sent(kDevicesAdded).size(), 1);

    // What shows only while adding ends the list there.
    EXPECT_EQ(fleet.change(ZTS_NEW_USERS, {},
                           items({"0 type: 13 name: 'twin'", "0 type: 13 name: 'Twin'"})),
              kItemExists);
    ASSERT_EQ(fleet.packet.ucg_data_size(), 1);
    EXPECT_EQ(fleet.packet.ucg_data(0).id(), 1006u);
    EXPECT_EQ(fleet.sent(kInventory).size(), 3);

    // And as somebody would do it by hand.
    const QString certificates = fleet.server.system.certificates();
    const auto ztconsole = [&](const QStringList& arguments) {
        QProcess tool;
        tool.start(
            buildPath("bin/ztconsole"),
            QStringList{"--ca", certificates + "/ca_for_clients.crt", certificates + "/anna"} +
                arguments);
        EXPECT_TRUE(tool.waitForFinished(60000) && tool.exitCode() == 0)
            << tool.readAllStandardError().toStdString();
        return tool.readAllStandardOutput().toStdString();
    };
    ztconsole({"23", "--json", R"({"userData": [{"id": 0, "type": 38, "name": "phone"}]})"});
    const std::string tree = ztconsole({"53"});
    EXPECT_THAT(tree, HasSubstr("\"datafield1\": 7"));
    for (const char* text : {"\"PC-1\"", "by the door", "DMP1", "\"OSX\"", "\"phone\""})
        EXPECT_THAT(tree, HasSubstr(text));
}

TEST(Clients, AreClonedAndDuplicatedWithTheirAssociations)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    fleet.run("INSERT INTO admin.user_clone_group (id, type, name, flags) VALUES "
              "(11, 13, 'lab (', 41), (12, 13, 'LAB (.1', 0), "
              "(13, 13, 'lab (.99999999999999999999', 0), (14, 14, 'Closed', 0), "
              "(15, 13, 'broken', 0);"
              "INSERT INTO admin.user (name, unique_machine_id, ucg_id, platform) VALUES "
              "('lab (', 'm', 11, 'L'), ('lab (.2', 'waiting', NULL, 'L');"
              "INSERT INTO admin.fileset (id, partial_flag) VALUES (300, 0), (301, 0), (302, 1)");
    ASSERT_EQ(fleet.change(ZTS_CLONE_BATCH_CREATE, {},
                           bytesOf<CloneItemResponse>("items { original_id: 11 parent_id: 10 }"
                                                      "items { original_id: 11 parent_id: 12 }"
                                                      "items { original_id: 11 parent_id: 14 }")),
              kDone);
    EXPECT_TRUE(fleet.answer.data.isEmpty());
    ASSERT_EQ(fleet.packet.ucg_data_size(), 2);
    EXPECT_EQ(fleet.packet.ucg_data(1).ShortDebugString(),
              "id: 1001 parent_id: 14 original_id: 11 permissions: 0");

    ASSERT_EQ(fleet.change(
                  ZTS_ASSOCIATION_BATCH_CREATE, {},
                  bytesOf<Associations>("associations { user_id: 11 fileset_or_group_id: 300 }"
                                        "associations { user_id: 1000 fileset_or_group_id: 301 }")),
              kDone);
    EXPECT_THAT(fleet.record, HasSubstr("client id: '11, name: 'lab (', fileset group id: 300"));
    fleet.run("INSERT INTO admin.association (user_group_id, fileset_or_group_id, is_imaging, "
              "deployment_id) VALUES (11, 199, 1, NULL), (11, 301, 0, 5), (15, 302, 0, NULL), "
              "(11, 300, 0, NULL);" // like another one, as an edit can make it
              "INSERT INTO admin.admin_ucg_permissions VALUES (2, 14, 2), (2, 12, 3), (7, 11, 2)");

    // The hidden one is passed over; the one with an incomplete fileset ends the request.
    EXPECT_EQ(fleet.change(ZTS_DUPLICATE_USER, {1}, items({"12", "11", "15", "13"})),
              kFilesetIncomplete);
    const AdminAnswer& counts = fleet.answer.frame;
    EXPECT_EQ(std::tuple(counts.datafield1(), counts.datafield2(), counts.datafield3()),
              std::tuple(1u, 1u, 2u));
    EXPECT_EQ(fleet.rows("id, name, flags, original_id", "admin.user_clone_group WHERE id > 1001"),
              "1002 lab (.3 1;1003 0 1002");
    EXPECT_EQ(fleet.read("SELECT platform FROM admin.user WHERE ucg_id = 1002"), "L");
    EXPECT_EQ(
        fleet.rows("admin_id, permissions", "admin.admin_ucg_permissions WHERE ucg_id = 1002"),
        "7 2");
    EXPECT_EQ(fleet.rows("user_group_id, fileset_or_group_id",
                         "admin.association WHERE user_group_id > 1001"),
              "1002 300;1003 301");
    EXPECT_EQ(fleet.packet.associations().associations_size(), 2);
    EXPECT_THAT(fleet.record, HasSubstr("lab (.3"));
    ASSERT_EQ(fleet.sent(kInventory).size(), 1);
    EXPECT_FALSE(fleet.sent(kInventory)[0]["body"].toString().contains("broken"));

    EXPECT_EQ(fleet.change(ZTS_DUPLICATE_USER, {0}, items({"11", "11", "10"})), kNotApplicable);
    ASSERT_EQ(fleet.packet.ucg_data_size(), 2) << "no clones this time";
    EXPECT_EQ(fleet.packet.ucg_data(0).name(), "lab (.4");
    EXPECT_EQ(fleet.packet.ucg_data(1).name(), "lab (.5");
}

TEST(Clients, AreArchivedLockedAndWipedAsFarAsTheLevelAllows)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    fleet.run(
        "INSERT INTO admin.user_clone_group (id, type, name, flags, parent_id) VALUES "
        "(11, 13, 'a', 1, 10), (12, 13, 'b', 0, 10), (13, 13, 'c', 0, 10);"
        "INSERT INTO admin.user (name, ucg_id) VALUES ('a', 11), ('b', 12), ('c', 13);"
        "INSERT INTO admin.user_status (user_id, fileset_revision_id) VALUES (11, 1), (13, 1)");
    const auto stored = [&] {
        return fleet.rows("i.flags, i.state, i.management_mode, u.status",
                          "admin.user_clone_group i JOIN admin.user u ON u.ucg_id = i.id "
                          "WHERE i.id = 11");
    };
    const auto lock = [](int id, int locked) {
        return bytesOf<UserStatusDataResponse>(
            fillText("userStatus { ucgid: %1 locked: %2 }", id, locked));
    };
    const QByteArray client = items({"11 flags: 4"});

    EXPECT_EQ(fleet.change(ZTS_UCG_BATCH_CHANGE_STATE, {1}, client), kDone);
    EXPECT_EQ(stored(), "33 1 0 1");
    EXPECT_EQ(fleet.packet.ucg_data().at(0).ShortDebugString(), "id: 11 flags: 33 state: 1");
    EXPECT_THAT(fleet.record, HasSubstr("name: 'a', state: Archived"));
    EXPECT_EQ(fleet.change(ZTS_UCG_BATCH_CHANGE_STATE, {3}, client), kDone);
    EXPECT_EQ(stored(), "1 3 0 0") << "restored";
    EXPECT_EQ(fleet.packet.ucg_status_data().at(0).ShortDebugString(), "ucgid: 11 locked: 0");
    EXPECT_EQ(fleet.change(ZTS_SERVER_LOCK_UNLOCK_CLIENT, {}, lock(11, 1)), kDone);
    EXPECT_EQ(fleet.change(ZTS_UCG_BATCH_CHANGE_STATE, {3}, client), kDone);
    EXPECT_EQ(stored(), "1 3 0 1") << "was locked without being archived";
    EXPECT_EQ(fleet.change(ZTS_SERVER_LOCK_UNLOCK_CLIENT, {}, lock(11, 0)), kDone);
    EXPECT_THAT(fleet.record, HasSubstr("name: 'a', locked: 0"));
    EXPECT_EQ(fleet.change(ZTS_UCG_BATCH_CHANGE_MANAGEMENT_MODE, {1}, client), kDone);
    EXPECT_THAT(fleet.record, HasSubstr("Inventory only"));
    EXPECT_EQ(fleet.change(ZTS_ADMIN_REMOTE_WIPE, {11, 1}), kDone);
    EXPECT_EQ(fleet.packet.user_data(), 1u);
    EXPECT_EQ(stored(), "9 3 1 0");

    const QByteArray garbage = "\xff\xff\xff";
    const struct {
        AdminRequestType code;
        QList<quint64> fields;
        QByteArray data;
        int result;
    } refusals[] = {
        {ZTS_ADMIN_REMOTE_WIPE, {11, 1}, {}, kInvalidParameter},
        {ZTS_ADMIN_REMOTE_WIPE, {12, 1}, {}, kNotApplicable},
        {ZTS_ADMIN_REMOTE_WIPE, {~0ull, 0}, {}, kIllegalRequest},
        {ZTS_ADMIN_REMOTE_WIPE, {10, 1}, {}, kNotApplicable}, // a group
        {ZTS_UCG_BATCH_CHANGE_STATE, {5}, client, kWrongParameter},
        {ZTS_UCG_BATCH_CHANGE_STATE, {(1ull << 32) + 1}, client, kWrongParameter},
        {ZTS_UCG_BATCH_CHANGE_MANAGEMENT_MODE, {3}, client, kWrongParameter},
        {ZTS_NEW_USERS, {}, garbage, kIllegalRequest},
        {ZTS_SERVER_LOCK_UNLOCK_CLIENT, {}, garbage, kIllegalRequest},
    };
    for (const auto& c : refusals)
        EXPECT_EQ(fleet.change(c.code, c.fields, c.data), c.result) << c.code;
    for (const int code : {25, 26, 27, 30, 31, 32, 33, 34, 36, 37})
        EXPECT_EQ(fleet.change(AdminRequestType(code), {1}, garbage), kInvalidParameter) << code;
    EXPECT_EQ(stored(), "9 3 1 0");

    fleet.run("INSERT INTO admin.user_clone_group (id, type, name, serial_or_mac) "
              "VALUES (14, 24, 'pad', 'DMP1');"
              "INSERT INTO public.generic_genericclient (id, zephtor_id, serial_number) "
              "VALUES (1, 14, 'DMP1');"
              "INSERT INTO admin.admin_ucg_permissions "
              "VALUES (2, 11, 2), (2, 10, 3), (2, 12, 3), (2, 13, 0), (2, 14, 3)");
    const auto denied = [&](int code, const QList<quint64>& fields, const QByteArray& data = {}) {
        EXPECT_EQ(fleet.change(AdminRequestType(code), fields, data), kPermissionDenied) << code;
    };
    denied(7, {11, 0});
    denied(23, {}, items({"0 type: 13 name: 'd' parent_id: 10"}));
    denied(23, {}, items({"0 type: 24 name: 'new' SerialOrMAC: 'DMP1'"}));
    denied(26, {1}, items({"13", "11"}));
    denied(27, {0}, client);
    denied(30, {}, bytesOf<CloneItemResponse>("items { original_id: 13 parent_id: 10 }"));
    denied(30, {}, bytesOf<CloneItemResponse>("items { original_id: 12 parent_id: 0 }"));
    denied(112, {}, lock(11, 1));
    EXPECT_EQ(stored(), "9 3 1 0");
    QStringList levels;
    const auto tree = messageIn<Items>(fleet.console->ask(ZTS_GET_ALL_USERS_AND_GROUPS)->data);
    for (const auto& item : tree.userdata())
        levels += fillText("%1:%2", item.name(), item.permissions());
    EXPECT_THAT(levels, testing::UnorderedElementsAre("a:2", "c:0"));

    const auto clear = ZTS_CLEAR_FILESET_STATUS_FOR_CLIENT_ID;
    const auto other =
        fleet.server.logOn(fleet.server.openSession("bert", "ztauth.clients.modify"));
    EXPECT_EQ(resultOf(other->ask(clear, {11})), kPermissionDenied);
    EXPECT_EQ(resultOf(fleet.console->ask(clear, {11})), kPermissionDenied);
    EXPECT_EQ(resultOf(fleet.console->ask(clear, {13})), kDone);
    EXPECT_EQ(fleet.rows("user_id", "admin.user_status"), "11");

    // Nobody waits for the client server's cycle. Two wipes that wait side by side:
    fleet.run(
        "DELETE FROM admin.admin_ucg_permissions; UPDATE admin.user_clone_group SET flags = 0");
    const ZT::DatabaseConnectionPtr connection = fleet.server.system.database.connection();
    std::vector<std::future<int>> wipes;
    ZT::DatabaseTransaction cycle({}, connection);
    connection->advisoryTransactionLock(kCycleLock);
    ZT::DatabaseTransaction holder({}, connection);
    connection->advisoryTransactionLock(kWipeLock);
    for (const quint64 id : {11, 12})
        wipes.push_back(std::async(std::launch::async, [&fleet, id] {
            return resultOf(fleet.server.connect(fleet.key)->ask(ZTS_ADMIN_REMOTE_WIPE, {id, 1}));
        }));
    EXPECT_TRUE(waitFor([&] {
        return fleet.read("SELECT count(*) >= 2 FROM pg_stat_activity WHERE wait_event = 'advisory'"
                          " AND datname = current_database()") == "t";
    }));
    holder.rollback();
    EXPECT_EQ(wipes[0].get() + wipes[1].get(), kDone + kNotApplicable);
    const QByteArray another = items({"0 type: 13 name: 'meanwhile'"});
    EXPECT_EQ(resultOf(fleet.console->ask(ZTS_NEW_USERS, {}, another)), kDone);
    EXPECT_EQ(resultOf(fleet.console->ask(ZTS_DUPLICATE_USER, {0}, items({"13"}))), kDone);
}

TEST(Clients, OnlyComputersAreLocked)
{
    TestDatabase database;
    AdminRequests admin;
    database.run("INSERT INTO admin.user_clone_group (id, type, name) VALUES "
                 "(11, 13, 'pc'), (12, 24, 'iPad'), (13, 38, 'phone');"
                 "INSERT INTO admin.user (name, ucg_id) VALUES ('pc', 11)");
    const auto lock = [&](const char* clients) {
        const Handled done =
            admin.ask(ZTS_SERVER_LOCK_UNLOCK_CLIENT, {}, bytesOf<UserStatusDataResponse>(clients));
        QStringList told;
        for (const auto& status : done.packets.at(0).ucg_status_data())
            told += QString::number(status.ucgid());
        return fillText("%1: %2", done.result, told.join(' ')).toStdString();
    };
    EXPECT_EQ(lock("userStatus { ucgid: 12 locked: 1 } userStatus { ucgid: 11 locked: 1 }"),
              "0: 11");
    EXPECT_EQ(database.read("SELECT status FROM admin.user"), "1");
    EXPECT_EQ(lock("userStatus { ucgid: 12 locked: 1 } userStatus { ucgid: 13 locked: 1 }"),
              "-1001: ");
    EXPECT_EQ(lock(""), "0: ");
}

TEST(Clients, AreAnnouncedOnceHoweverOftenAListNamesThem)
{
    TestDatabase database;
    AdminRequests admin;
    database.run("INSERT INTO admin.user_clone_group (id, type, name) VALUES (11, 13, 'pc');"
                 "INSERT INTO admin.user (name, ucg_id) VALUES ('pc', 11)");
    const QByteArray list = items({"11", "12", "11 name: 'pc'", "10"}); // the others don't exist
    for (const auto code : {ZTS_UCG_BATCH_CHANGE_STATE, ZTS_UCG_BATCH_CHANGE_MANAGEMENT_MODE}) {
        const Handled done = admin.ask(code, {1}, list);
        EXPECT_EQ(done.result, kDone);
        ASSERT_EQ(done.packets.at(0).ucg_data_size(), 1) << code;
        EXPECT_EQ(done.packets[0].ucg_data(0).name(), "pc") << "the last counts";
    }
    const Handled unlocked =
        admin.ask(ZTS_SERVER_LOCK_UNLOCK_CLIENT, {},
                  bytesOf<UserStatusDataResponse>(
                      "userStatus { ucgid: 11 locked: 1 } userStatus { ucgid: 11 locked: 0 }"));
    EXPECT_EQ(unlocked.packets.at(0).ucg_status_data_size(), 1);
    EXPECT_EQ(database.read("SELECT status FROM admin.user"), "0");
}

TEST(Clients, APhoneIsAddedOnce)
{
    TestDatabase database;
    AdminRequests admin;
    database.run("INSERT INTO admin.user_clone_group (id, type, name, serial_or_mac) VALUES "
                 "(10, 14, 'Lab', NULL), (11, 38, 'Kim', 'K1')");
    // One that was reset keeps its item, with its name and place.
    Handled done = admin.ask(ZTS_NEW_USERS, {},
                             items({"0 type: 38 name: 'new' SerialOrMAC: 'k1' parent_id: 10 "
                                    "mobile_info { device_id: 'a1' }"}));
    ASSERT_EQ(done.result, kDone);
    const UserClientGroupCloneData added = done.message<Items>().userdata(0);
    EXPECT_EQ(std::tuple(added.id(), added.name(), added.parent_id()), std::tuple(11, "Kim", 0));

    // Two of a list aren't the same one.
    done = admin.ask(ZTS_NEW_USERS, {},
                     items({"1 type: 38 name: 'a' SerialOrMAC: 'S1'",
                            "2 type: 38 name: 'b' SerialOrMAC: 's1'"}));
    EXPECT_EQ(done.result, kSerialExists);
    EXPECT_EQ(done.message<Items>().userdata(0).id(), 2u);
    EXPECT_EQ(database.read("SELECT string_agg(name, ' ' ORDER BY id) "
                            "FROM admin.user_clone_group"),
              "Lab Kim");
}

TEST(Clients, TheSerialOfAnAppleDeviceIsNoIdOfItsEnrolment)
{
    TestDatabase database;
    AdminRequests admin;
    database.run("INSERT INTO public.generic_genericclient (serial_number, device_id) VALUES "
                 "('DMP1', 'udid-1'), ('DMP2', 'DMP2')");
    const auto entry = [](const QString& serial) {
        return fillText("0 type: 24 name: 'iPad' SerialOrMAC: '%1' mobile_info { device_id: '%1' }",
                        serial);
    };
    ASSERT_EQ(
        admin.ask(ZTS_NEW_USERS, {}, items({entry("DMP1"), entry("DMP2"), entry("DMP3")})).result,
        kDone);
    EXPECT_EQ(database.read("SELECT string_agg(concat_ws('=', serial_or_mac, udid), ' ' "
                            "ORDER BY id) FROM admin.user_clone_group "
                            "JOIN admin.mobile_client_info ON ucg_id = id"),
              "DMP1=udid-1 DMP2= DMP3=");
}

TEST(Clients, EnrolledAppleDevicesJoinTheirGroupEachByItself)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    fleet.run(
        "INSERT INTO admin.preferences (id) VALUES (1) ON CONFLICT DO NOTHING;"
        "INSERT INTO public.ios_device (udid, device_name, client_name, serial_number) VALUES "
        "('u1', 'iPad', NULL, 'S1'), ('bad', 'iPad', NULL, 'S2'), ('u3', 'x', 'iPad', 'S3'), "
        "('nameless', NULL, NULL, 'S4');"
        "ALTER TABLE admin.mobile_user ADD CHECK (unique_machine_id <> 'bad')");
    const auto addDevices = [&] {
        EXPECT_EQ(resultOf(fleet.console->ask(ZTS_ADD_AUTO_ENROLL_EVAL_SMART_GROUPS)), kDone);
        return fleet.rows("i.name, i.parent_id, m.udid, u.type",
                          "admin.user_clone_group i LEFT JOIN admin.mobile_client_info m "
                          "ON m.ucg_id = i.id LEFT JOIN admin.mobile_user u ON u.ucg_id = i.id "
                          "WHERE i.type = 24");
    };
    EXPECT_EQ(addDevices(), "") << "no group is named";

    fleet.run("INSERT INTO public.ios_preferences "
              "VALUES ('committed_auto_add_new_mobile_clients', '10')");
    EXPECT_EQ(addDevices(), "iPad 10 u1 24;iPad 10 u3 24");
    const ChangePacket packet = fleet.feed.packets(1).at(0);
    EXPECT_EQ(packet.change_type(), ZTS_NEW_AUTOADD_USERS);
    EXPECT_FALSE(packet.has_change_owner_session_key_hash());
    EXPECT_EQ(packet.parentid().objectid(), 10u);
    EXPECT_EQ(packet.ucg_data_size(), 2);
    EXPECT_EQ(addDevices(), "iPad 10 u1 24;iPad 10 u3 24");
    ASSERT_EQ(fleet.sent(kInventory).size(), 1);
    EXPECT_FALSE(fleet.sent(kInventory)[0]["body"].toString().contains("S2"));
}

TEST(Model, IsRevertedByTheWebApplicationWhileNoTransactionIsOpen)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    Companion& companion = *fleet.server.system.companion;
    const QString workFile = adminWorkPath(defaultServerBasePath() + "/Data Folder", 1234, 'D');
    QDir().mkpath(QFileInfo(workFile).path());
    ASSERT_TRUE(QFile(workFile).open(QIODevice::WriteOnly));
    fleet.run("INSERT INTO admin.file (id, parent_id, name) VALUES (1234, 99, 'new')");
    const auto revert = [&] {
        return resultOf(fleet.server.connect(fleet.key)->ask(ZTS_ADMIN_REVERT_MODEL, {1}));
    };
    for (const auto& [status, result] : {std::pair(409, kRevertRunning), {500, kDatabaseError}}) {
        companion.change(kRevert, {{"status", status}});
        EXPECT_EQ(revert(), result);
        EXPECT_EQ(int(fleet.feed.packets(2).at(1).request_result()), result);
        EXPECT_TRUE(QFile::exists(workFile));
    }

    natsSubscription* subscription = nullptr;
    natsConnection_SubscribeSync(&subscription, fleet.feed.bus(),
                                 nats_subjects::kServerRevertModel);
    const NatsHandle<natsSubscription, natsSubscription_Destroy> reverts(subscription);
    ASSERT_EQ(natsConnection_Flush(fleet.feed.bus()), NATS_OK);
    fleet.run("DELETE FROM admin.file"); // as the web application will have done
    companion.change(kRevert, {{"delay", 3}});
    auto result = std::async(std::launch::async, revert);
    ASSERT_TRUE(waitFor([&] { return fleet.sent(kRevert).size() == 3; }));
    EXPECT_FALSE(fleet.server.system.database.connection()->isAdvisoryLockHeld(kModelLock));
    EXPECT_EQ(result.get(), kDone);
    EXPECT_TRUE(fleet.sent(kRevert).last()["path"].toString().endsWith("force=1"));
    EXPECT_EQ(fleet.feed.packets(2).at(0).change_type(), ZTS_ADMIN_REVERT_MODEL_STARTED);
    EXPECT_FALSE(QFile::exists(workFile));
    natsMsg* notice = nullptr;
    EXPECT_EQ(natsSubscription_NextMsg(&notice, subscription, 30000), NATS_OK);
    natsMsg_Destroy(notice);

    companion.change(kRevert, {});
    ASSERT_TRUE(QFile(workFile).open(QIODevice::WriteOnly));
    EXPECT_EQ(QProcess::execute(buildPath("bin/ztxserver"), {"-restore", "5"}), 0);
    EXPECT_TRUE(waitFor([&] { return !QFile::exists(workFile); })) << "reverted by another process";

    companion.change(kRevert, {{"status", 409}});
    const QJsonObject owner{{"session_key_hash", "of somebody else"}, {"user_id", 7}};
    companion.change(
        "GET restrictions/operations/user_operations/",
        {{"json", QJsonArray{QJsonObject{{"resource", "fileset:4"}, {"owner", owner}}}}});
    natsConnection_PublishString(fleet.feed.bus(), nats_subjects::kRestrictionsOperationStarted,
                                 "{}");
    EXPECT_TRUE(waitFor([&] { return revert() == kLockFailed; }));
}

TEST(Model, IsSearchedForTextsThatMeanNothingToTheDatabase)
{
    TestDatabase database;
    AdminRequests admin;
    database.run(
        "INSERT INTO admin.fileset (id) VALUES (300);"
        "INSERT INTO admin.fileset_revision (id, fileset_id) VALUES (300, 300), (301, 300);"
        "INSERT INTO admin.folder (id, parent_id, name, comment) "
        "VALUES (500, 99, 'Notes', '50%');"
        "INSERT INTO admin.file (id, parent_id, fileset_revision_id, name, comment) VALUES "
        "(601, 500, 300, 'notes 50%', 'notes'), (602, 500, 300, '500 o''s\\', NULL), "
        "(603, 500, 301, 'notes', 'notes'), (604, 500, 300, 'more notes', NULL)");
    const struct {
        const char* text;
        quint64 places;
        const char* found;
    } cases[] = {{"NOTES", 2, "8:601 8:604 9:500 "},
                 {"notes", 6, "8:601 9:500 "},
                 {"50%", 2, "8:601 "},
                 {"50%", 4, "9:500 "},
                 {"o's\\", 2, "8:602 "},
                 {"n_tes 5", 2, "8:601 "},
                 {"02", 8, "8:602 "},
                 {"' OR ''='", 2, ""}};
    for (const auto& c : cases) {
        NameComment text;
        text.set_name(c.text);
        const auto list =
            admin.ask(ZTS_ADMIN_TEXT_SEARCH, {7, 300, c.places}, text).message<ObjectKeyList>();
        QString found;
        for (const auto& key : list.objectkeys())
            found += fillText("%1:%2 ", key.objecttype(), key.objectid());
        EXPECT_EQ(found.toStdString(), c.found) << c.text;
    }
    EXPECT_EQ(admin.ask(ZTS_ADMIN_TEXT_SEARCH, {8, 300, 2}).result, kIllegalRequest);
    EXPECT_EQ(admin.ask(ZTS_ADMIN_TEXT_SEARCH, {7, 300, 2}, "\xff").result, kIllegalRequest);
}
