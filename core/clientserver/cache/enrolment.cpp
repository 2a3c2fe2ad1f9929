#include "clientserver/cache/enrolment.h"

#include "admindb/clients/items.h"
#include "admindb/clients/mobile_devices.h"
#include "admindb/clients/new_clients.h"
#include "admindb/clients/newcomer_rows.h"
#include "admindb/settings/model_info.h"
#include "clientserver/cache/newcomer_checks.h"
#include "clientserver/cache/preferences.h"
#include "clientserver/cache/refused_records.h"
#include "clientserver/cache/server_db_cache.h"
#include "rest/django_service.h"
#include "runtime/names/platforms.h"

#include <ranges>

namespace {

struct AutoEnrolledDevice {
    ucgid_t id;
    ucgid_t group; // 0 is the root
    int type;
    QString machineId;
};

// Waits for the services.
void reportEnrolled(const PendingClients& clients,
                    const zt_rest_server::EMMZTAutoEnrolledDevices& androids, ServerDBCache& cache)
{
    cache.endInventoryCall(clients.ids(), clients.send());
    if (!androids.has_enterprise_name())
        return;
    const NetworkReply reply =
        ZT::DjangoService::instance().postAutoEnrollDevices(androids, loadModelInfo());
    if (reply.status / 100 == 2)
        logMessage(kLogInfo, "[EMM] Auto-enrollment successful.  Count enrolled: %1",
                   androids.devices_size());
    else
        logMessage(kLogFatal,
                   "[EMM] Auto-enrollment error.  Count not enrolled: %1.  Upstream said (%2): %3",
                   androids.devices_size(), reply.status, reply.toString());
}

void announce(const std::vector<AutoEnrolledDevice>& enrolled, const PendingClients& clients,
              ServerDBCache& cache)
{
    zt_rest_server::EMMZTAutoEnrolledDevices androids;
    for (const AutoEnrolledDevice& device : enrolled) {
        if (device.type == ItemType::EmmClient) {
            cache.emmDevices().noteEnrolled(device.machineId);
            (*androids.mutable_devices())[device.id] = device.machineId.toStdString();
        }
        emit cache.newAutoUserCreated(device.machineId, device.id);
    }
    const QString enterprise = cache.emmDevices().enterpriseName();
    if (!androids.devices().empty() && !enterprise.isEmpty())
        androids.set_enterprise_name(enterprise.toStdString());
    cache.beginInventoryCall(clients.ids());
    cache.enqueueTask([clients, androids, &cache] { reportEnrolled(clients, androids, cache); });
    logMessage(kLogTrace, "[%1] Triggering a dashboard association refresh. Auto-enrolled",
               "syncData");
    ZT::DjangoService::instance().refreshDashboardAssociation("Clients auto-enrollment");
}

void logNotEnrolled(const ClientReport& device, const gpb_server::Preferences& preferences)
{
    if (!isLogLevelEnabled(kLogDebug))
        return;
    const quint8 platform = device.platform;
    logMessage(kLogDebug, "User %1 (%2) was not auto-enrolled.", device.name, device.machineId);
    logMessage(kLogDebug, "committed_auto_add_new_desktop_clients: %1",
               desktopAutoAddText(preferences));
    logMessage(kLogDebug, "Is Windows client: %1", isWindowsPlatform(platform));
    logMessage(kLogDebug, "Is macOS client: %1", isMacPlatform(platform));
    logMessage(kLogDebug, "committed_auto_add_new_mobile_clients: %1",
               mobileAutoAddText(preferences));
    logMessage(kLogDebug, "Is Android EMM client: %1", isAndroidPlatform(platform));
}

// For the log, when the database refuses one.
QString shortName(const ClientLogon* computer)
{
    return computer->report.name.left(200);
}

// The newcomers of one cycle.
class Enrolment {
public:
    Enrolment(const ZT::DatabaseConnectionPtr& connection, CachedClients& clients,
              ServerDBCache& cache, Cycle& cycle)
        : m_connection(connection), m_clients(clients), m_cache(cache), m_cycle(cycle),
          m_context(connection, true), m_state(dbDefaultClientState(connection))
    {}

