// Consoles that are connected and say nothing. The server cuts them off after 30 seconds, for which
// this program has to wait: everything else is looked at meanwhile.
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
