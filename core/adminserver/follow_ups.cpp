#include "adminserver/follow_ups.h"

#include "inventory/ZTIUser.h"
#include "rest/clients.h"
#include "rest/inventory_client.h"
#include "runtime/log.h"

#include <QCoreApplication>

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

void collectImagingUsers(const gpb_server::DjangoServerDataList& servers)
{
    updateImagingClients(servers);
    QMap<QString, QString> users;
    for (const gpb_server::DjangoServerData& server : servers.items()) {
        const QString administrator = QString::fromStdString(server.user_data());
        if (administrator.isEmpty())
            continue;
        const QString user = administrator.section(QLatin1Char(':'), 0, 0);
        const QString password = administrator.section(QLatin1Char(':'), 1, 1);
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
