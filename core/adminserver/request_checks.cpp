// What a request has to pass before it is handled.
#include "admindb/locks.h"
#include "adminserver/request_table.h"
#include "inventory/ZTIClient.h"
#include "rest/restriction_manager.h"
#include "runtime/log.h"
#include "runtime/names/permission_keys.h"

namespace {

const RestrictionManager* modelLocks = nullptr;

bool isModelHeldByOther(const QString& sessionKeyHash)
{
    if (!modelLocks)
        return false;
    const QJsonObject record = modelLocks->lockRecordOf(kModelRevertKey);
    const QString owner = record["owner"].toObject()["session_key_hash"].toString();
    return !owner.isEmpty() && owner != sessionKeyHash;
}

bool mayChangeState(const AdminRecord& session, quint64 storedState)
{
    if (!session.mayUse(permission_keys::kClientsModify))
        return false;
    const ZTIClient::State state = ucgStateFromDbValue(int(storedState));
    const bool isTracking =
        state == ZTIClient::State::Missing || state == ZTIClient::State::Tracked;
    return !isTracking || session.mayUse(permission_keys::kClientsTurnTrackingOnOff);
}

} // namespace

void setModelLocks(const RestrictionManager* locks)
{
    modelLocks = locks;
}

namespace ZT {

bool AdminRequestData::hasValidSession() const
{
    if (!m_socket || code() == gpb_server::ZTS_ADMIN_REQUEST_PRE_LOGON_INFO)
        return true;
    if (code() == gpb_server::ZTS_ADMIN_REQUEST_LOGON)
        return !request.adminkeyvalue().empty();
    return !session.isEmpty();
}

bool AdminRequestData::isRequestPermitted() const
{
    if (!m_socket || code() == gpb_server::ZTS_ADMIN_REQUEST_PRE_LOGON_INFO ||
        code() == gpb_server::ZTS_ADMIN_REQUEST_LOGON)
        return true;
    const AdminRequestKind& kind = adminRequestKind(code());
    if (session.imagingUser) {
        if (!kind.isForImagingUsers())
            logMessage(kLogFatal, "An Imaging User had an unauthorized request type: %1",
                       codeName());
        return kind.isForImagingUsers();
    }
    switch (code()) {
    case gpb_server::ZTS_ADMIN_SET_PREFERENCES:
        return session.mayUse(permission_keys::kGeneralChangePreferences) ||
               session.mayUse(permission_keys::kClientsManageAutomaticEnrollment);
    case gpb_server::ZTS_UCG_BATCH_CHANGE_STATE:
        return mayChangeState(session, request.datafield1());
    // Whoever may only change the items could lift their own level.
    case gpb_server::ZTS_USERADMIN_SET_FILESETS_GROUPS_PERMISSION:
        return session.mayUse(kind.permission) &&
               session.mayUse(permission_keys::kFilesetsSetPermissions);
    case gpb_server::ZTS_USERADMIN_SET_CLIENTS_GROUP_PERMISSION:
        return session.mayUse(kind.permission) &&
               session.mayUse(permission_keys::kClientsSetPermissions);
    default:
        return kind.permission.isEmpty() || session.mayUse(kind.permission);
    }
}

bool AdminRequestData::needsModelLock() const
{
    switch (code()) {
    case gpb_server::ZTS_ADMIN_REQUEST_LOGON:
    case gpb_server::ZTS_SEND_FILEFORK_DATA: // an upload goes on while the model is updated
        return false;
    case gpb_server::ZTS_ADD_AUTO_ENROLL_EVAL_SMART_GROUPS:
    case gpb_server::ZTS_MERGE_AUTO_UPDATES_FROM_LDAP:
        return true;
    default:
        return adminRequestKind(code()).isChange();
    }
}

bool AdminRequestData::checkModelLock(const DatabaseConnectionPtr& connection) const
{
    logMessage(kLogTrace, "[%1,%2] Right up front.", codeName(), adminLabel());
    const unsigned flags = DatabaseConnection::TryLock | DatabaseConnection::SharedLock;
    if (!needsModelLock() || (connection->advisoryTransactionLock(kModelLock, flags) &&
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
