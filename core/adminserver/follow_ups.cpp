#include "adminserver/follow_ups.h"

#include "admindb/directories/directory_servers.h"
#include "clientserver/web_service_link.h"
#include "inventory/ZTIUser.h"
#include "rest/clients.h"
#include "rest/django_service.h"
#include "rest/inventory_client.h"
#include "runtime/log.h"
#include "transport/proxy_settings.h"

#include <QCoreApplication>

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <mutex>

namespace {

void sendLoginServer(const RestCaller& caller, const DB_LDAPServer* server)
{
    if (server && server->isPasswordUnreadable) {
        logMessage(kLogFatal, "The password of the LDAP authentication server can't be decrypted: "
                              "the auth service keeps the settings that it has");
        return;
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
}

void sendInventoryPreferences(const RestCaller& caller,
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
    if (newest.is(saveNumber)) {
        InventoryClient::instance().configureFromPreferences(preferences, true);
        // It follows the inventory client by itself, but only when the main thread gets to it.
        LDAPRestClient::instance().configureFromPreferences(preferences, false);
        sendLoginServer(caller, loginServer);
    }
    if (newest.is(saveNumber))
        sendInventoryPreferences(caller, preferences.mdm());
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
    AuthRestClient::instance().postJsonWithCallback(
        "imaging_users", qApp,
        [](const NetworkReply& reply) {
            if (reply.failed())
                logMessage(kLogFatal, "An error occurred saving the imaging administrators: %1",
                           reply.toString());
        },
        accounts);
}

void scheduleCustomFieldLdapExtract(const QString& reason)
{
    InventoryClient::instance().postJsonWithCallback(
        "custom_field/schedule_ldap_extract/", qApp,
        [reason](const NetworkReply& reply) {
            if (reply.failed())
                logMessage(kLogFatal, "[%1] Error Triggering LDAP Custom field extraction: %2",
                           reason, reply.toString());
        },
        QVariantMap{{"fast_execution", true}});
}
