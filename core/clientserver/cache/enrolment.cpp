#include "clientserver/cache/enrolment.h"

#include "admindb/clients/client_lookups.h"
#include "admindb/clients/client_updates.h"
#include "admindb/clients/items.h"
#include "admindb/clients/mobile_devices.h"
#include "admindb/clients/new_clients.h"
#include "admindb/settings/model_info.h"
#include "clientserver/cache/newcomer_checks.h"
#include "clientserver/cache/preferences.h"
#include "clientserver/cache/refused_records.h"
#include "clientserver/cache/server_db_cache.h"
#include "filesets/formats/variant_maps.h"
#include "rest/clients.h"
#include "rest/django_service.h"
#include "runtime/names/platforms.h"
#include "runtime/values.h"

namespace {

constexpr int kWaitsForModel = 1; // the flag of a row whose client isn't part of the model
constexpr int kInModel = 0;

struct Placement {
    ucgid_t group; // 0 is the root
    int type;
};

struct AutoEnrolledDevice {
    ucgid_t id;
    Placement placement;
    QString machineId;
};

void logResolution(const NetworkReply& reply)
{
    if (reply.failed()) {
        logMessage(kLogFatal,
                   fillText(QObject::tr("Failed to apply conflict resolution: error %1 %2"),
                            reply.status, reply.toString()));
        return;
    }
    const QVariantList outcomes = elementsOf(reply.json());
    const auto isError = [](const QVariant& outcome) { return outcome.toMap().contains("error"); };
    if (outcomes.isEmpty())
        logMessage(kLogDebug, "No conflict resolved: deferred to the next check in, or no existing "
                              "client matched.");
    else if (std::ranges::all_of(outcomes, isError))
        logMessage(kLogFatal, "Conflict resolution error.");
    else
        logMessage(kLogDebug, "Conflict resolved successfully.");
}

void resolveConflictAutomatically(quint32 oldRow, quint32 newRow, ucgid_t group,
                                  gpb_server::ConflictResolutionType type, ServerDBCache& cache)
{
    logMessage(kLogDebug, "Trying to resolve conflict automatically.");
    QVariantList users;
    if (oldRow != 0)
        users.append(QVariantMap{{"new_user_id", newRow}, {"old_user_id", oldRow}});
    const bool needsGroup = type == gpb_server::kConflictResolutionRemoveOld;
    AuthRestClient::instance().postJsonWithCallback(
        QStringLiteral("client/solve_enrollment_request_conflict"), &cache,
        [](const NetworkReply& reply) { logResolution(reply); },
        QVariantMap{{"users", users},
                    {"parent_id", nullableIdVariant(needsGroup ? group : 0)},
                    {"resolution_type", int(type)},
                    {"is_auto_resolution", true}});
}

// Waits for the services.
void reportEnrolled(const PendingClients& clients,
                    const zt_rest_server::EMMZTAutoEnrolledDevices& androids)
{
    clients.send();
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
        if (device.placement.type == ItemType::EmmClient) {
            cache.emmDevices().noteEnrolled(device.machineId);
            (*androids.mutable_devices())[device.id] = device.machineId.toStdString();
        }
        emit cache.newAutoUserCreated(device.machineId, device.id);
    }
    const QString enterprise = cache.emmDevices().enterpriseName();
    if (!androids.devices().empty() && !enterprise.isEmpty())
        androids.set_enterprise_name(enterprise.toStdString());
    cache.enqueueTask([clients, androids] { reportEnrolled(clients, androids); });
    logMessage(kLogTrace, "[%1] Triggering a dashboard association refresh. Auto-enrolled",
               "syncData");
    ZT::DjangoService::instance().refreshDashboardAssociation("Clients auto-enrollment");
}

// The newcomers of one cycle.
class Enrolment {
public:
    Enrolment(const ZT::DatabaseConnectionPtr& connection, ServerDBCache& cache, Cycle& cycle)
        : m_connection(connection), m_cache(cache), m_cycle(cycle), m_context(connection, true),
          m_state(dbDefaultClientState(connection))
    {}

    void handle(const ClientReport& newcomer)
    {
        m_createdItem = 0;
        const auto reason = refusalOf(m_connection, [&] { act(newcomer); });
        if (!reason)
            return;
        m_context.removeClient(m_createdItem);
        static LogThrottle throttle;
        throttle.log(kLogFatal, "The new client %1 can't be written: %2",
                     newcomer.name.left(kLongestLoggedName), *reason);
    }

    void finish()
    {
        if (m_enrolled.empty())
            return;
        logMessage(kLogDebug, "[%1] Insert %2 records in for auto-enrolled devices",
                   "handleNewClients", m_enrolled.size());
        std::vector<std::pair<ucgid_t, ucgid_t>> devicesAndGroups;
        for (const AutoEnrolledDevice& device : m_enrolled)
            devicesAndGroups.emplace_back(device.id, device.placement.group);
        dbAutoEnrollCreate(m_connection, devicesAndGroups);
        m_cycle.onCommit([enrolled = m_enrolled, clients = m_context.takePending(),
                          &cache = m_cache] { announce(enrolled, clients, cache); });
    }

private:
    static constexpr int kLongestLoggedName = 200;

