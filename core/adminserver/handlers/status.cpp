/*
 * Answers with the server's current status and, on the way, brings the client count metrics up to
 * date from the database.
 */
#include "adminserver/handlers/status.h"

#include "adminserver/admin_metrics.h"
#include "adminserver/answer_blocks.h"

void getServerStatus(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    gpb_server::ServerStatus status;
    fillServerStatus(status);
    updateClientCountMetrics(connection);
    request.reply.set_result(admin_result::kDone);
    request.setReplyMessage(status);
}
