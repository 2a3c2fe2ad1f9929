#include "support/tls_server.h"

#include "runtime/metrics.h"
#include "transport/worker_pool.h"

#include <gtest/gtest.h>

#include <sys/resource.h>
#include <sys/socket.h>

#include <future>
#include <semaphore>

using ZT::SslSocket;

namespace {

constexpr int kWorkers = 128;

// Hands every request to the workers, as the client server does with downloads.
void dispatch(SslSocket*& socket)
{
    BoosterRequest request;
    readBoosterRequest(*socket, request);
    if (dispatchRequestToWorkerPool(request, socket) == DispatchResult::Dispatched)
        socket = nullptr;
    else
        SslSocket::closeAndDeleteSocket(socket);
}

// A worker's thread is still ending when its pool sees it as free.
bool isWorkerLeft()
{
    for (const QString& thread : QDir("/proc/self/task").entryList(QDir::Dirs)) {
        QFile name("/proc/self/task/" + thread + "/comm");
        if (name.open(QIODevice::ReadOnly) && name.readAll().startsWith("Worker["))
            return true;
    }
    return false;
}

// Serves with `serve` until the object's end.
struct Downloads {
    explicit Downloads(std::function<void(ServerWorkItemNetwork&)> serve)
    {
        WorkerThreadPool::setRequestHandler(std::move(serve));
    }
    ~Downloads()
    {
        EXPECT_TRUE(waitFor([] { return !isWorkerLeft(); }));
    }
};

} // namespace

TEST(WorkerPool, takes_its_size_from_the_open_file_limit)
{
    // In a process of its own: the limit can't be raised again.
    const auto sizeWith400Files = [] {
        const rlimit limit{400, 400};
        setrlimit(RLIMIT_NOFILE, &limit);
        if (geteuid() == 0 && seteuid(65534) != 0)
            _exit(2);
        WorkerThreadPool::adjustWorkerPoolSize();
        _exit(WorkerThreadPool::size());
    };
    EXPECT_EXIT(sizeWith400Files(), testing::ExitedWithCode(80), "");
    WorkerThreadPool::adjustWorkerPoolSize();
    EXPECT_EQ(WorkerThreadPool::size(), kWorkers);
}

