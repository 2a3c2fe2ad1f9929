#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "runtime/log_throttle.h"

namespace {

// With the groups that new clients would join.
void logRefusal(const char* text, const QString& name)
{
    if (!isLogLevelEnabled(kLogDebug))
        return;
    const auto preferences = gPrefs();
    logMessage(kLogDebug, text, name, desktopAutoAddText(*preferences),
               mobileAutoAddText(*preferences));
}

bool isSameDevice(const DB_User& client, const QString& machineId, const ClientReport& reported)
{
    // One that was added by hand gets its machine id from the first device that fits.
    return (machineId.isEmpty() || machineId == reported.machineId) &&
           (client.serial_or_mac == reported.serialOrMac || client.serial_or_mac.isEmpty() ||
            reported.serialOrMac.isEmpty());
}

} // namespace

LogonVerdict ServerDBCache::registerLogon(const ClientReport& device, const QString& version,
                                          const RequestSender& sender)
{
    const QString key = device.name.toLower();
    const auto clients = m_clients.get();
    const std::shared_ptr<const DB_User> client(clients,
                                                pickClientRecordForName(clients->byName, device));
    // Resolving a conflict may replace a client: nobody gets that far with another's machine id.
    const auto queueAsNewcomer = [&](const char* text) {
        if (!sender.speaksForOthers &&
            (sender.machineId.isEmpty() || sender.machineId != device.machineId)) {
            logMessage(kLogDebug, "User %1 is not queued: its certificate is another machine's",
                       device.name);
            return;
        }
        std::unique_lock lock(m_cacheLock);
        auto& newcomers = m_collected.newClientNameDB_UserMap;
        const bool hasRoom = newcomers.contains(key) ||
                             takeRoomForName(sender.speaksForOthers ? QString() : device.machineId);
        if (hasRoom)
            newcomers.insert_or_assign(key, device);
        lock.unlock();
        logMessage(kLogDebug, hasRoom ? text : "User %1 is not queued: too many others wait", key);
    };

    if (!client) {
        logRefusal("User %1 attempted to log on, but was denied because it is not in the database "
                   "(commmittedautologin = %2, androidautologin = %3)",
                   device.name);
        // From memory: while the database is away, a stranger would hold up all known devices.
        if (m_itemNames.get()->contains(key)) {
            static LogThrottle throttle;
            throttle.log(kLogInfo,
                         "User %1 tried to log on ; autologin is true of either Android or Desktop "
                         "Devices, but as the user is already in admin DB it means auto login has "
                         "been set after the user has been added - so deny log in",
                         device.name);
            return {};
        }
        queueAsNewcomer("Adding user %1 to newClientNameDB_UserMap");
        return {};
    }

    if (client->state == ZTIClient::State::Archived) {
        logRefusal("User %1 attempted to log on, but was denied because it is archived "
                   "(committedautologin = %2, committedandroidautologin = %3)",
                   device.name);
        return {.isArchived = true};
    }

    const bool hasNoMachineId = client->unique_machine_id.isEmpty();
    const QString machineId = hasNoMachineId ? machineIdOf(client->ucg_id).value_or(QString())
                                             : client->unique_machine_id;
    if (!isSameDevice(*client, machineId, device)) {
        queueAsNewcomer("Adding user %1 to newClientNameDB_UserMap for conflict detection");
        logMessage(kLogDebug,
                   "User %1 tried to log on, but a different user with the same name already "
                   "exists.",
                   device.name);
        return {};
    }

    // Not earlier: a device that was given another device's name has to get as far as the conflict.
    checkRequestUcgIdMatchesSignature(sender, client->ucg_id, device.machineId);

    LogonVerdict verdict{.client = client};
    {
        const std::lock_guard lock(m_cacheLock);
        verdict.needsInventoryClient =
            client->needs_inventory_client &&
            !m_collected.needsInventoryClientClearSet.contains(client->ucg_id) &&
            !m_written.needsInventoryClientClearSet.contains(client->ucg_id);
        m_clientVersions.try_emplace(client->ucg_id, parseVersion(version));
        m_collected.loginMap.insert_or_assign(key, ClientLogon{client->ucg_id, client->id, device});
        if (hasNoMachineId && !device.machineId.isEmpty())
            m_collected.firstMachineIds.insert_or_assign(client->ucg_id, device.machineId);
    }
    logMessage(kLogDebug, "User %1 logged on with ID %2", client->name, client->ucg_id);
    return verdict;
}
