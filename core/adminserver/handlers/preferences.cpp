#include "adminserver/handlers/preferences.h"

#include "admindb/directories/directory_extract.h"
#include "admindb/directories/directory_servers.h"
#include "admindb/locks.h"
#include "admindb/settings/preferences.h"
#include "adminserver/admin_metrics.h"
#include "adminserver/answer_blocks.h"
#include "adminserver/follow_ups.h"
#include "adminserver/handlers/new_clients.h"
#include "adminserver/handlers/toolkit.h"
#include "rest/django_service.h"
#include "rest/inventory_client.h"
#include "runtime/log.h"
#include "runtime/names/permission_keys.h"
#include "smartgroups/changes/inquirer.h"

#include <atomic>

using gpb_server::Preferences;

namespace {

// Leaves just the servers of `preferences`, and gives the one that logins go to. That may be a new
// one, which the console has named by an id of its own.
std::optional<DB_LDAPServer> storeDirectoryServers(const ZT::DatabaseConnectionPtr& connection,
                                                   Preferences& preferences)
{
    std::optional<DB_LDAPServer> loginServer;
    QList<qint64> kept;
    bool hasNewSource = false;
    for (const gpb_server::LDAPServer& sent : preferences.ldapserver()) {
        DB_LDAPServer server = DB_LDAPServer::fromMessage(sent);
        server.updateToDB(connection);
        kept.append(server.id);
        const bool isForLogins = !loginServer && preferences.has_ldap_auth_server_id() &&
                                 preferences.ldap_auth_server_id() == sent.id();
        if (isForLogins)
            loginServer = server;
        hasNewSource = hasNewSource || (server.id != sent.id() &&
                                        (!isForLogins || preferences.extract_from_ldap_auth()));
    }
    if (loginServer)
        preferences.set_ldap_auth_server_id(loginServer->id);
    // A new one takes the place of another, maybe of the same domain: until its first import
    // replaces the extract, smart groups keep the members that they have by the old one.
    if (dbLdapServersDeleteOthers(connection, kept) && !hasNewSource)
        DB_LDAPExtract::deleteRowsOfRemovedServers(connection, kept, true);
    return loginServer;
}

// A list that comes back as it was handed out isn't written. It may be the empty one that stands
// for a list that can't be decrypted, or one that an earlier save is just about to replace.
bool differInProxies(const Preferences& one, const Preferences& other)
{
    const auto bytes = &gpb_server::ProxyAuthentication::SerializeAsString;
    return !std::ranges::equal(one.proxy_server_credentials().authentications(),
                               other.proxy_server_credentials().authentications(), {}, bytes,
                               bytes);
}

// We ask the web application about administrators' sessions: at a mistyped address nobody could log
// on any more to correct it. The port for consoles and devices may be one that only they reach, by
// way of a firewall.
void refuseDeadAddress(const gpb_server::MdmServerConfiguration& current,
                       const gpb_server::MdmServerConfiguration& wanted)
{
    const auto refuse = [&](int port) {
        logMessage(kLogFatal,
                   "No web application answers at %1:%2, the preferences stay as they are",
                   wanted.host(), port);
        throw ZT::RequestFailure(admin_result::kWrongParameter);
    };
    const int publicPort = wanted.server_ssl_port();
    if (publicPort != current.server_ssl_port() && (publicPort < 1 || publicPort > 65535))
        refuse(publicPort);
    if ((wanted.host() != current.host() || wanted.admin_ssl_port() != current.admin_ssl_port()) &&
        !isWebApplicationAt(wanted))
        refuse(wanted.admin_ssl_port());
}

void applyPreferencesLater(ZT::AdminRequestData& request, Preferences saved,
                           std::optional<DB_LDAPServer> loginServer, bool hasOtherProxies)
{
    static std::atomic<quint64> saves{0}; // counted while other saves wait
    request.addDeferredAction([&request, hasOtherProxies, number = ++saves,
                               saved = std::move(saved),
                               loginServer = std::move(loginServer)]() mutable {
        updateDirectoryMetric(saved.ldapserver_size() > 0);
        IntegratedInventoryInquirer::instance().setRefreshPeriod(
            saved.mdm().smart_group_inventory_refresh_period());
        // Consoles never get the secrets, and send none back.
        saved.mutable_inventorysettings()->set_shared_secret(
            InventoryClient::instance().sharedSecret().toStdString());
        saved.mutable_mdm()->set_shared_secret(
            ZT::DjangoService::instance().sharedSecret().toStdString());
        if (!applyPreferencesToWebServices(
                {request.session.sessionKeyHash, request.session.userName}, saved,
                loginServer ? &*loginServer : nullptr, hasOtherProxies, number))
            request.reply.set_result(admin_result::kUnexpectedError);
    });
}

// Whoever sends new devices into a group adds to it. A console sends all preferences each time, so
// only a group that the request changes is asked about.
void requireLevelOnNewGroups(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection,
                             const Preferences& current, const Preferences& wanted)
{
    std::vector<ObjectKey> groups;
    for (const auto group :
         {&Preferences::auto_add_new_desktop_clients, &Preferences::auto_add_new_mobile_clients}) {
        if ((wanted.*group)() != (current.*group)())
            groups.push_back({KeyType::Device, (wanted.*group)()});
    }
    request.requireLevel(connection, groups, AdminPermissionLevel::Change);
}

} // namespace

void getPreferences(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    Preferences preferences;
    fillPreferencesAnswer(connection, preferences);
    // An imaging user may change none, whatever keys the session has.
    if (request.session.imagingUser ||
        !request.session.mayUse(permission_keys::kGeneralChangePreferences))
        blankPasswords(preferences);
    request.reply.set_result(admin_result::kDone);
    request.setReplyMessage(preferences);
}

void adminSetPreferences(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    auto wanted = requiredPayload<Preferences>(request);
    connection->execute(kLockPreferences);
    Preferences current;
    fillPreferencesAnswer(connection, current);
    if (!request.session.mayUse(permission_keys::kGeneralChangePreferences))
        wanted = takeAutoAddSettings(current, wanted);
    requireLevelOnNewGroups(request, connection, current, wanted);
    refuseDeadAddress(current.mdm(), wanted.mdm());
    setChangePacketPreviousPayload(request.changePacket, current);
    setChangePacketPayload(request.changePacket, wanted);

    if (const ucgid_t group = wanted.auto_add_new_mobile_clients();
        group != 0 && group != current.auto_add_new_mobile_clients())
        adminProcessAddAutoEnrolledEvalSmartGroups(request, connection);
    std::optional<DB_LDAPServer> loginServer = storeDirectoryServers(connection, wanted);
    DB_Preferences::updateToDB(connection, wanted);

    const qint64 loginServerId = wanted.ldap_auth_server_id();
    const bool hasOtherProxies = differInProxies(wanted, current);
    applyPreferencesLater(request, std::move(wanted), std::move(loginServer), hasOtherProxies);
    // After the services have learnt of that server.
    if (loginServerId != 0 && loginServerId != current.ldap_auth_server_id()) {
        logMessage(kLogInfo, "[%1] LDAP auth server changed, Refreshing Inventory Custom Fields",
                   __func__);
        request.addDeferredAction([tag = __func__] { scheduleCustomFieldLdapExtract(tag); });
    }
}
