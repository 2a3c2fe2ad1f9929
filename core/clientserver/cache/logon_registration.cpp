/*
 * Decides whether a device that reports itself may log on as a client. registerLogon looks for the
 * client that fits the report: an archived one is refused, and a device without one is queued as a
 * newcomer for a cycle to deal with. A client that has no machine id yet goes to the first machine
 * that asks for it. Accepted logons are collected in memory under m_cacheLock.
 */
#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "runtime/log.h"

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

// The sender's own client; a booster's certificate says nothing about who it speaks for.
MachineClaim claimOf(const ClientReport& device, const RequestSender& sender)
{
    return {device, sender.speaksForOthers ? 0 : sender.provenId};
}

} // namespace

void ServerDBCache::queueNewcomer(const ClientReport& device, const RequestSender& sender)
{
    Newcomer newcomer{claimOf(device, sender), sender.speaksForOthers};
    // Resolving a conflict may replace a client: nobody gets that far with another's machine id.
    if (!sender.speaksForOthers &&
        (device.machineId.isEmpty() || sender.machineId != device.machineId)) {
        // An empty machine id counts as a mismatch too. What still helps is the name: the
        // certificate of client "Lab-3" lets a device "LAB-3" through, as case is ignored, and a
        // former name will do as well. The newcomer is then marked.
        const auto owner = findClient(sender.provenId);
        const auto isReported = [&](const QString& name) {
            return name.compare(device.name, Qt::CaseInsensitive) == 0;
        };
        if (!owner || !(isReported(owner->name) || isReported(owner->prior_name))) {
            logMessage(kLogDebug, "User %1 is not queued: its certificate is another machine's",
                       device.name);
            return;
        }
        newcomer.hasForeignCertificate = true;
    }
    const bool hasRoom = m_newcomers.add(std::move(newcomer));
    logMessage(kLogDebug,
               hasRoom ? "Adding user %1 to newClientNameDB_UserMap"
                       : "User %1 is not queued: too many others wait",
               device.name.toLower());
}

LogonVerdict ServerDBCache::registerLogon(const ClientReport& device, const QString& version,
                                          const RequestSender& sender)
{
    const auto clients = m_clients.get();
    const FirstMachines latest{[&](ucgid_t id) { return machineIdOf(id).value_or(QString()); },
                               [&](const QString& machineId) {
                                   // Held for this one look-up; registerLogon takes the same lock
                                   // itself once the search is over.
                                   const std::lock_guard lock(m_cacheLock);
                                   return firstClient(machineId);
                               }};
    // Points to one client but shares ownership of the whole collection, so the client in the
    // verdict stays valid after m_clients has moved on to a newer one.
    const std::shared_ptr<const DB_User> client(
        clients, findClientOf(*clients, claimOf(device, sender), latest));
    if (!client) {
        logRefusal("User %1 attempted to log on, but was denied because it is not in the database "
                   "(commmittedautologin = %2, androidautologin = %3)",
                   device.name);
        queueNewcomer(device, sender);
        return {};
    }
    checkRequestUcgIdMatchesSignature(sender, client->ucg_id, device.machineId);
    if (client->state == ZTIClient::State::Archived) {
        logRefusal("User %1 attempted to log on, but was denied because it is archived "
                   "(committedautologin = %2, committedandroidautologin = %3)",
                   device.name);
        return {.isArchived = true};
    }

    // Taking the machine id and collecting the logon happen under one lock, or two machines could
    // both get the same client.
    std::unique_lock lock(m_cacheLock);
    if (client->unique_machine_id.isEmpty() &&
        !takeFirstMachineId(client->ucg_id, device.machineId)) {
        lock.unlock();
        queueNewcomer(device, sender);
        return {};
    }
    // The client may be older than what has happened since. A call under way, or a clearing of the
    // flag that is already noted, outweighs its needs_inventory_client, so that the same work
    // isn't asked for twice.
    const LogonVerdict verdict{
        .client = client,
        .needsInventoryClient =
            client->needs_inventory_client && !m_inventoryCalls.contains(client->ucg_id) &&
            !m_collected.needsInventoryClientClearSet.contains(client->ucg_id) &&
            !m_written.needsInventoryClientClearSet.contains(client->ucg_id)};
    m_clientVersions.try_emplace(client->ucg_id, parseVersion(version));
    // A later logon of the same client replaces the one that is still waiting here.
    m_collected.loginMap.insert_or_assign(client->ucg_id,
                                          ClientLogon{client->ucg_id, client->id, device});
    lock.unlock();
    logMessage(kLogDebug, "User %1 logged on with ID %2", client->name, client->ucg_id);
    return verdict;
}

// Whoever comes first gets a client that was entered by hand, and only one.
bool ServerDBCache::takeFirstMachineId(ucgid_t client, const QString& machineId)
{
    // The caller holds m_cacheLock. The owner is looked up afresh, as the caller's copy of the
    // client may be out of date.
    QString owner = firstMachineId(client);
    if (const auto latest = findClient(client); owner.isEmpty() && latest)
        owner = latest->unique_machine_id;
    if (!owner.isEmpty())
        return owner == machineId;
    // A device without an id gets in but takes nothing, so the client remains free for the first
    // one that has an id.
    if (machineId.isEmpty())
        return true;
    if (firstClient(machineId) != 0)
        return false;
    // Noted both ways, for the questions above come from either side. Once machine "AB" has client
    // 12, "CD" is turned away from 12, and "AB" from any other client without a machine id.
    m_collected.firstMachineIds.emplace(client, machineId);
    m_collected.firstClients.emplace(machineId, client);
    return true;
}
