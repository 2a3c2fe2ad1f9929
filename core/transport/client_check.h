// Who may stay connected: a device with a certificate of the system's CA that hasn't been revoked
// and names no foreign service.
#pragma once

#include <QSslError>
#include <QString>

#include <chrono>
#include <map>
#include <mutex>

class QSslSocket;

// Logs why a handshake failed. The errors stand, so the connection ends.
void reportSslErrors(const QString& peer, const QList<QSslError>& errors);

// After the handshake: how many reasons there are to refuse the peer. Logs each.
[[nodiscard]] int checkClientCertificate(const QString& peer, const QSslSocket& socket);

// Keeps repeated errors of one peer out of the log: one report an hour.
class SslErrorThrottle {
public:
    using Time = std::chrono::steady_clock::time_point;
    struct Decision {
        int suppressed; // occurrences since the last report
        bool report;
    };

    Decision check(const QString& peer, const QString& errorText, Time now);
    size_t size() const { return m_entries.size(); }

private:
    struct Entry {
        Time lastReport;
        int suppressed = 0;
    };
    void makeRoom(Time now);

    std::mutex m_mutex;
    std::map<std::pair<QString, QString>, Entry> m_entries;
};
