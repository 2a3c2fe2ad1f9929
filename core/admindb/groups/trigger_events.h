// Changes that triggers and other programs have noted for the admin server. Those of the directory
// are for its import; all others make smart groups be evaluated again.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <vector>

bool dbAnyTriggerEventExists(const ZT::DatabaseConnectionPtr& connection);

// Of those that aren't the directory's.
bool dbTriggerEventsExist(const ZT::DatabaseConnectionPtr& connection);
// Deletes them, and gives the items that they tell were added without a console. An event whose
// change somebody is still making stays: what is read after this call has all that it took.
std::vector<ucgid_t> dbTakeTriggerEvents(const ZT::DatabaseConnectionPtr& connection);

// The extract has changed.
bool dbLdapExtractInsertEventExists(const ZT::DatabaseConnectionPtr& connection);
// The server that logins go to has been extracted.
bool wasLDAPAuthServerExtracted(const ZT::DatabaseConnectionPtr& connection);
// Of these two kinds only what the caller has seen: the other one may have come since.
void dbDeleteLdapExtractTriggerEvents(const ZT::DatabaseConnectionPtr& connection, bool ofExtract,
                                      bool ofLoginServer);
