/*
 * Queues a restart of the web services or of Grafana as a deferred action, whose outcome becomes
 * the result in the request's reply.
 */
#include "adminserver/handlers/services.h"

#include "adminserver/service_restarts.h"

void restartWebServicesLater(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr&)
{
    request.addDeferredAction([&request] { request.reply.set_result(restartWebServices()); });
}

void restartGrafanaServiceLater(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr&)
{
    request.addDeferredAction([&request] { request.reply.set_result(restartGrafanaService()); });
}
