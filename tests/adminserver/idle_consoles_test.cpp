// Consoles that are connected and say nothing. The server cuts them off after 30 seconds, for which
// this program has to wait: everything else is looked at meanwhile.
#include "adminserver/admin_threads.h"
#include "support/admin_server.h"
#include "transport/frame.h"

using namespace gpb_server;

TEST(IdleConsoles, HoldUpNothing)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const QString key = server.openSession("anna");
    const auto idle = server.logOn(key);
    QElapsedTimer clock;
    clock.start();
    const auto slow = server.connect();   // sends its request in the smallest pieces,
    const auto slower = server.connect(); // and this one what comes after it
    AdminRequest request;
    request.set_requesttype(ZTS_ADMIN_REQUEST_PRE_LOGON_INFO);
    request.set_additionalbytes(1000);
    ASSERT_TRUE(writeProtobufMessage(request, slower->socket()));
    const auto sendOneByte = [&] {
        for (ConsoleClient* console : {slow.get(), slower.get()}) {
            console->socket().write("\0", 1);
            console->socket().waitForBytesWritten();
        }
    };
    sendOneByte();

    std::vector<std::unique_ptr<ConsoleClient>> others;
    for (int i = 3; i < 50; ++i)
        others.push_back(server.logOn(key));
    // The server still does its own work: it takes the events of the directory.
    TestDatabase& database = server.system.database;
    for (int round = 0; round < 2; ++round) {
        database.run("SELECT admin.atomic_upsert_admin_trigger_event_ldap_extract_insert()");
        EXPECT_TRUE(waitFor(
            [&] { return database.read("SELECT 1 FROM admin.admin_trigger_event").isEmpty(); }));
    }
    EXPECT_EQ(server.system.companion->requests("GET android/emm/ping_apps").size(), 1);
    sendOneByte();

    for (ConsoleClient* console : {idle.get(), slow.get(), slower.get()}) {
        EXPECT_TRUE(console->socket().waitForDisconnected(40000));
        EXPECT_NEAR(clock.elapsed(), 30000, 3000);
    }

    // Their session goes on.
    others.clear();
    for (int i = 0; i < 50; ++i) {
        others.push_back(server.connect(key));
        EXPECT_EQ(resultOf(others.back()->ask(ZTS_ADMIN_SERVER_STATUS)), admin_result::kDone);
    }

    clock.restart();
    server.process.signal(SIGTERM);
    EXPECT_EQ(server.process.waitForEnd(), 0);
    EXPECT_LT(clock.elapsed(), 10000);
    EXPECT_EQ(server.system.companion->requests("POST auth/api/v1/force_logout").size(), 2);
}

TEST(IdleConsoles, GiveWayToThoseThatWait)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const QString anna = server.openSession("anna");
    std::vector<std::unique_ptr<ConsoleClient>> idle;
    for (int i = 0; i < admin_threads::kMaxConsoles; ++i)
        idle.push_back(server.logOn(anna));
    // Silent ones that nobody knows, from another machine.
    std::vector<std::unique_ptr<QTcpSocket>> strangers;
    for (int i = 0; i < 100; ++i) {
        QTcpSocket& socket = *strangers.emplace_back(std::make_unique<QTcpSocket>());
        ASSERT_TRUE(socket.bind(QHostAddress("127.0.0.2")));
        socket.connectToHost(QHostAddress::LocalHost, 20016);
        ASSERT_TRUE(socket.waitForConnected());
    }
    QElapsedTimer clock;
    clock.start();
    const auto other = server.logOn(server.openSession("bert"));
    EXPECT_LT(clock.elapsed(), 10'000);
    EXPECT_EQ(resultOf(idle.back()->ask(ZTS_ADMIN_SERVER_STATUS)), admin_result::kDone);
    EXPECT_FALSE(idle.front()->ask(ZTS_ADMIN_SERVER_STATUS)) << "it has rested longest";
    EXPECT_EQ(resultOf(server.connect(anna)->ask(ZTS_ADMIN_SERVER_STATUS)), admin_result::kDone);
}
