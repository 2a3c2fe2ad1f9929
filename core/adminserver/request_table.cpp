/*
 * Tells what the server knows of a request type in advance: its description, which data fields
 * name the objects it is about, its flags, who may ask, the handler and the largest payload. The
 * checks and the handling look a type up by its code and act on its row, so a type's behaviour is
 * changed here rather than there. Rows without a handler are there for the packets that consoles
 * get, and a request of such a type is answered with kIllegalRequest. The table is constant, so
 * threads can read it without a lock.
 */
#include "adminserver/request_table.h"

#include "inventory/ZTIClient.h"
#include "runtime/names/permission_keys.h"

// The handlers of sessions and administrators
#include "adminserver/handlers/logon.h"
#include "adminserver/handlers/permissions.h"

// … of clients, groups and associations
#include "adminserver/handlers/associations.h"
#include "adminserver/handlers/clients.h"
#include "adminserver/handlers/model.h"
#include "adminserver/handlers/new_clients.h"

// … of filesets, folders and files
#include "adminserver/handlers/files.h"
#include "adminserver/handlers/filesets.h"
#include "adminserver/handlers/folders.h"
#include "adminserver/handlers/forks.h"

// … of smart groups
#include "adminserver/handlers/smart_groups.h"

// … of the server itself
#include "adminserver/handlers/client_status.h"
#include "adminserver/handlers/directories.h"
#include "adminserver/handlers/kiosk.h"
#include "adminserver/handlers/logs.h"
#include "adminserver/handlers/preferences.h"
#include "adminserver/handlers/services.h"
#include "adminserver/handlers/status.h"

#include <QCoreApplication>

#include <algorithm>

using namespace permission_keys;

