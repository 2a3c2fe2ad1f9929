/*
 * Checks how clients come to have an item: added by hand, enrolled from what machines reported,
 * taken over from device records, or cloned. ClientContext does the work on the fixture's
 * connection and collects the clients to be announced, which a test fetches with takePending().
 * Machines that nobody has added yet first get a row in admin.user through writeNewcomers(), and a
 * later createClient() or enrolComputers() links that row with an item. The last tests cover the
 * tables for mobile devices and the platform guessed from a serial.
 */
#include "admindb/clients/new_clients.h"

#include "admindb/clients/client_lookups.h"
#include "admindb/clients/client_rows.h"
#include "admindb/clients/console_items.h"
#include "admindb/clients/items.h"
#include "admindb/clients/mobile_devices.h"
#include "admindb/clients/newcomer_rows.h"
#include "admindb/result_codes.h"
#include "proto/messages.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "runtime/text.h"
#include "support/database.h"

#include "zephtor/zt_gpb/ZTDjangoRestMessages.pb.h"

#include <gtest/gtest.h>

using namespace admin_result;
using Enrollment = ZTIClient::EnrollmentState;

namespace {

class NewClients : public testing::Test {
protected:
    NewClients()
    {
        // Group 10 has the one permission row. Tests that create a client in this group join with
        // the permissions to see that the client got its own.
        database.run("INSERT INTO admin.user_clone_group (id, type, name, serial_or_mac) VALUES "
                     "(10, 14, 'Lab', NULL), (11, 13, 'pc1', 'ab-12'), (12, 13, 'mac1', 'c02abc');"
                     "INSERT INTO admin.admin_ucg_permissions VALUES (2, 10, 1)");
    }

    std::string read(const QString& sql) { return database.read(sql).toStdString(); }
    // The rows that exist must be looked up before the machines are written. Afterwards each
    // machine carries the id of its row, which the tests read from machine.row.
    void writeNewcomers(const std::vector<ClientLogon*>& machines)
    {
        dbFindNewcomerRows(connection, machines);
        dbWriteNewcomers(connection, machines);
    }
    // Fetching also empties the list, and so a test can call this after each of several creations
    // and still expect exactly one client.
    PendingClients::Client onlyPending()
    {
        const PendingClients pending = context.takePending();
        EXPECT_EQ(pending.clients.size(), 1u);
        return pending.clients.at(0);
    }

    // Members are initialised in the order of their declaration: the connection needs the
    // database, and the context needs the connection. Reordering them would use one before it
    // exists.
    TestDatabase database;
    const ZT::DatabaseConnectionPtr connection = database.connection();
    ClientContext context{connection, true};
};

} // namespace

TEST_F(NewClients, AreRefusedWithoutATrace)
{
    // These machines have reported but have no item. "twice" names two waiting rows, so the name
    // alone can't tell which one is meant. STRAY is a device record whose zephtor_id is already
    // the id of group 10.
    database.run("INSERT INTO admin.user (name, unique_machine_id, platform, new_user_flag) VALUES "
                 "('waiting', 'm1', 'x', 1), ('known', 'm2', 'x', 0), ('twice', 'm3', 'W', 1), "
                 "('twice', 'm4', 'W', 1);"
                 "INSERT INTO public.generic_genericclient (zephtor_id, serial_number) "
                 "VALUES (10, 'STRAY')");
    const int tablet = ItemType::IosClient;
    // Names and serials are compared without regard to case. In the third case the name belongs to
    // item 11 and the serial to item 12, and the lower id sets the result. For the tablet the same
    // name is no obstacle, so its serial is what is reported. "Waiting" and "known" ask for
    // another platform than their row has, and the row's new_user_flag decides between the two
    // name errors.
    const std::pair<NewClient, int> cases[] = {
        {{.name = "PC1"}, kItemExists},
        {{.name = "free", .serial = "C02ABC"}, kSerialExists},
        {{.name = "PC1", .serial = "C02ABC"}, kItemExists}, // the older item decides
        {{.type = tablet, .name = "pc1", .serial = "C02ABC"}, kSerialExists},
        {{.name = "Waiting", .platform = 'W'}, kNameOfNewClient},
        {{.name = "known", .platform = 'L'}, kNameOfEnrolledClient},
        {{.name = "twice", .platform = 'W'}, kItemExists},
        {{.type = tablet, .name = "free", .serial = "STRAY"}, kItemExists}, // has a group's id
    };
    for (const auto& [client, result] : cases) {
        const CreatedClient created = createClient(context, client);
        EXPECT_EQ(created.result, result) << client.name.toStdString();
        EXPECT_EQ(created.id, 0u);
    }
    // These are the fixture's three items: a refusal must leave no item, no linked row and no
    // client to announce.
    EXPECT_EQ(read("SELECT count(*) FROM admin.user_clone_group"), "3");
    EXPECT_EQ(read("SELECT count(ucg_id) FROM admin.user"), "0");
    EXPECT_EQ(context.pendingCount(), 0u);

    // A MAC address is no serial.
    EXPECT_EQ(createClient(context, {.name = "free", .serial = "ab-12"}).result, kDone);
}

