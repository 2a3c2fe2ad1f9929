#include "adminserver/handlers/new_clients.h"

#include "admindb/clients/client_copies.h"
#include "admindb/clients/client_updates.h"
#include "admindb/clients/console_items.h"
#include "admindb/clients/device_items.h"
#include "admindb/clients/items.h"
#include "admindb/clients/mobile_devices.h"
#include "admindb/clients/new_clients.h"
#include "admindb/clients/serials.h"
#include "admindb/locks.h"
#include "admindb/settings/preferences.h"
#include "adminserver/admin_timer.h"
#include "adminserver/handlers/toolkit.h"
#include "rest/clients.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/refused_records.h"
#include "runtime/log.h"

#include "zephtor/zt_gpb/ZTDjangoRestMessages.pb.h"

using namespace admin_result;
using Entry = gpb_server::UserClientGroupCloneData;
using EntryList = gpb_server::UserClientGroupCloneDataList;

namespace {

constexpr char kNewUsers[] = "adminProcessNewUsers";
constexpr char kAutoAdd[] = "adminProcessAddAutoEnrolledEvalSmartGroups";

void flushAfterCommit(ZT::AdminRequestData& request, ClientContext& context)
{
    request.addDeferredAction([pending = context.takePending()] {
        dbUsersClearInventoryFlag(ZT::DatabaseMgr::getConnection(), pending.send());
    });
}

// A desktop reports its machine id itself.
NewClient newClientOf(const Entry& entry)
{
    return {.parent = entry.parent_id(),
            .name = toText(entry.name()),
            .comment = toText(entry.comment()),
            .serial = toText(entry.serialormac()),
            .platform =
                std::in_range<quint8>(entry.platform()) ? quint8(entry.platform()) : quint8(0)};
}

// The serial of a mobile device is checked later: it may have its item already.
int checkEntry(const ZT::DatabaseConnectionPtr& connection, const Entry& entry,
               const ItemsById& parents)
{
    if (!isClientType(int(entry.type())))
        return kWrongParameter;
    const auto parent = parents.find(entry.parent_id());
    if (entry.parent_id() != 0 &&
        (parent == parents.end() || parent->second.type != ItemType::Group))
        return kItemNotFound;
    return entry.type() == ItemType::Client ? checkNewClient(connection, newClientOf(entry))
                                            : kDone;
}

// The answer holds the entry: whoever calls this returns, with nothing changed.
void refuseEntry(ZT::AdminRequestData& request, const Entry& entry, int result)
{
    EntryList refused;
    *refused.add_userdata() = entry;
    request.reply.set_result(result);
    request.setReplyMessage(refused);
}

int addEntry(ClientContext& context, Entry& entry, ZTIClient::State state)
{
    NewClient client = newClientOf(entry);
    client.state = state;
    const CreatedClient created = createClient(context, client);
    if (created.result == kDone)
        entry.set_id(created.id);
    return created.result;
}

// Of an Apple device that hasn't enrolled yet, consoles may send the serial as its id.
QString deviceIdOf(const Entry& entry)
{
    const std::string& id = entry.mobile_info().device_id();
    const bool isSerial = entry.type() == ItemType::IosClient && id == entry.serialormac();
    return isSerial ? QString() : toText(id);
}

// The phones and tablets of a list. They are found and written together: thousands would else keep
// others who add clients waiting for minutes.
class EnteredDevices {
public:
    EnteredDevices(const ZT::DatabaseConnectionPtr& connection, EntryList& list,
                   ZTIClient::State state)
    {
        for (Entry& entry : *list.mutable_userdata()) {
            if (entry.type() == ItemType::Client)
                continue;
            m_entries.push_back(&entry);
            m_devices.push_back({.id = deviceIdOf(entry),
                                 .item = {.name = toText(entry.name()),
                                          .comment = toText(entry.comment()),
                                          .parent_id = entry.parent_id(),
                                          .type = int(entry.type()),
                                          .serial_or_mac = toText(entry.serialormac()),
                                          .state = state},
                                 .platform = toText(entry.mobile_info().platform())});
        }
        for (MobileDevice& device : m_devices)
            m_byType[device.item.type].push_back(&device);
        for (const auto& [type, devices] : m_byType)
            dbFindDeviceItems(connection, devices);
    }

