#include "messaging/messaging_controller.h"
#include "runtime/names/nats_subjects.h"
#include "support/whole_system.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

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

TEST(WholeSystem, TheClientServerGoesOnAfterItsDatabaseWasAway)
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
    const auto notifier = std::make_unique<msg::nats::MessagingController>(nullptr);
    msg::nats::loadNatsConfiguration(*notifier, "test");
    ASSERT_TRUE(waitFor([&] { return notifier->isConnected(); }));
    system.database.run("INSERT INTO admin.preferences (id, bandwidth_limit) VALUES (1, 77)");
    notifier->publish({nats_subjects::kServerUpdateModelFinished, "{}", nullptr, 0});
    EXPECT_TRUE(server.waitForLog("New Per-Client Bandwidth preference received; gMaxKBps = 77"));

    server.signal(SIGQUIT);
    EXPECT_EQ(server.waitForEnd(), 100);
}
