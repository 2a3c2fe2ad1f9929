#include "clientserver/handlers/identity.h"

#include "clientserver/cache/server_db_cache.h"
#include "clientserver/handlers/report.h"
#include "clientserver/smart_groups.h"
#include "proto/messages.h"
#include "runtime/log_throttle.h"

bool ZTServerHandleIdentity(const BoosterRequest& request, RequestChannel& channel)
{
    static LogThrottle throttle;
    const quint32 size = request.payloadSize();
    const QByteArray payload =
        size ? channel.read(std::min(size, kMaxRequestPayload)) : QByteArray();
    if (payload.size() != size) {
        throttle.log(kLogFatal, "Illegal %1 packet received", "ClientIdentity");
        return false;
    }
    gpb_server::ClientIdentitySet identities;
    if (const char* const why = parseReport(identities, payload)) {
        throttle.log(kLogFatal, "Illegal %1 packet received: %2", "ClientIdentity", why);
        return false;
    }
    // Who names itself with 64 bits understands groups with as many.
    const bool isWide = identities.ucgid() != 0;
    const ucgid_t client = isWide ? identities.ucgid() : request.ucgId;
    checkRequestUcgIdMatchesSignature(channel.sender(), client);
    if (size != 0) {
        logMessage(kLogDebug, "Smart Filter: identity request received for ucgID %1, with %2 bytes",
                   client, size);
        if (ServerDBCache::instance().isKnownClient(client))
            addIdentitiesForClient(client, identities);
    }

    const QList<SmartFilterMatch> matches = fetchSmartFilterMatchesByUCGID(client);
    const QByteArray list = serializeSmartFilterMatches(matches, isWide);
    for (const SmartFilterMatch& match : matches)
        logMessage(kLogDebug, "Smart Filter: match detail, smart_filter_id: %1, ucgID: %2",
                   match.filterId, match.ucgId);
    logMessage(kLogDebug,
               "Smart Filter: filter evaluation for ucgID: %1 matches %2 filters - sending results "
               "back - answerSize=%3",
               request.ucgId, matches.size(), list.size());

    QByteArray record;
    QDataStream stream(&record, QIODevice::WriteOnly);
    writeServerReply(stream, {{kRecordMagic, request.type, quint32(list.size())}});
    if (channel.write(record + list))
        return true;
    throttle.log(kLogFatal, "%1: Socket closed. exiting.", __func__);
    return false;
}
