// What a console asks first.
#pragma once

#include "adminserver/admin_request.h"

void answerPreLogin(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
void adminLogon(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection);
