#include "adminserver/handlers/status.h"

#include "adminserver/answer_blocks.h"

void getServerStatus(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    gpb_server::ServerStatus status;
    fillServerStatus(connection, status);
    request.reply.set_result(admin_result::kDone);
    request.setReplyMessage(status);
}
