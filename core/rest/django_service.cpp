/*
 * Talks to the web application: a heartbeat, single requests and reports of remote wipes. The
 * signal startHeartBeat sends the first request, and each answer arms a single-shot timer for the
 * next, so two heartbeats never overlap. Calls that must arrive are handed to the lasting calls
 * with the client ids they concern, while the dashboard refresh is sent and forgotten. wipeReports
 * keeps a client's wipe from being reported twice at the same time.
 */
#include "rest/django_service.h"

#include "proto/messages.h"
#include "rest/calls_under_way.h"
#include "rest/lasting_calls.h"
#include "rest/token_renewal.h"
#include "runtime/log.h"
#include "runtime/names/rest_keys.h"
#include "runtime/singleton.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

using namespace std::chrono_literals;

namespace ZT {

DjangoService::DjangoService() : DjangoRestClient("localhost", 20443, {}), m_heartBeat(this)
{
    // Queued connections copy the signal's arguments and need the type to be known to Qt's
    // meta-type system.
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
    // The last argument keeps the periodic check of the base class off. The heartbeat takes its
    // place, but records its result in m_isAway and m_isUp, not in isOnline().
    configure(QString::fromStdString(server.host()), server.admin_ssl_port(),
              server.has_shared_secret() ? QString::fromStdString(server.shared_secret())
                                         : sharedSecret(),
              false);
}

void DjangoService::setServerVersion(const QString& version)
{
    m_serverVersion = version;
}

void DjangoService::sendHeartBeat()
{
    // The exchange returns the old value. A startHeartBeat during a request sends nothing more,
    // since the pending answer arms the timer anyway.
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
    // The timer may still be running if startHeartBeat sent this request early. Starting it again
    // sets it back to the full ten seconds and adds no second beat.
    m_heartBeat.start();
    const bool isUp = !reply.failed();
    m_isAway = !isUp;
    const QByteArray report = isUp ? reply.body : QByteArray();
    // m_isUp starts as false and m_lastReport as empty, so a failure of the very first heartbeat
    // sets m_isAway but emits nothing. A failure counts as an empty report. A service that comes
    // back with the same report as before is therefore announced again.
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
    std::vector<ucgid_t> clients;
    for (const auto& [id, machineId] : devices.devices())
        clients.push_back(id);
    return callUntilAnswered(
        {.service = this,
         .call = {.verb = "POST",
                  .path = fillText("android/emm/auto_enroll_devices/%1", modelNumber),
                  .body = serializeToByteArray(devices),
                  .contentType = http_headers::kProtobufContentType},
         .about = std::move(clients)});
}

void DjangoService::refreshDashboardAssociation(const QString& message) const
{
    callAndForget({.verb = "POST",
                   .path = "dashboard_datasource/refresh_dashboard_association",
                   .body = toJsonBody(QVariantMap{{"msg", message}})});
}

} // namespace ZT

bool isWebApplicationAt(const gpb_server::MdmServerConfiguration& server)
{
    const RestClient candidate(QString::fromStdString(server.host()), server.admin_ssl_port(), {});
    // Any status from 200 to 299 counts, as 204 / 100 is 2, while a redirect such as 302 gives 3
    // and doesn't. A refused token counts too, because this client was given no secret and the
    // refusal still shows that something answers.
    const NetworkReply reply =
        candidate.call({.verb = "GET", .path = "api/health_check", .timeout = kCheckTimeout});
    // It may show strangers a page to log on with.
    return reply.status / 100 == 2 || isRefusalOfToken(reply.status);
}

namespace {

CallsUnderWay wipeReports;

} // namespace

void reportRemoteWipeExecuted(quint64 clientId)
{
    // A second report for the same client returns here while the first is under way. The ended
    // callback releases the id; without it no later wipe of this client could be reported.
    if (!wipeReports.begin(clientId))
        return;
    callUntilAnsweredLater(
        {.service = &ZT::DjangoService::instance(),
         .call = {.verb = "POST", .path = fillText("clients/%1/remote_wipe_executed", clientId)},
         .about = {clientId},
         .failure = fillText("Failed to report the remote wipe of client %1", clientId),
         .ended = [clientId] { wipeReports.end(clientId); }});
}

void forgetRemoteWipe(quint64 clientId)
{
    // Without a report under way nothing is withdrawn, so other lasting calls about this client go
    // on.
    if (wipeReports.isUnderWay(clientId))
        withdrawLastingCalls(ZT::DjangoService::instance(), clientId);
}
