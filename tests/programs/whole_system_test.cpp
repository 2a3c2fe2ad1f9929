#include "messaging/messaging_controller.h"
#include "rest/rest_client.h"
#include "runtime/names/nats_subjects.h"
#include "support/whole_system.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QTcpServer>
#include <QTcpSocket>

#include <gtest/gtest.h>

TEST(WholeSystem, TheAdminServerFindsEverythingItNeeds)
{
    if (!inOwnFolders(Network::Own))
        return;
    WholeSystem system;
    ServerProcess admin("-a");
    EXPECT_TRUE(admin.waitForLog("Update SSL Server certificate"));
    EXPECT_TRUE(admin.waitForLog("Successfully connected to NATS"));
    system.stopMessageBus();
    EXPECT_TRUE(admin.waitForLog("Not connected. Will retry"));
    admin.signal(SIGTERM);
    EXPECT_EQ(admin.waitForEnd(), 0);
}

namespace {

const char* const kServing = "ZT Server Process: now listening";

bool isListening(quint16 port)
{
    QTcpSocket socket;
    socket.connectToHost(QHostAddress::LocalHost, port);
    return socket.waitForConnected(1000);
}

std::unique_ptr<msg::nats::MessagingController> connectedNotifier()
{
    auto notifier = std::make_unique<msg::nats::MessagingController>(nullptr);
    msg::nats::loadNatsConfiguration(*notifier, "test");
    EXPECT_TRUE(waitFor([&] { return notifier->isConnected(); }));
    return notifier;
}

} // namespace

TEST(WholeSystem, TheClientServerOpensNoPortBeforeTheInventoryServiceAnswers)
{
    if (!inOwnFolders(Network::Own))
        return;
    WholeSystem system;
    system.companion->stop();
    {
        ServerProcess server("-s");
        ASSERT_TRUE(server.waitForLog("Waiting for inventory server to be available..."));
        EXPECT_FALSE(isListening(20017));
        EXPECT_TRUE(RestClient::sendGet(QNetworkRequest(QUrl("http://127.0.0.1:21103/metrics")))
                        .body.contains("tcp_is_listening{namespace=\"zephtor_server\"} 0"));
        server.signal(SIGTERM);
        EXPECT_EQ(server.waitForEnd(), 0);
    }
    ServerProcess server("-s");
    ASSERT_TRUE(server.waitForLog("Connecting to inventory server"));
    system.companion->start();
    ASSERT_TRUE(server.waitForLog(kServing));
    EXPECT_TRUE(isListening(20017));
    EXPECT_TRUE(isListening(20019));
    server.signal(SIGTERM);
    EXPECT_EQ(server.waitForEnd(), 0);
}

TEST(WholeSystem, TheClientServerNeedsOnlyItsNormalPort)
{
    if (!inOwnFolders(Network::Own))
        return;
    WholeSystem system;
    QTcpServer other;
    ASSERT_TRUE(other.listen(QHostAddress::Any, 20017));
    {
        ServerProcess server("-s");
        EXPECT_EQ(server.waitForEnd(), 10);
    }
    other.close();
    ASSERT_TRUE(other.listen(QHostAddress::Any, 20019));
    ServerProcess server("-s");
    EXPECT_TRUE(server.waitForLog("now listening"));
    EXPECT_TRUE(server.log().contains("Can't listen on port 20019"));
    EXPECT_TRUE(isListening(20017));
}

TEST(WholeSystem, TheClientServerKnowsWhoIsRevokedBeforeItListens)
{
    if (!inOwnFolders(Network::Own))
        return;
    WholeSystem system;
    system.companion->change("GET crl/*", {{"delay", 2}});
    ServerProcess server("-s");
    ASSERT_TRUE(server.waitForLog(kServing));
    const QByteArray start = server.log();
    EXPECT_TRUE(start.left(start.indexOf(kServing)).contains("CRL(s) updated"));
    EXPECT_TRUE(waitFor([&] { return !system.companion->requests("GET api/health*").empty(); }));

    // A service that doesn't answer doesn't keep the process from ending.
    system.companion->change("GET crl/*", {{"delay", 60}});
    const auto lists = [&] { return system.companion->requests("GET crl/*").size(); };
    const auto before = lists();
    const auto notifier = connectedNotifier();
    notifier->publish({nats_subjects::kCrlChanged, "{}", nullptr, 0});
    ASSERT_TRUE(waitFor([&] { return lists() > before; }));
    server.signal(SIGTERM);
    EXPECT_EQ(server.waitForEnd(10000), 0);
}

TEST(WholeSystem, TheClientServerGoesOnAfterDatabaseAndMessageBusWereAway)
{
    if (!inOwnFolders(Network::Own))
        return;
    WholeSystem system;
    ServerProcess server("-s");
    ASSERT_TRUE(server.waitForLog(kServing));
    // Devices can encrypt from here on.
    EXPECT_TRUE(server.waitForLog("public key for client request/reply stored in K/V bucket"));
    system.database.killConnections();
    // A changed model makes the next second's checks exchange data.
    const auto notifier = connectedNotifier();
    system.database.run("INSERT INTO admin.preferences (id, bandwidth_limit) VALUES (1, 77)");
    notifier->publish({nats_subjects::kServerUpdateModelFinished, "{}", nullptr, 0});
    EXPECT_TRUE(server.waitForLog("New Per-Client Bandwidth preference received; gMaxKBps = 77"));

    // Nobody could tell it of revocations and new fields while the message bus was away.
    const auto refreshed = [&] { return server.log().count("CRL(s) updated"); };
    const auto described = [&] {
        return system.companion->requests("GET inv/api/v1/component/").size();
    };
    system.stopMessageBus();
    ASSERT_TRUE(server.waitForLog("Not connected. Will retry"));
    const auto refreshedBefore = refreshed();
    const auto describedBefore = described();
    system.startMessageBus();
    EXPECT_TRUE(
        waitFor([&] { return refreshed() > refreshedBefore && described() > describedBefore; }));

    server.signal(SIGQUIT);
    EXPECT_EQ(server.waitForEnd(), 100);
}
