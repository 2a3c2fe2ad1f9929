/*
 * Reads file and folder records and walks the folder tree up and down. File records come through
 * selectFiles and fileAt, folder records through readFolders; the callers add only a condition and
 * its values. The walks down rest on linksBelow, which fetches all links in one statement and
 * leaves their order to dbFoldersGetTree, while dbFilesGetFoldersRecursive walks up. Predefined
 * folders can lack a row, so a walk down from the root adds them by number. All statements here
 * are selects.
 */
#include "admindb/content/content_tree.h"

#include "admindb/content/id_columns.h"
#include "filesets/store/work_copies.h"
#include "runtime/db/read_row.h"

#include <QFile>

namespace {

// The column order is a contract with fileAt, which reads by position. The left joins keep files
// that have no descriptor or whose revision has no row. `condition` becomes part of the
// statement's text, so values belong in its placeholders; as it comes last, it may end in an ORDER
// BY. It must write "f.id", since the revision table has an id as well.
ZT::DatabaseQuery selectFiles(const ZT::DatabaseConnectionPtr& connection, const char* condition)
{
    return ZT::DatabaseQuery(
        connection,
        fillText("SELECT f.id, f.parent_id, f.name, f.comment, f.fileset_revision_id, "
                 "zephtor_bits, creation_date, modification_date, data_fork_size, "
                 "resource_fork_size, mac_file_type, mac_creator, crc_data_fork, "
                 "crc_resource_fork, unix_owner_id, unix_group_id, unix_mode, file_flags, sd, "
                 "rev.fileset_id FROM admin.file f "
                 "LEFT JOIN admin.security_descriptor ON f.id = object_id "
                 "LEFT JOIN admin.fileset_revision rev ON f.fileset_revision_id = rev.id WHERE %1",
                 condition));
}

// Each field takes the column at its own position in selectFiles, so a new column has to be added
// at the same place in both.
DB_File fileAt(const ZT::DatabaseQuery& row)
{
    DB_File file;
    ZT::readRow(row, file.id, file.parent_id, file.name, file.comment, file.fileset_revision_id,
                file.zephtor_bits, file.creation_date, file.modification_date, file.data_fork_size,
                file.resource_fork_size, file.mac_file_type, file.mac_creator, file.crc_data_fork,
                file.crc_resource_fork, file.unix_owner_id, file.unix_group_id, file.unix_mode,
                file.file_flags, file.sd, file.fileset_id);
    return file;
}

// The values fill the placeholders of `condition` from left to right. Only the first row is read,
// so a condition that can match several files has to order them.
template <typename... Values>
int readFile(const ZT::DatabaseConnectionPtr& connection, DB_File& file, const char* condition,
             const Values&... values)
{
    ZT::DatabaseQuery query = selectFiles(connection, condition);
    query.bindValues(values...);
    if (!query.next())
        return -1;
    // Assigned only once there is a row, which leaves the caller's record alone on -1.
    file = fileAt(query);
    return 0;
}

// By ascending id. A folder with several descriptor rows has the bytes of all of them.
template <typename... Values>
std::vector<DB_Folder> readFolders(const ZT::DatabaseConnectionPtr& connection,
                                   const char* condition, const Values&... values)
{
    // The order by id is more than a courtesy to callers: the merging below looks only at the last
    // folder, so rows of one folder must be adjacent.
    ZT::DatabaseQuery row(
        connection, fillText("SELECT id, parent_id, name, comment, unix_owner_id, unix_group_id, "
                             "unix_mode, date_created, date_modified, folder_flags, sd "
                             "FROM admin.folder LEFT JOIN admin.security_descriptor "
                             "ON id = object_id WHERE %1 ORDER BY id",
                             condition));
    row.bindValues(values...);
    std::vector<DB_Folder> folders;
    while (row.next()) {
        DB_Folder folder;
        ZT::readRow(row, folder.id, folder.parent_id, folder.name, folder.comment,
                    folder.unix_owner_id, folder.unix_group_id, folder.unix_mode,
                    folder.date_created, folder.date_modified, folder.folder_flags, folder.sd);
        // Rows (7, a), (7, b), (9, c) become folder 7 with the descriptor bytes ab and folder 9
        // with c.
        if (!folders.empty() && folders.back().id == folder.id)
            folders.back().sd += folder.sd;
        else
            folders.push_back(std::move(folder));
    }
    return folders;
}

// Relies on readFolders sorting by id: of the namesakes 40 and 52 it takes 40.
int takeFirst(const std::vector<DB_Folder>& folders, DB_Folder& folder)
{
    if (folders.empty())
        return -1;
    folder = folders.front();
    return 0;
}

// Every link from a parent to a child below the folders, in no order. Here and on the way up each
// step is a look-up of its own: as a join, the planner reads the whole table once for every level.
std::vector<FolderLink> linksBelow(const ZT::DatabaseConnectionPtr& connection, IDSet tops)
{
    std::vector<FolderLink> links;
    // Predefined folders belong to the root even without a row that says so. Their links are made
    // up here, and they join `tops` so that the one statement also finds what lies below them.
    // This is why `tops` is a copy. A predefined folder that does have a row can be linked twice,
    // which both callers absorb with a set.
    if (tops.contains(kRootFolder)) {
        for (quint32 id = kRootFolder + 1; id < kFirstOrdinaryFolder; ++id) {
            links.push_back({id, kRootFolder});
            tops.insert(id);
        }
    }
    // The message has room for one id and gets the smallest. An empty set needs the 0, as
    // min_element then returns the end, which can't be dereferenced.
    ZT::logFailure(
        [&] {
            // OFFSET 0 keeps PostgreSQL from flattening the subquery into a join. UNION, unlike
            // UNION ALL, drops links that were found before, and that ends a cycle: from 5, with 6
            // below 5 and 5 below 6, come (6, 5) and (5, 6), then (6, 5) again, which adds
            // nothing.
            ZT::DatabaseQuery query(
                connection,
                "WITH RECURSIVE below AS ("
                "SELECT id, parent_id FROM admin.folder WHERE parent_id = ANY(?::bigint[]) UNION "
                "SELECT f.* FROM below, LATERAL (SELECT id, parent_id FROM admin.folder "
                "WHERE parent_id = below.id OFFSET 0) f"
                ") SELECT id, parent_id FROM below");
            query.addBindValue(ZT::idArray(tops));
            while (query.next())
                links.push_back({query.valueUInt(0), query.valueUInt(1)});
        },
        "dbFoldersGetFoldersWithParentRecursive: unable to count folders with parentID %1, "
        "reason = %2",
        tops.empty() ? 0 : *std::min_element(tops.begin(), tops.end()));
    return links;
}

} // namespace

