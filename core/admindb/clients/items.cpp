#include "admindb/clients/items.h"

#include "admindb/clients/serials.h"
#include "admindb/result_codes.h"
#include "runtime/db/read_row.h"
#include "runtime/text/text_forms.h"

#include <QRegularExpression>

namespace {

DB_UserCloneGroupItem readItem(const ZT::DatabaseQuery& row)
{
    DB_UserCloneGroupItem item;
    int state = 0, managementMode = 0;
    ZT::readRow(row, item.id, item.name, item.comment, item.parent_id, item.type, item.original_id,
                item.flags, item.serial_or_mac, state, managementMode);
    item.state = ucgStateFromDbValue(state);
    item.management_mode = ZTIClient::managementModeFromInt(managementMode);
    return item;
}

ItemsById readItems(const ZT::DatabaseConnectionPtr& connection, const std::vector<ucgid_t>& ids)
{
    // A peer may name any 64-bit number. As signed ones they all fit the column, and match nothing.
    const std::vector<qint64> storedIds(ids.begin(), ids.end());
    ZT::DatabaseQuery query(
        connection,
        "SELECT ucg.id, coalesce(orig.name, ucg.name), coalesce(orig.comment, ucg.comment), "
        "ucg.parent_id, ucg.type, ucg.original_id, ucg.flags, "
        "coalesce(orig.serial_or_mac, ucg.serial_or_mac), ucg.state, ucg.management_mode "
        "FROM admin.user_clone_group ucg LEFT JOIN admin.user_clone_group orig "
        "ON ucg.type IN (?, ?) AND ucg.original_id = orig.id WHERE ucg.id = ANY(?::bigint[])");
    query.bindValues(int(ItemType::Clone), int(ItemType::GroupClone), ZT::idArray(storedIds));
    ItemsById items;
    while (query.next())
        items.emplace(query.valueULongLong(0), readItem(query));
    return items;
}

} // namespace

int dbObjectsGetItem(const ZT::DatabaseConnectionPtr& connection, ucgid_t id,
                     DB_UserCloneGroupItem& item)
{
    ItemsById items = ZT::logFailure(
        [&] { return readItems(connection, {id}); },
        "%1: unable to find user_clone_group with object id %2, reason = %3", __func__, id);
    if (items.empty())
        return -1;
    item = std::move(items.begin()->second);
    return 0;
}

ItemsById dbObjectsGetItems(const ZT::DatabaseConnectionPtr& connection,
                            const std::vector<ucgid_t>& ids)
{
    if (ids.empty())
        return {};
    return ZT::logFailure([&] { return readItems(connection, ids); },
                          "%1: unable to find %2 user_clone_group items, reason = %3", __func__,
                          ids.size());
}

void dbObjectsGetAllItemsVector(const ZT::DatabaseConnectionPtr& connection, int type,
                                std::optional<ucgid_t> parent, std::optional<ucgid_t> original,
                                std::vector<DB_UserCloneGroupItem>& items, quint32 anyOfFlags)
{
    if (!parent && original && !isCloneType(type))
        throw ZT::DatabaseTextException(
            "dbObjectsGetAllItemsVector: no statement selected, the provided parameters didn't "
            "give enough information to choose one");
    QString condition = fillText("type = %1", type);
    if (parent)
        condition += fillText(" AND parent_id = %1", *parent);
    else if (original)
        condition += fillText(" AND original_id = %1", *original);
    if (anyOfFlags != 0)
        condition += fillText(" AND (flags & %1) <> 0", anyOfFlags);
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection, fillText("SELECT id, name, comment, parent_id, type, original_id, "
                                     "flags, serial_or_mac, state, management_mode "
                                     "FROM admin.user_clone_group WHERE %1 ORDER BY id",
                                     condition));
            while (query.next())
                items.push_back(readItem(query));
        },
        "%1: unable to fetch user_clone_group folders where type = %2, parent = %3, "
        "original = %4, reason = %5",
        __func__, type, parent.value_or(0), original.value_or(0));
}