    const std::vector<Entry*>& entries() const { return m_entries; }
    // The first that can't be added, and why; null when there is none.
    std::pair<const Entry*, int> refused() const
    {
        const auto device = std::ranges::find_if(
            m_devices, [](const MobileDevice& one) { return one.refusal != kDone; });
        return device == m_devices.end()
                   ? std::pair<const Entry*, int>()
                   : std::pair(m_entries[size_t(device - m_devices.begin())], device->refusal);
    }

    // The entries get their ids, and what the web application knows of the devices.
    void add(ClientContext& context)
    {
        for (const auto& [type, devices] : m_byType)
            dbWriteDeviceItems(context, devices, false);
        DeviceIds unknown;
        for (size_t i = 0; i < m_devices.size(); ++i) {
            const MobileDevice& device = m_devices[i];
            Entry& entry = *m_entries[i];
            entry.set_id(device.item.id);
            if (!device.id.isEmpty())
                entry.mutable_mobile_info()->set_device_id(device.id.toStdString());
            else if (entry.has_mobile_info())
                unknown[device.item.id];
            if (!device.platform.isEmpty())
                entry.mutable_mobile_info()->set_platform(device.platform.toStdString());
            if (entry.has_mobile_info())
                logMessage(kLogDebug, "Added a new mobile device with udid: %1", device.id);
        }
        addOrUpdateMobileDevices(context.connection(), unknown);
    }

private:
    std::vector<Entry*> m_entries;
    std::vector<MobileDevice> m_devices; // of the same entries
    std::map<int, std::vector<MobileDevice*>> m_byType;
};

void reportAddedDevices()
{
    if (const NetworkReply reply = ZTOneRestClient::instance().postDevicesAdded(); reply.failed())
        logMessage(kLogFatal,
                   "[%1] Failed to send request to update the number of pending devices: %2, %3",
                   kNewUsers, reply.status, reply.toString());
}

void logSkipped(int level, const MobileDevice& device, const QString& reason)
{
    static LogThrottle throttle;
    throttle.log(level, "[%1]: skipping auto-add of iOS device serial=%2: %3", kAutoAdd,
                 device.item.serial_or_mac, reason);
}

// Those that have a name: the web application doesn't know enough of the others yet.
std::vector<MobileDevice> devicesIn(zt_rest_server::IOSDeviceList& list,
                                    const DB_UserCloneGroupItem& newItem)
{
    auto& devices = *list.mutable_devices();
    devices.erase(std::remove_if(devices.begin(), devices.end(),
                                 [](const auto& device) { return !device.has_device_name(); }),
                  devices.end());
    std::vector<MobileDevice> waiting;
    for (const zt_rest_server::IOSDevice& device : devices) {
        MobileDevice& entry = waiting.emplace_back(toText(device.udid()), newItem);
        entry.item.name =
            toText(device.client_name().empty() ? device.device_name() : device.client_name());
        entry.item.serial_or_mac = toText(device.serial_number());
    }
    return waiting;
}

// Adds devices of the first piece that has some to add: consoles wait meanwhile. False when there
// are further pieces.
bool addDevices(ClientContext& context, std::span<MobileDevice> waiting)
{
    while (!waiting.empty() && context.pendingCount() == 0) {
        std::vector<MobileDevice*> devices;
        for (MobileDevice& device : waiting.first(std::min(waiting.size(), kMostDevicesAtOnce)))
            devices.push_back(&device);
        waiting = waiting.subspan(devices.size());
        dbFindDeviceItems(context.connection(), devices);
        std::erase_if(devices, [](const MobileDevice* device) {
            if (device->refusal != 0)
                logSkipped(kLogInfo, *device, adminErrorText(device->refusal));
            return device->refusal != 0 || device->isOutdated;
        });
        writeAllButRefused<MobileDevice*>(
            context.connection(), devices,
            [&](MobileDevices some) { dbWriteDeviceItems(context, some, true); },
            [](const MobileDevice* device, const QString& reason) {
                logSkipped(kLogFatal, *device, reason);
            });
    }
    return waiting.empty();
}

void describeAddedDevice(Entry& entry, const DB_UserCloneGroupItem& item,
                         const zt_rest_server::IOSDevice& device)
{
    entry.set_id(item.id);
    entry.set_parent_id(item.parent_id);
    entry.set_name(item.name.toStdString());
    entry.set_state(ucgStateToDbValue(item.state));
    entry.set_type(ItemType::IosClient);
    entry.set_serialormac(device.serial_number());
    gpb_server::MobileClientInfo& info = *entry.mutable_mobile_info();
    info.set_device_id(device.udid());
    info.set_name(device.device_name());
    info.set_model_name(device.model_name());
    info.set_os_version(device.os_version());
    info.set_platform("IOS");
}

// Nobody's doing, and nothing of what the request itself is about.
gpb_server::ChangePacket autoAddPacket(ucgid_t group)
{
    gpb_server::ChangePacket packet;
    packet.set_change_type(gpb_server::ZTS_NEW_AUTOADD_USERS);
    packet.set_request_result(kDone);
    packet.set_user_data(0);
    setObjectID(packet, {});
    setParentID(packet, {KeyType::Device, group});
    setFilesetID(packet, {});
    setFilesetRevision(packet, {});
    return packet;
}

} // namespace

