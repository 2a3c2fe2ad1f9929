// Changes to items that exist. What returns a number gives the rows that were changed; ids that
// name nothing don't count.
#pragma once

#include "inventory/ZTIClient.h"
#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <vector>

// Replaces all flags. To set one bit use dbObjectsAddFlags, which can't undo what somebody else has
// set meanwhile.
int dbObjectsSetFlags(const ZT::DatabaseConnectionPtr& connection, const std::vector<ucgid_t>& ids,
                      quint32 flags);
// These two change only rows that lack one of the bits, or have one.
int dbObjectsAddFlags(const ZT::DatabaseConnectionPtr& connection, const std::vector<ucgid_t>& ids,
                      quint32 bits);
int dbObjectsClearFlags(const ZT::DatabaseConnectionPtr& connection,
                        const std::vector<ucgid_t>& ids, quint32 bits);

int dbObjectsSetState(const ZT::DatabaseConnectionPtr& connection, const std::vector<ucgid_t>& ids,
                      ZTIClient::State state);
int dbObjectsSetManagementMode(const ZT::DatabaseConnectionPtr& connection,
                               const std::vector<ucgid_t>& ids, ZTIClient::ManagementMode mode);

// A locked desktop client may not use the server.
void dbUsersSetClientLock(const ZT::DatabaseConnectionPtr& connection,
                          const std::vector<ucgid_t>& ids, bool isLocked);

void dbObjectsChangeItemOriginalID(const ZT::DatabaseConnectionPtr& connection, ucgid_t id,
                                   ucgid_t originalId);
void dbObjectsChangeNameAndType(const ZT::DatabaseConnectionPtr& connection, ucgid_t id,
                                const QString& name, int type);

// Forgets all that the client has reported about its filesets.
void dbUsersStatusDeleteAllClientRecords(const ZT::DatabaseConnectionPtr& connection, ucgid_t id);
