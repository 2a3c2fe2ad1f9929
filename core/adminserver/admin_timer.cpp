#include "adminserver/admin_timer.h"

#include "adminserver/admin_process.h"
#include "runtime/log.h"
#include "runtime/process_guard.h"
#include "runtime/quit_flag.h"

#include <QDateTime>
#include <QTimerEvent>

#include <csignal>

namespace {

constexpr int kTickMs = 500;
constexpr int kWorkPeriodSeconds = 5;

std::atomic<bool> reloadRequested{false};
std::atomic<bool> terminateRequested{false};

void onTerminate(int)
{
    terminateRequested = true;
    requestQuit();
}

void onReload(int)
{
    reloadRequested = true;
}
void onQuit(int)
{
    requestQuit();
}

} // namespace

void installAdminSignalHandlers()
{
    logMessage(kLogDebug, "Setting up signal handlers");
    installSignalHandler(SIGINT, onTerminate);
    installSignalHandler(SIGTERM, onTerminate);
    installSignalHandler(SIGHUP, onReload);
    installSignalHandler(SIGQUIT, onQuit);
}

AdminTimer& AdminTimer::instance()
{
    static AdminTimer timer;
    return timer;
}

void AdminTimer::start()
{
    m_nextFiveSecondWork = QDateTime::currentSecsSinceEpoch();
    m_timer.start(kTickMs, this);
}

void AdminTimer::stop()
{
    m_timer.stop();
}

void AdminTimer::timerEvent(QTimerEvent* event)
{
    if (event->timerId() == m_timer.timerId())
        handleSignals();
    QObject::timerEvent(event);
}

void AdminTimer::handleSignals()
{
    if (reloadRequested.exchange(false))
        logMessage(kLogInfo, "received SIGHUP, will reload config");
    if (terminateRequested)
        logMessage(kLogInfo, "admin received signal SIGTERM, shutting down");
    if (isQuitRequested()) {
        logMessage(kLogInfo, "ZT Admin Process: Quit Signal received...");
        adminProcessQuit();
        return;
    }
    const qint64 now = QDateTime::currentSecsSinceEpoch();
    if (now >= m_nextFiveSecondWork) {
        checkLogLevelFile();
        m_nextFiveSecondWork = now + kWorkPeriodSeconds;
    }
}
