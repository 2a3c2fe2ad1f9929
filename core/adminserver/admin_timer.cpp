/*
 * Drives the process from its event loop. Twice a second a tick looks for a config reload and a
 * quit request and, when their time has come, starts periodic jobs. These run on background
 * threads or as a REST call with a callback, so they don't hold up the loop. Once quitting has
 * begun, a faster tick takes over and ends the loop when both thread pools are done.
 */
#include "adminserver/admin_timer.h"

#include "adminserver/admin_process.h"
#include "adminserver/admin_request.h"
#include "adminserver/admin_threads.h"
#include "adminserver/model_revert.h"
#include "filesets/store/uploads.h"
#include "rest/django_service.h"
#include "runtime/log.h"
#include "runtime/quit_flag.h"
#include "runtime/singleton.h"
#include "runtime/try_again.h"
#include "server/signals.h"

#include <QCoreApplication>
#include <QTimerEvent>

using namespace std::chrono_literals;

namespace {

constexpr int kTickMs = 500;
constexpr int kQuitTickMs = 50;
constexpr auto kWorkPeriod = 5s;
constexpr auto kPingPeriod = 300s;

} // namespace

void scheduleSingleRequest(gpb_server::AdminRequestType code)
{
    // The code's name is the job's name, so repeated requests of one kind merge, while different
    // kinds may run side by side.
    const QString name = QString::fromStdString(gpb_server::AdminRequestType_Name(code));
    // New devices are announced once; the others come by every few seconds anyway.
    static TryAgain enrolmentRetry(&AdminTimer::instance(), [] {
        scheduleSingleRequest(gpb_server::ZTS_ADD_AUTO_ENROLL_EVAL_SMART_GROUPS);
    });
    admin_threads::runOnceInBackground(name, [code] {
        // Made without a socket, it is the process's own request: it needs no session and nobody
        // gets an answer.
        ZT::AdminRequestData request;
        request.request.set_requesttype(code);
        request.performRequestProcessingOnThread();
        if (code != gpb_server::ZTS_ADD_AUTO_ENROLL_EVAL_SMART_GROUPS)
            return;
        if (request.reply.result() < 0)
            enrolmentRetry.later();
        else
            enrolmentRetry.reset();
    });
}

AdminTimer& AdminTimer::instance()
{
    return mainThreadSingleton<AdminTimer>();
}

void AdminTimer::start()
{
    m_timer.start(kTickMs, this);
}

void AdminTimer::quitWhenIdle()
{
    // The quit request stays set, so another ordinary tick would begin the shutdown all over
    // again.
    m_timer.stop();
    m_quitTimer.start(kQuitTickMs, this);
}

void AdminTimer::timerEvent(QTimerEvent* event)
{
    if (event->timerId() == m_timer.timerId())
        handleSignals();
    else if (event->timerId() == m_quitTimer.timerId() && admin_threads::haveEnded())
        QCoreApplication::quit();
    QObject::timerEvent(event);
}

void AdminTimer::handleSignals()
{
    reloadConfigIfRequested();
    // Only explains the reason in the log. Whether the process ends is decided by the quit request
    // below.
    if (isTerminationRequested())
        logMessage(kLogInfo, "admin received signal SIGTERM, shutting down");
    if (isQuitRequested()) {
        logMessage(kLogInfo, "ZT Admin Process: Quit Signal received...");
        adminProcessQuit();
        // Nothing periodic may start any more, now that the threads have been told to stop.
        return;
    }
    expireStaleUploads();
    const bool hasSessions = adminRecordCount() > 0;
    if (m_nextWork.hasExpired()) {
        // Counted from this tick, not from the end of the jobs. One that takes longer than 5 s
        // doesn't pile up, since under its name at most one more run is noted.
        m_nextWork.setRemainingTime(kWorkPeriod);
        scheduleSingleRequest(gpb_server::ZTS_MERGE_AUTO_UPDATES_FROM_LDAP);
        admin_threads::runOnceInBackground(QStringLiteral("reverted model"), followUpModelRevert);
        checkLogLevelFile();
        if (hasSessions)
            scheduleSingleRequest(gpb_server::ZTS_CHECK_FOR_SMART_FILTER_REBUILD);
    }
    // While nobody is logged on the deadline just stays expired, so the first tick that sees a
    // session sends the ping.
    if (m_nextPing.hasExpired() && hasSessions && !m_isPinging)
        pingAndroidEmmApps();
}

// Has the web application bring the statuses of Play Store filesets up to date.
void AdminTimer::pingAndroidEmmApps()
{
    constexpr int kAccepted = 202;
    constexpr int kNothingToDo = 204;
    // Keeps the ticks from sending another ping before the reply to this one has come, as the
    // deadline is still expired until then.
    m_isPinging = true;
    ZT::DjangoService::instance().getWithCallback(
        "android/emm/ping_apps", this, [this](const NetworkReply& reply) {
            if (reply.status != kAccepted && reply.status != kNothingToDo)
                logMessage(kLogFatal,
                           "[EMM] Failed to update Android Play Store Fileset status; Response "
                           "(%1): %2",
                           reply.status, reply.toString());
            m_isPinging = false;
            // Counted from the reply: if it takes 10 s, the next ping comes about 310 s after this
            // one. A failure waits just as long.
            m_nextPing.setRemainingTime(kPingPeriod);
        });
}
