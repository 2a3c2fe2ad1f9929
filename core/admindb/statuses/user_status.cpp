#include "admindb/statuses/user_status.h"

#include "runtime/db/read_row.h"
#include "runtime/names/object_types.h"
#include "runtime/text/text_forms.h"
#include "runtime/values.h"

namespace {

using Info = gpb_server::FilesetInfo;
using Script = gpb_server::FilesetScriptStatusData;

constexpr std::pair<int, Info::Type> kPayloadKinds[] = {
    {ItemType::ProfileFileset, Info::PROFILE},
    {ItemType::ITunesFileset, Info::ITUNES_APP},
    {ItemType::IosEnterpriseFileset, Info::ENTERPRISE_APP},
    {ItemType::IosHostedMediaFileset, Info::HOSTED_MEDIA},
    {ItemType::IosUpdateFileset, Info::OS_UPDATE},
    {ItemType::MacOsMdmUpdateFileset, Info::OS_UPDATE},
    {ItemType::EmmPolicyFragmentFileset, Info::POLICY_FRAGMENT},
    {ItemType::PlayStoreFileset, Info::PLAY_STORE_APP},
    {ItemType::DdmConfigFileset, Info::DDM_CONFIGURATION},
    {ItemType::DdmAssetFileset, Info::DDM_ASSET},
};

void readStatus(const ZT::DatabaseQuery& row, StatusesByClient& statuses)
{
    const ucgid_t client = row.valueULongLong(0);
    const quint32 revision = row.valueUInt(1);
    if (revision == 0)
        return;
    gpb_server::FilesetStatusData& status = statuses[client][revision];
    status.set_user_id(client);
    status.set_fs_revision_id(revision);
    status.mutable_fileset_info()->set_fileset_id(revision);
    const auto kind =
        std::ranges::find(kPayloadKinds, row.valueInt(10), &std::pair<int, Info::Type>::first);
    if (kind != std::end(kPayloadKinds))
        status.mutable_fileset_info()->set_fs_type(kind->second);
    status.set_status(row.valueInt(2));
    if (!row.isNull(3))
        status.set_percentage(row.valueInt(3));
    status.set_status_date(row.valueUInt(4));
    status.set_version(row.valueUInt(5));
    status.set_install_type(row.valueInt(6));
    status.set_status_from_user(row.valueInt(7));
    status.set_error_msg(row.valueStdString(8));
    status.set_is_selected_by_default(row.valueBool(9));
}

} // namespace

StatusesByClient getAllFilesetsWithoutScripts(const ZT::DatabaseConnectionPtr& connection,
                                              const std::unordered_set<ucgid_t>& clients,
                                              bool lockRows)
{
    StatusesByClient statuses;
    if (clients.empty())
        return statuses;
    // "+ 0": or the planner may read the whole table in the order of its ids.
    ZT::DatabaseQuery query(
        connection,
        QLatin1String("SELECT U.user_id, U.fileset_revision_id, U.last_status, U.status_value, "
                      "U.status_date, U.fileset_version, U.install_type, U.status_from_user, "
                      "U.error_msg, U.revision_selected_by_default, F.sub_type "
                      "FROM admin.user_status U "
                      "LEFT JOIN admin.fileset_revision R ON R.id = U.fileset_revision_id "
                      "LEFT JOIN admin.fileset F ON F.id = R.fileset_id "
                      "WHERE user_id = ANY(?::bigint[])") +
            QLatin1String(lockRows ? " ORDER BY U.id + 0 FOR UPDATE OF U" : ""));
    query.addBindValue(ZT::idArray(clients));
    try {
        while (query.next())
            readStatus(query, statuses);
    } catch (const ZT::DatabaseSQLException& exception) {
        logMessage(kLogFatal, "[%1]: unable to find status records for userID %2, reason = %3",
                   __func__, joinNumbers(clients, ", "), exception.what());
        throw;
    }
    return statuses;
}

StatusesByRevision selectUserScriptStatuses(const ZT::DatabaseConnectionPtr& connection,
                                            ucgid_t client)
{
    StatusesByRevision statuses =
        std::move(getAllFilesetsWithoutScripts(connection, {client}, false)[client]);
    if (statuses.empty())
        return statuses;
    ZT::DatabaseQuery query(connection,
                            "SELECT U.fileset_revision_id, S.file_id, S.script_path, "
                            "S.activation_state, S.execution_date, S.exit_code, S.script_type "
                            "FROM admin.user_status_scripts S "
                            "JOIN admin.user_status U ON U.id = S.user_status_id "
                            "WHERE user_id = ? ORDER BY U.id, S.execution_order");
    query.addBindValue(nullableIdVariant(client));
    while (query.next()) {
        const auto status = statuses.find(query.valueUInt(0));
        if (status == statuses.end())
            continue;
        Script& script = *status->second.add_scripts();
        script.set_file_id(query.valueUInt(1));
        script.set_script_path(query.valueStdString(2));
        script.set_activation_state(query.valueUInt(3));
        script.set_execution_date(query.valueLongLong(4));
        script.set_exit_code(query.isNull(5) ? -1 : query.valueInt(5));
        script.set_script_type(query.valueInt(6) ? Script::Installer : Script::Executable);
    }
    return statuses;
}

void dbUserStatusDeleteForStatuses(const ZT::DatabaseConnectionPtr& connection, ucgid_t client,
                                   const std::vector<int>& filesetIds)
{
    if (filesetIds.empty())
        return;
    ZT::DatabaseQuery query(
        connection, "DELETE FROM admin.user_status "
                    "WHERE user_id = ? AND last_status IN (?, ?) AND fileset_revision_id IN "
                    "(SELECT id FROM admin.fileset_revision "
                    " WHERE fileset_id = ANY(?::bigint[]))");
    query.bindValues(client, kStatusFilesetAssociated, kStatusFilesetInConflict,
                     ZT::idArray(filesetIds));
    query.exec();
}

