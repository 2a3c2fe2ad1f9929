// Apple and Android devices. The web application manages them; here each is an item with a UDID.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <functional>
#include <map>
#include <unordered_map>
#include <unordered_set>

namespace gpb_server {
class UserStatusData;
}
namespace zt_rest_server {
class IOSDeviceList;
}

// The ids that these items' devices have now.
using DeviceIds = std::map<ucgid_t, QString>;
void addOrUpdateMobileDevices(const ZT::DatabaseConnectionPtr& connection, const DeviceIds& ids);
// The same for what is published. Items that lack a row there get it with the next model update,
// or now, when they are part of the model already.
void dbUsersAddOrUpdateMobileUsers(const ZT::DatabaseConnectionPtr& connection,
                                   const DeviceIds& ids, bool arePublished);

// Sets the id, the machine id and the lock. 0, or -1 when there is no such device.
int dbMobileUsersTableGetUserData(const ZT::DatabaseConnectionPtr& connection, ucgid_t id,
                                  gpb_server::UserStatusData& status);

// The machine ids of these devices, or of all when none is named: by item type, then id.
using MobileUsersByType = std::unordered_map<quint32, std::unordered_map<ucgid_t, QString>>;
MobileUsersByType dbGetMobileUsersByType(const ZT::DatabaseConnectionPtr& connection,
                                         const std::unordered_set<ucgid_t>& ids);

// Appends the enrolled Apple devices that are no clients yet, those first that were seen last. One
// that an administrator has deleted still is a client until that is published.
void getMobileClientIOSDeviceList(const ZT::DatabaseConnectionPtr& connection,
                                  zt_rest_server::IOSDeviceList& devices);

struct MobileDeviceInfo {
    ucgid_t ucg_id = 0;
    QString udid;
    // From dbMobileGetInfoMap
    int device_type = 0;
    QString auth_username;
    // From dbMobileGetInfoMapExcludingZtcldDevices
    bool is_locked = false;
    QString product_name;
    QString os_type;
    qint64 last_seen = 0; // seconds since 1970
};
using MobileDeviceInfos = std::map<ucgid_t, MobileDeviceInfo>;

MobileDeviceInfos dbMobileGetInfoMap(const ZT::DatabaseConnectionPtr& connection);
// Without the devices that log on as desktop clients too.
MobileDeviceInfos
dbMobileGetInfoMapExcludingZtcldDevices(const ZT::DatabaseConnectionPtr& connection);

struct MobileData {
    ucgid_t ucg_id = 0;
    QString name;
    QString comment;
    bool has_mobile_info = false; // else the rest is empty
    QString udid;
    int device_type = 0;
    QString auth_username;
};

// Sets the entry of every Apple and Android client. `userNameOf` is asked with the UDID of each
// Android device; its answer is taken in lower case.
void getMobileData(const ZT::DatabaseConnectionPtr& connection,
                   std::unordered_map<ucgid_t, MobileData>& data,
                   const std::function<QString(const QString& udid)>& userNameOf);

// Changes when an Apple device comes, goes, gets its name or another model or user, and when the
// group changes that new ones join. Empty without devices.
QString dbMobileDevicesDigest(const ZT::DatabaseConnectionPtr& connection);
