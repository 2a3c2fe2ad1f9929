#include "admindb/clients/client_rows.h"

#include "runtime/db/attempt.h"
#include "runtime/names/platforms.h"

namespace {

constexpr char kSelectUsers[] =
    "SELECT id, name, comment, unique_machine_id, ip_address, free_root_space, last_connected, "
    "status, platform, ucg_id, model_version, needs_inventory_client, state, serial_or_mac, "
    "prior_name, management_mode FROM admin.user ";

constexpr int kStoredArchived = 1;

quint8 platformOf(const QString& column)
{
    return column.isEmpty() ? 0 : quint8(column.front().unicode());
}

DB_User readUser(const ZT::DatabaseQuery& row)
{
    DB_User user;
    user.id = row.valueUInt(0);
    user.name = row.valueString(1);
    user.comment = row.valueString(2);
    user.unique_machine_id = row.valueString(3);
    user.ip_address = QHostAddress(row.valueUInt(4));
    user.free_root_space = row.valueULongLong(5);
    user.last_connected = row.valueULongLong(6);
    user.status = row.valueUInt(7);
    user.platform = platformOf(row.valueString(8));
    user.ucg_id = row.valueULongLong(9);
    user.model_version = row.valueUInt(10);
    user.needs_inventory_client = row.valueBool(11);
    user.state = ucgStateFromDbValue(row.valueInt(12));
    user.serial_or_mac = row.valueString(13);
    user.prior_name = row.valueString(14);
    user.management_mode = ZTIClient::managementModeFromInt(row.valueInt(15));
    return user;
}

ClientRecords readUsers(const ZT::DatabaseConnectionPtr& connection, const char* condition)
{
    ZT::DatabaseQuery query(connection, QLatin1String(kSelectUsers) + QLatin1String(condition));
    ClientRecords users;
    query.exec();
    users.reserve(size_t(query.size()));
    while (query.next()) {
        DB_User user = readUser(query);
        users.insert_or_assign(user.ucg_id, std::move(user));
    }
    return users;
}

// How well a record fits what a client reports; 0 is not at all.
int matchOf(const DB_User& candidate, const ClientReport& reported)
{
    const auto isReported = [&](const QString& name) {
        return name.compare(reported.name, Qt::CaseInsensitive) == 0;
    };
    if (candidate.unique_machine_id != reported.machineId)
        return isReported(candidate.name) ? 1 : 0;
    if (isReported(candidate.name))
        return 3;
    return isReported(candidate.prior_name) ? 2 : 0;
}

QString reportLine(const ZT::DatabaseQuery& row)
{
    const auto lastConnected = QDateTime::fromSecsSinceEpoch(row.valueLongLong(3));
    return QStringList{row.valueString(0),
                       row.valueString(1),
                       row.valueString(2),
                       lastConnected.toString(Qt::TextDate),
                       QHostAddress(row.valueUInt(4)).toString(),
                       platformDisplayName(platformOf(row.valueString(5))),
                       row.valueString(6)}
        .join(QLatin1Char('\t'));
}

} // namespace

CachedClients dbUsersGetUserCachedInfo(const ZT::DatabaseConnectionPtr& connection)
{
    return ZT::logFailure(
        [&] {
            CachedClients clients;
            clients.records = readUsers(connection, "WHERE new_user_flag = 0");
            for (const auto& [id, user] : clients.records) {
                const QString name = user.name.toLower();
                const QString priorName = user.prior_name.toLower();
                clients.byName[name].push_back(&user);
                if (!priorName.isEmpty() && priorName != name)
                    clients.byName[priorName].push_back(&user);
            }
            return clients;
        },
        "[%1]: error getting the list of allowed user IDs, reason = %2", __func__);
}

const DB_User* pickClientRecordForName(const ClientNameIndex& clients, const ClientReport& reported)
{
    const auto candidates = clients.find(reported.name.toLower());
    if (candidates == clients.end())
        return nullptr;
    if (candidates->second.size() == 1)
        return candidates->second.front();
    const DB_User* best = nullptr;
    int bestMatch = 0;
    for (const DB_User* candidate : candidates->second) {
        const int match = matchOf(*candidate, reported);
        if (match > bestMatch) {
            best = candidate;
            bestMatch = match;
        }
    }
    return best;
}

ClientRecords dbUsersGetForCache(const ZT::DatabaseConnectionPtr& connection,
                                 bool includeNewClients)
{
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
                reports.insert_or_assign(row.name, ClientReport{row.name, row.unique_machine_id,
                                                                row.serial_or_mac, row.ip_address,
                                                                row.free_root_space,
                                                                row.last_connected, row.platform});
            }
            return reports;
        },
        "[%1]: DB error reported, reason = %2", __func__);
}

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
    ZT::DatabaseQuery query(connection,
                            "SELECT mu.id, mu.name, mu.comment, mu.ucg_id, mu.unique_machine_id, "
                            "i.device_type, i.auth_username FROM admin.mobile_user mu "
                            "LEFT JOIN public.ios_device_expression_list_view i "
                            "ON i.udid = mu.unique_machine_id WHERE mu.type = ?");
    query.addBindValue(mobileType);
    query.exec();
    std::vector<DB_User> users;
    users.reserve(size_t(query.size()));
    while (query.next()) {
        DB_User& user = users.emplace_back();
        user.id = query.valueUInt(0);
        user.name = query.valueString(1);
        user.comment = query.valueString(2);
        user.ucg_id = query.valueULongLong(3);
        user.unique_machine_id = query.valueString(4);
        user.device_type = query.valueInt(5);
        user.auth_username = query.valueString(6);
    }
    return users;
}

int dbGetUserDesktopCount(const ZT::DatabaseConnectionPtr& connection,
                          const std::unordered_set<ucgid_t>& ids)
{
    if (ids.empty())
        return 0;
    try {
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
        throw;
    }
}

QStringList dbUsersIdentifierReport(const ZT::DatabaseConnectionPtr& connection)
{
    constexpr char kSelect[] =
        "SELECT ucg_id, name, comment, last_connected, ip_address, platform, "
        "unique_machine_id FROM admin.user WHERE ";
    QStringList report;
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
            addClients("new_user_flag = 0 AND state != ? "
                       "AND coalesce(unique_machine_id, '') = ''");
        },
        "[%1]: error while creating client unique identifier report [no machine id], reason = %2",
        __func__);
    (void)ZT::attempt(
        connection,
        [&] {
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
