// What a request has to pass before it is handled.
#include "admindb/locks.h"
#include "adminserver/request_table.h"
#include "rest/restriction_manager.h"
#include "runtime/log.h"

namespace {

// Null until setModelLocks() has been called, and not owned here: the manager has to outlive the
// requests.
const RestrictionManager* modelLocks = nullptr;

bool isModelHeldByOther(const QString& sessionKeyHash)
{
    if (!modelLocks)
        return false;
    const QJsonObject record = modelLocks->lockRecordOf(kModelRevertKey);
    // Without a record, or with one that names no owner, these lookups end in an empty string,
    // which counts as nobody holding the model.
    const QString owner = record["owner"].toObject()["session_key_hash"].toString();
    return !owner.isEmpty() && owner != sessionKeyHash;
}

} // namespace

void setModelLocks(const RestrictionManager* locks)
{
    modelLocks = locks;
}

namespace ZT {

bool AdminRequestData::hasValidSession() const
{
    const AdminRequestKind& kind = adminRequestKind(code());
    // A request without a socket needs neither session nor permission; isRequestPermitted() lets
    // it through likewise.
    if (!m_socket || kind.has(AdminRequestKind::NeedsNoSession))
        return true;
    if (kind.has(AdminRequestKind::BeginsSession))
        return !request.adminkeyvalue().empty();
    return !session.isEmpty();
}

bool AdminRequestData::isRequestPermitted() const
{
    const AdminRequestKind& kind = adminRequestKind(code());
    if (!m_socket || kind.isBeforeLogon())
        return true;
    if (!session.imagingUser)
        return kind.permission.isGivenTo(session, request);
    if (!kind.has(AdminRequestKind::ForImagingUsers))
        logMessage(kLogFatal, "An Imaging User had an unauthorized request type: %1", codeName());
    return kind.has(AdminRequestKind::ForImagingUsers);
}

bool AdminRequestData::checkModelLock(const DatabaseConnectionPtr& connection) const
{
    logMessage(kLogTrace, "[%1,%2] Right up front.", codeName(), adminLabel());
    const unsigned flags = DatabaseConnection::TryLock | DatabaseConnection::SharedLock;
    // Kinds that don't share the model lock pass without touching the connection, which is empty
    // for uploads. For the rest the lock is tried without waiting, and only then is the record
    // read: the session that owns the revert still gets its own requests through. The lock lasts
    // as long as the caller's transaction.
    if (!adminRequestKind(code()).has(AdminRequestKind::SharesModelLock) ||
        (connection->advisoryTransactionLock(kModelLock, flags) &&
         !isModelHeldByOther(session.sessionKeyHash))) {
        logMessage(kLogTrace,
                   "[%1,%2] Starting to process request. Read-only request or model update not in "
                   "progress",
                   codeName(), adminLabel());
        return true;
    }
    logMessage(kLogDebug, "[%1,%2] Failed to process request. Model update or revert in progress",
               codeName(), adminLabel());
    return false;
}

} // namespace ZT
