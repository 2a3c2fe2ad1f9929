#include "smartgroups/reported_identities.h"

#include "runtime/db/transaction.h"
#include "runtime/log.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QScopeGuard>

void ReportedIdentities::addIdentitiesForClient(ucgid_t client,
                                                const gpb_server::ClientIdentitySet& identities)
{
    if (isLogLevelEnabled(kLogDebug))
        logMessage(kLogDebug,
                   "Smart Filter: addIdentitiesForClient %1, identities being recorded: %2", client,
                   identities.ShortDebugString());
    DB_UserIdentity::List list;
    for (const gpb_server::ClientIdentity& identity : identities.client())
        list.push_back({QString::fromStdString(identity.shortname()),
                        QString::fromStdString(identity.domainname())});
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
