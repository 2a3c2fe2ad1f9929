/*
 * Reads and writes what the database holds about Apple and Android clients, mainly in two tables:
 * admin.mobile_client_info for the current UDIDs and admin.mobile_user for the published ones. The
 * writers take a map from item id to UDID and send it as two parallel arrays, so that one
 * statement covers many devices. Two readers share a helper that builds a map by item id, and
 * getMobileData combines one of those maps with the items themselves. The digest at the end
 * condenses the Apple device list into one text, so that a caller can notice a change by
 * comparing.
 */
#include "admindb/clients/mobile_devices.h"

#include "admindb/clients/items.h"
#include "runtime/db/query.h"
#include "runtime/names/setting_keys.h"

#include <ranges>

#include "zephtor/zt_gpb/ZTDjangoRestMessages.pb.h"

namespace {

// `statement` begins with the id and the UDID; `readRest` takes the other columns.
template <typename Read>
MobileDeviceInfos readInfos(const ZT::DatabaseConnectionPtr& connection, const char* function,
                            const char* statement, Read readRest)
{
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(connection, statement);
            MobileDeviceInfos devices;
            while (query.next()) {
                MobileDeviceInfo device;
                device.ucg_id = query.valueULongLong(0);
                device.udid = query.valueString(1);
                // The id and UDID take columns 0 and 1, so the callbacks count on from 2. A column
                // added to a statement must go after those its callback reads, or their numbers
                // shift.
                readRest(query, device);
                // The joins can yield several rows for one item. try_emplace keeps the first and
                // ignores the others.
                devices.try_emplace(device.ucg_id, device);
            }
            return devices;
        },
        "[%1]: unable to get map of mobile device info reason = %2", function);
}

// The UDIDs come in the order of the map's keys. The callers bind them beside an array of the same
// map's keys, and unnest pairs the two by position, so both must be taken from the same unchanged
// map.
QString idTexts(const DeviceIds& ids)
{
    const auto texts = std::views::values(ids);
    return ZT::textArray(QStringList(texts.begin(), texts.end()));
}

} // namespace

void addOrUpdateMobileDevices(const ZT::DatabaseConnectionPtr& connection, const DeviceIds& ids)
{
    // Besides saving a statement, this guards the log arguments below: ids.begin() is dereferenced
    // there whether or not the statement fails.
    if (ids.empty())
        return;
    ZT::logFailure(
        [&] {
            // Given {7: "a", 9: "b"}, unnest yields the rows (7, a) and (9, b). An item that has a
            // row already gets the new UDID in place, so repeating the call does no harm.
            ZT::DatabaseQuery query(connection,
                                    "INSERT INTO admin.mobile_client_info (ucg_id, udid) "
                                    "SELECT * FROM unnest(?::bigint[], ?::text[]) "
                                    "ON CONFLICT (ucg_id) DO UPDATE SET udid = EXCLUDED.udid");
            query.bindValues(ZT::idArray(std::views::keys(ids)), idTexts(ids));
            query.exec();
        },
        "[%1] error adding/updating device id: %2, udid: %3, reason: %4", __func__,
        ids.begin()->first, ids.begin()->second);
}

void dbUsersAddOrUpdateMobileUsers(const ZT::DatabaseConnectionPtr& connection,
                                   const DeviceIds& ids, bool arePublished)
{
    // Both statements below take the same two arrays in the same order, id before UDID, so a
    // single helper can bind them.
    const auto run = [&](const char* statement) {
        ZT::DatabaseQuery query(connection, statement);
        query.bindValues(ZT::idArray(std::views::keys(ids)), idTexts(ids));
        query.exec();
    };
    if (ids.empty())
        return;
    ZT::logFailure(
        [&] {
            // This changes existing rows only. An id without a published row is passed over here
            // and is left to the insert below.
            run("UPDATE admin.mobile_user u SET unique_machine_id = d.udid "
                "FROM unnest(?::bigint[], ?::text[]) AS d(id, udid) WHERE u.ucg_id = d.id");
            // The name, comment and type are copied from the item, and the join drops ids that
            // have no item. NOT EXISTS leaves out the rows that were just updated, so an item
            // doesn't get a second row from this statement.
            if (arePublished)
                run("INSERT INTO admin.mobile_user (ucg_id, unique_machine_id, archived, name, "
                    "comment, type) SELECT i.id, d.udid, 0, i.name, coalesce(i.comment, ''), "
                    "i.type "
                    "FROM unnest(?::bigint[], ?::text[]) AS d(id, udid) "
                    "JOIN admin.user_clone_group i USING (id) "
                    "WHERE NOT EXISTS (SELECT FROM admin.mobile_user WHERE ucg_id = i.id)");
        },
        "[%1]: Error while adding/updating mobile user to server db, reason = %2", __func__);
}

