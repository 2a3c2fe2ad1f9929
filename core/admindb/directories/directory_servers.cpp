#include "admindb/directories/directory_servers.h"

#include "admindb/settings/stored_secret.h"
#include "runtime/db/query.h"

std::vector<DB_LDAPServer> DB_LDAPServer::get(const ZT::DatabaseConnectionPtr& connection,
                                              std::optional<qint64> id)
{
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection,
                QLatin1String("SELECT id, host, port, base_dn, username, password, server_type, "
                              "last_extract_date, display_name, extraction_interval, flags, "
                              "orphan_limit_pcnt, protocol, server_cert_check, "
                              "last_extraction_status, last_extraction_status_text, manual_sync, "
                              "keep_removed FROM admin.ldap_server") +
                    QLatin1String(id ? " WHERE id = ?" : " ORDER BY id"));
            if (id)
                query.addBindValue(*id);
            std::vector<DB_LDAPServer> servers;
            while (query.next()) {
                DB_LDAPServer& server = servers.emplace_back();
                server.id = query.valueLongLong(0);
                server.host = query.valueString(1);
                server.port = quint16(query.valueUInt(2));
                server.base_dn = query.valueString(3);
                server.username = query.valueString(4);
                server.password = QString::fromUtf8(decryptStoredSecret(query.valueByteArray(5)));
                server.server_type = query.valueInt(6);
                server.last_extract_date =
                    QDateTime::fromSecsSinceEpoch(query.valueLongLong(7), Qt::UTC);
                server.display_name = query.valueString(8);
                server.extraction_interval = query.valueUInt(9);
                server.flags = query.valueUInt(10);
                server.orphan_limit_pcnt = query.valueUInt(11);
                server.protocol = query.valueInt(12);
                server.server_cert_check = query.valueInt(13);
                if (!query.isNull(14))
                    server.last_extraction_status = query.valueInt(14);
                server.last_extraction_status_text = query.valueString(15);
                server.manual_sync = query.valueBool(16);
                server.keep_removed = query.valueInt(17);
            }
            return servers;
        },
        "DB_LDAPServer::get...() error while all records, reason = %1");
}

std::vector<DB_LDAPServer> DB_LDAPServer::getAll(const ZT::DatabaseConnectionPtr& connection)
{
    return get(connection);
}

DB_LDAPServer DB_LDAPServer::getOne(const ZT::DatabaseConnectionPtr& connection, qint64 id)
{
    const std::vector<DB_LDAPServer> servers = get(connection, id);
    return servers.empty() ? DB_LDAPServer() : servers.front();
}
