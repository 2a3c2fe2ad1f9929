// Keeps the revocation lists of a server process current.
//
// One refresh at a time, on a thread of the global pool; the object itself lives on the main
// thread. After a failure the next refresh follows in 30 seconds, then in twice as long each time,
// up to 15 minutes: a server without lists accepts every revoked device.
#pragma once

#include "transport/trust/revocation_store.h"

#include <QFutureWatcher>
#include <QTimer>

#include <chrono>

// The way to the lists that the store needs: over HTTPS, and to the auth service for a CA that
// names no address. Called once at start-up by every process that judges devices.
void installCrlDownload();

class RevocationRefresh : public QObject {
    Q_OBJECT
public:
    explicit RevocationRefresh(std::chrono::milliseconds firstRetry = std::chrono::seconds(30),
                               QObject* parent = nullptr);

    // Takes a new list of CAs; when it differs from the current one, their revocations follow at
    // once.
    void setCaForClients(const QList<QSslCertificate>& list);
    // For a notice that something was revoked. One that comes during a refresh starts another.
    void refresh();

signals:
    void finished(bool success);

private:
    void onFinished();

    QFutureWatcher<bool> m_running;
    bool m_isWantedAgain = false;
    QTimer m_timer;
    const std::chrono::milliseconds m_firstRetry;
    std::chrono::milliseconds m_retryAfter;
};
