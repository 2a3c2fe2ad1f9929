#include "admindb/clients/missing_records.h"

#include "admindb/clients/device_items.h"
#include "runtime/db/query.h"

PendingClients dbDevicesWithoutRecord(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseQuery devices(
        connection,
        "SELECT i.id, i.type, i.name, i.serial_or_mac, i.state, m.udid "
        "FROM admin.user_clone_group i LEFT JOIN admin.mobile_client_info m ON m.ucg_id = i.id "
        "WHERE i.type IN (?, ?) AND NOT EXISTS "
        "  (SELECT 1 FROM public.generic_genericclient gc WHERE gc.zephtor_id = i.id)");
    devices.bindValues(int(ItemType::IosClient), int(ItemType::EmmClient));
    PendingClients missing;
    while (devices.next()) {
        const DB_UserCloneGroupItem item{.id = devices.valueULongLong(0),
                                         .name = devices.valueString(2),
                                         .type = devices.valueInt(1),
                                         .serial_or_mac = devices.valueString(3),
                                         .state = ucgStateFromDbValue(devices.valueInt(4))};
        missing.clients.push_back(deviceRecord(item, devices.valueString(5), false));
    }
    return missing;
}
