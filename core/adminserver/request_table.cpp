#include "adminserver/request_table.h"

#include "adminserver/handlers/handlers.h"
#include "runtime/names/permission_keys.h"

#include <algorithm>

using namespace permission_keys;

namespace {

constexpr unsigned kRead = 0;
constexpr unsigned kChange = AdminRequestKind::Change;
constexpr unsigned kForImagingUsers = AdminRequestKind::ForImagingUsers;
constexpr unsigned kNoTransaction = AdminRequestKind::NoTransaction;

// The session's key, where one is needed, and the handler follow. Two codes have rules of their own
// in request_checks.cpp: 4 (set preferences) and 26 (change state).
// clang-format off
constexpr AdminRequestKind kKinds[] = {
    {gpb_server::ZTS_ADMIN_NO_REQUEST, kRead},
    {gpb_server::ZTS_ADMIN_REQUEST_PRE_LOGON_INFO, kForImagingUsers, {}, answerPreLogin},
    {gpb_server::ZTS_ADMIN_REQUEST_LOGON, kChange | kForImagingUsers | kNoTransaction, {}, adminLogon},
    {gpb_server::ZTS_ADMIN_GET_PREFERENCES, kForImagingUsers, {}, getPreferences},
    {gpb_server::ZTS_ADMIN_SET_PREFERENCES, kChange},
    {gpb_server::ZTS_ADMIN_GET_LDAP_EXTRACT_RECORDS, kRead},
    {gpb_server::ZTS_ADMIN_SCHEDULE_LDAP_EXTRACT, kChange, kGeneralChangePreferences},
    {gpb_server::ZTS_ADMIN_REMOTE_WIPE, kChange, kClientsRemoteWipe},
    {gpb_server::ZTS_ADMIN_TEXT_SEARCH, kRead},
    {gpb_server::ZTS_ADMIN_REVERT_MODEL, kChange, kServerRevertModel},
    {gpb_server::ZTS_ADMIN_REVERT_MODEL_STARTED, kChange},
    {gpb_server::ZTS_ADMIN_SERVER_STATUS, kRead, {}, getServerStatus},
    {gpb_server::ZTS_ADMIN_GET_LOGFILE, kRead},
    {gpb_server::ZTS_ADMIN_GET_AUDIT_LOGFILE, kRead, kServerAuditing},
    {gpb_server::ZTS_ADMIN_GET_AUDIT_LOGFILE_DATES, kRead, kServerAuditing},
    {gpb_server::ZTS_NEW_AUTOADD_USERS, kChange},
    {gpb_server::ZTS_NEW_USERS, kChange, kClientsModify},
    {gpb_server::ZTS_CHANGE_USER, kChange},
    {gpb_server::ZTS_DUPLICATE_USER, kChange, kClientsModify},
    {gpb_server::ZTS_UCG_BATCH_CHANGE_STATE, kChange},
    {gpb_server::ZTS_UCG_BATCH_CHANGE_MANAGEMENT_MODE, kChange, kClientsModify},
    {gpb_server::ZTS_UCG_BATCH_MOVE, kChange},
    {gpb_server::ZTS_UCG_BATCH_DELETE, kChange},
    {gpb_server::ZTS_CLONE_BATCH_CREATE, kChange, kClientsModify},
    {gpb_server::ZTS_ASSOCIATION_BATCH_DELETE, kChange, kAssociationsModify},
    {gpb_server::ZTS_ASSOCIATION_BATCH_CREATE, kChange, kAssociationsModify},
    {gpb_server::ZTS_ASSOCIATION_BATCH_EDIT, kChange, kAssociationsModify},
    {gpb_server::ZTS_SUBASSOCIATION_UPDATE, kChange, kAssociationsModifyImaging},
    {gpb_server::ZTS_IMAGING_ASSOCIATION_BATCH_DELETE, kChange, kAssociationsModifyImaging},
    {gpb_server::ZTS_IMAGING_ASSOCIATION_BATCH_CREATE, kChange, kAssociationsModifyImaging},
    {gpb_server::ZTS_SET_FILESET_DEPENDENCIES, kChange, kFilesetsModify},
    {gpb_server::ZTS_CHECK_FOR_SMART_FILTER_REBUILD, kForImagingUsers},
    {gpb_server::ZTS_EXECUTE_SMART_FILTER_REBUILD_RESULTS, kRead},
    {gpb_server::ZTS_MERGE_AUTO_UPDATES_FROM_LDAP, kRead},
    {gpb_server::ZTS_LIST_ALL_KIOSK_CATEGORIES, kRead},
    {gpb_server::ZTS_SET_KIOSK_CATEGORIES, kChange, kGeneralChangePreferences},
    {gpb_server::ZTS_READ_SMART_FILTER, kChange},
    {gpb_server::ZTS_REFRESH_SMART_GROUP, kChange},
    {gpb_server::ZTS_REFRESH_ALL_SMART_GROUPS, kChange},
    {gpb_server::ZTS_CHANGE_CLONE, kChange},
    {gpb_server::ZTS_NEW_GROUP, kChange},
    {gpb_server::ZTS_CHANGE_GROUP, kChange},
    {gpb_server::ZTS_GET_ALL_USERS_AND_GROUPS, kForImagingUsers},
    {gpb_server::ZTS_DUPLICATE_FILESET, kChange, kFilesetsModify},
    {gpb_server::ZTS_NEW_FILESET_GROUP, kChange},
    {gpb_server::ZTS_GET_ALL_FILESETS_AND_GROUPS, kForImagingUsers},
    {gpb_server::ZTS_CREATE_BATCH_FILESET, kChange},
    {gpb_server::ZTS_COMPLETE_BATCH_FILESET, kChange | kForImagingUsers, kFilesetsModify},
    {gpb_server::ZTS_DELETE_FILESET, kChange},
    {gpb_server::ZTS_DELETE_FILESET_OBJECTS, kChange, kFilesetsModify},
    {gpb_server::ZTS_DELETE_FILESET_GROUP, kChange},
    {gpb_server::ZTS_CHANGE_FILESET_OR_GROUP, kChange},
    {gpb_server::ZTS_GET_FILESET_GROUP_INFO, kForImagingUsers},
    {gpb_server::ZTS_FILESET_CHANGE_GROUP, kChange},
    {gpb_server::ZTS_GET_ALL_FILESET_FOLDERS, kRead},
    {gpb_server::ZTS_WINDRIVER_IMAGING_FILESET_ROOT_FOLDER, kRead},
    {gpb_server::ZTS_FILESET_BATCH_CREATE_FILES_FOLDERS, kChange | kForImagingUsers, kFilesetsModify},
    {gpb_server::ZTS_MERGE_FOLDER_TO_FOLDER, kChange, kFilesetsModify},
    {gpb_server::ZTS_SET_FILESET_PROPERTIES, kChange | kForImagingUsers, kFilesetsModify},
    {gpb_server::ZTS_GET_PROPERTIES_OF_FILESET, kForImagingUsers},
    {gpb_server::ZTS_NEW_FOLDER, kChange, kFilesetsModify},
    {gpb_server::ZTS_DELETE_FOLDER, kChange, kFilesetsModify},
    {gpb_server::ZTS_LIST_ALL_FOLDERS, kRead},
    {gpb_server::ZTS_GET_FOLDER_INFO_MULTI, kRead},
    {gpb_server::ZTS_FIND_FOLDER_NAME, kRead},
    {gpb_server::ZTS_CHANGE_FOLDER, kChange, kFilesetsModify},
    {gpb_server::ZTS_SET_FOLDER_ATTRIBUTES, kChange, kFilesetsModify},
    {gpb_server::ZTS_SET_MULTI_FILE_MODE, kChange, kFilesetsModify},
    {gpb_server::ZTS_SET_MULTI_FILE_OWNERSHIP, kChange, kFilesetsModify},
    {gpb_server::ZTS_SET_MULTI_FILE_VERIFICATION, kChange, kFilesetsModify},
    {gpb_server::ZTS_NEW_FILE, kChange | kForImagingUsers, kFilesetsModify},
    {gpb_server::ZTS_SEND_FILEFORK_DATA, kChange, kFilesetsModify},
    {gpb_server::ZTS_GET_FILEFORK_DATA, kRead},
    {gpb_server::ZTS_DELETE_FILE, kChange, kFilesetsModify},
    {gpb_server::ZTS_LIST_ALL_FILES, kRead},
    {gpb_server::ZTS_LIST_ALL_FILES_WITH_NAME, kRead},
    {gpb_server::ZTS_CHECK_PROFILE_VALIDITY, kRead},
    {gpb_server::ZTS_GET_FILESET_SPECIAL_FILE_PAYLOAD, kRead},
    {gpb_server::ZTS_FIND_FILE_BY_NAME, kRead},
    {gpb_server::ZTS_CHANGE_FILE, kChange, kFilesetsModify},
    {gpb_server::ZTS_MOVE_FILES, kChange, kFilesetsModify},
    {gpb_server::ZTS_SET_FILE_ATTRIBUTES, kChange, kFilesetsModify},
    {gpb_server::ZTS_SET_FILE_VERIFICATION, kChange, kFilesetsModify},
    {gpb_server::ZTS_GET_FILE_INFO_MULTI, kRead},
    {gpb_server::ZTS_GET_ASSOCIATION_INFO_BATCH, kForImagingUsers},
    {gpb_server::ZTS_GET_IMAGING_ASSOCIATION_INFO_BATCH, kRead},
    {gpb_server::ZTS_USERADMIN_SET_FILESETS_GROUPS_PERMISSION, kChange, kFilesetsModify},
    {gpb_server::ZTS_USERADMIN_SET_CLIENTS_GROUP_PERMISSION, kChange, kClientsModify},
    {gpb_server::ZTS_USERADMIN_BATCH_GET_ITEM_PERMISSIONS, kRead},
    {gpb_server::ZTS_CURRENTADMIN_BATCH_GET_ITEM_PERMISSIONS, kRead},
    {gpb_server::ZTS_ADMIN_GET_MOBILE_FILESET_REPORT_KEYS, kChange},
    {gpb_server::ZTS_ADD_AUTO_ENROLL_EVAL_SMART_GROUPS, kRead},
    {gpb_server::ZTS_CONVERT_SG_TO_STANDARD, kChange, kClientsModify},
    {gpb_server::ZTS_RESTART_WEB_SERVICES, kChange, kGeneralChangePreferences},
    {gpb_server::ZTS_SERVER_LOCK_UNLOCK_CLIENT, kChange, kClientsModify},
    {gpb_server::ZTS_CLEAR_FILESET_STATUS_FOR_CLIENT_ID, kRead},
    {gpb_server::ZTS_SERVER_GET_ALL_FILESET_CLIENT_STATS, kRead},
    {gpb_server::ZTS_SERVER_GET_ALL_CLIENT_STATS, kForImagingUsers},
    {gpb_server::ZTS_SERVER_GET_SHORT_USER_STATS, kRead},
    {gpb_server::ZTS_SERVER_GET_USER_STATS, kRead},
    {gpb_server::ZTS_SERVER_DEPLOYMENT_CREATED, kChange},
    {gpb_server::ZTS_SERVER_DEPLOYMENT_MODIFIED, kChange},
    {gpb_server::ZTS_SERVER_DEPLOYMENTS_DELETED, kChange},
    {gpb_server::ZTS_RESTART_GRAFANA_SERVICE, kChange, kGeneralChangePreferences},
    {gpb_server::ZTS_DELETE_FILESET_REVISION, kChange, kFilesetsModify},
};
// clang-format on

} // namespace

const AdminRequestKind& adminRequestKind(gpb_server::AdminRequestType code)
{
    const auto* kind = std::find_if(std::begin(kKinds), std::end(kKinds),
                                    [&](const AdminRequestKind& row) { return row.code == code; });
    Q_ASSERT(kind != std::end(kKinds));
    return *kind;
}
