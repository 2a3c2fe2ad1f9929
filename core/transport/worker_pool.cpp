/*
 * Runs each download on a thread of its own and shares a fixed number of threads among the peers.
 * A request becomes a ServerWorkItemNetwork; dispatchToWorker asks mayHaveAnother, picks an idle
 * WorkerThread and hands it the item with its socket. Where none is free, downloadWhenWorkerIsFree
 * leaves a WaitingDownload behind, which tries again on a timer. The pool's mutex covers choosing
 * and starting a worker, and each worker's own mutex covers its item and descriptor; where both
 * are needed, the pool's is taken first. Workers read the request handler without the pool's
 * mutex, so it must be set before the first dispatch.
 */
#include "transport/worker_pool.h"

#include "runtime/log_throttle.h"
#include "runtime/metrics.h"
#include "runtime/process/crash_handler.h"
#include "runtime/process/process_end.h"

#include <QBasicTimer>
#include <QDeadlineTimer>
#include <QPointer>
#include <QThread>
#include <QTimer>
#include <QtEndian>

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <map>
#include <mutex>

namespace {

constexpr size_t kWorkers = 128;
constexpr int kWorkersForSure = 16; // of a device, also where few are free
constexpr int kAttemptMs = 100;
constexpr quint64 kFilesPerWorker = 5;
constexpr rlim_t kOpenFiles = 12'288;
constexpr int kLoaderTickMs = 2000;
constexpr int kStopMs = 5000;

// Runs one item, ends, and is free for the next.
class WorkerThread : public QThread {
public:
    WorkerThread(int index, const std::function<void(ServerWorkItemNetwork&)>& handler)
        : m_handler(handler)
    {
        setObjectName(fillText("Worker[%1]", index));
    }

    // False when the system has no thread to give; the socket is then untouched.
    [[nodiscard]] bool serve(const ServerWorkItemNetwork& item)
    {
        // The thread of the last item counts as ended while it still takes its event queue apart,
        // which is no moment to move a socket there.
        wait();
        // Held until the item is stored and the socket handed over, so that run() can't copy
        // m_item too early. Starting comes before both, so that a failed start leaves the socket
        // with the caller.
        const std::lock_guard lock(m_mutex); // the thread begins by waiting for it
        start();
        if (!isRunning()) {
            logMessage(kLogFatal, "%1 can't start", objectName());
            return false;
        }
        m_item = item;
        if (item.socket) {
            // Taken while the socket is still this thread's. Both numbers refer to the same
            // connection, so a shutdown() through the duplicate also ends calls that block on the
            // original. If fcntl() fails, -1 is stored and cutConnection() does nothing.
            m_descriptor =
                ::fcntl(static_cast<int>(item.socket->socketDescriptor()), F_DUPFD_CLOEXEC, 0);
            item.socket->handOver(this);
        }
        return true;
    }

    // Of the item that is being served. Only for who also calls serve(): nothing else writes it.
    const Downloader& downloader() const { return m_item.downloader; }

    // Ends the blocking calls of the worker's socket.
    void cutConnection()
    {
        // Keeps run() from closing the descriptor between the test and shutdown(); the number
        // could belong to another file by then.
        const std::lock_guard lock(m_mutex);
        if (m_descriptor >= 0)
            ::shutdown(m_descriptor, SHUT_RDWR);
    }

protected:
    void run() override
    {
        reportStackOverflowsOfThisThread();
        logMessage(kLogTrace, "enter ZT::WorkerThread::run()");
        std::unique_lock lock(m_mutex);
        // A copy, so that the mutex is free while the handler runs: cutConnection() needs it to
        // interrupt a download that blocks.
        ServerWorkItemNetwork item = m_item;
        lock.unlock();
        static LogThrottle throttle;
        // An exception that left run() would end the whole process. Caught here, it costs one
        // download, and the socket and the duplicate are still closed below.
        try {
            logMessage(kLogTrace, "ZT::SignalHandler::processWorkItem(). enter. Thread:%1",
                       quintptr(this));
            m_handler(item);
            logMessage(kLogTrace, "ZT::SignalHandler::processWorkItem(). exit. Thread:%1",
                       quintptr(this));
        } catch (const std::exception& error) {
            throttle.log(kLogFatal, "WorkerThread caught an exception: %1", error.what());
        } catch (...) {
            logMessage(kLogFatal, "WorkerThread caught an unknown exception");
        }
        ZT::SslSocket::closeAndDeleteSocket(item.socket);
        lock.lock();
        if (m_descriptor >= 0)
            ::close(std::exchange(m_descriptor, -1));
        lock.unlock();
        logMessage(kLogTrace, "exit ZT::WorkerThread::run()");
    }

private:
    const std::function<void(ServerWorkItemNetwork&)>& m_handler;
    std::mutex m_mutex;
    ServerWorkItemNetwork m_item;
    // While the item is being served. A duplicate: the socket closes its own when the peer goes,
    // and the number is soon somebody else's.
    int m_descriptor = -1;
};

// Keeps an event loop going whose timer invokes the handler with 1 every two seconds. Items don't
// pass through this loop: dispatchToLoader() invokes the handler with 0 on the thread that
// dispatches.
class LoaderThread : public QThread {
public:
    explicit LoaderThread(ZT::ZtFunctorBase* handler) : m_handler(handler)
    {
        setObjectName(QStringLiteral("Loader"));
    }

protected:
    void run() override
    {
        reportStackOverflowsOfThisThread();
        logMessage(kLogTrace, "enter ZT::LoaderThread::run()");
        QTimer timer;
        // The timer is also the context object, because it lives on this thread. The LoaderThread
        // object belongs to the thread that created it, and a call bound to it would be queued
        // there.
        connect(&timer, &QTimer::timeout, &timer, [this] {
            if (m_handler)
                m_handler->invoke(1, nullptr);
        });
        timer.start(kLoaderTickMs);
        exec();
    }

private:
    ZT::ZtFunctorBase* const m_handler;
};

// Never destroyed: a worker may outlive the end of main().
struct Pool {
    std::mutex mutex; // over choosing a worker and starting it, too
    std::function<void(ServerWorkItemNetwork&)> handler;
    std::vector<WorkerThread*> workers; // made for the first download
    size_t size = kWorkers;
    bool followsFileLimit = true;

