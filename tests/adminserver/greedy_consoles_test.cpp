// What consoles can make the admin server process hold.
#include "adminserver/admin_threads.h"
#include "rest/rest_client.h"
#include "support/admin_server.h"
#include "support/client_server.h"
#include "support/filesets.h"
#include "transport/frame.h"

using namespace admin_result;
using namespace gpb_server;

namespace {

// A server, and consoles that announce 256 MiB each, for what may be so large.
struct GreedySystem {
    AdminServer server;
    const QString key = server.openSessionWithAllKeys("anna");
    std::vector<std::unique_ptr<ConsoleClient>> greedy;

    GreedySystem() { server.logOn(key); } // the session outlasts its connection

    void announce()
    {
        AdminRequest request;
        request.set_requesttype(ZTS_SET_FILESET_PROPERTIES);
        request.set_adminkeyvalue(key.toStdString());
        request.set_additionalbytes(256 << 20);
        for (int i = 0; i < 4; ++i) {
            greedy.push_back(server.connect());
            ASSERT_TRUE(writeProtobufMessage(request, greedy.back()->socket()));
        }
    }
};

} // namespace

TEST(GreedyConsoles, ShareOneBudgetAndCannotKeepItByTrickling)
{
    if (!inOwnFolders(Network::Own))
        return;
    GreedySystem system;
    auto& [server, key, greedy] = system;
    system.announce();
    const auto dropRefused = [&] {
        std::erase_if(greedy, [](const auto& console) {
            AdminAnswer answer;
            if (readFramedProtobufMessage(console->socket(), answer, kDontWait) !=
                FrameResult::Complete)
                return false;
            EXPECT_EQ(answer.result(), kIllegalRequest);
            return true;
        });
        return greedy.size();
    };
    ASSERT_TRUE(waitFor([&] { return dropRefused() == 2; }));
    EXPECT_EQ(
        resultOf(server.logOn(key)->ask(ZTS_ADMIN_SERVER_STATUS, {}, QByteArray(64 << 10, 'x'))),
        kDone);

    EXPECT_TRUE(waitFor(
        [&] {
            for (const auto& console : greedy)
                console->socket().write("x");
            QThread::msleep(200);
            return dropRefused() == 0;
        },
        60'000));
    EXPECT_TRUE(waitFor([&] {
        const auto answer =
            server.logOn(key)->ask(ZTS_ADMIN_SERVER_STATUS, {}, QByteArray(1 << 20, 'x'));
        return answer && answer->result() == kDone;
    }));
}

TEST(GreedyConsoles, AreNotThoseOnASlowLine)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const QString key = server.openSession("bert");
    server.logOn(key);
    const auto console = server.connect();
    AdminRequest request;
    request.set_requesttype(ZTS_ADMIN_SERVER_STATUS);
    request.set_adminkeyvalue(key.toStdString());
    request.set_additionalbytes(200 << 10);
    ASSERT_TRUE(writeProtobufMessage(request, console->socket()));
    for (int i = 0; i < 40; ++i) {
        console->socket().write(QByteArray(5 << 10, 'x'));
        console->socket().waitForBytesWritten();
        QThread::msleep(850);
    }
    AdminAnswer answer;
    ASSERT_EQ(readFramedProtobufMessage(console->socket(), answer, kIoTimeoutMs),
              FrameResult::Complete);
    EXPECT_EQ(answer.result(), kDone);
}

TEST(GreedyConsoles, TakeNoMoreMemoryThanTheBudget)
{
    if (!inOwnFolders(Network::Own))
        return;
    GreedySystem system;
    auto& [server, key, greedy] = system;
    const qint64 before = peakMemoryMiB(server.process);
    const QByteArray piece(1 << 20, 'x');
    for (int round = 1; round <= 2; ++round) {
        system.announce();
        const auto rejected = [&](int count) {
            return waitFor([&] { return server.process.log().count("request rejected") == count; });
        };
        ASSERT_TRUE(rejected(4 * round - 2));
        for (int i = 0; i < 255; ++i) {
            for (const auto& console : greedy) {
                QSslSocket& socket = console->socket();
                if (socket.state() == QAbstractSocket::ConnectedState)
                    socket.write(piece);
                while (socket.bytesToWrite() + socket.encryptedBytesToWrite() > 0 &&
                       socket.waitForBytesWritten()) {
                }
            }
        }
        EXPECT_EQ(resultOf(server.logOn(key)->ask(ZTS_ADMIN_SERVER_STATUS)), kDone);
        EXPECT_LT(peakMemoryMiB(server.process) - before, 512 + 64) << round;
        greedy.clear();
        ASSERT_TRUE(rejected(4 * round));
        // Their shares come back when their threads have let go.
        ASSERT_TRUE(waitFor([&] {
            return RestClient::sendGet(QNetworkRequest(QUrl("http://127.0.0.1:21102/metrics")))
                .body.contains("tcp_active_connections{namespace=\"zephtor_admin\"} 0");
        }));
    }
}

TEST(GreedyConsoles, SendNoMoreThanTheirRequestNeedsNorWhatGrowsWithoutEnd)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const QString key = server.openSessionWithAllKeys("anna");
    const auto result = [&](AdminRequestType code, const QByteArray& data) {
        return resultOf(server.logOn(key)->ask(code, {7, 1}, data));
    };
    const QByteArray unknownFields("\x78\x01", 2);
    const qint64 before = peakMemoryMiB(server.process);
    EXPECT_EQ(result(ZTS_ADMIN_TEXT_SEARCH, unknownFields.repeated((1 << 19) + 1)),
              kIllegalRequest);
    EXPECT_EQ(result(ZTS_ADMIN_TEXT_SEARCH, unknownFields.repeated(1 << 10)), kDone);
    // Servers without a name: two bytes become a hundred and more.
    EXPECT_EQ(result(ZTS_NEW_USERS, QByteArray("\x0a\0", 2).repeated(16 << 20)), kIllegalRequest);
    EXPECT_LT(peakMemoryMiB(server.process) - before, 200);
}

