#include "admindb/directories/directory_servers.h"

#include "filesets/formats/variant_maps.h"
#include "runtime/db/read_row.h"
#include "runtime/paths.h"
#include "transport/crypto/database_key.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <stdexcept>

namespace {

// Every 256th wrong key seems to fit, but hardly ever gives a text.
std::optional<QString> decryptPassword(const QString& keyFile, const QByteArray& stored)
try {
    const QByteArray plain = decryptUsingDBEncryptionKeyFile(keyFile, stored);
    const QString password = QString::fromUtf8(plain);
    return password.toUtf8() == plain ? std::optional(password) : std::nullopt;
} catch (const std::runtime_error&) {
    return {};
}

QByteArray encryptPassword(const QString& password)
{
    const QByteArray encrypted = encryptUsingDBEncryptionKey(password.toUtf8());
    if (encrypted.isEmpty() && !password.isEmpty())
        throw ZT::DatabaseTextException(
            QStringLiteral("the password of a directory server can't be encrypted"));
    return encrypted;
}

void readPassword(const QByteArray& stored, DB_LDAPServer& server)
{
    const std::optional<QString> password = decryptPassword(symmetricKeyFilePath(), stored);
    server.password = password.value_or(QString());
    server.isPasswordUnreadable = !password;
    if (!password)
        logMessage(kLogFatal,
                   "Cannot decrypt the password of directory server %1 (Is the encryption key "
                   "[db_symmetric_key.aes] missing, stale or incorrect?)",
                   server.id);
}

} // namespace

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
                QByteArray password;
                qint64 lastExtract = 0;
                std::optional<int> lastStatus;
                ZT::readRow(query, server.id, server.host, server.port, server.base_dn,
                            server.username, password, server.server_type, lastExtract,
                            server.display_name, server.extraction_interval, server.flags,
                            server.orphan_limit_pcnt, server.protocol, server.server_cert_check,
                            lastStatus, server.last_extraction_status_text, server.manual_sync,
                            server.keep_removed);
                readPassword(password, server);
                server.last_extract_date = QDateTime::fromSecsSinceEpoch(lastExtract, Qt::UTC);
                server.last_extraction_status = lastStatus.value_or(server.last_extraction_status);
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

DB_LDAPServer DB_LDAPServer::fromMessage(const gpb_server::LDAPServer& message)
{
    DB_LDAPServer server;
    server.id = message.id();
    server.host = QString::fromStdString(message.host());
    server.port = quint16(message.port());
    server.base_dn = QString::fromStdString(message.basedn());
    server.username = QString::fromStdString(message.username());
    server.password = QString::fromStdString(message.password());
    server.server_type = message.servertype();
    server.last_extract_date = QDateTime::fromSecsSinceEpoch(message.lastextractdate(), Qt::UTC);
    server.display_name = QString::fromStdString(message.displayname());
    server.extraction_interval = message.extractioninterval();
    server.flags = message.flags();
    server.orphan_limit_pcnt = message.orphanchangelimit();
    server.protocol = message.protocol();
    server.server_cert_check = message.server_cert_check();
    server.manual_sync = message.manual_sync();
    server.keep_removed = message.keepremoved();
    return server;
}

