/*
 * Collects the accounts that clients report, and writes them in batches. addIdentitiesForClient
 * filters a set, reserves room for it and lets it replace the client's waiting one.
 * syncUserIdentities takes everything that waits out of the shared maps, so that the mutex isn't
 * held during the database work, and puts it back if that fails. m_waiting and m_shares have the
 * same keys and change together under m_mutex.
 */
#include "smartgroups/reported_identities.h"

#include "runtime/db/transaction.h"
#include "runtime/log_throttle.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QScopeGuard>

namespace {

constexpr size_t kLongestName = 1024; // bytes; the table's key takes a little more
constexpr size_t kLongestLogText = 4096;

qint64 bytesOf(const DB_UserIdentity::List& list)
{
    qint64 bytes = 0;
    for (const DB_UserIdentityRecord& identity : list)
        bytes += qint64(sizeof identity) +
                 qint64(sizeof(QChar)) * (identity.short_name.size() + identity.domain_name.size());
    return bytes;
}

} // namespace

void ReportedIdentities::addIdentitiesForClient(ucgid_t client,
                                                const gpb_server::ClientIdentitySet& identities)
{
    // The debug text is costly to build for a large set, so the level is checked first.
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
    // The client's earlier set still holds its share at this point, so for a moment both count.
    // Without room the function returns early, and the earlier set goes on waiting.
    Budget::Share share = m_room.take(bytesOf(list));
    if (!share) {
        static LogThrottle throttle;
        throttle.log(kLogWarn, "Smart Filter: no room for the %1 identities of client %2",
                     list.size(), client);
        return;
    }
    const std::lock_guard lock(m_mutex);
    // The old set ends up in `list`, which was declared before the lock and is therefore freed
    // after the mutex is released.
    m_waiting[client].swap(list);
    m_shares[client] = std::move(share);
}

void ReportedIdentities::syncUserIdentities(const ZT::DatabaseConnectionPtr& connection)
{
    std::map<ucgid_t, DB_UserIdentity::List> taken;
    std::map<ucgid_t, Budget::Share> shares;
    {
        const std::lock_guard lock(m_mutex);
        taken.swap(m_waiting);
        shares.swap(m_shares);
    }
    if (taken.empty())
        return;
    auto giveBack = qScopeGuard([&] {
        const std::lock_guard lock(m_mutex);
        // merge leaves keys alone that are already there, so a newer set of the same client wins
        // over the one that failed. Its older share stays behind in `shares` and is released with
        // it.
        m_waiting.merge(taken); // what has come meanwhile stays
        m_shares.merge(shares);
    });
    logMessage(kLogDebug, "Syncing user identities");
    ZT::DatabaseTransaction transaction(QStringLiteral("syncUserIdentities"), connection);
    DB_UserIdentity::storeIdentities(connection, taken);
    transaction.commit();
    // Only after the commit: an exception before this line makes the guard give everything back.
    giveBack.dismiss();
    for (const auto& [client, identities] : taken)
        logMessage(kLogDebug,
                   "Smart Filter, syncUserIdentities: identities updated in DB for ucgID: %1",
                   client);
    logMessage(kLogDebug, "Done syncing user identities");
}
