/*
 * Reads the due directory servers one after another into a working table, has that table
 * published, and records how each reading went. A tick fetches the records afresh, puts those that
 * have waited longest first, and calls extract for a server that is due or was asked for by hand.
 * A successful reading is only noted in m_unpublished; publish moves the rows and then stores the
 * status, while a failed reading is stored at once. A tick that ends early or throws leaves
 * m_isMoveNeeded and m_unpublished to the next one.
 */
#include "scheduler.h"

#include "move.h"

#include "admindb/directories/directory_extract.h"
#include "admindb/settings/preferences.h"
#include "directory/directory_kinds.h"
#include "directory/extract_table.h"
#include "directory/extraction.h"
#include "rest/clients.h"
#include "runtime/clock.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "runtime/quit_flag.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

constexpr char kTag[] = "checkIfExtractionIsRequired";
// The key of the event that tells of the login server's extraction; no server's id.
constexpr int kAuthExtractedKey = 2017;

// Each try to move keeps the admin server's import waiting for some seconds.
constexpr int kQuickMoves = 3;
// Applies from the third failed move in a row; before that, each call of publish may try again.
constexpr auto kPauseOfMoves = 10min;

// A server read within this time joins m_quickServers, and what others have brought is then not
// published before its next reading.
constexpr auto kQuick = 1min;

// In a transaction of its own; false after `failure` and the reason have gone to the log.
template <typename... Values>
bool tryStatement(const ZT::DatabaseConnectionPtr& connection, const char* transactionName,
                  const char* failure, const char* sql, const Values&... values)
try {
    // Only SQL errors are turned into false. Any other exception passes through and ends the tick
    // in checkIfExtractionIsRequired.
    ZT::DatabaseTransaction transaction(transactionName, connection);
    ZT::DatabaseQuery query(connection, sql);
    // The values fill the question marks in the order in which they are given.
    query.bindValues(values...);
    query.exec();
    transaction.commit();
    return true;
} catch (const ZT::DatabaseSQLException& error) {
    logMessage(kLogFatal, failure, error.what());
    return false;
}

// Makes every server due: a time of 0 is the start of 1970, so its age exceeds any usual interval.
void zeroOutServerExtractTimes(const ZT::DatabaseConnectionPtr& connection)
{
    logMessage(kLogTrace, "zero out extract times - begin");
    ZT::logFailure(
        [&] { connection->execute("UPDATE admin.ldap_server SET last_extract_date = 0"); },
        "zeroOutServerExtractTimes failed to run, reason: %1");
    logMessage(kLogTrace, "zero out extract times - done");
}

// It is only raised: a clone may outlive its original, and must never point at a newcomer.
void resetSequence(const ZT::DatabaseConnectionPtr& connection)
{
    logMessage(kLogDebug, "[%1] Resetting the Sequence for PK....", kTag);
    tryStatement(connection, "LDAP DB: Reset sequence",
                 "[checkIfExtractionIsRequired] Error resetting sequence: %1",
                 "SELECT admin.reset_ldap_extract_tmp_number_fountain()");
}

// Called before the reading, not after it: a request that arrives while the server is being read
// sets the flag again, and the next tick serves it. Cleared afterwards, that request would be
// lost.
bool resetManualSyncFlag(const ZT::DatabaseConnectionPtr& connection, const DB_LDAPServer& server)
{
    if (!tryStatement(connection, "Admin DB: Reset manual sync flag",
                      "Updating LDAP manual_sync flag failed, reason: %1",
                      "UPDATE admin.ldap_server SET manual_sync = FALSE WHERE id = ?", server.id))
        return false;
    logMessage(kLogTrace, "update ldap_server manual_sync flags - done");
    return true;
}

// In the database and in the record.
bool refreshServerExtractionInfo(const ZT::DatabaseConnectionPtr& connection, const QDateTime& now,
                                 LDAPExtractionStatus status, DB_LDAPServer& server)
{
    // The record is changed along with the row, because publish compares against it and the
    // dashboard's status is built from it later in the same tick.
    server.last_extract_date = now;
    server.last_extraction_status = int(status);
    server.last_extraction_status_text = ldapExtractionStatusText(status);
    if (!tryStatement(connection, "Admin DB: Refresh last LDAP extraction time",
                      "Updating LDAP extraction info failed, reason: %1",
                      "UPDATE admin.ldap_server SET last_extract_date = ?, "
                      "last_extraction_status = ?, last_extraction_status_text = ? WHERE id = ?",
                      now.toSecsSinceEpoch(), server.last_extraction_status,
                      server.last_extraction_status_text, server.id))
        return false;
    if (status == LDAPExtractionStatus::Ok)
        logMessage(kLogInfo, "scan of LDAP server %1:%2 complete", server.host, server.port);
    else
        logMessage(kLogWarn, "scan of LDAP server %1:%2 failed with status %3", server.host,
                   server.port, status);
    logMessage(kLogTrace, "update ldap_server extraction times - done");
    return true;
}

