#include "ztxfilesets/application_controller.h"

#include "filesets/store/fileset_paths.h"
#include "runtime/log.h"
#include "runtime/metrics.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/paths.h"
#include "runtime/quit_flag.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"
#include "ztxfilesets/client_requests.h"
#include "ztxfilesets/sync_manager.h"

#include <QFile>

namespace {

using Status = SyncProgressStatus;

constexpr int kMostAttempts = 3;

void startMetrics()
try {
    startMetricsExposer("127.0.0.1:21113", "zephtor_http_filesets");
} catch (const std::exception& error) {
    logMessage(kLogWarn, "Monitoring initialization failed: %1", error.what());
}

} // namespace

ApplicationController::ApplicationController(msg::nats::MessagingController& bus,
                                             SyncManager& syncManager, QObject* parent,
                                             const ControllerPeriods& periods)
    : QObject(parent), m_bus(bus), m_syncManager(syncManager), m_periods(periods), m_record(bus),
      m_guard(bus.guardBucket(nats_bucket::kName, nats_bucket::kFilesetsSyncProgress)),
      m_syncedStamp(stampOfStore())
{
    startMetrics();
    // These reach us through the event loop, and so after the revisions are loaded.
    connect(&bus, &msg::nats::MessagingController::connected, this,
            &ApplicationController::onConnected, Qt::QueuedConnection);
    msg::nats::subscribe(
        bus, {{}, {}, nats_subjects::kServerUpdateModelFinishedFilesetsBuild}, this,
        [this](const msg::Message&) { onModelUpdate(); }, Qt::AutoConnection,
        std::chrono::seconds(1)); // each has a look at all containers
    // The filesets may have been built before the update was committed.
    msg::nats::subscribe(bus, {{}, {}, nats_subjects::kServerUpdateModelFinished}, this,
                         [this](const msg::Message&) { lookAtDatabase(); });
    m_idleNoticeRest.setSingleShot(true);
    m_idleNoticeRest.callOnTimeout(this, [this] {
        if (std::exchange(m_isNoticeWaiting, false))
            onModelUpdate();
    });
    auto* const timer = new QTimer(this);
    timer->callOnTimeout(this, &ApplicationController::retryFailedSyncAfterTickle);
    timer->callOnTimeout(this, &ApplicationController::syncUnannouncedUpdate);
    timer->start(periods.retryCheck);
    auto* const look = new QTimer(this);
    look->callOnTimeout(this, &ApplicationController::lookAtDatabase);
    look->start(periods.databaseLook);
    m_databaseReader.setMaxThreadCount(1);

    msg::nats::loadNatsConfiguration(bus, "Zephtor_Cloud_Fileset");
    msg::nats::followCertificateFiles(bus);
    startClientRequestHandler(); // first: to compare a large bucket takes minutes
    loadRevisions();
    catchUpWithBus();
}

ApplicationController::~ApplicationController()
{
    m_requestThread.quit();
    m_requestThread.wait();
    if (m_syncThread)
        recordEndOfSync();
    // The next start syncs in any case, and what has failed may have been corrected by then.
    m_record.write({Status::Stopped, 0}, __func__);
}

void ApplicationController::loadRevisions()
try {
    m_syncManager.loadRevisions();
} catch (const std::exception& error) {
    if (isQuitRequested())
        return;
    const bool isBucketAway = !dynamic_cast<const StoreNotReady*>(&error);
    logMessage(kLogFatal,
               isBucketAway ? "Failed to load initial revisions state, this is very likely a "
                              "problem with S3 credentials: %1"
                            : "Failed to load initial revisions state: %1",
               error.what());
    m_record.write({Status::Failed, isBucketAway ? 1 : 0}, "loadRevisions");
    // An attempt in this very moment would fail the same way: it is left to the timer.
    m_isInitialized = m_bus.isConnected();
}

void ApplicationController::startClientRequestHandler()
{
    auto* const handler =
        new ClientRequestHandlerThread(m_bus, m_syncManager, m_periods.databaseRetry);
    m_requestThread.setObjectName(QStringLiteral("Client Req Handler Thread"));
    handler->moveToThread(&m_requestThread);
    connect(&m_requestThread, &QThread::started, handler, &ClientRequestHandlerThread::start);
    connect(&m_requestThread, &QThread::finished, handler, &QObject::deleteLater);
    m_requestThread.start();
    logMessage(kLogDebug, "starting client request handler.");
}

void ApplicationController::onConnected()
{
    catchUpWithBus();
    if (std::exchange(m_hasBeenConnected, true))
        syncMissedUpdates();
}

void ApplicationController::catchUpWithBus()
{
    if (!m_bus.isConnected())
        return;
    m_record.writeWhatWasHeldBack("initializeSyncProgress");
    if (!m_isInitialized)
        initializeSyncProgress();
}

void ApplicationController::initializeSyncProgress()
{
    SyncProgress progress;
    try {
        progress = SyncProgress::fromJson(m_record.read().value);
    } catch (const std::out_of_range&) {
        // The very first start.
    } catch (const std::exception& error) {
        return logMessage(kLogFatal,
                          "ApplicationController failed to initialized SyncProgress: %1.",
                          error.what());
    }
    m_isInitialized = true;
    if (progress.status == Status::Running || progress.status == Status::Interrupted)
        return runWithRetry(Status::Interrupted, progress.retryCount);
    if (progress.status == Status::Failed)
        return runWithRetry(Status::Failed, progress.retryCount);
    m_record.write({}, __func__);
    syncMissedUpdates();
}

// Nobody repeats a notice that was sent while we couldn't hear it.
void ApplicationController::syncMissedUpdates()
{
    // The first model update makes the store.
    if (!QFile::exists(filesetsFolderPath(serverPaths().dataFolder)))
        return;
    m_syncManager.expectMore();
    syncFilesets();
}

