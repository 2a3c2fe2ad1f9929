#include "adminserver/handlers/new_clients.h"

#include "admindb/clients/client_copies.h"
#include "admindb/clients/client_updates.h"
#include "admindb/clients/console_items.h"
#include "admindb/clients/items.h"
#include "admindb/clients/mobile_devices.h"
#include "admindb/clients/new_clients.h"
#include "admindb/locks.h"
#include "admindb/settings/preferences.h"
#include "adminserver/handlers/toolkit.h"
#include "rest/clients.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/transaction.h"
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

NewClient newClientOf(const Entry& entry)
{
    return {.parent = entry.parent_id(),
            .type = int(entry.type()),
            .name = toText(entry.name()),
            .comment = toText(entry.comment()),
            .serial = toText(entry.serialormac()),
            .platform =
                std::in_range<quint8>(entry.platform()) ? quint8(entry.platform()) : quint8(0),
            .mayShareName = entry.type() != ItemType::Client};
}

// The serial of a mobile device is checked when it is added: it may turn out to be readopted.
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
    client.consoleItem = &entry;
    const CreatedClient created = createClient(context, client);
    if (created.result != kDone)
        return created.result;
    entry.set_id(created.id);
    if (entry.has_mobile_info()) {
        const QString udid = toText(entry.mobile_info().device_id());
        addOrUpdateMobileDevice(context.connection(), created.id, udid);
        logMessage(kLogDebug, "Added a new mobile device with udid: %1", udid);
    }
    return kDone;
}

void reportAddedDevices()
{
    if (const NetworkReply reply = ZTOneRestClient::instance().postDevicesAdded(); reply.failed())
        logMessage(kLogFatal,
                   "[%1] Failed to send request to update the number of pending devices: %2, %3",
                   kNewUsers, reply.status, reply.toString());
}

// The id of the new client; 0 when the device was left out or had its item already.
ucgid_t autoAddDevice(ClientContext& context, const NewClient& client)
{
    constexpr char kSkipped[] = "[%1]: skipping auto-add of iOS device serial=%2: %3";
    const ZT::DatabaseConnectionPtr& connection = context.connection();
    CreatedClient created;
    try {
        ZT::DatabaseTransaction savepoint(fillText("auto-add device %1", client.serial),
                                          connection);
        created = createClient(context, client);
        if (created.result != kDone) {
            logMessage(kLogInfo, kSkipped, kAutoAdd, client.serial, adminErrorText(created.result));
            return 0;
        }
        addOrUpdateMobileDevice(connection, created.id, client.machineId);
        if (dbUsersAddOrUpdateMobileUser(connection, created.id, client.machineId, client.name, {},
                                         ItemType::IosClient)) {
            savepoint.commit();
            return created.isReadopted ? 0 : created.id;
        }
        logMessage(kLogFatal,
                   "[%1]: rolling back auto-add of iOS device serial=%2: could not write its "
                   "mobile_user record",
                   kAutoAdd, client.serial);
    } catch (const std::exception& exception) {
        logMessage(kLogFatal, kSkipped, kAutoAdd, client.serial, exception.what());
    }
    context.removeClient(created.id);
    return 0;
}

void describeAddedDevice(Entry& entry, ucgid_t id, const NewClient& client,
                         const zt_rest_server::IOSDevice& device)
{
    entry.set_id(id);
    entry.set_parent_id(client.parent);
    entry.set_name(client.name.toStdString());
    entry.set_state(ucgStateToDbValue(client.state));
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
    for (const Entry& entry : wanted.userdata()) {
        if (const int refusal = checkEntry(connection, entry, parents))
            return refuseEntry(request, entry, refusal);
    }

    const ZTIClient::State state = dbDefaultClientState(connection);
    ClientContext context(connection, true);
    ZT::DatabaseTransaction savepoint(kNewUsers, connection);
    EntryList added;
    std::unordered_map<ucgid_t, Entry*> addedById;
    int result = kDone;
    for (Entry& entry : *wanted.mutable_userdata()) {
        result = addEntry(context, entry, state);
        if (result == kNameOfNewClient || result == kNameOfEnrolledClient) {
            context.reset();
            return refuseEntry(request, entry, result);
        }
        if (result != kDone)
            break;
        addedById[entry.id()] = &(*added.add_userdata() = entry);
    }
    // An Apple device may have had its item before, anywhere in the tree.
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
    connection->advisoryTransactionLock(kNewClientsLock);

    const ZTIClient::State state = dbDefaultClientState(connection);
    zt_rest_server::IOSDeviceList devices;
    getMobileClientIOSDeviceList(connection, devices);
    ClientContext context(connection, true);
    gpb_server::ChangePacket packet = autoAddPacket(group);
    for (const zt_rest_server::IOSDevice& device : devices.devices()) {
        if (!device.has_device_name())
            continue;
        const NewClient client{
            .parent = group,
            .type = ItemType::IosClient,
            .name = toText(device.has_client_name() ? device.client_name() : device.device_name()),
            .machineId = toText(device.udid()),
            .serial = toText(device.serial_number()),
            .state = state,
            .isEnrolled = true,
            .mayShareName = true};
        if (const ucgid_t id = autoAddDevice(context, client))
            describeAddedDevice(*packet.add_ucg_data(), id, client, device);
    }
    flushAfterCommit(request, context);
    if (packet.ucg_data_size() > 0 && adminRecordCount() > 0)
        request.addDeferredAction([&request, packet] { request.addChangePacket(packet); });
}

void duplicateUser(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto originals = requiredPayload<EntryList>(request);
    connection->advisoryTransactionLock(kNewClientsLock);

    const DuplicationOptions options{.state = dbDefaultClientState(connection),
                                     .admins = request.session.userIds,
                                     .withClones = request.request.datafield1() != 0};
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
