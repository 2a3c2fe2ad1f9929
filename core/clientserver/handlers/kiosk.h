// What every client may know: the kiosk's categories and how often its filesets were installed.
#pragma once

#include "clientserver/request_channel.h"

bool ZTServerHandleKioskCategories(const BoosterRequest& request, RequestChannel& channel);
bool ZTServerHandleKioskFilesetInfo(const BoosterRequest& request, RequestChannel& channel);

// A client reports which updates its system offers. Nothing is made of that, but it waits for an
// answer.
bool ZTServerHandleSoftwareUpdateList(const BoosterRequest& request, RequestChannel& channel);