    ZT::ZtFunctorBase* loaderHandler = nullptr;
    LoaderThread* loader = nullptr;
    std::function<bool(const ServerWorkItemNetwork&)> dispatchFilter;

    // A momentary count: workers end without the pool's mutex, but none starts while it is held.
    int running() const
    {
        return static_cast<int>(std::ranges::count_if(workers, &QThread::isRunning));
    }
};

Pool& pool()
{
    static auto* const value = new Pool;
    return *value;
}

// Lowers the size to what the file limit allows. 128 workers need 5 * 128 = 640 files; a limit of
// 256 leaves 256 / 5 = 51 workers. The size isn't raised again when the limit grows later.
void adjustSize(Pool& pool)
{
    const quint64 limit = WorkerThreadPool::raiseOpenFileLimit();
    if (limit >= kFilesPerWorker * pool.size)
        return;
    pool.size = limit / kFilesPerWorker;
    logMessage(kLogInfo, "changed worker pool size: %1", pool.size);
}

// Judges by what the running workers serve at this moment. Of 128 workers, 65 free ones are enough
// for anybody. With fewer, a device that has 20 needs at least 42 free, since 20 < 42 / 2, and a
// booster must have fewer than 64 while `large` is below 96. Workers of callers without a
// certificate number belong to nobody's share but still lower `free`.
bool mayHaveAnother(const Pool& pool, const Downloader& downloader)
{
    if (downloader.certificate == 0)
        return true;
    const int all = static_cast<int>(pool.size);
    std::map<quint64, int> held; // by certificate
    int large = 0, free = all;   // of boosters, and what devices have beyond the sure ones
    for (const WorkerThread* worker : pool.workers) {
        if (!worker->isRunning())
            continue;
        --free;
        const Downloader& other = worker->downloader();
        // Adds 1 for each worker of a booster and for a device's seventeenth and later ones. The
        // increment stands left of the ||, so that boosters' workers are counted in `held` too.
        if (other.certificate != 0)
            large += ++held[other.certificate] > kWorkersForSure || other.isBooster;
    }
    if (free > all / 2)
        return true;
    const int own = held[downloader.certificate];
    return downloader.isBooster ? own < all / 2 && large < all / 4 * 3
                                : own < kWorkersForSure || own < free / 2;
}

DispatchResult dispatchToWorker(Pool& pool, const ServerWorkItemNetwork& item)
{
    if (pool.workers.empty()) {
        if (pool.followsFileLimit)
            adjustSize(pool);
        for (size_t i = 0; i < pool.size; ++i)
            pool.workers.push_back(new WorkerThread(static_cast<int>(i), pool.handler));
    }
    if (isLogLevelEnabled(kLogTrace))
        logMessage(kLogTrace,
                   "WorkerThreadPool::dispatchWorkItem(). after init(). nRunningWorkerThreads:%1",
                   pool.running());
    if (!mayHaveAnother(pool, item.downloader))
        return DispatchResult::NoFreeWorker;
    // Nobody else can take this worker before serve() does, as the caller holds the pool's mutex.
    // If serve() fails, the socket hasn't been touched and NoFreeWorker is still true to its
    // meaning.
    const auto idle = std::ranges::find_if_not(pool.workers, &QThread::isRunning);
    const bool served = idle != pool.workers.end() && (*idle)->serve(item);
    return served ? DispatchResult::Dispatched : DispatchResult::NoFreeWorker;
}

// Calls out without the lock: a loader passes items on to the workers.
DispatchResult dispatchToLoader(Pool& pool, const ServerWorkItemNetwork& item)
{
    std::unique_lock lock(pool.mutex);
    // Copied under the mutex, so that setDispatchFilter() can replace the filter while this call
    // still uses the old one.
    const auto filter = pool.dispatchFilter;
    lock.unlock();
    if (filter && !filter(item))
        return DispatchResult::Refused;

    lock.lock();
    if (!pool.loader) {
        pool.loader = new LoaderThread(pool.loaderHandler);
        pool.loader->start();
    }
    ZT::ZtFunctorBase* const handler = pool.loaderHandler;
    // The handler gets the address of the caller's item, which may be gone after the call: what it
    // needs later it must copy. Its result has to be one of the DispatchResult values.
    const void* arguments[] = {&item, pool.loader};
    lock.unlock();
    return handler ? static_cast<DispatchResult>(handler->invoke(0, arguments))
                   : DispatchResult::Dispatched;
}

// A download that found no free worker, on its socket's thread.
class WaitingDownload : public QObject {
public:
    WaitingDownload(const BoosterRequest& request, ZT::SslSocket* socket, Downloader downloader)
        : QObject(socket->parent()), m_request(request), m_socket(socket), m_downloader(downloader)
    {
        m_timer.start(kAttemptMs, this);
    }

protected:
    void timerEvent(QTimerEvent*) override
    {
        if (!m_socket)
            return deleteLater();
        // Each tick tries for a worker first and looks at the deadline afterwards, so one that
        // comes free at the last moment is still taken. Only a connected socket with time left
        // keeps the timer running; every other outcome ends this object.
        const bool isConnected = m_socket->state() == QAbstractSocket::ConnectedState;
        if (isConnected && dispatchRequestToWorkerPool(m_request, m_socket, false, m_downloader) ==
                               DispatchResult::Dispatched) {
            m_socket.clear(); // before anything else: it has another thread now
        } else if (!isConnected) {
            m_socket->refuse();
        } else if (m_deadline.hasExpired()) {
            static LogThrottle throttle;
            throttle.log(kLogWarn, "No worker is free for a download of %1, closing its connection",
                         m_socket->peerAddress().toString());
            static Monitoring::Counter refused("downloads_refused_total",
                                               "downloads that found no free worker in time");
            refused.increment();
            m_socket->refuse();
        } else {
            return;
        }
        m_timer.stop();
        deleteLater();
    }

private:
    const BoosterRequest m_request;
    QPointer<ZT::SslSocket> m_socket;
    const Downloader m_downloader;
    const QDeadlineTimer m_deadline{ZT::socketTimes().freeWorker};
    QBasicTimer m_timer;
};

} // namespace