DB_UserStatus::DB_UserStatus(const ZT::DatabaseConnectionPtr& connection)
    : m_connection(connection),
      m_delete(connection,
               "DELETE FROM admin.user_status WHERE user_id = ? AND fileset_revision_id = ?"),
      m_select(connection,
               "SELECT user_id, fileset_revision_id, status_value, status_date, last_status, "
               "fileset_version, install_type, status_from_user, revision_selected_by_default, "
               "trigger_assoc_id, deploy_date, install_date FROM admin.user_status "
               "WHERE user_id = ? AND fileset_revision_id = ?"),
      m_upsert(connection,
               "SELECT admin.atomic_upsert_user_status(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)")
{}

int DB_UserStatus::getItem(ucgid_t user, int revision, UserStatusRecord& record)
{
    m_select.bindValues(nullableIdVariant(user), quint32(revision));
    if (!ZT::logFailure([&] { return m_select.execAndNext(); },
                        "[%1]: unable to find user_status record for userID %2, fileset revision "
                        "%3, reason = %4",
                        __func__, user, revision))
        return -1;
    ZT::readRow(m_select, record.user_id, record.fileset_revision_id, record.status_value,
                record.status_date, record.last_status, record.fileset_version, record.install_type,
                record.status_from_user, record.revision_selected_by_default,
                record.trigger_assoc_id, record.deploy_date, record.install_date);
    return 0;
}

void DB_UserStatus::deleteFilesetRevision(ucgid_t user, int revision)
{
    m_delete.bindValues(nullableIdVariant(user), quint32(revision));
    ZT::logFailure([&] { m_delete.exec(); },
                   "[%1]: unable to delete user_status row for userID %2, fileset revision %3, "
                   "reason = %4",
                   __func__, user, revision);
}

qint64 DB_UserStatus::newItem(ucgid_t user, int revision, bool selectedByDefault, int status,
                              int statusFromUser, int percentage, int version, int installType,
                              bool checkIfExists, bool keepEvenIfDeleted,
                              quint32 triggerAssociation)
{
    if (percentage < 0 || version < 0 || installType < 0) {
        logMessage(kLogFatal,
                   "[%1]: invalid parameters, ignoring. (userID = %2, filesetRevision = %3, "
                   "revisionSelectedByDefault = %4, theStatus = %5, theStatusFromUser = %6, "
                   "percentage = %7, theVersion = %8, installType = %9, checkIfExists = %10, "
                   "keepEvenIfDeleted = %11, triggerAssocID = %12",
                   __func__, user, revision, selectedByDefault, status, statusFromUser, percentage,
                   version, installType, checkIfExists, keepEvenIfDeleted, triggerAssociation);
        return -1;
    }
    UserStatusRecord stored;
    const bool exists = checkIfExists && getItem(user, revision, stored) == 0;
    if (status == kStatusFilesetDeleted && !keepEvenIfDeleted) {
        if (exists)
            deleteFilesetRevision(user, revision);
        return -1;
    }

    const QDateTime now = QDateTime::currentDateTimeUtc();
    if (!exists || status != stored.last_status || percentage != 0)
        stored.status_date = now.toSecsSinceEpoch();
    if (status == kStatusFilesetAssociated) {
        stored.deploy_date = now;
        stored.install_date = {};
    } else if (std::ranges::count(kInstallDateStatuses, status) && !stored.install_date.isValid()) {
        stored.install_date = now;
    }
    m_upsert.bindValues(nullableIdVariant(user), quint32(revision), percentage, stored.status_date,
                        status, version, installType, statusFromUser, selectedByDefault,
                        nullableIdVariant(triggerAssociation), stored.deploy_date,
                        stored.install_date);
    return ZT::logFailure(
        [&] { return m_upsert.scalarLongLong(); },
        "[%1]: unable to update status record for userID %2, fileset Revision %3, reason = %4",
        __func__, user, revision);
}

qint64 DB_UserStatus::newItemWithScripts(ucgid_t user, int revision, bool selectedByDefault,
                                         int status, int statusFromUser, int percentage,
                                         int version, int installType,
                                         const std::vector<Script>& scripts, bool checkIfExists,
                                         bool keepEvenIfDeleted, quint32 triggerAssociation)
{
    const qint64 row =
        newItem(user, revision, selectedByDefault, status, statusFromUser, percentage, version,
                installType, checkIfExists, keepEvenIfDeleted, triggerAssociation);
    if (row == -1)
        return -1;
    const auto replaceScripts = [&] {
        ZT::DatabaseQuery upsert(
            m_connection, "SELECT admin.atomic_upsert_user_status_scripts(?, ?, ?, ?, ?, ?, ?, ?)");
        IDSet files;
        for (int order = 0; const Script& script : scripts) {
            upsert.bindValues(row, script.file_id(), order++,
                              QString::fromStdString(script.script_path()),
                              script.activation_state(), script.execution_date(),
                              script.exit_code(), int(script.script_type()));
            upsert.exec();
            files.insert(script.file_id());
        }
        ZT::DatabaseQuery others(m_connection,
                                 "DELETE FROM admin.user_status_scripts "
                                 "WHERE user_status_id = ? AND NOT (file_id = ANY(?::bigint[]))");
        others.bindValues(row, ZT::idArray(files));
        others.exec();
    };
    ZT::logFailure(
        replaceScripts,
        "[%1]: unable to update status record for userID %2, fileset Revision ID %3, reason = %4",
        "newItem", user, revision);
    return row;
}
