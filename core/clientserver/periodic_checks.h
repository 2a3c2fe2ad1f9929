// What the client server does every second, on the main thread: it ends when it has been asked to,
// exchanges what devices have reported with the database, and keeps smart groups up to date.
#pragma once

#include "clientserver/cycle_watch.h"
#include "runtime/db/connection.h"
#include "runtime/process/process_end.h"

#include <QDeadlineTimer>
#include <QTimer>

#include <functional>
#include <optional>

class SmartGroupService;

class PeriodicChecks : public QObject {
public:
    PeriodicChecks(QObject* parent, SmartGroupService& smartGroups);

    // An orderly end calls `close` and then writes, in one last cycle, all that devices have been
    // told was received. No request may be served once it has returned.
    void closeRoadsWith(std::function<void()> close) { m_closeRoads = std::move(close); }

private:
    void run();
    void end();
    void followUncertainNotice();
    bool isWorkDue();
    void exchangeWithDatabase();

    SmartGroupService& m_smartGroups;
    std::function<void()> m_closeRoads = [] {};
    std::optional<UnfinishedWork> m_unwritten; // until the last cycle has been committed
    QTimer m_timer;
    QDeadlineTimer m_nextExchange{0}; // not by the time of day, which may be set back
    bool m_hasFailed = false;         // the last cycle
    qint32 m_noticedModel = 0;        // when an uncertain notice was followed last
    QDeadlineTimer m_restAfterNotice{0};
    CycleWatch m_watch;
};

// A cycle of the server's cache in a transaction of that name, which does `first` before it. See
// `ServerDBCache::syncData` for `mayWait`.
void runCycle(const char* name, const std::function<void(const ZT::DatabaseConnectionPtr&)>& first,
              bool mayWait = true);

// A notice says that the model has been updated: the next check reads it. One that isn't certain
// may be any device's doing, and reading takes long; without a new model it counts once in ten
// minutes. Any thread may call.
void noteModelUpdate(bool isCertain);

// Whether nobody has updated the model in a pause of the last ten minutes. Any device can have the
// bus ask for another, by an empty notice. Any thread may call.
bool wasPausedForNothing();

// SIGINT and SIGTERM end the process in order, and in time; SIGHUP reads the ports again, SIGQUIT
// is left to the quit watch.
void installClientServerSignalHandlers();

// Every second: once SIGQUIT has come, the process accepts nothing more and ends with 100.
void startQuitWatch(QObject* parent);