// The table holds one event per table name and key, so an event that is still there is overwritten
// and not doubled. A failure is only logged, and the tick goes on.
void announceAuthServerExtraction(const ZT::DatabaseConnectionPtr& connection)
{
    logMessage(kLogInfo, "[%1] Insert event for auth server extraction", kTag);
    tryStatement(connection, "LDAP DB: Insert event",
                 "Inserting the event for auth server extraction failed, reason: %1",
                 "INSERT INTO admin.admin_trigger_event (table_name, primary_key, change_type) "
                 "VALUES ('ldap_extract', ?, 'auth_extracted') ON CONFLICT (table_name, "
                 "primary_key) DO UPDATE SET change_type = EXCLUDED.change_type",
                 kAuthExtractedKey);
}

// Those that are no longer extracted from, or no longer there.
void deleteRowsOfOthers(const ZT::DatabaseConnectionPtr& connection, const ServerRecords& servers)
{
    // Built from all servers that are extracted from, not just the selected one: with a single
    // server chosen on the command line, the rows of the others must stay.
    QList<qint64> keep;
    for (const DB_LDAPServer& server : servers.forExtraction())
        keep.append(server.id);
    DB_LDAPExtract::deleteRowsOfRemovedServers(connection, keep, false);
}

QVariantMap dashboardStatus(const DB_LDAPServer& server)
{
    QVariantMap status{{"hostname", server.host},
                       {"port", int(server.port)},
                       {"protocol", server.protocol},
                       {"time", server.last_extract_date},
                       {"status", server.last_extraction_status},
                       {"status_text", server.last_extraction_status_text}};
    // A server type without a known kind is sent without "type".
    if (const DirectoryKind* kind = directoryKind(server.server_type))
        status.insert("type", directoryKindName(*kind));
    return status;
}

// The statuses are sent whole on each completed tick, changed or not, so a failed call is only
// logged: the next completed tick makes up for it.
void sendLdapStatusToDashboard(const ZT::DatabaseConnectionPtr& connection,
                               const QVariantList& statuses)
{
    DashBoardClient& dashboard = DashBoardClient::instance();
    dashboard.configureFromPreferences(DB_Preferences::getPreferences(connection, true), false);
    logMessage(kLogTrace, "Dashboard: sending ldap status.(%1:%2)", dashboard.host(),
               dashboard.port());
    dashboard.callLater(
        {.verb = "PUT", .path = "server/set_ldap_extraction", .body = toJsonBody(statuses)},
        &dashboard, [](const NetworkReply& reply) {
            if (reply.failed())
                logMessage(kLogFatal, "Error while sending ldap status to dashboard: %1",
                           reply.error);
            else
                logMessage(kLogTrace, "Successfully sent ldap status to dashboard.");
        });
}

} // namespace

// Gives copies. A status written to them would not reach the records in `all`, which is why
// publish updates those and passes these only to the move.
std::vector<DB_LDAPServer> ServerRecords::forExtraction() const
{
    std::vector<DB_LDAPServer> servers = all;
    std::erase_if(servers, [this](const auto& server) { return isAuthenticationOnly(server); });
    return servers;
}

// Servers used only for authentication stay in `all`, since a tick still stamps their time and
// announces them. Whoever reads directories or moves rows has to leave them out.
ServerRecords fetchServerRecords(const ZT::DatabaseConnectionPtr& connection)
{
    logMessage(kLogTrace, "fetching server records - begin");
    const gpb_server::Preferences preferences = DB_Preferences::getPreferences(connection, false);
    const ServerRecords servers{DB_LDAPServer::getAll(connection),
                                preferences.ldap_auth_server_id(),
                                preferences.extract_from_ldap_auth()};
    for (const DB_LDAPServer& server : servers.all) {
        if (servers.isAuthenticationOnly(server))
            logMessage(kLogInfo,
                       "LDAP server %1 is used for authentication and not for extraction. Skip it.",
                       server.display_name);
    }
    logMessage(kLogTrace, "fetching server records - done");
    return servers;
}

