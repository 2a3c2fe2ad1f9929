/*
 * Changes the revisions of filesets: their properties, their modified mark and their removal, and
 * with them a fileset's completeness. Properties are written through dbFilesetSetProperties, which
 * lets the script and software update helpers work on them before they are stored; setting the
 * completeness of a revision runs its stored properties through the same path. Changes to folders
 * reach the revisions by way of the files in them. A removal first checks who still relies on the
 * revision and, where needed, makes another one the default.
 */
#include "admindb/content/fileset_changes.h"

#include "admindb/content/content_tree.h"
#include "admindb/content/filesets.h"
#include "admindb/content/id_columns.h"
#include "admindb/content/revision_scripts.h"
#include "admindb/content/software_updates.h"
#include "runtime/names/fileset_keys.h"
#include "runtime/text/text_forms.h"

// The helpers get the properties before they are turned into XML, so whatever they change in them
// is stored as well. The map belongs to the caller, who sees those changes too. Moving the UPDATE
// up would store the properties as they were before.
void dbFilesetSetProperties(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                            PropertyMap& properties, WorkCopies& copies)
{
    dbWriteRequirementScriptsIntoProperties(connection, revisionId, properties);
    dbReorderScriptIDs(connection, revisionId, properties, copies);
    const quint32 updateId = dbFilesetFindGenericUpdate(connection, revisionId, properties);
    ZT::logFailure(
        [&] {
            // The priority is stored twice, in the XML and in a column of its own. Both are taken
            // from the same map here, which keeps them equal. RETURNING gives the fileset for the
            // next statement without another query.
            ZT::DatabaseQuery query(connection,
                                    "UPDATE admin.fileset_revision SET properties_xml = ?, "
                                    "modified_flag = 1, priority = ? WHERE id = ? "
                                    "RETURNING fileset_id");
            query.bindValues(QString::fromUtf8(variantToPlistXml(properties)),
                             properties.values.value(fileset_keys::kPriority).toInt(), revisionId);
            const quint32 filesetId = query.scalarUInt();
            // With 0 no update was found, and the fileset keeps the generic_update_id that it has.
            if (updateId != 0)
                changeRows(connection,
                           "UPDATE admin.fileset SET generic_update_id = ? WHERE id = ?", updateId,
                           filesetId);
        },
        "%1: unable to set properties on fileset %2, reason = %3", __func__, revisionId);
}

// The column holds the opposite of the argument: a complete fileset gets a partial_flag of false.
// A revision of 0 means that only this flag is to change.
void dbFilesetSetCompleteStatus(const ZT::DatabaseConnectionPtr& connection, quint32 filesetId,
                                quint32 revisionId, bool complete, WorkCopies& copies)
{
    ZT::logFailure(
        [&] {
            changeRows(connection, "UPDATE admin.fileset SET partial_flag = ? WHERE id = ?",
                       !complete, filesetId);
        },
        "[%1]: unable to change fileset %2, reason = %3", __func__, filesetId);
    if (revisionId == 0)
        return;
    // Nothing is altered between reading and writing. The round trip is there for what
    // dbFilesetSetProperties does on the way: it runs the script and update steps again and marks
    // the revision as modified.
    PropertyMap properties = dbFilesetReturnProperties(connection, revisionId);
    dbFilesetSetProperties(connection, revisionId, properties, copies);
}

// An empty set matches no row and changes nothing.
void dbFilesetRevisionSetIsModified(const ZT::DatabaseConnectionPtr& connection,
                                    const IDSet& revisionIds)
{
    ZT::logFailure(
        [&] {
            changeRows(connection,
                       "UPDATE admin.fileset_revision SET modified_flag = 1 "
                       "WHERE id = ANY(?::bigint[])",
                       ZT::idArray(revisionIds));
        },
        "[%1]: unable to set modified flag to 1 for fileset revisions %2, reason = %3", __func__,
        joinNumbers(revisionIds, ", "));
}

IDSet dbFilesTouchAllFilesetRevisionsWithFolderTrees(const ZT::DatabaseConnectionPtr& connection,
                                                     const IDSet& folderIds)
{
    // Widened first, so that files deeper in the tree count as well and not just those that lie
    // directly in the given folders.
    const IDSet folders = dbFoldersGetFoldersWithParentRecursive(connection, folderIds);
    return ZT::logFailure(
        [&] {
            // Marks revisions but returns their filesets. RETURNING gives one row for each
            // revision, and the set merges them: revisions 20 and 21 of fileset 4 give just 4.
            return selectIds<IDSet>(connection,
                                    "UPDATE admin.fileset_revision SET modified_flag = 1 WHERE id "
                                    "IN (SELECT fileset_revision_id FROM admin.file "
                                    "WHERE parent_id = ANY(?::bigint[])) RETURNING fileset_id",
                                    ZT::idArray(folders));
        },
        "[%1]: unable to modify fileset, reason = %2", __func__);
}

