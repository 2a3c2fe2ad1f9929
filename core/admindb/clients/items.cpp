#include "admindb/clients/items.h"

#include "runtime/db/query.h"

ucgid_t dbObjectsGetIDByName(const ZT::DatabaseConnectionPtr& connection, const QString& name)
{
    ZT::DatabaseQuery query(
        connection, "SELECT id FROM admin.user_clone_group WHERE name = ? ORDER BY id LIMIT 1");
    query.addBindValue(name);
    return query.nextULongLong();
}

std::unordered_set<QString> dbItemNames(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseQuery query(connection, "SELECT DISTINCT name FROM admin.user_clone_group "
                                        "WHERE name IS NOT NULL");
    query.exec();
    std::unordered_set<QString> names;
    names.reserve(size_t(query.size()));
    while (query.next())
        names.insert(query.valueString(0));
    return names;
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
        "%1: error getting UserClientGroupData for ucgID = %2, reason = %3", __func__, idList);
}
