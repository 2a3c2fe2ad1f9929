// The directory servers that users and groups are read from and that users log on with.
#pragma once

#include "runtime/db/connection.h"

#include <QDateTime>

#include <optional>
#include <vector>

// Holds the password in plain text: never log a record.
struct DB_LDAPServer {
    qint64 id = 0; // 0: not stored yet
    QString host;
    quint16 port = 389;
    QString base_dn;
    QString username;
    QString password;    // empty when the stored one can't be decrypted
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
};