namespace {

// No flag at all: the request needs a session, is refused to imaging users, doesn't ask for the
// model lock and isn't announced by itself. It doesn't promise that the handler leaves everything
// as it is; clearing a fileset status has it too.
constexpr unsigned kRead = 0;
// Further flags are added with a bitwise or, as in kChange | kForImagingUsers for the steps by
// which an imaging user creates a fileset.
constexpr unsigned kChange = AdminRequestKind::Change;
// After the request, handle() adds an audit record and a change packet about the request itself,
// even if it failed. Without this flag only those go out that the handler or its actions have
// added.
constexpr unsigned kAnnounced = AdminRequestKind::Announced;
// Such requests can run side by side, but not during a model update or another session's revert.
// They don't wait for its end: the answer is kModelUpdateRunning, and the handler isn't called.
constexpr unsigned kSharesModelLock = AdminRequestKind::SharesModelLock;
// For a session of an imaging user this flag alone decides, and the row's permission isn't asked.
// ZTS_NEW_FILE, for example, names kFilesetsModify, but an imaging user gets through without that
// key, while other administrators need it.
constexpr unsigned kForImagingUsers = AdminRequestKind::ForImagingUsers;
// Only the logon row names it. Where handle() opens no transaction, it has nothing to undo when a
// handler throws, so what the handler has committed by then stays.
constexpr unsigned kNoTransaction = AdminRequestKind::NoTransaction;
// The audit records of the request are dropped before each announcement, including those that its
// deferred actions add. Its change packets still go to the change manager.
constexpr unsigned kNotAudited = AdminRequestKind::NotAudited;
// The handler gets an empty connection and must not use it. For the same reason an upload's row
// can't ask for the model lock, which is taken on the connection.
constexpr unsigned kUpload = AdminRequestKind::Upload;
// A running model update still refuses the request at its start, but the lock taken for that check
// is given back before the handler begins. Duplicating a fileset is the one row with it, so its
// handler can't count on a lock held by handle().
constexpr unsigned kLateModelLock = AdminRequestKind::LateModelLock;
// The description is looked up in the translations under the context "QObject", so a changed text
// in such a row no longer matches its translation.
constexpr unsigned kTranslated = AdminRequestKind::TranslatedDescription;
// The request passes both the session check and, as one before logon, needs no permission. Its
// handler therefore answers callers of whom nothing is known yet.
constexpr unsigned kNeedsNoSession = AdminRequestKind::NeedsNoSession;
// Instead of a session the request has to bring an admin key value; an empty one is refused. If
// the session is still empty after the handler, the logon failed and isn't announced, whatever the
// other flags say.
constexpr unsigned kBeginsSession = AdminRequestKind::BeginsSession;
// In the row for folder info it stands alone, and all that is said of kRead holds there as well.
constexpr unsigned kResultNotLogged = AdminRequestKind::ResultNotLogged;
// With a 1 in data field 2 the request isn't announced; with any other value it is. Only the
// creation of imaging associations has this flag, although the creation of other associations goes
// to the same handler.
constexpr unsigned kDryRunUnannounced = AdminRequestKind::DryRunUnannounced;
// Has to be set for each type whose packets have preferences as their payload: removeSecrets()
// goes by this flag alone, and without it passes the payload on unchanged. On a type with some
// other payload it would do harm, since bytes that don't parse as preferences are replaced by
// nothing.
constexpr unsigned kCarriesPreferences = AdminRequestKind::CarriesPreferences;

// Where one key doesn't say who may.

bool maySetPreferences(const AdminRecord& session, const gpb_server::AdminRequest&)
{
    // Either key is enough, which the single key of a row couldn't express.
    return session.mayUse(kGeneralChangePreferences) ||
           session.mayUse(kClientsManageAutomaticEnrollment);
}

// Needs kClientsModify in any case, and the key for tracking on top if the requested state is
// Missing or Tracked. Someone with kClientsModify alone can thus set the other states, but is
// refused these two; the key for tracking alone permits nothing here.
bool mayChangeState(const AdminRecord& session, const gpb_server::AdminRequest& request)
{
    // The field has the number that the database uses for a state. It is converted before the
    // comparison, so the check doesn't depend on how states are numbered there.
    const ZTIClient::State state = ucgStateFromDbValue(int(request.datafield1()));
    const bool isTracking =
        state == ZTIClient::State::Missing || state == ZTIClient::State::Tracked;
    return session.mayUse(kClientsModify) &&
           (!isTracking || session.mayUse(kClientsTurnTrackingOnOff));
}

// Whoever may only change the items could lift their own level.
bool maySetFilesetLevels(const AdminRecord& session, const gpb_server::AdminRequest&)
{
    return session.mayUse(kFilesetsModify) && session.mayUse(kFilesetsSetPermissions);
}

// Asks for both keys, as for filesets. The two requests that set levels share one handler,
// adminSetAdminItemPermissions, so the row's check is what ties each request type to its own pair
// of keys.
bool maySetClientLevels(const AdminRecord& session, const gpb_server::AdminRequest&)
{
    return session.mayUse(kClientsModify) && session.mayUse(kClientsSetPermissions);
}

// clang-format off
// What the data field with this number names.
constexpr ObjectSlot item(int field) { return {KeyType::Device, field}; }
// The function gives the type of the key, the slot in the row its place in the packet, and the two
// needn't agree. Both requests that set levels put admin(1) into the fileset slot, so an
// administrator's id from data field 1 travels there.
constexpr ObjectSlot admin(int field) { return {KeyType::AdminUniqueId, field}; }
// In the row of ZTS_NEW_FILE, fileset(7) becomes {KeyType::Fileset, 7}: the id is read from data
// field 7. One field may fill two slots, as where fileset(1) is both the object and the fileset.
constexpr ObjectSlot fileset(int field) { return {KeyType::Fileset, field}; }
// Rows for a single file put it into the object slot. Moving files is different: there file(1) is
// the parent, and no object is named.
constexpr ObjectSlot file(int field) { return {KeyType::File, field}; }
// The field number depends on the request and has to match what consoles send: changing a folder
// has the folder in field 1 and its parent in 2, changing a file has the parent folder in 2.
constexpr ObjectSlot folder(int field) { return {KeyType::Folder, field}; }
// Used by the duplication of a fileset, where field 1 is both object and fileset, and field 2 the
// parent.
constexpr ObjectSlot group(int field) { return {KeyType::FilesetGroup, field}; }
// Deleting a revision takes it for two slots, revision(1) for the fileset and revision(2) for the
// revision itself.
constexpr ObjectSlot revision(int field) { return {KeyType::FilesetRevision, field}; }

// The largest payloads, where a MiB isn't enough for the largest fleets and filesets
constexpr qint32 kSettings = 16 << 20;
// For lists of ids. 16 << 20 is 16,777,216 bytes, which leaves about 16 bytes for each of a
// million ids.
constexpr qint32 kIds = 16 << 20;
// 134,217,728 bytes: with 100,000 clients in one request, about 1,342 bytes for each record.
constexpr qint32 kRecords = 128 << 20;  // of all clients
// 268,435,456 bytes, so a million files have about 268 bytes each. A limit has to stay below 2048
// << 20, which no longer fits into a qint32.
constexpr qint32 kRevision = 256 << 20; // its properties with all their scripts, or a million files

// A row's last line has the flags, who may ask, the handler, and the largest payload.
constexpr AdminRequestKind kKinds[] = {
    {gpb_server::ZTS_ADMIN_REQUEST_PRE_LOGON_INFO, "administrator pre logon information fetch", {},
     kNeedsNoSession, {}, answerPreLogin},
    {gpb_server::ZTS_ADMIN_REQUEST_LOGON, "administrator logon", {},
     kAnnounced | kNoTransaction | kBeginsSession | kResultNotLogged, {}, adminLogon},
    {gpb_server::ZTS_ADMIN_GET_PREFERENCES, nullptr, {},
     kForImagingUsers, {}, getPreferences},
    {gpb_server::ZTS_ADMIN_SET_PREFERENCES, "set preferences", {},
     kChange | kCarriesPreferences, maySetPreferences, adminSetPreferences, kSettings},
    {gpb_server::ZTS_ADMIN_GET_LDAP_EXTRACT_RECORDS, nullptr, {},
     kRead, {}, getLDAPExtract},
    {gpb_server::ZTS_ADMIN_SCHEDULE_LDAP_EXTRACT, "schedule LDAP extraction", {},
     kChange | kTranslated, kGeneralChangePreferences, scheduleLdapExtract},
    {gpb_server::ZTS_ADMIN_REMOTE_WIPE, "set/remove wipe flag",
     {.object = item(1)},
     kChange | kTranslated, kClientsRemoteWipe, remoteWipe},
    {gpb_server::ZTS_ADMIN_TEXT_SEARCH, nullptr, {},
     kRead, {}, textSearch},
    {gpb_server::ZTS_ADMIN_REVERT_MODEL, "request to revert model", {},
     kChange, kServerRevertModel, adminRevertModel},
    {gpb_server::ZTS_ADMIN_SERVER_STATUS, "server status requested", {},
     kRead, {}, getServerStatus},
    {gpb_server::ZTS_ADMIN_GET_LOGFILE, "request the server's logfile", {},
     kRead, {}, getLogFile},
    {gpb_server::ZTS_ADMIN_GET_AUDIT_LOGFILE, nullptr, {},
     kRead, kServerAuditing, getAuditLogFile},
    {gpb_server::ZTS_ADMIN_GET_AUDIT_LOGFILE_DATES, nullptr, {},
     kRead, kServerAuditing, getAuditLogFileDates},
    {gpb_server::ZTS_NEW_USERS, "create new users from a list", {},
     kChange, kClientsModify, adminProcessNewUsers, kRecords},
    {gpb_server::ZTS_DUPLICATE_USER, "duplicate specific user(s)", {},
     kChange, kClientsModify, duplicateUser, kRecords},
    {gpb_server::ZTS_UCG_BATCH_CHANGE_STATE, "change client state", {},
     kChange, mayChangeState, batchChangeState, kRecords},
    {gpb_server::ZTS_UCG_BATCH_CHANGE_MANAGEMENT_MODE, "change management mode", {},
     kChange, kClientsModify, batchChangeManagementMode, kRecords},
    {gpb_server::ZTS_CLONE_BATCH_CREATE, "create clone(s) of an existing object(s)", {},
     kChange, kClientsModify, cloneBatchCreate, kIds},
    {gpb_server::ZTS_ASSOCIATION_BATCH_DELETE, "delete associations", {},
     kChange, kAssociationsModify, batchDeleteAssociations, kIds},
    {gpb_server::ZTS_ASSOCIATION_BATCH_CREATE, "create new associations", {},
     kChange, kAssociationsModify, batchCreateAssociations, kRecords},
    {gpb_server::ZTS_ASSOCIATION_BATCH_EDIT, "modify associations", {},
     kChange, kAssociationsModify, batchEditAssociations, kRecords},
    {gpb_server::ZTS_SUBASSOCIATION_UPDATE, "update sub-associations", {},
     kChange, kAssociationsModifyImaging, updateSubAssociations, kRecords},
    {gpb_server::ZTS_IMAGING_ASSOCIATION_BATCH_DELETE, "delete imaging associations", {},
     kChange, kAssociationsModifyImaging, batchDeleteAssociations, kIds},
    {gpb_server::ZTS_IMAGING_ASSOCIATION_BATCH_CREATE, "create new imaging associations", {},
     kChange | kDryRunUnannounced, kAssociationsModifyImaging, batchCreateAssociations, kRecords},
    {gpb_server::ZTS_SET_FILESET_DEPENDENCIES, "set fileset dependencies",
     {.object = fileset(1), .fileset = fileset(1)},
     kChange, kFilesetsModify, setFilesetDependencies, kIds},
    {gpb_server::ZTS_CHECK_FOR_SMART_FILTER_REBUILD, "Smart Filter Check", {},
     kForImagingUsers, {}, checkSmartFilterRebuild},
    {gpb_server::ZTS_EXECUTE_SMART_FILTER_REBUILD_RESULTS, "execute smart filter rebuild", {},
     kRead, {}, mergeSmartFilterChanges},
    {gpb_server::ZTS_MERGE_AUTO_UPDATES_FROM_LDAP, "merge auto updates from LDAP", {},
     kSharesModelLock, {}, adminImportLDAPAndRemoveTriggers},
    {gpb_server::ZTS_LIST_ALL_KIOSK_CATEGORIES, nullptr, {},
     kRead, {}, listAllKioskCategories},
    {gpb_server::ZTS_SET_KIOSK_CATEGORIES, "set kiosk categories", {},
     kChange, kGeneralChangePreferences, setKioskCategories, kRecords},
    {gpb_server::ZTS_READ_SMART_FILTER, "read smart filter data",
     {.parent = item(1)},
     kChange, {}, getSmartFilter},
    {gpb_server::ZTS_REFRESH_SMART_GROUP, "refresh smart group",
     {.parent = item(1)},
     kChange, {}, refreshSmartGroup},
    {gpb_server::ZTS_REFRESH_ALL_SMART_GROUPS, "refresh all smart groups", {},
     kChange, {}, refreshAllSmartGroups},
    {gpb_server::ZTS_GET_ALL_USERS_AND_GROUPS, nullptr, {},
     kForImagingUsers, {}, getAllUsersGroupsAndClones},
    {gpb_server::ZTS_DUPLICATE_FILESET, "duplicate fileset",
     {.object = group(1), .parent = group(2), .fileset = group(1)},
     kChange | kLateModelLock, kFilesetsModify, duplicateFileset},
    {gpb_server::ZTS_GET_ALL_FILESETS_AND_GROUPS, "Get All Filesets", {},
     kForImagingUsers, {}, getAllFilesetsAndGroups},
    {gpb_server::ZTS_COMPLETE_BATCH_FILESET, "fileset creation completed",
     {.object = fileset(1), .fileset = fileset(1)},
     kChange | kForImagingUsers, kFilesetsModify, setFilesetCompleteStatus},
    {gpb_server::ZTS_DELETE_FILESET_OBJECTS, nullptr,
     {.fileset = fileset(1)},
     kChange, kFilesetsModify, deleteFilesetObjects, kIds},
    {gpb_server::ZTS_GET_FILESET_GROUP_INFO, "get fileset group info", {},
     kForImagingUsers, {}, getFilesetGroupInfo},
    {gpb_server::ZTS_GET_ALL_FILESET_FOLDERS, nullptr, {},
     kRead, {}, getAllFilesetFolders},
    {gpb_server::ZTS_WINDRIVER_IMAGING_FILESET_ROOT_FOLDER, nullptr, {},
     kRead, {}, answerWindowsDriverRootFolder},
    {gpb_server::ZTS_FILESET_BATCH_CREATE_FILES_FOLDERS, "batch creation of files and folder for a fileset",
     {.object = fileset(1), .fileset = fileset(1)},
     kChange | kForImagingUsers, kFilesetsModify, filesetBatchCreateFilesFolders, kRevision},
    {gpb_server::ZTS_MERGE_FOLDER_TO_FOLDER, "Merge Folders", {},
     kChange, kFilesetsModify, adminMergeFolderToFolder},
    {gpb_server::ZTS_SET_FILESET_PROPERTIES, "set fileset properties",
     {.object = fileset(1), .fileset = fileset(1), .revision = fileset(2)},
     kChange | kForImagingUsers, kFilesetsModify, setFilesetProperties, kRevision},
    {gpb_server::ZTS_GET_PROPERTIES_OF_FILESET, nullptr, {},
     kForImagingUsers, {}, getFilesetProperties},
    {gpb_server::ZTS_NEW_FOLDER, "New Folder",
     {.parent = folder(1)},
     kChange, kFilesetsModify, newFolder},
    {gpb_server::ZTS_DELETE_FOLDER, "Delete Folder",
     {.object = folder(1), .fileset = fileset(2)},
     kChange, kFilesetsModify, batchDeleteFolders},
    {gpb_server::ZTS_LIST_ALL_FOLDERS, nullptr, {},
     kRead, {}, listAllFolders},
    {gpb_server::ZTS_GET_FOLDER_INFO_MULTI, "get folder info", {},
     kResultNotLogged, {}, getFolderInfoMulti, kIds},
    {gpb_server::ZTS_FIND_FOLDER_NAME, "find folder name", {},
     kRead, {}, findFolderName},
    {gpb_server::ZTS_CHANGE_FOLDER, "change folder",
     {.object = folder(1), .parent = folder(2)},
     kChange, kFilesetsModify, changeFolder},
    {gpb_server::ZTS_SET_FOLDER_ATTRIBUTES, "set folder attributes",
     {.object = folder(1)},
     kChange, kFilesetsModify, setFolderAttributes},
    {gpb_server::ZTS_SET_MULTI_FILE_MODE, "set attributes for multiple files",
     {.object = folder(1), .fileset = fileset(6)},
     kChange, kFilesetsModify, setMultiFileMode},
    {gpb_server::ZTS_SET_MULTI_FILE_OWNERSHIP, "set multi-file ownership",
     {.object = folder(1), .fileset = fileset(6)},
     kChange, kFilesetsModify, setMultiFileOwnership},
    {gpb_server::ZTS_SET_MULTI_FILE_VERIFICATION, "set multi-file verification",
     {.object = folder(1), .fileset = fileset(2), .revision = revision(4)},
     kChange, kFilesetsModify, setMultiFileVerification},
    {gpb_server::ZTS_NEW_FILE, "new file object",
     {.parent = folder(1), .fileset = fileset(7), .revision = revision(8)},
     kChange | kForImagingUsers, kFilesetsModify, newFile},
    {gpb_server::ZTS_SEND_FILEFORK_DATA, nullptr,
     {.object = file(1)},
     kUpload | kForImagingUsers, kFilesetsModify, writeUploadedDataFile},
    {gpb_server::ZTS_GET_FILEFORK_DATA, "get file object data", {},
     kRead, {}, getFileforkData},
    {gpb_server::ZTS_DELETE_FILE, "delete a single file object",
     {.object = file(1), .lookUp = ObjectSlots::FileOwner},
     kChange, kFilesetsModify, deleteFile},
    {gpb_server::ZTS_LIST_ALL_FILES, nullptr, {},
     kRead, {}, listAllFiles},
    {gpb_server::ZTS_LIST_ALL_FILES_WITH_NAME, nullptr, {},
     kRead, {}, listAllFilesWithName},
    {gpb_server::ZTS_CHECK_PROFILE_VALIDITY, nullptr, {},
     kRead, {}, checkProfileValidity},
    {gpb_server::ZTS_GET_FILESET_SPECIAL_FILE_PAYLOAD, nullptr, {},
     kRead, {}, getRevisionFileContents},
    {gpb_server::ZTS_FIND_FILE_BY_NAME, nullptr, {},
     kRead, {}, findFileByName},
    {gpb_server::ZTS_CHANGE_FILE, "modify a single file object",
     {.object = file(1), .parent = folder(2), .fileset = fileset(3)},
     kChange, kFilesetsModify, changeFile},
    {gpb_server::ZTS_MOVE_FILES, "move files to another parent/fileset",
     {.parent = file(1), .fileset = fileset(2)},
     kChange, kFilesetsModify, moveFiles, kIds},
    {gpb_server::ZTS_SET_FILE_ATTRIBUTES, "set file object attributes",
     {.object = file(1), .lookUp = ObjectSlots::FileOwner},
     kChange, kFilesetsModify, setFileAttributes},
    {gpb_server::ZTS_SET_FILE_VERIFICATION, "set file object verification",
     {.object = file(1), .lookUp = ObjectSlots::FileOwner},
     kChange, kFilesetsModify, setFileVerification},
    {gpb_server::ZTS_GET_FILE_INFO_MULTI, "get file info", {},
     kRead, {}, getFileInfoMulti, kIds},
    {gpb_server::ZTS_GET_ASSOCIATION_INFO_BATCH, "Get All Associations", {},
     kForImagingUsers, {}, getAssociationInfoBatch},
    {gpb_server::ZTS_GET_IMAGING_ASSOCIATION_INFO_BATCH, "Get All Imaging Associations", {},
     kRead, {}, getImagingAssociationInfoBatch},
    {gpb_server::ZTS_USERADMIN_SET_FILESETS_GROUPS_PERMISSION, "set filesets/groups permissions",
     {.fileset = admin(1), .lookUp = ObjectSlots::FilesetOrGroup},
     kChange, maySetFilesetLevels, adminSetAdminItemPermissions},
    {gpb_server::ZTS_USERADMIN_SET_CLIENTS_GROUP_PERMISSION, "set clients/groups admin permissions",
     {.fileset = admin(1), .lookUp = ObjectSlots::Item},
     kChange, maySetClientLevels, adminSetAdminItemPermissions},
    {gpb_server::ZTS_USERADMIN_BATCH_GET_ITEM_PERMISSIONS, "get items admin permissions", {},
     kRead, {}, batchGetItemPermissions, kIds},
    {gpb_server::ZTS_CURRENTADMIN_BATCH_GET_ITEM_PERMISSIONS, "get item permissions for current admin connection", {},
     kRead, {}, batchGetItemPermissions, kIds},
    {gpb_server::ZTS_ADD_AUTO_ENROLL_EVAL_SMART_GROUPS, "schedule evaluation of smart groups after an auto enrollment", {},
     kSharesModelLock | kTranslated, {}, adminProcessAddAutoEnrolledEvalSmartGroups},
    {gpb_server::ZTS_CONVERT_SG_TO_STANDARD, "convert smart group to standard group", {},
     kChange, kClientsModify, convertSmartGroupsToStandardGroups, kIds},
    {gpb_server::ZTS_RESTART_WEB_SERVICES, "restart MDM apache server", {},
     kChange, kGeneralChangePreferences, restartWebServicesLater},
    {gpb_server::ZTS_SERVER_LOCK_UNLOCK_CLIENT, "lock/unlock client", {},
     kChange, kClientsModify, lockUnlockClients, kRecords},
    {gpb_server::ZTS_CLEAR_FILESET_STATUS_FOR_CLIENT_ID, "clear fileset status", {},
     kRead, kClientsClearFilesetStatus, clearFilesetStatusForClient},
    {gpb_server::ZTS_SERVER_GET_ALL_CLIENT_STATS, "get all client statistics", {},
     kForImagingUsers, {}, getAllClientStats},
    {gpb_server::ZTS_SERVER_GET_SHORT_USER_STATS, "get 'short' user stats from server", {},
     kNotAudited, {}, getUserStats},
    {gpb_server::ZTS_SERVER_GET_USER_STATS, "get user stats from server", {},
     kNotAudited, {}, getUserStats},
    {gpb_server::ZTS_RESTART_GRAFANA_SERVICE, nullptr, {},
     kChange, kGeneralChangePreferences, restartGrafanaServiceLater},
    {gpb_server::ZTS_DELETE_FILESET_REVISION, nullptr,
     {.fileset = revision(1), .revision = revision(2)},
     kChange, kFilesetsModify, deleteFilesetRevision},

    // No requests. Of such changes the server tells consoles, in packets of these types.
    {gpb_server::ZTS_ADMIN_NO_REQUEST, nullptr, {},
     kRead},
    {gpb_server::ZTS_ADMIN_REVERT_MODEL_STARTED, "revert server model start", {},
     kChange},
    {gpb_server::ZTS_NEW_AUTOADD_USERS, "create new users from auto add", {},
     kChange},
    {gpb_server::ZTS_CHANGE_USER, "modify a specific user", {},
     kChange},
    {gpb_server::ZTS_UCG_BATCH_DELETE, "delete clients/groups/clones", {},
     kChange},
    {gpb_server::ZTS_CHANGE_CLONE, "modify a clone object", {},
     kChange},
    {gpb_server::ZTS_NEW_GROUP, "create a new group", {},
     kChange},
    {gpb_server::ZTS_CHANGE_GROUP, "modify a group", {},
     kChange},

    // Not answered here: consoles have the web application do such work, over its own interface.
    {gpb_server::ZTS_UCG_BATCH_MOVE, "move clients/groups/clones", {},
     kChange},
    {gpb_server::ZTS_NEW_FILESET_GROUP, "new fileset group", {},
     kChange},
    {gpb_server::ZTS_CREATE_BATCH_FILESET, "batch create new fileset", {},
     kChange},
    {gpb_server::ZTS_DELETE_FILESET, "delete fileset", {},
     kChange},
    {gpb_server::ZTS_DELETE_FILESET_GROUP, "delete fileset group", {},
     kChange},
    {gpb_server::ZTS_CHANGE_FILESET_OR_GROUP, "modify a fileset or fileset group", {},
     kChange},
    {gpb_server::ZTS_FILESET_CHANGE_GROUP, "fileset change group", {},
     kChange},
    {gpb_server::ZTS_ADMIN_GET_MOBILE_FILESET_REPORT_KEYS, "get iOS fileset report", {},
     kChange | kNotAudited | kTranslated},
    {gpb_server::ZTS_SERVER_GET_ALL_FILESET_CLIENT_STATS, "get fileset report", {},
     kNotAudited | kTranslated},
    {gpb_server::ZTS_SERVER_DEPLOYMENT_CREATED, nullptr, {},
     kChange},
    {gpb_server::ZTS_SERVER_DEPLOYMENT_MODIFIED, nullptr, {},
     kChange},
    {gpb_server::ZTS_SERVER_DEPLOYMENTS_DELETED, nullptr, {},
     kChange},
};
// clang-format on

} // namespace

