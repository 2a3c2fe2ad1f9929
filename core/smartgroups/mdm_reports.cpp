#include "smartgroups/mdm_reports.h"

#include "admindb/clients/client_rows.h"
#include "admindb/clients/mobile_devices.h"
#include "proto/messages.h"
#include "rest/clients.h"
#include "rest/django_service.h"
#include "runtime/log.h"
#include "runtime/names/object_types.h"
#include "runtime/text/text_forms.h"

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

void MembershipReports::sendSmartGroupUpdatesToMDM(const ZT::DatabaseConnectionPtr& connection,
                                                   const SmartGroupCache& cache,
                                                   quint32 modelNumber)
{
    if (m_unanswered > 0 || (!hasNews() && m_failed.empty()))
        return;
    Clients concerned; // none stands for all
    if (!m_isFirst) {
        concerned = m_changed;
        concerned.insert(m_failed.begin(), m_failed.end());
    }
    MobileUsersByType devices = dbGetMobileUsersByType(connection, concerned);
    const int desktops = dbGetUserDesktopCount(connection, m_changed);

    if (m_changed.empty())
        logMessage(kLogTrace, "[%1] No SmartGroup membership changes.", kSend);
    else if (isLogLevelEnabled(kLogDebug))
        logMessage(kLogDebug, "[%1] Devices changed SmartGroup membership: %2", kSend,
                   listOf(m_changed));
    logDevices("EMM", devices[ItemType::EmmClient], m_isFirst);
    logDevices("iOS", devices[ItemType::IosClient], m_isFirst);
    m_isFirst = false;
    m_changed = {};
    m_failed = {};

    if (const Devices& android = devices[ItemType::EmmClient]; !android.empty())
        updateAndroidSmartGroups(android, cache, modelNumber);
    if (const Devices& apple = devices[ItemType::IosClient]; !apple.empty())
        reportIOSSmartGroups(apple, cache);
    reportCount("desktop", desktops);
    logMessage(kLogTrace, "Requesting update for Auxiliary Association matView. [%1]",
               "writePendingSmartFilterMatchesToDatabase");
    ZT::DjangoService::instance().refreshDashboardAssociation(
        QStringLiteral("Evaluate SmartGroups."));
}

void MembershipReports::updateAndroidSmartGroups(const Devices& devices,
                                                 const SmartGroupCache& cache, quint32 modelNumber)
{
    SmartGroupCache::MemberSnapshot groups = cache.memberSnapshot(idsOf(devices));
    QVariantMap report;
    for (const auto& [id, udid] : devices)
        report.insert(QString::number(id), QVariantList(groups[id].begin(), groups[id].end()));
    post({.verb = "POST",
          .path = fillText("android/emm/update_smart_groups/%1", modelNumber),
          .body = toJsonBody(report)},
         "EMM", devices);
}

void MembershipReports::reportIOSSmartGroups(const Devices& devices, const SmartGroupCache& cache)
{
    SmartGroupCache::MemberSnapshot groups = cache.memberSnapshot(idsOf(devices));
    reportCount("ios", qint64(groups.size()));
    zt_rest_server::DeviceSmartGroupsList report;
    for (const auto& [id, udid] : devices) {
        zt_rest_server::DeviceSmartGroups& entry = *report.add_groups();
        entry.set_udid(udid.toStdString());
        entry.mutable_smart_group_ids()->Add(groups[id].begin(), groups[id].end());
    }
    post({.verb = "POST",
          .path = QStringLiteral("api/mdm_command/smart_groups"),
          .body = serializeToByteArray(report),
          .contentType = "application/x-protobuf"},
         "iOS", devices);
}

void MembershipReports::post(const RestCall& call, const char* kind, const Devices& devices)
{
    ++m_unanswered;
    ZT::DjangoService::instance().callLater(
        call, this, [this, kind, ids = idsOf(devices)](const NetworkReply& reply) {
            --m_unanswered;
            if (!reply.failed())
                return;
            logMessage(kLogFatal,
                       "[%1] The smart groups of %2 %3 devices could not be reported, and will be "
                       "again: %4",
                       kSend, ids.size(), kind, reply.toString());
            m_failed.insert(ids.begin(), ids.end());
        });
}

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
