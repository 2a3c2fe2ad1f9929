// What the inventory service is told of a client that it doesn't know yet, or by another id.
#pragma once

#include "admindb/clients/client_context.h"
#include "admindb/clients/items.h"

// `deviceId` is empty for a device that nobody has heard of yet.
PendingClients::Client inventoryRecord(const DB_UserCloneGroupItem& item, const QString& deviceId,
                                       ZTIClient::EnrollmentState enrollment);
