/*
 * Tells the web application which smart groups the mobile devices are in. Changed ids collect in
 * m_changed until sendSmartGroupUpdatesToMDM joins them with those that failed before, cuts them
 * into pieces and queues these in m_pieces. From then on the answers drive the work:
 * onPieceAnswered takes the front piece off and sends the next one. Devices of failed pieces go to
 * m_failed with a limit on the size of their next piece, so that later rounds narrow down which
 * device is refused.
 */
#include "smartgroups/mdm_reports.h"

#include "admindb/clients/client_rows.h"
#include "admindb/clients/mobile_devices.h"
#include "proto/messages.h"
#include "rest/clients.h"
#include "rest/django_service.h"
#include "rest/lasting_calls.h"
#include "runtime/log_throttle.h"
#include "runtime/names/object_types.h"
#include "runtime/text/text_forms.h"

#include <map>
#include <set>

namespace {

constexpr char kSend[] = "sendSmartGroupUpdatesToMDM";

using Clients = SmartGroupCache::Clients;

Clients idsOf(const std::unordered_map<ucgid_t, QString>& devices)
{
    Clients ids;
    for (const auto& [id, udid] : devices)
        ids.insert(id);
    return ids;
}

QString listOf(const Clients& ids)
{
    return joinNumbers(std::set(ids.begin(), ids.end()), ",");
}

// The web application needs its time for each. Those whose report has failed come in twenty pieces
// or more, each with no more devices than `failed` allows.
template <typename Devices, typename Limits, typename Use>
void forEachPiece(const Devices& devices, const Limits& failed, Use use)
{
    constexpr size_t kDevicesOfPiece = 1000;
    // With 600 failed devices and a limit of 1000 for each, the size is 600 / 20 + 1 = 31, which
    // makes 19 full pieces and one of 11. Devices with a lower limit gather under their own size,
    // apart from fresh ones at 1000.
    std::map<size_t, Devices> pieces; // by the size at which they leave
    for (const auto& device : devices) {
        const auto limit = failed.find(device.first);
        const size_t size = limit == failed.end() ? kDevicesOfPiece
                                                  : std::min(limit->second, failed.size() / 20 + 1);
        Devices& piece = pieces[size];
        piece.insert(device);
        // The size must be at least 1, or a piece would never be full; both terms of the minimum
        // ensure this. The exchange leaves an empty piece in the map, which the last loop skips.
        if (piece.size() == size)
            use(std::exchange(piece, {}));
    }
    for (const auto& [size, piece] : pieces) {
        if (!piece.empty())
            use(piece);
    }
}

void logDevices(const char* kind, const std::unordered_map<ucgid_t, QString>& devices, bool areAll)
{
    if (devices.empty())
        logMessage(kLogDebug, "[%1] No %2 smart group membership changes.", kSend, kind);
    else if (areAll)
        logMessage(kLogDebug, "[%1] Sending smart group membership information for all %2 devices",
                   kSend, kind);
    else if (isLogLevelEnabled(kLogDebug))
        logMessage(kLogDebug, "[%1] Sending smart group membership information for %2 devices: %3",
                   kSend, kind, listOf(idsOf(devices)));
}

} // namespace

void MembershipReports::add(const Clients& changed)
{
    m_changed.insert(changed.begin(), changed.end());
}

