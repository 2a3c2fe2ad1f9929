// What the reports of a client make of its stored fileset statuses. No database, no log.
#pragma once

#include "admindb/content/dependencies.h"
#include "runtime/ids.h"
#include "runtime/seeded_hash.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <optional>
#include <unordered_map>

using ReportedStatuses = std::unordered_map<quint32, gpb_client::FilesetStatus>; // by revision

// By ids as devices name them: who has no client yet may name any that nobody has.
template <typename Report>
using ReportsByClient = std::unordered_map<ucgid_t, Report, SeededHash>;

// What a report takes in memory, and its place in a map alone.
constexpr qint64 kReportPlaceBytes = 128;
qint64 bytesOf(const gpb_client::FilesetStatus& status);

// What clients have reported between two cycles. A client stands in one of the two maps.
struct StatusReports {
    ReportsByClient<ReportedStatuses> fullStatusMap; // all that the client holds
    ReportsByClient<ReportedStatuses> singleFilesetStatusMap;

    const gpb_client::FilesetStatus* find(ucgid_t client, quint32 revision) const; // may be null
    qint64 bytesOfClient(ucgid_t client) const;
    void updateFilesetStatus(ucgid_t client, gpb_client::FilesetStatus status);
    // Gives the client's earlier reports back, for the caller to free where it suits.
    ReportedStatuses replaceFilesetStatuses(ucgid_t client, ReportedStatuses statuses);
    // As if `older` had been reported before all that is here.
    void addOlder(StatusReports&& older);
};

struct StatusRecord {
    enum Action {
        Keep,
        Delete,
        Write,       // all of `report`
        WriteStatus, // `status` alone
    };

    int status = 0;
    int statusFromUser = 0; // as the client has said it
    bool isOsUpdate = false;
    std::optional<bool> isSelectedByDefault = {};
    const gpb_client::FilesetStatus* report = nullptr;
    Action action = Keep;
};
using StatusRecords = std::unordered_map<quint32, StatusRecord>; // of one client, by revision

// Each report of a client has all its rows read.
constexpr qsizetype kMostStatusesOfClient = 20'000;

// Whether all its numbers fit their columns.
bool isStorable(const gpb_client::FilesetStatus& status);

// The records point into `reported` afterwards. A status that isn't storable leaves its record as
// it is. A full report marks for deletion what it doesn't list, except what the client can't know
// of. False when revisions were left out, because the client has `kMostStatusesOfClient` already.
[[nodiscard]] bool mergeFilesetStatuses(StatusRecords& records, const ReportedStatuses& reported,
                                        bool isFull);

// A fileset whose dependency has failed counts as failed itself, unless it is busy or has a failure
// of its own; afterwards it is again what the client has said.
void markDependencyStatuses(StatusRecords& records, const FilesetDependencyMap& dependencies);
