// Android devices don't log on: their management service announces those that aren't enrolled yet.
// Used on the cycle's thread only, which needs an event loop.
#pragma once

#include "runtime/try_again.h"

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
    explicit EmmDevices(ServerDBCache& cache);

    // An announcement: the serials by device id. They join the cache's new clients, once the web
    // application has told their enterprise, and take the place of the previous announcement.
    void slotNewEMMDevices(const msg::Message& message);

    // Only these may be enrolled.
    bool isPending(const QString& device) const { return m_pendingEmmDevices.contains(device); }
    void noteEnrolled(const QString& device) { m_pendingEmmDevices.remove(device); }
    // That of the last announcement; empty before the first.
    QString enterpriseName() const { return m_emmEnterpriseNames.value(0); }

    // From an announcement until a cycle has begun.
    bool wantsEarlyCycle() const { return m_wantsEarlyCycle; }
    void noteCycle() { m_wantsEarlyCycle = false; }

private:
    void askForEnterprise();
    bool takeEnterprises(const NetworkReply& reply);
    void _slotNewEMMDevices(const QVariantMap& devices);

    ServerDBCache& m_cache;
    QVariantMap m_announced; // until their enterprise is known
    bool m_isAsking = false;
    TryAgain m_retry;
    QSet<QString> m_pendingEmmDevices;
    QStringList m_emmEnterpriseNames;
    bool m_wantsEarlyCycle = false;
};
