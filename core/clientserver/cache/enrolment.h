// What becomes of computers that have tried to log on without being clients. A new one gets a row
// in which administrators find it, and joins the model at once where the preferences say so. One
// that resembles a client gets such a row too, as a conflict.
#pragma once

#include "clientserver/cache/cycle.h"
#include "clientserver/cache/newcomers.h"

class ServerDBCache;

// Inside the cycle's transaction; nobody is told anything before its commit. `clients` are those of
// the model at this moment, and get those that join it. A device that the database refuses is
// logged and dropped.
void handleNewClients(const ZT::DatabaseConnectionPtr& connection, CachedClients& clients,
                      const std::vector<Newcomer>& newcomers, ServerDBCache& cache, Cycle& cycle);