// The reference points into the constant table, so callers may keep it as long as they like. The
// code has to be one that has a row; numbers of unknown origin need the check that
// adminRequestDescription() makes first.
const AdminRequestKind& adminRequestKind(gpb_server::AdminRequestType code)
{
    // Searches from the top, so rows can stand in any order and are grouped by subject. If a code
    // had two rows, the second would never be found.
    const auto* kind = std::find_if(std::begin(kKinds), std::end(kKinds),
                                    [&](const AdminRequestKind& row) { return row.code == code; });
    // A new request type needs its row before anything asks for it, even if the server only sends
    // packets of that type. In debug builds the assertion finds a forgotten one.
    Q_ASSERT(kind != std::end(kKinds));
    return *kind;
}

// The words for a type in texts that people read. An unknown number gives an empty string, a row
// without a description the type's name.
QString adminRequestDescription(gpb_server::AdminRequestType code)
{
    // Has to come before the lookup, which expects a code with a row.
    if (!gpb_server::AdminRequestType_IsValid(code))
        return {};
    const AdminRequestKind& kind = adminRequestKind(code);
    // Protobuf's name of the enum value stands in, so ZTS_ADMIN_GET_PREFERENCES is described by
    // just these letters.
    if (!kind.description)
        return QString::fromStdString(gpb_server::AdminRequestType_Name(code));
    // Without a matching translation translate() returns the text as it is, so "schedule LDAP
    // extraction" at worst stays English. "set preferences" lacks the flag and reads the same in
    // each language.
    return kind.flags & kTranslated ? QCoreApplication::translate("QObject", kind.description)
                                    : QString::fromUtf8(kind.description);
}
