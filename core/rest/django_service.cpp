#include "rest/django_service.h"

#include "proto/messages.h"
#include "rest/calls_under_way.h"
#include "runtime/log_throttle.h"
#include "runtime/names/rest_keys.h"
#include "runtime/singleton.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

using namespace std::chrono_literals;

namespace ZT {

DjangoService::DjangoService() : DjangoRestClient("localhost", 20443, {}), m_heartBeat(this)
{
    qRegisterMetaType<zt_rest_server::HealthCheck>("zt_rest_server::HealthCheck");
    m_heartBeat.setInterval(10s);
    m_heartBeat.setSingleShot(true);
    connect(&m_heartBeat, &QTimer::timeout, this, &DjangoService::sendHeartBeat);
    connect(this, &DjangoService::startHeartBeat, this, &DjangoService::sendHeartBeat);
}

DjangoService& DjangoService::instance()
{
    return mainThreadSingleton<DjangoService>();
}

void DjangoService::pushMdmServerConfiguration(const gpb_server::Preferences& preferences)
{
    const gpb_server::MdmServerConfiguration& server = preferences.mdm();
    configure(QString::fromStdString(server.host()), server.admin_ssl_port(),
              QString::fromStdString(server.shared_secret()), false);
}

void DjangoService::setServerVersion(const QString& version)
{
    m_serverVersion = version;
}

void DjangoService::sendHeartBeat()
{
    if (std::exchange(m_isAsking, true))
        return;
    QString path = "api/health_check";
    if (!m_serverVersion.isEmpty())
        path += "?version=" + encodeForUrl(m_serverVersion);
    const RestCall check{.verb = "GET", .path = path, .timeout = kCheckTimeout};
    callLater(check, this, &DjangoService::onHeartBeat);
}

void DjangoService::onHeartBeat(const NetworkReply& reply)
{
    m_isAsking = false;
    m_heartBeat.start();
    const bool isUp = !reply.failed();
    const QByteArray report = isUp ? reply.body : QByteArray();
    if (isUp == m_isUp && report == m_lastReport)
        return;
    m_isUp = isUp;
    m_lastReport = report;
    zt_rest_server::HealthCheck health;
    if (!readProtobufFromByteArray(health, report))
        logMessage(kLogWarn, "The web application's health report can't be read");
    emit serviceStatusChanged(isUp, health);
}

NetworkReply DjangoService::getFingerprint(const QString& fingerprint) const
{
    return get("api/fingerprint?fingerprint=" + encodeForUrl(fingerprint));
}

NetworkReply
DjangoService::postAutoEnrollDevices(const zt_rest_server::EMMZTAutoEnrolledDevices& devices,
                                     int modelNumber) const
{
    return call({.verb = "POST",
                 .path = fillText("android/emm/auto_enroll_devices/%1", modelNumber),
                 .body = serializeToByteArray(devices),
                 .contentType = http_headers::kProtobufContentType});
}

void DjangoService::refreshDashboardAssociation(const QString& message) const
{
    callAndForget({.verb = "POST",
                   .path = "dashboard_datasource/refresh_dashboard_association",
                   .body = toJsonBody(QVariantMap{{"msg", message}})});
}

} // namespace ZT

namespace {

CallsUnderWay wipeReports;

void postRemoteWipe(quint64 clientId)
{
    const ZT::DjangoService& service = ZT::DjangoService::instance();
    const RestCall report{.verb = "POST",
                          .path = fillText("clients/%1/remote_wipe_executed", clientId)};
    service.callLater(report, &service, [&service, clientId](const NetworkReply& reply) {
        static LogThrottle throttle;
        if (reply.failed())
            throttle.log(kLogFatal, "Failed to report the remote wipe of client %1: %2", clientId,
                         reply.toString());
        // A wiped device doesn't report again. A refusal is final, an absence isn't.
        if (reply.failed() && reply.status / 100 != 4)
            QTimer::singleShot(10s, &service, [clientId] { postRemoteWipe(clientId); });
        else
            wipeReports.end(clientId);
    });
}

} // namespace

void reportRemoteWipeExecuted(quint64 clientId)
{
    if (wipeReports.begin(clientId))
        postRemoteWipe(clientId);
}