// Any device can have the bus repeat the notice without end, and each sync reads the whole store.
// So one that comes without a change of the store is followed at once only after a rest. Until then
// the last sync speaks for it.
void ApplicationController::onModelUpdate()
{
    if (stampOfStore() == m_syncedStamp) {
        if (m_idleNoticeRest.isActive()) {
            if (!std::exchange(m_isNoticeWaiting, true))
                logMessage(kLogInfo,
                           "The model update has changed no fileset: the next sync waits");
            if (!m_syncThread) // or its end will tell
                publishOutcome();
            return;
        }
        m_idleNoticeRest.start(m_periods.restAfterIdleNotice);
    } else {
        m_syncManager.expectMore();
    }
    syncFilesets();
}

void ApplicationController::syncFilesets()
{
    if (m_syncThread) {
        m_runAgain = true;
        return logMessage(kLogWarn, "Sync is already running, will run again after it finishes.");
    }
    SyncProgress progress;
    try {
        progress = SyncProgress::fromJson(m_record.read().value);
    } catch (const std::exception& error) {
        logMessage(kLogFatal, "Failed in syncFilesets: %1", error.what());
    }
    if (progress.hasFailed() && progress.retryCount >= kMostAttempts)
        return logMessage(kLogFatal, "Fileset Sync processor failed/crashed maximum number of "
                                     "times; will not retry");
    // No sync of ours runs: one that the record tells of was cut off.
    runWithRetry(progress.status == Status::Running ? Status::Interrupted : progress.status,
                 progress.retryCount);
}

void ApplicationController::retryFailedSyncAfterTickle()
try {
    catchUpWithBus();
    if (m_syncThread)
        return;
    const msg::KeyValueEntry entry = m_record.read();
    const SyncProgress progress = SyncProgress::fromJson(entry.value);
    // Of either sign: the clock may have been set back.
    const qint64 age = std::abs(entry.created.msecsTo(QDateTime::currentDateTimeUtc()));
    if (!progress.hasFailed() || !entry.created.isValid() ||
        age < m_periods.restAfterFailure.count())
        return;
    logMessage(kLogFatal, "The last status was %1, resetting the counter in order to retry",
               entry.value);
    runWithRetry(progress.status, 0);
    emit syncRetryTriggered();
} catch (const std::exception& error) {
    logMessage(kLogFatal, "%1 failed to read kvStore value: %2", "retryFailedSyncAfterTickle",
               error.what());
}

// A notice can get lost while the connection lasts. An update that is still at work will send one.
void ApplicationController::syncUnannouncedUpdate()
{
    const quint64 stamp = stampOfStore();
    const bool isAtRest = stamp == std::exchange(m_seenStamp, stamp);
    if (isAtRest && stamp != m_syncedStamp && m_isInitialized && !m_syncThread)
        syncFilesets();
}

// The notice of a model update may come before its commit. Neither that nor the main thread can
// wait for the database.
void ApplicationController::lookAtDatabase()
{
    if (!m_isInitialized || m_syncThread || !m_syncManager.awaitsDatabase())
        return;
    m_databaseReader.tryStart([this] {
        try {
            if (m_syncManager.isMorePublished())
                QMetaObject::invokeMethod(this, &ApplicationController::syncMissedUpdates,
                                          Qt::QueuedConnection);
        } catch (const std::exception& error) {
            logMessage(kLogInfo, "The database still doesn't tell what is published: %1",
                       error.what());
        }
    });
}

// The one way to start a sync.
void ApplicationController::runWithRetry(Status status, int retryCount)
{
    if (m_syncThread)
        return;
    m_isInitialized = true;
    if (retryCount >= kMostAttempts)
        return m_record.write({status, retryCount}, __func__);
    m_attempt = retryCount + 1;
    m_record.write({Status::Running, m_attempt}, __func__);
    m_hasSucceeded = false;
    m_isStoreReady = true;
    m_syncedStamp = stampOfStore();
    m_syncThread.reset(QThread::create([this] {
        try {
            m_syncManager.run();
            m_hasSucceeded = true;
        } catch (const std::exception& error) {
            m_isStoreReady = !dynamic_cast<const StoreNotReady*>(&error);
            if (isQuitRequested())
                logMessage(kLogInfo, "The sync is cut off, and goes on at the next start.");
            else
                logMessage(kLogFatal, "Failed in runWithRetry: %1", error.what());
        }
    }));
    m_syncThread->setObjectName(QStringLiteral("sync"));
    connect(m_syncThread.get(), &QThread::finished, this, &ApplicationController::onSyncFinished);
    m_syncThread->start();
}

void ApplicationController::recordEndOfSync()
{
    m_syncThread->wait();
    m_syncThread.reset();
    const bool hasSucceeded = m_hasSucceeded;
    if (!hasSucceeded && isQuitRequested())
        return; // cut off, which is no failure
    // What the store lacks is no reason to leave out the next model update, which may bring it.
    m_record.write(hasSucceeded ? SyncProgress()
                                : SyncProgress{Status::Failed, m_isStoreReady ? m_attempt : 0},
                   "runWithRetry");
    publishOutcome();
}

void ApplicationController::publishOutcome()
{
    m_bus.publish({nats_subjects::kServerHttpsFilesetsFinished,
                   m_hasSucceeded ? R"({"status": "0"})" : R"({"status": "-1"})", nullptr});
}

void ApplicationController::onSyncFinished()
{
    recordEndOfSync();
    if (!m_runAgain || isQuitRequested())
        return;
    logMessage(kLogWarn, "Sync was requested again during previous run, starting another sync.");
    m_runAgain = false;
    runWithRetry(Status::Idle, 0);
}
