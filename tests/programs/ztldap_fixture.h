// What the tests of the real ztldap share. Each of them runs in folders and a network of its own.
#pragma once

#include "support/directory_server.h"
#include "support/whole_system.h"

#include <QJsonArray>
#include <QJsonDocument>

#include <gmock/gmock.h>

enum ServerType { kActiveDirectory, kOpenDirectory, kEDirectory, kSambaLdap };
enum Protocol { kPlain, kLdaps, kStartTls };

inline QString person(const QString& name)
{
    return ldif(name, "inetOrgPerson", {"sn: x"});
}

struct ImportSystem : WholeSystem {
    qint64 enter(const DB_LDAPServer& server) { return storeDirectoryServer(database, server); }
    QStringList rows(qint64 serverId) { return extractedRows(database, serverId); }

    // Of all servers in the order of their ids: "0 3 0".
    QString statuses()
    {
        return database.read("SELECT string_agg(COALESCE(last_extraction_status, -1)::text, ' ' "
                             "ORDER BY id) FROM admin.ldap_server");
    }

    QList<QJsonObject> reports() const
    {
        return companion->requests("PUT dashboard/server/set_ldap_extraction");
    }
    QJsonArray lastReport() const
    {
        return QJsonDocument::fromJson(reports().last()["body"].toString().toUtf8()).array();
    }

    // Starts the program for its first tick, in which all servers are due; gives its log.
    QByteArray importOnce(const QStringList& arguments = {})
    {
        const auto before = reports().size();
        ImporterProcess importer(QStringList{"-i", "3600"} + arguments);
        EXPECT_TRUE(waitFor([&] { return reports().size() > before; }, 60000));
        return importer.log();
    }
};