void adminProcessNewUsers(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection)
{
    auto wanted = requiredPayload<EntryList>(request, kIllegalRequest);
    std::vector<ucgid_t> parentIds;
    std::vector<ObjectKey> parentKeys;
    for (const Entry& entry : wanted.userdata()) {
        parentIds.push_back(entry.parent_id());
        parentKeys.push_back({KeyType::Device, entry.parent_id()});
    }
    request.requireLevel(connection, parentKeys, AdminPermissionLevel::Change);
    connection->advisoryTransactionLock(kNewClientsLock);

    const ItemsById parents = dbObjectsGetItems(connection, parentIds);
    std::unordered_set<QString> deviceSerials; // the second with one would get the first one's item
    for (const Entry& entry : wanted.userdata()) {
        int refusal = checkEntry(connection, entry, parents);
        const QString serial = toText(entry.serialormac()).toLower();
        if (refusal == kDone && entry.type() != ItemType::Client && !serial.isEmpty() &&
            !isFillerSerial(serial) && !deviceSerials.insert(serial).second)
            refusal = kSerialExists;
        if (refusal != kDone)
            return refuseEntry(request, entry, refusal);
    }

    const ZTIClient::State state = dbDefaultClientState(connection);
    EnteredDevices devices(connection, wanted, state);
    if (const auto [entry, refusal] = devices.refused(); entry)
        return refuseEntry(request, *entry, refusal);

    ClientContext context(connection, true);
    ZT::DatabaseTransaction savepoint(kNewUsers, connection);
    EntryList added;
    std::unordered_map<ucgid_t, Entry*> addedById;
    int result = kDone;
    for (Entry& entry : *wanted.mutable_userdata()) {
        if (entry.type() != ItemType::Client)
            continue;
        result = addEntry(context, entry, state);
        if (result == kNameOfNewClient || result == kNameOfEnrolledClient) {
            context.reset();
            return refuseEntry(request, entry, result);
        }
        if (result != kDone)
            break;
        addedById[entry.id()] = &(*added.add_userdata() = entry);
    }
    if (result == kDone) {
        devices.add(context);
        for (const Entry* entry : devices.entries())
            addedById[entry->id()] = &(*added.add_userdata() = *entry);
    }
    // A device may have had its item before, anywhere in the tree.
    std::vector<ObjectKey> addedKeys;
    for (const Entry& entry : added.userdata())
        addedKeys.push_back({KeyType::Device, entry.id()});
    request.requireLevel(connection, addedKeys, AdminPermissionLevel::Change);
    savepoint.commit();

    bulkDBUserClientGroupData(connection, addedById);
    *request.changePacket.mutable_ucg_data() = added.userdata();
    request.reply.set_result(result);
    request.setReplyMessage(added);
    if (addedById.empty())
        return;
    logMessage(kLogTrace, "[%1] Flushing inventory.  Number of records: %2", kNewUsers,
               context.pendingCount());
    flushAfterCommit(request, context);
    request.addDeferredAction(reportAddedDevices);
}

