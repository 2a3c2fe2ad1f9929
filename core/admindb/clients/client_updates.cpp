#include "admindb/clients/client_updates.h"

#include "runtime/db/query.h"
#include "runtime/values.h"

#include <algorithm>
#include <limits>

namespace {

quint32 addressNumber(const QHostAddress& address)
{
    return address.toIPv4Address(); // 0 for any other kind
}

} // namespace

void dbUserUpdateStatusForPrimaryKey(const ZT::DatabaseConnectionPtr& connection, quint32 id,
                                     bool hasItem, ucgid_t ucgId, const QHostAddress& address,
                                     quint8 platform, quint64 freeRootSpace, int newUserFlag,
                                     const QString& machineId)
{
    if (platform == 0) {
        logMessage(kLogFatal, "%1: could not update client pk=%2, clientPlatform is empty",
                   __func__, id);
        return;
    }
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection,
                QLatin1String("UPDATE admin.user SET last_connected = ?, ip_address = ?, "
                              "platform = ?, free_root_space = ?, new_user_flag = ?, "
                              "unique_machine_id = ?") +
                    QLatin1String(hasItem ? ", ucg_id = ? WHERE id = ?" : " WHERE id = ?"));
            // A number that the column can't hold would fail the whole batch that this belongs to.
            constexpr quint64 kLargest = std::numeric_limits<qint64>::max();
            query.bindValues(QDateTime::currentSecsSinceEpoch(), addressNumber(address),
                             QString(QChar(platform)), std::min(freeRootSpace, kLargest),
                             newUserFlag, machineId.isEmpty() ? QVariant() : QVariant(machineId));
            if (hasItem)
                query.addBindValue(nullableIdVariant(ucgId));
            query.addBindValue(id);
            query.exec();
        },
        "[%1]: unable to perform user status update for client update, reason = %2", __func__);
}

void dbUsersTableUpdateClientModelNumber(const ZT::DatabaseConnectionPtr& connection, ucgid_t ucgId,
                                         quint32 modelVersion, const QHostAddress& address)
{
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(connection,
                                    "UPDATE admin.user SET ip_address = ?, model_version = ?, "
                                    "last_connected = ? WHERE ucg_id = ?");
            query.bindValues(addressNumber(address), modelVersion,
                             QDateTime::currentSecsSinceEpoch(), nullableIdVariant(ucgId));
            query.exec();
        },
        "%1: unable to update admin.user %2, reason = %3", __func__, ucgId);
}

void dbUsersResetInventoryFlag(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery(connection)
                .execDirect("UPDATE admin.user SET needs_inventory_client = 1");
        },
        "[%1]: Error resetting inventory flag, reason = %2", __func__);
}

void dbGenericClientUpdateLastConnectedToZtxServer(const ZT::DatabaseConnectionPtr& connection,
                                                   qint64 since)
{
    ZT::logFailure(
        [&] {
            // The web application updates these rows as well: locking them in a fixed order first
            // keeps the two from blocking each other.
            ZT::DatabaseQuery query(
                connection,
                "WITH rows_to_update AS MATERIALIZED ("
                "  SELECT ggc.id AS generic_client_id,"
                "         to_timestamp(u.last_connected) AS last_connected_to_ztxserver"
                "  FROM admin.user u"
                "  JOIN public.generic_genericclient ggc ON ggc.zephtor_id = u.ucg_id"
                "  WHERE u.last_connected >= ?"
                "  ORDER BY ggc.id FOR UPDATE OF ggc) "
                "UPDATE public.generic_genericclient ggc "
                "SET last_connected_to_ztxserver = rows_to_update.last_connected_to_ztxserver "
                "FROM rows_to_update WHERE ggc.id = generic_client_id");
            query.addBindValue(since);
            query.exec();
        },
        "%1: unable to update public.generic_genericclient, reason = %2", __func__);
}
