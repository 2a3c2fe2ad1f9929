#include "admindb/clients/console_items.h"

#include "admindb/clients/mobile_devices.h"
#include "proto/list_writer.h"
#include "runtime/db/row_stream.h"
#include "runtime/text/text_forms.h"

#include <QHostAddress>

#include <ranges>

namespace {

// What readStatus reads. The last contact follows them.
constexpr char kStatusColumns[] = "u.ucg_id, u.free_root_space, u.ip_address, u.model_version, "
                                  "u.status, u.platform, u.unique_machine_id";
constexpr char kLastContact[] =
    "extract(epoch FROM greatest(gc.last_check_in, gc.last_connected_to_ztxserver))::bigint";
constexpr qsizetype kShortestMachineId = 8;

void readStatus(const ZT::AbstractDatabaseQuery& row, gpb_server::UserStatusData& status)
{
    status.set_ucgid(row.valueULongLong(0));
    status.set_freespace(row.valueUInt(1));
    if (const quint32 address = row.valueUInt(2))
        status.set_ipaddress(QHostAddress(address).toString().toStdString());
    status.set_modelnumber(row.valueInt(3));
    status.set_locked(row.valueUInt(4));
    const QString platform = row.valueString(5);
    status.set_platform(platform.isEmpty() ? 0 : platform.front().unicode());
    if (const QString machineId = row.valueString(6); machineId.size() >= kShortestMachineId)
        status.set_uniquemachineid(machineId.toStdString());
    status.set_lastconnect(row.valueUInt(7));
}

// From the first columns of a statement: id, parent_id, original_id, type, flags, name, comment,
// state.
void readItem(const ZT::AbstractDatabaseQuery& row, gpb_server::UserClientGroupCloneData& item)
{
    item.set_id(row.valueULongLong(0));
    item.set_parent_id(row.valueULongLong(1));
    item.set_original_id(row.valueULongLong(2));
    item.set_type(row.valueUInt(3));
    item.set_flags(row.valueUInt(4));
    item.set_name(row.valueStdString(5));
    item.set_comment(row.valueStdString(6));
    item.set_state(row.valueInt(7));
}

void setDeviceId(gpb_server::UserClientGroupCloneData& item, std::string id, bool isDesktop)
{
    item.mutable_mobile_info()->set_device_id(std::move(id));
    // Consoles tell a machine id from a UDID by this, whatever the desktop runs.
    if (isDesktop)
        item.mutable_mobile_info()->set_platform("OSX");
}

template <typename Records>
QString idsOf(const Records& records)
{
    const auto ids = std::views::keys(records);
    return ZT::idArray(std::vector<qint64>(ids.begin(), ids.end()));
}

} // namespace

std::unordered_set<ucgid_t> bulkDBUsersTableGetUserStatus(
    const ZT::DatabaseConnectionPtr& connection,
    const std::unordered_map<ucgid_t, gpb_server::UserStatusData*>& records)
{
    std::unordered_set<ucgid_t> found;
    if (records.empty()) {
        logMessage(kLogDebug, "[%1] Invalid request to collect user status: request data empty.",
                   __func__);
        return found;
    }
    const QString ids = idsOf(records);
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection,
                fillText("SELECT %1, %2, gdc.zephtor_client_version FROM admin.user u "
                         "LEFT JOIN public.generic_genericclient gc ON gc.zephtor_id = u.ucg_id "
                         "LEFT JOIN public.generic_genericdesktopclient gdc "
                         "ON gdc.genericclient_ptr_id = gc.id WHERE u.ucg_id = ANY(?::bigint[])",
                         kStatusColumns, kLastContact));
            query.addBindValue(ids);
            while (query.next()) {
                gpb_server::UserStatusData& status = *records.at(query.valueULongLong(0));
                readStatus(query, status);
                if (const std::string version = query.valueStdString(8); !version.empty())
                    status.set_zephtorversion(version);
                found.insert(status.ucgid());
            }
        },
        "[%1]: unable to collect user status information.  Reason = %3\n  ucg ids: %2", __func__,
        joinNumbers(std::views::keys(records), ", "));
    return found;
}

int bulkDBUsersTableGetUserStatus(const ZT::DatabaseConnectionPtr& connection, ucgid_t id,
                                  gpb_server::UserStatusData* record)
{
    return bulkDBUsersTableGetUserStatus(connection, {{id, record}}).empty() ? -1 : 0;
}

