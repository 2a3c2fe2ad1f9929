/*
 * Holds announced Android devices until a cycle can enrol them. An announcement first rests in
 * m_announced while the web application is asked for the enterprise names; a usable answer moves
 * it to m_pendingEmmDevices and asks for an early cycle. The cycle then looks at the waiting
 * devices, asks for the group they can join and reports those it has dealt with. A new
 * announcement replaces the old one at both stages instead of adding to it.
 */
#include "clientserver/cache/emm_devices.h"

#include "admindb/clients/items.h"
#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "filesets/formats/variant_maps.h"
#include "messaging/message.h"
#include "rest/django_service.h"
#include "runtime/log.h"
#include "runtime/text.h"

namespace {

constexpr char kName[] = "slotNewEMMDevices";

} // namespace

EmmDevices::EmmDevices(ServerDBCache& cache)
    : m_cache(cache), m_retry(&cache, [this] { askForEnterprise(); })
{}

void EmmDevices::slotNewEMMDevices(const msg::Message& message)
{
    const QVariantMap devices = jsonObjectFromBytes(message.data).toVariantMap();
    // An empty list changes nothing: what an earlier announcement left at either stage goes on
    // waiting.
    if (devices.isEmpty()) {
        logMessage(kLogDebug, "Received notification of not-yet-enrolled EMM devices, but list was "
                              "empty.  Ignoring.");
        return;
    }
    if (isLogLevelEnabled(kLogDebug)) {
        QStringList serials = QVariant(devices.values()).toStringList();
        serials.sort();
        logMessage(kLogDebug, "Received notification of not-yet-enrolled EMM devices (%1): %2",
                   devices.size(), serials.join(QLatin1String(", ")));
    }
    m_announced = devices;
    askForEnterprise();
}

// Each time: administrators may have changed it.
void EmmDevices::askForEnterprise()
{
    // One request at a time. An announcement that comes in meanwhile replaces m_announced and ends
    // here, and the reply under way then releases the newer list.
    if (m_announced.isEmpty() || std::exchange(m_isAsking, true))
        return;
    logMessage(kLogTrace, "[%1] New EMM devices.  Asking for their enterprise ...", kName);
    ZT::DjangoService::instance().getWithCallback(
        QStringLiteral("android/emm/enterprise"), &m_cache, [this](const NetworkReply& reply) {
            m_isAsking = false;
            const bool isKnown = takeEnterprises(reply);
            // Without a readable answer the announcement stays for the next try. A readable one
            // ends the asking, and the devices are dropped if it gave no enterprise.
            if (reply.failed() || !reply.json().isValid())
                return m_retry.later();
            m_retry.reset();
            const QVariantMap devices = std::exchange(m_announced, {});
            if (isKnown)
                _slotNewEMMDevices(devices);
        });
}

bool EmmDevices::takeEnterprises(const NetworkReply& reply)
{
    // Integer division: 200 to 299 give 2, whereas 302 gives 3.
    if (reply.status / 100 != 2) {
        logMessage(kLogFatal,
                   "[%1] Error ascertaining list of enterprises from server (%2).  Response: %3",
                   kName, reply.status, reply.body);
        return false;
    }
    const QVariant enterprises = reply.json();
    if (!enterprises.isValid()) {
        logMessage(kLogDebug,
                   "[%1] Invalid JSON received from server.  Response code: %2;  Data received: %3",
                   kName, reply.status, reply.body);
        return false;
    }
    QStringList names;
    for (const QVariant& enterprise : elementsOf(enterprises))
        names.append(enterprise.toMap().value(QStringLiteral("name")).toString());
    names.removeAll(QString());
    if (names.isEmpty()) {
        logMessage(kLogFatal, "Received an empty or no EMM enterprise name from Inventory server; "
                              "unable to add received devices.");
        return false;
    }
    // Reached with at least one name only, so a poor answer leaves the earlier names in force.
    m_emmEnterpriseNames = names;
    return true;
}

void EmmDevices::_slotNewEMMDevices(const QVariantMap& devices)
{
    m_pendingEmmDevices.clear();
    // A new announcement gets its reason logged afresh, even if the text is the same as before.
    m_whyWaiting.clear();
    m_wantsEarlyCycle = true;
    for (const auto& [id, serial] : devices.asKeyValueRange()) {
        if (id.isEmpty()) // it would become another client each time
            continue;
        m_pendingEmmDevices[id] = serial.toString();
        logMessage(kLogTrace, "[%1] Placed EMM '%2' (%3) in pending-enrollment queue.", __func__,
                   id, serial.toString());
    }
}

std::optional<ucgid_t> EmmDevices::groupToJoin(const ZT::DatabaseConnectionPtr& connection)
{
    if (m_pendingEmmDevices.isEmpty())
        return std::nullopt;
    const auto preferences = gPrefs();
    const ucgid_t group = preferences->committed_auto_add_new_mobile_clients();
    // Asked apart from the value, since 0 stands for the root and couldn't show that nothing is
    // set.
    const bool isSet = preferences->has_committed_auto_add_new_mobile_clients();
    if (isSet && dbIsGroupOrRoot(connection, group))
        return group;
    const QString why =
        isSet
            ? fillText("%1 Android devices wait: group %2, to which they are to be added, is gone",
                       m_pendingEmmDevices.size(), group)
            : fillText("%1 Android devices wait for an administrator: new ones aren't added",
                       m_pendingEmmDevices.size());
    // The text holds the number of devices, so a wait is logged once, and again when 3 become 2,
    // but not in each cycle.
    if (std::exchange(m_whyWaiting, why) != why)
        logMessage(kLogInfo, "%1", why);
    return std::nullopt;
}

void EmmDevices::noteHandled(const QStringList& devices)
{
    for (const QString& device : devices)
        m_pendingEmmDevices.remove(device);
    m_wantsEarlyCycle = !m_pendingEmmDevices.isEmpty();
}
