// The server's preferences.
#pragma once

#include "adminserver/admin_request.h"

void getPreferences(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
