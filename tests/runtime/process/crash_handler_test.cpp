/*
 * Lets child processes crash in several ways and checks, from the parent, the signal that ended
 * them and the report they left in the log. The child inherits the path of the log, which relies
 * on a death test that forks without starting the program anew. One crash happens while malloc()
 * is blocked, so a report that needs memory would hang.
 */
#include "runtime/process/crash_handler.h"

#include "runtime/log.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <csignal>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>

// The sanitizers bring an allocator and crash handlers of their own.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace {

std::atomic<bool> allocatorIsStuck{false};

} // namespace

extern "C" void* __libc_malloc(size_t size);
// Replaces malloc() for the whole test program. While the flag is set, a caller stays here for
// good; pause() returns after a handled signal, hence the loop.
extern "C" void* malloc(size_t size)
{
    while (allocatorIsStuck)
        pause();
    return __libc_malloc(size);
}

namespace {

class CrashHandler : public testing::Test {
protected:
    // Runs in a process of its own.
    template <typename Crash>
    void crash(Crash how) const
    {
        // A limit of zero keeps the intended crashes from leaving core files.
        const rlimit noCores = {};
        setrlimit(RLIMIT_CORE, &noCores);
        setupLogging(path, kLogDebug, false, "TAG");
        setupCrashHandlers();
        how();
    }
    QByteArray log() const
    {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }

    const QTemporaryDir folder;
    const QString path = folder.filePath("test.log");
};

int fillStack(int depth)
{
    // The call through a volatile pointer and the read of the frame after it keep the compiler
    // from turning the recursion into a loop. At 4096 bytes or more a call, a stack of 8 MiB is
    // full after at most 2048 calls.
    static int (*volatile next)(int) = fillStack;
    volatile char frame[4096];
    frame[0] = char(depth);
    return next(depth + 1) + frame[0];
}

} // namespace

TEST_F(CrashHandler, ReportsACrashInsideTheAllocator)
{
    EXPECT_EXIT(crash([] {
                    allocatorIsStuck = true;
                    raise(SIGSEGV);
                }),
                testing::KilledBySignal(SIGSEGV), "");
    EXPECT_TRUE(log().contains("|FATAL|TAG|*** CRASHED WITH SIGNAL 11"));
    // The program's own name followed by a bracket stands in a stack frame, so the report has to
    // contain more than its headline.
    EXPECT_TRUE(log().contains("test_runtime_process_crash_handler(")) << "no frames";
}

TEST_F(CrashHandler, ReportsAStackThatIsFull)
{
    EXPECT_EXIT(crash([] { fillStack(0); }), testing::KilledBySignal(SIGSEGV), "");
    EXPECT_TRUE(log().contains("|FATAL|TAG|****[stack]**** ")) << log().constData();
}

TEST_F(CrashHandler, ReportsTheFullStackOfAnotherThread)
{
    // An alternate signal stack belongs to a single thread, so the thread has to prepare itself
    // before its stack overflows.
    const auto overflow = [] {
        reportStackOverflowsOfThisThread();
        fillStack(0);
    };
    EXPECT_EXIT(crash([&] { std::thread(overflow).join(); }), testing::KilledBySignal(SIGSEGV), "");
    EXPECT_TRUE(log().contains("|FATAL|TAG|****[stack]**** ")) << log().constData();
}

#endif
