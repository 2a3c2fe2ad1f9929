// What becomes of devices that have tried to log on without being clients, or were announced. A new
// one gets a row in which administrators find it, and joins the model at once where the preferences
// say so. One that resembles a client gets such a row too, as a conflict.
#pragma once

#include "admindb/clients/client_report.h"
#include "clientserver/cache/cycle.h"

class ServerDBCache;

// Inside the cycle's transaction; nobody is told anything before its commit. A device that the
// database refuses is logged and dropped.
void handleNewClients(const ZT::DatabaseConnectionPtr& connection,
                      const std::unordered_map<QString, ClientReport>& newcomers,
                      ServerDBCache& cache, Cycle& cycle);
