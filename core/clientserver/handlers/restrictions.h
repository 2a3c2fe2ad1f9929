// The payloads of all policies that apply to a client, by itself or through its smart groups. All
// or nothing: a device takes a restriction that is missing in the answer as lifted.
#pragma once

#include "clientserver/request_channel.h"

bool ZTServerGetRestrictions(const BoosterRequest& request, RequestChannel& channel);
