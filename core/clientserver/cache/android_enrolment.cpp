/*
 * Turns waiting Android devices into client items within one cycle's transaction. A limited batch
 * is taken from the waiting ones and looked up in the database; refused and outdated devices drop
 * out, and the rest are written. What was written is gathered for the enrolment rows and for the
 * announcement. Everything that others see is put into commit callbacks: first signals to the
 * cache's listeners, then a queued task that talks to the services.
 */
#include "clientserver/cache/android_enrolment.h"

#include "admindb/clients/device_items.h"
#include "admindb/clients/new_clients.h"
#include "admindb/result_codes.h"
#include "admindb/settings/model_info.h"
#include "clientserver/cache/server_db_cache.h"
#include "rest/django_service.h"
#include "runtime/db/refused_records.h"

namespace {

using Enrolled = zt_rest_server::EMMZTAutoEnrolledDevices;

// Waits for the services.
void report(const PendingClients& clients, const Enrolled& devices)
{
    // Sent in any case; only the report to the web application depends on an enterprise name.
    clients.send();
    if (!devices.has_enterprise_name())
        return;
    const NetworkReply reply =
        ZT::DjangoService::instance().postAutoEnrollDevices(devices, loadModelInfo());
    if (!reply.failed())
        logMessage(kLogInfo, "[EMM] Auto-enrollment successful.  Count enrolled: %1",
                   devices.devices_size());
    else
        logMessage(kLogFatal,
                   "[EMM] Auto-enrollment error.  Count not enrolled: %1.  Upstream said (%2): %3",
                   devices.devices_size(), reply.status, reply.toString());
}

void announce(const PendingClients& clients, Enrolled devices, ServerDBCache& cache)
{
    for (const auto& [id, device] : devices.devices())
        emit cache.newAutoUserCreated(QString::fromStdString(device), id);
    if (const QString name = cache.emmDevices().enterpriseName(); !name.isEmpty())
        devices.set_enterprise_name(name.toStdString());
    // The task holds copies, as it may run after this function has returned.
    cache.enqueueTask([clients, devices] { report(clients, devices); });
    ZT::DjangoService::instance().refreshDashboardAssociation("Clients auto-enrollment");
}

void logRefusal(const MobileDevice& device, const QString& reason)
{
    static LogThrottle throttle;
    throttle.log(kLogFatal, "dbAutoLogin failed to add user %1 (%2): %3", device.id.left(200),
                 device.item.serial_or_mac.left(200), reason);
}

// In seconds since 1970, as far as this process knows. On the cycle's thread only.
qint64 firstAnnounced(const QString& device)
{
    constexpr qsizetype kMostRemembered = 200'000;
    static QHash<QString, qint64> times;
    if (const auto time = times.constFind(device); time != times.constEnd())
        return *time;
    // Forgets all at once to bound the memory. A device that is still waiting then gets a new,
    // later time when it is next seen.
    if (times.size() >= kMostRemembered)
        times.clear();
    return *times.insert(device, QDateTime::currentSecsSinceEpoch());
}

std::vector<MobileDevice> firstOf(const EmmDevices::Serials& waiting, ucgid_t group,
                                  ZTIClient::State state)
{
    std::vector<MobileDevice> devices;
    for (const auto& [id, serial] : waiting.asKeyValueRange()) {
        // The others aren't noted as handled, so they are left for a later cycle.
        if (devices.size() == kMostDevicesAtOnce)
            break;
        logMessage(kLogDebug,
                   "User %1 (%2) will be added to group %3 as part of Android (EMM) auto-enroll",
                   id, serial, group);
        devices.push_back({.id = id,
                           .item = {.name = id,
                                    .parent_id = group,
                                    .type = ItemType::EmmClient,
                                    .serial_or_mac = serial,
                                    .state = state},
                           .firstAnnounced = firstAnnounced(id)});
    }
    return devices;
}

} // namespace

void enrolAndroidDevices(const ZT::DatabaseConnectionPtr& connection, ucgid_t group,
                         ServerDBCache& cache, Cycle& cycle)
{
    std::vector<MobileDevice> devices =
        firstOf(cache.emmDevices().waiting(), group, dbDefaultClientState(connection));
    // These point into `devices`, which must not grow or be reordered from here on.
    std::vector<MobileDevice*> all, joining;
    QStringList handled;
    for (MobileDevice& device : devices) {
        all.push_back(&device);
        handled += device.id;
    }
    // Registered before the lookup, so that a batch whose lookup is refused counts as handled too
    // and doesn't come up again in the next cycle.
    cycle.onCommit([handled, &cache] { cache.emmDevices().noteHandled(handled); });
    // A refusal of the whole lookup ends the batch; the log names its first device as an example.
    if (const auto reason = refusalOf(connection, [&] { dbFindDeviceItems(connection, all); }))
        return logRefusal(devices.front(), *reason);

    // A refusal of a single device leaves the others in. Outdated ones are dropped without a word
    // in the log.
    for (MobileDevice* device : all) {
        if (device->refusal != 0)
            logRefusal(*device, adminErrorText(device->refusal));
        else if (!device->isOutdated)
            joining.push_back(device);
    }
    ClientContext context(connection, true);
    writeAllButRefused<MobileDevice*>(
        connection, joining, [&](MobileDevices some) { dbWriteDeviceItems(context, some, true); },
        [](const MobileDevice* device, const QString& reason) { logRefusal(*device, reason); });

    Enrolled enrolled;
    std::vector<std::pair<ucgid_t, ucgid_t>> newItems;
    for (const MobileDevice* device : joining) {
        // `joining` may still hold devices that were refused during the write, so the mark
        // decides.
        if (!device->isWritten)
            continue;
        (*enrolled.mutable_devices())[device->item.id] = device->id.toStdString();
        if (!device->hasItem)
            newItems.emplace_back(device->item.id, group);
    }
    if (enrolled.devices().empty())
        return;
    dbAutoEnrollCreate(connection, newItems);
    // The pending clients are taken out now, because `context` is gone when the callback runs.
    cycle.onCommit([clients = context.takePending(), enrolled, &cache] {
        announce(clients, enrolled, cache);
    });
}
