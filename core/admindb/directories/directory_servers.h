// The directory servers that users and groups are read from and that users log on with.
#pragma once

#include "runtime/db/connection.h"

#include <QDateTime>
#include <QVariantMap>

#include <optional>
#include <vector>

namespace gpb_server {
class LDAPServer;
}

// Holds the password in plain text: never log a record.
struct DB_LDAPServer {
    qint64 id = 0; // 0: not stored yet
    QString host;
    quint16 port = 389;
    QString base_dn;
    QString username;
    QString password;
    bool isPasswordUnreadable = false; // the stored one can't be decrypted, and reads as empty
    int server_type = 0; // gpb_server::LDAPServerType, or one that this version doesn't know
    QDateTime last_extract_date; // 1970 before the first
    QString display_name;
    quint32 extraction_interval = 900; // seconds
    quint32 flags = 0;                 // bit 0: merged into clients and groups
    quint32 orphan_limit_pcnt = 50;
    int protocol = 0;                // gpb_server::LDAPProtocol
    int server_cert_check = 0;       // gpb_server::LDAPServerCertCheck
    int last_extraction_status = -1; // -1: none yet
    QString last_extraction_status_text;
    bool manual_sync = false; // an administrator asks for an extraction now
    int keep_removed = 0;     // extractions that a vanished entry stays for

    static std::vector<DB_LDAPServer> get(const ZT::DatabaseConnectionPtr& connection,
                                          std::optional<qint64> id = {});
    static std::vector<DB_LDAPServer> getAll(const ZT::DatabaseConnectionPtr& connection);
    // A default record when there is none with this id.
    static DB_LDAPServer getOne(const ZT::DatabaseConnectionPtr& connection, qint64 id);

    static DB_LDAPServer fromMessage(const gpb_server::LDAPServer& message);
    // Adds a server whose id is below 1 or names none any more, and gives it its id. Of another one
    // the time and the status of the last extraction stay, a request for the next one, and an
    // unreadable password that is saved empty: its key may come back. Throws as
    // DB_NameValuePair::setValue does.
    void updateToDB(const ZT::DatabaseConnectionPtr& connection);

    // For the passwords what DB_NameValuePair::upgradeEncryptedRows is for the named values.
    [[nodiscard]] static bool renewPasswords(const ZT::DatabaseConnectionPtr& connection,
                                             const QString& oldKeyFile);
};

// False when there were none.
bool dbLdapServersDeleteOthers(const ZT::DatabaseConnectionPtr& connection,
                               const QList<qint64>& keptIds);
// Whether the extract of some server is merged into clients and groups.
bool dbLdapServersExist(const ZT::DatabaseConnectionPtr& connection);
// Sets `manual_sync`; id 0 stands for all servers.
void dbLdapServersRequestExtraction(const ZT::DatabaseConnectionPtr& connection, qint64 id);

// What the auth service needs to check logins against the server, the password among it.
QVariantMap ldapServerAuthSettings(const DB_LDAPServer& server);
