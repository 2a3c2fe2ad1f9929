/*
 * Lists the phone and tablet items that have no row in the inventory table and turns each into a
 * pending client record.
 */
#include "admindb/clients/missing_records.h"

#include "admindb/clients/device_items.h"
#include "runtime/db/read_row.h"

PendingClients dbDevicesWithoutRecord(const ZT::DatabaseConnectionPtr& connection)
{
    // The LEFT JOIN keeps an item that has no stored UDID; a plain join would drop it from the
    // result.
    ZT::DatabaseQuery devices(
        connection,
        "SELECT i.id, i.type, i.name, i.serial_or_mac, i.state, m.udid "
        "FROM admin.user_clone_group i LEFT JOIN admin.mobile_client_info m ON m.ucg_id = i.id "
        "WHERE i.type IN (?, ?) AND NOT EXISTS "
        "  (SELECT 1 FROM public.generic_genericclient gc WHERE gc.zephtor_id = i.id)");
    devices.bindValues(int(ItemType::IosClient), int(ItemType::EmmClient));
    PendingClients missing;
    while (devices.next()) {
        DB_UserCloneGroupItem item;
        int state = 0;
        QString udid;
        ZT::readRow(devices, item.id, item.type, item.name, item.serial_or_mac, state, udid);
        // The column holds a number, so the state is converted before the record is built.
        item.state = ucgStateFromDbValue(state);
        missing.clients.push_back(deviceRecord(item, udid, false));
    }
    return missing;
}
