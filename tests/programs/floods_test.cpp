// How much memory devices can make the client server process hold.

#include "rest/rest_client.h"
#include "support/client_server.h"

#include <QDir>

#include <csignal>

#include <fcntl.h>

TEST(Senders, ShareOneBudgetForUnfinishedRequests)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    server.addClient(101);
    server.issue("own", "M101");
    server.start();
    const qint64 before = peakMemoryMiB(*server.process);
    const QByteArray piece(1 << 20, 'x');
    for (int round = 1; round <= 2; ++round) {
        std::vector<std::unique_ptr<QSslSocket>> flood;
        for (int i = 0; i < 132; ++i) {
            flood.push_back(server.connect("own", 20019));
            flood.back()->write(requestBytes("Z2BL").replace(24, 4, "\0\x40\0\0", 4));
            flood.back()->waitForBytesWritten();
        }
        ASSERT_TRUE(waitFor([&] {
            return server.process->log().count("other requests leave no room") == 4 * round;
        }));
        for (const auto& socket : flood) {
            for (int i = 0; i < 3 && socket->state() == QAbstractSocket::ConnectedState; ++i) {
                socket->write(piece);
                while (socket->bytesToWrite() + socket->encryptedBytesToWrite() > 0 &&
                       socket->waitForBytesWritten()) {
                }
            }
        }
        EXPECT_EQ(server.logOnOverTls("own", 101), 101u);
        // The allocator rounds each piece of a socket's buffer up by a quarter.
        EXPECT_LT(peakMemoryMiB(*server.process) - before, 512 * 5 / 4 + 48) << round;
        for (const auto& socket : flood)
            socket->disconnectFromHost();
        ASSERT_TRUE(waitFor([] {
            return RestClient::sendGet(QNetworkRequest(QUrl("http://127.0.0.1:21103/metrics")))
                .body.contains("tcp_active_connections{namespace=\"zephtor_server\"} 0");
        }));
    }
}

TEST(Senders, ShareOneBudgetOnTheBus)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    server.addClient(101);
    server.issue("own", "M101");
    server.addRow("own", 101);
    server.start();
    const QByteArray tickle =
        requestBytes("ZTtk", 0, "\x08\x65\x10\x01") + QByteArray(1'000'000, 'x');
    const msg::Headers proof = server.proof("own", tickle);
    const QString folder = "/usr/local/zephtor/ztxserver/Data Folder/REINSTALL";
    ASSERT_TRUE(QDir().mkpath(folder));
    std::signal(SIGIO, SIG_IGN);
    const qint64 before = peakMemoryMiB(*server.process);
    for (int round = 1; round <= 2; ++round) {
        // Like a disk that hangs: whoever opens the client's file waits for the end of this lease.
        QFile file(folder + "/ZT101FR");
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        ASSERT_EQ(fcntl(file.handle(), F_SETLEASE, F_WRLCK), 0);
        BusPeer::Inbox inbox = server.bus.inbox();
        int answered = 0, refused = 0;
        const auto comeBack = [&](int count) {
            return waitFor([&] {
                while (const auto answer = inbox.next())
                    ++(answer->isEmpty() ? refused : answered);
                return answered + refused >= count;
            });
        };
        // Each counts twice, so 33 fit. Not faster than they are refused: the library drops them.
        for (int sent = 20; sent <= 200; sent += 20) {
            for (int i = 0; i < 20; ++i)
                server.ask(tickle, proof, inbox.subject);
            ASSERT_TRUE(comeBack(sent - 33));
        }
        EXPECT_EQ(server.logOnOverTls("own", 101), 101u);
        file.remove();
        EXPECT_EQ(server.logOnOverBus("own", 101), 101u);
        EXPECT_TRUE(comeBack(200));
        EXPECT_GT(refused, answered);
        EXPECT_GT(answered, 0);
        EXPECT_LT(peakMemoryMiB(*server.process) - before, 64 + 80) << round;
    }
}
