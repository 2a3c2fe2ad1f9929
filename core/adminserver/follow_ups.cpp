#include "adminserver/follow_ups.h"

#include "admindb/directories/directory_servers.h"
#include "admindb/settings/preferences.h"
#include "adminserver/admin_threads.h"
#include "adminserver/admin_timer.h"
#include "adminserver/sessions.h"
#include "clientserver/web_service_link.h"
#include "inventory/ZTIUser.h"
#include "rest/clients.h"
#include "rest/django_service.h"
#include "rest/inventory_client.h"
#include "rest/lasting_calls.h"
#include "rest/token_renewal.h"
#include "runtime/db/database_mgr.h"
#include "runtime/log.h"
#include "runtime/snapshot.h"
#include "runtime/try_again.h"
#include "transport/proxy_settings.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <atomic>
#include <shared_mutex>

namespace {

NetworkReply sendLoginServer(const RestCaller& caller, const DB_LDAPServer* server)
{
    if (server && server->isPasswordUnreadable) {
        logMessage(kLogFatal, "The password of the LDAP authentication server can't be decrypted: "
                              "the auth service keeps the settings that it has");
        return {};
    }
    const LDAPRestClient& service = LDAPRestClient::instance();
    const NetworkReply reply =
        server ? service.putConfiguration(ldapServerAuthSettings(*server), caller)
               : service.deleteConfiguration(caller);
    if (reply.failed())
        logMessage(kLogFatal, "Could not %1 LDAP authentication server, error: %2 (%3)",
                   server ? "set" : "delete", reply.toString(), reply.status);
    else
        logMessage(kLogDebug, "Successfully %1 LDAP authentication server",
                   server ? "set" : "deleted");
    return reply;
}

NetworkReply sendInventoryPreferences(const RestCaller& caller,
                                      const gpb_server::MdmServerConfiguration& mdm)
{
    const NetworkReply reply = InventoryClient::instance().putJson(
        "configuration",
        QVariantMap{{"clear_ldap_custom_field_if_no_match",
                     mdm.inventory_clear_ldap_custom_field_if_no_match()}},
        caller);
    if (reply.failed())
        logMessage(kLogFatal, "Could not update inventory preferences, error: %1 (%2)",
                   reply.toString(), reply.status);
    else
        logMessage(kLogDebug, "Successfully updated inventory preferences");
    return reply;
}

// What the services take only from an administrator: where people log on, and how custom fields are
// filled. They may lack it from the start on, as a predecessor may have died before it could tell.
struct AdministratorsPart {
    std::atomic<bool> isUntold{true};
    Snapshot<RestCaller> caller;   // whose session may still be good for it
    std::shared_mutex isBeingTold; // shared by saves; alone it is told what the database says
};

AdministratorsPart& administratorsPart()
{
    static auto* const part = new AdministratorsPart;
    return *part;
}

// True when the services know it, or have refused it for good.
bool isTold(std::initializer_list<NetworkReply> replies)
{
    return std::ranges::none_of(
        replies, [](const NetworkReply& reply) { return reply.failed() && canPass(reply); });
}

void tellFromDatabase()
{
    static TryAgain retry(&AdminTimer::instance(), [] {
        admin_threads::runOnceInBackground(QStringLiteral("login server"), tellFromDatabase);
    });
    AdministratorsPart& part = administratorsPart();
    const std::unique_lock alone(part.isBeingTold);
    if (!part.isUntold)
        return;
    const RestCaller caller = *part.caller.get();
    const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
    const gpb_server::Preferences preferences = DB_Preferences::getPreferences(connection, false);
    std::vector<DB_LDAPServer> servers;
    if (preferences.has_ldap_auth_server_id())
        servers = DB_LDAPServer::get(connection, preferences.ldap_auth_server_id());
    const NetworkReply login = sendLoginServer(caller, servers.empty() ? nullptr : &servers[0]);
    const NetworkReply fields = sendInventoryPreferences(caller, preferences.mdm());
    part.isUntold = !isTold({login, fields});
    if (!part.isUntold)
        return retry.reset();
    if (isRefusalOfToken(login.status) || isRefusalOfToken(fields.status))
        renewTokenSoon();
    if (!getAdminRecord(caller.sessionKeyHash).isEmpty())
        retry.later(); // else it's left to the next session
}

// Tells a save whether a later one has come this way before it.
class NewestSave {
public:
    bool is(quint64 saveNumber)
    {
        const std::lock_guard lock(m_mutex);
        m_number = std::max(m_number, saveNumber);
        return m_number == saveNumber;
    }

private:
    std::mutex m_mutex;
    quint64 m_number = 0;
};

} // namespace

