// Brings the rows that the client server reads into line with what administrators have changed:
// clients, mobile devices, the rules of smart groups, and the settings for new devices.
#pragma once

#include "runtime/db/connection.h"

void publishTables(const ZT::DatabaseConnectionPtr& connection);
