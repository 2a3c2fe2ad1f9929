// The heartbeat of the admin server process, on the main thread: twice a second it looks at what
// the signal handlers noted, every five seconds at what the process schedules for itself.
#pragma once

#include <QBasicTimer>
#include <QObject>

class AdminTimer : public QObject {
    Q_OBJECT
public:
    static AdminTimer& instance();

    void start();
    void stop();

protected:
    void timerEvent(QTimerEvent* event) override;

private:
    AdminTimer() = default;
    void handleSignals();

    QBasicTimer m_timer;
    qint64 m_nextFiveSecondWork = 0; // seconds since 1970
};

// SIGINT and SIGTERM end the process in order, SIGQUIT as well, SIGHUP reads the ports again.
void installAdminSignalHandlers();