// True means that the revision is gone, also when it didn't exist to begin with; false means that
// it stays, with the reason in the log. The row lock lasts until the end of the transaction, and
// none is begun here, so the caller has to hold one for the checks to stay valid up to the DELETE.
// A sole revision 9 can go with a successor of 0 or 9; with 12 as successor it is treated like one
// that has siblings, and 12 must then exist in the same fileset.
bool dbFilesetRevisionDelete(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                             qint64 successorId)
{
    // Only the presence of a row counts, so it doesn't matter which id a query selects.
    const auto exists = [&](const char* rows, const auto&... values) {
        return !selectIds(connection, rows, values...).empty();
    };
    return ZT::logFailure(
        [&] {
            // Locked first: an association that is just being pinned to it waits, and then fails.
            if (!exists("SELECT id FROM admin.fileset_revision WHERE id = ? FOR UPDATE",
                        revisionId))
                return true;
            // Two kinds of use are joined here: other revisions with a fixed dependency on this
            // one, and associations pinned to it. Its own dependencies don't count, as they don't
            // outlive it. An association counts only while its user group has a row. The check for
            // the last revision further down also splits the fileset's path: 3.8.20 gives 3, 8 and
            // 20, so an association with any group above the fileset keeps it in use too.
            const bool isNamed =
                exists("SELECT fileset_revision_id FROM admin.fileset_dependencies "
                       "WHERE fileset_revision_dependency_id = ? AND fileset_revision_id <> ? "
                       "UNION ALL SELECT a.id FROM admin.association_fileset_revision p "
                       "JOIN admin.association a ON a.id = p.association_id "
                       "JOIN admin.user_clone_group i ON i.id = a.user_group_id "
                       "WHERE p.fileset_revision_id = ?",
                       revisionId, revisionId, revisionId);
            // Also when the console names one that a second administrator has just deleted: the
            // last revision would go unawares.
            const bool needsSuccessor =
                exists("SELECT r.id FROM admin.fileset_revision r WHERE r.id = ? AND r.is_default "
                       "AND (?::bigint NOT IN (0, r.id) OR EXISTS (SELECT FROM "
                       "admin.fileset_revision o WHERE o.fileset_id = r.fileset_id "
                       "AND o.id <> r.id))",
                       revisionId, successorId);
            // The last one, while clients or other filesets still get the default one.
            const bool isMissed =
                exists("SELECT r.id FROM admin.fileset_revision r "
                       "JOIN admin.fileset f ON f.id = r.fileset_id WHERE r.id = ? "
                       "AND NOT EXISTS (SELECT FROM admin.fileset_revision o "
                       "  WHERE o.fileset_id = f.id AND o.id <> r.id) "
                       "AND (EXISTS (SELECT FROM admin.fileset_dependencies d "
                       "  WHERE d.fileset_dependency_id = f.id AND d.fileset_revision_id <> r.id) "
                       "OR EXISTS (SELECT FROM admin.association a "
                       "  JOIN admin.user_clone_group i ON i.id = a.user_group_id "
                       "  WHERE a.fileset_or_group_id = "
                       "  ANY(string_to_array(f.path::text, '.')::bigint[])))",
                       revisionId);
            // The order of the tests matters, since the last one is itself a change: the UPDATE
            // that moves the default runs only when nothing else has spoken against the removal.
            // So a refusal never leaves a moved default behind. It changes no row, and the
            // revision stays, when the successor is 0, the revision itself or one of another
            // fileset.
            const char* reason = nullptr;
            if (isNamed)
                reason = "an association or another revision names it";
            else if (isMissed)
                reason = "it is the last one of a fileset that is in use";
            else if (needsSuccessor &&
                     changeRows(connection,
                                "UPDATE admin.fileset_revision SET is_default = TRUE, "
                                "modified_flag = 1 WHERE id = ? AND id <> ? AND fileset_id = "
                                "(SELECT fileset_id FROM admin.fileset_revision WHERE id = ?)",
                                successorId, revisionId, revisionId) == 0)
                reason = "it is the default one, and no other of its fileset is to follow it";
            // Up to here a refused removal has changed nothing, so the caller can carry on with
            // its transaction.
            if (reason) {
                logMessage(kLogInfo, "The fileset revision %1 stays: %2", revisionId, reason);
                return false;
            }
            // The descriptors are found through the revision's file rows, so they have to go
            // before the revision does.
            changeRows(connection,
                       "DELETE FROM admin.security_descriptor WHERE object_id IN "
                       "(SELECT id FROM admin.file WHERE fileset_revision_id = ?)",
                       revisionId);
            changeRows(connection, "DELETE FROM admin.fileset_revision WHERE id = ?", revisionId);
            return true;
        },
        "[%1]: Unable to remove fileset revision %2, reason = %3", __func__, revisionId);
}
