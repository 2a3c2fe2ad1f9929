// The size of a fork or a container, for those who ask before they download.
#pragma once

#include "clientserver/request_channel.h"

bool ZTServerHandleFileInfoRequest(const BoosterRequest& request, RequestChannel& channel);