TEST_F(NewClients, ADesktopThatWaitsKeepsWhatItHasReported)
{
    // The machine reports first and is added by hand afterwards, under a name that differs in case
    // alone.
    ClientLogon machine{
        .report = {
            .name = "pc-7", .machineId = "machine-7", .serialOrMac = "REAL7", .platform = 'L'}};
    writeNewcomers({&machine});
    const quint32 row = machine.row;

    const ucgid_t id = createClient(context, {.parent = 10, .name = "PC-7", .platform = 'L'}).id;
    // The item gets the serial that the machine reported, as none was typed. A second row for the
    // machine would appear after a semicolon, and a missing permission would empty the result,
    // since the joins need all three rows.
    EXPECT_EQ(read("SELECT string_agg(concat_ws(' ', u.id, u.ucg_id, i.serial_or_mac, "
                   "p.permissions, needs_inventory_client), ';') FROM admin.user u "
                   "JOIN admin.user_clone_group i ON i.id = u.ucg_id "
                   "JOIN admin.admin_ucg_permissions p ON p.ucg_id = i.id"),
              fillText("%1 %2 REAL7 1 1", row, id).toStdString());
    const PendingClients::Client pending = onlyPending();
    EXPECT_EQ(pending.className, "DesktopClient");
    // A machine that has reported may get its certificate; compare the desktop that nobody has
    // seen, further below.
    EXPECT_TRUE(pending.acceptsCertificate);
    EXPECT_EQ(pending.record.deviceId(), "machine-7");
    EXPECT_EQ(pending.record.enrollmentState(), Enrollment::EnrolledAfterModelUpdate);
}

TEST_F(NewClients, ANameFindsNoRowThatHasAnItem)
{
    // Row 7 still has its item, which now bears another name. Row 8 points to an item that doesn't
    // exist, and row 9 waits without one.
    database.run(
        "INSERT INTO admin.user_clone_group (id, type, name) VALUES (100, 13, 'PC-7-old');"
        "INSERT INTO admin.user (id, name, unique_machine_id, serial_or_mac, ucg_id, "
        "platform, status, new_user_flag) VALUES (7, 'PC-7', 'M7', 'S7', 100, 'W', 0, 0), "
        "(8, 'PC-8', 'M8', 'S8', 999, 'W', 1, 0), (9, 'PC-9', 'M9', 'S9', NULL, 'W', 0, 1)");
    // "own" means that the client got a fresh row without a machine id. Row 8 is reused when the
    // serial fits, which also sets its status from 1 back to 0; by name alone it isn't. For row 9
    // the name fits both times, but the serial S7 isn't its own S9, so that client gets a fresh
    // row.
    const struct {
        const char *what, *name, *serial;
        const char* row; // id, machine id, lock
    } cases[] = {
        {"the old one was renamed", "PC-7", "", "own"},
        {"the old one is gone", "pc-8", "", "own"},
        {"the same machine again", "PC-8", "s8", "8 M8 0"},
        {"another machine waits", "PC-9", "S7", "own"},
        {"the machine waits", "PC-9", "S9", "9 M9 0"},
    };
    for (const auto& c : cases) {
        // The transaction isn't committed and ends with the loop body, so each case starts from
        // the same rows. What it wrote can be seen just on its own connection, which is why the
        // queries go through inside() and not read().
        const ZT::DatabaseTransaction rolledBack({}, connection);
        const auto inside = [&](const QString& sql) {
            return ZT::DatabaseQuery(connection).execScalarString(sql).toStdString();
        };
        const ucgid_t id =
            createClient(context, {.name = c.name, .serial = c.serial, .platform = 'W'}).id;
        EXPECT_EQ(inside(fillText("SELECT CASE WHEN unique_machine_id IS NULL THEN 'own' "
                                  "ELSE concat_ws(' ', id, unique_machine_id, status) END "
                                  "FROM admin.user WHERE ucg_id = %1",
                                  id)),
                  c.row)
            << c.what;
        // Whatever is created, row 7 must stay with item 100.
        EXPECT_EQ(inside("SELECT count(*) FROM admin.user WHERE ucg_id = 100"), "1") << c.what;
    }
}