// The timer starts only after the first tick, so the first interval counts from that tick's end.
// An exception in the tick is caught there and can't keep the timer from starting.
LDAPTimer::LDAPTimer(const ImporterOptions& options)
    : m_onlyServerId(options.onlyServerId), m_deleteOrphans(options.deleteOrphans)
{
    connect(this, &QTimer::timeout, this, &LDAPTimer::checkIfExtractionIsRequired);
    checkIfExtractionIsRequired();
    start(options.checkInterval);
}

// Limits what is read and reported, but not the clean-up of rows or the move, which cover all
// servers.
bool LDAPTimer::isSelected(const DB_LDAPServer& server) const
{
    return m_onlyServerId == 0 || m_onlyServerId == server.id;
}

// The outermost catch of a tick: an exception must not leave a slot that Qt's event loop calls.
// What the members hold by then is kept, and the next timeout tries again.
void LDAPTimer::checkIfExtractionIsRequired()
try {
    if (!m_hasStarted)
        finishStart();
    logMessage(kLogInfo, "[%1] Check if some extractions are needed", kTag);
    tick(ZT::DatabaseMgr::getConnection());
} catch (const std::exception& error) {
    logMessage(kLogFatal, "[%1] given up until the next check: %2", kTag, error.what());
}

// Runs again on each tick until it gets to its last line, as m_hasStarted is set only there. An
// exception on the way, such as for a missing database, puts off the whole start.
void LDAPTimer::finishStart()
{
    // A failed start-up statement is in the log, and every extraction runs it again.
    std::ignore = ZT::DatabaseMgr::openAdminDatabaseAtStartup();
    const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
    if (m_deleteOrphans)
        deleteOrphans(connection);
    // Not reached when deleteOrphans throws, so the wish survives a lost connection. After any
    // other failure it is dropped, and the orphans are not tried again.
    m_deleteOrphans = false;
    zeroOutServerExtractTimes(connection);
    m_hasStarted = true;
}

// Throws only when the database is away.
void LDAPTimer::deleteOrphans(const ZT::DatabaseConnectionPtr& connection)
{
    logMessage(kLogTrace, "delete orphans - begin");
    try {
        // One transaction for all servers: if one of them fails, nothing is deleted for the others
        // either.
        ZT::DatabaseTransaction transaction("LDAP DB: Delete orphans", connection);
        const ServerRecords servers = fetchServerRecords(connection);
        deleteRowsOfOthers(connection, servers);
        for (const DB_LDAPServer& server : servers.all) {
            if (!isSelected(server))
                continue;
            logMessage(kLogInfo, "deleting orphans from LDAP server %1:%2...", server.host,
                       server.port);
            deleteAllLDAPOrphans(connection, server.id);
        }
        transaction.commit();
    } catch (const std::exception& error) {
        logMessage(kLogInfo, "failed to delete orphaned data because: %1", error.what());
        // With the connection still open, the start goes on without the deletion. Otherwise the
        // exception makes finishStart begin anew on the next tick.
        if (!connection->isOpen())
            throw;
    }
    logMessage(kLogTrace, "delete orphans - done");
}

void LDAPTimer::tick(const ZT::DatabaseConnectionPtr& connection)
{
    // One moment serves the whole tick, so a long reading doesn't make servers due that weren't
    // when it began.
    const QDateTime now = currentUtcDateTime();
    ServerRecords servers = fetchServerRecords(connection);
    deleteRowsOfOthers(connection, servers);
    bool isSequenceReset = false;

    // Who has waited longest comes first, so that no server keeps the others from being read. After
    // a start all have, and those that have failed may take an hour to do it again.
    std::vector<DB_LDAPServer*> selected;
    // The pointers lead into servers.all, which must not grow or shrink during the tick. What
    // publish and extract change in a record is thus seen here too.
    for (DB_LDAPServer& server : servers.all) {
        if (isSelected(server))
            selected.push_back(&server);
    }
    // Orders by time first, then puts successes before failures. Of A (10:00, failed), B (10:00,
    // fine) and C (09:00, failed), the order becomes C, B, A. Equal ones keep the order in which
    // they were fetched.
    std::ranges::stable_sort(selected, {}, [](const DB_LDAPServer* server) {
        return std::pair(server->last_extract_date, server->last_extraction_status > 0);
    });

    for (DB_LDAPServer* server : selected) {
        // Leaves without a last move. Rows already read stay in the working table, and the next
        // start makes every server due again.
        if (isTerminationRequested())
            return;
        const qint64 age = server->last_extract_date.secsTo(now);
        // With an interval of 3600 seconds, an age of 3600 is not yet due and 3601 is.
        const bool isDue = age < 0 || server->extraction_interval < age; // < 0: the clock went back
        if (servers.isAuthenticationOnly(*server)) {
            // Nothing is read from such a server. Storing the time starts its interval anew, so
            // the event below is sent once per interval and not on every tick.
            if (isDue &&
                !refreshServerExtractionInfo(connection, now, LDAPExtractionStatus::Ok, *server))
                return;
        } else if (isDue || server->manual_sync) {
            // This server may take long, or has not been read before, so the rows of those before
            // it are published first. For a quick one they wait and go out together with its own.
            if (!m_quickServers.contains(server->id) && !publish(connection, servers))
                return;
            // The exchange gives false only the first time, so the sequence is reset at most once
            // a tick, and not at all when nothing is read. If the reset fails, the reading still
            // goes ahead.
            if (!std::exchange(isSequenceReset, true))
                resetSequence(connection);
            if (!extract(connection, *server))
                return;
        }
        // Bound to the interval: a manual sync ahead of time announces nothing.
        if (isDue && server->id == servers.authServerId)
            announceAuthServerExtraction(connection);
    }
    // Takes in what was read since the last call, and retries a move left over from an earlier
    // tick even if nothing was due in this one.
    if (!publish(connection, servers))
        return;

    // Gathered after publish, which may just have changed the records to Ok or DatabaseError.
    QVariantList statuses;
    for (const DB_LDAPServer& server : servers.all) {
        if (isSelected(server) && !servers.isAuthenticationOnly(server))
            statuses.append(dashboardStatus(server));
    }
    sendLdapStatusToDashboard(connection, statuses);
}

