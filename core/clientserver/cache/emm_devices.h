// Android devices don't log on: their management service announces those that aren't enrolled yet.
// Used on the cycle's thread only, which needs an event loop.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"
#include "runtime/try_again.h"

#include <QStringList>
#include <QVariantMap>

#include <optional>

class ServerDBCache;
struct NetworkReply;

namespace msg {
struct Message;
}

class EmmDevices {
public:
    explicit EmmDevices(ServerDBCache& cache);

    // An announcement: the serials by device id. They wait for a cycle, once the web application
    // has told their enterprise, and take the place of the previous announcement.
    void slotNewEMMDevices(const msg::Message& message);

    using Serials = QMap<QString, QString>; // by device id
    const Serials& waiting() const { return m_pendingEmmDevices; }
    // The group in which they can be enrolled now. Without one the log says why they wait.
    std::optional<ucgid_t> groupToJoin(const ZT::DatabaseConnectionPtr& connection);
    // These don't wait any more; if others do, they don't wait long.
    void noteHandled(const QStringList& devices);
    void forgetWaiting() { m_pendingEmmDevices.clear(); }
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
    Serials m_pendingEmmDevices;
    QString m_whyWaiting; // as the log has it
    QStringList m_emmEnterpriseNames;
    bool m_wantsEarlyCycle = false;
};
