// Restarts of the services beside the server. They wait until the request's transaction has ended,
// so that they never keep the model from being updated.
#pragma once

#include "adminserver/admin_request.h"

void restartWebServicesLater(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection);
void restartGrafanaServiceLater(ZT::AdminRequestData& request,
                                const ZT::DatabaseConnectionPtr& connection);
