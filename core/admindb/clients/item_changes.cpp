#include "admindb/clients/item_changes.h"

#include "admindb/locks.h"
#include "runtime/db/query.h"
#include "runtime/values.h"

namespace {

// `statement` names :ids and :value.
int update(const ZT::DatabaseConnectionPtr& connection, decltype(lockItemRows)& lockRows,
           const char* statement, const std::vector<ucgid_t>& ids, qint64 value,
           const char* failure, const char* function)
{
    if (ids.empty())
        return 0;
    return ZT::logFailure(
        [&] {
            const std::vector<qint64> rows(ids.begin(), ids.end());
            lockRows(connection, rows);
            ZT::DatabaseQuery query(connection, statement);
            query.bindValue(":ids", ZT::idArray(rows));
            query.bindValue(":value", value);
            query.exec();
            return query.numRowsAffected();
        },
        "[%1]: unable to %2, reason = %3", function, failure);
}

} // namespace

int dbObjectsSetFlags(const ZT::DatabaseConnectionPtr& connection, const std::vector<ucgid_t>& ids,
                      quint32 flags)
{
    return update(connection, lockItemRows,
                  "UPDATE admin.user_clone_group SET flags = :value WHERE id = ANY(:ids::bigint[])",
                  ids, flags, "change user_clone_group flags", __func__);
}

int dbObjectsAddFlags(const ZT::DatabaseConnectionPtr& connection, const std::vector<ucgid_t>& ids,
                      quint32 bits)
{
    return update(connection, lockItemRows,
                  "UPDATE admin.user_clone_group SET flags = flags | :value "
                  "WHERE id = ANY(:ids::bigint[]) AND (flags & :value) <> :value",
                  ids, bits, "change user_clone_group flags", __func__);
}

int dbObjectsClearFlags(const ZT::DatabaseConnectionPtr& connection,
                        const std::vector<ucgid_t>& ids, quint32 bits)
{
    return update(connection, lockItemRows,
                  "UPDATE admin.user_clone_group SET flags = flags - (flags & :value) "
                  "WHERE id = ANY(:ids::bigint[]) AND (flags & :value) <> 0",
                  ids, bits, "clear user_clone_group flags", __func__);
}

int dbObjectsSetState(const ZT::DatabaseConnectionPtr& connection, const std::vector<ucgid_t>& ids,
                      ZTIClient::State state)
{
    return update(connection, lockItemRows,
                  "UPDATE admin.user_clone_group SET state = :value WHERE id = ANY(:ids::bigint[])",
                  ids, ucgStateToDbValue(state), "change user_clone_group state", __func__);
}

int dbObjectsSetManagementMode(const ZT::DatabaseConnectionPtr& connection,
                               const std::vector<ucgid_t>& ids, ZTIClient::ManagementMode mode)
{
    return update(connection, lockItemRows,
                  "UPDATE admin.user_clone_group SET management_mode = :value "
                  "WHERE id = ANY(:ids::bigint[])",
                  ids, ZTIClient::managementModeToInt(mode),
                  "change user_clone_group management_mode", __func__);
}

void dbUsersSetClientLock(const ZT::DatabaseConnectionPtr& connection,
                          const std::vector<ucgid_t>& ids, bool isLocked)
{
    update(connection, lockClientRows,
           "UPDATE admin.user SET status = :value WHERE ucg_id = ANY(:ids::bigint[])", ids,
           isLocked, "update admin.user", __func__);
}

void dbObjectsChangeItemOriginalID(const ZT::DatabaseConnectionPtr& connection, ucgid_t id,
                                   ucgid_t originalId)
{
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection, "UPDATE admin.user_clone_group SET original_id = ? WHERE id = ?");
            query.bindValues(nullableIdVariant(originalId), id);
            query.exec();
        },
        "%1: unable to change user_clone_group item %2 to have original_id %3, reason = %4",
        __func__, id, originalId);
}

void dbObjectsChangeNameAndType(const ZT::DatabaseConnectionPtr& connection, ucgid_t id,
                                const QString& name, int type)
{
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection, "UPDATE admin.user_clone_group SET name = ?, type = ? WHERE id = ?");
            query.bindValues(name, type, id);
            query.exec();
        },
        "%1: unable to change user_clone_group item %2 to have name %3 and type %4, reason = %5",
        __func__, id, name, type);
}

void dbUsersStatusDeleteAllClientRecords(const ZT::DatabaseConnectionPtr& connection, ucgid_t id)
{
    ZT::logFailure(
        [&] {
            // In the order in which a cycle locks them.
            ZT::DatabaseQuery query(connection,
                                    "DELETE FROM admin.user_status WHERE id = ANY(ARRAY("
                                    "SELECT id FROM admin.user_status WHERE user_id = ? "
                                    "ORDER BY id FOR UPDATE))");
            query.addBindValue(qint64(id));
            query.exec();
        },
        "%1: unable to delete records for client %2, reason = %3", __func__, id);
}
