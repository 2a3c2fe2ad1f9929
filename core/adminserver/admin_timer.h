// The heartbeat of the admin server process, on the main thread: twice a second it looks at what
// the signal handlers noted, every five seconds at what the process schedules for itself.
#pragma once

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QBasicTimer>
#include <QDeadlineTimer>
#include <QObject>

class AdminTimer : public QObject {
    Q_OBJECT
public:
    static AdminTimer& instance();

    void start();
    // Ends the event loop once all threads have ended; it goes on until then, so that the last
    // messages still leave.
    void quitWhenIdle();

protected:
    void timerEvent(QTimerEvent* event) override;

private:
    void handleSignals();
    void pingAndroidEmmApps();

    QBasicTimer m_timer;
    QBasicTimer m_quitTimer;
    // Not by the time of day: somebody may set it back.
    QDeadlineTimer m_nextWork;
    QDeadlineTimer m_nextPing;
    bool m_isPinging = false;
};

// Makes a request of the process's own, which needs no session and gets no answer. One at a time
// for each code, see runOnceInBackground. Any thread may call.
void scheduleSingleRequest(gpb_server::AdminRequestType code);