    void handleComputers(const std::vector<Newcomer>& newcomers)
    {
        const std::optional<ucgid_t> group = groupForComputers();
        std::vector<Judged> judged = judge(newcomers, group);
        std::vector<ClientLogon*> all, joining;
        for (Judged& newcomer : judged)
            all.push_back(&newcomer.computer);
        dbFindNewcomerRows(m_connection, all);
        writeAllButRefused<ClientLogon*>(
            m_connection, all, [&](auto some) { dbWriteNewcomers(m_connection, some); }, "row",
            shortName);

        for (Judged& newcomer : judged) {
            if (newcomer.joins && newcomer.computer.row != 0)
                joining.push_back(&newcomer.computer);
        }
        writeAllButRefused<ClientLogon*>(
            m_connection, joining,
            [&](auto some) { enrolComputers(m_context, *group, m_state, some); }, "enrolment",
            shortName);
        noteEnrolled(joining, group.value_or(0));
        resolveConflicts(judged);
    }

    void handlePhone(const ClientReport& phone)
    {
        if (!m_preferences->has_committed_auto_add_new_mobile_clients() ||
            !m_cache.emmDevices().isPending(phone.machineId))
            return logNotEnrolled(phone, *m_preferences);
        const ucgid_t group = m_preferences->committed_auto_add_new_mobile_clients();
        logMessage(kLogDebug,
                   "User %1 (%2) will be added to group %3 as part of Android (EMM) auto-enroll",
                   phone.name, phone.machineId, group);
        ucgid_t created = 0;
        bool isEnrolled = false;
        const auto refusal =
            refusalOf(m_connection, [&] { isEnrolled = enrolPhone(phone, group, created); });
        if (isEnrolled && !refusal) {
            m_enrolled.push_back({created, group, ItemType::EmmClient, phone.machineId});
            return;
        }
        m_context.removeClient(created);
        static LogThrottle throttle;
        throttle.log(kLogFatal, "dbAutoLogin failed to add user %1 (%2)", phone.name.left(200),
                     refusal.value_or(phone.machineId));
    }

    void finish()
    {
        if (m_enrolled.empty())
            return;
        logMessage(kLogDebug, "[%1] Insert %2 records in for auto-enrolled devices",
                   "handleNewClients", m_enrolled.size());
        std::vector<std::pair<ucgid_t, ucgid_t>> devicesAndGroups;
        for (const AutoEnrolledDevice& device : m_enrolled)
            devicesAndGroups.emplace_back(device.id, device.group);
        dbAutoEnrollCreate(m_connection, devicesAndGroups);
        m_cycle.onCommit([enrolled = m_enrolled, clients = m_context.takePending(),
                          &cache = m_cache] { announce(enrolled, clients, cache); });
    }

private:
    struct Judged {
        ClientLogon computer; // with its row
        NewcomerVerdict verdict;
        bool joins = false;
        bool hasLoggedOn = false;
    };

    // All but those that get in without more ado, or that nobody is to see.
    std::vector<Judged> judge(const std::vector<Newcomer>& newcomers,
                              std::optional<ucgid_t> group) const
    {
        NewcomerChecks checks(m_connection, m_clients, newcomers);
        std::vector<Judged> judged;
        judged.reserve(newcomers.size());
        for (const Newcomer& newcomer : newcomers) {
            const ClientReport& report = newcomer.report;
            const NewcomerVerdict verdict = checks.judge(newcomer);
            if (verdict.kind == NewcomerVerdict::Known)
                continue;
            const bool joins = verdict.kind == NewcomerVerdict::New && verdict.canJoin && group &&
                               isDesktopPlatform(report.platform);
            if (joins) {
                logMessage(kLogDebug,
                           "User %1 with fingerprint %2 and serial %3 will be added to group %4 as "
                           "part of desktop auto-enroll",
                           report.name, report.machineId, report.serialOrMac, *group);
                checks.noteJoining(report);
            } else if (verdict.kind == NewcomerVerdict::New) {
                logNotEnrolled(report, *m_preferences);
            }
            judged.push_back({{.report = report}, verdict, joins, newcomer.hasLoggedOn});
        }
        return judged;
    }