// Returning early leaves the collected changes in place for the next call. Otherwise the first
// call reports all mobile devices, and later ones report those that have changed, failed or got a
// new id.
void MembershipReports::sendSmartGroupUpdatesToMDM(const ZT::DatabaseConnectionPtr& connection,
                                                   const SmartGroupCache& cache,
                                                   quint32 modelNumber)
{
    const bool haveMembersChanged = m_isFirst || !m_changed.empty();
    if (!maySend() || !(haveMembersChanged || m_looksForNewIds || !m_failed.empty()))
        return;
    Clients concerned = m_changed;
    for (const auto& [id, limit] : m_failed)
        concerned.insert(id);
    // An empty set stands for all devices. `concerned` can't be empty by accident in the other
    // case, since the check above then requires changed or failed devices.
    const bool areAllRead = m_isFirst || m_looksForNewIds;
    MobileUsersByType devices =
        dbGetMobileUsersByType(connection, areAllRead ? Clients() : concerned);
    const int desktops = dbGetUserDesktopCount(connection, m_changed);
    // Cleared after the reads, like the other state below, so that if one of them throws, the next
    // call starts from the same point.
    m_looksForNewIds = false;
    if (areAllRead && !m_isFirst) {
        concerned.merge(membersWithNewIds(devices, cache));
        // `concerned` includes the changed and the failed devices, so nothing waiting is lost by
        // returning here.
        if (concerned.empty())
            return;
        for (auto& [type, some] : devices)
            std::erase_if(some, [&](const auto& one) { return !concerned.contains(one.first); });
    }

    if (m_changed.empty())
        logMessage(kLogTrace, "[%1] No SmartGroup membership changes.", kSend);
    else if (isLogLevelEnabled(kLogDebug))
        logMessage(kLogDebug, "[%1] Devices changed SmartGroup membership: %2", kSend,
                   listOf(m_changed));
    logDevices("EMM", devices[ItemType::EmmClient], m_isFirst);
    logDevices("iOS", devices[ItemType::IosClient], m_isFirst);
    // Whose report is only repeated has been counted before.
    Clients changedApple = idsOf(devices[ItemType::IosClient]);
    std::erase_if(changedApple, [&](ucgid_t id) { return !m_isFirst && !m_changed.contains(id); });
    // The logging and the selection above still needed the old values of these two, so they can't
    // be reset any earlier.
    m_isFirst = false;
    m_changed = {};
    // Emptied because the answers of this round fill it anew; the old limits are used once more to
    // cut the pieces.
    const PieceLimits failed = std::exchange(m_failed, {});
    // Recorded when queued, not when answered. A failed report is repeated through m_failed, so it
    // needn't look like a new id as well.
    for (const auto& [type, some] : devices) {
        for (const auto& [id, udid] : some)
            m_told.insert_or_assign(id, udid);
    }

    if (const Devices& android = devices[ItemType::EmmClient]; !android.empty())
        updateAndroidSmartGroups(android, failed, cache, modelNumber);
    if (const Devices& apple = devices[ItemType::IosClient]; !apple.empty())
        reportIOSSmartGroups(apple, failed, cache);
    sendNextPiece();
    // Repeated reports and new ids alone don't change the counts, nor what the dashboard shows of
    // the groups.
    if (!haveMembersChanged)
        return;
    if (!changedApple.empty())
        reportCount("ios", qint64(cache.memberSnapshot(changedApple).size()));
    reportCount("desktop", desktops);
    logMessage(kLogTrace, "Requesting update for Auxiliary Association matView. [%1]",
               "writePendingSmartFilterMatchesToDatabase");
    ZT::DjangoService::instance().refreshDashboardAssociation(
        QStringLiteral("Evaluate SmartGroups."));
}

// An id counts as new if it was never told or was told with another udid: if 7 was told with udid
// A and now has B, it is reported again.
Clients MembershipReports::membersWithNewIds(const MobileUsersByType& all,
                                             const SmartGroupCache& cache) const
{
    Clients devices;
    for (const auto& [type, some] : all) {
        for (const auto& [id, udid] : some) {
            const auto told = m_told.find(id);
            if (told == m_told.end() || told->second != udid)
                devices.insert(id);
        }
    }
    const auto groups = cache.memberSnapshot(devices);
    // Devices without groups have nothing to report. They aren't recorded as told either, so a
    // later search looks at them again.
    std::erase_if(devices, [&](ucgid_t id) { return !groups.contains(id); });
    return devices;
}

void MembershipReports::updateAndroidSmartGroups(const Devices& devices, const PieceLimits& failed,
                                                 const SmartGroupCache& cache, quint32 modelNumber)
{
    // Not const, because the indexing below adds an empty entry for a device that is in no group.
    // Its report is then an empty list, which tells that it has left its last group.
    SmartGroupCache::MemberSnapshot groups = cache.memberSnapshot(idsOf(devices));
    forEachPiece(devices, failed, [&](const Devices& some) {
        QVariantMap report;
        for (const auto& [id, udid] : some)
            report.insert(QString::number(id), QVariantList(groups[id].begin(), groups[id].end()));
        m_pieces.push_back({"EMM",
                            idsOf(some),
                            {.verb = "POST",
                             .path = fillText("android/emm/update_smart_groups/%1", modelNumber),
                             .body = toJsonBody(report)}});
    });
}

