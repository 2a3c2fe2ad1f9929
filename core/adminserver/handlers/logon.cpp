/*
 * Answers a console's first two requests: where the web application is, and whether its session
 * key is accepted. The logon validates the key, writes the audit line, and only then gathers
 * ports, server status, feature flags and settings for the answer. The result code tells success
 * from refusal, while the message is built the same way for both.
 */
#include "adminserver/handlers/logon.h"

#include "admindb/settings/preferences.h"
#include "adminserver/admin_metrics.h"
#include "adminserver/answer_blocks.h"
#include "adminserver/audit/audit_file.h"
#include "adminserver/follow_ups.h"
#include "messaging/feature_flags.h"
#include "rest/rest_client.h"
#include "runtime/log_throttle.h"
#include "runtime/names/permission_keys.h"
#include "server/ports.h"
#include "transport/ssl_socket.h"

namespace {

// Falls back when the variable is unset, out of range or not a plain integer: "15" gives 15, "15s"
// gives the fallback. Zero and negative numbers are passed on as they are.
int numberFromEnvironment(const char* name, int otherwise)
{
    bool isNumber = false;
    const int number = qEnvironmentVariable(name).toInt(&isNumber);
    return isNumber ? number : otherwise;
}

} // namespace

// Tells a console where the web application is, to log on there first.
void answerPreLogin(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const gpb_server::MdmServerConfiguration mdm = DB_Preferences::getMdmConfiguration(connection);
    gpb_server::PreLoginDjangoServerData answer;
    // An unset host or port stays unset in the answer, so the console can tell it from an empty
    // value.
    if (mdm.has_host())
        answer.set_host(mdm.host());
    if (mdm.has_server_ssl_port())
        answer.set_server_ssl_port(mdm.server_ssl_port());
    request.reply.set_result(admin_result::kDone);
    request.setReplyMessage(answer);
}

// The answer is the same for those who are turned away: their consoles read it as well.
void adminLogon(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const QHostAddress address = request.socket()->peerAddress();
    // Receives request.session to fill in, so whatever reads the user name, key hash or
    // permissions must come after this call.
    const bool isLoggedOn = validateAdminSession(
        QString::fromStdString(request.request.adminkeyvalue()), address, request.session);
    // Set for failed logons too, since their audit line needs the address.
    request.audit = {request.session.userName, address, request.session.sessionKeyHash};
    if (isLoggedOn)
        logMessage(kLogInfo, "Admin %1 logged on (socket %2).", request.session.userName,
                   request.socket()->socketDescriptor());
    // First of all: the session stays, whatever becomes of the answer.
    static LogThrottle throttle; // anybody can fail, until the disk is full
    // Successful logons bypass the throttle and are all recorded. For failures it may return
    // nothing, and then no line is written; being static, it counts across all consoles.
    const std::optional<QString> line = isLoggedOn
                                            ? QStringLiteral("logged on - read/write access")
                                            : throttle.admit(QStringLiteral("unknown admin name"));
    if (line)
        ZT::AuditFileWriter::instance().auditRequestLine(request.audit, *line);
    request.reply.set_result(isLoggedOn ? admin_result::kLoggedOn : admin_result::kUnknownAdmin);
    if (isLoggedOn && request.session.mayUse(permission_keys::kGeneralChangePreferences))
        tellAdministratorsPart({request.session.sessionKeyHash, request.session.userName});

    gpb_server::LoginAdditionalData answer;
    answer.set_ztxserver_admin_port(adminPort());
    answer.set_ztxserver_server_ssl_port(clientServerPort());
    fillServerStatus(*answer.mutable_ztxserver_status());
    // Skipped for a refused logon, so that failed attempts can't cause this costly read.
    if (isLoggedOn) // it reads all clients
        updateClientCountMetrics(connection);
    readFeatureFlags(answer.mutable_feature_flags());
    answer.set_ai_chatbot_id(qgetenv("AI_CHATBOT_ID").toStdString());
    gpb_server::ClientsGroupsModelSettings& settings =
        *answer.mutable_clients_groups_model_settings();
    settings.set_inventory_fields_refresh_interval(numberFromEnvironment(
        "CGM_IF_REFRESH_INTERVAL",
        gpb_server::ClientsGroupsModelSettings::kDefaultCgmIfRefreshInterval));
    settings.set_inventory_fields_max_size(numberFromEnvironment(
        "CGM_IF_MAX_SIZE", gpb_server::ClientsGroupsModelSettings::kDefaultCgmIfMaxSize));
    request.setReplyMessage(answer);
}
