// Who may speak for a client, and what one sender can do to the client server process.

#include "rest/rest_client.h"
#include "support/client_server.h"

// A running client server is approached with certificates of many kinds, over TLS and over the
// bus, and the id it logs on is compared with what the certificate allows. The table covers
// certificates with and without a database row, renewed, revoked and of boosters. The other tests
// change a certificate's standing while sessions are open, try to have an answer sent to one of
// the servers' own subjects, and send floods of notices and strangers. The last one lets a second
// process take over from the first.
TEST(Senders, SpeakForWhomTheirCertificateAllows)
{
    if (!inOwnFolders(Network::Own))
        return;
    // Not 0, because several cases have a row whose client is 0.
    constexpr int kNoRow = -1;
    const char* const client = ClientServer::kClientName;
    const char* const booster = ClientServer::kBoosterName;
    // The common name and the row can disagree. "added_again" has the name M102 and a row of
    // client 77, and may log on as 102; "renewed" has a name that fits no client, and its row lets
    // it in as 101. The two roads differ as well: "mdm_device" gets in over TLS but not over the
    // bus.
    const struct {
        const char* name;
        const char* commonName;
        const char* dnsName;
        int rowClient;
        int usage;
        bool isRevoked;
        QList<int> overTls; // for whom it may log on
        QList<int> overBus;
    } cases[] = {
        {"own", "M101", client, 101, 0, false, {101}, {101}},
        {"renewed", "other-name", client, 101, 0, false, {101}, {101}},
        {"added_again", "M102", client, 77, 0, false, {102}, {102}},
        {"without_client", "M102", client, 0, 0, false, {102}, {102}},
        {"deleted", "M9", nullptr, 0, 0, false, {}, {}},
        {"without_row", "M101", client, kNoRow, 0, false, {101}, {}},
        {"stranger", "M9", client, kNoRow, 0, false, {}, {}},
        {"older_device", "M9", nullptr, 101, 0, false, {101}, {101}},
        {"mdm_device", "M9", nullptr, 102, 1, false, {102}, {}},
        {"revoked", "M101", client, 101, 0, true, {}, {}},
        {"revoked_older", "M101", nullptr, 101, 0, true, {}, {}},
        {"revoked_booster", "B", booster, 0, 2, true, {}, {}},
        {"booster", "B", booster, kNoRow, 0, false, {101, 102}, {}},
        {"booster_with_row", "B", booster, 101, 0, false, {101, 102}, {101}},
        {"older_booster", "B", nullptr, kNoRow, 0, false, {101, 102}, {}},
        {"older_booster_with_row", "B", nullptr, 0, 2, false, {101, 102}, {}},
    };
    ClientServer server;
    server.addClient(101);
    server.addClient(102);
    for (const auto& c : cases) {
        server.issue(c.name, c.commonName, c.dnsName);
        if (c.rowClient != kNoRow)
            server.addRow(c.name, c.rowClient, c.usage, c.isRevoked);
    }
    server.start();
    for (const auto& c : cases) {
        // Each certificate tries both clients, so every case also shows for whom it is refused. 0
        // stands for a refused logon.
        for (const int id : {101, 102}) {
            SCOPED_TRACE(testing::Message() << c.name << " as " << id);
            EXPECT_EQ(server.logOnOverTls(c.name, id), c.overTls.contains(id) ? id : 0);
            EXPECT_EQ(server.logOnOverBus(c.name, id), c.overBus.contains(id) ? id : 0);
            const auto session = server.connect(c.name);
            // Being answered is less than being logged on: "stranger" gets an answer to ZBSI but
            // may log on for nobody, while a revoked certificate gets no answer at all.
            EXPECT_EQ(server.isAnswered(*session, "ZBSI"), !c.isRevoked);
            if (!c.isRevoked) {
                EXPECT_EQ(server.logOn(*session, id), c.overTls.contains(id) ? id : 0);
            }
        }
    }
}

