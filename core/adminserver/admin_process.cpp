/*
 * Brings the admin server up and takes it down again. Startup opens the database, binds the port,
 * and only then subscribes to NATS notices and starts the timer that looks for signals and
 * periodic work. Slow work set off by notices, such as checking sessions or restarting NATS, goes
 * to named background jobs, so a burst of notices collapses into few runs. Shutdown is set off by
 * the same timer: it limits what is still under way, gives the threads one last job, and leaves it
 * to the timer to end the event loop.
 */
#include "adminserver/admin_process.h"

#include "admindb/access/session_notices.h"
#include "admindb/settings/app_token.h"
#include "adminserver/admin_metrics.h"
#include "adminserver/admin_threads.h"
#include "adminserver/admin_timer.h"
#include "adminserver/audit/audit_file.h"
#include "adminserver/console_connection.h"
#include "adminserver/notification_listeners.h"
#include "adminserver/service_restarts.h"
#include "adminserver/sessions.h"
#include "adminserver/smart_groups.h"
#include "filesets/store/uploads.h"
#include "messaging/change_data_manager.h"
#include "messaging/messaging_controller.h"
#include "rest/clients.h"
#include "rest/last_requests.h"
#include "rest/lasting_calls.h"
#include "runtime/db/database_mgr.h"
#include "runtime/log.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/process/crash_handler.h"
#include "runtime/process/process_end.h"
#include "runtime/process/process_guard.h"
#include "runtime/quit_flag.h"
#include "runtime/try_again.h"
#include "runtime/version.h"
#include "server/application.h"
#include "server/ports.h"
#include "server/signals.h"
#include "transport/announce.h"

#include <QTimer>

using namespace std::chrono_literals;

namespace {

bool openDatabase()
{
    logMessage(kLogInfo, "Opening the database ...");
    try {
        // Only 0 counts as open. Any other value falls through to the last log line, and so does
        // an exception once its own text has been logged.
        if (ZT::DatabaseMgr::openAdminDatabaseAtStartup() == 0) {
            logMessage(kLogInfo, "Database now open.");
            return true;
        }
    } catch (const ZT::DatabaseMgrException& exception) {
        logMessage(kLogFatal, "%1", exception.what());
    }
    logMessage(kLogFatal, "Unable to open the admin database, aborting startup");
    return false;
}

// Until the auth service has answered for each session: one that has ended while nobody could tell
// us would stay open here.
void checkAllSessions()
{
    // The retry calls this very function, so a failed refresh leads back here through the same
    // named job. It is static because the job uses it long after this call has returned.
    static TryAgain retry(&AdminTimer::instance(), checkAllSessions);
    admin_threads::runOnceInBackground(QStringLiteral("sessions"), [] {
        if (refreshAdminRecords())
            retry.reset();
        else
            retry.later();
    });
}

void followSessions(msg::nats::MessagingController& controller)
{
    const auto onNotice = [](const msg::Message& notice) {
        // The subject goes along with the data, so one handler can serve both logins and logouts.
        authSessionNotificationHandler(notice.subject, notice.data, refreshAdminRecordSoon,
                                       forceAdminLogoff);
    };
    for (const char* subject : {nats_subjects::kAuthUserLogin, nats_subjects::kAuthUserLogout})
        msg::nats::subscribe(controller, {{}, {}, subject}, &AdminTimer::instance(), onNotice);
    const auto onUsersChanged = [] {
        // The check is asked for only when the renewal has returned. It runs as a job of its own,
        // "sessions", so it merges with checks that others have asked for.
        admin_threads::runOnceInBackground(QStringLiteral("own token"), [] {
            renewOwnToken();
            checkAllSessions();
        });
    };
    // Administrators were added, removed or changed, perhaps the one whose token is ours.
    msg::nats::subscribe(controller, {{}, {}, nats_subjects::kAuthUserChanged},
                         &AdminTimer::instance(),
                         [onUsersChanged](const msg::Message&) { onUsersChanged(); });
    // Notices got lost while there was no connection.
    QObject::connect(&controller, &msg::nats::MessagingController::connected,
                     &AdminTimer::instance(), onUsersChanged);
    // Nor need there be a notice when a session expires: it would keep its rights here, and its
    // place, for as long as the process runs.
    auto* const daily = new QTimer(&AdminTimer::instance());
    daily->callOnTimeout(checkAllSessions);
    // The first of these checks comes a day after the start, not at once.
    daily->start(24h);
}

// An empty notice may be any device's doing, and all devices lose their connection. So it waits
// until the last restart was ten minutes ago.
void restartNatsSoon(const msg::Message& notice)
{
    // A default QDeadlineTimer has already expired, so the first empty notice after the start
    // isn't held back.
    static QDeadlineTimer rest;
    static QTimer* const next = [] {
        auto* const timer = new QTimer(&AdminTimer::instance());
        timer->setSingleShot(true);
        timer->callOnTimeout([] {
            // The rest is counted from the moment the restart is handed to its thread, neither
            // from the notice nor from the end of the restart.
            rest = QDeadlineTimer(10min);
            admin_threads::runOnceInBackground(QStringLiteral("restart NATS"), restartNats);
        });
        return timer;
    }();
    // Only an empty notice can wait. If one comes four minutes after the last restart, six of the
    // ten minutes remain and the timer is set to 360000 ms; a notice with data gets 0 ms.
    const bool waits = notice.data.isEmpty() && !rest.hasExpired();
    if (waits && !next->isActive())
        logMessage(kLogWarn, "NATS has just been restarted: the next restart waits");
    // Further empty notices leave a waiting timer alone, so they can't push the restart back. A
    // notice with data starts it anew with 0 ms, which brings the waiting restart forward instead
    // of adding a second one.
    if (!waits || !next->isActive())
        next->start(waits ? std::chrono::milliseconds(rest.remainingTime()) : 0ms);
}

} // namespace