// The same call works in both directions, and on a big-endian machine it changes nothing. The
// single bytes `fork` and `priority` need no swap; the socket and the downloader are left alone.
void swapServerWorkItemByteOrder(ServerWorkItemNetwork& item)
{
    for (quint32* word : {&item.fileNum, &item.version, &item.requestType, &item.fileCRC})
        *word = qToBigEndian(*word);
    for (quint64* word : {&item.fileOffset, &item.fileSize})
        *word = qToBigEndian(*word);
}

void dumpServerWorkItem(const ServerWorkItemNetwork& item)
{
    logMessage(kLogDebug, "ServerWorkItemNetwork:");
    logMessage(kLogDebug, "   fileNum:%1", item.fileNum);
    logMessage(kLogDebug, "   fileOffset:%1", item.fileOffset);
    logMessage(kLogDebug, "   requestType:%1", item.requestType);
    logMessage(kLogDebug, "   fileSize:%1", item.fileSize);
    logMessage(kLogDebug, "   fileCRC:%1", item.fileCRC);
}

DispatchResult dispatchRequestToWorkerPool(const BoosterRequest& request, ZT::SslSocket* socket,
                                           bool useLoader, Downloader downloader)
{
    const bool isFork =
        request.subType == kREQUEST_DATA_FORK || request.subType == kREQUEST_RESOURCE_FORK;
    ServerWorkItemNetwork item;
    item.fileNum = request.param1;
    (isFork ? item.fileCRC : item.version) = request.param2;
    item.fork = request.subType;
    item.priority = requiresVersion2Reply(request) ? 20 : 10;
    // The upper half is widened before the shift, since a 32-bit value can't be shifted by 32. A
    // param4 of 1 and a param3 of 5 give 4,294,967,301.
    item.fileOffset = quint64{request.param4} << 32 | request.param3;
    item.requestType = request.type;
    item.socket = socket;
    item.downloader = downloader;
    return WorkerThreadPool::dispatchWorkItem(item, useLoader ? WorkerThreadPool::Loader
                                                              : WorkerThreadPool::Worker);
}

