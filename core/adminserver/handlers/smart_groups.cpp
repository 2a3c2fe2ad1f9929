/*
 * Carries out the requests on smart groups: the two steps of a rebuild, reading a group's filter,
 * refreshing inventory queries, and turning smart groups into standard ones. The rebuild steps
 * leave the work to the shared smartFilterRebuild() object, hand it a hook for the transaction's
 * end, and turn what it returns into change packets. The handlers for a single group begin with
 * filterOfRequest, which refuses a request by throwing. Conversion takes several groups, clears
 * their automatic flag, deletes their filters, and reports only the groups that it has converted.
 */
#include "adminserver/handlers/smart_groups.h"

#include "admindb/associations/associations.h"
#include "admindb/clients/console_items.h"
#include "admindb/clients/item_changes.h"
#include "admindb/clients/items.h"
#include "admindb/groups/smart_filter.h"
#include "admindb/settings/preferences.h"
#include "admindb/statuses/user_status.h"
#include "adminserver/handlers/toolkit.h"
#include "adminserver/smart_groups.h"
#include "runtime/db/query.h"
#include "runtime/settings.h"
#include "server/application.h"
#include "smartgroups/admin_rebuild.h"
#include "smartgroups/rules/definition.h"

namespace {

using Request = ZT::AdminRequestData;
using Connection = ZT::DatabaseConnectionPtr;

constexpr int kNoFilter = 108; // positive, as consoles know it

// What consoles are told of a new clone, whatever is stored.
constexpr int kStateOfClones = 4;
constexpr int kManagementModeOfClones = 1;

// A group with any one of these flags is passed over when a conversion is asked for.
constexpr quint32 kFlagsAgainstConversion =
    FLAG_DIRECTORY | FLAG_ORPHANED | FLAG_ARCHIVED | FLAGS_OF_DEPLOYMENT;

// Lets the rebuild learn how the transaction ended: an action that it hands over is registered
// twice, to run with true as a deferred action or with false as a rollback action. The action is
// copied into both, but the request is held by reference and has to outlive the returned function.
SmartFilterRebuild::AtEnd atEndOf(Request& request)
{
    return [&request](const std::function<void(bool)>& action) {
        request.addDeferredAction([action] { action(true); });
        request.addRollbackAction([action] { action(false); });
    };
}

// Shows consoles the clients that have been added without them.
void collectTriggerEventChangePackets(Request& request, const Connection& connection,
                                      const std::vector<ucgid_t>& added)
{
    const gpb_server::Preferences preferences = DB_Preferences::getPreferences(connection, true);
    // An empty list still gives a packet when the committed preferences name a group for new
    // desktop clients. Only when both are missing is there nothing to tell.
    if (added.empty() && !preferences.has_committed_auto_add_new_desktop_clients())
        return;
    gpb_server::ChangePacket packet = request.makeChangePacket(gpb_server::ZTS_NEW_AUTOADD_USERS);
    setParentID(packet, {KeyType::Device, preferences.committed_auto_add_new_desktop_clients()});
    // No console made this change, so the packet names no session as its owner.
    packet.clear_change_owner_session_key_hash();
    std::unordered_map<ucgid_t, gpb_server::UserClientGroupCloneData*> records;
    // The map points at items inside the packet, so that the bulk query fills them in place.
    // Protobuf keeps the elements of a repeated message field where they are while more are added,
    // so the pointers stay valid. An id that comes twice adds an item that no map entry points to;
    // it gets no id and is dropped below.
    for (const ucgid_t id : added)
        records.emplace(id, packet.add_ucg_data());
    bulkDBUserClientGroupData(connection, records);
    // One that has been deleted since would make the whole packet incomplete.
    auto& items = *packet.mutable_ucg_data();
    // From here on the pointers in `records` mustn't be used, since items are moved and destroyed.
    items.erase(
        std::remove_if(items.begin(), items.end(), [](const auto& item) { return !item.has_id(); }),
        items.end());
    request.addChangePacket(std::move(packet));
}

// What was associated with the clones themselves, and its statuses: what their clients have
// reported stays. Nobody would find such an association, and a revision that it is pinned to could
// never be deleted.
void deleteAssociationsOfClones(const Connection& connection, const std::vector<ucgid_t>& clones)
{
    if (clones.empty())
        return;
    // Only clones with associations of their own come back, each once, so nothing is loaded for
    // the others.
    ZT::DatabaseQuery associated(connection, "SELECT DISTINCT user_group_id FROM admin.association "
                                             "WHERE user_group_id = ANY(?::bigint[])");
    associated.addBindValue(ZT::idArray(clones));
    while (associated.next()) {
        const ucgid_t clone = associated.valueULongLong(0);
        // The statuses are found through the filesets of the associations, so this has to happen
        // before the rows are deleted below.
        AssociationsById associations;
        dbAssociationsGetAllItems(connection, clone, associations, true);
        std::vector<int> filesets;
        for (const auto& [id, association] : associations)
            filesets.push_back(int(association.fileset_or_group_id));
        dbUserStatusDeleteForStatuses(connection, clone, filesets);
    }
    // Associations that belong to a deployment stay.
    ZT::DatabaseQuery remove(connection,
                             "DELETE FROM admin.association WHERE deployment_id IS NULL "
                             "AND user_group_id = ANY(?::bigint[])");
    remove.addBindValue(ZT::idArray(clones));
    remove.exec();
}

// Tells consoles what a merge has done, the created clones before the deleted ones. As soon as one
// list has entries both packets are added, so one of them may be empty.
void makeSmartFilterChangePackets(Request& request, const Connection& connection,
                                  const SmartFilterChanges& changes)
{
    if (changes.created.empty() && changes.deleted.empty())
        return;
    gpb_server::ChangePacket created = request.makeChangePacket(gpb_server::ZTS_CLONE_BATCH_CREATE);
    for (const SmartFilterChanges::Clone& clone : changes.created) {
        gpb_server::UserClientGroupCloneData& item = *created.add_ucg_data();
        // If client 7 has become a member of group 3 through clone 12, the item has id 12, parent
        // 3 and original 7.
        item.set_id(clone.id);
        item.set_parent_id(clone.group);
        item.set_original_id(clone.member);
        item.set_type(ItemType::Clone);
        item.set_flags(FLAG_AUTOMATIC_MEMBERSHIP);
        item.set_permissions(AdminPermissionLevel::Full);
        item.set_state(kStateOfClones);
        item.set_management_mode(kManagementModeOfClones);
    }
    request.addChangePacket(std::move(created));

    gpb_server::ChangePacket deleted = request.makeChangePacket(gpb_server::ZTS_UCG_BATCH_DELETE);
    gpb_server::DeleteItemResponse& list = *deleted.mutable_delete_item_response();
    for (const ucgid_t clone : changes.deleted) {
        gpb_server::DeleteItem& item = *list.add_items();
        item.set_id(clone);
        item.set_type(ItemType::Clone);
    }
    deleteAssociationsOfClones(connection, changes.deleted);
    request.addChangePacket(std::move(deleted));
}

// Refuses the request when it names no smart group.
DB_SmartFilter filterOfRequest(const Request& request, const Connection& connection)
{
    const auto [id] = fieldsOf<ucgid_t>(request);
    // An id of 0 names no group and is refused before the database is asked.
    if (id == 0)
        throw ZT::RequestFailure(admin_result::kWrongParameter);
    DB_UserCloneGroupItem group;
    if (dbObjectsGetItem(connection, id, group) != 0)
        throw ZT::RequestFailure(admin_result::kItemNotFound);
    if (!(group.flags & FLAG_AUTOMATIC_MEMBERSHIP))
        throw ZT::RequestFailure(admin_result::kNoSmartGroup);
    // A group may carry the flag and still have no stored filter, which gets an answer of its own.
    DB_SmartFilter filter;
    if (filter.getFilterByUcgID(connection, id) != 0)
        throw ZT::RequestFailure(kNoFilter);
    return filter;
}

// Used for converted groups, so the flags have to be cleared in the record before it is passed in.
// State and management mode go through conversion functions to become the numbers that are sent.
gpb_server::UserClientGroupCloneData
userClientGroupCloneDataFromRecord(const DB_UserCloneGroupItem& record)
{
    gpb_server::UserClientGroupCloneData data;
    data.set_id(record.id);
    data.set_name(record.name.toStdString());
    data.set_comment(record.comment.toStdString());
    data.set_parent_id(record.parent_id);
    data.set_original_id(record.original_id);
    data.set_type(quint32(record.type));
    data.set_flags(record.flags);
    data.set_state(ucgStateToDbValue(record.state));
    data.set_serialormac(record.serial_or_mac.toStdString());
    data.set_management_mode(ZTIClient::managementModeToInt(record.management_mode));
    return data;
}

// The group as it is afterwards; nothing when it stays what it is.
std::optional<DB_UserCloneGroupItem> convert(const Connection& connection, ucgid_t id)
{
    // Logs why the group is left alone; the nullopt then becomes the empty result of convert.
    const auto skip = [id](const char* text) {
        logMessage(kLogDebug, text, id);
        return std::nullopt;
    };
    DB_UserCloneGroupItem group;
    if (dbObjectsGetItem(connection, id, group) != 0)
        return skip("unable to find smart group with ID %1 in database");
    if (group.flags & kFlagsAgainstConversion)
        return skip("skipping the group %1 because its either LDAP, orphaned, archived or created "
                    "by a deployment");
    DB_SmartFilter filter;
    if (filter.getFilterByUcgID(connection, id) != 0)
        return skip("cannot find the associated smart filter in the DB for group %1");
    logMessage(kLogDebug, "smart group conversion to standard group: %1", id);
    dbObjectsClearFlags(connection, {id}, FLAG_AUTOMATIC_MEMBERSHIP);
    // The copy has to follow the database, because consoles are shown the copy.
    group.flags &= ~quint32(FLAG_AUTOMATIC_MEMBERSHIP);
    // Each pass deletes the filter that was loaded last and loads the next one of the same group,
    // until there is none. With two stored filters the loop runs twice. It relies on the check
    // above having loaded the first.
    do // an older one would take its place
        filter.deleteFromDB(connection);
    while (filter.getFilterByUcgID(connection, id) == 0);
    return group;
}

} // namespace

