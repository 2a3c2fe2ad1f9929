#include "clientserver/handlers/booster.h"

#include "clientserver/cache/server_db_cache.h"
#include "clientserver/file_server/file_server.h"
#include "filesets/formats/mini_xml.h"
#include "runtime/host/storage.h"
#include "runtime/log.h"

#include "zephtor/zt_gpb/ZTBoosterMessages.pb.h"

bool ZTBServerSessionInit(const BoosterRequest& request, RequestChannel& channel)
{
    if (!channel.write(BoosterReply(request))) {
        logMessage(kLogDebug, "%1: Socket closed. exiting.", __func__);
        return false;
    }
    channel.startSession();
    return true;
}

bool ZTBHandleHeartbeat(const BoosterRequest& request, RequestChannel& channel)
{
    return channel.write(BoosterReply(request));
}

bool ZTBHandleBoosterStatus(const BoosterRequest& request, RequestChannel& channel)
{
    QByteArray document;
    MiniXML::writeHeader(document);
    MiniXML::writeUInt64(document, "numFreeBytesOnMyRoot", availableRootDiskSpace());
    MiniXML::writeUInt64(document, "numFilesServed", takenDownloadCount());
    MiniXML::writeEnd(document);

    BoosterReply reply(request);
    reply.sizeLow = quint32(document.size());
    if (!channel.write(reply)) {
        logMessage(kLogDebug, "%1: Socket closed. exiting.", __func__);
        return false;
    }
    return channel.write(document);
}

bool ZTServerHandleBoosterPrefs(const BoosterRequest&, RequestChannel& channel)
{
    gpb_booster::BoosterSharedPrefs preferences;
    *preferences.mutable_inventory_settings() = ServerDBCache::instance().getDjangoServerData();
    return channel.write(preferences);
}