int dbMobileUsersTableGetUserData(const ZT::DatabaseConnectionPtr& connection, ucgid_t id,
                                  gpb_server::UserStatusData& status)
{
    return ZT::logFailure(
        [&] {
            // The lock comes from the inventory table. With the LEFT JOIN a device that has no
            // record there is still found.
            ZT::DatabaseQuery query(
                connection,
                "SELECT mu.unique_machine_id, gc.zephtor_client_locked FROM admin.mobile_user mu "
                "LEFT JOIN public.generic_genericclient gc ON gc.zephtor_id = mu.ucg_id "
                "WHERE mu.ucg_id = ?");
            query.addBindValue(qint64(id));
            // The caller's message stays untouched when there is no row, since it is filled only
            // after this check.
            if (!query.next())
                return -1;
            status.set_ucgid(id);
            status.set_uniquemachineid(query.valueStdString(0));
            status.set_locked(query.valueBool(1));
            return 0;
        },
        "[%1]: unable to find mobile user with ucgID %2, reason = %3", __func__, id);
}

MobileUsersByType dbGetMobileUsersByType(const ZT::DatabaseConnectionPtr& connection,
                                         const std::unordered_set<ucgid_t>& ids)
{
    return ZT::logFailure(
        [&] {
            // The first placeholder is true when no id is given, which makes the OR hold for each
            // row. With ids it is false, and the array alone decides.
            ZT::DatabaseQuery query(connection,
                                    "SELECT type, ucg_id, unique_machine_id FROM admin.mobile_user "
                                    "WHERE unique_machine_id IS NOT NULL "
                                    "AND (? OR ucg_id = ANY(?::bigint[])) ORDER BY id");
            query.bindValues(ids.empty(), ZT::idArray(ids));
            MobileUsersByType users;
            // Rows arrive in ascending order of their own id. If two share an item type and item
            // id, the later one overwrites the earlier, so the newest row counts.
            while (query.next())
                users[query.valueUInt(0)][query.valueULongLong(1)] = query.valueString(2);
            return users;
        },
        "[%1]: Unable to get map of mobile device information.  Reason: %2", __func__);
}

void getMobileClientIOSDeviceList(const ZT::DatabaseConnectionPtr& connection,
                                  zt_rest_server::IOSDeviceList& devices)
{
    ZT::logFailure(
        [&] {
            // The test udid <> '' also drops rows whose UDID is null. The first NOT EXISTS joins
            // the item, so a row of admin.mobile_client_info that outlived its item doesn't hide
            // the device. The second hides a device whose item is gone while its published row is
            // still unarchived. The UDID as the last sort key keeps the order stable between
            // devices with equal or no check-in times.
            ZT::DatabaseQuery query(
                connection,
                "SELECT i.udid, i.model_name, i.device_name, i.client_name, i.serial_number "
                "FROM public.ios_device_expression_list_view i "
                "WHERE i.udid <> '' AND i.deleted_from_admin IS NOT TRUE "
                "AND NOT EXISTS (SELECT FROM admin.mobile_client_info m "
                "  JOIN admin.user_clone_group c ON c.id = m.ucg_id WHERE m.udid = i.udid) "
                // The web application marks a deleted one when the deletion is published.
                "AND NOT EXISTS (SELECT FROM admin.mobile_user u "
                "  WHERE u.unique_machine_id = i.udid AND u.archived = 0 AND NOT EXISTS ("
                "    SELECT FROM admin.user_clone_group c WHERE c.id = u.ucg_id)) "
                "ORDER BY (SELECT max(last_check_in) FROM public.generic_genericclient gc "
                "  WHERE gc.serial_number = i.serial_number AND gc.device_id = i.udid) "
                "DESC NULLS LAST, i.udid");
            while (query.next()) {
                zt_rest_server::IOSDevice& device = *devices.add_devices();
                device.set_udid(query.valueStdString(0));
                // A null column leaves the field unset, so the receiver can tell it from an empty
                // text. The UDID needs no such check because the statement excludes null.
                if (!query.isNull(1))
                    device.set_model_name(query.valueStdString(1));
                if (!query.isNull(2))
                    device.set_device_name(query.valueStdString(2));
                if (!query.isNull(3))
                    device.set_client_name(query.valueStdString(3));
                if (!query.isNull(4))
                    device.set_serial_number(query.valueStdString(4));
            }
        },
        "%1: query error : %2", __func__);
}