    // Where new computers go; nowhere when the group is gone.
    std::optional<ucgid_t> groupForComputers() const
    {
        if (!m_preferences->has_committed_auto_add_new_desktop_clients())
            return std::nullopt;
        const ucgid_t group = m_preferences->committed_auto_add_new_desktop_clients();
        if (group == 0 || isItemOfType(group, ItemType::Group))
            return group;
        logMessage(kLogInfo, "New clients wait: group %1, to which they are to be added, is gone",
                   group);
        return std::nullopt;
    }

    void noteEnrolled(const std::vector<ClientLogon*>& computers, ucgid_t group)
    {
        std::vector<ucgid_t> ids;
        for (const ClientLogon* computer : computers) {
            if (computer->ucgId == 0)
                continue;
            ids.push_back(computer->ucgId);
            m_enrolled.push_back(
                {computer->ucgId, group, ItemType::Client, computer->report.machineId});
        }
        dbAddCachedClients(m_connection, ids, m_clients);
    }

    void resolveConflicts(const std::vector<Judged>& newcomers)
    {
        const auto type = m_preferences->committed_auto_conflict_resolution_type();
        std::vector<Conflict> conflicts;
        for (const auto& [computer, verdict, joins, hasLoggedOn] : newcomers) {
            if (verdict.kind == NewcomerVerdict::Conflict && hasLoggedOn && computer.row != 0 &&
                verdict.otherRow != 0 &&
                (verdict.mayReplaceOther || type == gpb_server::kConflictResolutionRemoveNew))
                conflicts.push_back({verdict.otherRow, computer.row,
                                     m_preferences->committed_auto_add_new_desktop_clients(),
                                     type});
        }
        if (type != gpb_server::kConflictResolutionNotSet && !conflicts.empty())
            m_cycle.onCommit(
                [conflicts, &cache = m_cache] { cache.conflictResolution().resolve(conflicts); });
    }

    bool isItemOfType(ucgid_t id, int type) const
    {
        DB_UserCloneGroupItem item;
        return dbObjectsGetItem(m_connection, id, item) == 0 && item.type == type;
    }

    bool enrolPhone(const ClientReport& phone, ucgid_t group, ucgid_t& id)
    {
        if (group != 0 && !isItemOfType(group, ItemType::Group))
            return false;
        ZT::DatabaseTransaction savepoint({}, m_connection);
        id = dbNewAutoUser(m_context, group, phone, ItemType::EmmClient, m_state);
        // It gives whatever bears the name, a group as well.
        if (!isItemOfType(id, ItemType::EmmClient))
            return false;
        addOrUpdateMobileDevice(m_connection, id, phone.machineId);
        if (!dbUsersAddOrUpdateMobileUser(m_connection, id, phone.machineId, phone.name, {},
                                          ItemType::EmmClient))
            return false;
        savepoint.commit();
        return true;
    }

    const ZT::DatabaseConnectionPtr& m_connection;
    CachedClients& m_clients;
    ServerDBCache& m_cache;
    Cycle& m_cycle;
    ClientContext m_context;
    const ZTIClient::State m_state;
    const std::shared_ptr<const gpb_server::Preferences> m_preferences = gPrefs();
    std::vector<AutoEnrolledDevice> m_enrolled;
};

} // namespace

void handleNewClients(const ZT::DatabaseConnectionPtr& connection, CachedClients& clients,
                      const std::vector<Newcomer>& newcomers, ServerDBCache& cache, Cycle& cycle)
{
    logMessage(kLogDebug, "Enumerating new users for auto-enroll.");
    if (newcomers.empty())
        return;
    Enrolment enrolment(connection, clients, cache, cycle);
    std::vector<Newcomer> computers;
    for (const Newcomer& newcomer : newcomers) {
        if (isAndroidPlatform(newcomer.report.platform))
            enrolment.handlePhone(newcomer.report);
        else
            computers.push_back(newcomer);
    }
    if (!computers.empty())
        enrolment.handleComputers(computers);
    enrolment.finish();
}
