// A client checks in: it tells its model and address, and learns what has changed for it.
#pragma once

#include "clientserver/request_channel.h"

// No answer for a client that isn't known: that makes it log on again.
bool ZTServerHandleTickle(const BoosterRequest& request, RequestChannel& channel);
