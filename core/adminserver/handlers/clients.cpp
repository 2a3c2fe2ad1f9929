#include "adminserver/handlers/clients.h"

#include "admindb/clients/console_items.h"
#include "admindb/clients/item_changes.h"
#include "admindb/clients/items.h"
#include "admindb/locks.h"
#include "adminserver/handlers/toolkit.h"
#include "runtime/log.h"

#include <algorithm>

using namespace admin_result;
using Entry = gpb_server::UserClientGroupCloneData;

namespace {

void requireChangeLevel(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection,
                        const std::vector<ucgid_t>& ids)
{
    std::vector<ObjectKey> keys;
    for (const ucgid_t id : ids)
        keys.push_back({KeyType::Device, id});
    request.requireLevel(connection, keys, AdminPermissionLevel::Change);
}

// Field 1 as a state or a mode.
template <typename Value>
Value storedValueOf(const ZT::AdminRequestData& request, Value (*fromStored)(int))
{
    const auto [stored] = fieldsOf<quint64>(request);
    const Value value = std::in_range<int>(stored) ? fromStored(int(stored)) : Value::Invalid;
    if (value == Value::Invalid)
        throw ZT::RequestFailure(kWrongParameter);
    return value;
}

// The entries of a list, by the ids of their items. Of several for one item the last counts: a list
// that names it a million times would else become as many changes, for every console.
template <typename List, typename Id>
auto onePerItem(const List& list, Id idOf)
{
    std::vector<const typename List::value_type*> entries;
    entries.reserve(size_t(list.size()));
    for (const auto& entry : list)
        entries.push_back(&entry);
    std::ranges::stable_sort(entries, {}, idOf);
    const auto earlier = std::ranges::unique(entries.rbegin(), entries.rend(), {}, idOf);
    entries.erase(entries.begin(), earlier.begin().base());
    return entries;
}

// The items that a request wants to change, once it is allowed to.
struct NamedItems {
    NamedItems(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
        : list(requiredPayload<gpb_server::UserClientGroupCloneDataList>(request)),
          entries(onePerItem(list.userdata(), &Entry::id))
    {
        for (const Entry* entry : entries)
            ids.push_back(entry->id());
        requireChangeLevel(request, connection, ids);
    }
    Q_DISABLE_COPY(NamedItems)

    const gpb_server::UserClientGroupCloneDataList list;
    const std::vector<const Entry*> entries; // of the list
    std::vector<ucgid_t> ids;                // ascending
};

} // namespace

void getAllUsersGroupsAndClones(ZT::AdminRequestData& request,
                                const ZT::DatabaseConnectionPtr& connection)
{
    quint32 count = 0;
    request.setReplyData(
        dbObjectsGetAllUsersGroupsAndClones(connection, request.session.userIds, &count));
    request.reply.set_datafield1(count);
    request.reply.set_result(kDone);
}

void batchChangeState(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const NamedItems named(request, connection);
    const ZTIClient::State state = storedValueOf(request, ucgStateFromDbValue);
    const bool isArchived = state == ZTIClient::State::Archived;
    // The lock goes with the flag: a client that was locked without being archived stays so.
    // No hash table: a console chooses the ids, and can choose those that keep one busy for hours.
    std::vector<ucgid_t> changedLocks = named.ids;
    if (isArchived) {
        dbObjectsAddFlags(connection, named.ids, FLAG_ARCHIVED);
    } else {
        const ItemsById before = dbObjectsGetItems(connection, named.ids);
        std::erase_if(changedLocks, [&](ucgid_t id) {
            const auto item = before.find(id);
            return item == before.end() || !(item->second.flags & FLAG_ARCHIVED);
        });
        dbObjectsClearFlags(connection, named.ids, FLAG_ARCHIVED);
    }
    dbObjectsSetState(connection, named.ids, state);
    dbUsersSetClientLock(connection, changedLocks, isArchived);

    const ItemsById stored = dbObjectsGetItems(connection, named.ids);
    for (const Entry* entry : named.entries) {
        const auto item = stored.find(entry->id());
        if (item == stored.end())
            continue;
        Entry& changed = *request.changePacket.add_ucg_data() = *entry;
        changed.set_flags(item->second.flags);
        changed.set_state(ucgStateToDbValue(state));
        if (item->second.type == ItemType::Client &&
            std::ranges::binary_search(changedLocks, item->first)) {
            gpb_server::UserStatusData& status = *request.changePacket.add_ucg_status_data();
            status.set_ucgid(item->first);
            status.set_locked(isArchived);
        }
    }
    request.reply.set_result(kDone);
}

void batchChangeManagementMode(ZT::AdminRequestData& request,
                               const ZT::DatabaseConnectionPtr& connection)
{
    const NamedItems named(request, connection);
    const ZTIClient::ManagementMode mode = storedValueOf(request, ZTIClient::managementModeFromInt);
    dbObjectsSetManagementMode(connection, named.ids, mode);
    const ItemsById stored = dbObjectsGetItems(connection, named.ids);
    for (const Entry* entry : named.entries) {
        if (stored.contains(entry->id()))
            (*request.changePacket.add_ucg_data() = *entry)
                .set_management_mode(ZTIClient::managementModeToInt(mode));
    }
    request.reply.set_result(kDone);
}

void lockUnlockClients(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto list = requiredPayload<gpb_server::UserStatusDataResponse>(request, kIllegalRequest);
    const auto wanted = onePerItem(list.userstatus(), &gpb_server::UserStatusData::ucgid);
    std::vector<ucgid_t> all;
    for (const gpb_server::UserStatusData* status : wanted)
        all.push_back(status->ucgid());
    requireChangeLevel(request, connection, all);
    // Only computers ask this server for anything: phones and tablets can't be locked out of it.
    const ItemsById items = dbObjectsGetItems(connection, all);
    std::vector<ucgid_t> locked;
    std::vector<ucgid_t> unlocked;
    for (const gpb_server::UserStatusData* status : wanted) {
        const auto item = items.find(status->ucgid());
        if (item == items.end() || item->second.type != ItemType::Client)
            continue;
        (status->locked() ? locked : unlocked).push_back(status->ucgid());
        *request.changePacket.add_ucg_status_data() = *status;
    }
    if (locked.empty() && unlocked.empty() && !all.empty())
        throw ZT::RequestFailure(kNotApplicable);
    lockClientRows(connection, {all.begin(), all.end()}); // those of both lists in one order
    dbUsersSetClientLock(connection, unlocked, false);
    dbUsersSetClientLock(connection, locked, true);
    request.reply.set_result(kDone);
}

void remoteWipe(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [id, isScheduled] = fieldsOf<ucgid_t, bool>(request);
    requireChangeLevel(request, connection, {id});
    if (isScheduled) // or two could both count none
        connection->advisoryTransactionLock(kWipeLock);
    DB_UserCloneGroupItem client;
    requireDone(dbObjectsGetItem(connection, id, client));

    if (!isScheduled) {
        dbObjectsClearFlags(connection, {id}, FLAG_REMOTE_WIPE);
    } else if (!isClientType(client.type)) {
        logMessage(kLogInfo, "Only a client can be wiped, and %1 is none.", id);
        throw ZT::RequestFailure(kNotApplicable);
    } else if (client.flags & FLAG_REMOTE_WIPE) {
        logMessage(kLogInfo,
                   "Attempted to prepare client ID %1 for remote wipe, but it was already "
                   "scheduled to do so.",
                   id);
        throw ZT::RequestFailure(kInvalidParameter);
    } else if (dbUserCloneGroupCountRemoteWipe(connection) > 0) {
        logMessage(kLogInfo, "You may only have one computer set to remote wipe at a time.");
        throw ZT::RequestFailure(kNotApplicable);
    } else {
        dbObjectsAddFlags(connection, {id}, FLAG_REMOTE_WIPE);
    }
    request.setChangeUserData(isScheduled);
    request.reply.set_result(kDone);
}

void clearFilesetStatusForClient(ZT::AdminRequestData& request,
                                 const ZT::DatabaseConnectionPtr& connection)
{
    const auto [id] = fieldsOf<ucgid_t>(request);
    requireChangeLevel(request, connection, {id});
    dbUsersStatusDeleteAllClientRecords(connection, id);
}
