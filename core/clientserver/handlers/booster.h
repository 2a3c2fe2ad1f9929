// What boosters ask for themselves. They keep one connection open for all requests they pass on.
#pragma once

#include "clientserver/request_channel.h"

bool ZTBServerSessionInit(const BoosterRequest& request, RequestChannel& channel);
bool ZTBHandleHeartbeat(const BoosterRequest& request, RequestChannel& channel);
bool ZTBHandleBoosterStatus(const BoosterRequest& request, RequestChannel& channel);
bool ZTServerHandleBoosterPrefs(const BoosterRequest& request, RequestChannel& channel);