// Here as in the other messages the last placeholder, the reason, has no argument in the call. One
// more argument would shift it.
int DBFileGetter(const ZT::DatabaseConnectionPtr& connection, quint32 fileId, DB_File& file)
{
    return ZT::logFailure([&] { return readFile(connection, file, "f.id = ?", fileId); },
                          "%1: unable to find file with objectID %2 reason = %3", __func__, fileId);
}

std::unordered_map<quint32, DB_File> dbFilesGetItems(const ZT::DatabaseConnectionPtr& connection,
                                                     const IDSet& fileIds)
{
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query = selectFiles(connection, "f.id = ANY(?::bigint[])");
            query.addBindValue(ZT::idArray(fileIds));
            // The size only sets the number of buckets to begin with. An id without a file gets no
            // entry, so look-ups must allow for that.
            std::unordered_map<quint32, DB_File> files(fileIds.size());
            while (query.next())
                files.try_emplace(query.valueUInt(0), fileAt(query));
            return files;
        },
        "%1: unable to find a list of files, reason = %2", __func__);
}

// Hands over each file as it is read, in no set order, so that a large revision needn't be held in
// memory as records. The statement is still being read while `take` runs.
void dbFilesOfRevision(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                       const std::function<void(const DB_File&)>& take)
{
    ZT::DatabaseQuery query = selectFiles(connection, "rev.id = ?");
    query.addBindValue(revisionId);
    // Run explicitly, so that a failing statement is logged here while what `take` throws stays
    // outside this message.
    ZT::logFailure([&] { query.exec(); },
                   "dbFilesGetAllFilesetRevisionFiles: unable to find files for fileset Revision "
                   "ID %1, reason = %2",
                   revisionId);
    while (query.next())
        take(fileAt(query));
}