TEST(WorkerPool, tells_the_worker_what_is_asked_for)
{
    std::promise<ServerWorkItemNetwork> asked;
    const Downloads downloads([&](ServerWorkItemNetwork& item) { asked.set_value(item); });
    const auto ask = [&](const char(&code)[5], char subType) {
        asked = {};
        BoosterRequest request;
        request.type = fourCharCode(code);
        request.subType = subType;
        request.param1 = 1;
        request.param2 = 2;
        request.param3 = 5;
        request.param4 = 1;
        EXPECT_EQ(dispatchRequestToWorkerPool(request, nullptr), DispatchResult::Dispatched);
        return asked.get_future().get();
    };
    const ServerWorkItemNetwork file = ask("dlFI", 'D');
    EXPECT_EQ(file.fileNum, 1u);
    EXPECT_EQ(file.fileCRC, 2u);
    EXPECT_EQ(file.version, 0u);
    EXPECT_EQ(file.fileOffset, 4'294'967'301u);
    EXPECT_EQ(file.priority, 20);
    const ServerWorkItemNetwork container = ask("dlFi", 'F');
    EXPECT_EQ(container.fileCRC, 0u);
    EXPECT_EQ(container.version, 2u);
    EXPECT_EQ(container.priority, 10);
}

TEST(WorkerPool, lets_a_loader_pass_items_on_to_the_workers)
{
    struct Loader : ZT::ZtFunctorBase {
        int invoke(int event, void* data) override
        {
            if (event != 0) // its timer
                return 0;
            const auto* item = static_cast<const ServerWorkItemNetwork**>(data)[0];
            return int(WorkerThreadPool::dispatchWorkItem(*item, WorkerThreadPool::Worker));
        }
    };
    static Loader loader; // its thread stays
    WorkerThreadPool::setLoaderHandler(&loader);
    std::promise<quint32> served;
    const Downloads downloads([&](ServerWorkItemNetwork& item) { served.set_value(item.fileNum); });
    BoosterRequest request;
    request.param1 = 7;
    EXPECT_EQ(dispatchRequestToWorkerPool(request, nullptr, true), DispatchResult::Dispatched);
    EXPECT_EQ(served.get_future().get(), 7u);

    WorkerThreadPool::setDispatchFilter(
        [](const ServerWorkItemNetwork& item) { return item.fileNum != 7; });
    EXPECT_EQ(dispatchRequestToWorkerPool(request, nullptr, true), DispatchResult::Refused);
    WorkerThreadPool::setDispatchFilter({});
}

TEST(WorkerPool, runs_128_downloads_at_once_and_refuses_more)
{
    ZT::SslServer::instance().setMaxConnections(500);
    ZT::socketTimes().firstData = 60'000; // all of them shake hands at once
    const TlsServer server(dispatch);
    std::atomic<int> running{0};
    std::counting_semaphore<> mayEnd{0};
    const Downloads downloads([&](ServerWorkItemNetwork& item) {
        ++running;
        mayEnd.acquire();
        const QByteArray file(100'000, 'x');
        item.socket->writeRawData(file.constData(), file.size());
    });
    const int socketsBefore = openSockets();
    const QByteArray request = requestBytes("dlFI", 'D');
    std::vector<std::unique_ptr<TlsPeer>> peers;
    const auto ask = [&]() -> TlsPeer& {
        peers.push_back(std::make_unique<TlsPeer>(server));
        peers.back()->send(request);
        return *peers.back();
    };
    for (int i = 0; i < kWorkers; ++i)
        ask();
    ASSERT_TRUE(waitFor([&] { return running == kWorkers; }, 60'000));
    EXPECT_TRUE(ask().isCutOff());

    mayEnd.release();
    ASSERT_TRUE(waitFor([] { return WorkerThreadPool::runningWorkerCount() < kWorkers; }));
    ask();
    ASSERT_TRUE(waitFor([&] { return running == kWorkers + 1; }));
    mayEnd.release(kWorkers);
    int whole = 0;
    for (auto& peer : peers)
        whole += peer->read(100'000).size() == 100'000;
    EXPECT_EQ(whole, kWorkers + 1);
    EXPECT_TRUE(waitFor([] { return ConnectionPlace::taken() == 0; }));
    EXPECT_EQ(Monitoring::Gauge("tcp_active_connections", "").value(), 0);
    peers.clear();
    EXPECT_TRUE(waitFor([&] { return openSockets() == socketsBefore; }));
}

TEST(WorkerPool, leaves_workers_to_others_however_much_one_asks_for)
{
    std::counting_semaphore<> mayEnd{0}, ended{0};
    const Downloads downloads([&](ServerWorkItemNetwork&) {
        mayEnd.acquire();
        ended.release();
    });
    const auto end = [&](int count) {
        mayEnd.release(count);
        while (count-- > 0)
            ended.acquire();
    };
    const auto started = [](int count, Downloader downloader) {
        int result = 0;
        for (int i = 0; i < count; ++i)
            result += dispatchRequestToWorkerPool({}, nullptr, false, downloader) ==
                      DispatchResult::Dispatched;
        return result;
    };
    EXPECT_EQ(started(kWorkers, {1, true}), 64);
    EXPECT_EQ(started(kWorkers, {2, true}), 32);
    EXPECT_EQ(started(kWorkers, {3, true}), 0);
    EXPECT_EQ(started(20, {7}), 16);
    EXPECT_EQ(started(20, {8}), 16);
    end(kWorkers);
    ASSERT_TRUE(waitFor([] { return WorkerThreadPool::runningWorkerCount() == 0; }));
    const int most = started(kWorkers, {7});
    EXPECT_EQ(most, 64);
    EXPECT_EQ(started(1, {7}), 0);
    const int ofBoosters = started(kWorkers, {1, true}) + started(kWorkers, {2, true});
    const int ofOther = started(20, {8});
    EXPECT_EQ(ofOther, 16);
    end(most + ofBoosters + ofOther);
}

TEST(WorkerPool, lets_a_download_wait_for_a_free_worker)
{
    ZT::socketTimes().freeWorker = ZT::socketTimes().firstData = 60'000;
    const TlsServer server([](SslSocket*& socket) {
        BoosterRequest request;
        readBoosterRequest(*socket, request);
        downloadWhenWorkerIsFree(request, std::exchange(socket, nullptr), {7});
    });
    std::counting_semaphore<> mayEnd{0};
    std::atomic<int> running{0};
    const Downloads downloads([&](ServerWorkItemNetwork& item) {
        ++running;
        mayEnd.acquire();
        item.socket->writeRawData("file", 4);
    });
    std::vector<std::unique_ptr<TlsPeer>> peers;
    const auto ask = [&]() -> TlsPeer& {
        peers.push_back(std::make_unique<TlsPeer>(server));
        peers.back()->send(requestBytes("dlFI", 'D'));
        return *peers.back();
    };
    constexpr int kMost = kWorkers / 2; // for one certificate while nobody else downloads
    for (int i = 0; i < kMost; ++i)
        ask();
    ASSERT_TRUE(waitFor([&] { return running == kMost; }));
    TlsPeer& waiting = ask();
    EXPECT_FALSE(waiting.isCutOff(1000));
    EXPECT_EQ(running, kMost);
    mayEnd.release();
    EXPECT_TRUE(waitFor([&] { return running == kMost + 1; }));

    ZT::socketTimes().freeWorker = 300;
    const Monitoring::Counter refused("downloads_refused_total", "");
    EXPECT_TRUE(ask().isCutOff());
    EXPECT_EQ(refused.value(), 1);
    ask().socket().abort(); // one that leaves while it waits
    mayEnd.release(kMost);
    EXPECT_EQ(waiting.read(4), "file");
    peers.clear();
    EXPECT_TRUE(waitFor([] { return ConnectionPlace::taken() == 0; }));
    ZT::socketTimes() = {};
}

TEST(WorkerPool, closes_the_connection_however_a_download_ends)
{
    const TlsServer server(dispatch);
    std::atomic<int> calls{0};
    const Downloads downloads([&](ServerWorkItemNetwork& item) {
        ++calls;
        // More bytes of the peer are part of the download, and start nothing new.
        char more[32];
        EXPECT_EQ(item.socket->readRawData(more, sizeof more), qint64{sizeof more});
        QCoreApplication::processEvents();
        throw std::runtime_error("broken");
    });
    TlsPeer device(server);
    device.send(requestBytes("dlFI", 'D') + requestBytes("dlFI", 'D') + requestBytes("dlFI", 'D'));
    EXPECT_TRUE(device.isCutOff());
    EXPECT_TRUE(waitFor([] { return ConnectionPlace::taken() == 0; }));
    EXPECT_EQ(calls, 1);
}

TEST(WorkerPool, closes_the_connection_when_no_thread_can_be_had)
{
    const TlsServer server(dispatch);
    const Downloads downloads([](ServerWorkItemNetwork&) {});
    pthread_attr_t usual, impossible;
    pthread_getattr_default_np(&usual);
    pthread_getattr_default_np(&impossible);
    pthread_attr_setstacksize(&impossible, size_t{1} << 48);
    ASSERT_EQ(pthread_setattr_default_np(&impossible), 0);
    TlsPeer device(server);
    device.send(requestBytes("dlFI", 'D'));
    EXPECT_TRUE(device.isCutOff());
    EXPECT_TRUE(waitFor([] { return ConnectionPlace::taken() == 0; }));
    EXPECT_EQ(dispatchRequestToWorkerPool({}, nullptr), DispatchResult::NoFreeWorker);
    pthread_setattr_default_np(&usual);
    pthread_attr_destroy(&usual);
    pthread_attr_destroy(&impossible);
}

TEST(WorkerPool, cuts_no_connection_that_has_inherited_the_descriptor_of_a_download)
{
    int pair[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
    std::atomic<int> inherited{-1};
    const Downloads downloads([&](ServerWorkItemNetwork& item) {
        const int descriptor = static_cast<int>(item.socket->socketDescriptor());
        item.socket->abort();
        inherited = dup2(pair[0], descriptor);
        QThread::msleep(1000); // still at work when the server ends
    });
    std::optional<TlsServer> server(dispatch);
    TlsPeer device(*server);
    device.send(requestBytes("dlFI", 'D'));
    ASSERT_TRUE(waitFor([&] { return inherited >= 0; }));
    server.reset();
    EXPECT_EQ(send(inherited, "x", 1, MSG_NOSIGNAL), 1);
    for (const int descriptor : {pair[0], pair[1], inherited.load()})
        close(descriptor);
}

TEST(WorkerPool, cuts_downloads_when_the_server_shuts_down)
{
    std::atomic<bool> begun{false};
    const Downloads downloads([&](ServerWorkItemNetwork& item) {
        const QByteArray block(512 * 1024, 'x');
        while (item.socket->writeRawData(block.constData(), block.size()) == block.size())
            begun = true;
    });
    std::optional<TlsServer> server(dispatch);
    TlsPeer device(*server);
    device.socket().setReadBufferSize(1024); // takes nothing more
    device.send(requestBytes("dlFI", 'D'));
    ASSERT_TRUE(waitFor([&] { return begun.load(); }));
    QElapsedTimer clock;
    clock.start();
    server.reset();
    EXPECT_LT(clock.elapsed(), 4000);
    EXPECT_EQ(ConnectionPlace::taken(), 0);
}
