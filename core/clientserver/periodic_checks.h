// What the client server does every second, on the main thread: it ends when it has been asked to,
// exchanges what devices have reported with the database, and keeps smart groups up to date.
#pragma once

#include <QDeadlineTimer>
#include <QTimer>

class SmartGroupService;

class PeriodicChecks : public QObject {
public:
    PeriodicChecks(QObject* parent, SmartGroupService& smartGroups);

private:
    void run();
    bool isWorkDue() const;
    void exchangeWithDatabase();

    SmartGroupService& m_smartGroups;
    QTimer m_timer;
    QDeadlineTimer m_nextExchange{0}; // not by the time of day, which may be set back
};

// SIGINT and SIGTERM end the process in order, SIGHUP reads the ports again, SIGQUIT is left to the
// quit watch.
void installClientServerSignalHandlers();
bool isTerminationRequested();

// Every second: once SIGQUIT has come, the process accepts nothing more and ends with 100.
void startQuitWatch(QObject* parent);
