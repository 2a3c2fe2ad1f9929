// Devices become clients, in the whole system.

#include "support/reporting_fleet.h"

#include <QJsonDocument>

#include "zephtor/zt_gpb/ZTDjangoRestMessages.pb.h"

namespace {

const char* const kCreateInInventory = "POST inv/api/v1/client/update_or_create/";
const char* const kRefreshDashboard = "POST dashboard_datasource/refresh_dashboard_association";
const char* const kNewLogon = "Z2BL client_name=Lab-new fingerprint=machine-new root_free_space=1";

} // namespace

TEST(DeviceEnrolment, ANewDesktopIsEnrolledThoughACycleLosesItsConnection)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    fleet.commitPreference("auto_add_new_desktop_clients", "12");
    // The last statement of an enrolment.
    fleet.database.run("CREATE FUNCTION die() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN "
                       "PERFORM pg_terminate_backend(pg_backend_pid()); RETURN NULL; END $$;"
                       "CREATE TRIGGER die AFTER INSERT ON admin.auto_enrolled_device "
                       "EXECUTE FUNCTION die()");
    fleet.start();
    EXPECT_TRUE(has(fleet.ask(kTls, "new", kNewLogon), "\"last_user_id\": 0"));
    fleet.ask(kTls, "one", "ssV2 ucgId=101 fs_revision_id=10 status=4");
    fleet.publish(nats_subjects::kServerUpdateModelFinished, "{}");
    ASSERT_TRUE(waitFor(
        [&] { return fleet.server->log().count("Error inserting auto_enrolled_device") >= 2; }));
    EXPECT_TRUE(has(fleet.ask(kTls, "new", kNewLogon), "\"last_user_id\": 0"));
    EXPECT_TRUE(fleet.companion->requests(kCreateInInventory).isEmpty());

    fleet.companion->change(kCreateInInventory, {{"status", 503}});
    fleet.database.run("DROP FUNCTION die CASCADE");
    EXPECT_TRUE(fleet.comesTo(kStatuses, "101/10=4"));
    ASSERT_TRUE(waitFor([&] { return !fleet.companion->requests(kCreateInInventory).isEmpty(); }));
    const QString id = fleet.database.read("SELECT ucg_id FROM admin.auto_enrolled_device");
    const auto created = fleet.companion->requests(kCreateInInventory);
    ASSERT_EQ(created.size(), 1);
    EXPECT_TRUE(has(created[0]["path"].toString(), "DesktopClient&ios_type=&already_locked=1"));
    EXPECT_TRUE(has(created[0]["body"].toString(), qPrintable("\"zephtor_id\":" + id)));
    EXPECT_TRUE(waitFor([&] {
        return std::ranges::any_of(fleet.companion->requests(kRefreshDashboard), [](const auto& r) {
            return r["body"].toString().contains("Clients auto-enrollment");
        });
    }));
    EXPECT_TRUE(has(fleet.ask(kTls, "new", kNewLogon), qPrintable("\"last_user_id\": " + id)));

    // The record that the inventory service has refused is made up for by a logon.
    fleet.companion->change(kCreateInInventory, {});
    const QString isMissing = "SELECT needs_inventory_client FROM admin.user WHERE ucg_id = " + id;
    EXPECT_TRUE(fleet.comesTo(isMissing, "1"));
    EXPECT_TRUE(waitFor([&] {
        fleet.publish(nats_subjects::kServerUpdateModelFinished, "{}");
        fleet.ask(kTls, "new", kNewLogon);
        return fleet.database.read(isMissing) == "0";
    }));
    EXPECT_TRUE(has(fleet.ask(kBus, "new", "ZTtk model_version=1 user_id=" + id), "Lab-new"));
}

