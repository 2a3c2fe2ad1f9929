#include "admindb/clients/client_updates.h"

#include "admindb/locks.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "runtime/values.h"

#include <algorithm>
#include <limits>

namespace {

quint32 addressNumber(const QHostAddress& address)
{
    return address.toIPv4Address(); // 0 for any other kind
}

// A number that the column can't hold would fail the whole batch that it belongs to.
quint64 storableSpace(quint64 freeRootSpace)
{
    return std::min<quint64>(freeRootSpace, std::numeric_limits<qint64>::max());
}

bool hasPlatform(quint32 id, quint8 platform)
{
    if (platform == 0)
        logMessage(kLogFatal, "%1: could not update client pk=%2, clientPlatform is empty",
                   "dbUserUpdateStatusForPrimaryKey", id);
    return platform != 0;
}

} // namespace

void dbUsersUpdateLogons(const ZT::DatabaseConnectionPtr& connection,
                         std::span<const ClientLogon* const> logons)
{
    std::vector<quint64> rows, ids, addresses, freeSpaces;
    QStringList platforms, machineIds;
    for (const ClientLogon* logon : logons) {
        const auto& [ucgId, row, report] = *logon;
        if (!hasPlatform(row, report.platform))
            continue;
        rows.push_back(row);
        ids.push_back(ucgId);
        addresses.push_back(addressNumber(report.address));
        freeSpaces.push_back(storableSpace(report.freeRootSpace));
        platforms.append(QChar(report.platform));
        machineIds.append(report.machineId);
    }
    ZT::DatabaseQuery query(
        connection,
        "UPDATE admin.user u SET last_connected = ?, "
        "ip_address = COALESCE(NULLIF(v.address, 0), u.ip_address), platform = v.platform, "
        "free_root_space = v.free_space, unique_machine_id = NULLIF(v.machine_id, '') "
        "FROM unnest(?::bigint[], ?::bigint[], ?::bigint[], ?::bigint[], ?::text[], ?::text[]) "
        "AS v(id, ucg_id, address, free_space, platform, machine_id) "
        "WHERE u.id = v.id AND u.ucg_id = v.ucg_id AND u.new_user_flag = 0 "
        "AND coalesce(u.unique_machine_id, '') IN ('', v.machine_id)");
    query.bindValues(QDateTime::currentSecsSinceEpoch(), ZT::idArray(rows), ZT::idArray(ids),
                     ZT::idArray(addresses), ZT::idArray(freeSpaces), ZT::textArray(platforms),
                     ZT::textArray(machineIds));
    ZT::logFailure([&] { query.exec(); },
                   "[%1]: unable to perform user status update for client update, reason = %2",
                   __func__);
}

void dbUsersTableUpdateClientModelNumber(const ZT::DatabaseConnectionPtr& connection,
                                         std::span<const ClientCheckIn> checkIns)
{
    std::vector<qint64> ids; // one beyond the column's range turns negative, and matches nothing
    std::vector<quint32> versions, addresses;
    for (const ClientCheckIn& checkIn : checkIns) {
        ids.push_back(qint64(checkIn.ucgId));
        versions.push_back(checkIn.modelVersion);
        addresses.push_back(checkIn.address);
    }
    ZT::DatabaseQuery query(
        connection,
        "UPDATE admin.user u SET last_connected = ?, "
        "ip_address = COALESCE(NULLIF(v.address, 0), u.ip_address), model_version = v.version "
        "FROM unnest(?::bigint[], ?::bigint[], ?::bigint[]) AS v(ucg_id, version, address) "
        "WHERE u.ucg_id = v.ucg_id");
    query.bindValues(QDateTime::currentSecsSinceEpoch(), ZT::idArray(ids), ZT::idArray(versions),
                     ZT::idArray(addresses));
    ZT::logFailure([&] { query.exec(); }, "%1: unable to update admin.user %2, reason = %3",
                   __func__, fillText("(%1 clients)", ids.size()));
}

void dbUsersResetInventoryFlag(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::logFailure(
        [&] {
            // All rows, also of those who wait; in the order of `lockClientRows`.
            ZT::DatabaseQuery(connection)
                .execDirect("WITH rows AS MATERIALIZED ("
                            "  SELECT id FROM admin.user ORDER BY ucg_id, id FOR NO KEY UPDATE) "
                            "UPDATE admin.user u SET needs_inventory_client = 1 "
                            "FROM rows WHERE u.id = rows.id");
        },
        "[%1]: Error resetting inventory flag, reason = %2", __func__);
}

void dbUsersClearInventoryFlag(const ZT::DatabaseConnectionPtr& connection,
                               const std::vector<ucgid_t>& clients)
{
    if (clients.empty())
        return;
    ZT::logFailure(
        [&] {
            const std::vector<qint64> ids(clients.begin(), clients.end());
            ZT::DatabaseTransaction transaction(QStringLiteral("inventory records"), connection);
            lockClientRows(connection, ids);
            ZT::DatabaseQuery query(connection, "UPDATE admin.user SET needs_inventory_client = 0 "
                                                "WHERE ucg_id = ANY(?::bigint[])");
            query.addBindValue(ZT::idArray(ids));
            query.exec();
            transaction.commit();
        },
        "[%1]: Error clearing inventory flag, reason = %2", __func__);
}

void dbGenericClientUpdateLastConnectedToZtxServer(const ZT::DatabaseConnectionPtr& connection,
                                                   qint64 since)
{
    ZT::logFailure(
        [&] {
            // The web application updates these rows as well: locking them in a fixed order first
            // keeps the two from blocking each other. What is told already stays as it is: a clock
            // that was ahead for a while has left times that lie after any cycle's start.
            ZT::DatabaseQuery query(
                connection,
                "WITH rows_to_update AS MATERIALIZED ("
                "  SELECT ggc.id AS generic_client_id,"
                "         to_timestamp(u.last_connected) AS last_connected_to_ztxserver"
                "  FROM admin.user u"
                "  JOIN public.generic_genericclient ggc ON ggc.zephtor_id = u.ucg_id"
                "  WHERE u.last_connected >= ?"
                "  AND ggc.last_connected_to_ztxserver"
                "      IS DISTINCT FROM to_timestamp(u.last_connected)"
                "  ORDER BY ggc.id FOR UPDATE OF ggc) "
                "UPDATE public.generic_genericclient ggc "
                "SET last_connected_to_ztxserver = rows_to_update.last_connected_to_ztxserver "
                "FROM rows_to_update WHERE ggc.id = generic_client_id");
            query.addBindValue(since);
            query.exec();
        },
        "%1: unable to update public.generic_genericclient, reason = %2", __func__);
}