int dbFilesGetItemByNameParentFileset(const ZT::DatabaseConnectionPtr& connection,
                                      const QString& name, quint32 parentId, quint32 revisionId,
                                      DB_File& file)
{
    return ZT::logFailure(
        [&] {
            // The ORDER BY travels in the condition and makes readFile's first row the one with
            // the lowest id.
            return readFile(connection, file,
                            "f.name = ? AND f.parent_id = ? AND f.fileset_revision_id = ? "
                            "ORDER BY f.id",
                            name, parentId, revisionId);
        },
        "%1: unable to find file with name %2, parent %3, filesetRevisionID %4, reason = %5",
        __func__, name, parentId, revisionId);
}

IDSet dbFilesetsWithFolderTree(const ZT::DatabaseConnectionPtr& connection, quint32 folderId)
{
    // The result includes the folder itself, so files directly in it count too.
    const IDSet folders = dbFoldersGetFoldersWithParentRecursive(connection, {folderId});
    return ZT::logFailure(
        [&] {
            return selectIds<IDSet>(connection,
                                    "SELECT DISTINCT fileset_id FROM admin.fileset_revision "
                                    "WHERE id IN (SELECT fileset_revision_id FROM admin.file "
                                    "WHERE parent_id = ANY(?::bigint[]))",
                                    ZT::idArray(folders));
        },
        "[%1]: unable to find the filesets of folder %2, reason = %3", __func__, folderId);
}

std::vector<quint32>
dbFilesGetWithParentAndFilesetRevision(const ZT::DatabaseConnectionPtr& connection,
                                       quint32 parentId, quint32 revisionId)
{
    return ZT::logFailure(
        [&] {
            // The values follow the placeholders, revision first, which is the reverse of the
            // parameters. Both are quint32, so the compiler wouldn't notice a swap.
            return selectIds(connection,
                             "SELECT id FROM admin.file WHERE fileset_revision_id = ? AND "
                             "parent_id = ? ORDER BY id",
                             revisionId, parentId);
        },
        "[%1]: unable to select files where parentID = %2 and filesetRevision = %3, reason = %4",
        __func__, parentId, revisionId);
}

std::unordered_map<quint32, quint32>
dbFilesGetFilesetIDs(const ZT::DatabaseConnectionPtr& connection, const IDSet& fileIds)
{
    return ZT::logFailure(
        [&] {
            // The second column is the revision's id, not that of the fileset, whatever the
            // function's name suggests.
            ZT::DatabaseQuery query(
                connection,
                "SELECT id, fileset_revision_id FROM admin.file WHERE id = ANY(?::bigint[])");
            query.addBindValue(ZT::idArray(fileIds));
            std::unordered_map<quint32, quint32> revisions;
            while (query.next())
                revisions.emplace(query.valueUInt(0), query.valueUInt(1));
            return revisions;
        },
        "%1: unable to find filesets of a list of files, reason = %2", __func__);
}

QString dbFilesetRevisionsGetFileWithExtension(const ZT::DatabaseConnectionPtr& connection,
                                               quint32 revisionId, const QString& extension,
                                               quint32& fileId)
{
    // The end of the name is compared as plain text, so "%" and "_" in an extension have no
    // special meaning and case counts. For "mobileconfig" the last 13 characters must be
    // ".mobileconfig".
    const QString ending = u'.' + extension;
    // "+ 0": or the planner may walk the whole table in the order of its ids for the second match.
    const std::vector<quint32> files =
        selectIds(connection,
                  "SELECT id FROM admin.file WHERE fileset_revision_id = ? AND "
                  "right(name, length(?::text)) = ? ORDER BY id + 0 LIMIT 2",
                  revisionId, ending, ending);
    // `fileId` is set only when there is a match, so callers should test the path first.
    if (files.empty())
        return {};
    fileId = files.front();
    const QString path = publishedForkPath(fileId, 'D');
    // A file that isn't on disk is logged, but its path is still the answer.
    if (!QFile::exists(path))
        logMessage(kLogFatal, "[%1] Failed to find fileID %2 on disk for filesetRevision %3",
                   __func__, fileId, revisionId);
    // The statement stops at two rows because the second serves only to show that the match isn't
    // unique. The lower id has been chosen already.
    if (files.size() > 1)
        logMessage(kLogFatal,
                   "Mobile Fileset Revision %1 contained multiple .mobileconfig files, and is "
                   "broken!",
                   revisionId);
    return path;
}

