// What the server tells of itself.
#pragma once

#include "adminserver/admin_request.h"

void getServerStatus(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
