/*
 * Reverts the content model to its committed state, and searches a fileset's revision for text.
 * The revert has two stages: the handler checks for foreign locks and announces the start, then a
 * deferred action calls the web application and tells the other parts of the server. The search
 * runs directly and answers with a list of object keys.
 */
#include "adminserver/handlers/model.h"

#include "admindb/content/content_search.h"
#include "adminserver/handlers/toolkit.h"
#include "adminserver/model_revert.h"
#include "messaging/change_data_manager.h"
#include "rest/clients.h"
#include "rest/restriction_manager.h"
#include "runtime/log.h"
#include "runtime/names/nats_subjects.h"
#include "server/application.h"

using namespace admin_result;

namespace {

constexpr int kHttpConflict = 409;

// Without a transaction: the web application waits for the model's lock, which ours shares.
void revert(ZT::AdminRequestData& request)
{
    // Now, since the queue is emptied below.
    ChangeDataManager::instance().flush();
    logMessage(kLogInfo, "Reverting Model...DB revert to Committed...");
    const auto [isForced] = fieldsOf<bool>(request);
    const NetworkReply reply = revertModel(isForced);
    // Status 409 gets a result of its own, so a revert that is already running isn't reported as a
    // database error. It must be tested before the general failure.
    if (reply.status == kHttpConflict)
        throw ZT::RequestFailure(kRevertRunning);
    if (reply.failed()) {
        logMessage(kLogFatal, "[adminRevertModel] Exception during revert model");
        throw ZT::DatabaseTextException(
            fillText("Error while reverting to committed copy: %1", reply.toString()));
    }
    logMessage(kLogInfo, "DB reverted to Committed...");
    // Reached only after success. A failed revert throws above, so nothing is published and the
    // queue isn't cleared.
    ZTServerApplication::instance()->publishJson({}, nats_subjects::kServerRevertModel);
    ChangeDataManager::instance().clearQueue();
}

} // namespace

void adminRevertModel(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr&)
{
    // Checked before anything is announced: a refused revert sends no start packet and defers no
    // work.
    if (ZTServerApplication::instance()->restrictionManager().isLockedByOtherSession(
            request.session.sessionKeyHash)) {
        logMessage(kLogInfo,
                   "Unable to perform model revert because other users have locks in place");
        throw ZT::RequestFailure(kLockFailed);
    }
    request.reply.set_result(kDone);
    request.addChangePacket(request.makeChangePacket(gpb_server::ZTS_ADMIN_REVERT_MODEL_STARTED));
    // The lambda holds the request by reference, so the request must live until the deferred
    // actions have run.
    request.addDeferredAction([&request] { revert(request); });
}

void textSearch(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [keyType, revisionId, places] = fieldsOf<quint64, quint32, quint32>(request);
    gpb_server::NameComment text;
    // Only filesets can be searched; another key type is refused even if its message is readable.
    if (keyType != KeyType::Fileset || !request.parseRequestMessage(text))
        throw ZT::RequestFailure(kIllegalRequest);
    gpb_server::ObjectKeyList list;
    // Without a match the loop adds nothing, and the console gets an empty list, not an error.
    for (const ObjectKey& found :
         searchRevision(connection, revisionId, toText(text.name()), places)) {
        gpb_server::ObjectKey& key = *list.add_objectkeys();
        key.set_objecttype(found.type);
        key.set_objectid(found.id);
    }
    request.setReplyMessage(list);
}