void bulkDBUserClientGroupData(
    const ZT::DatabaseConnectionPtr& connection,
    const std::unordered_map<ucgid_t, gpb_server::UserClientGroupCloneData*>& records)
{
    if (records.empty())
        return;
    const QString ids = idsOf(records);
    std::unordered_map<ucgid_t, gpb_server::UserStatusData*> statuses;
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection,
                "SELECT c.id, c.parent_id, c.original_id, c.type, c.flags, c.name, c.comment, "
                "c.state, p.permissions, m.udid, u.unique_machine_id, u.id IS NOT NULL, "
                "c.serial_or_mac "
                "FROM admin.user_clone_group c "
                "LEFT JOIN admin.mobile_client_info m ON m.ucg_id = c.id "
                "LEFT JOIN admin.admin_ucg_permissions p ON p.ucg_id = c.id AND p.admin_id = 0 "
                "LEFT JOIN admin.user u ON u.ucg_id = c.id WHERE c.id = ANY(?::bigint[])");
            query.addBindValue(ids);
            while (query.next()) {
                gpb_server::UserClientGroupCloneData& item = *records.at(query.valueULongLong(0));
                readItem(query, item);
                item.set_permissions(query.valueInt(8));
                item.set_serialormac(query.valueStdString(12));
                if (const std::string udid = query.valueStdString(9); !udid.empty())
                    setDeviceId(item, udid, false);
                else if (const std::string machineId = query.valueStdString(10); !machineId.empty())
                    setDeviceId(item, machineId, true);
                item.clear_status_data();
                if (query.valueBool(11))
                    statuses[item.id()] = item.mutable_status_data();
            }
        },
        "[%1] Unable to collect UserClientGroupData; reason = %3\n  ucgids: %2", __func__,
        joinNumbers(std::views::keys(records), ", "));
    if (statuses.empty())
        return;
    const std::unordered_set<ucgid_t> found = bulkDBUsersTableGetUserStatus(connection, statuses);
    for (const ucgid_t id : std::views::keys(statuses)) {
        if (!found.contains(id)) // deleted between the two statements
            records.at(id)->clear_status_data();
    }
}

void fillUcgDataForId(const ZT::DatabaseConnectionPtr& connection, ucgid_t id,
                      gpb_server::UserClientGroupCloneData* record)
{
    bulkDBUserClientGroupData(connection, {{id, record}});
}

QByteArray dbObjectsGetAllUsersGroupsAndClones(const ZT::DatabaseConnectionPtr& connection,
                                               const AdminIds& admins, quint32* count)
{
    const LevelsById levels =
        dbObjectsGetPermissionsMapForAdmins(connection, admins, KeyType::Device);
    ListWriter writer;
    quint32 items = 0;
    ZT::logFailure(
        [&] {
            ZT::DatabaseRowStream rows(
                connection,
                "SELECT c.id, c.parent_id, c.original_id, c.type, c.flags, c.name, c.comment, "
                "c.state, c.serial_or_mac, c.management_mode, "
                "coalesce(m.udid, u.unique_machine_id), m.ucg_id IS NOT NULL, u.ucg_id IS NOT NULL "
                "FROM admin.user_clone_group c LEFT JOIN admin.user u ON u.ucg_id = c.id "
                "LEFT JOIN admin.mobile_client_info m ON m.ucg_id = c.id AND m.udid IS NOT NULL");
            gpb_server::UserClientGroupCloneDataList list;
            gpb_server::UserClientGroupCloneData& item = *list.add_userdata();
            while (rows.next()) {
                const auto stored = levels.find(rows.valueULongLong(0));
                const int level = stored == levels.end() ? 0 : stored->second;
                if (level == AdminPermissionLevel::Hidden)
                    continue;
                item.Clear();
                readItem(rows, item);
                item.set_permissions(level);
                item.set_serialormac(rows.valueStdString(8));
                item.set_management_mode(rows.valueInt(9));
                if (const bool isMobile = rows.valueBool(11); isMobile || rows.valueBool(12))
                    setDeviceId(item, rows.valueStdString(10), !isMobile);
                writer.append(list);
                ++items;
            }
        },
        "[%1]: unable to fetch user_clone_group items, reason = %2", __func__);
    if (count)
        *count = items;
    return writer.bytes();
}

QByteArray
dbUsersGetAllClientsStatus(const ZT::DatabaseConnectionPtr& connection,
                           const std::function<bool(gpb_server::UserStatusData&)>& complete)
{
    ListWriter writer;
    gpb_server::UserStatusDataResponse list;
    gpb_server::UserStatusData& status = *list.add_userstatus();
    const auto append = [&] {
        if (complete(status))
            writer.append(list);
        status.Clear();
    };
    ZT::logFailure(
        [&] {
            ZT::DatabaseRowStream rows(
                connection, fillText("SELECT %1, (SELECT max(%2) FROM public.generic_genericclient "
                                     "gc WHERE gc.zephtor_id = u.ucg_id) "
                                     "FROM admin.user u WHERE u.ucg_id IS NOT NULL",
                                     kStatusColumns, kLastContact));
            while (rows.next()) {
                readStatus(rows, status);
                append();
            }
        },
        "[%1]: unable to find user table, reason = %2", __func__);

    for (const auto& [id, device] : dbMobileGetInfoMapExcludingZtcldDevices(connection)) {
        status.set_ucgid(id);
        status.set_uniquemachineid(device.udid.toStdString());
        status.set_locked(device.is_locked);
        status.set_ostype(device.os_type.toStdString());
        status.set_product_name(device.product_name.toStdString());
        status.set_lastconnect(device.last_seen);
        append();
    }
    return writer.bytes();
}
