#include "admindb/clients/client_updates.h"
#include "admindb/locks.h"
#include "admindb/settings/kiosk.h"
#include "admindb/settings/model_info.h"
#include "clientserver/cache/android_enrolment.h"
#include "clientserver/cache/enrolment.h"
#include "clientserver/cache/server_db_cache.h"
#include "messaging/client_certificates.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/query.h"
#include "runtime/db/refused_records.h"
#include "runtime/text/text_forms.h"
#include "transport/frame.h"

#include <QDeadlineTimer>

#include <ranges>
#include <thread>

namespace {

constexpr int kLongestTryMs = 30'000;
constexpr std::chrono::seconds kLongestLastTry{20};
constexpr std::chrono::seconds kLongestLastTryInUpdate{5};
constexpr std::chrono::milliseconds kBetweenTries{100};
constexpr size_t kMostNewcomers = 5000;                        // the others wait for the next cycle
constexpr char kSyncData[] = "void ServerDBCache::syncData()"; // as the log has always named it

// The database checks foreign keys row by row, by plans that the connection keeps. Those from the
// time when few clients had reported read whole tables, which are large by the end of one cycle.
void withIndexes(const ZT::DatabaseConnectionPtr& connection, const std::function<void()>& write)
{
    connection->execute("SET LOCAL enable_seqscan = off; SET LOCAL jit = off; DISCARD PLANS");
    write();
    connection->execute("SET LOCAL enable_seqscan TO DEFAULT; SET LOCAL jit TO DEFAULT");
}

void clearNeedsInventoryClients(const ZT::DatabaseConnectionPtr& connection,
                                const std::unordered_set<ucgid_t>& ids)
{
    ZT::DatabaseQuery query(connection, "UPDATE admin.user SET needs_inventory_client = 0 "
                                        "WHERE ucg_id = ANY(?::bigint[])");
    query.addBindValue(ZT::idArray(ids));
    query.exec();
}

// A client that has been renamed once more still goes by the name before.
void clearPriorNames(const ZT::DatabaseConnectionPtr& connection,
                     const std::unordered_map<ucgid_t, QString>& names)
{
    ZT::DatabaseQuery query(connection,
                            "UPDATE admin.user u SET prior_name = NULL "
                            "FROM unnest(?::bigint[], ?::text[]) AS v(ucg_id, prior_name) "
                            "WHERE u.ucg_id = v.ucg_id AND u.prior_name = v.prior_name");
    const auto values = std::views::values(names);
    query.bindValues(ZT::idArray(std::views::keys(names)),
                     ZT::textArray(QStringList(values.begin(), values.end())));
    query.exec();
}

void writeLogons(const ZT::DatabaseConnectionPtr& connection,
                 const std::unordered_map<ucgid_t, ClientLogon>& logons)
{
    std::vector<const ClientLogon*> all;
    all.reserve(logons.size());
    for (const auto& [id, logon] : logons)
        all.push_back(&logon);
    writeAllButRefused<const ClientLogon*>(
        connection, all, [&](auto some) { dbUsersUpdateLogons(connection, some); }, "logon",
        &ClientLogon::ucgId);
}

void writeCheckIns(const ZT::DatabaseConnectionPtr& connection,
                   const ReportsByClient<ClientCheckIn>& checkIns)
{
    std::vector<ClientCheckIn> all;
    all.reserve(checkIns.size());
    for (const auto& [id, checkIn] : checkIns)
        all.push_back(checkIn);
    std::ranges::sort(all, {}, &ClientCheckIn::ucgId);
    writeAllButRefused<ClientCheckIn>(
        connection, all, [&](auto some) { dbUsersTableUpdateClientModelNumber(connection, some); },
        "model number", &ClientCheckIn::ucgId);
}

} // namespace

void ServerDBCache::Collected::addOlder(Collected&& older)
{
    // What is there already is newer, and stays.
    loginMap.merge(older.loginMap);
    needsInventoryClientClearSet.merge(older.needsInventoryClientClearSet);
    priorNamesToClear.merge(older.priorNamesToClear);
    firstMachineIds.merge(older.firstMachineIds);
    firstClients.merge(older.firstClients);
    for (const auto& [id, checkIn] : older.userStatusMap) {
        ClientCheckIn& newer = userStatusMap.try_emplace(id, checkIn).first->second;
        if (newer.address == 0) // not known
            newer.address = checkIn.address;
    }
    statuses.addOlder(std::move(older.statuses));
    for (const auto& [client, bytes] : older.reportBytes) {
        qint64& taken = reportBytes[client];
        const qint64 before = taken;
        // Of a client that has reported meanwhile the older reports may have gone.
        taken = client == 0 || before == 0 ? before + bytes : statuses.bytesOfClient(client);
        allReportBytes += taken - before;
    }
}

bool ServerDBCache::lockCycle(const ZT::DatabaseConnectionPtr& connection, bool mayWait)
{
    const bool waits = mayWait && (!m_lastSync.isValid() || m_lastSync.hasExpired(kLongestTryMs));
    const unsigned flags = waits ? 0u : unsigned(ZT::DatabaseConnection::TryLock);
    const auto take = [&] { return connection->advisoryTransactionLock(kCycleLock, flags); };
    bool isTaken = take();
    // The admin server's queries share the lock, for seconds in a large fleet; an update keeps it.
    const QDeadlineTimer end(kLongestLastTry), endInUpdate(kLongestLastTryInUpdate);
    while (!isTaken && !mayWait && !end.hasExpired() &&
           !(endInUpdate.hasExpired() && connection->isAdvisoryLockHeld(kCycleLock, true))) {
        std::this_thread::sleep_for(kBetweenTries);
        isTaken = take();
    }
    if (isTaken)
        logMessage(kLogTrace, "%1 lock obtained, running syncdata. (Flags=%2)", kSyncData, flags);
    else if (mayWait)
        logMessage(kLogTrace, "%1 could not obtain lock, doing nothing", kSyncData);
    else
        logMessage(kLogInfo, "The model is being changed: what devices have reported since the "
                             "last cycle isn't written");
    return isTaken;
}

