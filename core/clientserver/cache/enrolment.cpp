/*
 * Turns computers that tried to log on without being clients into rows, clients or conflicts. Each
 * newcomer is judged first, then the rows are written, then those that may join are enrolled in
 * the group and added to the cached clients. Whatever others are to notice, such as signals,
 * inventory calls and the resolving of conflicts, is only noted in the cycle and happens after its
 * commit. handleComputers has to run before finish, which works on the enrolled computers that it
 * collects.
 */
#include "clientserver/cache/enrolment.h"

#include "admindb/clients/items.h"
#include "admindb/clients/new_clients.h"
#include "admindb/clients/newcomer_rows.h"
#include "clientserver/cache/newcomer_checks.h"
#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "rest/django_service.h"
#include "runtime/db/refused_records.h"
#include "runtime/names/platforms.h"

#include <ranges>

namespace {

// What announce needs of a computer, copied because the batch it came from is gone by the time of
// the commit.
struct EnrolledComputer {
    ucgid_t id;
    ucgid_t group; // 0 is the root
    QString machineId;
};

void announce(const std::vector<EnrolledComputer>& enrolled, const PendingClients& clients,
              ServerDBCache& cache)
{
    for (const EnrolledComputer& computer : enrolled)
        emit cache.newAutoUserCreated(computer.machineId, computer.id);
    // Begun before the task is queued, so that the end of the call can't overtake its beginning.
    // The task keeps its own copy of the clients, as it may run after this function has returned.
    cache.beginInventoryCall(clients.ids());
    cache.enqueueTask([clients, &cache] { // waits for the service
        cache.endInventoryCall(clients.ids(), clients.send());
    });
    logMessage(kLogTrace, "[%1] Triggering a dashboard association refresh. Auto-enrolled",
               "syncData");
    ZT::DjangoService::instance().refreshDashboardAssociation("Clients auto-enrollment");
}

void logNotEnrolled(const ClientReport& device, const gpb_server::Preferences& preferences)
{
    // The texts below are put together before logMessage sees them, so they are spared where
    // nobody reads them.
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
    // A name of 250 characters is cut to its first 200; a shorter one stays whole.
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
        // Both lists point into judged, which therefore must not grow, shrink or be reordered
        // until the last of the writing is done.
        std::vector<ClientLogon*> all, joining;
        for (Judged& newcomer : judged)
            all.push_back(&newcomer.computer);
        dbFindNewcomerRows(m_connection, all);
        // A row whose conflict is being resolved belongs to that work and must not be written
        // here. Setting it to 0 is the mark that the later steps go by: such a newcomer neither
        // joins nor is handed over as a conflict again.
        std::erase_if(all, [&](ClientLogon* computer) {
            const bool isTaken = m_cache.conflictResolution().isUnderWay(computer->row);
            if (isTaken)
                computer->row = 0;
            return isTaken;
        });
        writeAllButRefused<ClientLogon*>(
            m_connection, all, [&](auto some) { dbWriteNewcomers(m_connection, some); }, "row",
            shortName);

        // Chosen only now that the rows are written, because a newcomer without a row can't be
        // enrolled.
        for (Judged& newcomer : judged) {
            if (newcomer.joins && newcomer.computer.row != 0)
                joining.push_back(&newcomer.computer);
        }
        // judge lets nobody join without a group, so there is somebody to enrol only where the
        // group that is dereferenced here exists.
        writeAllButRefused<ClientLogon*>(
            m_connection, joining,
            [&](auto some) { enrolComputers(m_context, *group, m_state, some); }, "enrolment",
            shortName);
        noteEnrolled(joining, group.value_or(0));
        resolveConflicts(judged, group.has_value());
    }

