// Decides when the store is mirrored: after each model update, at the start and after a lost
// connection to the bus, since an update may have been missed, when the store has changed or the
// database caught up with it without a notice, and from time to time while it keeps failing. One
// sync runs at a time, on a thread of its own; all else here happens on the main thread.
#pragma once

#include "messaging/messaging_controller.h"
#include "ztxfilesets/sync_progress.h"

#include <QThread>
#include <QThreadPool>
#include <QTimer>

#include <chrono>

class SyncManager;

struct ControllerPeriods {
    std::chrono::milliseconds retryCheck = std::chrono::minutes(5);
    std::chrono::milliseconds restAfterFailure = std::chrono::minutes(10);
    std::chrono::milliseconds databaseRetry = std::chrono::seconds(5);
    std::chrono::milliseconds databaseLook = std::chrono::minutes(1);
    std::chrono::milliseconds restAfterIdleNotice = std::chrono::minutes(10);
};

class ApplicationController : public QObject {
    Q_OBJECT
public:
    // Connects the bus, and waits for the first listing of the bucket.
    ApplicationController(msg::nats::MessagingController& bus, SyncManager& syncManager,
                          QObject* parent, const ControllerPeriods& periods = {});
    // Waits for a sync that runs: set the quit flag to cut it short.
    ~ApplicationController() override;

signals:
    void syncRetryTriggered();

private:
    void loadRevisions();
    void startClientRequestHandler();
    void onConnected();
    void catchUpWithBus();
    void initializeSyncProgress();
    void onModelUpdate();
    void syncFilesets();
    void syncMissedUpdates();
    void retryFailedSyncAfterTickle();
    void syncUnannouncedUpdate();
    void lookAtDatabase();

    void runWithRetry(SyncProgressStatus status, int retryCount);
    void recordEndOfSync();
    void publishOutcome();
    void onSyncFinished();

    msg::nats::MessagingController& m_bus;
    SyncManager& m_syncManager;
    const ControllerPeriods m_periods;
    SyncProgressRecord m_record;
    const std::unique_ptr<msg::KeyValueWriterBase> m_guard; // of that record
    bool m_isInitialized = false; // what an earlier process left in the record has been dealt with
    bool m_hasBeenConnected = false;
    QThread m_requestThread;

    std::unique_ptr<QThread> m_syncThread; // null between syncs
    int m_attempt = 0;                     // of the sync that runs, from 1
    std::atomic<bool> m_hasSucceeded = false;
    std::atomic<bool> m_isStoreReady = true;
    bool m_runAgain = false;
    QTimer m_idleNoticeRest;
    bool m_isNoticeWaiting = false; // for the end of that rest
    // What stampOfStore has given
    quint64 m_syncedStamp;        // as the last sync began, or this object
    quint64 m_seenStamp = 0;      // at the last check
    QThreadPool m_databaseReader; // last: its end waits for a look at the database
};
