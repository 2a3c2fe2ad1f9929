// Devices enrol and report: `ztxserver -s` and `ztdevice`, with all that they stand on.

#include "admindb/clients/device_certificates.h"
#include "messaging/messaging_controller.h"
#include "runtime/db/transaction.h"
#include "runtime/host/files.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/text.h"
#include "support/whole_system.h"

#include <QJsonDocument>

#include <gtest/gtest.h>

#include "zephtor/zt_gpb/ZTDjangoRestMessages.pb.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

namespace {

const QStringList kTls{"--tls", "localhost:20017"};
const QStringList kBus{"--nats", "localhost:20022"};
const char* const kCreateInInventory = "POST inv/api/v1/client/update_or_create/";
const char* const kRefreshDashboard = "POST dashboard_datasource/refresh_dashboard_association";

testing::AssertionResult has(const QString& text, const char* part)
{
    return text.contains(part) ? testing::AssertionSuccess()
                               : testing::AssertionFailure() << text.toStdString();
}

// Clients 101 and 102 with the certificates "one" and "two"; "new" and "booster" belong to nobody.
class Fleet : public WholeSystem {
public:
    Fleet()
    {
        for (const QString name : {"one", "two", "new", "booster"})
            runTestCa({"issue", name, "--cn", "machine-" + name, "--san",
                       fillText("DNS:%1.nats.zephtor", name == "booster" ? "booster" : "client")});
        database.run("INSERT INTO admin.user_clone_group (id, type, name) VALUES (12, 14, 'New');"
                     "INSERT INTO admin.preferences (id) VALUES (1)");
        addClient(101, "one");
        addClient(102, "two");
        addCertificate("NULL", "new");
        msg::nats::loadNatsConfiguration(m_bus, "test");
        EXPECT_TRUE(waitFor([&] { return m_bus.isConnected(); }));
    }

    void addClient(int id, const QString& name, bool withCertificate = true)
    {
        database.run(fillText(
            "INSERT INTO admin.user_clone_group (id, type, name) VALUES (%1, 13, 'Lab-%2');"
            "INSERT INTO admin.user (id, ucg_id, name, unique_machine_id, platform, state, "
            "new_user_flag) VALUES (%1, %1, 'Lab-%2', 'machine-%2', 'L', 0, 0);"
            "INSERT INTO public.generic_genericclient (id, zephtor_id) VALUES (%1, %1)",
            id, name));
        if (withCertificate)
            addCertificate(QString::number(id), name);
    }
    void commitPreference(const char* key, const char* value)
    {
        database.run(fillText("INSERT INTO public.ios_preferences (key, value) "
                              "VALUES ('committed_%1', '%2')",
                              key, value));
    }

    void start()
    {
        server.reset();
        const auto times = [&](const char* text) { return server->log().count(text); };
        server.emplace("-s");
        ++m_starts;
        ASSERT_TRUE(waitFor([&] { return times("now listening") == m_starts; }, 60000));
        ASSERT_TRUE(waitFor([&] { return times("request/reply stored in K/V") >= m_starts; }));
    }

    void publish(const char* subject, const QByteArray& body)
    {
        m_bus.publish({subject, body, nullptr, 0});
    }
    // Lets cycles run until the query gives that.
    testing::AssertionResult comesTo(const QString& query, const QString& value)
    {
        if (cyclesUntil([&] { return database.read(query) == value; }))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << database.read(query).toStdString();
    }
    bool cyclesUntil(const std::function<bool()>& condition)
    {
        for (int cycle = 0; cycle < 5; ++cycle) {
            const auto finished = [&] { return server->log().count("syncData() finished"); };
            const auto before = finished();
            publish(nats_subjects::kServerUpdateModelFinished, "{}");
            if (waitFor([&] { return finished() > before; }) && condition())
                return true;
        }
        return false;
    }