TEST_F(NewClients, AMachineWithEverNewNamesHasAHundredRows)
{
    // The time equals the number in the name, so last_connected shows which names are left.
    const auto logOn = [&](int name) {
        ClientLogon machine{.report = {.name = fillText("name %1", name),
                                       .machineId = "M1",
                                       .time = quint64(name)}};
        writeNewcomers({&machine});
        return machine.row;
    };
    for (int name = 1; name <= 110; ++name)
        logOn(name);
    // Of 110 names the ten with the earliest logons, 1 to 10, have made room, and 11 is the
    // earliest left.
    EXPECT_EQ(read("SELECT count(*) || ' ' || min(last_connected) FROM admin.user"), "100 11");
    // Name 50 is among those kept, and logging on with it again leads to the same row each time.
    EXPECT_EQ(logOn(50), logOn(50));
}

TEST_F(NewClients, ComputersAreEnrolledTogether)
{
    ClientLogon machines[] = {{.report = {.name = "a", .machineId = "M1", .serialOrMac = "S1"}},
                              {.report = {.name = "b", .machineId = "M2", .platform = 'W'}},
                              {.report = {.name = "taken away", .machineId = "M3"}}};
    const std::vector<ClientLogon*> all{&machines[0], &machines[1], &machines[2]};
    writeNewcomers(all);
    // A row may vanish between the report and the enrolment. That machine keeps the ucgId 0, and
    // the other two are enrolled all the same.
    database.run("DELETE FROM admin.user WHERE name = 'taken away'");
    enrolComputers(context, 10, ZTIClient::State::Tracked, all);
    EXPECT_EQ(machines[2].ucgId, 0u);
    // The serial of "b" is empty and not NULL, hence the two spaces: concat_ws would have skipped
    // a NULL.
    EXPECT_EQ(read("SELECT string_agg(concat_ws(' ', i.name, i.serial_or_mac, i.parent_id, "
                   "u.unique_machine_id, u.new_user_flag, u.needs_inventory_client, "
                   "p.permissions), ', ' ORDER BY i.name) FROM admin.user u "
                   "JOIN admin.user_clone_group i ON i.id = u.ucg_id "
                   "JOIN admin.admin_ucg_permissions p ON p.ucg_id = i.id"),
              "a S1 10 M1 0 1 1, b  10 M2 0 1 1");
    const PendingClients pending = context.takePending();
    ASSERT_EQ(pending.clients.size(), 2u);
    EXPECT_EQ(pending.clients[0].record.zephtorId(), qint64(machines[0].ucgId));
    // Computers enrolled this way are Enrolled at once, while the desktop added by hand above is
    // EnrolledAfterModelUpdate.
    EXPECT_EQ(pending.clients[0].record.enrollmentState(), Enrollment::Enrolled);
}

TEST_F(NewClients, ADesktopThatNobodyHasSeenIsPreEnrolled)
{
    // No platform is given. The row says W because the serial has the form of a MAC address.
    const QString address = "00:1A:2B:3C:4D:5E";
    const ucgid_t id = createClient(context, {.name = "New", .serial = address}).id;
    EXPECT_EQ(read("SELECT concat_ws(' ', name, platform, new_user_flag, ucg_id) FROM admin.user"),
              "New W 1 " + std::to_string(id));
    // No machine has reported yet, so there is none to accept a certificate from. The address goes
    // along as the one for imaging.
    const PendingClients::Client pending = onlyPending();
    EXPECT_FALSE(pending.acceptsCertificate);
    EXPECT_EQ(pending.record.value("imaging_mac_address"), address);
    EXPECT_EQ(pending.record.enrollmentState(), Enrollment::PreEnrolled);

    // The function fills the messages that the map points to, so they have to outlive the call.
    // The group has no row in admin.user and gets no status data; the client has one but no
    // address in it.
    gpb_server::UserClientGroupCloneData client, group;
    bulkDBUserClientGroupData(connection, {{id, &client}, {10, &group}});
    EXPECT_EQ(client.status_data().platform(), 'W');
    EXPECT_FALSE(client.status_data().has_ipaddress());
    EXPECT_EQ(group.name(), "Lab");
    EXPECT_FALSE(group.has_status_data());
}

