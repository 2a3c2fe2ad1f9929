// The logs of the two server processes, and the audit trail.
#pragma once

#include "adminserver/admin_request.h"

void getLogFile(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void getAuditLogFile(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void getAuditLogFileDates(ZT::AdminRequestData& request,
                          const ZT::DatabaseConnectionPtr& connection);