void MembershipReports::reportIOSSmartGroups(const Devices& devices, const PieceLimits& failed,
                                             const SmartGroupCache& cache)
{
    // As for Android, a device without groups is reported with an empty list instead of being left
    // out.
    SmartGroupCache::MemberSnapshot groups = cache.memberSnapshot(idsOf(devices));
    forEachPiece(devices, failed, [&](const Devices& some) {
        zt_rest_server::DeviceSmartGroupsList report;
        for (const auto& [id, udid] : some) {
            zt_rest_server::DeviceSmartGroups& entry = *report.add_groups();
            entry.set_udid(udid.toStdString());
            entry.mutable_smart_group_ids()->Add(groups[id].begin(), groups[id].end());
        }
        // The message names devices by udid, so the ids are kept beside it: a failure is noted by
        // id.
        m_pieces.push_back({"iOS",
                            idsOf(some),
                            {.verb = "POST",
                             .path = QStringLiteral("api/mdm_command/smart_groups"),
                             .body = serializeToByteArray(report),
                             .contentType = "application/x-protobuf"}});
    });
}

// The piece stays in the queue while it is under way, as its answer is matched to the front one.
// Call this only when no other piece is waiting for an answer.
void MembershipReports::sendNextPiece()
{
    if (!m_pieces.empty())
        ZT::DjangoService::instance().callLater(m_pieces.front().call, this,
                                                &MembershipReports::onPieceAnswered);
}

void MembershipReports::onPieceAnswered(const NetworkReply& reply)
{
    if (reply.failed()) {
        const Piece& piece = m_pieces.front();
        const size_t size = piece.devices.size();
        // A device that is refused on its own is not put into m_failed, so it holds up neither the
        // others nor the end of the retries.
        if (size == 1 && !canPass(reply)) {
            static LogThrottle throttle;
            throttle.log(kLogFatal,
                         "[%1] The smart groups of %2 device %3 are refused, and won't be reported "
                         "again before they change. %4",
                         kSend, piece.kind, *piece.devices.begin(), reply.toString());
        } else {
            // A refusal comes at once, so that what is refused may soon be alone. An answer that
            // doesn't come may take minutes each time.
            const size_t limit = isServiceAway(reply) ? size : std::max<size_t>(size / 30, 1);
            // A refused piece of 1000 gets the limit 1000 / 30 = 33, and if one of 33 is refused,
            // its devices get 1. So a single refused device stands alone in the third round.
            for (const ucgid_t id : piece.devices)
                m_failed[id] = limit;
            m_failure = fillText("%1 devices: %2", piece.kind, reply.toString());
        }
    }
    // `piece` above refers to this element, so it may be removed only after its devices have been
    // noted.
    m_pieces.pop_front();
    if (!m_pieces.empty())
        return sendNextPiece();
    if (m_failed.empty())
        return m_pause.reset();
    // The round is over and some devices are left. Setting the time sends nothing by itself: they
    // go out with a later call of sendSmartGroupUpdatesToMDM.
    m_nextTry = QDeadlineTimer(m_pause.next());
    logMessage(kLogFatal,
               "[%1] The smart groups of %2 devices could not be reported, and will be again. %3",
               kSend, m_failed.size(), m_failure);
}

// A count that fails is logged and not repeated; the next change of members sends a new one.
// `kind` is captured as a pointer and must outlive the call, as a literal does.
void MembershipReports::reportCount(const char* kind, qint64 count)
{
    DashBoardClient::instance().callLater(
        {.verb = "PUT",
         .path = fillText("server/set_%1_smart_group_count", kind),
         .body = QByteArray::number(count)},
        this, [kind](const NetworkReply& reply) {
            if (reply.failed())
                logMessage(kLogFatal, "Error while reporting %1 smartgroup count to dashboard : %2",
                           kind, reply.toString());
        });
}

void MembershipReports::applyProfileAutoAssignment()
{
    ZT::DjangoService::instance().callLater(
        {.verb = "POST",
         .path = QStringLiteral("apple/dep/apply_profile_auto_assignment_rules_all")},
        this, [](const NetworkReply& reply) {
            if (reply.failed())
                logMessage(
                    kLogFatal,
                    "Error applying dep auto assignment rules after smart groups evaluation");
        });
}
