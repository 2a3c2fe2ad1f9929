#include "admindb/content/tree_settings.h"

#include "admindb/content/content_changes.h"
#include "admindb/content/content_tree.h"
#include "admindb/content/fileset_changes.h"
#include "admindb/content/id_columns.h"
#include "runtime/db/attempt.h"

namespace {

constexpr quint32 kKeptBits = 0xFFFFFF08;
constexpr char kSetVerification[] = "zephtor_bits = (zephtor_bits & ?) | ?";

// The folders that hold files of the filesets, and all above them.
IDSet foldersOfFilesets(const ZT::DatabaseConnectionPtr& connection, const IDSet& filesetIds)
{
    if (filesetIds.empty())
        return {};
    return selectIds<IDSet>(
        connection,
        "WITH RECURSIVE above(id) AS (SELECT DISTINCT parent_id FROM admin.file "
        "WHERE fileset_revision_id IN (SELECT id FROM admin.fileset_revision "
        "WHERE fileset_id = ANY(?::bigint[])) "
        "UNION SELECT (SELECT parent_id FROM admin.folder WHERE id = above.id) FROM above"
        ") SELECT id FROM above",
        ZT::idArray(filesetIds));
}

// The folders of the revision that are this one or lie below it. Without the predefined ones, which
// every fileset hangs in, and those of the filesets that are to stay as they are.
IDSet collectFolderInfo(const ZT::DatabaseConnectionPtr& connection, quint32 folderId,
                        quint32 revisionId, const IDSet& keptFilesets)
{
    const IDSet kept = foldersOfFilesets(connection, keptFilesets);
    IDSet folders;
    for (const auto& [id, folder] : dbFilesGetAllFoldersOfFileset(connection, revisionId, true)) {
        if (id >= kFirstOrdinaryFolder && !kept.contains(id))
            folders.insert(id);
    }
    if (folderId == kRootFolder)
        return folders;
    const IDSet below = dbFoldersGetFoldersWithParentRecursive(connection, {folderId});
    std::erase_if(folders, [&](quint32 id) { return !below.contains(id); });
    return folders;
}

// `failure` names the revision in its first marker.
template <typename... Values>
void setOnFiles(const ZT::DatabaseConnectionPtr& connection, quint32 folderId, quint32 revisionId,
                const char* failure, const char* assignments, const Values&... values)
{
    const QString update =
        fillText("UPDATE admin.file SET %1 WHERE fileset_revision_id = ?", assignments);
    ZT::logFailure(
        [&] {
            if (folderId == kRootFolder)
                changeRows(connection, update, values..., revisionId);
            else
                changeRows(
                    connection, update + " AND parent_id = ANY(?::bigint[])", values..., revisionId,
                    ZT::idArray(dbFoldersGetFoldersWithParentRecursive(connection, {folderId})));
            dbFilesetRevisionSetIsModified(connection, {revisionId});
        },
        failure, revisionId);
}

constexpr char kAttributesFailure[] = "[dbFilesSetMultiAttributes]: unable to set attributes on "
                                      "files in fileset revision %1, reason = %2";
constexpr char kVerificationFailure[] = "[dbFilesSetMultiVerification]: unable to set verification "
                                        "on files in fileset revision %1, reason = %2";

} // namespace

IDSet setFolderTreeMode(const ZT::DatabaseConnectionPtr& connection, quint32 folderId, quint32 mode,
                        quint32 revisionId, const IDSet& keptFilesets)
{
    const IDSet folders = collectFolderInfo(connection, folderId, revisionId, keptFilesets);
    const IDSet changed = ZT::logFailure(
        [&] {
            return selectIds<IDSet>(connection,
                                    "UPDATE admin.folder SET unix_mode = ? "
                                    "WHERE id = ANY(?::bigint[]) AND unix_mode <> ? RETURNING id",
                                    mode, ZT::idArray(folders), mode);
        },
        "dbFoldersSetMode: unable to set mode, reason = %1");
    setOnFiles(connection, folderId, revisionId, kAttributesFailure, "unix_mode = ?", mode);
    return dbFilesTouchAllFilesetRevisionsWithFolderTrees(connection, changed);
}

IDSet setFolderTreeOwnership(const ZT::DatabaseConnectionPtr& connection, quint32 folderId,
                             qint32 owner, qint32 group, quint32 revisionId,
                             const IDSet& keptFilesets)
{
    const IDSet folders = collectFolderInfo(connection, folderId, revisionId, keptFilesets);
    IDSet changed = ZT::logFailure(
        [&] {
            return selectIds<IDSet>(
                connection,
                "UPDATE admin.folder SET unix_owner_id = ?, unix_group_id = ? "
                "WHERE id = ANY(?::bigint[]) AND (unix_owner_id <> ? OR unix_group_id <> ?) "
                "RETURNING id",
                owner, group, ZT::idArray(folders), owner, group);
        },
        "dbSetFolderAttributes: unable to set folder attribs, reason = %1");
    changed.merge(dbDeleteACLs(connection, folders));
    setOnFiles(connection, folderId, revisionId, kAttributesFailure,
               "unix_owner_id = ?, unix_group_id = ?", owner, group);
    return dbFilesTouchAllFilesetRevisionsWithFolderTrees(connection, changed);
}

void dbFilesSetTreeVerification(const ZT::DatabaseConnectionPtr& connection, quint32 folderId,
                                quint32 bits, quint32 revisionId)
{
    setOnFiles(connection, folderId, revisionId, kVerificationFailure, kSetVerification, kKeptBits,
               bits);
}

int dbSetFileVerification(const ZT::DatabaseConnectionPtr& connection, quint32 fileId, quint32 bits)
{
    IDSet revisions;
    const bool isDone = ZT::attempt(
        connection,
        [&] {
            revisions = selectIds<IDSet>(
                connection,
                fillText("UPDATE admin.file SET %1 WHERE id = ? RETURNING fileset_revision_id",
                         kSetVerification),
                kKeptBits, bits, fileId);
            dbFilesetRevisionSetIsModified(connection, revisions);
        },
        "%1: unable to modify file attributes for file id %2, reason = %3", __func__, fileId);
    return isDone && !revisions.empty() ? 0 : -1;
}