void DB_LDAPServer::updateToDB(const ZT::DatabaseConnectionPtr& connection)
{
    const bool isNew = id < 1;
    isPasswordUnreadable =
        !isNew && password.isEmpty() && getOne(connection, id).isPasswordUnreadable;
    ZT::DatabaseQuery query(
        connection,
        isNew ? "INSERT INTO admin.ldap_server (host, port, base_dn, username, password, "
                "server_type, display_name, extraction_interval, flags, orphan_limit_pcnt, "
                "protocol, server_cert_check, manual_sync, keep_removed, last_extract_date) "
                "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING id"
              : "UPDATE admin.ldap_server SET host = ?, port = ?, base_dn = ?, username = ?, "
                "password = coalesce(?, password), server_type = ?, display_name = ?, "
                "extraction_interval = ?, flags = ?, orphan_limit_pcnt = ?, protocol = ?, "
                "server_cert_check = ?, manual_sync = manual_sync IS TRUE OR ?, "
                "keep_removed = ? WHERE id = ?");
    query.bindValues(host, int(port), base_dn, username,
                     isPasswordUnreadable ? QVariant() : QVariant(encryptPassword(password)),
                     server_type, display_name, extraction_interval, flags, orphan_limit_pcnt,
                     protocol, server_cert_check, manual_sync, keep_removed,
                     isNew ? last_extract_date.toSecsSinceEpoch() : id);
    ZT::logFailure([&] { query.exec(); },
                   "DB_LDAPServer::updateToDB() failed to insert ldap_server record, reason = %1");
    if (isNew) {
        id = qint64(query.nextULongLong());
    } else if (query.numRowsAffected() == 0) {
        id = 0;
        // What was extracted went with the row: the next extraction is due at once.
        last_extract_date = QDateTime::fromSecsSinceEpoch(0, Qt::UTC);
        updateToDB(connection);
    }
}

bool DB_LDAPServer::renewPasswords(const ZT::DatabaseConnectionPtr& connection,
                                   const QString& oldKeyFile)
{
    // A key file that can't be read must not look like passwords that can't be decrypted.
    openDBEncryptionKeyFile(symmetricKeyFilePath());
    bool areAllReadable = true;
    ZT::DatabaseQuery servers(connection, "SELECT id, password FROM admin.ldap_server FOR UPDATE");
    ZT::DatabaseQuery update(connection, "UPDATE admin.ldap_server SET password = ? WHERE id = ?");
    while (servers.next()) {
        const qint64 id = servers.valueLongLong(0);
        const QByteArray stored = servers.valueByteArray(1);
        if (decryptPassword(symmetricKeyFilePath(), stored))
            continue;
        const bool hasOldKey = !oldKeyFile.isEmpty();
        const auto password = hasOldKey ? decryptPassword(oldKeyFile, stored) : std::nullopt;
        if (!password)
            logMessage(kLogFatal, "Unable to read the password of directory server %1. %2", id,
                       hasOldKey ? "Leaving it as it is." : "Clearing it.");
        if (!password && hasOldKey) {
            areAllReadable = false;
            continue;
        }
        update.bindValues(encryptPassword(password.value_or(QString())), id);
        update.exec();
    }
    return areAllReadable;
}

bool dbLdapServersDeleteOthers(const ZT::DatabaseConnectionPtr& connection,
                               const QList<qint64>& keptIds)
{
    ZT::DatabaseQuery query(connection,
                            "DELETE FROM admin.ldap_server WHERE id <> ALL(?::bigint[])");
    query.addBindValue(ZT::idArray(keptIds));
    query.exec();
    return query.numRowsAffected() > 0;
}

bool dbLdapServersExist(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::DatabaseQuery(connection,
                             "SELECT EXISTS (SELECT FROM admin.ldap_server WHERE (flags & 1) <> 0)")
        .scalarBool();
}

void dbLdapServersRequestExtraction(const ZT::DatabaseConnectionPtr& connection, qint64 id)
{
    ZT::DatabaseQuery query(
        connection, "UPDATE admin.ldap_server SET manual_sync = true WHERE ?::bigint IN (0, id)");
    query.addBindValue(id);
    query.exec();
}

QVariantMap ldapServerAuthSettings(const DB_LDAPServer& server)
{
    QVariantMap settings;
    setDirectoryServerBaseDn(settings, server.base_dn);
    setDirectoryServerHostname(settings, server.host);
    setDirectoryServerPassword(settings, server.password);
    setDirectoryServerPort(settings, server.port);
    setDirectoryServerType(settings, server.server_type);
    setDirectoryServerUsername(settings, server.username);
    setDirectoryServerProtocol(settings, server.protocol);
    setDirectoryServerCertCheck(settings, server.server_cert_check);
    return settings;
}