// The interval is read from the settings at each request: 30 seconds when there is no entry, and 0
// when the entry isn't a number.
void checkSmartFilterRebuild(Request& request, const Connection& connection)
{
    const auto settings = createSettings(QSettings::SystemScope, "zephtor", "ztxserver");
    const std::chrono::seconds interval(settings->value("smartFilterStartInterval", 30).toInt());
    // An empty list is still an answer and goes on to collectTriggerEventChangePackets, which
    // decides whether consoles need a packet. Without an answer nothing is sent.
    if (const auto added =
            smartFilterRebuild().checkSmartFilterRebuild(connection, interval, atEndOf(request)))
        collectTriggerEventChangePackets(request, connection, *added);
}

// The packets are made on the same connection as the merge, so the associations of deleted clones
// go in the same transaction as the clones.
void mergeSmartFilterChanges(Request& request, const Connection& connection)
{
    makeSmartFilterChangePackets(
        request, connection,
        smartFilterRebuild().mergeSmartFilterChanges(connection, atEndOf(request)));
}

void getSmartFilter(Request& request, const Connection& connection)
{
    const DB_SmartFilter filter = filterOfRequest(request, connection);
    request.setReplyData(filter.filter_data);
    request.reply.set_datafield1(filter.fast_evaluation);
}

