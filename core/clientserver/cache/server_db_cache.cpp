/*
 * Answers questions about clients from snapshots, and collects what they report until a cycle
 * writes it. A lookup takes the current snapshot and needs no lock of this class; reports go into
 * m_collected under m_cacheLock. What a cycle is writing lies in m_written and still counts, both
 * for the limits and for what is already known. The methods that store a report ask whether the
 * client is known before they lock, since that decides whose account is charged.
 */
#include "clientserver/cache/server_db_cache.h"

#include "clientserver/cache/preferences.h"
#include "messaging/client_certificates.h"
#include "runtime/db/database_mgr.h"
#include "runtime/host/machine.h"
#include "runtime/log.h"
#include "runtime/names/platforms.h"
#include "runtime/singleton.h"
#include "transport/frame.h"

#include "zephtor/zt_gpb/KioskProtocol.pb.h"

#include <QScopeGuard>

namespace {

constexpr int kDefaultUpgradeErrorThreshold = 10;

// 8 MiB for each client.
constexpr qint64 kMostReportBytes = 8 << 20;
// Reports under ids that are no client's share this one account, and with it a single client's
// limit.
constexpr ucgid_t kUnknownIds = 0;

// What a cycle is writing counts as well: it may come back.
template <typename Map>
bool addWithin(qint64 limit, Map& collected, const Map& written, const typename Map::key_type& key,
               qint64 amount)
{
    const auto earlier = written.find(key);
    qint64& taken = collected[key];
    // With a limit of 100, 60 being written and 30 collected, 10 more fit and 11 don't. An amount
    // of zero or less passes even above the limit, since it takes no room.
    if (amount > 0 && taken + amount + (earlier == written.end() ? 0 : earlier->second) > limit)
        return false;
    taken += amount;
    return true;
}

// Keeps the snapshot that `map` lies in alive.
template <typename Owner, typename Map>
std::shared_ptr<const typename Map::mapped_type> entryOf(const std::shared_ptr<Owner>& snapshot,
                                                         const Map& map, ucgid_t id)
{
    const auto found = map.find(id);
    if (found == map.end())
        return nullptr;
    // Points at the entry but shares ownership of the whole snapshot, so nothing is copied and the
    // entry stays valid when a newer snapshot takes over.
    return {snapshot, &found->second};
}

// Copies field by field, so whatever else the message holds, now or later, stays out unless it is
// named here.
gpb_server::DjangoServerData addressOf(const gpb_server::DjangoServerData& server)
{
    gpb_server::DjangoServerData address;
    address.set_host(server.host());
    address.set_server_ssl_port(server.server_ssl_port());
    return address;
}

// From 13.2.0 on: 13.1.9 gives false.
bool takesNewName(const VersionInfo& version)
{
    return !versionLess(version, {13, 2, 0, {}, {}});
}

} // namespace

// The kiosk categories start as a complete frame with an empty response, so there is something to
// send before real ones arrive.
ServerDBCache::ServerDBCache(qint64 mostWaiting)
    : m_certificates(std::make_shared<msg::ClientCertificates>()),
      m_kioskCategories(frameOf(gpb_kiosk::KioskCategoryResponse())), m_mostWaiting(mostWaiting)
{}

qint64 ServerDBCache::usualMostWaiting()
{
    // A quarter of the memory, but no less than 256 MiB: a machine with 8 GiB allows 2 GiB, one
    // with 512 MiB gets the minimum.
    return std::max(qint64(totalMemoryBytes() / 4), qint64(256) << 20);
}

ServerDBCache& ServerDBCache::instance()
{
    return mainThreadSingleton<ServerDBCache>();
}

std::shared_ptr<const DB_User> ServerDBCache::findClient(ucgid_t id) const
{
    const auto clients = m_clients.get();
    return entryOf(clients, clients->records, id);
}

std::shared_ptr<const ClientUpgradeInfo> ServerDBCache::findUpgradeInfo(ucgid_t id) const
{
    const auto upgrades = m_clientUpgrades.get();
    return entryOf(upgrades, *upgrades, id);
}

bool ServerDBCache::isKnownClient(ucgid_t id) const
{
    return findClient(id) != nullptr;
}

bool ServerDBCache::isClientLocked(ucgid_t id) const
{
    const auto client = findClient(id);
    return client && client->status != 0;
}