bool adminProcessMain(ZTServerApplication& application, msg::nats::MessagingController& controller)
{
    limitEndOfProcess(logUnansweredCalls);
    // The handler does no shutdown work itself, as little is allowed inside a signal handler.
    // AdminTimer::handleSignals() finds both requests at its next tick and acts on them from the
    // event loop.
    installServerSignalHandlers([](int) {
        requestTermination();
        requestQuit();
    });
    // Otherwise a write to a connection that the other side has closed would end the whole process
    // instead of just failing.
    ignoreSigPipe();
    setupCrashHandlers();
    logMessage(kLogInfo, "Zephtor Server admin process on port %1", adminPort());
    logMessage(kLogDebug, "Zephtor Server revision: %1", currentVersionInfo().revision);
    if (!openDatabase())
        return false;

    const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
    ZT::AuditFileWriter::instance(); // notes the start
    // Done before the port is open, while no console can have an upload under way that might be
    // mistaken for a lost one.
    removeLostUploads(connection);
    auto* const server = new SslServer(&application);
    // Binding comes before the announcement and the subscriptions: when the port is taken, the
    // process ends without having offered its service to anyone.
    if (!server->listen(QHostAddress::AnyIPv4, adminPort())) {
        logMessage(kLogFatal, "ZT Admin Process: error binding the socket to port %1: %2",
                   adminPort(), server->errorString());
        return false;
    }
    (new BonjourServiceRegister(&application))
        ->registerService(QStringLiteral("_ztsrv-a._tcp"), adminPort());
    logMessage(kLogInfo, "ZT Admin Process: now listening");
    // Completes the way of change packets: requests leave them in the ChangeDataManager, flush it
    // at their end, and the application publishes them.
    QObject::connect(&ChangeDataManager::instance(), &ChangeDataManager::publishChangePackets,
                     &application, &ZTServerApplication::publishChangePackets);
    followSessions(controller);
    new InventoryNotificationListener(&application, &controller);
    new MDMAuditLogReceiver(&application, &controller);
    msg::nats::subscribe(controller, {{}, {}, nats_subjects::kApiContentPackImported},
                         &AdminTimer::instance(), recordContentPackImport);
    msg::nats::subscribe(controller, {{}, {}, nats_subjects::kServerRestartNats},
                         &AdminTimer::instance(), restartNatsSoon);
    startSmartGroups(controller);
    initAdminSystemMetrics(connection);
    // Comes last, since the ticks start requests of their own. A quit requested during startup is
    // noticed at the first tick.
    AdminTimer::instance().start();
    return true;
}

void adminProcessQuit()
{
    logMessage(kLogInfo, "ZT Admin Process: going to quit.");
    // Sessions that stay open for that are ended by the next start.
    limitLastRequests(AuthRestClient::instance(), 5s);
    // Until then, what consoles have asked for may be done.
    QTimer::singleShot(10s, [] {
        limitLastRequests(0s);
        // A console holds its thread while it is connected, and the process doesn't end before its
        // threads do. An idle console would otherwise keep it waiting.
        cutConsoles();
    });
    stopSmartGroups();
    // This job is let in although stop() refuses all other new work. It counts the sessions when
    // it runs, not now, and spares the service the call when there are none.
    admin_threads::stop([] {
        if (adminRecordCount() == 0)
            return;
        const NetworkReply reply = AuthRestClient::instance().forceLogoutAllSessions();
        if (reply.failed())
            logMessage(kLogFatal, "Failed to force logout users from the Django service: %1.",
                       reply.toString());
    });
    // Returns at once. The loop ends at a later tick, by which time the last job is already in its
    // pool and is waited for.
    AdminTimer::instance().quitWhenIdle();
}