// The definition is parsed only to find the inventory queries that its rules depend on, and just
// those are refreshed. What is published afterwards is the definition as it was stored.
void refreshSmartGroup(Request& request, const Connection& connection)
{
    const DB_SmartFilter filter = filterOfRequest(request, connection);
    const RulePtr rule = deserializeSmartGroupDefinition(filter.filter_data);
    emit IntegratedInventoryInquirer::instance()._refreshSpecificQueries(
        inventoryQueriesOf(rule.get()));
    ZTServerApplication::instance()->publishRefreshSmartGroup(filter.filter_data);
}

// Neither parameter is used: all inventory queries are refreshed, whichever groups depend on them.
void refreshAllSmartGroups(Request&, const Connection&)
{
    emit IntegratedInventoryInquirer::instance()._refreshAllQueries();
    ZTServerApplication::instance()->publishRefreshAllSmartGroups();
}

// One message type serves both ways: it brings the groups that are wanted and returns those that
// were converted.
void convertSmartGroupsToStandardGroups(Request& request, const Connection& connection)
{
    const auto wanted = requiredPayload<gpb_server::ConvertSmartGroupToStandardResponse>(
        request, admin_result::kIllegalRequest);
    // Only the ids are taken from the sent keys. Each becomes a device key, whatever type was sent
    // with it.
    std::vector<ObjectKey> groups;
    for (const gpb_server::ObjectKey& key : wanted.items().objectkeys())
        groups.push_back({KeyType::Device, key.objectid()});
    // Checked for all groups together and before the first change, so one group that the
    // administrator may not change refuses the whole request.
    request.requireLevel(connection, groups, AdminPermissionLevel::Change);
    logMessage(kLogDebug, "converting %1 groups to standard groups", groups.size());

    // Transactions that lock the same rows in the same order can't wait for each other in a
    // circle.
    std::ranges::sort(groups); // the order in which a merge takes their filters
    gpb_server::ConvertSmartGroupToStandardResponse converted;
    gpb_server::ObjectKeyList& keys = *converted.mutable_items();
    for (const ObjectKey& key : groups) {
        // A group that can't be converted is left out of the answer and doesn't stop the others.
        // An id that was sent twice is converted once, as its filter is gone the second time.
        const auto group = convert(connection, key.id);
        if (!group)
            continue;
        gpb_server::ObjectKey& done = *keys.add_objectkeys();
        done.set_objectid(group->id);
        done.set_objecttype(ItemType::Group);
        *request.changePacket.add_ucg_data() = userClientGroupCloneDataFromRecord(*group);
    }
    request.setReplyMessage(converted);
}
