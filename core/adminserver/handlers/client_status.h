// What is known of clients: their last contact, and how far their filesets have come.
#pragma once

#include "adminserver/admin_request.h"

void getAllClientStats(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
// Of one client; the short form of the request leaves the filesets out.
void getUserStats(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