ZTIClient::State ServerDBCache::getState(ucgid_t id) const
{
    if (const auto client = findClient(id))
        return client->state;
    logMessage(kLogFatal, "[%1] Failed to get state for userID: %2, cached data is not consistent.",
               "ZTIClient::EState ServerDBCache::getState(ucgid_t) const", id);
    return ZTIClient::State::Invalid;
}

// Unlike findClient this returns a copy, and `at` throws for an id that is no client's.
DB_User ServerDBCache::getAllowedUser(ucgid_t id) const
{
    return m_clients.get()->records.at(id);
}

ClientUpgradeInfo ServerDBCache::getCachedClientData(ucgid_t id) const
{
    return m_clientUpgrades.get()->at(id);
}

// No value means no client; an empty text means a client whose machine id isn't known yet. The
// snapshot is asked first, then the logons that aren't published, then the snapshot again.
std::optional<QString> ServerDBCache::machineIdOf(ucgid_t id) const
{
    if (const auto client = findClient(id); !client || !client->unique_machine_id.isEmpty())
        return client ? std::optional(client->unique_machine_id) : std::nullopt;
    {
        const std::lock_guard lock(m_cacheLock);
        if (const QString machineId = firstMachineId(id); !machineId.isEmpty())
            return machineId;
    }
    // A cycle may have brought it since the first look.
    const auto client = findClient(id);
    return client ? std::optional(client->unique_machine_id) : std::nullopt;
}

// The caller holds m_cacheLock. What is being written was reported before what is collected now,
// so it is searched first.
QString ServerDBCache::firstMachineId(ucgid_t client) const
{
    for (const Collected* logons : {&m_written, &m_collected}) {
        if (const auto it = logons->firstMachineIds.find(client);
            it != logons->firstMachineIds.end())
            return it->second;
    }
    return {};
}

ucgid_t ServerDBCache::firstClient(const QString& machineId) const
{
    for (const Collected* logons : {&m_written, &m_collected}) {
        if (const auto it = logons->firstClients.find(machineId); it != logons->firstClients.end())
            return it->second;
    }
    return 0;
}

std::shared_ptr<const gpb_client::KioskFilesetInfoList>
ServerDBCache::getKioskDownloadCounts() const
{
    return m_kioskDownloadCounts.get();
}

gpb_server::DjangoServerData ServerDBCache::getDjangoServerData(bool withSecret) const
{
    const auto servers = m_companionServers.get();
    return withSecret ? servers->inventory : addressOf(servers->inventory);
}

gpb_server::DjangoServerData ServerDBCache::getMdmServerData(bool withSecret) const
{
    const auto servers = m_companionServers.get();
    return withSecret ? servers->mdm : addressOf(servers->mdm);
}

bool ServerDBCache::addNewClient(const ClientReport& device)
{
    Newcomer newcomer;
    newcomer.report = device;
    // Marked so, it is not refused for its machine's count, and it can't displace an entry of the
    // same name.
    newcomer.hasLoggedOn = false;
    return m_newcomers.add(std::move(newcomer));
}

// The caller holds m_cacheLock. A report that replaces a larger one has a negative size here and
// passes even when all is full.
bool ServerDBCache::hasRoomForAll(qint64 bytes) const
{
    return bytes <= 0 ||
           m_collected.allReportBytes + m_written.allReportBytes + bytes <= m_mostWaiting;
}

bool ServerDBCache::takeRoom(ucgid_t client, qint64 bytes)
{
    // The total is checked first because addWithin already charges the client's account. The other
    // way round, a refusal by the total would leave that charge behind.
    if (!hasRoomForAll(bytes) ||
        !addWithin(kMostReportBytes, m_collected.reportBytes, m_written.reportBytes, client, bytes))
        return false;
    m_collected.allReportBytes += bytes;
    return true;
}

void ServerDBCache::updateUserStatus(ucgid_t id, qint32 modelNumber, const QHostAddress& address)
{
    const bool isKnown = isKnownClient(id); // an imaging client may name any id
    const std::lock_guard lock(m_cacheLock);
    auto& waiting = m_collected.userStatusMap;
    // A known client's check-in costs nothing. For an unknown id only the first is charged, as
    // later ones overwrite the same entry.
    if (isKnown || waiting.contains(id) || takeRoom(kUnknownIds, kReportPlaceBytes)) {
        ClientCheckIn& checkIn = waiting[id];
        const quint32 known = address.toIPv4Address();
        // toIPv4Address gives 0 for an address that has no IPv4 form; then the address from the
        // earlier check-in stays.
        checkIn = {id, quint32(modelNumber), known ? known : checkIn.address};
    }
}