    // Notes what is to be told as its very last step, when nothing can be refused any more.
    void act(const ClientReport& newcomer)
    {
        const NewcomerVerdict verdict = judgeNewcomer(m_connection, newcomer);
        const bool isAndroid = isAndroidPlatform(newcomer.platform); // these have no such rows
        if (verdict.kind == NewcomerVerdict::Conflict && !isAndroid)
            recordConflictingClient(newcomer, verdict);
        if (verdict.kind != NewcomerVerdict::New)
            return;
        const quint32 row = isAndroid
                                ? 0
                                : dbAddNewUserOnce(m_connection, newcomer,
                                                   verdict.hasRowOfSameMachine, kWaitsForModel);
        const std::optional<Placement> placement = placementOf(newcomer);
        if (placement && !enrol(newcomer, row, *placement))
            logMessage(kLogFatal, "dbAutoLogin failed to add user %1 (%2)", newcomer.name,
                       newcomer.machineId);
    }

    void recordConflictingClient(const ClientReport& newcomer, const NewcomerVerdict& verdict)
    {
        // By its machine id it might find the row of the other client, and mark that as new.
        const quint32 newRow = dbAddNewUserOnce(m_connection, newcomer, false, kWaitsForModel);
        const auto type = m_preferences->committed_auto_conflict_resolution_type();
        if (type == gpb_server::kConflictResolutionNotSet)
            return;
        const quint32 oldRow = dbUserFindByNameAndMachineId(
            m_connection, verdict.storedName, verdict.storedMachineId, verdict.storedSerial);
        m_cycle.onCommit([oldRow, newRow, type, &cache = m_cache,
                          group = m_preferences->committed_auto_add_new_desktop_clients()] {
            resolveConflictAutomatically(oldRow, newRow, group, type, cache);
        });
    }

    std::optional<Placement> placementOf(const ClientReport& device) const
    {
        const gpb_server::Preferences& preferences = *m_preferences;
        if (preferences.has_committed_auto_add_new_desktop_clients() &&
            isDesktopPlatform(device.platform)) {
            const ucgid_t group = preferences.committed_auto_add_new_desktop_clients();
            logMessage(
                kLogDebug,
                "User %1 with fingerprint %2 and serial %3 will be added to group %4 as part "
                "of desktop auto-enroll",
                device.name, device.machineId, device.serialOrMac, group);
            return Placement{group, ItemType::Client};
        }
        if (preferences.has_committed_auto_add_new_mobile_clients() &&
            isAndroidPlatform(device.platform) &&
            m_cache.emmDevices().isPending(device.machineId)) {
            const ucgid_t group = preferences.committed_auto_add_new_mobile_clients();
            logMessage(
                kLogDebug,
                "User %1 (%2) will be added to group %3 as part of Android (EMM) auto-enroll",
                device.name, device.machineId, group);
            return Placement{group, ItemType::EmmClient};
        }
        logMessage(kLogDebug, "User %1 (%2) was not auto-enrolled.", device.name, device.machineId);
        logMessage(kLogDebug, "committed_auto_add_new_desktop_clients: %1",
                   desktopAutoAddText(preferences));
        logMessage(kLogDebug, "Is Windows client: %1", isWindowsPlatform(device.platform));
        logMessage(kLogDebug, "Is macOS client: %1", isMacPlatform(device.platform));
        logMessage(kLogDebug, "committed_auto_add_new_mobile_clients: %1",
                   mobileAutoAddText(preferences));
        logMessage(kLogDebug, "Is Android EMM client: %1", isAndroidPlatform(device.platform));
        return std::nullopt;
    }

    bool isItemOfType(ucgid_t id, int type) const
    {
        DB_UserCloneGroupItem item;
        return dbObjectsGetItem(m_connection, id, item) == 0 && item.type == type;
    }

    bool enrol(const ClientReport& device, quint32 row, const Placement& placement)
    {
        if (placement.group != 0 && !isItemOfType(placement.group, ItemType::Group))
            return false;
        ZT::DatabaseTransaction savepoint({}, m_connection);
        const ucgid_t id =
            dbNewAutoUser(m_context, placement.group, device, placement.type, m_state);
        // It gives whatever bears the name, a group as well.
        if (!isItemOfType(id, placement.type))
            return false;
        m_createdItem = id;
        if (placement.type == ItemType::Client) {
            dbUserUpdateStatusForPrimaryKey(m_connection, row, true, id, device.address,
                                            device.platform, device.freeRootSpace, kInModel,
                                            device.machineId);
        } else {
            addOrUpdateMobileDevice(m_connection, id, device.machineId);
            if (!dbUsersAddOrUpdateMobileUser(m_connection, id, device.machineId, device.name, {},
                                              placement.type)) {
                m_context.removeClient(id);
                return false;
            }
        }
        savepoint.commit();
        m_enrolled.push_back({id, placement, device.machineId});
        return true;
    }

    const ZT::DatabaseConnectionPtr& m_connection;
    ServerDBCache& m_cache;
    Cycle& m_cycle;
    ClientContext m_context;
    const ZTIClient::State m_state;
    const std::shared_ptr<const gpb_server::Preferences> m_preferences = gPrefs();
    std::vector<AutoEnrolledDevice> m_enrolled;
    ucgid_t m_createdItem = 0; // for the newcomer in hand
};

} // namespace

void handleNewClients(const ZT::DatabaseConnectionPtr& connection,
                      const std::unordered_map<QString, ClientReport>& newcomers,
                      ServerDBCache& cache, Cycle& cycle)
{
    logMessage(kLogDebug, "Enumerating new users for auto-enroll.");
    if (newcomers.empty())
        return;
    Enrolment enrolment(connection, cache, cycle);
    for (const auto& [key, newcomer] : newcomers)
        enrolment.handle(newcomer);
    enrolment.finish();
}
