// Reads one directory server into the working table, admin.ldap_extract_tmp: all of it, or nothing.
#pragma once

#include "directory/ldap_connection.h"

// Stored with the server, and shown by consoles and the dashboard.
enum class LDAPExtractionStatus {
    NotAvailable = -1,
    Ok = 0,
    NoRoot = 1,
    BaseNotFound = 2,
    DirectoryError = 3,
    ConnectionFailed = 4,
    UnknownServerType = 5,
    DatabaseError = 6,
    OtherError = 7,
    TooManyOrphans = 8,
};
QString ldapExtractionStatusText(LDAPExtractionStatus status);

// Throws nothing. Only with Ok have the rows changed; with TooManyOrphans nothing but their count
// of disappearances has. No transaction is open while the directory is being asked.
[[nodiscard]] LDAPExtractionStatus extractFromServer(const ZT::DatabaseConnectionPtr& connection,
                                                     const DB_LDAPServer& server,
                                                     LDAPTimeouts timeouts = {});
