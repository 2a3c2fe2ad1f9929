/*
 * Answers manifest downloads from the cache. The sub-type and the id in the request's words select
 * what is wanted, the sender is checked against that id, and param3 picks the form of the answer.
 * Both forms end in answer(), which sends a header with the payload's size and then the payload.
 * Imaging manifests branch off before the sender check. The result is false for a sub-type that
 * isn't served here, for a missing manifest and for a failed write.
 */
#include "clientserver/handlers/manifest.h"

#include "clientserver/cache/manifests.h"
#include "clientserver/cache/server_db_cache.h"
#include "runtime/log_throttle.h"

namespace {

constexpr quint32 kProtobufForm = 1;

LogThrottle throttle;

bool answer(const BoosterRequest& request, RequestChannel& channel, const QByteArray& payload)
{
    BoosterReply reply(request);
    reply.setSize(quint64(payload.size()));
    if (!channel.write(reply)) {
        throttle.log(kLogFatal, "error while trying to write reply. Client connection closed.");
        return false;
    }
    return channel.write(payload);
}

// A smart group's manifest is for all. A client's is for that client, however it is asked for.
void checkSender(const Manifests& manifests, ucgid_t id, char subType, const RequestSender& sender)
{
    const std::optional<QString> machineId = ServerDBCache::instance().machineIdOf(id);
    // Only a filter request goes unchecked, and only if its id has no known machine and isn't a
    // client's. If either lookup finds a client, the sender has to match.
    if (subType == kREQUEST_FILTER_MANIFEST && !machineId && !manifests.isOfClient(id))
        return;
    if (manifests.hasOwnManifest(id))
        checkRequestUcgIdMatchesSignature(sender, id, machineId.value_or(QString()));
    else
        checkRequestUcgIdMatchesSignature(sender, id);
}

bool ZTServerHandleManifestRequest(const Manifests& manifests, const Manifests::Wanted& wanted,
                                   const BoosterRequest& request, RequestChannel& channel)
{
    const QByteArray bytes = manifests.getUserManifestBytes(wanted);
    // Nothing has been written yet at this point, so a missing manifest leaves the channel without
    // half an answer.
    if (bytes.isEmpty()) {
        throttle.log(kLogFatal, "%1() could not find manifest for user: %2", __func__, wanted.id);
        return false;
    }
    return answer(request, channel, bytes);
}

bool ZTServerHandleManifestRequestV2(const Manifests& manifests, const Manifests::Wanted& wanted,
                                     const BoosterRequest& request, RequestChannel& channel)
{
    const gpb_client::UserManifest manifest = manifests.getUserManifest(wanted);
    if (!manifest.IsInitialized()) {
        throttle.log(kLogFatal, "[%1] could not find manifest for user: %2", __func__, wanted.id);
        return false;
    }
    const QByteArray frame = frameOf(manifest);
    if (frame.isEmpty()) {
        throttle.log(kLogFatal, "error while trying to convert manifest.");
        return false;
    }
    return answer(request, channel, frame);
}

bool ZTServerHandleImagingManifestRequest(const BoosterRequest& request, RequestChannel& channel)
{
    return answer(request, channel, ManifestCache::instance().getImagingManifests());
}

} // namespace

bool ZTServerHandleManifestDownload(const BoosterRequest& request, RequestChannel& channel)
{
    if (request.subType == kREQUEST_IMAGING_MANIFEST)
        return ZTServerHandleImagingManifestRequest(request, channel);
    if (request.subType != kREQUEST_USER_MANIFEST && request.subType != kREQUEST_FILTER_MANIFEST)
        return false;

    // param4 is widened before the shift, or its bits would be lost: param4 = 2 and param1 = 5
    // give the id 8589934597.
    const Manifests::Wanted wanted{quint64{request.param4} << 32 | request.param1,
                                   quint8(request.platform),
                                   request.subType == kREQUEST_USER_MANIFEST};
    // Held until the answer is written, so that the sender check and the lookup use the same set.
    const auto manifests = ManifestCache::instance().manifests();
    checkSender(*manifests, wanted.id, request.subType, channel.sender());
    return request.param3 == kProtobufForm
               ? ZTServerHandleManifestRequestV2(*manifests, wanted, request, channel)
               : ZTServerHandleManifestRequest(*manifests, wanted, request, channel);
}
