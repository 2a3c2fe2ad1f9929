// What has been read from the directory servers, and its way into the tree. The servers themselves
// are part of the preferences.
#pragma once

#include "adminserver/admin_request.h"

void getLDAPExtract(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void scheduleLdapExtract(ZT::AdminRequestData& request,
                         const ZT::DatabaseConnectionPtr& connection);
// The server asks itself for this every few seconds. Events that it can't serve now stay.
void adminImportLDAPAndRemoveTriggers(ZT::AdminRequestData& request,
                                      const ZT::DatabaseConnectionPtr& connection);
