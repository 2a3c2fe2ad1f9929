// Clients report how far their filesets are. The next cycle writes that to the database.
#pragma once

#include "clientserver/request_channel.h"

// Of older clients, all in the header's words: one status, the wish to reinstall a fileset, or the
// client's model number. The last is answered with the reinstalls that wait.
bool ZTServerHandleOldStatus(const BoosterRequest& request, RequestChannel& channel);
// One status.
bool ZTServerHandleFilesetStatus(const BoosterRequest& request, RequestChannel& channel);
// All that the client holds.
bool ZTServerHandleFullStatus(const BoosterRequest& request, RequestChannel& channel);

// For a line in the log now and then. Tickles count as well.
void countStatusPackets(quint64 count);