bool ServerDBCache::updateFilesetStatus(ucgid_t id, gpb_client::FilesetStatus status)
{
    const bool isKnown = isKnownClient(id);
    const qint64 bytes = bytesOf(status);
    const std::lock_guard lock(m_cacheLock);
    // A status of the same revision is replaced, so only the difference is charged: 300 bytes
    // after 200 take 100, and 150 after 200 give 50 back.
    const auto* const earlier = m_collected.statuses.find(id, status.fs_revision_id());
    if (!takeRoom(isKnown ? id : kUnknownIds, bytes - (earlier ? bytesOf(*earlier) : 0)))
        return false;
    m_collected.statuses.updateFilesetStatus(id, std::move(status));
    return true;
}

bool ServerDBCache::replaceFilesetStatuses(ucgid_t id, ReportedStatuses statuses)
{
    const bool isKnown = isKnownClient(id);
    qint64 bytes = kReportPlaceBytes;
    for (const auto& [revision, status] : statuses)
        bytes += bytesOf(status);
    ReportedStatuses earlier; // freed after the lock
    const std::lock_guard lock(m_cacheLock);
    if (isKnown) { // all else of the client goes
        qint64& taken = m_collected.reportBytes[id];
        if (bytes > kMostReportBytes || !hasRoomForAll(bytes - taken))
            return false;
        // The account is set to the new size and the total moves by the difference: from 500 to
        // 300 bytes it falls by 200.
        m_collected.allReportBytes += bytes - std::exchange(taken, bytes);
    } else if (!takeRoom(kUnknownIds, bytes)) {
        return false;
    }
    earlier = m_collected.statuses.replaceFilesetStatuses(id, std::move(statuses));
    return true;
}

void ServerDBCache::clearNeedsInventoryClient(ucgid_t id)
{
    const auto client = findClient(id);
    if (!client || !client->needs_inventory_client)
        return;
    const std::lock_guard lock(m_cacheLock);
    // One that the running cycle is already writing needn't be collected again.
    if (!m_written.needsInventoryClientClearSet.contains(id))
        m_collected.needsInventoryClientClearSet.insert(id);
}

void ServerDBCache::beginInventoryCall(const std::vector<ucgid_t>& ids)
{
    const std::lock_guard lock(m_cacheLock);
    m_inventoryCalls.insert(ids.begin(), ids.end());
}

// Ends the call for all ids, whether it succeeded or not; only those in `created` have their mark
// cleared by the next write.
void ServerDBCache::endInventoryCall(const std::vector<ucgid_t>& ids,
                                     const std::vector<ucgid_t>& created)
{
    const std::lock_guard lock(m_cacheLock);
    for (const ucgid_t id : ids)
        m_inventoryCalls.erase(id);
    m_collected.needsInventoryClientClearSet.insert(created.begin(), created.end());
}

void ServerDBCache::queuePriorNameClear(ucgid_t id, const QString& priorName)
{
    const std::lock_guard lock(m_cacheLock);
    // A client whose version isn't known is treated like an old one, and its prior name stays.
    const auto version = m_clientVersions.find(id);
    if (version != m_clientVersions.end() && takesNewName(version->second))
        m_collected.priorNamesToClear.insert_or_assign(id, priorName);
}

void ServerDBCache::enqueueTask(std::function<void()> task)
{
    m_tasks.dispatch(0, [task = std::move(task)] {
        // The guard gives the thread's connection back even when the task throws.
        const auto end = qScopeGuard([] { ZT::DatabaseMgr::releaseThreadConnection(); });
        task();
    });
}

bool ServerDBCache::waitForTasks(std::chrono::milliseconds longest)
{
    // The same key 0 as in enqueueTask, so this waits for the tasks queued there.
    return m_tasks.waitForEarlier(0, longest);
}

bool desktopAutoAddApplies(quint8 platform)
{
    return gPrefs()->has_committed_auto_add_new_desktop_clients() && isDesktopPlatform(platform);
}

int clientUpgradeErrorThreshold()
{
    // Zero and negative values stand for the default: 0 gives 10, while 3 stays 3.
    const int threshold = gPrefs()->client_upgrade_error_threshold();
    return threshold > 0 ? threshold : kDefaultUpgradeErrorThreshold;
}
