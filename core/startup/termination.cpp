#include "startup/termination.h"

#include "runtime/log.h"
#include "runtime/process/process_guard.h"
#include "runtime/quit_flag.h"

#include <QCoreApplication>
#include <QSocketNotifier>

#include <csignal>
#include <fcntl.h>
#include <unistd.h>

namespace {

int signalPipe[2] = {-1, -1};

void onTerminationSignal(int number)
{
    const int savedErrno = errno;
    requestTermination();
    requestQuit();
    const char byte = char(number);
    [[maybe_unused]] const auto written = write(signalPipe[1], &byte, 1);
    errno = savedErrno;
}

} // namespace

void endOnTerminationSignals(const EndLimits& limits)
{
    limitEndOfProcess([] {}, limits);
    if (pipe2(signalPipe, O_CLOEXEC | O_NONBLOCK) != 0)
        throw std::system_error(errno, std::generic_category(), "Cannot make a pipe");
    auto* const notifier = new QSocketNotifier(signalPipe[0], QSocketNotifier::Read, qApp);
    QObject::connect(notifier, &QSocketNotifier::activated, qApp, [] {
        if (char number = 0; read(signalPipe[0], &number, 1) == 1) {
            logMessage(kLogInfo, "Received signal (%1): triggering process termination.",
                       int(number));
            QCoreApplication::quit();
        }
    });
    installSignalHandler(SIGINT, onTerminationSignal);
    installSignalHandler(SIGTERM, onTerminationSignal);
}
