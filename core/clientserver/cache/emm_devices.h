// Android devices don't log on: their management service announces those that aren't enrolled yet.
// Used on the cycle's thread only, which needs an event loop.
#pragma once

#include <QSet>
#include <QStringList>
#include <QVariantMap>

class ServerDBCache;
struct NetworkReply;

namespace msg {
struct Message;
}

class EmmDevices {
public:
    explicit EmmDevices(ServerDBCache& cache) : m_cache(cache) {}

    // An announcement: the serials by device id. They join the cache's new clients, once the name
    // of their enterprise is known, and take the place of the previous announcement.
    void slotNewEMMDevices(const msg::Message& message);

    // Only these may be enrolled.
    bool isPending(const QString& device) const { return m_pendingEmmDevices.contains(device); }
    void noteEnrolled(const QString& device) { m_pendingEmmDevices.remove(device); }
    // Empty before the first announcement.
    QString enterpriseName() const { return m_emmEnterpriseNames.value(0); }

    // From an announcement until a cycle has begun.
    bool wantsEarlyCycle() const { return m_wantsEarlyCycle; }
    void noteCycle() { m_wantsEarlyCycle = false; }

private:
    bool takeEnterprises(const NetworkReply& reply);
    void _slotNewEMMDevices(const QVariantMap& devices);

    ServerDBCache& m_cache;
    QSet<QString> m_pendingEmmDevices;
    QStringList m_emmEnterpriseNames;
    bool m_wantsEarlyCycle = false;
};