    // What `ztdevice` prints.
    QString ask(const QStringList& road, const QString& identity, const QString& request,
                const char* seconds = "20")
    {
        QProcess tool;
        tool.start(buildPath("bin/ztdevice"),
                   road +
                       QStringList{"--timeout", seconds, "--identity",
                                   certificates() + "/" + identity, "--ca",
                                   certificates() + "/ca_for_clients.crt"} +
                       request.split(' '));
        EXPECT_TRUE(tool.waitForFinished(60000));
        return tool.exitCode() == 0 ? tool.readAllStandardOutput() : "no answer";
    }
    // No answer, and the log says why: silence on the bus alone might be a slow machine.
    bool isRefused(const QStringList& road, const QString& identity, const QString& request,
                   const char* why)
    {
        const auto before = server->log().count(why);
        return ask(road, identity, request, road == kBus ? "1" : "20") == "no answer" &&
               waitFor([&] { return server->log().count(why) > before; });
    }

    std::optional<ServerProcess> server;

private:
    void addCertificate(const QString& client, const QString& name)
    {
        const QByteArray pem = readFileContents(certificates() + "/" + name + ".crt");
        database.run(fillText("INSERT INTO public.ztauth_clientcertificate (client_id, "
                              "serial_number, pem_data) VALUES (%1, %2, '%3')",
                              client, decimalSerialNumber(QSslCertificate(pem)), pem));
    }

    msg::nats::MessagingController m_bus{nullptr};
    int m_starts = 0;
};

const char* const kStatuses = "SELECT string_agg(user_id || '/' || fileset_revision_id || '=' || "
                              "last_status, ' ' ORDER BY user_id, fileset_revision_id) "
                              "FROM admin.user_status";
const char* const kNewLogon = "Z2BL client_name=Lab-new fingerprint=machine-new root_free_space=1";

} // namespace

TEST(DeviceReports, ANewDesktopIsEnrolledThoughACycleLosesItsConnection)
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
    EXPECT_TRUE(has(fleet.ask(kBus, "new", "ZTtk model_version=1 user_id=" + id), "Lab-new"));
}

TEST(DeviceReports, ConflictsAndAndroidDevicesGoToTheServices)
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
    fleet.ask(kTls, "new", "Z2BL client_name=Lab-one fingerprint=machine-new root_free_space=1");
    EXPECT_TRUE(fleet.comesTo("SELECT id FROM admin.user WHERE new_user_flag = 1", "1"));
    ASSERT_TRUE(waitFor([&] { return !fleet.companion->requests(kResolve).isEmpty(); }));
    EXPECT_EQ(fleet.companion->requests(kResolve)[0]["body"].toString().toStdString(),
              R"({"is_auto_resolution":true,"parent_id":12,"resolution_type":2,)"
              R"("users":[{"new_user_id":1,"old_user_id":101}]})");

    // One of the four bears the name of a group.
    fleet.publish(nats_subjects::kEmmNewUpstreamDevices,
                  R"({"a1": "S1", "a2": "S2", "a3": "S3", "New": "S4"})");
    ASSERT_TRUE(fleet.server->waitForLog("[EMM] Auto-enrollment successful.  Count enrolled: 3"));
    EXPECT_EQ(fleet.database.read("SELECT string_agg(i.name, ' ' ORDER BY i.name) "
                                  "FROM admin.user_clone_group i "
                                  "JOIN admin.mobile_client_info m ON m.ucg_id = i.id "
                                  "JOIN admin.mobile_user u ON u.ucg_id = i.id "
                                  "WHERE i.type = 38 AND i.parent_id = 12"),
              "a1 a2 a3");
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
    EXPECT_EQ(devices.devices_size(), 3);
}

