/*
 * Keeps two Qt thread pools and passes all work through one wrapper, which logs standard
 * exceptions and gives the thread's database connection back. Named work is built on top:
 * runInOrder() fills a queue and has it emptied by runOnceInBackground(), which itself goes
 * through runInBackground(). stop() raises a flag that closes these ways in and starts one last
 * job past them, after which haveEnded() can be polled.
 */
#include "adminserver/admin_threads.h"

#include "runtime/db/database_mgr.h"
#include "runtime/log.h"
#include "runtime/process/crash_handler.h"

#include <QScopeGuard>
#include <QThreadPool>

#include <atomic>
#include <deque>
#include <map>
#include <mutex>

namespace {

constexpr int kMaxOwnWork = 8;

class Pool : public QThreadPool {
public:
    Pool(const char* name, int size)
    {
        setObjectName(QString::fromLatin1(name));
        setMaxThreadCount(size);
    }
};

// Never destroyed: at exit a thread may still run.
Pool& consoles()
{
    static auto* const pool =
        new Pool("consoles", admin_threads::kMaxConsoles + admin_threads::kMaxStrangers);
    return *pool;
}

Pool& ownWork()
{
    static auto* const pool = new Pool("admin work", kMaxOwnWork);
    return *pool;
}

std::atomic<bool> isStopped{false};

void run(const std::function<void()>& work)
{
    // An exception that left a pool thread's work would end the whole process.
    try {
        work();
    } catch (const std::exception& error) {
        logMessage(kLogFatal, "Exception on a thread of the admin server: %1", error.what());
    }
}

void start(QThreadPool& pool, std::function<void()> work)
{
    pool.start([work = std::move(work)] {
        reportStackOverflowsOfThisThread();
        run(work);
        // Reached after a failure too, since run() doesn't let standard exceptions through.
        ZT::DatabaseMgr::releaseThreadConnection();
    });
}

} // namespace

namespace admin_threads {

void serveConsole(std::function<void()> work)
{
    if (!isStopped)
        start(consoles(), std::move(work));
}

void runInBackground(std::function<void()> work)
{
    if (!isStopped)
        start(ownWork(), std::move(work));
}

void runOnceInBackground(const QString& name, const std::function<void()>& work)
{
    static std::mutex mutex;
    static std::map<QString, bool> isWantedAgain; // of those that wait or run
    {
        const std::lock_guard lock(mutex);
        // An entry exists from the first call until its run has ended, so finding one means that
        // the work waits or runs.
        const auto [place, isFirst] = isWantedAgain.try_emplace(name, false);
        if (!isFirst) {
            place->second = true;
            return;
        }
    }
    runInBackground([name, work] {
        {
            const std::lock_guard lock(mutex);
            // Calls made while the work waited are served by this run, so their mark is cleared.
            // With one call, a second while it waits and a third while it runs, the work is done
            // twice.
            isWantedAgain[name] = false;
        }
        // Runs even when the work throws; otherwise the name would stay taken for good. The entry
        // must be gone and the mutex free before the repeat, which locks it again and needs to
        // count as first.
        const auto end = qScopeGuard([&] {
            std::unique_lock lock(mutex);
            const bool again = isWantedAgain.extract(name).mapped();
            lock.unlock();
            if (again)
                runOnceInBackground(name, work);
        });
        work();
    });
}

void runInOrder(const QString& name, std::function<void()> work)
{
    static std::mutex mutex;
    static std::map<QString, std::deque<std::function<void()>>> queues;
    {
        const std::lock_guard lock(mutex);
        queues[name].push_back(std::move(work));
    }
    // Order holds because a name never runs twice at once. The name shares its table with
    // runOnceInBackground(): if it were used there for other work, that work could run in place of
    // this queue.
    runOnceInBackground(name, [name] {
        std::unique_lock lock(mutex);
        // Takes the whole queue, so callers can add to it while the jobs run; what they add brings
        // another run.
        const auto queue = std::exchange(queues[name], {});
        lock.unlock();
        for (const std::function<void()>& next : queue) {
            if (!isStopped)
                run(next);
        }
    });
}

void stop(std::function<void()> lastWork)
{
    isStopped = true;
    consoles().clear();
    ownWork().clear();
    // Goes straight to start(), as runInBackground() would now refuse it.
    start(ownWork(), std::move(lastWork));
}

bool haveEnded()
{
    return consoles().waitForDone(0) && ownWork().waitForDone(0);
}

} // namespace admin_threads