// Reads one server into the working table. A directory that fails is no reason to give false: its
// status is stored and the tick goes on to the next server.
bool LDAPTimer::extract(const ZT::DatabaseConnectionPtr& connection, DB_LDAPServer& server)
{
    logMessage(kLogInfo, "extracting from LDAP server %1:%2...", server.host, server.port);
    if (!resetManualSyncFlag(connection, server))
        return false;
    const QDeadlineTimer patience(kQuick);
    const LDAPExtractionStatus status = extractFromServer(connection, server);
    // Judged anew at each reading, whether it succeeded or not: 40 seconds make a server quick, 90
    // seconds take it off the list again.
    if (patience.hasExpired())
        m_quickServers.erase(server.id);
    else
        m_quickServers.insert(server.id);

    // Its interval begins when it has been read, or a slow one would always be due again.
    const QDateTime end = currentUtcDateTime();
    // No status is stored here for a success: it depends on the move, so publish writes it with
    // the time noted here.
    if (status == LDAPExtractionStatus::Ok) {
        m_isMoveNeeded = true;
        m_unpublished[server.id] = end;
        return true;
    }
    // An earlier success may still wait for its move. Left in the map, it would let publish
    // overwrite this failure with the older time and status. Its rows are moved all the same, as
    // m_isMoveNeeded stays set.
    m_unpublished.erase(server.id);
    return refreshServerExtractionInfo(connection, end, status, server);
}

// What was read counts only now: until then nobody but this program sees it.
bool LDAPTimer::publish(const ZT::DatabaseConnectionPtr& connection, ServerRecords& servers)
{
    // The first three failures in a row hold nothing back. After the third, calls within ten
    // minutes skip the move and only store statuses; then one try is made, and if it fails too,
    // the count goes to 4 and a new pause begins. A success sets it back to 0.
    if (m_isMoveNeeded && (m_failedMoves < kQuickMoves || m_nextMove.hasExpired())) {
        m_isMoveNeeded = !ldapMoveToAdminDatabase(connection, servers.forExtraction());
        m_failedMoves = m_isMoveNeeded ? m_failedMoves + 1 : 0;
        m_nextMove.setRemainingTime(kPauseOfMoves);
        if (m_failedMoves >= kQuickMoves)
            logMessage(kLogWarn, "the next try to publish the extract follows in ten minutes");
    }
    const LDAPExtractionStatus status =
        m_isMoveNeeded ? LDAPExtractionStatus::DatabaseError : LDAPExtractionStatus::Ok;
    // Stores the outcome for each server whose reading waits. One whose record already shows this
    // status and time is passed over, so repeated calls in a tick don't write and log the same
    // again.
    for (DB_LDAPServer& server : servers.all) {
        const auto read = m_unpublished.find(server.id);
        if (read == m_unpublished.end() || (server.last_extraction_status == int(status) &&
                                            server.last_extract_date == read->second))
            continue;
        if (!refreshServerExtractionInfo(connection, read->second, status, server))
            return false;
    }
    // Reached only when all statuses are stored. If one couldn't be, the entries remain, and the
    // next call writes the missing ones without moving the rows again.
    if (!m_isMoveNeeded)
        m_unpublished.clear();
    return true;
}