TEST(DeviceReports, BecomeRowsOnEveryRoadAndAtTheEnd)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    fleet.database.run("INSERT INTO admin.fileset (id) VALUES (1), (2);"
                       "INSERT INTO admin.fileset_revision (id, fileset_id, is_default) "
                       "VALUES (10, 1, true), (20, 2, true);"
                       "INSERT INTO admin.fileset_dependencies VALUES (10, 2, NULL, 0)");
    fleet.start();
    for (const auto& [road, name, id] : {std::tuple{kTls, "one", 101}, {kBus, "two", 102}}) {
        const QString answers =
            fleet.ask(road, name,
                      fillText("ZTtk user_id=%1 model_version=%1 ipAddress=0.0.0.9 fsV2 ucgId=%1 "
                               R"(json={"filesetStatus":[{"fs_revision_id":10,"status":7}]} )"
                               "ssV2 ucgId=%1 fs_revision_id=20 status=8",
                               id));
        EXPECT_TRUE(
            has(answers, qPrintable(fillText("\"current_client_name\": \"Lab-%1\"", name))));
        EXPECT_TRUE(has(answers, "status record fsV2, length 56, client 0, model 0, status 0"));
        EXPECT_TRUE(has(answers, "status record ssV2, length 56, client 0, model 0, status 0"));
    }
    EXPECT_TRUE(fleet.comesTo(kStatuses, "101/10=136 101/20=8 102/10=136 102/20=8"));
    const char* const kModels =
        "SELECT string_agg(model_version || '/' || ip_address, ' ' ORDER BY id) FROM admin.user";
    EXPECT_EQ(fleet.database.read(kModels), "101/9 102/9");

    EXPECT_TRUE(has(fleet.ask(kTls, "one",
                              "ZTss ucgId=101 param1=7 param2=20 "
                              "ZTss ucgId=101 param1=1 param3=250"),
                    "status record ZTss, length 56, client 101, model 0, status 0"));
    fleet.server->signal(SIGTERM);
    EXPECT_EQ(fleet.server->waitForEnd(), 0);
    EXPECT_EQ(fleet.database.read(kStatuses), "101/10=7 101/20=7 102/10=136 102/20=8");
    EXPECT_EQ(fleet.database.read(kModels), "250/2130706433 102/9");
}

TEST(DeviceReports, NobodyReportsForAnotherButABooster)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    fleet.start();
    const char* const kWhy = "does not match signature ucgid 101";
    for (const QString request :
         {"ZTtk user_id=102 model_version=1", "fsV2 ucgid=102",
          "ssV2 ucgId=102 fs_revision_id=10 status=8", "ZTss ucgId=102 param1=8 param2=10"}) {
        EXPECT_TRUE(fleet.isRefused(kTls, "one", request, kWhy)) << qPrintable(request);
        EXPECT_TRUE(fleet.isRefused(kTls, "one", "ZBSI " + request, kWhy)) << qPrintable(request);
        if (!request.startsWith("ZTss")) {
            EXPECT_TRUE(fleet.isRefused(kBus, "one", request, kWhy)) << qPrintable(request);
        }
        EXPECT_NE(fleet.ask(kTls, "booster", request), "no answer") << qPrintable(request);
    }

    // A wipe costs the client its certificate: only the client itself can report it.
    const QString wipe = "ssV2 ucgId=%1 fs_revision_id=66 status=666";
    fleet.ask(kTls, "booster", wipe.arg(102));
    EXPECT_TRUE(fleet.server->waitForLog("Remote wipe reported for client 102 over an unverified"));
    fleet.ask(kTls, "one", wipe.arg(101));
    fleet.ask(kBus, "one", wipe.arg(101));
    EXPECT_TRUE(
        waitFor([&] { return fleet.companion->requests("POST clients/101/*").size() == 2; }));
    EXPECT_TRUE(fleet.companion->requests("POST clients/102/*").isEmpty());
    EXPECT_TRUE(fleet.comesTo(kStatuses, "101/66=666 102/10=8 102/66=666"));
}

