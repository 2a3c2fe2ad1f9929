#include "admindb/clients/inventory_record.h"

#include "inventory/ZTIAndroidClient.h"
#include "inventory/ZTIChromebookClient.h"
#include "inventory/ZTIDesktopClient.h"
#include "inventory/ZTIIOSClient.h"

namespace {

QString inventoryClassOf(int type)
{
    switch (type) {
    case ItemType::IosClient:
        return ZTIIOSClient::className();
    case ItemType::ChromebookClient:
        return ZTIChromebookClient::className();
    case ItemType::EmmClient:
        return ZTIAndroidClient::className();
    }
    return ZTIDesktopClient::className();
}

} // namespace

PendingClients::Client inventoryRecord(const DB_UserCloneGroupItem& item, const QString& deviceId,
                                       ZTIClient::EnrollmentState enrollment)
{
    ZTIClient record;
    if (!deviceId.isEmpty())
        record.setDeviceId(deviceId);
    record.setDeviceName(item.name);
    record.setZephtorClientName(item.name);
    record.setZephtorId(qint64(item.id));
    record.setSerialNumber(item.serial_or_mac);
    record.setState(item.state);
    record.setManagementMode(item.management_mode);
    record.setDeletedFromAdmin(false);
    record.setEnrollmentState(enrollment);
    return {std::move(record), inventoryClassOf(item.type), {}};
}