TEST(GreedyConsoles, ReadLargeLogsWithoutHoldingThemInMemory)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const QString key = server.openSession("bert");
    constexpr qint64 kSize = 64 << 20;
    writeFork(logFolderPath() + "/ztxserver.log", "the log");
    ASSERT_TRUE(QFile::resize(logFolderPath() + "/ztxserver.log", kSize));
    const qint64 before = peakMemoryMiB(server.process);
    std::vector<std::unique_ptr<ConsoleClient>> readers;
    for (int i = 0; i < 16; ++i) {
        readers.push_back(server.logOn(key));
        readers.back()->socket().setReadBufferSize(4096);
        ASSERT_TRUE(readers.back()->send(ZTS_ADMIN_GET_LOGFILE, {0, 0}));
    }
    for (const auto& reader : readers)
        ASSERT_TRUE(waitForAvailable(reader->socket(), 4096, 60'000));
    EXPECT_EQ(resultOf(server.logOn(key)->ask(ZTS_ADMIN_SERVER_STATUS)), kDone);
    EXPECT_LT(peakMemoryMiB(server.process) - before, 64);
}

TEST(GreedyConsoles, OfOneAdministratorLeaveThreadsToTheOthers)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const QString anna = server.openSession("anna");
    AdminRequest request; // whose data don't come
    request.set_requesttype(ZTS_GET_FILE_INFO_MULTI);
    request.set_adminkeyvalue(anna.toStdString());
    request.set_additionalbytes(1000);
    std::vector<std::unique_ptr<ConsoleClient>> greedy;
    for (int i = 0; i < admin_threads::kMaxConsoles; ++i) {
        greedy.push_back(server.logOn(anna));
        ASSERT_TRUE(writeProtobufMessage(request, greedy.back()->socket()));
    }
    QElapsedTimer clock;
    clock.start();
    const auto other = server.logOn(server.openSession("bert"));
    EXPECT_LT(clock.elapsed(), 10'000);
    EXPECT_EQ(resultOf(other->ask(ZTS_ADMIN_SERVER_STATUS)), kDone);
}

TEST(GreedyConsoles, ThatReadNothingLeaveTheDatabaseToTheOthers)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    const QString anna = server.openSession("anna");
    QFile log(logFolderPath() + "/ztxserver.log"); // of the other server process, which doesn't run
    ASSERT_TRUE(log.open(QIODevice::WriteOnly) && log.resize(16 << 20));
    AdminRequest request;
    request.set_requesttype(ZTS_ADMIN_GET_LOGFILE);
    request.set_adminkeyvalue(anna.toStdString());
    server.logOn(anna);
    std::vector<std::unique_ptr<ConsoleClient>> busy; // they don't read their answers
    for (int i = 0; i < admin_threads::kMaxConsoles; ++i) {
        busy.push_back(server.connect());
        ASSERT_TRUE(writeProtobufMessage(request, busy.back()->socket()));
    }
    QElapsedTimer clock;
    clock.start();
    const auto other = server.logOn(server.openSession("bert"));
    EXPECT_LT(clock.elapsed(), 10'000);
    EXPECT_EQ(resultOf(other->ask(ZTS_ADMIN_SERVER_STATUS)), kDone);
}
