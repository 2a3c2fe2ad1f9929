#include "clientserver/cache/status_writeback.h"

#include "admindb/statuses/status_batch.h"
#include "admindb/statuses/user_status.h"
#include "runtime/db/refused_records.h"
#include "runtime/names/object_types.h"

namespace {

// Their stored rows are in memory together.
constexpr size_t kClientsAtOnce = 5000;

// Sorted.
std::vector<ucgid_t> clientsWithRow(const ZT::DatabaseConnectionPtr& connection,
                                    const StatusReports& reports)
{
    std::vector<qint64> ids; // one beyond the column's range turns negative, and matches nothing
    for (const auto* map : {&reports.fullStatusMap, &reports.singleFilesetStatusMap}) {
        for (const auto& [client, statuses] : *map)
            ids.push_back(qint64(client));
    }
    std::vector<ucgid_t> clients;
    if (ids.empty())
        return clients;
    ZT::DatabaseQuery query(
        connection,
        "SELECT DISTINCT ucg_id FROM admin.user WHERE ucg_id = ANY(?::bigint[]) ORDER BY ucg_id");
    query.addBindValue(ZT::idArray(ids));
    while (query.next())
        clients.push_back(query.valueULongLong(0));
    return clients;
}

struct Report {
    const ReportedStatuses& statuses;
    bool isFull;
};

Report reportOf(const StatusReports& reports, ucgid_t client)
{
    if (const auto full = reports.fullStatusMap.find(client); full != reports.fullStatusMap.end())
        return {full->second, true};
    return {reports.singleFilesetStatusMap.at(client), false};
}

void logUnstorable(ucgid_t client, const ReportedStatuses& statuses)
{
    constexpr qsizetype kLongestText = 1000;
    static LogThrottle throttle;
    for (const auto& [revision, status] : statuses) {
        if (!isStorable(status))
            throttle.log(kLogFatal, "[%1]: invalid parameters, ignoring. (userID = %2, %3)",
                         "syncToDB", client, status.ShortDebugString().substr(0, kLongestText));
    }
}

// Locks the rows. Only what the merge needs: whole messages would cost a fifth of the write-back.
// The ids go through a subquery, whose length the planner doesn't know: for thousands of them it
// would read the whole table, each time. So it would, with "+ 0" left out, to save the sorting.
std::unordered_map<ucgid_t, StatusRecords> lockRecords(const ZT::DatabaseConnectionPtr& connection,
                                                       std::span<const ucgid_t> clients)
{
    ZT::DatabaseQuery rows(
        connection,
        "SELECT U.user_id, U.fileset_revision_id, U.last_status, U.status_from_user, "
        "U.revision_selected_by_default, U.fileset_revision_id IN ("
        "  SELECT R.id FROM admin.fileset_revision R JOIN admin.fileset F ON F.id = R.fileset_id"
        "  WHERE F.sub_type IN (?, ?)) "
        "FROM admin.user_status U "
        "WHERE U.user_id = ANY(ARRAY(SELECT unnest(?::bigint[]))) AND U.fileset_revision_id <> 0 "
        "ORDER BY U.id + 0 FOR UPDATE OF U");
    rows.bindValues(int(ItemType::IosUpdateFileset), int(ItemType::MacOsMdmUpdateFileset),
                    ZT::idArray(std::vector(clients.begin(), clients.end())));
    std::unordered_map<ucgid_t, StatusRecords> records;
    ZT::logFailure(
        [&] {
            while (rows.next())
                records[rows.valueULongLong(0)].emplace(
                    rows.valueUInt(1), StatusRecord{rows.valueInt(2), rows.valueInt(3),
                                                    rows.valueBool(5), rows.valueBool(4)});
        },
        "[%1]: unable to find status records for userID %2, reason = %3", __func__,
        fillText("(%1 clients)", clients.size()));
    return records;
}

IDSet revisionsOf(const StatusRecords& records)
{
    IDSet revisions{0}; // of which no rows are read
    for (const auto& [revision, record] : records)
        revisions.insert(revision);
    return revisions;
}

// `stored` are the revisions that had a row before the merge.
void syncToDB(ucgid_t client, const StatusRecords& records, const IDSet& stored,
              const IDSet& macOsUpdates, StatusBatch& batch)
{
    for (const auto& [revision, record] : records) {
        switch (record.action) {
        case StatusRecord::Keep:
            break;
        case StatusRecord::Delete:
            // An update that is installed disappears from the client's list.
            if (record.status != kStatusFilesetInstalled || !macOsUpdates.contains(revision))
                batch.remove(client, revision);
            break;
        case StatusRecord::Write:
            if (record.statusFromUser != kStatusFilesetDeleted || macOsUpdates.contains(revision))
                batch.write(client, *record.report, record.status, record.isSelectedByDefault,
                            !stored.contains(revision));
            break;
        case StatusRecord::WriteStatus:
            batch.changeStatus(client, revision, record.status);
            break;
        }
    }
}

} // namespace

StatusModel readStatusModel(const ZT::DatabaseConnectionPtr& connection)
{
    StatusModel model{dbFilesetsGetAllFilesetDependencies(connection), {}};
    ZT::DatabaseQuery query(
        connection, "SELECT id FROM admin.fileset_revision WHERE fileset_id = ANY(?::bigint[])");
    query.addBindValue(ZT::idArray(dbGetMacOSUpdateFilesets(connection)));
    while (query.next())
        model.macOsUpdates.insert(query.valueUInt(0));
    return model;
}

void writeFilesetStatuses(const ZT::DatabaseConnectionPtr& connection, const StatusReports& reports,
                          const StatusModel& model)
{
    const std::vector<ucgid_t> all = clientsWithRow(connection, reports);
    for (const ucgid_t client : all)
        logUnstorable(client, reportOf(reports, client).statuses);

    const auto write = [&](std::span<const ucgid_t> clients) {
        auto allRecords = lockRecords(connection, clients);
        StatusBatch batch;
        for (const ucgid_t client : clients) {
            const Report report = reportOf(reports, client);
            StatusRecords& records = allRecords[client];
            const IDSet stored = revisionsOf(records);
            static LogThrottle throttle;
            if (!mergeFilesetStatuses(records, report.statuses, report.isFull))
                throttle.log(kLogFatal, "Client %1 has %2 fileset statuses: no more are written",
                             client, kMostStatusesOfClient);
            markDependencyStatuses(records, model.dependencies);
            syncToDB(client, records, stored, model.macOsUpdates, batch);
        }
        batch.execute(connection);
    };
    for (std::span rest(all); !rest.empty();) {
        const auto clients = rest.first(std::min(rest.size(), kClientsAtOnce));
        writeAllButRefused(connection, clients, write, "fileset statuses", std::identity());
        rest = rest.subspan(clients.size());
    }
}
