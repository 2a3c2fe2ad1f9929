#include "clientserver/cache/emm_devices.h"

#include "clientserver/cache/server_db_cache.h"
#include "filesets/formats/variant_maps.h"
#include "messaging/message.h"
#include "rest/django_service.h"
#include "runtime/log.h"
#include "runtime/names/platforms.h"

namespace {

constexpr char kName[] = "slotNewEMMDevices";

} // namespace

void EmmDevices::slotNewEMMDevices(const msg::Message& message)
{
    const QVariantMap devices = jsonObjectFromBytes(message.data).toVariantMap();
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
    if (!m_emmEnterpriseNames.isEmpty())
        return _slotNewEMMDevices(devices);
    logMessage(kLogTrace,
               "[%1] New EMM devices, but no associated enterprise yet known.  Asking Inventory "
               "server ...",
               kName);
    ZT::DjangoService::instance().getWithCallback(QStringLiteral("android/emm/enterprise"),
                                                  &m_cache,
                                                  [this, devices](const NetworkReply& reply) {
                                                      if (takeEnterprises(reply))
                                                          _slotNewEMMDevices(devices);
                                                  });
}

bool EmmDevices::takeEnterprises(const NetworkReply& reply)
{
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
    m_emmEnterpriseNames = names;
    return true;
}

void EmmDevices::_slotNewEMMDevices(const QVariantMap& devices)
{
    m_pendingEmmDevices = {devices.keyBegin(), devices.keyEnd()};
    m_wantsEarlyCycle = true;
    for (const auto& [id, serial] : devices.asKeyValueRange()) {
        DB_User device;
        device.name = device.unique_machine_id = id;
        device.serial_or_mac = serial.toString();
        device.platform = kAndroidPlatform;
        if (m_cache.addNewClient(device))
            logMessage(kLogTrace, "[%1] Placed EMM '%2' (%3) in pending-enrollment queue.",
                       __func__, id, device.serial_or_mac);
    }
}
