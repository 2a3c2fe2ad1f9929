// The handlers that request_table.cpp names; admin_request.h tells what a handler is.
#pragma once

#include "adminserver/admin_request.h"

// logon.cpp
void answerPreLogin(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void adminLogon(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);

// preferences.cpp
void getPreferences(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);

// status.cpp
void getServerStatus(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