MobileDeviceInfos dbMobileGetInfoMap(const ZT::DatabaseConnectionPtr& connection)
{
    // nullif turns an empty UDID into null, which matches nothing in the join. Such an item is
    // still returned, without device data; only a null UDID leaves it out.
    return readInfos(connection, __func__,
                     "SELECT mci.ucg_id, mci.udid, i.device_type, i.auth_username "
                     "FROM admin.mobile_client_info mci "
                     "LEFT JOIN public.ios_device_expression_list_view i "
                     "ON i.udid = nullif(mci.udid, '') WHERE mci.udid IS NOT NULL",
                     [](const ZT::DatabaseQuery& row, MobileDeviceInfo& device) {
                         device.device_type = row.valueInt(2);
                         device.auth_username = row.valueString(3);
                     });
}

MobileDeviceInfos
dbMobileGetInfoMapExcludingZtcldDevices(const ZT::DatabaseConnectionPtr& connection)
{
    // greatest ignores nulls in PostgreSQL: a device that never checked in but last connected at
    // second 1000 gets 1000. Only when both times are null is the result null.
    return readInfos(
        connection, __func__,
        "SELECT mci.ucg_id, mci.udid, gc.zephtor_client_locked, gc.device_product_name, os.type, "
        "extract(epoch FROM greatest(gc.last_check_in, gc.last_connected_to_ztxserver))::bigint "
        "FROM admin.mobile_client_info mci "
        "LEFT JOIN public.generic_genericclient gc ON gc.zephtor_id = mci.ucg_id "
        "LEFT JOIN public.generic_operatingsystem os ON os.id = gc.operating_system_id "
        "WHERE mci.udid IS NOT NULL "
        "AND NOT EXISTS (SELECT FROM admin.user u WHERE u.unique_machine_id = mci.udid)",
        [](const ZT::DatabaseQuery& row, MobileDeviceInfo& device) {
            device.is_locked = row.valueBool(2);
            device.product_name = row.valueString(3);
            device.os_type = row.valueString(4);
            device.last_seen = row.valueLongLong(5);
        });
}

void getMobileData(const ZT::DatabaseConnectionPtr& connection,
                   std::unordered_map<ucgid_t, MobileData>& data,
                   const std::function<QString(const QString& udid)>& userNameOf)
{
    // The map may also have rows for ids that are not among the items read next. The loop goes by
    // the items, so those rows are ignored.
    const MobileDeviceInfos devices = dbMobileGetInfoMap(connection);
    std::vector<DB_UserCloneGroupItem> items;
    // Each call appends, so after the loop `items` has the Apple clients first and then the
    // Android ones.
    for (const int type : {ItemType::IosClient, ItemType::EmmClient})
        dbObjectsGetAllItemsVector(connection, type, {}, {}, items);
    logMessage(kLogDebug, "[%1] found %2 clients in dbMobileGetInfoMap, %3 in ucg", __func__,
               devices.size(), items.size());

    for (const DB_UserCloneGroupItem& item : items) {
        // The assignment resets an entry that the caller's map had already, so no old UDID or user
        // remains. Entries under other ids are left as they are.
        MobileData& entry = data[item.id] = MobileData();
        entry.ucg_id = item.id;
        entry.name = item.name;
        entry.comment = item.comment;
        const auto found = devices.find(item.id);
        // The name and comment are set by now; has_mobile_info stays false.
        if (found == devices.end())
            continue;
        const MobileDeviceInfo& device = found->second;
        entry.has_mobile_info = true;
        entry.udid = device.udid;
        entry.device_type = device.device_type;
        // The joined view supplies the user of an Apple device. For an Android device the callback
        // is asked instead, and only if the item has a row with device information.
        entry.auth_username = item.type == ItemType::IosClient ? device.auth_username
                                                               : userNameOf(device.udid).toLower();
    }
}

QString dbMobileDevicesDigest(const ZT::DatabaseConnectionPtr& connection)
{
    // Each row is hashed to 128 bits and the hashes are combined with XOR, so the order in which
    // rows are read doesn't matter and no sorting is needed. Only the presence of a device name
    // enters the hash, so changing one name to another leaves the digest alone. Without the
    // coalesce, a missing preference would make the whole digest null. Without rows, bit_xor gives
    // null, and so does everything built on it.
    ZT::DatabaseQuery query(
        connection,
        "SELECT md5(bit_xor(('x' || md5(row(udid, model_name, auth_username, deleted_from_admin, "
        "  device_name IS NULL)::text))::bit(128))::text "
        "  || coalesce((SELECT value FROM public.ios_preferences WHERE key = ?), '')) "
        "FROM public.ios_device_expression_list_view");
    query.addBindValue(QString(setting_keys::kCommittedAutoAddNewMobileClients));
    return query.next() ? query.valueString(0) : QString();
}