    void finish()
    {
        if (m_enrolled.empty())
            return;
        logMessage(kLogDebug, "[%1] Insert %2 records in for auto-enrolled devices",
                   "handleNewClients", m_enrolled.size());
        std::vector<std::pair<ucgid_t, ucgid_t>> devicesAndGroups;
        for (const EnrolledComputer& computer : m_enrolled)
            devicesAndGroups.emplace_back(computer.id, computer.group);
        dbAutoEnrollCreate(m_connection, devicesAndGroups);
        // The action holds copies of the computers and the pending clients, since this object ends
        // with handleNewClients, before the commit. The cache is held by reference and has to
        // outlive the cycle.
        m_cycle.onCommit([enrolled = m_enrolled, clients = m_context.takePending(),
                          &cache = m_cache] { announce(enrolled, clients, cache); });
    }

private:
    // The order of the fields matters: judge fills them by position, and resolveConflicts takes
    // them apart in the same way.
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
            if (isAndroidPlatform(report.platform)) { // these are announced
                logNotEnrolled(report, *m_preferences);
                continue;
            }
            const NewcomerVerdict verdict = checks.judge(newcomer);
            if (verdict.kind == NewcomerVerdict::Known)
                continue;
            // All four conditions count. With group 0, the root, a new desktop computer that can
            // join does so, because the optional is tested for being set and not for its value. A
            // conflict stays out of the group even where new ones are added.
            const bool joins = verdict.kind == NewcomerVerdict::New && verdict.canJoin && group &&
                               isDesktopPlatform(report.platform);
            if (joins) {
                logMessage(kLogDebug,
                           "User %1 with fingerprint %2 and serial %3 will be added to group %4 as "
                           "part of desktop auto-enroll",
                           report.name, report.machineId, report.serialOrMac, *group);
                // The checks hear of each computer that joins before they judge the next one of
                // the same batch.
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
        // The preference may be set to 0, the root, so only its presence tells whether new
        // computers are to be added.
        if (!m_preferences->has_committed_auto_add_new_desktop_clients())
            return std::nullopt;
        const ucgid_t group = m_preferences->committed_auto_add_new_desktop_clients();
        if (dbIsGroupOrRoot(m_connection, group))
            return group;
        logMessage(kLogInfo, "New clients wait: group %1, to which they are to be added, is gone",
                   group);
        return std::nullopt;
    }

    void noteEnrolled(const std::vector<ClientLogon*>& computers, ucgid_t group)
    {
        std::vector<ucgid_t> ids;
        for (const ClientLogon* computer : computers) {
            // One that still has no client id after the enrolment hasn't become a client, and must
            // be neither announced nor cached.
            if (computer->ucgId == 0)
                continue;
            ids.push_back(computer->ucgId);
            m_enrolled.push_back({computer->ucgId, group, computer->report.machineId});
        }
        dbAddCachedClients(m_connection, ids, m_clients);
    }

    void resolveConflicts(const std::vector<Judged>& newcomers, bool hasGroup)
    {
        const auto type = m_preferences->committed_auto_conflict_resolution_type();
        // In a group that is gone nobody would see who takes the known client's place.
        if (type == gpb_server::kConflictResolutionRemoveOld && !hasGroup &&
            m_preferences->has_committed_auto_add_new_desktop_clients())
            return;
        std::vector<Conflict> conflicts;
        for (const auto& [computer, verdict, joins, hasLoggedOn] : newcomers) {
            // Only a newcomer with a row of its own that has logged on itself is handed over.
            // Where the new one is to be removed, that is enough; otherwise it also needs the
            // verdict that it may replace the other. So a conflict without mayReplaceOther is
            // listed under kConflictResolutionRemoveNew, but not under
            // kConflictResolutionRemoveOld.
            if (verdict.kind == NewcomerVerdict::Conflict && hasLoggedOn && computer.row != 0 &&
                (verdict.mayReplaceOther || type == gpb_server::kConflictResolutionRemoveNew))
                conflicts.push_back({verdict.otherRow, computer.row,
                                     m_preferences->committed_auto_add_new_desktop_clients(),
                                     type});
        }
        // Without a chosen way of resolving them the conflicts stay as rows for administrators.
        // The others wait for the commit, as they refer to rows that this transaction has written.
        if (type != gpb_server::kConflictResolutionNotSet && !conflicts.empty())
            m_cycle.onCommit(
                [conflicts, &cache = m_cache] { cache.conflictResolution().resolve(conflicts); });
    }

    // References to what the caller owns, so an object of this class must not outlive the call
    // that made it.
    const ZT::DatabaseConnectionPtr& m_connection;
    CachedClients& m_clients;
    ServerDBCache& m_cache;
    Cycle& m_cycle;
    ClientContext m_context;
    const ZTIClient::State m_state;
    // One snapshot for the whole batch: the group that was checked, the one that is joined and the
    // one in the conflicts are the same, even if the preferences change meanwhile.
    const std::shared_ptr<const gpb_server::Preferences> m_preferences = gPrefs();
    std::vector<EnrolledComputer> m_enrolled;
};

} // namespace

void handleNewClients(const ZT::DatabaseConnectionPtr& connection, CachedClients& clients,
                      const std::vector<Newcomer>& newcomers, ServerDBCache& cache, Cycle& cycle)
{
    logMessage(kLogDebug, "Enumerating new users for auto-enroll.");
    // Returns before the constructor asks the database for the default state, which a cycle
    // without newcomers doesn't need.
    if (newcomers.empty())
        return;
    Enrolment enrolment(connection, clients, cache, cycle);
    enrolment.handleComputers(newcomers);
    enrolment.finish();
}
