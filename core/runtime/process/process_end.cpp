/*
 * Watches for the wish to end from a detached thread and, when the time limits have passed, ends
 * the process by _exit unless it has ended by itself. One shared record holds the unfinished
 * works, the objects that abandoned threads still use, and the last words. Its mutex guards the
 * first two; the last words are stored before the watching thread starts and are only read
 * afterwards.
 */
#include "runtime/process/process_end.h"

#include "runtime/log.h"
#include "runtime/process/thread_name.h"
#include "runtime/quit_flag.h"

#include <QStringList>

#include <atomic>
#include <mutex>
#include <set>
#include <thread>

#include <unistd.h>

namespace {

// The watch notices a request up to this much late, and the limits count from then.
constexpr std::chrono::milliseconds kLook{200};
constexpr std::chrono::seconds kFarewell{1};

std::atomic<bool> threadLeftBehind{false};

struct Unfinished {
    std::mutex mutex;
    // Works of equal kind and name each have their entry. The order is by kind first, so those
    // being written come last.
    std::multiset<std::pair<UnfinishedWork::Kind, QString>> works;
    std::vector<std::shared_ptr<void>> used; // by threads that were left behind
    std::function<void()> lastWords = [] {};

    bool hasWork()
    {
        const std::lock_guard lock(mutex);
        return !works.empty();
    }
    bool isWriting()
    {
        const std::lock_guard lock(mutex);
        // Looking at the last entry is enough, as Writing sorts after Usual.
        return !works.empty() && works.rbegin()->first == UnfinishedWork::Writing;
    }
    QString names()
    {
        const std::lock_guard lock(mutex);
        QStringList names;
        for (const auto& [kind, name] : works)
            names.append(name);
        names.removeDuplicates();
        return names.isEmpty() ? QStringLiteral("nothing that is known") : names.join(", ");
    }
};

// Never destroyed: at exit a thread may still run.
Unfinished& unfinished()
{
    static auto* const value = new Unfinished;
    return *value;
}

[[noreturn]] void endWithoutDestructors(int exitCode)
{
    // The last words are for the log, so they must come before it is closed. _exit then runs
    // neither destructors nor exit handlers.
    unfinished().lastWords();
    closeLog();
    _exit(exitCode);
}

void watch(const EndLimits& limits)
{
    nameThisThread("end");
    while (!isTerminationRequested() && !isQuitRequested())
        std::this_thread::sleep_for(kLook);
    const auto begin = std::chrono::steady_clock::now();
    // Looks once a second: work that finishes after 3.5 s lets the process end at about 4 s, with
    // exit code 0.
    while (limits.mayStopAnywhere && std::chrono::steady_clock::now() < begin + limits.usual) {
        std::this_thread::sleep_for(kFarewell);
        if (!unfinished().hasWork())
            endWithoutDestructors(0);
    }
    // Counted from the request, so this returns at once when the loop above has used up the time.
    std::this_thread::sleep_until(begin + limits.usual);
    if (isTerminationRequested() && unfinished().isWriting()) // a process that quits doesn't write
        std::this_thread::sleep_until(begin + limits.whileWriting);
    logMessage(kLogFatal, "The process ends without waiting any longer. Not finished: %1",
               unfinished().names());
    endWithoutDestructors(kGaveUpExitCode);
}

} // namespace

void limitEndOfProcess(std::function<void()> lastWords, const EndLimits& limits)
{
    unfinished().lastWords = std::move(lastWords);
    std::thread(watch, limits).detach();
}

UnfinishedWork::UnfinishedWork(const QString& name, Kind kind) : m_name(name), m_kind(kind)
{
    const std::lock_guard lock(unfinished().mutex);
    unfinished().works.emplace(m_kind, m_name);
}

UnfinishedWork::~UnfinishedWork()
{
    const std::lock_guard lock(unfinished().mutex);
    // Erasing by iterator removes one entry; erasing by value would also drop equal works of other
    // objects.
    unfinished().works.erase(unfinished().works.find({m_kind, m_name}));
}

void leaveThreadBehind(std::shared_ptr<void> used)
{
    const std::lock_guard lock(unfinished().mutex);
    // Held by a record that is never destroyed, so the object outlives the thread.
    unfinished().used.push_back(std::move(used));
    threadLeftBehind = true;
}

bool isThreadLeftBehind()
{
    return threadLeftBehind;
}

int finishProcess(int exitCode)
{
    if (isThreadLeftBehind()) {
        logMessage(kLogWarn, "The process ends although a thread is still at work");
        endWithoutDestructors(exitCode);
    }
    return exitCode;
}
