// The rows in which administrators find computers that have logged on without being clients. There
// is one for each name. A machine that logs on under ever new names has a hundred at most: then it
// takes the one that was seen longest ago.
#pragma once

#include "admindb/clients/client_report.h"
#include "runtime/db/connection.h"

#include <span>

// Finds the row of each; 0 for one that gets a new row. No two may have the same name.
void dbFindNewcomerRows(const ZT::DatabaseConnectionPtr& connection,
                        std::span<ClientLogon* const> newcomers);

// Writes what they have reported, and notes the new rows.
void dbWriteNewcomers(const ZT::DatabaseConnectionPtr& connection,
                      std::span<ClientLogon* const> newcomers);
