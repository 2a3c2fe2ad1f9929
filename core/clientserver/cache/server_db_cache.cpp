#include "clientserver/cache/server_db_cache.h"

#include "clientserver/cache/preferences.h"
#include "runtime/db/database_mgr.h"
#include "runtime/log.h"
#include "runtime/names/platforms.h"
#include "runtime/singleton.h"

#include <QThreadPool>

namespace {

constexpr int kDefaultUpgradeErrorThreshold = 10;

const DB_User* findClient(const CachedClients& clients, ucgid_t id)
{
    const auto found = clients.records.find(id);
    return found == clients.records.end() ? nullptr : &found->second;
}

bool takesNewName(const VersionInfo& version)
{
    return !versionLess(version, {13, 2, 0, {}, {}});
}

} // namespace

ServerDBCache& ServerDBCache::instance()
{
    return mainThreadSingleton<ServerDBCache>();
}

bool ServerDBCache::isKnownClient(ucgid_t id) const
{
    return findClient(*m_clients.get(), id);
}

bool ServerDBCache::isClientLocked(ucgid_t id) const
{
    const auto clients = m_clients.get();
    const DB_User* client = findClient(*clients, id);
    return client && client->status != 0;
}

ZTIClient::State ServerDBCache::getState(ucgid_t id) const
{
    const auto clients = m_clients.get();
    if (const DB_User* client = findClient(*clients, id))
        return client->state;
    logMessage(kLogFatal, "[%1] Failed to get state for userID: %2, cached data is not consistent.",
               Q_FUNC_INFO, id);
    return ZTIClient::State::Invalid;
}

DB_User ServerDBCache::getAllowedUser(ucgid_t id) const
{
    return m_clients.get()->records.at(id);
}

ClientUpgradeInfo ServerDBCache::getCachedClientData(ucgid_t id) const
{
    return m_clientUpgrades.get()->at(id);
}

std::optional<QString> ServerDBCache::machineIdOf(ucgid_t id) const
{
    const auto clients = m_clients.get();
    const DB_User* client = findClient(*clients, id);
    return client ? std::optional(client->unique_machine_id) : std::nullopt;
}

std::shared_ptr<const gpb_kiosk::KioskCategoryResponse> ServerDBCache::getKioskCategories() const
{
    return m_kioskCategories.get();
}

std::shared_ptr<const gpb_client::KioskFilesetInfoList>
ServerDBCache::getKioskDownloadCounts() const
{
    return m_kioskDownloadCounts.get();
}

gpb_server::DjangoServerData ServerDBCache::getDjangoServerData() const
{
    return m_companionServers.get()->inventory;
}

gpb_server::DjangoServerData ServerDBCache::getMdmServerData() const
{
    return m_companionServers.get()->mdm;
}

void ServerDBCache::addNewClient(const DB_User& user)
{
    const std::lock_guard lock(m_cacheLock);
    m_collected.newClientNameDB_UserMap.insert_or_assign(user.name, user);
}

void ServerDBCache::clearNeedsInventoryClient(ucgid_t id)
{
    const auto clients = m_clients.get();
    const DB_User* client = findClient(*clients, id);
    if (!client || !client->needs_inventory_client)
        return;
    const std::lock_guard lock(m_cacheLock);
    if (!m_written.needsInventoryClientClearSet.contains(id))
        m_collected.needsInventoryClientClearSet.insert(id);
}

void ServerDBCache::queuePriorNameClear(ucgid_t id)
{
    const std::lock_guard lock(m_cacheLock);
    const auto version = m_clientVersions.find(id);
    if (version != m_clientVersions.end() && takesNewName(version->second))
        m_collected.priorNameClearSet.insert(id);
}

void ServerDBCache::enqueueTask(std::function<void()> task)
{
    const std::lock_guard lock(m_taskQueueMutex);
    m_taskQueue.push_back(std::move(task));
    if (std::exchange(m_taskQueueIdle, false))
        QThreadPool::globalInstance()->start([this] { processTaskQueue(); });
}

void ServerDBCache::processTaskQueue()
{
    std::unique_lock lock(m_taskQueueMutex);
    while (!m_taskQueue.empty()) {
        const std::function<void()> task = std::move(m_taskQueue.front());
        m_taskQueue.pop_front();
        lock.unlock();
        try {
            task();
        } catch (const std::exception& exception) {
            logMessage(kLogFatal, "[%1] a task has failed: %2", __func__, exception.what());
        }
        lock.lock();
    }
    m_taskQueueIdle = true;
    lock.unlock();
    ZT::DatabaseMgr::releaseThreadConnection();
}

bool desktopAutoAddApplies(quint8 platform)
{
    return gPrefs()->has_committed_auto_add_new_desktop_clients() && isDesktopPlatform(platform);
}

int clientUpgradeErrorThreshold()
{
    const int threshold = gPrefs()->client_upgrade_error_threshold();
    return threshold ? threshold : kDefaultUpgradeErrorThreshold;
}