bool dbUserCloneGroupExists(const ZT::DatabaseConnectionPtr& connection, ucgid_t id)
{
    ZT::DatabaseQuery query(connection, "SELECT 1 FROM admin.user_clone_group WHERE id = ?");
    query.addBindValue(qint64(id));
    return query.next();
}

bool dbIsGroupOrRoot(const ZT::DatabaseConnectionPtr& connection, ucgid_t id)
{
    DB_UserCloneGroupItem item;
    return id == 0 || (dbObjectsGetItem(connection, id, item) == 0 && item.type == ItemType::Group);
}

int dbUserCloneGroupCountRemoteWipe(const ZT::DatabaseConnectionPtr& connection)
{
    // A mark on a group or a clone wipes nothing.
    ZT::DatabaseQuery query(connection, "SELECT count(*) FROM admin.user_clone_group "
                                        "WHERE flags & ? <> 0 AND type NOT IN (?, ?, ?)");
    query.bindValues(quint32(FLAG_REMOTE_WIPE), int(ItemType::Group), int(ItemType::Clone),
                     int(ItemType::GroupClone));
    return query.scalarInt();
}

int dbFindClientsByNameOrSerial(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                                const QString& serial)
{
    // "+ 0": or the planner may walk the whole table in the order of its ids for the first match.
    ZT::DatabaseQuery query(connection,
                            "SELECT lower(name) = lower(:name) FROM admin.user_clone_group "
                            "WHERE lower(name) = lower(:name) "
                            "OR lower(serial_or_mac) = lower(:serial) ORDER BY id + 0 LIMIT 1");
    query.bindValue(":name", name);
    query.bindValue(":serial", isSerialNumber(serial) ? QVariant(serial) : QVariant());
    if (!query.next())
        return 0;
    return query.valueBool(0) ? admin_result::kItemExists : admin_result::kSerialExists;
}

int describeObjectForAudit(const ZT::DatabaseConnectionPtr& connection, ucgid_t id,
                           gpb_server::NameComment* nameComment, ucgid_t* parentId, quint32* flags,
                           int* type)
{
    DB_UserCloneGroupItem item;
    if (const int result = dbObjectsGetItem(connection, id, item))
        return result;
    if (!isClientType(item.type) || item.type == ItemType::ChromebookClient)
        return admin_result::kNotApplicable;
    if (nameComment) {
        nameComment->set_name(item.name.toStdString());
        nameComment->set_comment(item.comment.toStdString());
    }
    if (parentId)
        *parentId = item.parent_id;
    if (flags)
        *flags = item.flags;
    if (type)
        *type = item.type;
    return 0;
}

std::map<ucgid_t, gpb_server::UserClientGroupCloneData>
dbUserClientsGroupsData(const ZT::DatabaseConnectionPtr& connection,
                        const std::unordered_set<ucgid_t>& ids)
{
    const QString idList = ZT::idArray(ids);
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection,
                "SELECT c.id, c.parent_id, c.original_id, c.type, c.flags, c.name, c.comment, "
                "m.udid, c.state, c.serial_or_mac FROM admin.user_clone_group c "
                "LEFT JOIN admin.mobile_client_info m ON m.ucg_id = c.id "
                "WHERE c.id = ANY(?::bigint[])");
            query.addBindValue(idList);
            std::map<ucgid_t, gpb_server::UserClientGroupCloneData> items;
            while (query.next()) {
                gpb_server::UserClientGroupCloneData& item = items[query.valueULongLong(0)];
                item.set_id(query.valueULongLong(0));
                item.set_parent_id(query.valueULongLong(1));
                item.set_original_id(query.valueULongLong(2));
                item.set_type(query.valueUInt(3));
                item.set_flags(query.valueUInt(4));
                item.set_name(query.valueStdString(5));
                item.set_comment(query.valueStdString(6));
                if (const std::string udid = query.valueStdString(7); !udid.empty())
                    item.mutable_mobile_info()->set_device_id(udid);
                item.set_state(query.valueInt(8));
                item.set_serialormac(query.valueStdString(9));
            }
            return items;
        },
        "%1: error getting UserClientGroupData for ucgID = %2, reason = %3", __func__,
        joinNumbers(ids, ", "));
}
