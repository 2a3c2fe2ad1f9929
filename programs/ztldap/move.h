// Publishes what has been extracted: admin.ldap_extract becomes a copy of the working table, in one
// transaction that writes only what differs, and the admin server is told. No reader waits for it.
#pragma once

#include "admindb/directories/directory_servers.h"

// `servers` are all that are extracted from; their orphans go when their time has come. False,
// after a line in the log, when a statement fails: then both tables are as they were.
[[nodiscard]] bool ldapMoveToAdminDatabase(const ZT::DatabaseConnectionPtr& connection,
                                           const std::vector<DB_LDAPServer>& servers);
