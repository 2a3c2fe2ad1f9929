// The administrators' levels on items.
#pragma once

#include "adminserver/admin_request.h"

void adminSetAdminItemPermissions(ZT::AdminRequestData& request,
                                  const ZT::DatabaseConnectionPtr& connection);
void batchGetItemPermissions(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection);