// Reads just the parent, without the descriptor join of getFolder. A predefined folder without a
// row gives -1, the same as an unknown id.
int DBFolderGetter::getParentID(quint32 folderId, quint32& parentId) const
{
    const std::vector<quint32> parents = ZT::logFailure(
        [&] {
            return selectIds(m_connection, "SELECT parent_id FROM admin.folder WHERE id = ?",
                             folderId);
        },
        "DBFolderGetter: unable to find folder with objectID %1, reason = %2", folderId);
    if (parents.empty())
        return -1;
    parentId = parents.front();
    return 0;
}

int DBFolderGetter::getFolder(quint32 folderId, DB_Folder& folder) const
{
    return ZT::logFailure(
        [&] { return takeFirst(readFolders(m_connection, "id = ?", folderId), folder); },
        "[%1]: unable to get folder record, reason = %2", __func__);
}

void DBFolderGetter::getFolderBatch(const IDSet& folderIds,
                                    const std::function<void(const DB_Folder&)>& take) const
{
    // All rows are collected before the first call of `take`, so no select is open while it runs,
    // and what it throws isn't logged as a failed select.
    const std::vector<DB_Folder> folders = ZT::logFailure(
        [&] { return readFolders(m_connection, "id = ANY(?::bigint[])", ZT::idArray(folderIds)); },
        "[%1]: unable to select folders, reason = %2", __func__);
    std::for_each(folders.begin(), folders.end(), take);
}

bool dbFoldersExist(const ZT::DatabaseConnectionPtr& connection, const IDSet& folderIds)
{
    const IDSet stored =
        selectIds<IDSet>(connection, "SELECT id FROM admin.folder WHERE id = ANY(?::bigint[])",
                         ZT::idArray(folderIds));
    // Ids below kFirstOrdinaryFolder pass without a row, except 0, which is no folder. An empty
    // set gives true.
    return std::ranges::all_of(folderIds, [&](quint32 id) {
        return id < kFirstOrdinaryFolder ? id != 0 : stored.contains(id);
    });
}

int dbFoldersGetItemByNameParent(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                                 quint32 parentId, DB_Folder& folder)
{
    return ZT::logFailure(
        [&] {
            return takeFirst(readFolders(connection, "name = ? AND parent_id = ?", name, parentId),
                             folder);
        },
        "%1: unable to find folder with name %2, parent %3, reason = %4", __func__, name, parentId);
}

// Gives only folders that have a row. Unlike linksBelow, it doesn't add the predefined ones when
// asked for the root.
std::vector<DB_Folder> dbFoldersGetAllFolders(const ZT::DatabaseConnectionPtr& connection,
                                              quint32 parentId)
{
    return ZT::logFailure([&] { return readFolders(connection, "parent_id = ?", parentId); },
                          "%1: unable to fetch folders where parent_id = %2, reason = %3", __func__,
                          parentId);
}

std::vector<quint32> dbFoldersGetAllFolderIDs(const ZT::DatabaseConnectionPtr& connection,
                                              quint32 parentId)
{
    return ZT::logFailure(
        [&] {
            return selectIds(connection,
                             "SELECT id FROM admin.folder WHERE parent_id = ? ORDER BY id",
                             parentId);
        },
        "%1 : unable to get the folders with parent folder ID = %2; reason = %3",
        // as the log has always had it
        "QList<unsigned int> dbFoldersGetAllFolderIDs(const ZT::DatabaseConnectionPtr&, quint32)",
        parentId);
}

