#include "admindb/clients/missing_records.h"

#include "inventory/ZTIAndroidClient.h"
#include "inventory/ZTIIOSClient.h"
#include "runtime/db/query.h"
#include "runtime/names/object_types.h"

PendingClients dbDevicesWithoutRecord(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseQuery devices(
        connection,
        "SELECT i.id, i.type, i.name, i.serial_or_mac, i.state, coalesce(m.udid, '') "
        "FROM admin.user_clone_group i LEFT JOIN admin.mobile_client_info m ON m.ucg_id = i.id "
        "WHERE i.type IN (?, ?) AND NOT EXISTS "
        "  (SELECT 1 FROM public.generic_genericclient gc WHERE gc.zephtor_id = i.id)");
    devices.bindValues(int(ItemType::IosClient), int(ItemType::EmmClient));
    PendingClients missing;
    while (devices.next()) {
        const bool isAndroid = devices.valueInt(1) == ItemType::EmmClient;
        const QString name = devices.valueString(2);
        const QString serial = devices.valueString(3);
        const QString deviceId = isAndroid ? name : devices.valueString(5);
        ZTIClient record;
        record.setDeviceId(deviceId.isEmpty() ? serial : deviceId);
        record.setDeviceName(name);
        record.setZephtorClientName(name);
        record.setZephtorId(devices.valueLongLong(0));
        record.setSerialNumber(serial);
        record.setState(ucgStateFromDbValue(devices.valueInt(4)));
        record.setManagementMode(ZTIClient::ManagementMode::Managed);
        record.setDeletedFromAdmin(false);
        record.setEnrollmentState(deviceId.isEmpty()
                                      ? ZTIClient::EnrollmentState::PreEnrolled
                                      : ZTIClient::EnrollmentState::EnrolledAfterModelUpdate);
        missing.clients.push_back(
            {std::move(record),
             isAndroid ? ZTIAndroidClient::className() : ZTIIOSClient::className(),
             {}});
    }
    return missing;
}
