// Devices check in and report, in the whole system.

#include "proto/messages.h"
#include "support/reporting_fleet.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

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

TEST(DeviceReports, ThatAreDamagedOrTooLargeGetNoAnswer)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    fleet.start();
    const auto payload = [&](const char* name, const QByteArray& bytes) {
        QFile file(fleet.certificates() + "/" + name);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size());
        return " ucgId=101 payload=@" + file.fileName();
    };
    const QString damaged = payload("damaged", "\xff\xff");
    gpb_client::FilesetStatusList endless;
    for (quint32 revision = 1; revision < 100'000; ++revision)
        endless.add_filesetstatus()->set_fs_revision_id(revision);
    // Valid, with a field that nobody knows.
    const QString padded =
        payload("padded", "\x08\x65\x10\x01" + QByteArray("\x78\x01").repeated(40'000));
    const struct {
        QStringList road;
        QString request;
        const char* why;
    } cases[] = {
        {kTls, "ZTtk" + damaged, "Error parsing logon message received from a device"},
        {kBus, "ZTtk" + damaged, "Error parsing logon message received from a device"},
        {kTls, "fsV2" + damaged, "could not parse message"},
        {kBus, "fsV2" + damaged, "could not parse message"},
        {kBus, "ZTtk param3=9" + payload("empty", ""), "expected 9 bytes, got 0"},
        {kBus, "ssV2 ucgId=101 param1=9", "less has arrived than was announced"},
        {kBus, "fsV2 ucgId=101 param1=9", "less has arrived than was announced"},
        {kTls, "ZTtk" + padded, "Illegal tickle message"},
        {kTls, "Z2BL" + padded, "Illegal logon message"},
        {kTls, "ZTgr" + padded, "Illegal restrictions request"},
        {kTls, "fsV2" + payload("endless", serializeToByteArray(endless)),
         "it has too many entries"},
    };
    for (const auto& c : cases)
        EXPECT_TRUE(fleet.isRefused(c.road, "one", c.request, c.why)) << qPrintable(c.request);
    for (const QStringList& road : {kTls, kBus})
        EXPECT_TRUE(has(fleet.ask(road, "one", "ssV2" + damaged), "status record ssV2"));
    EXPECT_EQ(fleet.server->log().count("error: could not parse message"), 2);
    EXPECT_TRUE(fleet.comesTo(kStatuses, ""));
}