TEST_F(NewClients, AnAppleDeviceTakesTheIdThatItHasAndIsReadopted)
{
    // The device record was there before the item and already carries the id 5000 for this serial.
    database.run("INSERT INTO public.generic_genericclient (zephtor_id, serial_number, device_name,"
                 " device_id) VALUES (5000, 'DMP1', 'Kim''s iPad', 'udid-1')");
    const NewClient tablet{.type = ItemType::IosClient, .name = "typed", .serial = "DMP1"};
    // The second call meets the item made by the first. Its serial is taken, yet the result is the
    // same item marked as readopted, not a refusal. The name in the device record wins over the
    // typed one both times.
    for (const bool isSecondTime : {false, true}) {
        const CreatedClient created = createClient(context, tablet);
        EXPECT_EQ(created.id, 5000u);
        EXPECT_EQ(created.isReadopted, isSecondTime);
        EXPECT_EQ(onlyPending().record.deviceId(), "udid-1");
    }
    EXPECT_EQ(read("SELECT name FROM admin.user_clone_group WHERE id = 5000"), "Kim's iPad");
}

TEST_F(NewClients, AnAppleDeviceIsPreEnrolledWhileOnlyItsSerialIsKnown)
{
    // Until the real device id is known, the serial takes its place in the announced record.
    // Without a serial that id is empty, and the client isn't treated as pre-enrolled. The two
    // share the name "iPad", which is allowed for tablets.
    for (const auto& [serial, enrollment] :
         {std::pair("DMP2", Enrollment::PreEnrolled), {"", Enrollment::EnrolledAfterModelUpdate}}) {
        ASSERT_EQ(
            createClient(context, {.type = ItemType::IosClient, .name = "iPad", .serial = serial})
                .result,
            kDone);
        const PendingClients::Client pending = onlyPending();
        EXPECT_EQ(pending.record.deviceId(), serial);
        EXPECT_EQ(pending.record.enrollmentState(), enrollment) << serial;
    }
}

TEST_F(NewClients, AResetPhoneThatIsAddedByHandKeepsItsItem)
{
    const NewClient phone{
        .parent = 10, .type = ItemType::EmmClient, .name = "Kim", .machineId = "a1", .serial = "S"};
    // After a reset the phone comes with a new device id, and just the serial still ties it to its
    // item. Parent and name differ too, to show that they are ignored.
    NewClient again = phone;
    again.parent = 0;
    again.name = again.machineId = "a2";
    const ucgid_t id = createClient(context, phone).id;
    // The first creation is still waiting to be announced. The reset keeps it apart from the
    // second, which onlyPending() looks at.
    context.reset();
    const CreatedClient created = createClient(context, again);
    EXPECT_TRUE(created.isReadopted);
    EXPECT_EQ(created.id, id);
    // Just the device id has changed; the group and the name are those of the first call.
    EXPECT_EQ(read("SELECT concat_ws(' ', name, parent_id, udid) FROM admin.user_clone_group "
                   "JOIN admin.mobile_client_info ON ucg_id = id"),
              "Kim 10 a2");
    const PendingClients::Client pending = onlyPending();
    EXPECT_EQ(pending.record.deviceId(), "a2");
    EXPECT_EQ(pending.record.zephtorClientName(), "Kim");
}