TEST(DeviceEnrolment, ConflictsAndAndroidDevicesGoToTheServices)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    fleet.commitPreference("auto_add_new_desktop_clients", "12");
    fleet.commitPreference("auto_add_new_mobile_clients", "12");
    fleet.commitPreference("auto_conflict_resolution_type", "2");
    fleet.companion->change("GET android/emm/enterprise",
                            {{"json", QJsonDocument::fromJson(R"([{"name": "Works"}])").array()}});
    fleet.start();

    const char* const kResolve = "POST auth/api/v1/client/solve_enrollment_request_conflict";
    const auto logOn = [&] {
        fleet.ask(kTls, "new",
                  "Z2BL client_name=LAB-ONE fingerprint=machine-new root_free_space=1");
    };
    // While the newcomer's group is gone, the known client stays.
    fleet.database.run("UPDATE admin.user_clone_group SET id = 13 WHERE id = 12");
    logOn();
    EXPECT_TRUE(fleet.comesTo("SELECT id FROM admin.user WHERE new_user_flag = 1", "1"));
    fleet.database.run("UPDATE admin.user_clone_group SET id = 12 WHERE id = 13");
    logOn();
    ASSERT_TRUE(fleet.cyclesUntil([&] { return !fleet.companion->requests(kResolve).isEmpty(); }));
    EXPECT_EQ(fleet.companion->requests(kResolve)[0]["body"].toString().toStdString(),
              R"({"is_auto_resolution":true,"parent_id":12,"resolution_type":2,)"
              R"("users":[{"new_user_id":1,"old_user_id":101}]})");

    // One of the four has the name of a group as its id.
    fleet.publish(nats_subjects::kEmmNewUpstreamDevices,
                  R"({"a1": "S1", "a2": "S2", "a3": "S3", "New": "S4"})");
    ASSERT_TRUE(fleet.server->waitForLog("[EMM] Auto-enrollment successful.  Count enrolled: 4"));
    EXPECT_EQ(fleet.database.read("SELECT string_agg(i.name, ' ' ORDER BY i.name COLLATE \"C\") "
                                  "FROM admin.user_clone_group i "
                                  "JOIN admin.mobile_client_info m ON m.ucg_id = i.id "
                                  "JOIN admin.mobile_user u ON u.ucg_id = i.id "
                                  "WHERE i.type = 38 AND i.parent_id = 12"),
              "New a1 a2 a3");
    // Each of these takes a run of the checks.
    for (int run = 1; run <= 2; ++run) {
        fleet.server->signal(SIGHUP);
        ASSERT_TRUE(waitFor([&] { return fleet.server->log().count("received SIGHUP") == run; }));
    }
    EXPECT_LE(fleet.server->log().count("waiting Android devices"), 1);
    const auto reports = fleet.companion->requests("POST android/emm/auto_enroll_devices/*");
    ASSERT_EQ(reports.size(), 1);
    const QJsonObject& report = reports[0];
    zt_rest_server::EMMZTAutoEnrolledDevices devices;
    ASSERT_TRUE(devices.ParseFromString(
        report.contains("body")
            ? report["body"].toString().toStdString()
            : QByteArray::fromBase64(report["body_base64"].toString().toLatin1()).toStdString()));
    EXPECT_EQ(devices.enterprise_name(), "Works");
    EXPECT_EQ(devices.devices_size(), 4);
    EXPECT_EQ(fleet.companion->requests(kResolve).size(), 1);
}

TEST(DeviceEnrolment, AConflictThatIsBeingResolvedKeepsItsMachine)
{
    if (!inOwnFolders(Network::Own))
        return;
    const char* const kResolve = "POST auth/api/v1/client/solve_enrollment_request_conflict";
    Fleet fleet;
    fleet.commitPreference("auto_conflict_resolution_type", "3");
    fleet.companion->change(kResolve, {{"delay", 300}});
    fleet.database.run("UPDATE admin.user SET serial_or_mac = 'S1' WHERE id = 101");
    fleet.start();
    const auto logOn = [&](const char* name, const char* machineId) {
        fleet.ask(
            kTls, "booster",
            fillText("Z2BL client_name=%1 fingerprint=%2 root_free_space=1", name, machineId));
    };
    const char* const kNewcomers = "SELECT string_agg(name || '=' || unique_machine_id, ' ' "
                                   "ORDER BY id) FROM admin.user WHERE new_user_flag = 1";
    logOn("Lab-one", "M1");
    EXPECT_TRUE(fleet.comesTo(kNewcomers, "Lab-one=M1"));
    ASSERT_TRUE(waitFor([&] { return fleet.companion->requests(kResolve).size() == 1; }));
    logOn("Lab-one", "M2");
    logOn("Other", "M3 serial_number=S1"); // a conflict with the same client
    EXPECT_TRUE(fleet.comesTo(kNewcomers, "Lab-one=M1 Other=M3"));
    EXPECT_EQ(fleet.companion->requests(kResolve).size(), 1);
}

