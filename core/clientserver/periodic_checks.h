// What the client server does every second, on the main thread: it ends when it has been asked to,
// and exchanges what devices have reported with the database.
#pragma once

#include <QDeadlineTimer>
#include <QTimer>

class PeriodicChecks : public QObject {
public:
    explicit PeriodicChecks(QObject* parent);

private:
    void run();
    bool isWorkDue() const;
    void exchangeWithDatabase();

    QTimer m_timer;
    QDeadlineTimer m_nextExchange{0}; // not by the time of day, which may be set back
};

// SIGINT and SIGTERM end the process in order, SIGHUP reads the ports again, SIGQUIT is left to the
// quit watch.
void installClientServerSignalHandlers();
bool isTerminationRequested();

// Every second: once SIGQUIT has come, the process accepts nothing more and ends with 100.
void startQuitWatch(QObject* parent);
