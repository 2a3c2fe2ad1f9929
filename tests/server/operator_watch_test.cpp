/*
 * Lets a server certificate go from plenty of time to a few days and follows what the operator is
 * told through gauges and log warnings. A companion plays the web application and shows the same
 * certificate as the server at first. The steps build on each other: each leaves the files, the
 * configured port and the log as the next one needs them.
 */
#include "server/operator_watch.h"

#include "rest/django_service.h"
#include "rest/inventory_client.h"
#include "runtime/host/files.h"
#include "runtime/metrics.h"
#include "runtime/paths.h"
#include "support/captured_log.h"
#include "support/companion.h"
#include "support/own_folders.h"
#include "support/test_ca.h"
#include "support/wait_for.h"
#include "transport/trust/server_identity.h"

namespace {

// The same name for both.
void install(const TestCa& ca, const QString& name)
{
    // Overwrites the certificate and then its key in place, so a running watcher finds the new
    // pair under the old paths. An assertion that fails here leaves this function only, and the
    // test goes on.
    QDir().mkpath(certificatesPath());
    for (const auto& [path, suffix] :
         {std::pair{serverCertificatePath(), ".crt"}, {serverKeyPath(), ".key"}}) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(ca.read(name + suffix));
    }
}

} // namespace

TEST(OperatorWatch, WarnsBeforeACertificateKeepsAnybodyOut)
{
    // The test overwrites the server's certificate and key at their configured paths, so it goes
    // on only where inOwnFolders() agrees.
    if (!inOwnFolders())
        return;
    TestCa ca;
    // 400 days are far from a warning. Of 12 days the last has already begun when it is looked at,
    // so 11 are reported below.
    for (const auto& [name, days] : {std::pair{"old", "--days=400"}, {"new", "--days=12"}})
        ca.run({"issue", name, "--san=DNS:localhost", days});
    install(ca, "old");
    // The web application shows the same one, and nobody trusts its CA.
    TestCa ofWebApplication;
    // QFile::copy() doesn't overwrite, so the companion's own files have to go first.
    for (const char* suffix : {".crt", ".key"})
        ASSERT_TRUE(QFile::remove(ofWebApplication.path(QString("server") + suffix)) &&
                    QFile::copy(ca.path(QString("old") + suffix),
                                ofWebApplication.path(QString("server") + suffix)));
    const Companion webApplication(ofWebApplication.folder());
    ZT::DjangoService::instance().configure("localhost", webApplication.port(), "", false);
    InventoryClient::instance().configure("localhost", webApplication.port(), "", true);

    const CapturedLog log;
    QObject owner;
    new ServerIdentityFiles(serverCertificatePath(), serverKeyPath(), &owner);
    watchForOperator(&owner);
    // A gauge with the same name and label reads what the watcher has set.
    const Monitoring::Gauge days("certificate_days_left", "", {{"file", "server.crt"}});
    EXPECT_TRUE(waitFor([&] { return days.value() > 390; }));
    const Monitoring::Gauge isOnline("web_application_is_online", "");
    EXPECT_TRUE(waitFor([&] { return isOnline.value() == 1; }));
    EXPECT_EQ(log.count("WARN"), 0) << log.text().constData();

    // Only where consoles log on nobody answers.
    for (const auto& [port, value] : {std::pair{1, 0}, {webApplication.port(), 1}}) {
        // Nobody answers on port 1, so the gauge drops to 0, and the companion's port brings it
        // back to 1. The heartbeat is sent by hand on each try, which saves waiting for its timer.
        ZT::DjangoService::instance().configure("localhost", port, "", false);
        EXPECT_TRUE(waitFor([&] {
            emit ZT::DjangoService::instance().startHeartBeat();
            return isOnline.value() == value;
        }));
    }

    // Only the server gets the new pair. The companion still shows the old one, which brings the
    // first warning.
    install(ca, "new");
    EXPECT_TRUE(waitFor([&] { return log.count("doesn't show the new one") == 1; }));
    EXPECT_TRUE(waitFor([&] { return log.count("server.crt expires in 11 days") == 1; }));
    EXPECT_LT(days.value(), 13);

    // Without its key it keeps nobody from being kept out.
    for (const QString& path : {serverCertificatePath(), natsServerCertificatePath()}) {
        // The key still belongs to the new certificate, so the old one, with its 400 days, must
        // not raise the number for server.crt.
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(ca.read("old.crt"));
    }
    QObject next;
    watchForOperator(&next); // looks at once
    const Monitoring::Gauge natsDays("certificate_days_left", "", {{"file", "nats_server.crt"}});
    EXPECT_TRUE(waitFor([&] { return natsDays.value() > 390; }));
    EXPECT_LT(days.value(), 13);
}
