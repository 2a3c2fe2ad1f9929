#include "clientserver/handlers/kiosk.h"

#include "clientserver/cache/server_db_cache.h"
#include "runtime/log_throttle.h"

bool ZTServerHandleKioskCategories(const BoosterRequest&, RequestChannel& channel)
{
    const QByteArray categories = ServerDBCache::instance().getKioskCategories();
    return !categories.isEmpty() && channel.write(categories);
}

bool ZTServerHandleKioskFilesetInfo(const BoosterRequest&, RequestChannel& channel)
{
    // A message can't be serialised by several threads at once.
    const gpb_client::KioskFilesetInfoList copy =
        *ServerDBCache::instance().getKioskDownloadCounts();
    return channel.write(copy);
}

bool ZTServerHandleSoftwareUpdateList(const BoosterRequest& request, RequestChannel& channel)
{
    static LogThrottle throttle;
    if (channel.read(request.param3).size() != request.param3) {
        throttle.log(kLogFatal, "Illegal %1 packet received", "SoftwareUpdateList");
        return false;
    }
    if (channel.write(gpb_client::AutoSoftwareUpdateFilesetResponse()))
        return true;
    throttle.log(kLogFatal, "%1 failed to write AutoSoftwareUpdateList to client", __func__);
    return false;
}
