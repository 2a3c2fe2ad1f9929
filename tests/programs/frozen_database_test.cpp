// The client server process while its database doesn't answer.

#include "rest/rest_client.h"
#include "runtime/process/process_end.h"
#include "support/client_server.h"

#include <QScopeGuard>

namespace {

// Everything passes its pooler.
void signalDatabase(const DatabaseServer& server, int number)
{
    // SIGSTOP halts the pooler without closing its sockets: connections stay open and queries get
    // no answer, where a killed pooler would make them fail at once. SIGCONT lets it go on from
    // there.
    kill(readFileContents(server.folder() + "/pooler.pid").trimmed().toInt(), number);
}

bool isAccepting()
{
    return RestClient::sendGet(QNetworkRequest(QUrl("http://127.0.0.1:21103/metrics")))
        .body.contains("tcp_is_listening{namespace=\"zephtor_server\"} 1");
}

} // namespace

TEST(FrozenDatabase, KeepsNoKnownDeviceOut)
{
    if (!inOwnFolders(Network::Own))
        return;
    DatabaseServer database;
    ClientServer server(&database);
    for (const int id : {101, 102}) {
        server.addClient(id);
        server.issue(QString::number(id), "M" + QString::number(id));
        server.addRow(QString::number(id), id);
    }
    server.start();
    // Peak memory doesn't fall again, so this value and the one read near the end cover all that
    // happens between them.
    const qint64 memory = peakMemoryMiB(*server.process);
    const auto session = server.connect("102");
    ASSERT_TRUE(server.isAnswered(*session, "ZBSI"));

    signalDatabase(database, SIGSTOP);
    // Declared after the database and the server, the guard runs before either is destroyed, so
    // both are torn down with a pooler that answers again.
    const auto thaw = qScopeGuard([&] { signalDatabase(database, SIGCONT); });
    const QDeadlineTimer longerThanAPeriod(32'000);
    server.bus.publish(nats_subjects::kServerUpdateModelFinished, "{}"); // a cycle at once
    // Ten rounds of 20 messages with 1,000,000 bytes each make 200 MB, well above the 100 MiB of
    // growth allowed below. A server that kept them until the database answers would be noticed.
    for (int i = 0; i < 10; ++i) {
        server.sendStrangers(20, QByteArray(1'000'000, 'x'), "_INBOX.nobody");
        EXPECT_EQ(server.logOnOverBus("101", 101), 101u);
    }
    while (!longerThanAPeriod.hasExpired() && !HasFailure()) {
        server.sendStrangers(100, "x", "_INBOX.nobody");
        // The name 102 may not log on as 101 and gets 0, while 101 gets its own number. With both
        // in each round, a server that refuses everybody fails here, and so does one that lets
        // everybody in.
        EXPECT_EQ(server.logOnOverTls("102", 101), 0u);
        EXPECT_EQ(server.logOnOverBus("102", 101), 0u);
        EXPECT_EQ(server.logOnOverTls("101", 101), 101u);
        EXPECT_EQ(server.logOnOverBus("101", 101), 101u);
        QThread::msleep(500);
    }
    EXPECT_LT(peakMemoryMiB(*server.process) - memory, 100);

    // The main thread still waits.
    server.bus.publish(nats_subjects::kServerUpdateModelStarted, "{}");
    EXPECT_TRUE(waitFor([] { return !isAccepting(); }));
    server.bus.publish(nats_subjects::kServerUpdateModelFinished, "{}");
    EXPECT_TRUE(waitFor(isAccepting));
    server.system.runTestCa({"revoke", "102"});
    server.bus.publish(nats_subjects::kCrlChanged, "{}");
    EXPECT_TRUE(waitFor([&] { return !server.isAnswered(*session, "ZBHB"); }));
}

// It went during an update of the model.
TEST(AbsentDatabase, KeepsNoPortClosed)
{
    if (!inOwnFolders(Network::Own))
        return;
    DatabaseServer database;
    ClientServer server(&database);
    server.start();
    server.bus.publish(nats_subjects::kServerUpdateModelStarted, "{}");
    EXPECT_TRUE(waitFor([] { return !isAccepting(); }));
    database.stopPooler();
    // No notice of a finished update was sent, so the server has to open its port by itself.
    EXPECT_TRUE(waitFor(isAccepting, 120'000));
    database.startPooler();
}

TEST(AbsentDatabase, IsNotTriedAgainOnceTheEndWasAskedFor)
{
    if (!inOwnFolders(Network::Own))
        return;
    DatabaseServer database;
    ClientServer server(&database);
    server.start();
    database.stopPooler();
    server.bus.publish(nats_subjects::kServerUpdateModelFinished, "{}");
    EXPECT_TRUE(server.process->waitForLog("retries left 9", 60'000));
    server.process->signal(SIGTERM);
    EXPECT_EQ(server.process->waitForEnd(), kGaveUpExitCode);
    // The space after the 1 keeps "retries left 10" from matching. Without this line a countdown
    // that ran on to its end after the signal would pass too.
    EXPECT_FALSE(server.process->log().contains("retries left 1 "));
    database.startPooler();
}
