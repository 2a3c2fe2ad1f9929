#include "clientserver/periodic_checks.h"

#include "admindb/clients/client_updates.h"
#include "admindb/locks.h"
#include "admindb/settings/model_info.h"
#include "admindb/settings/preferences.h"
#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "clientserver/client_process.h"
#include "clientserver/smart_groups.h"
#include "rest/lasting_calls.h"
#include "rest/restriction_manager.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/transaction.h"
#include "runtime/log.h"
#include "runtime/quit_flag.h"
#include "server/application.h"
#include "server/signals.h"
#include "transport/ssl_server.h"

#include <QDateTime>
#include <QElapsedTimer>
#include <QScopeGuard>

#include <atomic>
#include <thread>

namespace {

constexpr int kPeriodMs = 1000;
constexpr std::chrono::seconds kExchangePeriod{30};
constexpr std::chrono::seconds kAfterFailure{10};
constexpr std::chrono::seconds kLongestPauseWithoutUpdate{30};
constexpr std::chrono::seconds kLongestWaitForTasks{10};
constexpr std::chrono::seconds kLongestLastTries{15};
constexpr std::chrono::seconds kBetweenLastTries{1};
// As long as the web application is given for one. Nobody promises that it has the model's lock
// meanwhile, and a cycle in the middle of a revert would write into what that replaces.
constexpr std::chrono::hours kLongestRevert{2};

using Clock = std::chrono::steady_clock;
constexpr std::chrono::minutes kDoubt{10};
std::atomic<Clock::time_point> doubtsPausesUntil{Clock::time_point::min()};
std::atomic<bool> hasUncertainNotice{false};

void onTerminate(int)
{
    requestTermination();
}

// Whoever updates or reverts the model has the lock alone, until its connection ends.
bool isModelBeingRewritten()
{
    return ZT::DatabaseMgr::getConnection()->isAdvisoryLockHeld(kModelLock, true);
}

// The web application says so, but it may die in the middle. While it is away nothing else is heard
// of it, and afterwards its record may be there still.
bool isModelBeingReverted()
{
    static QDeadlineTimer trust(kLongestRevert);
    const RestrictionManager& locks = ZTServerApplication::instance()->restrictionManager();
    const bool isSaid = locks.isLocked(kModelRevertKey);
    if (isSaid && locks.isCurrent() && !trust.hasExpired())
        return true;
    const bool isTrue = isSaid && isModelBeingRewritten();
    if (isTrue || !isSaid)
        trust.setRemainingTime(kLongestRevert);
    return isTrue;
}

// The web application pauses the ports for an update, and may die before it can end that.
void endForgottenPause()
{
    ZT::SslServer& server = ZT::SslServer::instance();
    if (server.pausedFor() < kLongestPauseWithoutUpdate)
        return;
    try {
        if (isModelBeingRewritten())
            return;
    } catch (const ZT::DatabaseMgrException&) {
        // Without a database nobody can.
    }
    logMessage(kLogWarn, "Nobody updates the model, accepting connections again");
    doubtsPausesUntil = Clock::now() + kDoubt;
    server.pauseAccepting(false);
}

// Tells in the log what administrators have changed since the last look.
void logChanges(const gpb_server::Preferences& old, const gpb_server::Preferences& current)
{
    if (current.has_committed_auto_add_new_desktop_clients() &&
        current.committed_auto_add_new_desktop_clients() !=
            old.committed_auto_add_new_desktop_clients())
        logMessage(kLogInfo,
                   "New CommittedAutoLogin preference received; "
                   "gPrefs().committed_auto_add_new_desktop_clients() = %1",
                   current.committed_auto_add_new_desktop_clients());
    if (current.committed_auto_conflict_resolution_type() !=
        old.committed_auto_conflict_resolution_type())
        logMessage(kLogInfo,
                   "New CommittedAutoConflictResolutionType preference received; "
                   "gCommittedAutoConflictResolutionType = %1",
                   current.committed_auto_conflict_resolution_type());
    if (current.has_committed_auto_add_new_mobile_clients() &&
        current.committed_auto_add_new_mobile_clients() !=
            old.committed_auto_add_new_mobile_clients())
        logMessage(kLogInfo,
                   "New CommittedAndroidAutoLogin preference received; "
                   "committed_auto_add_new_mobile_clients = %1",
                   current.committed_auto_add_new_mobile_clients());
    if (current.bandwidthlimit() != old.bandwidthlimit())
        logMessage(kLogInfo, "New Per-Client Bandwidth preference received; gMaxKBps = %1",
                   current.bandwidthlimit());
}

} // namespace

void runCycle(const char* name, const std::function<void(const ZT::DatabaseConnectionPtr&)>& first,
              bool mayWait)
{
    const qint64 began = QDateTime::currentSecsSinceEpoch();
    const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
    ZT::DatabaseTransaction transaction(QLatin1String(name), connection);
    first(connection);
    Cycle cycle = ServerDBCache::instance().syncData(mayWait);
    transaction.commit();
    cycle.committed();
    try {
        dbGenericClientUpdateLastConnectedToZtxServer(connection, began);
    } catch (const ZT::DatabaseSQLException&) {
        // It stands in the log. The cycle has succeeded, and nobody may take it for failed.
    }
}

void noteModelUpdate(bool isCertain)
{
    if (isCertain)
        ServerDBCache::instance().markModelChanged();
    else
        hasUncertainNotice = true;
}

bool wasPausedForNothing()
{
    return Clock::now() < doubtsPausesUntil.load();
}

