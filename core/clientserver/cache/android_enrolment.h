// Announced Android devices become clients, each as the item that it has, or as a new one.
#pragma once

#include "clientserver/cache/cycle.h"
#include "runtime/ids.h"

class ServerDBCache;

// As many as one cycle has time for. Inside its transaction, which holds kNewClientsLock; nobody is
// told anything before the commit. Who is refused stands in the log, and waits for the next
// announcement.
void enrolAndroidDevices(const ZT::DatabaseConnectionPtr& connection, ucgid_t group,
                         ServerDBCache& cache, Cycle& cycle);