bool applyPreferencesToWebServices(const RestCaller& caller,
                                   const gpb_server::Preferences& preferences,
                                   const DB_LDAPServer* loginServer, bool hasOtherProxies,
                                   quint64 saveNumber)
{
    // Apart, since a later save that leaves the proxies alone doesn't store the earlier one's.
    static NewestSave newest, newestWithProxies;
    bool isKnown = true;
    {
        const std::shared_lock others(administratorsPart().isBeingTold);
        if (newest.is(saveNumber)) {
            InventoryClient::instance().configureFromPreferences(preferences, true);
            // It follows the inventory client by itself, but only when the main thread gets to it.
            LDAPRestClient::instance().configureFromPreferences(preferences, false);
            isKnown = isTold({sendLoginServer(caller, loginServer)});
        }
        if (newest.is(saveNumber))
            isKnown = isTold({sendInventoryPreferences(caller, preferences.mdm())}) && isKnown;
        // Of two saves at once the services may have taken the earlier one last.
        if (!isKnown || !newest.is(saveNumber))
            administratorsPart().isUntold = true;
    }
    tellAdministratorsPart(caller);
    if (newest.is(saveNumber)) {
        ZT::DjangoService::instance().pushMdmServerConfiguration(preferences);
        collectImagingUsers(preferences.imagingsettings());
    }
    bool isStored = true;
    if (hasOtherProxies && newestWithProxies.is(saveNumber))
        isStored = storeProxyConfig(preferences.proxy_server_credentials());
    applyNetworkProxySettings();
    syncFingerprint();
    return isStored;
}

void tellAdministratorsPart(const RestCaller& caller)
{
    if (!administratorsPart().isUntold)
        return;
    administratorsPart().caller.set(caller);
    admin_threads::runOnceInBackground(QStringLiteral("login server"), tellFromDatabase);
}

void collectImagingUsers(const gpb_server::DjangoServerDataList& servers)
{
    updateImagingClients(servers);
    QMap<QString, QString> users;
    for (const gpb_server::DjangoServerData& server : servers.items()) {
        const QString administrator = QString::fromStdString(server.user_data());
        if (administrator.isEmpty())
            continue;
        const QString user = administrator.section(QLatin1Char(':'), 0, 0);
        const QString password = administrator.section(QLatin1Char(':'), 1);
        if (user.isEmpty() || password.isEmpty()) {
            logMessage(kLogFatal,
                       "The administrator of the imaging server %1 has no name or no password",
                       server.host());
            continue;
        }
        users[user] = password;
        if (const auto client = imagingClientFor(QString::fromStdString(server.uuid())))
            client->setAdminSettings(user, password);
    }
    pushImagingUsers(users);
}

void pushImagingUsers(const QMap<QString, QString>& users)
{
    QVariantList accounts;
    for (auto user = users.begin(); user != users.end(); ++user) {
        ZTIUser account;
        account.setFullName(user.key());
        account.setUsername(user.key());
        account.setPassword(user.value());
        account.setImagingUser(true);
        accounts.append(account.properties());
    }
    callUntilAnsweredLater(
        {.service = &AuthRestClient::instance(),
         .call = {.verb = "POST", .path = "imaging_users", .body = toJsonBody(accounts)},
         .isState = true,
         .failure = QStringLiteral("An error occurred saving the imaging administrators")});
}

void scheduleCustomFieldLdapExtract(const QString& reason)
{
    callUntilAnsweredLater(
        {.service = &InventoryClient::instance(),
         .call = {.verb = "POST",
                  .path = "custom_field/schedule_ldap_extract/",
                  .body = toJsonBody(QVariantMap{{"fast_execution", true}})},
         .isState = true,
         .failure = fillText("[%1] Error Triggering LDAP Custom field extraction", reason)});
}
