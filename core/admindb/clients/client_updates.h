// Writes what desktop clients report back to their rows.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <QHostAddress>

// A client has logged on again. `ucgId` is written when it `hasItem`. Without a platform nothing is
// written at all: the report was no good.
void dbUserUpdateStatusForPrimaryKey(const ZT::DatabaseConnectionPtr& connection, quint32 id,
                                     bool hasItem, ucgid_t ucgId, const QHostAddress& address,
                                     quint8 platform, quint64 freeRootSpace, int newUserFlag,
                                     const QString& machineId);

// A client has received this version of the model.
void dbUsersTableUpdateClientModelNumber(const ZT::DatabaseConnectionPtr& connection, ucgid_t ucgId,
                                         quint32 modelVersion, const QHostAddress& address);

// Makes every client create its record in the inventory service anew.
void dbUsersResetInventoryFlag(const ZT::DatabaseConnectionPtr& connection);

// Tells the web application when clients were last here; `since` in seconds since 1970.
void dbGenericClientUpdateLastConnectedToZtxServer(const ZT::DatabaseConnectionPtr& connection,
                                                   qint64 since);
