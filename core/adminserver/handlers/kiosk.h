// The categories in which the kiosk shows its filesets.
#pragma once

#include "adminserver/admin_request.h"

void listAllKioskCategories(ZT::AdminRequestData& request,
                            const ZT::DatabaseConnectionPtr& connection);
void setKioskCategories(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
