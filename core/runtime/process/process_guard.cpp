/*
 * Takes the PID file's lock, with retries, and sets how the process treats signals and the
 * permissions of new files. The lock is a static object, so it lasts beyond the call and keeps the
 * path of the first one.
 */
#include "runtime/process/process_guard.h"

#include "runtime/log.h"

#include <QCoreApplication>
#include <QLockFile>
#include <QThread>

#include <csignal>
#include <sys/stat.h>

int lockPidFile(const QString& path, const char* command)
{
    // Released and removed by its destructor when the process exits.
    static QLockFile lock(path);
    // Once the lock is held, a later call succeeds whatever path it names.
    if (lock.isLocked())
        return 0;
    const qint64 self = QCoreApplication::applicationPid();
    const auto tellWhy = [&] {
        qint64 holder = 0;
        QString host, program;
        if (lock.getLockInfo(&holder, &host, &program)) {
            logMessage(kLogFatal,
                       "failed to lock PID file, %1; other process is %2, current process is %3.",
                       path, holder, self);
            // Only this error means that another process has the lock; missing permission or a
            // full disk must not be reported as a second instance.
            if (lock.error() == QLockFile::LockFailedError)
                logMessage(kLogFatal, "another %1 is running", command);
        } else
            logMessage(kLogFatal, "failed to lock PID file; could not even read it: %1%2", path,
                       lock.error() == QLockFile::PermissionError ? " (no permission)"
                       : lock.error() == QLockFile::UnknownError  ? " (is the disk full?)"
                                                                  : "");
    };
    constexpr int kRetries = 19;
    // Twenty attempts, from 19 left down to 0, with a second after each: about 20 s before giving
    // up. tryLock(0) itself doesn't wait.
    for (int left = kRetries; left >= 0; --left) {
        if (lock.tryLock(0))
            return 0;
        if (left == kRetries)
            tellWhy(); // at once, for whoever asks why a service that has just been started is deaf
        logMessage(
            kLogInfo,
            "Could not lock the PID file %1, retries left %2, current process is %3: error %4",
            path, left, self, lock.error());
        QThread::sleep(1);
    }
    // Told again, as the holder may have changed during the wait.
    tellWhy();
    return -1;
}

int installSignalHandler(int signal, void (*handler)(int))
{
    // 0 is no signal; it counts as nothing to install.
    if (signal == 0)
        return 0;
    struct sigaction action = {};
    action.sa_handler = handler;
    // Many interrupted system calls resume instead of failing with EINTR, so a thread blocked in
    // one may see the handler's flag only after the call returns.
    action.sa_flags = SA_RESTART;
    sigaddset(&action.sa_mask, signal);
    const int result = sigaction(signal, &action, nullptr);
    if (result != 0)
        logMessage(kLogFatal, "failed to set up signal handler for signum: %1", signal);
    return result;
}

mode_t setUmask(mode_t mask)
{
    return umask(mask);
}
void ignoreSigPipe()
{
    // Writing to a closed pipe or socket then fails with EPIPE instead of ending the process.
    std::signal(SIGPIPE, SIG_IGN);
}
