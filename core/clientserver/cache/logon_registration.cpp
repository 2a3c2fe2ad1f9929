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

bool isSameDevice(const DB_User& client, const DB_User& reported)
{
    // One that was added by hand gets its machine id from the first device that fits.
    return (client.unique_machine_id.isEmpty() ||
            client.unique_machine_id == reported.unique_machine_id) &&
           (client.serial_or_mac == reported.serial_or_mac || client.serial_or_mac.isEmpty() ||
            reported.serial_or_mac.isEmpty());
}

} // namespace

bool ServerDBCache::registerLogon(DB_User& user, const QString& version,
                                  const RequestSender& sender)
{
    const QString key = user.name.toLower();
    DB_User client = pickClientRecordForName(m_clients.get()->byName, user);
    // Resolving a conflict may replace a client: nobody gets that far with another's machine id.
    const auto queueAsNewcomer = [&](const char* text) {
        if (!sender.speaksForOthers &&
            (sender.machineId.isEmpty() || sender.machineId != user.unique_machine_id)) {
            logMessage(kLogDebug, "User %1 is not queued: its certificate is another machine's",
                       user.name);
            return;
        }
        std::unique_lock lock(m_cacheLock);
        auto& newcomers = m_collected.newClientNameDB_UserMap;
        const bool hasRoom =
            newcomers.contains(key) ||
            takeRoomForName(sender.speaksForOthers ? QString() : user.unique_machine_id);
        if (hasRoom)
            newcomers.insert_or_assign(key, user);
        lock.unlock();
        logMessage(kLogDebug, hasRoom ? text : "User %1 is not queued: too many others wait", key);
    };

    if (client.id == 0) {
        logRefusal("User %1 attempted to log on, but was denied because it is not in the database "
                   "(commmittedautologin = %2, androidautologin = %3)",
                   user.name);
        // From memory: while the database is away, a stranger would hold up all known devices.
        if (m_itemNames.get()->contains(key)) {
            static LogThrottle throttle;
            throttle.log(kLogInfo,
                         "User %1 tried to log on ; autologin is true of either Android or Desktop "
                         "Devices, but as the user is already in admin DB it means auto login has "
                         "been set after the user has been added - so deny log in",
                         user.name);
            return false;
        }
        queueAsNewcomer("Adding user %1 to newClientNameDB_UserMap");
        return false;
    }

    if (client.state == ZTIClient::State::Archived) {
        user.state = client.state;
        logRefusal("User %1 attempted to log on, but was denied because it is archived "
                   "(committedautologin = %2, committedandroidautologin = %3)",
                   user.name);
        return false;
    }

    const bool hasNoMachineId = client.unique_machine_id.isEmpty();
    if (hasNoMachineId)
        client.unique_machine_id = machineIdOf(client.ucg_id).value_or(QString());
    if (!isSameDevice(client, user)) {
        queueAsNewcomer("Adding user %1 to newClientNameDB_UserMap for conflict detection");
        logMessage(kLogDebug,
                   "User %1 tried to log on, but a different user with the same name already "
                   "exists.",
                   user.name);
        return false;
    }

    // Not earlier: a device that was given another device's name has to get as far as the conflict.
    checkRequestUcgIdMatchesSignature(sender, client.ucg_id, user.unique_machine_id);

    user.id = client.id;
    user.ucg_id = client.ucg_id;
    user.status = client.status;
    user.state = client.state;
    user.management_mode = client.management_mode;
    user.name = client.name;
    user.prior_name = client.prior_name;
    user.serial_or_mac = client.serial_or_mac;
    {
        const std::lock_guard lock(m_cacheLock);
        user.needs_inventory_client =
            client.needs_inventory_client &&
            !m_collected.needsInventoryClientClearSet.contains(client.ucg_id) &&
            !m_written.needsInventoryClientClearSet.contains(client.ucg_id);
        m_clientVersions.try_emplace(client.ucg_id, parseVersion(version));
        m_collected.loginMap.insert_or_assign(key, user);
        if (hasNoMachineId && !user.unique_machine_id.isEmpty())
            m_collected.firstMachineIds.insert_or_assign(client.ucg_id, user.unique_machine_id);
    }
    logMessage(kLogDebug, "User %1 logged on with ID %2", user.name, user.ucg_id);
    return true;
}
