/*
 * Reads the rows of desktop clients and mobile devices in bulk, and turns a machine that shares
 * its client with an older row into a conflict. Full desktop rows pass through readUsers(), which
 * keeps one record for each client, or straight through readUser() where no client is set yet. For
 * the server's cache, dbUsersGetUserCachedInfo() fills records, indexes and surplus rows;
 * dbAddCachedClients() extends them later, and dbReleaseSurplusRows() works through the surplus
 * list. The remaining functions are independent queries that share no state.
 */
#include "admindb/clients/client_rows.h"

#include "runtime/db/attempt.h"
#include "runtime/db/read_row.h"
#include "runtime/names/platforms.h"

namespace {

// readUser() takes these columns by position, so a change here needs the same change there.
constexpr char kSelectUsers[] =
    "SELECT id, name, comment, unique_machine_id, ip_address, free_root_space, last_connected, "
    "status, platform, ucg_id, model_version, needs_inventory_client, state, serial_or_mac, "
    "prior_name, management_mode, new_user_flag FROM admin.user ";

// The value of an archived client in the `state` column, for use in SQL conditions.
constexpr int kStoredArchived = 1;

quint8 platformOf(const QString& column)
{
    return column.isEmpty() ? 0 : quint8(column.front().unicode());
}

// Address, platform, state and management mode are stored as plain values, so they are read into
// locals first and converted afterwards.
DB_User readUser(const ZT::DatabaseQuery& row)
{
    DB_User user;
    quint32 address = 0;
    QString platform;
    int state = 0, managementMode = 0;
    ZT::readRow(row, user.id, user.name, user.comment, user.unique_machine_id, address,
                user.free_root_space, user.last_connected, user.status, platform, user.ucg_id,
                user.model_version, user.needs_inventory_client, state, user.serial_or_mac,
                user.prior_name, managementMode, user.new_user_flag);
    user.ip_address = QHostAddress(address);
    user.platform = platformOf(platform);
    user.state = ucgStateFromDbValue(state);
    user.management_mode = ZTIClient::managementModeFromInt(managementMode);
    return user;
}

// Of several rows with one client the oldest counts; `surplus` gets the others.
ClientRecords readUsers(const ZT::DatabaseConnectionPtr& connection, const QString& condition,
                        std::vector<quint32>* surplus = nullptr)
{
    ZT::DatabaseQuery query(connection, QLatin1String(kSelectUsers) + condition);
    ClientRecords users;
    // Run explicitly before the first next(), so that the number of rows is known when space is
    // reserved.
    query.exec();
    users.reserve(size_t(query.size()));
    while (query.next()) {
        DB_User user = readUser(query);
        const auto [kept, isFirst] = users.try_emplace(user.ucg_id);
        // This comes before the replacement below, which changes the kept id. If client 5 has the
        // rows 12, 7 and 9, in that order, 12 is kept first; 7 replaces it and 12 becomes surplus;
        // then 9 loses against 7 and becomes surplus too.
        if (!isFirst && surplus)
            surplus->push_back(std::max(kept->second.id, user.id));
        if (isFirst || user.id < kept->second.id)
            kept->second = std::move(user);
    }
    return users;
}

// Takes the columns in the order of the select in dbUsersIdentifierReport(), which has to stay in
// step with these positions.
QString reportLine(const ZT::DatabaseQuery& row)
{
    const auto lastConnected = QDateTime::fromSecsSinceEpoch(row.valueLongLong(3));
    return QStringList{QString::number(row.valueULongLong(0)),
                       row.valueString(1),
                       row.valueString(2),
                       lastConnected.toString(Qt::TextDate),
                       QHostAddress(row.valueUInt(4)).toString(),
                       platformDisplayName(platformOf(row.valueString(5))),
                       row.valueString(6)}
        .join(QLatin1Char('\t'));
}

} // namespace

// Stores the address of the record, so `client` must be the element inside `records` and not a
// copy. Call it once for a record, since nothing here looks for an entry that already exists.
void CachedClients::index(const DB_User& client)
{
    const QString name = client.name.toLower();
    const QString priorName = client.prior_name.toLower();
    byName[name].push_back(&client);
    // A client that is now "Lab" and was "lab" is entered once; one that was "office" is found
    // under both names.
    if (!priorName.isEmpty() && priorName != name)
        byName[priorName].push_back(&client);
    if (!client.unique_machine_id.isEmpty())
        byMachineId.emplace(client.unique_machine_id, &client);
}

