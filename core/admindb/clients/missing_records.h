// Phones and tablets that the inventory service has no record of: the process that added them ended
// before it could tell. Computers make up for that when they log on.
#pragma once

#include "admindb/clients/client_context.h"

PendingClients dbDevicesWithoutRecord(const ZT::DatabaseConnectionPtr& connection);
