// What clients have reported about the fileset revisions that reach them: one row for each client
// and revision, with the results of its scripts. A failed statement throws.
#pragma once

#include "runtime/db/query.h"
#include "runtime/ids.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <array>
#include <unordered_map>

// The status codes that decide what happens to a row.
constexpr int kStatusFilesetActive = 4;
constexpr int kStatusFilesetDeleted = 6;
constexpr int kStatusFilesetInstalled = 7;
constexpr int kStatusFilesetAssociated = 14;
constexpr int kStatusFilesetInConflict = 24;
constexpr int kStatusFilesetInstalledViaAppStore = 109;
constexpr int kStatusFilesetDependencyFailed = 136;
constexpr int kStatusFilesetExcluded = 299;
// The first of these that a client reports gives the row its date of installation.
inline constexpr std::array kInstallDateStatuses = {
    kStatusFilesetActive, kStatusFilesetInstalledViaAppStore, kStatusFilesetExcluded,
    kStatusFilesetInstalled};

using StatusesByRevision = std::unordered_map<quint32, gpb_server::FilesetStatusData>;
using StatusesByClient = std::unordered_map<ucgid_t, StatusesByRevision>;

// A client without rows has no entry. With `lockRows` nobody else changes them until the caller's
// transaction ends.
StatusesByClient getAllFilesetsWithoutScripts(const ZT::DatabaseConnectionPtr& connection,
                                              const std::unordered_set<ucgid_t>& clients,
                                              bool lockRows);

// With the results of the scripts, in the order in which the client has reported them.
StatusesByRevision selectUserScriptStatuses(const ZT::DatabaseConnectionPtr& connection,
                                            ucgid_t client);

// Removes what says only that a revision of these filesets is on its way to the client: the rows
// that are "Associated" or "In Conflict(s)".
void dbUserStatusDeleteForStatuses(const ZT::DatabaseConnectionPtr& connection, ucgid_t client,
                                   const std::vector<int>& filesetIds);

struct UserStatusRecord {
    ucgid_t user_id = 0;
    quint32 fileset_revision_id = 0;
    quint32 fileset_version = 0;
    int status_value = 0;   // progress in percent
    qint64 status_date = 0; // seconds since 1970
    int last_status = 0;
    int install_type = 0;
    int status_from_user = 0;
    bool revision_selected_by_default = true;
    quint64 trigger_assoc_id = 0;
    QDateTime deploy_date;
    QDateTime install_date;
};

// Single rows. Belongs to the thread of its connection.
class DB_UserStatus {
public:
    explicit DB_UserStatus(const ZT::DatabaseConnectionPtr& connection);

    // 0, or -1 when there is no row.
    int getItem(ucgid_t user, int revision, UserStatusRecord& record);
    void deleteFilesetRevision(ucgid_t user, int revision);

    // The id of the row, or -1 when none was written: for a negative number, and for the status
    // "Deleted" unless `keepEvenIfDeleted`. Only `checkIfExists` looks at the stored row: its dates
    // go on, and "Deleted" removes it.
    qint64 newItem(ucgid_t user, int revision, bool selectedByDefault, int status,
                   int statusFromUser, int percentage, int version, int installType,
                   bool checkIfExists, bool keepEvenIfDeleted, quint32 triggerAssociation);
    // `scripts` take the place of the stored ones.
    qint64 newItemWithScripts(ucgid_t user, int revision, bool selectedByDefault, int status,
                              int statusFromUser, int percentage, int version, int installType,
                              const std::vector<gpb_server::FilesetScriptStatusData>& scripts,
                              bool checkIfExists, bool keepEvenIfDeleted,
                              quint32 triggerAssociation);

private:
    ZT::DatabaseConnectionPtr m_connection;
    ZT::DatabaseQuery m_delete;
    ZT::DatabaseQuery m_select;
    ZT::DatabaseQuery m_upsert;
};
