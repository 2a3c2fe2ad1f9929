// Keeps the revocation lists of a server process current.
//
// One refresh at a time, on a thread of its own that waits for no other; any thread may ask for
// one. After a failure the next refresh follows in 30 seconds, then in twice as long each time,
// up to 15 minutes: a server without lists accepts every revoked device.
#pragma once

#include "transport/trust/revocation_store.h"

#include <QObject>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

// The way to the lists that the store needs: over HTTPS, and to the auth service for a CA that
// names no address. Called once at start-up by every process that judges devices.
void installCrlDownload();

class RevocationRefresh : public QObject {
    Q_OBJECT
public:
    explicit RevocationRefresh(std::chrono::milliseconds firstRetry = std::chrono::seconds(30),
                               QObject* parent = nullptr);
    ~RevocationRefresh() override; // waits for a refresh that is under way

    // Takes a new list of CAs; when it differs from the current one, their revocations follow at
    // once.
    void setCaForClients(const QList<QSslCertificate>& list);
    // For a notice that something was revoked. One that comes during a refresh starts another.
    void refresh();

signals:
    void finished(bool success); // on the object's thread

private:
    void run(std::chrono::milliseconds firstRetry);

    std::mutex m_mutex;
    std::condition_variable m_wake;
    bool m_isWanted = false;
    bool m_isEnding = false;
    std::thread m_thread; // last: it uses the others
};
