#include "smartgroups/reported_identities.h"

#include "runtime/db/transaction.h"
#include "runtime/log_throttle.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QScopeGuard>

namespace {

constexpr size_t kLongestName = 1024; // bytes; the table's key takes a little more
constexpr size_t kLongestLogText = 4096;

} // namespace

void ReportedIdentities::addIdentitiesForClient(ucgid_t client,
                                                const gpb_server::ClientIdentitySet& identities)
{
    if (isLogLevelEnabled(kLogDebug))
        logMessage(kLogDebug,
                   "Smart Filter: addIdentitiesForClient %1, identities being recorded: %2", client,
                   identities.ShortDebugString().substr(0, kLongestLogText));
    DB_UserIdentity::List list;
    for (const gpb_server::ClientIdentity& identity : identities.client()) {
        if (identity.shortname().size() <= kLongestName &&
            identity.domainname().size() <= kLongestName &&
            list.size() < DB_UserIdentity::kMostOfOneClient)
            list.push_back({QString::fromStdString(identity.shortname()),
                            QString::fromStdString(identity.domainname())});
    }
    if (const size_t dropped = size_t(identities.client_size()) - list.size()) {
        static LogThrottle throttle;
        throttle.log(kLogWarn, "Smart Filter: %1 identities of client %2 are too long or too many",
                     dropped, client);
    }
    const std::lock_guard lock(m_mutex);
    m_waiting[client].swap(list);
}

void ReportedIdentities::syncUserIdentities(const ZT::DatabaseConnectionPtr& connection)
{
    std::map<ucgid_t, DB_UserIdentity::List> taken;
    {
        const std::lock_guard lock(m_mutex);
        taken.swap(m_waiting);
    }
    if (taken.empty())
        return;
    auto giveBack = qScopeGuard([&] {
        const std::lock_guard lock(m_mutex);
        m_waiting.merge(taken); // what has come meanwhile stays
    });
    logMessage(kLogDebug, "Syncing user identities");
    ZT::DatabaseTransaction transaction(QStringLiteral("syncUserIdentities"), connection);
    DB_UserIdentity::storeIdentities(connection, taken);
    transaction.commit();
    giveBack.dismiss();
    logMessage(kLogDebug, "Done syncing user identities");
}
