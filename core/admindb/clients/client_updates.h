// Writes what desktop clients report back to their rows.
#pragma once

#include "admindb/clients/client_report.h"
#include "runtime/db/connection.h"

#include <span>

// Clients of the model have logged on. Without a platform nothing is written: the report was no
// good. A row that belongs to another id or another machine by now stays as it is: since the logon
// its client was removed and added again, or given to another computer.
void dbUsersUpdateLogons(const ZT::DatabaseConnectionPtr& connection,
                         std::span<const ClientLogon* const> logons);

// A client has been here, with this version of the model.
struct ClientCheckIn {
    ucgid_t ucgId = 0;
    quint32 modelVersion = 0;
    quint32 address = 0; // IPv4; 0 for any other kind
};
void dbUsersTableUpdateClientModelNumber(const ZT::DatabaseConnectionPtr& connection,
                                         std::span<const ClientCheckIn> checkIns);

// Makes every client create its record in the inventory service anew.
void dbUsersResetInventoryFlag(const ZT::DatabaseConnectionPtr& connection);
// These have their record.
void dbUsersClearInventoryFlag(const ZT::DatabaseConnectionPtr& connection,
                               const std::vector<ucgid_t>& clients);

// Tells the web application when clients were last here; `since` in seconds since 1970.
void dbGenericClientUpdateLastConnectedToZtxServer(const ZT::DatabaseConnectionPtr& connection,
                                                   qint64 since);