void installClientServerSignalHandlers()
{
    limitEndOfProcess(logUnansweredCalls);
    installServerSignalHandlers(onTerminate);
}

void startQuitWatch(QObject* parent)
{
    auto* const timer = new QTimer(parent);
    QObject::connect(timer, &QTimer::timeout, parent, [] {
        if (!isQuitRequested())
            return;
        logMessage(kLogInfo, "SERVER QUIT detected on RuntimeControl, going to exit (-%1)",
                   kQuitExitCode);
        ZT::SslServer::instance().pauseAccepting(true);
        QCoreApplication::exit(kQuitExitCode);
    });
    timer->start(kPeriodMs);
}

PeriodicChecks::PeriodicChecks(QObject* parent, SmartGroupService& smartGroups)
    : QObject(parent), m_smartGroups(smartGroups)
{
    m_unwritten.emplace("what devices have reported since the last cycle", UnfinishedWork::Writing);
    connect(&m_timer, &QTimer::timeout, this, &PeriodicChecks::run);
    m_timer.start(kPeriodMs);
}

void PeriodicChecks::run()
{
    if (isTerminationRequested()) {
        logMessage(kLogInfo, "server received signal SIGTERM, shutting down");
        return end();
    }
    if (isModelBeingReverted()) {
        logMessage(kLogTrace, "[%1] Revert Model in progress, doing nothing",
                   "void handlePeriodicChecks()");
        return;
    }
    reloadConfigIfRequested();
    QElapsedTimer clock;
    clock.start();
    const bool isDue = isWorkDue();
    if (isDue)
        exchangeWithDatabase();
    // Afterwards, so that a pass sees the logons, and devices get the manifests of their groups.
    m_smartGroups.check(isDue);
    logMessage(kLogTrace, "handlePeriodicChecks took %1 ms.", clock.elapsed());
}

// No later cycle makes up for a deadlock, or for a database that is restarted at this moment.
static bool writeLastReports()
{
    for (const QDeadlineTimer end(kLongestLastTries);;
         std::this_thread::sleep_for(kBetweenLastTries)) {
        try {
            if (!isModelBeingReverted())
                runCycle(
                    "Admin DB: End of server process", [](const auto&) {}, false);
            return true;
        } catch (const std::exception& error) {
            const bool isOver = end.hasExpired();
            logMessage(isOver ? kLogFatal : kLogInfo,
                       "The last reports of devices can't be written%1: %2", isOver ? "" : " yet",
                       error.what());
            if (isOver)
                return false;
        }
    }
}

void PeriodicChecks::end()
{
    m_timer.stop();
    m_closeRoads();
    const int exitCode = writeLastReports() ? 0 : kGaveUpExitCode;
    m_unwritten.reset();
    if (!ServerDBCache::instance().waitForTasks(kLongestWaitForTasks))
        logMessage(kLogFatal, "The services may not have learnt of all enrolled clients");
    QCoreApplication::exit(exitCode);
}

void PeriodicChecks::followUncertainNotice()
try {
    if (!hasUncertainNotice.exchange(false))
        return;
    const qint32 model = loadModelInfo();
    if (model == m_noticedModel && !m_restAfterNotice.hasExpired()) {
        hasUncertainNotice = true; // the update may not be committed yet
        return;
    }
    m_noticedModel = model;
    m_restAfterNotice = QDeadlineTimer(kDoubt);
    ServerDBCache::instance().markModelChanged();
} catch (const std::exception&) {
    hasUncertainNotice = true; // the next exchange tells why
}

bool PeriodicChecks::isWorkDue()
{
    // Whatever is due now was due before, and would be tried every second.
    if (m_hasFailed && !m_nextExchange.hasExpired())
        return false;
    followUncertainNotice();
    if (ServerDBCache::instance().isModelChanged()) {
        logMessage(kLogDebug, "handlePeriodicChecks, model update occurred");
        return true;
    }
    if (m_nextExchange.hasExpired()) {
        logMessage(kLogDebug, "handlePeriodicChecks, time limit reached");
        return true;
    }
    if (ServerDBCache::instance().emmDevices().wantsEarlyCycle() &&
        gPrefs()->has_committed_auto_add_new_mobile_clients()) {
        logMessage(kLogDebug, "handlePeriodicChecks, waiting Android devices");
        return true;
    }
    return false;
}

void PeriodicChecks::exchangeWithDatabase()
{
    // From its end, so that a slow one doesn't hold the cycle's lock for good.
    const auto rest = qScopeGuard(
        [this] { m_nextExchange = QDeadlineTimer(m_hasFailed ? kAfterFailure : kExchangePeriod); });
    checkLogLevelFile();
    endForgottenPause();
    const ServerDBCache& cache = ServerDBCache::instance();
    const bool wasAnnounced = cache.isModelChanged();
    const qint32 modelNumber = cache.getModelNumber();
    m_hasFailed = true;
    runCycle("Admin DB: periodic checks", [this](const ZT::DatabaseConnectionPtr& connection) {
        const auto preferences = DB_Preferences::getPreferences(connection, true);
        logChanges(*gPrefs(), preferences);
        setPrefs(preferences);
        m_smartGroups.applyPreferences(preferences); // the notice of a change may have got lost
    });
    m_hasFailed = false;
    m_watch.noteCycle();
    // The notice that got lost would have ended the update's pause, too. After one that came, a
    // pause is that of the next update.
    if (!wasAnnounced && cache.getModelNumber() != modelNumber)
        ZT::SslServer::instance().pauseAccepting(false);
}
