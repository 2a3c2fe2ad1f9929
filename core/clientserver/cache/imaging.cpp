/*
 * Gathers for each client with imaging filesets its manifest, name, serial and addresses, and
 * writes them all into one block of bytes. add comes first, as the two steps after it only
 * complete clients that are already there. What the inventory found is kept apart from the rest,
 * and the two are weighed against each other only when the bytes are made.
 */
#include "clientserver/cache/imaging.h"

#include "admindb/clients/serials.h"
#include "clientserver/cache/server_db_cache.h"
#include "runtime/db/query.h"
#include "runtime/names/platforms.h"

#include <QDataStream>

void ImagingManifests::add(const gpb_client::UserManifest& manifest, const TextsById& filesetNames,
                           const TextsById& revisionNames)
{
    if (manifest.imagingfilesets().empty())
        return;
    Client client{buildUserManifest(manifest, filesetNames, revisionNames, true),
                  QString::fromStdString(manifest.client_name()),
                  QString::fromStdString(manifest.serialnumber()),
                  {}};
    if (isFillerSerial(client.serial))
        client.serial.clear();
    for (const std::string& address : manifest.macaddresses())
        client.macAddresses += QString::fromStdString(address);
    // A second manifest for the same client replaces the first, together with any hardware added
    // to it since.
    m_clients[manifest.user_id()] = std::move(client);
}

void ImagingManifests::addRecordedHardware(const ZT::DatabaseConnectionPtr& connection)
{
    if (m_clients.empty())
        return;
    for (const auto& [id, hardware] : dbUsersGetNew(connection)) {
        const auto client = m_clients.find(id);
        if (client == m_clients.end() || isFillerSerial(hardware.serial_or_mac))
            continue;
        // One column holds either kind: on Windows it is taken as a further address, on a Mac as
        // the serial, in place of that from the manifest. Other platforms add nothing.
        if (isWindowsPlatform(hardware.platform))
            client->second.macAddresses += hardware.serial_or_mac;
        else if (isMacPlatform(hardware.platform))
            client->second.serial = hardware.serial_or_mac;
    }
}

void ImagingManifests::getImagingInformationFromInventory(
    const ZT::DatabaseConnectionPtr& connection)
{
    constexpr char kName[] = // as the log has always had it
        "void ServerDBCache::getImagingInformationFromInventory(const ZT::DatabaseConnectionPtr&)";
    logMessage(kLogDebug, "[%1] Start", kName);
    if (m_clients.empty()) {
        logMessage(kLogDebug, "[%1] Empty list of user ids, returning.", kName);
        return;
    }
    std::vector<ucgid_t> ids;
    for (const auto& [id, client] : m_clients)
        ids.push_back(id);
    ImagingInformationById inventory =
        ZT::logFailure([&] { return imagingInventoryData(connection, ids); },
                       "[%1]: Error getting imaging info from inventory : %2", __func__);
    for (auto& [id, client] : m_clients) {
        // A client that the answer lacks gets an empty entry here, so what an earlier call found
        // doesn't linger.
        client.inInventory = std::move(inventory[id]);
        if (isFillerSerial(client.inInventory.serial))
            client.inInventory.serial.clear();
    }
    logMessage(kLogDebug, "[%1] Done.", kName);
}

QByteArray ImagingManifests::toBytes(qint32 modelNumber) const
{
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    stream << modelNumber;
    for (const auto& [id, client] : m_clients) {
        const ImagingInformation& found = client.inInventory;
        QStringList addresses = client.macAddresses;
        // Addresses from the inventory stand in for a serial that it lacks. If it has a serial and
        // two addresses, that serial is sent with the client's own addresses only.
        if (found.serial.isEmpty())
            addresses += found.macAddresses;
        addresses.removeAll(QString());
        addresses.removeDuplicates();
        // Readers depend on this order and on the types. No count precedes the clients, so they
        // have to read to the end.
        stream << client.manifest << client.name
               << (found.serial.isEmpty() ? client.serial : found.serial) << addresses
               << qint8(ServerDBCache::instance().isClientLocked(id));
    }
    return bytes;
}