void adminProcessAddAutoEnrolledEvalSmartGroups(ZT::AdminRequestData& request,
                                                const ZT::DatabaseConnectionPtr& connection)
{
    const gpb_server::Preferences preferences = DB_Preferences::getPreferences(connection, false);
    if (!preferences.has_committed_auto_add_new_mobile_clients())
        return;
    const ucgid_t group = preferences.committed_auto_add_new_mobile_clients();
    zt_rest_server::IOSDeviceList list;
    getMobileClientIOSDeviceList(connection, list);
    std::vector<MobileDevice> waiting =
        devicesIn(list, {.parent_id = group,
                         .type = ItemType::IosClient,
                         .state = dbDefaultClientState(connection)});
    if (waiting.empty())
        return;
    if (!dbIsGroupOrRoot(connection, group)) {
        logMessage(kLogInfo,
                   "%1 Apple devices wait: group %2, to which they are to be added, is gone",
                   waiting.size(), group);
        return;
    }
    connection->advisoryTransactionLock(kNewClientsLock);
    ClientContext context(connection, true);
    if (!addDevices(context, waiting))
        request.addDeferredAction(
            [] { scheduleSingleRequest(gpb_server::ZTS_ADD_AUTO_ENROLL_EVAL_SMART_GROUPS); });

    gpb_server::ChangePacket packet = autoAddPacket(group);
    for (size_t i = 0; i < waiting.size(); ++i) {
        if (waiting[i].isWritten && !waiting[i].hasItem)
            describeAddedDevice(*packet.add_ucg_data(), waiting[i].item, list.devices(int(i)));
    }
    flushAfterCommit(request, context);
    if (packet.ucg_data_size() > 0 && adminRecordCount() > 0)
        request.addDeferredAction([&request, packet] { request.addChangePacket(packet); });
}

void duplicateUser(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [withClones] = fieldsOf<bool>(request);
    const auto originals = requiredPayload<EntryList>(request);
    connection->advisoryTransactionLock(kNewClientsLock);

    const DuplicationOptions options{.state = dbDefaultClientState(connection),
                                     .admins = request.session.userIds,
                                     .withClones = withClones};
    std::vector<ucgid_t> originalIds;
    for (const Entry& original : originals.userdata())
        originalIds.push_back(original.id());
    DuplicateNames names(connection, originalIds);
    ClientContext context(connection, false);
    gpb_server::ChangePacket& packet = request.changePacket;
    BlockedClonesByReason blocked;
    request.reply.set_result(kDone);
    for (const Entry& original : originals.userdata()) {
        const Duplication made = duplicateUserRecord(context, original.id(), names, options);
        for (const auto& [reason, ids] : made.blocked)
            blocked[reason] += ids;
        request.reply.set_result(made.result); // the duplicates before a refused one stay
        if (made.result != kDone)
            break;
        packet.mutable_ucg_data()->MergeFrom(made.items.userdata());
        packet.mutable_associations()->MergeFrom(made.associations);
    }
    request.reply.set_datafield1(quint64(blocked[DirectAccessBlock].size()));
    request.reply.set_datafield2(quint64(blocked[ParentGroupAccessBlock].size()));
    request.reply.set_datafield3(quint64(packet.ucg_data_size()));
    flushAfterCommit(request, context);
}

void cloneBatchCreate(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto wanted = requiredPayload<gpb_server::CloneItemResponse>(request);
    // Of the originals as well: what a clone's group gets is installed on them.
    std::vector<ObjectKey> touched;
    for (const gpb_server::CloneItem& clone : wanted.items()) {
        touched.push_back({KeyType::Device, clone.parent_id()});
        touched.push_back({KeyType::Device, clone.original_id()});
    }
    request.requireLevel(connection, touched, AdminPermissionLevel::Change);

    const gpb_server::CloneItemResponse made = dbObjectsCloneItems(connection, wanted);
    for (const gpb_server::CloneItem& clone : made.items()) {
        Entry& entry = *request.changePacket.add_ucg_data();
        entry.set_id(clone.id());
        entry.set_parent_id(clone.parent_id());
        entry.set_original_id(clone.original_id());
        entry.set_permissions(0);
    }
    request.reply.set_result(kDone);
}
