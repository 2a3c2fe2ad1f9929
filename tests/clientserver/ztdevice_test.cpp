// The command-line device against a server with both roads.

#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "clientserver/dispatch.h"
#include "messaging/server_message_security.h"
#include "runtime/db/transaction.h"
#include "runtime/names/nats_subjects.h"
#include "support/database.h"
#include "support/locations.h"
#include "support/nats_server.h"
#include "support/tls_server.h"
#include "transport/trust/certificates.h"
#include "transport/trust/serial_number.h"

#include <gtest/gtest.h>

using namespace msg::nats;

namespace {

// Runs the built ztdevice program as a separate process against a server that lives in the test.
// Both sides take their certificates from one TestCa, and the server knows the clients through the
// singleton ServerDBCache, which addClients() fills with one cycle.
class DeviceTool : public testing::Test {
protected:
    // Two clients with certificates of this CA.
    void addClients(TestCa& issuer)
    {
        // Has to be set first, since addClient() reads the certificates from it.
        ca = &issuer;
        setPrefs({});
        addClient(101, "Lab-1", "device");
        addClient(102, "Lab-2", "console");
        ZT::DatabaseTransaction transaction("test", database.connection());
        auto cycle = ServerDBCache::instance().syncData();
        transaction.commit();
        cycle.committed();
    }

    void addClient(int id, const char* name, const QString& certificate)
    {
        // One number serves as the id in all three tables. The machine ID is made from the
        // certificate's name, for example test-device, and a logon has to bring exactly that.
        database.run(
            QString("INSERT INTO admin.user (id, ucg_id, name, unique_machine_id, platform, state, "
                    "new_user_flag) VALUES (%1, %1, '%2', 'test-%3', 'L', 0, 0);"
                    "INSERT INTO public.generic_genericclient (id, zephtor_id) VALUES (%1, %1);"
                    "INSERT INTO public.ztauth_clientcertificate (client_id, serial_number, "
                    "pem_data) VALUES (%1, %4, '%5')")
                .arg(QString::number(id), name, certificate,
                     decimalSerialNumber(ca->certificate(certificate)),
                     QString(ca->read(certificate + ".crt"))));
    }

    // What the tool prints; empty when it gets no answer.
    QByteArray run(const QStringList& road, const QStringList& request,
                   const QString& identity = "device", const char* seconds = "10")
    {
        QProcess tool;
        tool.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        // The road and the options come before the requests, which are the rest of the command
        // line.
        tool.start(buildPath("bin/ztdevice"),
                   road +
                       QStringList{"--timeout", seconds, "--identity", ca->path(identity), "--ca",
                                   ca->path("ca_for_clients.crt")} +
                       request);
        EXPECT_TRUE(waitFor([&] { return tool.state() == QProcess::NotRunning; }));
        return tool.exitCode() == 0 ? tool.readAllStandardOutput() : QByteArray();
    }
    // Some requests are refused by never being answered.
    bool isRefused(const QStringList& road, const QStringList& request)
    {
        // A request without an answer lasts until the timeout, so one second is used instead of
        // ten. Any other failure looks the same, which is why the tests also send requests that
        // succeed over the same road.
        return run(road, request, "device", "1").isEmpty();
    }

    static QStringList logon(const QString& name, const QString& machineId)
    {
        return {"Z2BL", "client_name=" + name, "fingerprint=" + machineId, "root_free_space=1"};
    }

    TestDatabase database;
    TestCa* ca = nullptr;
};

} // namespace

TEST_F(DeviceTool, LogsOnOverTheMessageBus)
{
    NatsServer bus;
    addClients(bus.ca());
    const auto controller = bus.connect();
    controller->setSecurityHandler(
        std::make_unique<ServerMessageSecurityHandler>(controller.get()));
    const auto service = serveClientRequests(*controller);
    // Clients get the server's public key from the key-value store, so it has to be there before
    // the first run.
    storePublicKeyInKVStore(*controller->createKeyValueWriter(nats_bucket::kName),
                            ca->read("nats_server.key"));
    const QString address = QString("localhost:%1").arg(bus.port());

    // The same request with and without a signature: only the signed one is answered.
    EXPECT_TRUE(run({"--nats", address, "--signed"}, {"ZKCL"}).contains("Utilities"));
    EXPECT_TRUE(isRefused({"--nats", address, "--unsigned"}, {"ZKCL"}));
    EXPECT_TRUE(isRefused({"--nats", address}, {"ZBHB"}));
    const QByteArray answer = run({"--nats", address}, logon("Lab-1", "test-device"));
    EXPECT_TRUE(answer.contains("\"last_user_id\": 101")) << answer.toStdString();
    // Name and machine ID belong together here, but the certificate is that of Lab-1. The next run
    // differs only in the identity and succeeds.
    EXPECT_TRUE(isRefused({"--nats", address}, logon("Lab-2", "test-console")));
    EXPECT_TRUE(run({"--nats", address}, logon("Lab-2", "test-console"), "console")
                    .contains("\"last_user_id\": 102"));
}

TEST_F(DeviceTool, LogsOnOverTls)
{
    const TlsServer server([](ZT::SslSocket*& socket) { serverHandleRequest(socket); });
    addClients(TlsServer::ca());
    const QStringList road{"--tls", QString("localhost:%1").arg(server.port())};
    // Two requests go in one run, and the output has to contain both answers.
    const QByteArray answer = run(road, logon("Lab-1", "test-device") + QStringList("ZKCL"));
    EXPECT_TRUE(answer.contains("\"last_user_id\": 101")) << answer.toStdString();
    EXPECT_TRUE(answer.contains("Utilities")) << answer.toStdString();
    EXPECT_TRUE(isRefused(road, logon("Lab-2", "test-console")));
    EXPECT_TRUE(run(road, {"ZBSI", "ZBHB", "ZTBg"}).contains("numFilesServed"));
}
