// A device says who it is and learns whether it is a client of ours, and where the services are.
#pragma once

#include "clientserver/request_channel.h"

// Throws WrongSender when the device isn't the client that it names.
bool ZTServerHandleLogon(const BoosterRequest& request, RequestChannel& channel);
// From a machine that was started into the imaging system: it is always welcome.
bool ZTServerHandleImagingLogon(const BoosterRequest& request, RequestChannel& channel);
