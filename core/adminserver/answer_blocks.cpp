/*
 * Copies stored settings and facts about the running process into the message blocks that answers
 * carry. The preferences block is layered: directory servers, name and port go in first, the
 * stored preferences are merged over them, and proxy logins and the NATS configuration replace
 * theirs at the end. The block is filled with its passwords in place, so blankPasswords has to run
 * on the finished block, after the fill.
 */
#include "adminserver/answer_blocks.h"

#include "admindb/directories/directory_servers.h"
#include "admindb/settings/model_info.h"
#include "admindb/settings/preferences.h"
#include "messaging/messaging_controller.h"
#include "runtime/version.h"
#include "server/ports.h"
#include "transport/proxy_settings.h"

namespace {

constexpr char kServerName[] = "Zephtor Linux Server";

void fillDirectoryServer(const DB_LDAPServer& stored, gpb_server::LDAPServer& server)
{
    server.set_id(stored.id);
    server.set_host(stored.host.toStdString());
    server.set_port(stored.port);
    server.set_basedn(stored.base_dn.toStdString());
    server.set_username(stored.username.toStdString());
    server.set_password(stored.password.toStdString());
    // Values of a newer version stay out: consoles can't read them either.
    if (gpb_server::LDAPServerType_IsValid(stored.server_type))
        server.set_servertype(gpb_server::LDAPServerType(stored.server_type));
    server.set_lastextractdate(stored.last_extract_date.toSecsSinceEpoch());
    server.set_displayname(stored.display_name.toStdString());
    server.set_extractioninterval(stored.extraction_interval);
    server.set_flags(stored.flags);
    server.set_orphanchangelimit(stored.orphan_limit_pcnt);
    if (gpb_server::LDAPProtocol_IsValid(stored.protocol))
        server.set_protocol(gpb_server::LDAPProtocol(stored.protocol));
    // The enum columns are plain integers, so each is checked before its cast. A number the
    // message doesn't know leaves the field unset, and a reader gets the field's default.
    if (gpb_server::LDAPServerCertCheck_IsValid(stored.server_cert_check))
        server.set_server_cert_check(gpb_server::LDAPServerCertCheck(stored.server_cert_check));
    server.set_manual_sync(stored.manual_sync);
    server.set_keepremoved(stored.keep_removed);
}

} // namespace

void fillServerStatus(gpb_server::ServerStatus& status)
{
    const VersionInfo& version = currentVersionInfo();
    status.set_server_name(kServerName);
    status.set_model_number(loadModelInfo());
    status.set_server_version_bcd(packedVersion(version, 3));
    status.set_admin_server_protocol_version(adminServerProtocolVersion());
    status.set_server_revision(version.revision.toStdString());
    status.set_runtime_environment(
        qEnvironmentVariable("RUNTIME_ENVIRONMENT", QStringLiteral("production")).toStdString());
}

void fillPreferencesAnswer(const ZT::DatabaseConnectionPtr& connection,
                           gpb_server::Preferences& preferences)
{
    for (const DB_LDAPServer& server : DB_LDAPServer::getAll(connection))
        fillDirectoryServer(server, *preferences.add_ldapserver());
    preferences.set_servername(kServerName);
    preferences.set_serverport(adminPort());
    // Merging overwrites single fields that the stored message has set and appends to its lists.
    // The name and port from above last only where the stored message leaves them unset.
    preferences.MergeFrom(DB_Preferences::getPreferences(connection, false));
    *preferences.mutable_proxy_server_credentials() = storedProxyAuthentications();
    *preferences.mutable_nats_configuration() = msg::nats::readNatsConfiguration();
}

void blankPasswords(gpb_server::Preferences& preferences)
{
    for (gpb_server::LDAPServer& server : *preferences.mutable_ldapserver())
        server.clear_password();
    // The entries themselves stay, so a reader still sees which proxies are configured.
    for (gpb_server::ProxyAuthentication& proxy :
         *preferences.mutable_proxy_server_credentials()->mutable_authentications())
        proxy.set_password("");
    // Without this check mutable_imagingsettings() would create the block, and preferences that
    // had none would carry an empty one.
    if (!preferences.has_imagingsettings())
        return;
    for (gpb_server::DjangoServerData& server :
         *preferences.mutable_imagingsettings()->mutable_items()) {
        server.clear_shared_secret();
        // "user:password"; nothing stays of a text without a colon.
        const std::string& userData = server.user_data();
        // In "anna:pw" the colon is at 4, so five characters stay: "anna:". Without a colon find()
        // gives npos, npos + 1 wraps to 0, and the result is empty.
        server.set_user_data(userData.substr(0, userData.find(':') + 1));
    }
}
