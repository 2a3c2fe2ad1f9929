// The administrators' levels on items hold for what they change.
#include "adminserver/admin_request.h"
#include "runtime/log.h"

void ZT::AdminRequestData::requireLevel(const DatabaseConnectionPtr& connection,
                                        const std::vector<ObjectKey>& items, int level)
{
    if (session.isEmpty()) // the server's own request
        return;
    const int highest = dbHighestAdminLevel(connection, items, session.userIds);
    if (highest <= level)
        return;
    logMessage(kLogInfo, "[%1,%2] Refused: level %3 on an item that needs %4 or less", codeName(),
               adminLabel(), highest, level);
    reply.set_datafield1(quint64(code()));
    m_isAnswerSuppressed = false; // the handler has sent nothing yet
    throw RequestFailure(admin_result::kPermissionDenied);
}
