#include "admindb/clients/newcomer_rows.h"

#include "runtime/db/query.h"

#include <algorithm>
#include <limits>
#include <unordered_map>
#include <unordered_set>

namespace {

constexpr size_t kMostRowsOfMachine = 100;

using Newcomers = std::vector<ClientLogon*>;

// Runs a statement that reads `newcomers` as the table "v" in place of its marker.
ZT::DatabaseQuery runFor(const ZT::DatabaseConnectionPtr& connection, const char* statement,
                         const Newcomers& newcomers)
{
    constexpr quint64 kLargest = std::numeric_limits<qint64>::max();
    std::vector<quint64> rows, addresses, freeSpaces, times;
    QStringList names, machineIds, serials, platforms;
    for (const ClientLogon* newcomer : newcomers) {
        const ClientReport& report = newcomer->report;
        rows.push_back(newcomer->row);
        names += report.name;
        machineIds += report.machineId;
        serials += report.serialOrMac;
        platforms += report.platform ? QString(QChar(report.platform)) : QString();
        addresses.push_back(report.address.toIPv4Address());
        freeSpaces.push_back(std::min(report.freeRootSpace, kLargest));
        times.push_back(report.time);
    }
    ZT::DatabaseQuery query(
        connection,
        fillText(statement,
                 "unnest(?::bigint[], ?::text[], ?::text[], ?::text[], ?::text[], ?::bigint[], "
                 "?::bigint[], ?::bigint[]) "
                 "AS v(id, name, machine_id, serial, platform, address, free_space, time)"));
    query.bindValues(ZT::idArray(rows), ZT::textArray(names), ZT::textArray(machineIds),
                     ZT::textArray(serials), ZT::textArray(platforms), ZT::idArray(addresses),
                     ZT::idArray(freeSpaces), ZT::idArray(times));
    query.exec();
    return query;
}

void addRows(const ZT::DatabaseConnectionPtr& connection, const Newcomers& newcomers)
{
    std::unordered_map<QString, ClientLogon*> byName;
    for (ClientLogon* newcomer : newcomers)
        byName[newcomer->report.name] = newcomer;
    ZT::DatabaseQuery added =
        runFor(connection,
               "INSERT INTO admin.user (name, unique_machine_id, serial_or_mac, last_connected, "
               "ip_address, platform, free_root_space, new_user_flag, state) "
               "SELECT name, nullif(machine_id, ''), serial, time, address, platform, free_space, "
               "1, 3 FROM %1 RETURNING id, name",
               newcomers);
    while (added.next()) {
        if (const auto newcomer = byName.find(added.valueString(1)); newcomer != byName.end())
            newcomer->second->row = added.valueUInt(0);
    }
}

} // namespace

void dbFindNewcomerRows(const ZT::DatabaseConnectionPtr& connection,
                        std::span<ClientLogon* const> newcomers)
{
    QStringList names, machineIds;
    for (const ClientLogon* newcomer : newcomers) {
        names += newcomer->report.name;
        if (!newcomer->report.machineId.isEmpty())
            machineIds += newcomer->report.machineId;
    }
    ZT::DatabaseQuery rows(connection,
                           "SELECT id, name, unique_machine_id FROM admin.user "
                           "WHERE new_user_flag = 1 AND ucg_id IS NULL "
                           "AND (name = ANY(?::text[]::citext[]) "
                           "OR unique_machine_id = ANY(?::text[])) ORDER BY last_connected, id");
    rows.bindValues(ZT::textArray(names), ZT::textArray(machineIds));
    std::unordered_map<QString, quint32> byName;
    std::unordered_map<QString, std::vector<quint32>> byMachineId; // the longest unseen first
    while (rows.next()) {
        byName.try_emplace(rows.valueString(1).toLower(), rows.valueUInt(0));
        byMachineId[rows.valueString(2)].push_back(rows.valueUInt(0));
    }

    std::unordered_set<quint32> taken;
    for (ClientLogon* newcomer : newcomers) {
        const auto row = byName.find(newcomer->report.name.toLower());
        newcomer->row = row == byName.end() ? 0 : row->second;
        taken.insert(newcomer->row);
    }
    for (ClientLogon* newcomer : newcomers) {
        if (newcomer->row != 0 || newcomer->report.machineId.isEmpty())
            continue;
        std::vector<quint32>& ofMachine = byMachineId[newcomer->report.machineId];
        if (ofMachine.size() < kMostRowsOfMachine)
            continue;
        const auto unused =
            std::ranges::find_if(ofMachine, [&](quint32 row) { return taken.insert(row).second; });
        newcomer->row = unused == ofMachine.end() ? 0 : *unused;
    }
}

void dbWriteNewcomers(const ZT::DatabaseConnectionPtr& connection,
                      std::span<ClientLogon* const> newcomers)
{
    Newcomers known, unknown;
    for (ClientLogon* newcomer : newcomers)
        (newcomer->row ? known : unknown).push_back(newcomer);
    ZT::logFailure(
        [&] {
            if (!known.empty())
                runFor(connection,
                       "UPDATE admin.user u SET name = v.name, unique_machine_id = "
                       "nullif(v.machine_id, ''), serial_or_mac = v.serial, last_connected = "
                       "v.time, ip_address = coalesce(nullif(v.address, 0), u.ip_address), "
                       "free_root_space = v.free_space, platform = "
                       "coalesce(nullif(v.platform, ''), u.platform) FROM %1 "
                       "WHERE u.id = v.id AND u.ucg_id IS NULL",
                       known);
            if (!unknown.empty())
                addRows(connection, unknown);
        },
        "[%1]: unable to write the rows of new clients, reason = %2", __func__);
}