Cycle ServerDBCache::syncData(bool mayWait)
{
    const auto connection = ZT::DatabaseMgr::getConnection();
    Cycle cycle;
    if (!lockCycle(connection, mayWait))
        return cycle;
    m_lastSync.start();
    m_emmDevices.noteCycle();

    // The number tells of a change as well: its notice may have got lost.
    const qint32 modelNumber = loadModelInfo();
    if (m_modelChanged.exchange(false) || modelNumber != m_modelNumber || !m_isModelServed) {
        cycle.onRollback([this] { markModelChanged(); });
        m_isModelServed = readModelData(connection, cycle);
    }
    m_clientUpgrades.set(dbClientUpgradeInfo(connection));
    m_upgradeBatches.checkClientUpgradePause(*m_clientUpgrades.get(), clientUpgradeErrorThreshold(),
                                             std::chrono::steady_clock::now());
    takeCollected(cycle, mayWait);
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
    cycle.publish(m_kioskCategories, frameOf(loadKioskCategories()));
    m_statusModel.set(readStatusModel(connection)); // this cycle writes its reports by it
    // Once one refuses the model, those that follow stay with the earlier one as well.
    return std::ranges::all_of(m_steps,
                               [&](CycleStep* step) { return step->readModel(connection, cycle); });
}

// The last cycle of the process has no time for newcomers: they come back.
void ServerDBCache::takeCollected(Cycle& cycle, bool withNewcomers)
{
    m_judged = withNewcomers ? m_newcomers.take(kMostNewcomers) : std::vector<Newcomer>();
    if (!withNewcomers)
        m_emmDevices.forgetWaiting();
    cycle.onRollback([this] {
        m_newcomers.giveBack(std::exchange(m_judged, {}));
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
    applyPreferencesFromDatabase(connection);
    logMessage(kLogDebug,
               "ServerDBCache::syncData() started, writing status data (fullStatus: %1, "
               "singleFilesetStatus: %2, userStatus: %3, model: %4, login: %5, new users: %6)",
               m_written.statuses.fullStatusMap.size(),
               m_written.statuses.singleFilesetStatusMap.size(), m_written.userStatusMap.size(),
               getModelNumber(), m_written.loginMap.size(), m_judged.size());
    for (CycleStep* const step : m_steps)
        step->exchange(connection, cycle);
    withIndexes(connection, [&] {
        writeFilesetStatuses(connection, m_written.statuses, *m_statusModel.get());
    });
    writeClients(connection, cycle);
}

// All that goes into admin.user. Last, because consoles that lock, archive or add clients wait from
// here until the end of the cycle.
void ServerDBCache::writeClients(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle)
{
    const Collected& written = m_written;
    const std::optional<ucgid_t> androidGroup = m_emmDevices.groupToJoin(connection);
    if (!m_judged.empty() || androidGroup)
        connection->advisoryTransactionLock(kNewClientsLock);
    if (androidGroup)
        enrolAndroidDevices(connection, *androidGroup, *this, cycle);
    std::vector<qint64> rows; // an id beyond the column's range turns negative, and matches nothing
    for (const auto& [id, logon] : written.loginMap)
        rows.push_back(qint64(id));
    for (const auto& [id, checkIn] : written.userStatusMap)
        rows.push_back(qint64(id));
    for (const auto& [id, name] : written.priorNamesToClear)
        rows.push_back(qint64(id));
    for (const ucgid_t id : written.needsInventoryClientClearSet)
        rows.push_back(qint64(id));
    lockClientRows(connection, rows);

    if (const auto& ids = written.needsInventoryClientClearSet; !ids.empty()) {
        logMessage(kLogDebug, "clearing the needsInventoryClient flag to user(s) %1",
                   joinNumbers(ids, ", "));
        clearNeedsInventoryClients(connection, ids);
    }
    if (const auto& names = written.priorNamesToClear; !names.empty()) {
        logMessage(kLogInfo, "clearing priorName for user(s) %1",
                   joinNumbers(std::views::keys(names), ", "));
        clearPriorNames(connection, names);
    }
    writeLogons(connection, written.loginMap);
    writeCheckIns(connection, written.userStatusMap);
}

// Published after the commit: the transaction sees clients of its own making, whose ids may never
// exist. The newcomers are compared with what is read here anyway.
void ServerDBCache::readClients(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle)
{
    CachedClients clients = dbUsersGetUserCachedInfo(connection);
    dbReleaseSurplusRows(connection, clients);
    if (!m_judged.empty())
        withIndexes(connection,
                    [&] { handleNewClients(connection, clients, m_judged, *this, cycle); });
    cycle.publish(m_clients, std::move(clients));
    m_certificates->refresh(connection); // a revocation needs no commit
    cycle.publish(m_kioskDownloadCounts, dbUsersStatusGetKioskDownloadCounts(connection));
}