TEST_F(NewClients, ClonesShowTheirOriginalAndGoOnlyWhereTheyMay)
{
    // Flag 2 makes item 20 unfit as a parent, and flag 128 keeps item 22 from being cloned. Flag
    // 32 on item 12 is there to show that a clone doesn't inherit it.
    database.run("INSERT INTO admin.user_clone_group (id, type, name, flags) VALUES "
                 "(20, 14, 'Smart', 2), (21, 35, 'book', 0), (22, 13, 'fixed', 128);"
                 "UPDATE admin.user_clone_group SET flags = 32 WHERE id = 12");
    // In order: into a smart group, an item of type 35, an item with flag 128, into something that
    // is no group, an original that doesn't exist, a parent that doesn't exist, and an id beyond
    // any item. Each gives 0 and no clone.
    const std::pair<ucgid_t, ucgid_t> refused[] = {{12, 20}, {21, 10}, {22, 10},   {12, 11},
                                                   {99, 10}, {12, 99}, {~0ull, 10}};
    for (const auto& [item, parent] : refused)
        EXPECT_EQ(context.newCloneOf(item, parent), 0u) << item << " into " << parent;

    DB_UserCloneGroupItem clone;
    ASSERT_EQ(dbObjectsGetItem(connection, context.newCloneOf(12, 10), clone), 0);
    EXPECT_EQ(std::tuple(clone.type, clone.name, clone.serial_or_mac, clone.flags),
              std::tuple(15, "mac1", "c02abc", 0u));
    // The smart group can't take clones but can itself be cloned, here to the top level, which is
    // parent 0.
    ASSERT_EQ(dbObjectsGetItem(connection, context.newCloneOf(20, 0), clone), 0);
    EXPECT_EQ(clone.type, ItemType::GroupClone);
    EXPECT_EQ(describeObjectForAudit(connection, clone.id, {}, {}, {}, {}), kNotApplicable);

    // One refusal doesn't stop the rest. Results keep the order of the requests, so the 0 in the
    // middle belongs to item 22.
    const std::vector<ucgid_t> ids = context.newClonesOf({{12, 10}, {22, 10}, {11, 0}});
    ASSERT_EQ(ids.size(), 3u);
    EXPECT_EQ(ids[1], 0u);
    for (const auto& [id, original, parent] : {std::tuple(ids[0], 12u, 10u), {ids[2], 11u, 0u}}) {
        ASSERT_EQ(dbObjectsGetItem(connection, id, clone), 0);
        EXPECT_EQ(std::tuple(clone.original_id, clone.parent_id), std::tuple(original, parent));
    }
}

TEST_F(NewClients, MobileDevicesAreKnownByTheirUdid)
{
    database.run("INSERT INTO admin.user_clone_group (id, type, name) VALUES (30, 24, 'pad'), "
                 "(31, 38, 'phone'), (32, 38, 'announced');"
                 "INSERT INTO public.ios_device (udid, device_type, auth_username) VALUES "
                 "('u30', 2, 'Kim'), ('stranger', 1, NULL);"
                 "INSERT INTO admin.user (name, unique_machine_id) VALUES ('phone', 'u31')");
    // Item 30 gets an outdated id here, which the next call has to replace with u30.
    addOrUpdateMobileDevices(connection, {{30, "old"}, {99, "stranger"}}); // 99 is no item any more
    addOrUpdateMobileDevices(connection, {{30, "u30"}, {31, "u31"}});
    dbAutoEnrollCreate(connection, {{30, 10}, {31, 0}});
    EXPECT_EQ(read("SELECT count(*) || ' ' || sum(parent_ucg_id) FROM admin.auto_enrolled_device"),
              "2 10");

    // "stranger" is listed although mobile_client_info ties it to 99, because there is no such
    // item. u30 belongs to item 30 and isn't listed.
    zt_rest_server::IOSDeviceList waiting;
    getMobileClientIOSDeviceList(connection, waiting);
    EXPECT_EQ(waiting.ShortDebugString(), "devices { udid: \"stranger\" }");
    database.run("DELETE FROM admin.mobile_client_info WHERE ucg_id = 99");
    std::unordered_map<ucgid_t, MobileData> data;
    // The user of the Apple device comes from ios_device. For the phone the callback is asked, and
    // its answer is put in lower case: "Owner of u31" becomes "owner of u31". Item 32 has no
    // device id and thus no mobile info.
    getMobileData(connection, data, [](const QString& udid) { return "Owner of " + udid; });
    EXPECT_EQ(data.at(30).auth_username, "Kim");
    EXPECT_EQ(data.at(31).auth_username, "owner of u31");
    EXPECT_FALSE(data.at(32).has_mobile_info);
    gpb_server::UserStatusDataResponse statuses;
    ASSERT_TRUE(readProtobufFromByteArray(
        statuses, dbUsersGetAllClientsStatus(connection, [](auto&) { return true; })));
    ASSERT_EQ(statuses.userstatus_size(), 1) << "the phone logs on as a desktop";
    EXPECT_EQ(statuses.userstatus(0).uniquemachineid(), "u30");

    // Each change touches something different: a user, the name of a device without an item, and a
    // setting. The digest has to notice all three.
    for (const char* change : {
             "UPDATE public.ios_device SET auth_username = 'Alex' WHERE udid = 'u30'",
             "UPDATE public.ios_device SET device_name = 'iPad' WHERE udid = 'stranger'",
             "INSERT INTO public.ios_preferences "
             "VALUES ('committed_auto_add_new_mobile_clients', '10')",
         }) {
        const QString digest = dbMobileDevicesDigest(connection);
        database.run(change);
        EXPECT_NE(dbMobileDevicesDigest(connection), digest) << change;
    }

    dbUsersAddOrUpdateMobileUsers(connection, {{30, "old"}}, true);
    dbUsersAddOrUpdateMobileUsers(connection, {{30, "u30"}, {31, "u31"}}, false);
    // The second call has replaced "old" with u30. An empty set of ids asks for all. The phone 31
    // was passed along too but doesn't come back, not even when asked for by its id.
    EXPECT_EQ(dbGetMobileUsersByType(connection, {}), (MobileUsersByType{{24, {{30, "u30"}}}}));
    EXPECT_TRUE(dbGetMobileUsersByType(connection, {31}).empty());
}

