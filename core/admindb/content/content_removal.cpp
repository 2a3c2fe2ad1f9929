/*
 * Deletes files and folders from a revision and merges folders, within one revision or from one
 * into another. Since revisions share folders, a folder is deleted only when no file of any
 * revision and no remaining folder lies in it; that is why the files are deleted or moved first
 * and the folders pruned afterwards. Folder trees come with parents before children: they are
 * walked forwards to build the same tree elsewhere, and backwards to prune. Where a revision is
 * given, its scripts follow their files: they are removed, moved along or passed on to the file
 * that replaces theirs.
 */
#include "admindb/content/content_removal.h"

#include "admindb/content/content_batch.h"
#include "admindb/content/content_changes.h"
#include "admindb/content/content_tree.h"
#include "admindb/content/fileset_changes.h"
#include "admindb/content/filesets.h"
#include "admindb/content/id_columns.h"
#include "admindb/content/revision_scripts.h"
#include "filesets/properties/scripts.h"
#include "runtime/db/transaction.h"
#include "runtime/text/text_forms.h"

#include <ranges>

namespace {

IDSet idsOf(const std::vector<FolderLink>& tree)
{
    IDSet ids;
    for (const FolderLink& folder : tree)
        ids.insert(folder.id);
    return ids;
}

// As the log has always named them.
constexpr char kBatchDeleteFiles[] =
    "bool dbBatchDeleteFiles(const ZT::DatabaseConnectionPtr&, const IDSet&, quint32)";
constexpr char kBatchDeleteFolder[] =
    "bool dbBatchDeleteFolder(const ZT::DatabaseConnectionPtr&, quint32, quint32)";

// Deletes without asking what the folders hold, so callers must have found them empty.
void deleteFolders(const ZT::DatabaseConnectionPtr& connection, const IDSet& folderIds)
{
    changeRows(connection, "DELETE FROM admin.folder WHERE id = ANY(?::bigint[])",
               ZT::idArray(folderIds));
    dbDeleteACLs(connection, folderIds);
}

struct Pruning {
    // Also set for an empty predefined folder, although that one stays.
    bool hasFoundEmpty = false;
    // Such a folder stays because of one below it.
    bool hasKeptParent = false; // a folder that holds no files
};

Pruning removeEmptyFolders(const ZT::DatabaseConnectionPtr& connection,
                           const std::vector<FolderLink>& tree)
{
    const QString ids = ZT::idArray(idsOf(tree));
    // A duplication holds the folders of files that nobody else can see yet. The files are looked
    // for afterwards, so that one which has just ended isn't missed.
    const IDSet unused = selectIds<IDSet>(
        connection,
        "SELECT id FROM admin.folder WHERE id = ANY(?::bigint[]) FOR UPDATE SKIP LOCKED", ids);
    // A plain read doesn't wait for row locks. A folder that is in this set but not in `unused` is
    // therefore locked by another transaction, and is treated below as if it held files.
    const IDSet withRow = selectIds<IDSet>(
        connection, "SELECT id FROM admin.folder WHERE id = ANY(?::bigint[])", ids);
    const IDSet withFiles = selectIds<IDSet>(
        connection, "SELECT DISTINCT parent_id FROM admin.file WHERE parent_id = ANY(?::bigint[])",
        ids);

    Pruning pruning;
    IDSet withFolders;
    IDSet empty;
    // Children come before their parents, so what stays below a folder is known when its turn
    // comes. Say 300 holds 301: without files, 301 is empty and doesn't count for 300, so both go.
    // With a file in 301, 300 is noted as a parent, stays, and sets `hasKeptParent`.
    for (const FolderLink& folder : std::views::reverse(tree)) {
        const bool hasRow = withRow.contains(folder.id);
        const bool hasFiles =
            withFiles.contains(folder.id) || (hasRow && !unused.contains(folder.id));
        const bool isEmpty = !hasFiles && !withFolders.contains(folder.id);
        pruning.hasFoundEmpty |= isEmpty;
        pruning.hasKeptParent |= !hasFiles && !isEmpty;
        if (isEmpty && folder.id >= kFirstOrdinaryFolder) {
            empty.insert(folder.id);
        } else if (hasRow || !isEmpty) {
            // Folders that stay hold their parent too: those in use, and empty predefined ones
            // that have a row. An empty predefined folder without a row holds nothing.
            withFolders.insert(folder.parentId);
            if (isEmpty)
                logMessage(kLogDebug, "skipping call to delete predefined folder ID %1", folder.id);
        }
    }
    deleteFolders(connection, empty);
    return pruning;
}

// For each folder of the tree, the one at the same place below the target.
std::unordered_map<quint32, quint32> mirrorFolders(const ZT::DatabaseConnectionPtr& connection,
                                                   const std::vector<FolderLink>& tree,
                                                   quint32 targetId)
{
    std::unordered_map<quint32, quint32> mirror;
    // With the same folder on both sides only the revision of the files changes. Folders are
    // shared, so each stands for itself and none is created.
    if (tree.front().id == targetId) {
        for (const FolderLink& folder : tree)
            mirror.emplace(folder.id, folder.id);
        return mirror;
    }
    FolderMap rows;
    DBFolderGetter(connection).getFolderBatch(idsOf(tree), [&](const DB_Folder& folder) {
        rows.emplace(folder.id, folder);
    });
    std::vector<WantedFolder> wanted;
    std::unordered_map<quint32, size_t> places;
    // The first folder is the source itself, which gets no copy: the target stands in for it.
    for (const FolderLink& folder : tree | std::views::drop(1)) {
        WantedFolder copy{rows.at(folder.id), std::nullopt};
        copy.row.parent_id = targetId;
        // Parents come first, so their places are known by now. If 300 is the source, holding 301,
        // which holds 302, then 301 gets place 0 and lies in the target, and 302 gets place 1 with
        // 0 as its parent.
        if (const auto parent = places.find(folder.parentId); parent != places.end())
            copy.parent = parent->second;
        places.emplace(folder.id, wanted.size());
        wanted.push_back(std::move(copy));
    }
    const std::vector<quint32> ids = dbFoldersFindOrCreate(connection, wanted);
    mirror.emplace(tree.front().id, targetId);
    for (const auto& [id, place] : places)
        mirror.emplace(id, ids[place]);
    return mirror;
}

void mergeScripts(const ZT::DatabaseConnectionPtr& connection, quint32 fromRevisionId,
                  quint32 toRevisionId, const IDSet& moved, const Replacements& replacements,
                  WorkCopies& copies)
{
    PropertyMap from = dbFilesetReturnProperties(connection, fromRevisionId);
    PropertyMap to = dbFilesetReturnProperties(connection, toRevisionId);
    bool hasMovedScript = false;
    for (const quint32 id : scriptFilesOf(from)) {
        // Within one revision `from` and `to` are two copies of the same properties, so there is
        // nothing to move between them.
        if (fromRevisionId != toRevisionId && moved.contains(id))
            hasMovedScript |= moveScriptsOfFile(id, from, to);
    }
    if (hasMovedScript)
        dbFilesetSetProperties(connection, fromRevisionId, from, copies);
    // The call stands first because it has to run even when scripts were moved; the other way
    // round, || would skip it.
    if (passScriptsOn(replacements, to) || hasMovedScript)
        dbFilesetSetProperties(connection, toRevisionId, to, copies);
    else
        dbRenewScriptPaths(connection, toRevisionId);
}

} // namespace

