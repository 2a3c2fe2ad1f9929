/*
 * Takes status reports in three forms, passes them to the server's cache and tells the device how
 * it stands. The old form lies in the header's words, the other two are messages that are read in
 * full and weighed before they are parsed. All three check the sender before they change anything
 * for a client, and answer through writeAnswer(). If the cache doesn't take a report, no answer
 * goes out. Reinstalls that wait travel with the old form's answer and are removed once it has
 * left.
 */
#include "clientserver/handlers/status.h"

#include "clientserver/cache/server_db_cache.h"
#include "clientserver/handlers/report.h"
#include "clientserver/reinstall_files.h"
#include "proto/messages.h"
#include "rest/django_service.h"
#include "runtime/log_throttle.h"

namespace {

constexpr quint64 kPacketsPerLogLine = 500;

// A device that has wiped itself reports this as its last status.
constexpr quint32 kWipeRevision = 66;
constexpr int kWipeStatus = 666;

constexpr quint32 kKindOfClient = 1; // with a revision: the status "idle"
constexpr quint32 kReinstallMark = 0xFFFF;

LogThrottle throttle;

enum class Standing : quint32 { CarryOn = 0, Stop = 1, Archived = 2 };

struct StatusAnswer {
    quint32 client = 0;
    qint32 modelNumber = 0;
    Standing standing = Standing::CarryOn;
    QByteArray reinstallFile = {};
    QByteArray settings = {};
};

bool writeAnswer(const BoosterRequest& request, RequestChannel& channel, const StatusAnswer& answer)
{
    ServerReply record;
    record.words[1] = request.type;
    // This length covers the record and the reinstall file but not the settings, which have their
    // own in words[8]. With a file of 300 bytes and settings of 50, words[2] is the record's size
    // plus 300 and words[8] is 50. The order of the three parts below has to match.
    record.words[2] = quint32(sizeof record + answer.reinstallFile.size());
    record.words[4] = answer.client;
    record.words[5] = quint32(answer.modelNumber);
    record.words[6] = quint32(answer.standing);
    record.words[8] = quint32(answer.settings.size());
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    writeServerReply(stream, record);
    return channel.write(bytes + answer.reinstallFile + answer.settings);
}

// What is wrong with the report; null when `payload` has all of it.
const char* readReport(const BoosterRequest& request, RequestChannel& channel, QByteArray& payload)
{
    // Checked before the read, so that the announced length can't ask for more than the limit.
    if (request.param1 > kMaxRequestPayload)
        return "it is too large";
    payload = channel.read(request.param1);
    return payload.size() == request.param1 ? nullptr : "less has arrived than was announced";
}

// Without an answer, so that the device doesn't take the report for delivered.
bool refuseForLackOfRoom(ucgid_t id)
{
    throttle.log(kLogFatal, "Status of client %1 refused: too many reports wait to be written", id);
    return false;
}

// Of a known client. `reinstalls` gets what is to go along with the answer.
bool takeOldStatus(const BoosterRequest& request, const RequestChannel& channel,
                   std::vector<ReinstallChain>& reinstalls)
{
    ServerDBCache& cache = ServerDBCache::instance();
    const ucgid_t id = request.ucgId;
    const quint32 kind = request.param1, revision = request.param2;
    const quint32 value = request.param3, extra = request.param4;
    // The mark has to be tested first, or a wish to reinstall would be stored as a status with
    // version 65535. Kind 1, revision 70, extra 0xFFFF reinstalls fileset 70; kind 3, revision 70,
    // value 50, extra 2 stores status 3 at 50 percent for version 2; kind 1, revision 0, value 12
    // reports model 12. Other words with revision 0 change nothing and still count as taken.
    if (revision != 0 && kind == kKindOfClient && extra == kReinstallMark) {
        ZTServerReinstallFilesets(id, revision, value != 0, cache.statusModel()->dependencies);
    } else if (revision != 0) {
        gpb_client::FilesetStatus status;
        status.set_fs_revision_id(revision);
        status.set_status(qint32(kind));
        status.set_percentage(qint32(value));
        status.set_version(extra);
        return cache.updateFilesetStatus(id, std::move(status));
    } else if (kind == kKindOfClient && value != 0) {
        cache.updateUserStatus(id, qint32(value), channel.peerAddress());
        reinstalls = waitingReinstalls(id);
    }
    return true;
}

// The web application revokes the client's certificate for this.
void takeWipeReport(const RequestSender& sender, ucgid_t id)
{
    // Only a sender proven to be this client triggers the call. Otherwise it is logged, and the
    // caller still records the status.
    if (isOwnClient(sender, id))
        reportRemoteWipeExecuted(id);
    else
        throttle.log(kLogWarn,
                     "Remote wipe reported for client %1 over an unverified connection; not "
                     "revoking its certificate",
                     id);
}

} // namespace

void countStatusPackets(quint64 count)
{
    static std::atomic<quint64> received{0};
    // The sum comes from the atomic addition itself, so of several threads only the one that
    // crosses a multiple of 500 logs it. From 498, a count of 5 gives 503; the 3 beyond is less
    // than 5, and the line says 500. A count of 0 logs nothing.
    const quint64 total = received += count;
    if (const quint64 beyond = total % kPacketsPerLogLine; beyond < count)
        logMessage(kLogInfo, "received user status packets: %1", total - beyond);
}