TEST_F(NewClients, ATabletWithoutAnIdIsNobodyElses)
{
    // The device id is empty in all of these tables. A plain join on it would make Kim the user of
    // item 30, so both readers must treat an empty id as no match.
    database.run("INSERT INTO admin.user_clone_group (id, type, name) VALUES (30, 24, 'awaited');"
                 "INSERT INTO admin.mobile_client_info VALUES (30, '');"
                 "INSERT INTO admin.mobile_user (ucg_id, unique_machine_id, type) "
                 "VALUES (30, '', 24);"
                 "INSERT INTO public.ios_device (udid, auth_username) VALUES ('', 'Kim')");
    std::unordered_map<ucgid_t, MobileData> data;
    getMobileData(connection, data, [](const QString&) { return QString(); });
    EXPECT_EQ(data.at(30).auth_username, "");
    EXPECT_EQ(dbUsersGetAll(connection, ItemType::IosClient).at(0).auth_username, "");
}

TEST_F(NewClients, ADeletedTabletWaitsUntilItsDeletionIsPublished)
{
    // Item 99 is deleted, but its row in mobile_user remains and keeps "gone" off the list. The
    // leftover row in mobile_client_info doesn't, as the second check shows. The device with an
    // empty id isn't listed either time.
    database.run("INSERT INTO public.ios_device (udid) VALUES ('gone'), ('new'), ('');"
                 "INSERT INTO admin.mobile_client_info VALUES (99, 'gone');"
                 "INSERT INTO admin.mobile_user (ucg_id, unique_machine_id, type) "
                 "VALUES (99, 'gone', 24)");
    const auto waiting = [&] {
        zt_rest_server::IOSDeviceList list;
        getMobileClientIOSDeviceList(connection, list);
        return list.ShortDebugString();
    };
    EXPECT_EQ(waiting(), "devices { udid: \"new\" }");
    database.run("DELETE FROM admin.mobile_user");
    EXPECT_EQ(waiting(), "devices { udid: \"gone\" } devices { udid: \"new\" }");
}

TEST(PlatformFromSerial, TellsAddressesFromSerials)
{
    // Addresses count in several notations, also an eight-byte one followed by a usual one. The
    // check on serials is strict: lower case or a trailing line break gives 0, which means that no
    // platform could be told.
    const std::pair<const char*, char> cases[] = {
        {"00-1a-2b-3c-4d-5e", 'W'},
        {"001a.2b3c.4d5e", 'W'},
        {"00:00:00:00:00:00:00:E0 - 00:1A:2B:3C:4D:5E", 'W'},
        {"C02XK1ABJG5H", 'x'},
        {"c02xk1abjg5h", 0},
        {"C02X\n", 0},
        {"", 0}};
    for (const auto& [serial, platform] : cases)
        EXPECT_EQ(platformFromSerial(serial), platform) << serial;
}