void dbBatchDeleteFiles(const ZT::DatabaseConnectionPtr& connection, const IDSet& fileIds,
                        quint32 revisionId, WorkCopies& copies)
{
    // The revision isn't marked as modified either.
    if (fileIds.empty())
        return;
    ZT::logFailure(
        [&] {
            PropertyMap properties = dbFilesetReturnProperties(connection, revisionId);
            if (removeScriptsOfFiles(fileIds, properties))
                dbFilesetSetProperties(connection, revisionId, properties, copies);
            dbFilesBatchDeleteItems(connection, fileIds, revisionId);
            dbFilesetRevisionSetIsModified(connection, {revisionId});
        },
        "%1: unable to batch delete files from fileset revision = %2; reason = %3",
        kBatchDeleteFiles, revisionId);
}

int dbFilesDeleteItemAndScripts(const ZT::DatabaseConnectionPtr& connection, quint32 fileId,
                                WorkCopies& copies)
{
    DB_File file;
    // The row is read for its revision, which the deletion and the scripts both depend on.
    if (DBFileGetter(connection, fileId, file) != 0)
        return -1;
    dbBatchDeleteFiles(connection, {fileId}, file.fileset_revision_id, copies);
    return 0;
}

bool dbBatchDeleteFolder(const ZT::DatabaseConnectionPtr& connection, const IDSet& folderIds,
                         quint32 revisionId, WorkCopies& copies)
{
    return ZT::logFailure(
        [&] {
            const std::vector<FolderLink> tree = dbFoldersGetTree(connection, folderIds);
            IDSet fileIds;
            // Only files of this revision are taken. Folders that hold files of others are thus
            // still in use when the pruning looks at them.
            for (const PlacedFile& file : dbFilesInFolders(connection, revisionId, idsOf(tree)))
                fileIds.insert(file.id);
            dbBatchDeleteFiles(connection, fileIds, revisionId, copies);
            const Pruning pruning = removeEmptyFolders(connection, tree);
            // dbBatchDeleteFiles has marked the revision only if there were files; this covers a
            // tree that had none.
            if (pruning.hasFoundEmpty)
                dbFilesetRevisionSetIsModified(connection, {revisionId});
            return !pruning.hasKeptParent;
        },
        "%1: unable to batch delete folder id = %2; reason = %3", kBatchDeleteFolder,
        joinNumbers(folderIds, ", "));
}