void downloadWhenWorkerIsFree(const BoosterRequest& request, ZT::SslSocket* socket,
                              Downloader downloader)
{
    if (dispatchRequestToWorkerPool(request, socket, false, downloader) ==
        DispatchResult::Dispatched)
        return;
    // Reached only when the first try failed; after Dispatched the socket belongs to another
    // thread. The waiting object deletes itself when it is done.
    socket->serveNoMore();
    new WaitingDownload(request, socket, downloader);
}

void disableWorkerPoolFileLimitManagement()
{
    logMessage(kLogDebug, "WorkThreadPool: implicit file limit management disabled");
    const std::lock_guard lock(pool().mutex);
    pool().followsFileLimit = false;
}

void WorkerThreadPool::setRequestHandler(std::function<void(ServerWorkItemNetwork&)> handler)
{
    const std::lock_guard lock(pool().mutex);
    pool().handler = std::move(handler);
}

DispatchResult WorkerThreadPool::dispatchWorkItem(const ServerWorkItemNetwork& item,
                                                  ThreadType type)
{
    logMessage(kLogTrace, "WorkerThreadPool::dispatchWorkItem(). enter. nThreadType:%1", type);
    Pool& pool = ::pool();
    if (type == Loader)
        return dispatchToLoader(pool, item);
    const std::lock_guard lock(pool.mutex);
    const DispatchResult result = dispatchToWorker(pool, item);
    if (isLogLevelEnabled(kLogTrace))
        logMessage(kLogTrace, "dispatchWorkItem(). exit. nRunningWorkerThreads:%1. nReturn:%2",
                   pool.running(), result);
    return result;
}

int WorkerThreadPool::runningWorkerCount()
{
    const std::lock_guard lock(pool().mutex);
    return pool().running();
}

int WorkerThreadPool::size()
{
    const std::lock_guard lock(pool().mutex);
    return static_cast<int>(pool().size);
}

void WorkerThreadPool::adjustWorkerPoolSize()
{
    const std::lock_guard lock(pool().mutex);
    adjustSize(pool());
}

// Tries to lift the hard limit along with the soft one, then settles for the hard limit as it is.
// With 1,024 soft and 4,096 hard, an unprivileged process fails with 12,288 and ends up with
// 4,096. The limit is read again at the end, so the result holds even if both attempts failed.
quint64 WorkerThreadPool::raiseOpenFileLimit()
{
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    if (limit.rlim_cur >= kOpenFiles)
        return limit.rlim_cur;
    // Only a privileged process may raise the hard limit; the others get what it allows.
    const rlimit wanted{kOpenFiles, std::max(limit.rlim_max, kOpenFiles)};
    const rlimit allowed{std::min(limit.rlim_max, kOpenFiles), limit.rlim_max};
    if (setrlimit(RLIMIT_NOFILE, &wanted) != 0)
        setrlimit(RLIMIT_NOFILE, &allowed);
    getrlimit(RLIMIT_NOFILE, &limit);
    logMessage(kLogInfo, "new max open files cur: %1", limit.rlim_cur);
    logMessage(kLogDebug, "new max open files max: %1", limit.rlim_max);
    return limit.rlim_cur;
}

// All connections are cut before the first wait, so that the downloads wind up side by side. The
// deadline is shared: if the first worker takes three seconds, two are left for the others and the
// loader. The mutex is held throughout, so no new download starts meanwhile.
void WorkerThreadPool::stop()
{
    Pool& pool = ::pool();
    const std::lock_guard lock(pool.mutex);
    for (WorkerThread* worker : pool.workers)
        worker->cutConnection();
    const QDeadlineTimer deadline(kStopMs);
    for (WorkerThread* worker : pool.workers) {
        if (worker->wait(deadline))
            continue;
        logMessage(kLogWarn, "%1 did not finish in time", worker->objectName());
        leaveThreadBehind();
    }
    if (pool.loader) {
        pool.loader->quit();
        pool.loader->wait(deadline);
    }
}

void WorkerThreadPool::setLoaderHandler(ZT::ZtFunctorBase* handler)
{
    const std::lock_guard lock(pool().mutex);
    pool().loaderHandler = handler;
}

void WorkerThreadPool::setDispatchFilter(std::function<bool(const ServerWorkItemNetwork&)> filter)
{
    const std::lock_guard lock(pool().mutex);
    pool().dispatchFilter = std::move(filter);
}
