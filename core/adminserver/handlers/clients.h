// The requests that list the clients' tree and change its items. admin_request.h tells what a
// handler is.
#pragma once

#include "adminserver/admin_request.h"

// Answers the number of items in field 1.
void getAllUsersGroupsAndClones(ZT::AdminRequestData& request,
                                const ZT::DatabaseConnectionPtr& connection);

// Field 1 is the new value as it is stored. Archiving also locks a client, until it is restored.
void batchChangeState(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void batchChangeManagementMode(ZT::AdminRequestData& request,
                               const ZT::DatabaseConnectionPtr& connection);

// Leaves out what is no computer; a request that names nothing else is refused.
void lockUnlockClients(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);

// Marks the client of field 1, or with field 2 at 0 takes the mark away. Only one can have it.
void remoteWipe(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);

// Of the client of field 1.
void clearFilesetStatusForClient(ZT::AdminRequestData& request,
                                 const ZT::DatabaseConnectionPtr& connection);
