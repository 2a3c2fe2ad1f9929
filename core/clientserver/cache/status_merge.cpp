#include "clientserver/cache/status_merge.h"

#include "admindb/statuses/user_status.h"
#include "filesets/properties/fileset_status.h"

namespace {

using Category = FilesetStatusCategory;

// The weakest status: it doesn't take the place of these.
constexpr int kWeakStatus = 2049;
constexpr int kStrongerStatuses[] = {kStatusFilesetActive,     kStatusFilesetInstalled, 11,  21,
                                     kStatusFilesetInConflict, kStatusFilesetExcluded,  3000};
// The server gives these; a client that doesn't list them hasn't lost them.
constexpr int kKeptWhenUnlisted[] = {kStatusFilesetInConflict, kStatusFilesetAssociated,
                                     kStatusFilesetExcluded};
constexpr size_t kDeepestDependency = 1000; // each level takes some of the stack
constexpr Category kFailed[] = {Category::Error, Category::Warning};
constexpr Category kBusyOrFailed[] = {Category::Error, Category::Warning, Category::InProgress,
                                      Category::Excluded};

bool isAmong(const auto& table, auto value)
{
    return std::ranges::find(table, value) != std::end(table);
}

class DependencyPass {
public:
    DependencyPass(StatusRecords& records, const FilesetDependencyMap& dependencies)
        : m_records(records), m_dependencies(dependencies)
    {}

    void markDependencyFailure(quint32 revision, StatusRecord& record)
    {
        const auto rows = m_dependencies.find(revision);
        if (rows == m_dependencies.end() || record.action == StatusRecord::Delete ||
            !m_visited.insert(revision).second)
            return;
        m_path.insert(revision);
        const bool isBlocked = std::ranges::any_of(
            rows->second, [&](const auto& row) { return hasFailed(row.resolvedRevisionId); });
        m_path.erase(revision);

        if (record.status == kStatusFilesetDependencyFailed) {
            if (!isBlocked)
                change(record, record.statusFromUser);
        } else if (isBlocked && !isAmong(kBusyOrFailed, filesetStatusCategory(record.status))) {
            change(record, kStatusFilesetDependencyFailed);
        }
    }

private:
    // In a circle nobody fails because of itself.
    bool hasFailed(quint32 revision)
    {
        const auto held = m_records.find(revision);
        if (held == m_records.end() || held->second.action == StatusRecord::Delete ||
            m_path.contains(revision) || m_path.size() == kDeepestDependency)
            return false;
        markDependencyFailure(revision, held->second);
        return isAmong(kFailed, filesetStatusCategory(held->second.status));
    }

    static void change(StatusRecord& record, int status)
    {
        if (std::exchange(record.status, status) != status && record.action == StatusRecord::Keep)
            record.action = StatusRecord::WriteStatus;
    }

    StatusRecords& m_records;
    const FilesetDependencyMap& m_dependencies;
    IDSet m_visited;
    IDSet m_path;
};

} // namespace

qint64 bytesOf(const gpb_client::FilesetStatus& status)
{
    return qint64(status.SpaceUsedLong()) + kReportPlaceBytes;
}

qint64 StatusReports::bytesOfClient(ucgid_t client) const
{
    const auto full = fullStatusMap.find(client);
    const auto& map = full != fullStatusMap.end() ? fullStatusMap : singleFilesetStatusMap;
    const auto statuses = map.find(client);
    if (statuses == map.end())
        return 0;
    qint64 bytes = full != fullStatusMap.end() ? kReportPlaceBytes : 0;
    for (const auto& [revision, status] : statuses->second)
        bytes += bytesOf(status);
    return bytes;
}

const gpb_client::FilesetStatus* StatusReports::find(ucgid_t client, quint32 revision) const
{
    for (const auto* map : {&fullStatusMap, &singleFilesetStatusMap}) {
        if (const auto statuses = map->find(client); statuses != map->end()) {
            const auto status = statuses->second.find(revision);
            return status == statuses->second.end() ? nullptr : &status->second;
        }
    }
    return nullptr;
}

void StatusReports::updateFilesetStatus(ucgid_t client, gpb_client::FilesetStatus status)
{
    const auto full = fullStatusMap.find(client);
    auto& statuses = full != fullStatusMap.end() ? full->second : singleFilesetStatusMap[client];
    const quint32 revision = status.fs_revision_id();
    statuses.insert_or_assign(revision, std::move(status));
}

ReportedStatuses StatusReports::replaceFilesetStatuses(ucgid_t client, ReportedStatuses statuses)
{
    fullStatusMap[client].swap(statuses);
    if (auto single = singleFilesetStatusMap.extract(client))
        statuses.swap(single.mapped());
    return statuses;
}

void StatusReports::addOlder(StatusReports&& older)
{
    // `merge` takes only what isn't there yet.
    for (auto& [client, statuses] : older.fullStatusMap) {
        const auto [full, isNew] = fullStatusMap.try_emplace(client);
        if (!isNew)
            continue;
        full->second = std::move(statuses);
        if (auto newer = singleFilesetStatusMap.extract(client)) {
            for (auto& [revision, status] : newer.mapped())
                full->second.insert_or_assign(revision, std::move(status));
        }
    }
    for (auto& [client, statuses] : older.singleFilesetStatusMap) {
        if (!fullStatusMap.contains(client))
            singleFilesetStatusMap[client].merge(statuses);
    }
}

bool isStorable(const gpb_client::FilesetStatus& status)
{
    constexpr quint32 kLargest = std::numeric_limits<qint32>::max();
    return status.percentage() >= 0 && status.installtype() >= 0 && status.version() <= kLargest &&
           std::ranges::all_of(status.scripts(), [](const auto& script) {
               return script.activation_state() <= kLargest;
           });
}

bool mergeFilesetStatuses(StatusRecords& records, const ReportedStatuses& reported, bool isFull)
{
    qsizetype room = kMostStatusesOfClient - std::ssize(records);
    for (auto& [revision, record] : records) {
        if (isFull && !reported.contains(revision) && !record.isOsUpdate &&
            !isAmong(kKeptWhenUnlisted, record.status)) {
            record.action = StatusRecord::Delete;
            ++room;
        }
    }
    bool isComplete = true;
    for (const auto& [revision, report] : reported) {
        if (!isStorable(report))
            continue;
        if (!records.contains(revision) && room-- <= 0) {
            isComplete = false;
            continue;
        }
        StatusRecord& record = records[revision];
        if (report.status() != kWeakStatus || !isAmong(kStrongerStatuses, record.status))
            record.status = report.status();
        record.statusFromUser = report.status();
        if (report.has_is_selected_by_default())
            record.isSelectedByDefault = report.is_selected_by_default();
        record.report = &report;
        record.action = StatusRecord::Write;
    }
    return isComplete;
}

void markDependencyStatuses(StatusRecords& records, const FilesetDependencyMap& dependencies)
{
    DependencyPass pass(records, dependencies);
    for (auto& [revision, record] : records)
        pass.markDependencyFailure(revision, record);
}