TEST(DeviceReports, UpgradesGoOutInBatchesAndPause)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    fleet.addClient(103, "three", false);
    fleet.database.run(
        "INSERT INTO admin.name_value_pair (name, value) VALUES "
        "('preferences/client_upgrade_batch_size', '2'), "
        "('preferences/client_upgrade_error_threshold', '2');"
        "INSERT INTO public.generic_clientavailablepackage (id, zephtor_client_version, "
        "zephtor_client_revision) VALUES (1, '17.1', 'a');"
        "INSERT INTO public.generic_genericdesktopclient (genericclient_ptr_id, upgrade_status, "
        "scheduled_for_upgrade, available_public_package_id) "
        "SELECT id, 1, 1, 1 FROM public.generic_genericclient");
    fleet.start();
    const auto isOffered = [&](int id) {
        return fleet.ask(kTls, "booster", fillText("ZTtk user_id=%1 model_version=1", id))
            .contains("\"available_client_version\": \"17.1\"");
    };
    const auto setStatus = [&](int status, const char* logLine) {
        fleet.database.run(fillText("UPDATE public.generic_genericdesktopclient SET upgrade_status "
                                    "= %1 WHERE genericclient_ptr_id < 103",
                                    status));
        return fleet.cyclesUntil([&] { return fleet.server->log().contains(logLine); });
    };
    EXPECT_TRUE(isOffered(101) && isOffered(102));
    EXPECT_FALSE(isOffered(103));
    EXPECT_TRUE(fleet.server->waitForLog("Client 103 waiting for batch slot (17.1:a: 2/2 active)"));
    EXPECT_TRUE(setStatus(6, "Client upgrade to 17.1:a paused: 2 clients failed (threshold: 2)"));
    EXPECT_FALSE(isOffered(103));
    EXPECT_TRUE(setStatus(4, "Client upgrade to 17.1:a resumed: 0 clients failed (threshold: 2)"));
    EXPECT_TRUE(isOffered(103));
}

TEST(DeviceReports, AReinstallIsDeliveredOnce)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    fleet.start();
    const QString file = "/usr/local/zephtor/ztxserver/Data Folder/REINSTALL/ZT101FR";
    const QString tickle = "ZTtk user_id=101 model_version=1";
    const QString oldStatus = "ZTss ucgId=101 param1=1 param3=1";
    for (const auto& [road, request, sign] : {std::tuple{kTls, tickle, "\"top_fs\": 20"},
                                              {kBus, tickle, "\"top_fs\": 20"},
                                              {kTls, oldStatus, "<chainFsId-1><ASCII><2><20>"}}) {
        fleet.publish(nats_subjects::kFilesetsReinstall,
                      R"({"requests": [{"client_id": 101, "fileset_id": 20}]})");
        ASSERT_TRUE(waitFor([&] { return QFile::exists(file); }));
        if (request == oldStatus)
            fleet.start();
        EXPECT_TRUE(has(fleet.ask(road, "one", request), sign));
        EXPECT_TRUE(waitFor([&] { return !QFile::exists(file); }));
        EXPECT_FALSE(has(fleet.ask(road, "one", request), sign));
    }
    fleet.ask(kTls, "one", "ZTss ucgId=101 param1=1 param2=77 param3=1 param4=65535");
    EXPECT_TRUE(has(fleet.ask(kTls, "one", tickle), "\"top_fs\": 77"));
}

TEST(DeviceReports, TheEndDoesNotWaitForAModelUpdateOrForEver)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    const auto other = ZT::DatabaseMgr::createConnection("other", false);
    fleet.start();
    ASSERT_TRUE(fleet.cyclesUntil([] { return true; }));
    {
        ZT::DatabaseTransaction update("update", other);
        ASSERT_TRUE(other->advisoryTransactionLock(zt_rest_server::MODEL_UPDATE_SYNC_KEY));
        fleet.server->signal(SIGINT);
        EXPECT_EQ(fleet.server->waitForEnd(), 0);
        EXPECT_FALSE(fleet.server->log().contains("ends without"));
    }
    fleet.start();
    ZT::DatabaseTransaction stuck("stuck", other);
    other->execute("LOCK TABLE admin.user");
    fleet.server->signal(SIGTERM);
    EXPECT_EQ(fleet.server->waitForEnd(60000), 0);
    EXPECT_TRUE(fleet.server->log().contains("ends without"));
}
