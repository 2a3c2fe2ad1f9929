#include "move.h"

#include "directory/extract_table.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "runtime/process/process_end.h"

#include <algorithm>

namespace {

constexpr char kTag[] = "ldapMoveToAdminDatabase";

// The working row `t` and the published row `e` stand for the same thing. Not by their ids: a row
// that was deleted and has come back still has its group.
constexpr char kSameEntry[] =
    "t.server_id = e.server_id AND t.parent_id = e.parent_id AND t.type = e.type "
    "AND COALESCE(t.original_id, 0) = COALESCE(e.original_id, 0) "
    "AND COALESCE(t.dn, '') = COALESCE(e.dn, '')";

bool isMergedIntoGroups(const DB_LDAPServer& server)
{
    return server.flags & 1;
}

void removeVanishedEntries(const ZT::DatabaseConnectionPtr& connection,
                           const std::vector<DB_LDAPServer>& servers)
{
    std::vector<qint64> ids, keepRemoved;
    for (const DB_LDAPServer& server : servers) {
        ids.push_back(server.id);
        keepRemoved.push_back(quint32(server.keep_removed));
    }
    // Where the admin server makes groups of the rows, an orphan stays until it has seen it.
    const QString isDue =
        std::ranges::any_of(servers, isMergedIntoGroups)
            ? fillText("(s.keep = 0 OR t.disappeared_times_count > s.keep) AND EXISTS "
                       "(SELECT FROM admin.ldap_extract e WHERE (e.flags & %1) <> 0 AND %2)",
                       kExtractOrphanProcessed, kSameEntry)
            : QStringLiteral("t.disappeared_times_count >= s.keep");
    ZT::DatabaseQuery remove(connection,
                             fillText("DELETE FROM admin.ldap_extract_tmp t "
                                      "USING unnest(?::bigint[], ?::bigint[]) AS s (id, keep) "
                                      "WHERE t.server_id = s.id AND (t.flags & %1) <> 0 AND %2",
                                      kExtractOrphaned, isDue));
    remove.bindValues(ZT::idArray(ids), ZT::idArray(keepRemoved));
    remove.exec();
}

// Two statements, since each then joins only the few rows that have an item.
void carryOverItemIds(const ZT::DatabaseConnectionPtr& connection)
{
    logMessage(kLogInfo, "updating ucg_id's for groups");
    for (const char* differs : {"e.ucg_id <> 0 AND t.ucg_id IS DISTINCT FROM e.ucg_id",
                                "t.ucg_id IS NOT NULL AND COALESCE(e.ucg_id, 0) = 0"}) {
        connection->execute(
            fillText("UPDATE admin.ldap_extract_tmp t SET ucg_id = NULLIF(e.ucg_id, 0) "
                     "FROM admin.ldap_extract e WHERE %1 AND %2",
                     differs, kSameEntry));
    }
}

void updateExtract(const ZT::DatabaseConnectionPtr& connection,
                   const std::vector<DB_LDAPServer>& servers)
{
    ZT::DatabaseQuery query(connection);
    // Readers pass this lock, and see the old extract until the new one is committed. Writers queue
    // up behind it, so it waits much shorter than the pause before the next check, which tries
    // again. It comes first: ids that the admin server commits after they were read would be lost.
    query.exec("SET LOCAL lock_timeout = '5s'");
    query.exec("LOCK TABLE admin.ldap_extract IN SHARE ROW EXCLUSIVE MODE");
    // Both tables may have just grown from nothing, and the planner would join them row by row.
    query.exec("SET LOCAL enable_nestloop = off; SET LOCAL jit = off");

    logMessage(kLogInfo, "deleting outdated entries from admin.ldap_extract_tmp table");
    query.exec("DELETE FROM admin.ldap_extract_tmp "
               "WHERE server_id NOT IN (SELECT id FROM admin.ldap_server)");
    logMessage(kLogInfo, "deleted outdated entries from admin.ldap_extract_tmp table");
    removeVanishedEntries(connection, servers);
    carryOverItemIds(connection);

    const bool hadRows = query.execScalarInt("SELECT EXISTS (SELECT FROM admin.ldap_extract)::int");
    // Mostly nearly all rows are as they were. A changed one is deleted and comes anew. What a
    // removed server has left stays until the newest one, which may have taken its place, has shown
    // something.
    const auto newest = std::ranges::max_element(servers, {}, &DB_LDAPServer::id);
    ZT::DatabaseQuery outdated(
        connection, "DELETE FROM admin.ldap_extract e WHERE NOT EXISTS (SELECT FROM "
                    "admin.ldap_extract_tmp t WHERE t.id = e.id AND ROW(t.*) IS NOT DISTINCT FROM "
                    "ROW(e.*)) AND (e.server_id IN (SELECT id FROM admin.ldap_server) "
                    "OR EXISTS (SELECT FROM admin.ldap_extract_tmp WHERE server_id = ?))");
    outdated.bindValues(newest == servers.end() ? 0 : newest->id);
    outdated.exec();
    query.exec("INSERT INTO admin.ldap_extract SELECT * FROM admin.ldap_extract_tmp t "
               "WHERE NOT EXISTS (SELECT FROM admin.ldap_extract e WHERE e.id = t.id)");
    if (!hadRows && query.numRowsAffected() == 0) {
        logMessage(kLogDebug,
                   "[%1] ldap_extract table is still empty doing nothing in admin_trigger_event",
                   kTag);
        return;
    }
    logMessage(kLogInfo, "[%1] Inserting event in admin_trigger_event table for ldap_extract",
               kTag);
    const int result =
        query.execScalarInt("SELECT admin.atomic_upsert_admin_trigger_event_ldap_extract_insert()");
    logMessage(kLogInfo, "[%1] atomic_upsert_admin_trigger_event_ldap_extract_insert returned %2",
               kTag, result);
}

// Mostly it is somebody's transaction, left open, that keeps the table from being written.
void reportHolders(const ZT::DatabaseConnectionPtr& connection)
try {
    const QString holders =
        ZT::DatabaseQuery(
            connection,
            "SELECT string_agg(format('process %s of %s at %s, since %s', a.pid, a.usename, "
            "coalesce(host(a.client_addr), 'this host'), a.xact_start), '; ') "
            "FROM pg_locks l JOIN pg_stat_activity a USING (pid) WHERE l.granted "
            "AND l.database = (SELECT oid FROM pg_database WHERE datname = current_database()) "
            "AND l.relation = 'admin.ldap_extract'::regclass "
            "AND l.mode NOT IN ('AccessShareLock', 'RowShareLock')")
            .scalarString();
    if (!holders.isEmpty())
        logMessage(kLogWarn, "open transactions hold admin.ldap_extract: %1", holders);
} catch (const std::exception& error) {
    logMessage(kLogWarn, "nobody knows who holds admin.ldap_extract: %1", error.what());
}

void vacuum(const ZT::DatabaseConnectionPtr& connection)
try {
    connection->execute("VACUUM admin.ldap_extract_tmp");
    logMessage(kLogTrace, "[%1] Performed VACUUM admin.ldap_extract_tmp", kTag);
} catch (const std::exception& error) {
    logMessage(kLogFatal, "[%1] VACUUM admin.ldap_extract_tmp failed, reason: %2", kTag,
               error.what());
}

} // namespace

bool ldapMoveToAdminDatabase(const ZT::DatabaseConnectionPtr& connection,
                             const std::vector<DB_LDAPServer>& servers)
try {
    const UnfinishedWork work(QStringLiteral("the publication of what directories hold"));
    logMessage(kLogInfo, "copy ldap_extract_tmp table to ldap_extract - begin");
    ZT::DatabaseTransaction transaction(kTag, connection);
    updateExtract(connection, servers);
    transaction.commit();
    logMessage(kLogInfo, "copy ldap_extract_tmp table to ldap_extract - done");
    logMessage(kLogInfo, "server will update the changes in 2 minutes");
    vacuum(connection);
    return true;
} catch (const ZT::DatabaseSQLException& error) {
    logMessage(kLogFatal, "copy of ldap_extract_tmp table failed, reason: %1", error.what());
    reportHolders(connection);
    return false;
}