TEST(Senders, AreJudgedByWhatHasBecomeOfTheirCertificate)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    server.addClient(101);
    for (const char* name : {"listed", "taken_away"}) {
        server.issue(name, "M101");
        server.addRow(name, 101);
    }
    server.issue("renewed", "other-name");
    server.issue("new", "M101");
    server.start();

    // Rows that no cycle has read, and that nobody has announced.
    server.addRow("new", 0);
    // Asked once, without waiting: the row has to be found at the time of the logon.
    EXPECT_EQ(server.logOnOverBus("new", 101), 101u);
    server.addRow("renewed", 101);
    // The name "other-name" doesn't lead to 101, so only the new row can let it in.
    EXPECT_TRUE(waitFor([&] { return server.logOnOverTls("renewed", 101) == 101; }));

    // Both sessions are open and answered before anything is revoked, so what follows is about
    // sessions that exist already.
    const auto listed = server.connect("listed"), takenAway = server.connect("taken_away");
    ASSERT_TRUE(server.isAnswered(*listed, "ZBSI") && server.isAnswered(*takenAway, "ZBSI"));
    server.system.runTestCa({"revoke", "listed"});
    server.bus.publish(nats_subjects::kCrlChanged, "{}");
    EXPECT_TRUE(waitFor([&] { return !server.isAnswered(*listed, "ZBHB"); }));
    EXPECT_EQ(listed->state(), QAbstractSocket::UnconnectedState);

    // The other session has to survive the first revocation. Without this check, a server that
    // drops everybody would pass.
    EXPECT_TRUE(server.isAnswered(*takenAway, "ZBHB"));
    // This revocation is only in the database, and the test CA knows nothing of it.
    server.database().run(
        "UPDATE ztauth_clientcertificate SET revocation_date = now() WHERE serial_number = " +
        server.serialOf("taken_away"));
    server.bus.publish(nats_subjects::kServerUpdateModelFinished, "{}"); // brings a cycle
    EXPECT_TRUE(waitFor([&] { return !server.isAnswered(*takenAway, "ZBHB"); }));
    EXPECT_EQ(server.logOnOverBus("taken_away", 101), 0u);
}

TEST(Senders, CannotMakeTheServerPublishForThem)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    server.start();
    BusPeer::Inbox pauses(server.bus, nats_subjects::kServerUpdateModelStarted);
    BusPeer::Inbox inbox = server.bus.inbox();
    // The reply subject is one that the servers themselves listen to. An answer sent there would
    // look like the beginning of a model update.
    server.ask("x", {}, pauses.subject);
    // Sent second, with an inbox that may be answered. Its answer shows that the server does
    // reply, so that an empty "pauses" means something.
    server.ask("x", {}, inbox.subject);
    ASSERT_TRUE(waitFor([&] { return inbox.next().has_value(); }));
    EXPECT_FALSE(pauses.next());
}

TEST(ModelUpdates, ThatEndAtOnceLeaveThePortsOpen)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    server.addClient(101);
    server.issue("own", "M101");
    server.start();
    // Each round sends 200 beginnings and a single end, which has to outweigh them all. The second
    // logon would catch ports that close only after the first.
    for (int round = 0; round < 20 && !HasFailure(); ++round) {
        for (int i = 0; i < 200; ++i)
            server.bus.publish(nats_subjects::kServerUpdateModelStarted, "{}");
        server.bus.publish(nats_subjects::kServerUpdateModelFinished, "{}");
        EXPECT_EQ(server.logOnOverTls("own", 101), 101u);
        EXPECT_EQ(server.logOnOverTls("own", 101), 101u);
    }
}

TEST(Senders, WhomNobodyKnowsFillNoLogAndKeepNoNewDeviceOut)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    server.addClient(101);
    server.issue("new", "M101");
    server.start();
    const auto complaints = [&] { return server.process->log().count("|FATAL|"); };
    const auto before = complaints();
    BusPeer::Inbox inbox = server.bus.inbox();
    // Each of the 3000 must get its answer, but they may add fewer than 100 complaints to the log.
    // At least one is needed, or the log would hide the flood.
    server.sendStrangers(3000, "x", inbox.subject);
    int refusals = 0;
    EXPECT_TRUE(waitFor([&] {
        while (inbox.next())
            ++refusals;
        return refusals == 3000;
    }));
    EXPECT_GT(complaints(), before);
    EXPECT_LT(complaints(), before + 100);
    // The row is added only after the flood, so the server can't have known this device before.
    server.addRow("new", 101);
    EXPECT_EQ(server.logOnOverBus("new", 101), 101u);
}

TEST(Restart, HasMetricsAlthoughThePredecessorWasStillThere)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    server.start();
    ServerProcess successor("-s");
    // The second process is waiting for the PID file while the first still runs. It has to get its
    // metrics going after that wait.
    ASSERT_TRUE(successor.waitForLog("Could not lock the PID file"));
    server.process->signal(SIGTERM);
    EXPECT_EQ(server.process->waitForEnd(), 0);
    ASSERT_TRUE(successor.waitForLog("now listening"));
    EXPECT_TRUE(RestClient::sendGet(QNetworkRequest(QUrl("http://127.0.0.1:21103/metrics")))
                    .body.contains("tcp_is_listening{namespace=\"zephtor_server\"} 1"));
}