bool ZTServerHandleOldStatus(const BoosterRequest& request, RequestChannel& channel)
{
    // As the log has always named it.
    constexpr char kName[] =
        "bool ZTServerHandleOldStatus(BoosterRequest&, T*) [with T = ZT::SslSocket]";
    const ServerDBCache& cache = ServerDBCache::instance();
    const ucgid_t id = request.ucgId;
    const auto client = cache.findClient(id);
    StatusAnswer answer{.modelNumber = cache.getModelNumber()};
    std::vector<ReinstallChain> reinstalls;
    // An unknown id skips the sender check, and nothing is stored for it. It gets client 0 in the
    // answer, and is told to stop unless auto-enrolment applies.
    if (client) {
        checkRequestUcgIdMatchesSignature(channel.sender(), id);
        if (!takeOldStatus(request, channel, reinstalls))
            return refuseForLackOfRoom(id);
        answer.client = request.ucgId;
        answer.standing = client->status != 0 ? Standing::Stop : Standing::CarryOn;
        answer.reinstallFile = reinstallDocument(reinstalls);
    } else if (desktopAutoAddApplies(request.platform)) {
        logMessage(kLogDebug,
                   "[%1] User ID %2 not found, but auto-enroll is enabled. Forcing the user to "
                   "re-login",
                   kName, id);
    } else {
        logMessage(kLogDebug, "[%1] User ID %2 not found and no auto-enroll.", kName, id);
        answer.standing = Standing::Stop;
    }
    // The argument is true only for a known client that isn't archived.
    answer.settings = serializeToByteArray(
        cache.getDjangoServerData(client && client->state != ZTIClient::State::Archived));
    countStatusPackets(1);

    const bool isWritten = writeAnswer(request, channel, answer);
    if (reinstalls.empty())
        return isWritten;
    if (!isWritten) {
        logMessage(kLogInfo, "failed to send re-install file to client: %1", id);
        return false;
    }
    // The waiting reinstalls are removed only after the answer has left, so a failed write keeps
    // them for the next request. The chains are moved into the callback, and `reinstalls` can't be
    // used after this.
    channel.whenAnswerHasLeft([id, chains = std::move(reinstalls)] {
        logMessage(kLogInfo, "send re-install file to client: %1", id);
        removeDeliveredReinstalls(id, chains);
    });
    return true;
}

bool ZTServerHandleFilesetStatus(const BoosterRequest& request, RequestChannel& channel)
{
    // The header's id holds the low half, param4 the high one: 1 and 7 give 4294967303.
    const ucgid_t id = ucgid_t(request.param4) << 32 | request.ucgId;
    const RequestSender sender = channel.sender();
    checkRequestUcgIdMatchesSignature(sender, id);
    const auto refuse = [&](const char* why) {
        const QString address = channel.peerAddress().toString();
        throttle.log(kLogFatal, "Illegal fileset status received from %1 (%2), error: %3", address,
                     address.isEmpty() ? QStringLiteral("NATS socket") : sender.machineId, why);
    };
    QByteArray payload;
    if (const char* const why = readReport(request, channel, payload)) {
        refuse(why);
        return false;
    }

    ServerDBCache& cache = ServerDBCache::instance();
    const auto client = cache.findClient(id);
    StatusAnswer answer{.modelNumber = cache.getModelNumber()};
    // Archived goes first, because an archived client may have a non-zero status as well and would
    // then be told just to stop.
    if (client && client->state == ZTIClient::State::Archived)
        answer.standing = Standing::Archived;
    else if (client && client->status != 0)
        answer.standing = Standing::Stop;

    gpb_client::FilesetStatus status;
    if (payload.isEmpty()) {
        // The client only asks how it stands.
    } else if (!client && !desktopAutoAddApplies(request.platform)) {
        answer.standing = Standing::Stop;
    } else if (const char* const why = parseReport(status, payload)) {
        // A report that is too heavy or can't be parsed is logged and dropped, but the device
        // still gets its standing. One that arrived incomplete has already ended the request
        // above.
        refuse(why);
    } else {
        // This has to look at the status before it is moved into the cache below.
        if (status.fs_revision_id() == kWipeRevision && status.status() == kWipeStatus)
            takeWipeReport(sender, id);
        if (!cache.updateFilesetStatus(id, std::move(status)))
            return refuseForLackOfRoom(id);
    }
    countStatusPackets(1);
    return writeAnswer(request, channel, answer);
}

bool ZTServerHandleFullStatus(const BoosterRequest& request, RequestChannel& channel)
{
    QByteArray payload;
    if (const char* const why = readReport(request, channel, payload)) {
        throttle.log(kLogFatal, "Illegal full status received from %1, error: %2",
                     channel.peerAddress().toString(), why);
        return false;
    }
    gpb_client::FilesetStatusList list;
    if (const char* const why = parseReport(list, payload)) {
        throttle.log(kLogFatal, "Illegal full status received from %1, %2",
                     channel.peerAddress().toString(), why);
        return false;
    }
    // The id in the list wins, and 0 stands for none there. It is known only after parsing, so the
    // sender is checked here and not at the start.
    const ucgid_t id = list.ucgid() ? list.ucgid() : request.ucgId;
    checkRequestUcgIdMatchesSignature(channel.sender(), id);

    ServerDBCache& cache = ServerDBCache::instance();
    if (cache.isKnownClient(id) || desktopAutoAddApplies(request.platform)) {
        ReportedStatuses statuses;
        for (gpb_client::FilesetStatus& status : *list.mutable_filesetstatus()) {
            const quint32 revision = status.fs_revision_id();
            // If a revision is listed twice, the later entry wins. The key is copied before the
            // status is moved away.
            statuses.insert_or_assign(revision, std::move(status));
        }
        if (!cache.replaceFilesetStatuses(id, std::move(statuses)))
            return refuseForLackOfRoom(id);
        // The statuses have been moved out, but the list keeps its length, so this counts what was
        // sent, duplicates included.
        countStatusPackets(list.filesetstatus_size());
    }
    // The default answer carries on with client and model number 0, for an unknown client too.
    return writeAnswer(request, channel, {});
}