std::vector<FolderLink> dbFoldersGetTree(const ZT::DatabaseConnectionPtr& connection,
                                         const IDSet& folderIds)
{
    // The links come in no order, so they are sorted by parent first. `inner` gets every folder
    // that is a child of another in the walk, which tells the real starting points from folders
    // that were asked for but also lie below another.
    std::unordered_map<quint32, std::vector<quint32>> children;
    IDSet inner;
    for (const FolderLink& link : linksBelow(connection, folderIds)) {
        children[link.parentId].push_back(link.id);
        inner.insert(link.id);
    }
    std::vector<FolderLink> tree;
    IDSet visited;
    // The first visit decides a folder's place and parent. This also drops double links and stops
    // at a folder that closes a cycle.
    const auto add = [&](quint32 id, quint32 parentId) {
        if (visited.insert(id).second)
            tree.push_back({id, parentId});
    };
    // `tree` is result and queue in one: what lies before `next` has had its children added. It
    // lives outside the loop so that the second pass goes on where the first ended.
    size_t next = 0;
    for (const bool isInner : {false, true}) { // the second time for those in a cycle
        // Asked for 10 and 12, with 12 below 10, the first pass starts only at 10 and gives (10,
        // 0), (12, 10); in the second, 12 is known already. Starting at 12 too would put it before
        // its parent. If 20 and 21 lie below each other and 20 is asked for, the first pass finds
        // no start, and the second gives (20, 0), (21, 20).
        for (const quint32 id : folderIds) {
            if (inner.contains(id) == isInner)
                add(id, 0);
        }
        for (; next < tree.size(); ++next) {
            // Must be a copy: add() appends to `tree`, which can move its elements.
            const quint32 parentId = tree[next].id;
            for (const quint32 id : children[parentId])
                add(id, parentId);
        }
    }
    return tree;
}

IDSet dbFoldersGetFoldersWithParentRecursive(const ZT::DatabaseConnectionPtr& connection,
                                             const IDSet& folderIds)
{
    // Begins with the folders asked for, so those without a row or without children are in the
    // result as well.
    IDSet folders = folderIds;
    for (const FolderLink& link : linksBelow(connection, folderIds))
        folders.insert(link.id);
    return folders;
}

void dbFilesGetFoldersRecursive(const ZT::DatabaseConnectionPtr& connection, FolderMap& folders,
                                const IDSet& folderIds)
{
    // Each step looks up one parent. Where a folder has no row the look-up gives NULL, and the
    // step after that NULL again, which UNION drops, so the walk ends. UNION also walks shared
    // ancestors once: with 30 and 31 below 20, the way up from 20 is taken a single time.
    std::vector<DB_Folder> found = ZT::logFailure(
        [&] {
            // In a subquery, whose length the planner doesn't know: for thousands it would take a
            // third of a second to compile what then runs for some milliseconds.
            return readFolders(
                connection,
                "id IN (WITH RECURSIVE above(id) AS (SELECT unnest((SELECT ?::bigint[])) "
                "UNION SELECT (SELECT parent_id FROM admin.folder WHERE id = above.id) FROM above"
                ") SELECT id FROM above)",
                ZT::idArray(folderIds));
        },
        "[%1]: unable to select folders, reason = %2", __func__);
    // try_emplace leaves an existing entry as it is. dbFilesGetAllFoldersOfFileset depends on this
    // for its root record.
    for (DB_Folder& folder : found)
        folders.try_emplace(folder.id, std::move(folder));
}

FolderMap dbFilesGetAllFoldersOfFileset(const ZT::DatabaseConnectionPtr& connection,
                                        quint32 revisionId, bool omitRootWhenEmpty)
{
    // Only folders that hold files of the revision directly; those above them are added further
    // down. A folder with no such file in or below it doesn't appear.
    const IDSet parents = ZT::logFailure(
        [&] {
            return selectIds<IDSet>(
                connection,
                "SELECT DISTINCT parent_id FROM admin.file WHERE fileset_revision_id = ?",
                revisionId);
        },
        "[%1]: unable to select files in fileset %2, reason = %3", __func__, revisionId);
    FolderMap folders;
    // Has to come before the walk up, so that a row of the root can't take the place of the empty
    // record. A revision without files gives the root alone, or an empty map with
    // `omitRootWhenEmpty`.
    if (!parents.empty() || !omitRootWhenEmpty)
        folders[kRootFolder].id = kRootFolder;
    dbFilesGetFoldersRecursive(connection, folders, parents);
    return folders;
}