CachedClients dbUsersGetUserCachedInfo(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::logFailure(
        [&] {
            CachedClients clients;
            clients.records = readUsers(connection, "WHERE ucg_id <> 0", &clients.surplusRows);
            for (auto it = clients.records.begin(); it != clients.records.end();) {
                // The iterator moves on before extract(), which invalidates the one to the
                // extracted element. The other elements stay where they are, so pointers that
                // index() has already stored remain valid while waiting clients are taken out.
                const auto client = it++;
                if (client->second.new_user_flag)
                    clients.waiting.insert(clients.records.extract(client));
                else
                    clients.index(client->second);
            }
            // Moving the maps keeps their elements in place, so the indexes still point into the
            // records that the caller gets. A copy would leave them pointing into the old ones.
            return clients;
        },
        "[%1]: error getting the list of allowed user IDs, reason = %2", __func__);
}

void dbAddCachedClients(const ZT::DatabaseConnectionPtr& connection,
                        const std::vector<ucgid_t>& ids, CachedClients& clients)
{
    // Saves a query that could find nothing.
    if (ids.empty())
        return;
    for (auto& [id, user] :
         readUsers(connection, fillText("WHERE ucg_id = ANY('%1')", ZT::idArray(ids)))) {
        const auto [client, isNew] = clients.records.insert_or_assign(id, user);
        // Indexes the element in the cache rather than `user`, which belongs to a temporary result
        // and is gone after the loop.
        clients.index(client->second);
    }
}

void dbReleaseSurplusRows(const ZT::DatabaseConnectionPtr& connection, const CachedClients& clients)
{
    if (clients.surplusRows.empty())
        return;
    // RETURNING sees the new row, where ucg_id is already NULL. The joined subselect therefore
    // supplies the previous client for the log, and FOR UPDATE keeps that value from changing
    // between the read and the update. With no client and the flag set, the rows are among those
    // that getAllNewUsersByName() reads.
    ZT::DatabaseQuery query(connection,
                            "UPDATE admin.user u SET ucg_id = NULL, new_user_flag = 1 "
                            "FROM (SELECT id, ucg_id FROM admin.user WHERE id = ANY(?::bigint[]) "
                            "FOR UPDATE) old WHERE u.id = old.id "
                            "RETURNING u.name, u.unique_machine_id, old.ucg_id");
    query.addBindValue(ZT::idArray(clients.surplusRows));
    while (query.next())
        logMessage(kLogFatal,
                   "The machine %2 (%1) was client %3 besides another one, and is a conflict now",
                   query.valueString(0), query.valueString(1), query.valueULongLong(2));
}

ClientRecords dbUsersGetForCache(const ZT::DatabaseConnectionPtr& connection,
                                 bool includeNewClients)
{
    // With new clients the condition is empty and the whole table is read. No surplus list is
    // passed, so further rows of a client are dropped without being noted.
    return readUsers(connection, includeNewClients ? "" : "WHERE new_user_flag = 0");
}

std::unordered_map<QString, ClientReport>
getAllNewUsersByName(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(connection, QLatin1String(kSelectUsers) +
                                                    "WHERE new_user_flag = 1 AND ucg_id IS NULL");
            std::unordered_map<QString, ClientReport> reports;
            while (query.next()) {
                const DB_User row = readUser(query);
                // The values follow the order of the fields in ClientReport. When several machines
                // have reported the same name, the row read last wins, and the query sets no
                // order.
                reports.insert_or_assign(row.name, ClientReport{row.name, row.unique_machine_id,
                                                                row.serial_or_mac, row.ip_address,
                                                                row.free_root_space,
                                                                row.last_connected, row.platform});
            }
            return reports;
        },
        "[%1]: DB error reported, reason = %2", __func__);
}

// Despite the name, these are clients that no longer wait for a model update. Rows with a NULL
// serial are left out, and if a client has several rows, the one read last counts.
std::unordered_map<ucgid_t, ClientHardware>
dbUsersGetNew(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseQuery query(connection, "SELECT ucg_id, platform, serial_or_mac FROM admin.user "
                                        "WHERE new_user_flag = 0 AND state != ? "
                                        "AND serial_or_mac IS NOT NULL");
    query.addBindValue(kStoredArchived);
    std::unordered_map<ucgid_t, ClientHardware> clients;
    while (query.next())
        clients.insert_or_assign(
            query.valueULongLong(0),
            ClientHardware{platformOf(query.valueString(1)), query.valueString(2)});
    return clients;
}

