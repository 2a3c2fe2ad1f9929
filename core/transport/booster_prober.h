// Finds out which of a device's servers and boosters answer, and how fast, by a TLS handshake with
// all of them at the same time.
//
// Lives on a thread with an event loop, where it is called and emits. The probes have threads of
// their own. Reachable means that we trust the server, not that it accepts our certificate.
#pragma once

#include "transport/booster_status.h"
#include "transport/socket_man.h"

#include <QBasicTimer>
#include <QObject>

#include <vector>

namespace ZT {

class BoosterServerProber : public QObject {
    Q_OBJECT
public:
    struct Settings {
        QList<std::pair<QString, quint16>> servers; // host and base port, the most wanted first
        quint64 probeIntervalMs = 60'000;
        quint64 reserved1 = 0;
        quint64 reserved2 = 0;
        qint32 maxAttempts = 1; // for each server in one pass
        quint64 retryPauseMs = 0;
        // First try the base port + 2 of the current server's host, + 4 of others.
        bool useAlternatePort = false;

        bool operator==(const Settings& other) const; // whatever `useAlternatePort` is
    };

    // `connectionOptions` is asked at the beginning of each pass, on the prober's thread. Servers
    // on the host of `currentServer` are verified as the server, all others as boosters.
    BoosterServerProber(Settings settings, std::function<ConnectionOptions()> connectionOptions,
                        BoosterServerStatus currentServer, QObject* parent = nullptr);
    // Waits for the connections that are being made; no further one begins.
    ~BoosterServerProber() override;

    // A pass after every interval, unless one is still running.
    void start();
    void setProbeInterval(quint64 intervalMs);
    // A pass now. One that is still running is given up.
    void checkAllServers();

    // In the configured order; all unknown until the first pass has ended.
    const BoosterServerStatuses& statuses() const { return m_statuses; }
    // Until the next pass ends.
    void markServerUnreachable(const BoosterServerStatus& server);

signals:
    void statusUpdated(const QList<ZT::BoosterServerStatus>& newStatus,
                       const QList<ZT::BoosterServerStatus>& oldStatus);

protected:
    void timerEvent(QTimerEvent* event) override;

private:
    class Pass;

    BoosterServerStatuses unknownStatuses() const;
    void onProbeFinished(Pass* pass);

    const std::function<ConnectionOptions()> m_connectionOptions;
    const BoosterServerStatus m_currentServer;
    Settings m_settings;
    BoosterServerStatuses m_statuses;
    QBasicTimer m_timer;
    std::vector<std::unique_ptr<Pass>> m_passes; // that are running; only the newest counts
};

} // namespace ZT