MergeResult mergeFolderIntoFolder(const ZT::DatabaseConnectionPtr& connection,
                                  RevisionFolder source, RevisionFolder target, bool overwrite,
                                  WorkCopies& copies)
{
    const std::vector<FolderLink> tree = dbFoldersGetTree(connection, {source.folderId});
    // A folder can't go into its own subtree, so the target is looked for among these. When source
    // and target are the same folder, the revisions have to differ instead.
    const IDSet sourceFolders = idsOf(tree);
    // Everything lies below the root, also a folder whose parent has got lost.
    if (source.folderId == target.folderId
            ? source.revisionId == target.revisionId
            : source.folderId == kRootFolder || sourceFolders.contains(target.folderId))
        return MergeResult::IntoItself;

    ZT::DatabaseTransaction savepoint({}, connection); // a conflict undoes the new folders
    const auto mirror = mirrorFolders(connection, tree, target.folderId);
    IDSet targetFolders;
    for (const auto& [from, to] : mirror)
        targetFolders.insert(to);

    std::vector<quint32> moved;
    std::vector<quint32> newParents;
    QHash<FilePlace, quint32> newPlaces;
    for (const PlacedFile& file : dbFilesInFolders(connection, source.revisionId, sourceFolders)) {
        moved.push_back(file.id);
        newParents.push_back(mirror.at(file.place.parentId));
        newPlaces.insert({newParents.back(), file.place.name}, file.id);
    }
    Replacements replaced;
    for (const PlacedFile& file : dbFilesInFolders(connection, target.revisionId, targetFolders)) {
        // The lookup gives 0 for a place that no moved file goes to. If file 7 is to lie in folder
        // 400 under the name that file 9 has there, 9 is noted with 7 as its newcomer.
        if (const quint32 newcomer = newPlaces.value(file.place))
            replaced.insert(file.id, newcomer);
    }
    if (!overwrite && !replaced.empty())
        return MergeResult::Conflict;
    // Where P/A goes into P, the files of P/A make way for those of P/A/A by moving themselves.
    for (const quint32 id : moved)
        replaced.remove(id);

    dbFilesBatchDeleteItems(connection, IDSet(replaced.keyBegin(), replaced.keyEnd()),
                            target.revisionId);
    ZT::logFailure(
        [&] {
            // unnest pairs the arrays by position, so both must have the same length and order:
            // {7, 8} with {400, 401} puts 7 into 400 and 8 into 401.
            changeRows(connection,
                       "UPDATE admin.file f SET parent_id = moved.parent_id, "
                       "fileset_revision_id = ? FROM unnest(?::bigint[], ?::bigint[]) "
                       "AS moved(id, parent_id) WHERE f.id = moved.id",
                       target.revisionId, ZT::idArray(moved), ZT::idArray(newParents));
        },
        "dbFilesChangeParentIDAndFilesetID: unable to modify parentID and filesetID of files to "
        "%1 %2, reason = %3",
        target.folderId, target.revisionId);
    // The tree is read again because mirrored folders may have been created below the source: when
    // P/A goes into P, P/A/A/B becomes P/A/B.
    removeEmptyFolders(connection, dbFoldersGetTree(connection, {source.folderId}));
    mergeScripts(connection, source.revisionId, target.revisionId,
                 IDSet(moved.begin(), moved.end()), replaced, copies);
    dbFilesetRevisionSetIsModified(connection, {source.revisionId, target.revisionId});
    savepoint.commit();
    return MergeResult::Merged;
}

// Goes by folders alone: files move whatever their revision, and neither properties nor the marks
// of revisions are touched.
void dbFoldersMergeFolder(const ZT::DatabaseConnectionPtr& connection, quint32 sourceId,
                          quint32 targetId)
{
    if (dbFoldersGetFoldersWithParentRecursive(connection, {sourceId}).contains(targetId))
        return;
    // The list grows while it is walked, hence the index and the copied pair: adding an element
    // can move the others and would invalidate iterators and references.
    std::vector<std::pair<quint32, quint32>> merges{{sourceId, targetId}};
    IDSet visited{sourceId};
    for (size_t next = 0; next < merges.size(); ++next) {
        const auto [from, to] = merges[next];
        changeRows(connection, "UPDATE admin.file SET parent_id = ? WHERE parent_id = ?", to, from);
        for (const DB_Folder& folder : dbFoldersGetAllFolders(connection, from)) {
            DB_Folder namesake;
            // Without a namesake the folder moves as a whole, with all that it holds. Otherwise
            // the pair waits for its own round: if 301 and 401 have the same name, the content of
            // 301 goes into 401. `visited` keeps a folder from being queued twice.
            if (dbFoldersGetItemByNameParent(connection, folder.name, to, namesake) != 0)
                dbFoldersChangeParentID(connection, folder.id, to);
            else if (visited.insert(folder.id).second)
                merges.emplace_back(folder.id, namesake.id);
        }
    }
    // Pairs found later lie deeper, so going backwards removes the inner folders before the outer
    // ones are tested. One row is enough to show that a folder is still in use.
    for (const auto& [from, to] : std::views::reverse(merges)) {
        const bool isEmpty = selectIds(connection,
                                       "SELECT id FROM admin.file WHERE parent_id = ? UNION ALL "
                                       "SELECT id FROM admin.folder WHERE parent_id = ? LIMIT 1",
                                       from, from)
                                 .empty();
        if (isEmpty && from >= kFirstOrdinaryFolder)
            deleteFolders(connection, {from});
    }
}
