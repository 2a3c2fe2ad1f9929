#include "runtime/process/crash_handler.h"

#include "runtime/log.h"

#include <atomic>
#include <csignal>
#include <cstring>
#include <ctime>
#include <cxxabi.h>
#include <execinfo.h>
#include <memory>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

namespace {

constexpr int kMaxFrames = 16;
constexpr unsigned kSecondsForReport = 10; // long enough for a busy machine

void* frames[kMaxFrames];
int frameCount = 0;
std::atomic<int> crashSignal{0};
std::atomic<pid_t> crashThread{0};
long secondsEastOfUtc = 0;

// Neither the allocator nor the log's mutex may be needed from here on: lines are put together on
// the stack and go straight to the log's descriptor.

void writeAll(const char* text, size_t size)
{
    const int file = LogFile::instance().descriptor();
    [[maybe_unused]] const ssize_t written = write(file >= 0 ? file : STDERR_FILENO, text, size);
}

void writeLine(const char* text)
{
    timespec now = {};
    clock_gettime(CLOCK_REALTIME, &now);
    const long local = now.tv_sec + secondsEastOfUtc;
    // Civil date from a day count; years are counted from March, so that a leap day ends one.
    const long days = local / 86400 + 719468;
    const long era = days / 146097, day = days % 146097;
    const long year = (day - day / 1460 + day / 36524 - day / 146096) / 365;
    const long inYear = day - (365 * year + year / 4 - year / 100);
    const long shifted = (5 * inYear + 2) / 153;
    const long month = shifted < 10 ? shifted + 3 : shifted - 9;
    char thread[17] = {};
    prctl(PR_GET_NAME, thread);
    char line[1024];
    const int size =
        snprintf(line, sizeof line, "%ld-%02ld-%02ld %ld:%02ld:%02ld.%03ld|%s|FATAL|%s|%s\n",
                 year + era * 400 + (month <= 2), month, inYear - (153 * shifted + 2) / 5 + 1,
                 local / 3600 % 24, local / 60 % 60, local % 60, now.tv_nsec / 1000000, thread,
                 logProcessTag(), text);
    writeAll(line, std::min(size_t(size), sizeof line - 1));
}

[[noreturn]] void dieOf(int signal)
{
    std::signal(signal, SIG_DFL);
    sigset_t one;
    sigemptyset(&one);
    sigaddset(&one, signal);
    pthread_sigmask(SIG_UNBLOCK, &one, nullptr);
    raise(signal);
    _exit(128 + signal);
}

// "module(function+0x1f) [address]" as "module - function +31", with a readable function name.
std::string readableFrame(const char* symbol)
{
    const char* open = strchr(symbol, '(');
    const char* close = strchr(symbol, ')');
    const char* plus = open ? strchr(open, '+') : nullptr;
    if (!open || !close || !plus || plus > close)
        return symbol;
    const std::string function(open + 1, plus);
    int status = 0;
    char* readable = abi::__cxa_demangle(function.c_str(), nullptr, nullptr, &status);
    std::string offset(plus, close);
    if (offset.compare(1, 2, "0x") == 0)
        offset = "+" + std::to_string(strtoull(plus + 3, nullptr, 16));
    std::string text =
        std::string(symbol, open) + " - " + (readable ? readable : function) + " " + offset;
    free(readable);
    return text;
}

// The report took too long: it waits for a lock that the crash left behind. The frames still go
// out, without the allocator.
void onReportTooSlow(int)
{
    static std::atomic<int> calls{0};
    if (calls++ == 0) {
        alarm(kSecondsForReport);
        const int file = LogFile::instance().descriptor();
        backtrace_symbols_fd(frames, frameCount, file >= 0 ? file : STDERR_FILENO);
    }
    dieOf(crashSignal);
}

void crashSignalHandler(int signal, siginfo_t*, void*)
{
    const pid_t self = gettid();
    pid_t nobody = 0;
    if (!crashThread.compare_exchange_strong(nobody, self)) {
        if (nobody == self)
            dieOf(signal); // crashed while reporting
        for (;;)
            pause(); // another thread is reporting and will end the process
    }
    crashSignal = signal;
    frameCount = backtrace(frames, kMaxFrames);

    struct sigaction slow = {};
    slow.sa_handler = onReportTooSlow;
    slow.sa_flags = SA_NODEFER;
    sigaction(SIGALRM, &slow, nullptr);
    alarm(kSecondsForReport);

    if (isLogLevelEnabled(kLogFatal)) {
        char text[128];
        const char* description = sigdescr_np(signal);
        snprintf(text, sizeof text, "*** CRASHED WITH SIGNAL %d (%s) ***", signal,
                 description ? description : "unknown");
        writeLine(text);
        writeLine(
            "*** BACKTRACE. The functions on the top might only refer to the signal handler ***");
        char** symbols = backtrace_symbols(frames, frameCount);
        for (int i = 0; symbols && i < frameCount; ++i)
            writeLine(("****[stack]**** " + readableFrame(symbols[i])).c_str());
    }
    dieOf(signal);
}

// A stack overflow leaves no room for the handler on the stack itself.
class AlternateStack {
public:
    AlternateStack()
    {
        stack_t present = {};
        if (sigaltstack(nullptr, &present) != 0 || !(present.ss_flags & SS_DISABLE))
            return; // a sanitizer has brought its own
        m_memory.reset(new char[kSize]);
        const stack_t alternate = {m_memory.get(), 0, kSize};
        sigaltstack(&alternate, nullptr);
    }
    ~AlternateStack()
    {
        const stack_t none = {nullptr, SS_DISABLE, 0};
        if (m_memory)
            sigaltstack(&none, nullptr);
    }

private:
    static constexpr size_t kSize = 128 * 1024;
    std::unique_ptr<char[]> m_memory;
};

} // namespace

void setupCrashHandlers()
{
    rlimit cores = {};
    if (getrlimit(RLIMIT_CORE, &cores) == 0 && cores.rlim_cur != 0) {
        logMessage(kLogDebug,
                   "Core dump generation is enabled. Crashes won't be reported in order not "
                   "to interfere with core dump generation.");
        return;
    }
    logMessage(kLogDebug,
               "Core dump generation is disabled. Crashes will be reported in the log file.");

    // The first backtrace loads a library; do that while the process is healthy.
    backtrace(frames, 1);
    const time_t now = time(nullptr);
    tm local = {};
    localtime_r(&now, &local);
    secondsEastOfUtc = local.tm_gmtoff;
    reportStackOverflowsOfThisThread();

    for (const int signal : {SIGABRT, SIGBUS, SIGSEGV, SIGFPE, SIGILL})
        installCrashHandler(signal);
}

void reportStackOverflowsOfThisThread()
{
    thread_local const AlternateStack stack;
}

void installCrashHandler(int signal)
{
    if (signal == 0)
        return;
    struct sigaction action = {};
    action.sa_sigaction = crashSignalHandler;
    action.sa_flags = SA_RESTART | SA_SIGINFO | SA_ONSTACK;
    if (sigaction(signal, &action, nullptr) != 0)
        logMessage(kLogFatal, "failed to set up signal handler for signum: %1", signal);
}
