// The server's preferences, the directory servers among them.
#pragma once

#include "adminserver/admin_request.h"

void getPreferences(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
// Of somebody who may only enrol devices, only the settings for that are taken.
void adminSetPreferences(ZT::AdminRequestData& request,
                         const ZT::DatabaseConnectionPtr& connection);
