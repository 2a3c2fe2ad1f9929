// Serves the store's files to devices and boosters, each request on a worker thread and a
// connection of its own: one fork or container, all files of a list, or the properties of
// revisions. What goes wrong ends that connection and nothing else.
#pragma once

#include "transport/worker_pool.h"

// On the main thread, before the listeners open.
void serveDownloads();

void workerThreadProcessRequest(ServerWorkItemNetwork& item);

// Those that a worker has taken since the start of the process.
quint32 takenDownloadCount();
