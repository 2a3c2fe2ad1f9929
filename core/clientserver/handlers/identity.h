// A device tells the accounts of its users, and learns which smart groups it is in.
#pragma once

#include "clientserver/request_channel.h"

bool ZTServerHandleIdentity(const BoosterRequest& request, RequestChannel& channel);