TEST(DeviceEnrolment, AnArchivedClientIsntReplacedByANamesake)
{
    if (!inOwnFolders(Network::Own))
        return;
    const char* const kResolve = "POST auth/api/v1/client/solve_enrollment_request_conflict";
    Fleet fleet;
    fleet.commitPreference("auto_conflict_resolution_type", "3");
    fleet.addClient(103, "unpublished", false);
    fleet.addClient(104, "renamed", false);
    fleet.addClient(105, "shelved", false);
    fleet.database.run("UPDATE admin.user_clone_group SET state = 1 WHERE id = 101;" // just now
                       "UPDATE admin.user SET state = 1 WHERE id IN (104, 105);"
                       "UPDATE admin.user SET prior_name = 'Old', serial_or_mac = 'S4' "
                       "WHERE id = 104;"
                       "UPDATE admin.user SET serial_or_mac = 'S5' WHERE id = 105;"
                       "UPDATE admin.user SET new_user_flag = 1 WHERE id = 103");
    fleet.start();
    for (const char* newcomer : {"Lab-one fingerprint=M1", "Old fingerprint=M4 serial_number=S4",
                                 "Lab-unpublished fingerprint=M3", "Lab-two fingerprint=M2",
                                 "Rebuilt fingerprint=M5 serial_number=S5"})
        fleet.ask(kTls, "booster", fillText("Z2BL client_name=%1 root_free_space=1", newcomer));
    EXPECT_TRUE(fleet.comesTo("SELECT string_agg(unique_machine_id, ' ' ORDER BY "
                              "unique_machine_id) FROM admin.user WHERE id < 100",
                              "M1 M2 M3 M4 M5"));
    EXPECT_TRUE(waitFor([&] { return fleet.companion->requests(kResolve).size() >= 3; }));
    QStringList replaced;
    for (const QJsonObject& request : fleet.companion->requests(kResolve)) {
        const QJsonObject body =
            QJsonDocument::fromJson(request["body"].toString().toUtf8()).object();
        EXPECT_TRUE(body["users"].isArray());
        replaced += QString::number(body["users"][0]["old_user_id"].toInt());
    }
    replaced.sort();
    EXPECT_EQ(replaced.join(' ').toStdString(), "0 102 105")
        << "0: the client isn't part of the model yet; 105: only the serial is the same";
}

TEST(DeviceEnrolment, NewcomersAreComparedWithTheClients)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    fleet.commitPreference("auto_add_new_desktop_clients", "12");
    fleet.addClient(103, "boxed", false);
    fleet.addClient(104, "packed", false);
    fleet.addClient(105, "simple", false);
    fleet.database.run("UPDATE admin.user SET serial_or_mac = 'S' || id;"
                       "UPDATE admin.user_clone_group SET serial_or_mac = 'S' || id WHERE id > 100;"
                       "UPDATE admin.user SET unique_machine_id = NULL WHERE id > 102;"
                       "UPDATE admin.user SET serial_or_mac = 'None' WHERE id = 105;"
                       "UPDATE admin.user_clone_group SET serial_or_mac = 'None' WHERE id = 105");
    fleet.start();
    const struct {
        const char* name;
        const char* machineId;
        const char* serial;
        const char* logLine;
    } newcomers[] = {
        {"Lab-one", "machine-one", "S1", "different serial number S101, new serial number is S1,"},
        {"Lab-two", "M2", "S2", "different fingerprint machine-two, new fingerprint is M2,"},
        {"Renamed", "machine-two", "S3",
         "machine-two is already in Admin DB, but with different name"},
        {"Rebuilt", "M4", "S101", "serial S101 is already in Admin DB, but with different name"},
        {"Lab-packed", "M6", "S6", "different serial S104, new serial is S6,"},
        {"Unlike", "M7", "S7", "serial S7 will be added to group 12"},
        {"Cheap", "M8", "None", "serial None will be added to group 12"}, // as many report
    };
    const auto logOn = [&](const char* name, const char* machineId, const char* serial) {
        return fleet.ask(kTls, "booster",
                         fillText("Z2BL client_name=%1 fingerprint=%2 serial_number=%3 "
                                  "root_free_space=1",
                                  name, machineId, serial));
    };
    for (const auto& newcomer : newcomers)
        EXPECT_TRUE(
            has(logOn(newcomer.name, newcomer.machineId, newcomer.serial), "\"last_user_id\": 0"));
    EXPECT_TRUE(has(logOn("Lab-boxed", "M5", "S103"), "\"last_user_id\": 103"));
    EXPECT_TRUE(fleet.comesTo("SELECT string_agg(name || '=' || new_user_flag, ' ' ORDER BY name) "
                              "FROM admin.user WHERE id < 100",
                              "Cheap=0 Lab-one=1 Lab-packed=1 Lab-two=1 Rebuilt=1 Renamed=1 "
                              "Unlike=0"));
    for (const auto& newcomer : newcomers)
        EXPECT_TRUE(fleet.server->log().contains(newcomer.logLine)) << newcomer.logLine;
    EXPECT_EQ(
        fleet.database.read("SELECT count(*) FROM admin.user WHERE id > 100 AND new_user_flag = 0"),
        "5");
}
