#include "admindb/clients/client_updates.h"
#include "admindb/clients/items.h"
#include "admindb/settings/kiosk.h"
#include "admindb/settings/model_info.h"
#include "clientserver/cache/server_db_cache.h"
#include "runtime/db/attempt.h"
#include "runtime/db/database_mgr.h"

#include "zephtor/zt_gpb/ZTDjangoRestMessages.pb.h"

namespace {

constexpr int kLongestTryMs = 30'000;
constexpr char kSyncData[] = "void ServerDBCache::syncData()"; // as the log has always named it

QString idList(const std::unordered_set<ucgid_t>& ids)
{
    QStringList texts;
    for (const ucgid_t id : ids)
        texts.append(QString::number(id));
    return texts.join(QStringLiteral(", "));
}

void updateClients(const ZT::DatabaseConnectionPtr& connection, const char* assignment,
                   const std::unordered_set<ucgid_t>& ids)
{
    ZT::DatabaseQuery query(
        connection,
        fillText("UPDATE admin.user SET %1 WHERE ucg_id = ANY(?::bigint[])", assignment));
    query.addBindValue(ZT::idArray(ids));
    query.exec();
}

// The rows that still belong to the client that logged on: since then it may have been removed, and
// added again under another id.
std::unordered_map<quint32, ucgid_t> currentRows(const ZT::DatabaseConnectionPtr& connection,
                                                 const std::unordered_map<QString, DB_User>& logons)
{
    std::vector<quint32> ids;
    ids.reserve(logons.size());
    for (const auto& [name, user] : logons)
        ids.push_back(user.id);
    ZT::DatabaseQuery query(connection, "SELECT id, ucg_id FROM admin.user "
                                        "WHERE new_user_flag = 0 AND id = ANY(?::bigint[])");
    query.addBindValue(ZT::idArray(ids));
    std::unordered_map<quint32, ucgid_t> rows;
    while (query.next())
        rows.emplace(query.valueUInt(0), query.valueULongLong(1));
    return rows;
}

void writeLogons(const ZT::DatabaseConnectionPtr& connection,
                 const std::unordered_map<QString, DB_User>& logons)
{
    if (logons.empty())
        return;
    const auto rows = currentRows(connection, logons);
    const auto write = [&](const DB_User& user) {
        const auto row = rows.find(user.id);
        if (row != rows.end() && row->second == user.ucg_id)
            dbUserUpdateStatusForPrimaryKey(connection, user.id, true, user.ucg_id, user.ip_address,
                                            user.platform, user.free_root_space, 0,
                                            user.unique_machine_id);
    };
    const auto writeAll = [&] {
        for (const auto& [name, user] : logons)
            write(user);
    };
    if (ZT::attempt(connection, writeAll, "Writing the logons one by one, since not all pass: %1"))
        return;
    // What the database refuses it would refuse in every cycle, and everything else with it.
    for (const auto& [name, user] : logons) {
        if (connection->serverTransaction() == ZT::DatabaseConnection::ServerTransaction::None)
            return; // lost: the next cycle has them all again
        (void)ZT::attempt(
            connection, [&] { write(user); }, "The logon of client %1 can't be written: %2",
            user.ucg_id);
    }
}

// Devices that want to become clients, or that bear another client's name. Nothing enrols them yet.
void handleNewClients(const std::unordered_map<QString, DB_User>& devices)
{
    if (!devices.empty())
        logMessage(kLogInfo, "%1 devices that are no clients have tried to log on", devices.size());
}

} // namespace

void ServerDBCache::Collected::addOlder(Collected&& older)
{
    // What is there already is newer, and stays.
    loginMap.merge(older.loginMap);
    newClientNameDB_UserMap.merge(older.newClientNameDB_UserMap);
    needsInventoryClientClearSet.merge(older.needsInventoryClientClearSet);
    priorNameClearSet.merge(older.priorNameClearSet);
}