std::vector<DB_User> dbUsersGetAll(const ZT::DatabaseConnectionPtr& connection, quint32 mobileType)
{
    // The outer join keeps devices that the iOS view doesn't know. nullif() turns an empty machine
    // id into NULL, which equals no udid, so such a device can't pick up another's details.
    ZT::DatabaseQuery query(connection,
                            "SELECT mu.id, mu.name, mu.comment, mu.ucg_id, mu.unique_machine_id, "
                            "i.device_type, i.auth_username FROM admin.mobile_user mu "
                            "LEFT JOIN public.ios_device_expression_list_view i "
                            "ON i.udid = nullif(mu.unique_machine_id, '') WHERE mu.type = ?");
    query.addBindValue(mobileType);
    query.exec();
    std::vector<DB_User> users;
    users.reserve(size_t(query.size()));
    while (query.next()) {
        DB_User& user = users.emplace_back();
        ZT::readRow(query, user.id, user.name, user.comment, user.ucg_id, user.unique_machine_id,
                    user.device_type, user.auth_username);
    }
    return users;
}

// Counts rows, so a client with two of them counts twice and an id without any adds nothing.
int dbGetUserDesktopCount(const ZT::DatabaseConnectionPtr& connection,
                          const std::unordered_set<ucgid_t>& ids)
{
    if (ids.empty())
        return 0;
    try {
        // The database adds up each platform and the code picks out the desktops: counts of 40, 2
        // and 5, where the last platform is no desktop, give 42.
        ZT::DatabaseQuery query(connection, "SELECT platform, count(*) FROM admin.user "
                                            "WHERE ucg_id = ANY(?::bigint[]) GROUP BY platform");
        query.addBindValue(ZT::idArray(ids));
        int count = 0;
        while (query.next())
            if (isDesktopPlatform(platformOf(query.valueString(0))))
                count += query.valueInt(1);
        return count;
    } catch (const ZT::DatabaseSQLException& exception) {
        logMessage(kLogDebug, "[%1] Database exception: %2", __func__, exception.what());
        logMessage(kLogFatal,
                   "Unable to collect tally of desktops from database.  Stated error: %1",
                   exception.what());
        // The failure is only logged here; the caller still has to handle it, and can't mistake it
        // for a count of 0.
        throw;
    }
}

QStringList dbUsersIdentifierReport(const ZT::DatabaseConnectionPtr& connection)
{
    constexpr char kSelect[] =
        "SELECT ucg_id, name, comment, last_connected, ip_address, platform, "
        "unique_machine_id FROM admin.user WHERE ";
    QStringList report;
    // Binds a single value, so each condition passed in must have exactly one placeholder, and it
    // must be the one for the archived state.
    const auto addClients = [&](const char* condition) {
        ZT::DatabaseQuery query(connection, QLatin1String(kSelect) + QLatin1String(condition));
        query.addBindValue(kStoredArchived);
        while (query.next())
            report += reportLine(query);
    };
    // One half of the report is better than none.
    (void)ZT::attempt(
        connection,
        [&] {
            // coalesce() treats a NULL machine id like an empty one. The second half skips both,
            // so no client is listed twice.
            addClients("new_user_flag = 0 AND state != ? "
                       "AND coalesce(unique_machine_id, '') = ''");
        },
        "[%1]: error while creating client unique identifier report [no machine id], reason = %2",
        __func__);
    (void)ZT::attempt(
        connection,
        [&] {
            // Only clients in the model that aren't archived count as sharing, but then every row
            // with that id is listed. Two active clients and an archived one with the same id give
            // three lines; one active and one archived give none. The order puts those that share
            // an id next to each other.
            addClients(
                "unique_machine_id IN (SELECT unique_machine_id FROM admin.user "
                "WHERE unique_machine_id <> '' AND state != ? AND new_user_flag = 0 "
                "GROUP BY unique_machine_id HAVING count(*) > 1) ORDER BY unique_machine_id");
        },
        "[%1]: error while creating client unique identifier report, reason = %2 "
        "[duplicated machine id]",
        __func__);
    return report;
}
