// What a client or a smart group gets, and what is to be imaged: the downloads that are answered
// from memory.
#pragma once

#include "clientserver/request_channel.h"

// By the request's sub-type; false for one that names a file.
bool ZTServerHandleManifestDownload(const BoosterRequest& request, RequestChannel& channel);