Cycle ServerDBCache::syncData(bool mayWait)
{
    const bool waits = mayWait && (!m_lastSync.isValid() || m_lastSync.hasExpired(kLongestTryMs));
    const unsigned flags = waits ? 0u : unsigned(ZT::DatabaseConnection::TryLock);
    const auto connection = ZT::DatabaseMgr::getConnection();
    Cycle cycle;
    if (!connection->advisoryTransactionLock(zt_rest_server::MODEL_UPDATE_SYNC_KEY, flags)) {
        logMessage(kLogTrace, "%1 could not obtain lock, doing nothing", kSyncData);
        return cycle;
    }
    logMessage(kLogTrace, "%1 lock obtained, running syncdata. (Flags=%2)", kSyncData, flags);
    m_lastSync.start();

    // The number tells of a change as well: its notice may have got lost.
    const qint32 modelNumber = loadModelInfo();
    if (m_modelChanged.exchange(false) || modelNumber != m_modelNumber || !m_isModelServed) {
        cycle.onRollback([this] { markModelChanged(); });
        m_isModelServed = readModelData(connection, cycle);
    }
    m_clientUpgrades.set(dbClientUpgradeInfo(connection));
    takeCollected(cycle);
    writeCollected(connection, cycle);
    readClients(connection, cycle);
    cycle.onCommit([this, modelNumber] {
        if (m_isModelServed)
            m_modelNumber = modelNumber;
        logMessage(kLogDebug, "ServerDBCache::syncData() finished, found list of %1 allowed users",
                   m_clients.get()->records.size());
        Collected written; // freed after the lock
        const std::lock_guard lock(m_cacheLock);
        std::swap(written, m_written);
    });
    return cycle;
}

bool ServerDBCache::readModelData(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle)
{
    m_kioskCategories.set(loadKioskCategories());
    m_filesetNames.set(dbFilesetsGetNameHash(connection));
    m_revisionNames.set(dbFilesetsGetRevisionNameHash(connection));
    bool canBeServed = true;
    for (CycleStep* const step : m_steps)
        canBeServed &= step->readModel(connection, cycle);
    return canBeServed;
}

void ServerDBCache::takeCollected(Cycle& cycle)
{
    cycle.onRollback([this] {
        Collected older; // what is left of it is freed after the lock
        const std::lock_guard lock(m_cacheLock);
        std::swap(older, m_written);
        m_collected.addOlder(std::move(older));
    });
    const std::lock_guard lock(m_cacheLock);
    m_written = std::exchange(m_collected, {});
}

void ServerDBCache::writeCollected(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle)
{
    if (const auto& ids = m_written.needsInventoryClientClearSet; !ids.empty()) {
        logMessage(kLogDebug, "clearing the needsInventoryClient flag to user(s) %1", idList(ids));
        updateClients(connection, "needs_inventory_client = 0", ids);
    }
    if (const auto& ids = m_written.priorNameClearSet; !ids.empty()) {
        logMessage(kLogInfo, "clearing priorName for user(s) %1", idList(ids));
        updateClients(connection, "prior_name = NULL", ids);
    }
    applyPreferencesFromDatabase(connection);
    logMessage(kLogDebug,
               "ServerDBCache::syncData() started, writing status data (model: %1, login: %2, new "
               "users: %3)",
               getModelNumber(), m_written.loginMap.size(),
               m_written.newClientNameDB_UserMap.size());
    writeLogons(connection, m_written.loginMap);
    for (CycleStep* const step : m_steps)
        step->exchange(connection, cycle);
    handleNewClients(m_written.newClientNameDB_UserMap);
}

// After the commit: the transaction sees clients of its own making, whose ids may never exist.
void ServerDBCache::readClients(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle)
{
    cycle.publish(m_itemNames, dbItemNames(connection));
    cycle.publish(m_clients, dbUsersGetUserCachedInfo(connection));
    m_certificateOwners.replace(dbCertificateRows(connection)); // a revocation needs no commit
    cycle.publish(m_kioskDownloadCounts, dbUsersStatusGetKioskDownloadCounts(connection));
}
