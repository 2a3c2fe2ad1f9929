/*
 * Turns changes of files, folders and their access-control lists into SQL on the caller's
 * connection. Nothing is committed here, so what several calls do stands or falls with the
 * caller's transaction. The lists lie in a table of their own under the id of their object, so
 * inserting or cloning a file takes a second step for its list once the id is known. Changing a
 * file's id brings the pieces together: row and list are cloned, the old ones deleted, the forks
 * handed over and the scripts in the properties given the new id.
 */
#include "admindb/content/content_changes.h"

#include "admindb/content/content_tree.h"
#include "admindb/content/id_columns.h"
#include "admindb/locks.h"
#include "filesets/properties/scripts.h"
#include "filesets/store/work_copies.h"
#include "runtime/db/attempt.h"

#include <QFile>

// The order of these sixteen columns is binding: dbFilesNewItem binds its values by position, the
// revision first and then these. A column added here needs another placeholder and value there,
// while dbFilesCloneFile follows by itself, since it uses the list on both sides of its INSERT.
const char kCopiedFileColumns[] =
    "parent_id, name, comment, zephtor_bits, creation_date, modification_date, data_fork_size, "
    "resource_fork_size, mac_file_type, mac_creator, crc_data_fork, crc_resource_fork, "
    "unix_owner_id, unix_group_id, unix_mode, file_flags";

namespace {

constexpr int kNotCopied = 140;
constexpr int kNoContent = 149;

// An object without a list is no failure, as the number of deleted rows isn't looked at. The
// setters below rely on that when they clear the way for a new list.
void dbDeleteACLForObjectID(const ZT::DatabaseConnectionPtr& connection, quint32 objectId)
{
    ZT::logFailure(
        [&] {
            changeRows(connection, "DELETE FROM admin.security_descriptor WHERE object_id = ?",
                       objectId);
        },
        "%1: unable to delete ACL data for object with objectID %2, reason = %3", __func__,
        objectId);
}

// A plain insert, which doesn't replace a list that is there: callers that may meet one delete it
// first.
void insertAcl(const ZT::DatabaseConnectionPtr& connection, quint32 objectId, const QByteArray& sd)
{
    changeRows(connection, "INSERT INTO admin.security_descriptor (object_id, sd) VALUES (?, ?)",
               objectId, sd);
}

// Stored as it comes.
void dbFilesInsertOrUpdateACLData(const ZT::DatabaseConnectionPtr& connection, const DB_File& file)
{
    // Callers come here only with a filled `sd`. An empty one would be inserted all the same, as a
    // row without bytes in place of the old list.
    dbDeleteACLForObjectID(connection, file.id);
    ZT::logFailure([&] { insertAcl(connection, file.id, file.sd); },
                   "%1: unable to insert ACL data for file with objectID %2, reason = %3", __func__,
                   file.id);
}

// Written anew, and only when it has entries.
void dbFoldersSetACL(const ZT::DatabaseConnectionPtr& connection, const DB_Folder& folder)
{
    // Deleting comes before the test for entries, so that a list without any leaves the folder
    // with no row at all.
    dbDeleteACLForObjectID(connection, folder.id);
    // Reading the bytes and writing them again stores whole entries only: of a list that announces
    // 3 entries and breaks off within the third, 2 are stored, with a count of 2.
    const FileAcl acl = fileAttributesFromBytes(folder.sd);
    if (acl.entries.isEmpty())
        return;
    try {
        insertAcl(connection, folder.id, aclToByteArray(acl));
    } catch (const ZT::DatabaseSQLException&) {
        // The folder is named here because the messages of dbFoldersNewItem and
        // dbSetFolderAttributes don't give its id.
        logMessage(kLogInfo, "Error setting ACL for folderID: %1", folder.id);
        throw;
    }
}

// The table name becomes part of the SQL text, so it has to be a fixed word such as the two that
// are passed below; name and comment are bound as values.
void setNameComment(const ZT::DatabaseConnectionPtr& connection, const char* table, quint32 id,
                    const QString& name, const std::optional<QString>& comment)
{
    // This also drops a comment that was given along with the empty name.
    if (name.isEmpty())
        return;
    ZT::logFailure(
        [&] {
            // A missing comment is bound as NULL, for which COALESCE falls back to the column's
            // own value. So one statement serves both cases.
            changeRows(connection,
                       fillText("UPDATE admin.%1 SET name = ?, comment = COALESCE(?, comment) "
                                "WHERE id = ?",
                                table),
                       name, comment ? QVariant(*comment) : QVariant(), id);
        },
        "%1: unable to set name/comment on table %2 with id %3, reason = %4", __func__, table, id);
}

// The rows are copied within the database and the clone stays in the revision of its source. The
// list follows in a second statement, because it needs the new id; for a file without a list that
// statement selects nothing and inserts nothing.
quint32 dbFilesCloneFile(const ZT::DatabaseConnectionPtr& connection, quint32 fileId)
{
    return ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection, fillText("INSERT INTO admin.file (fileset_revision_id, %1) "
                                     "SELECT fileset_revision_id, %1 FROM admin.file WHERE id = ? "
                                     "RETURNING id",
                                     kCopiedFileColumns));
            query.addBindValue(fileId);
            const quint32 newId = query.scalarUInt();
            changeRows(connection,
                       "INSERT INTO admin.security_descriptor (object_id, sd) SELECT ?::bigint, sd "
                       "FROM admin.security_descriptor WHERE object_id = ?",
                       newId, fileId);
            return newId;
        },
        "[%1] unable to clone the file %2, reason = %3", __func__, fileId);
}

} // namespace

// The lock is advisory: it holds off only those who ask for the same key, while other statements
// on the tables run on. It ends with the transaction, so there is no call that releases it.
void lockFilesetContent(const ZT::DatabaseConnectionPtr& connection)
{
    connection->advisoryTransactionLock(kContentLock);
}

bool dbDeleteRowById(const ZT::DatabaseConnectionPtr& connection, const QString& table, quint64 id,
                     const QString& keyColumn)
{
    int rows = 0;
    // Both halves are needed: the first tells whether the statement went through, the second
    // whether it found a row. && evaluates them in this order, so `rows` is read after the lambda
    // has set it.
    return ZT::attempt(
               connection,
               [&] {
                   rows = changeRows(
                       connection, fillText("DELETE FROM admin.%1 WHERE %2 = ?", table, keyColumn),
                       id);
               },
               "could not delete from table %1 using id %2, error = %3", table, id) &&
           rows > 0;
}

// The id that the record comes with is not used: the row gets a new one, which is written back
// before the list is stored under it.
void dbFilesNewItem(const ZT::DatabaseConnectionPtr& connection, DB_File& file)
{
    ZT::logFailure(
        [&] {
            ZT::DatabaseQuery query(
                connection,
                fillText("INSERT INTO admin.file (fileset_revision_id, %1) VALUES "
                         "(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING id",
                         kCopiedFileColumns));
            query.bindValues(file.fileset_revision_id, file.parent_id, file.name, file.comment,
                             file.zephtor_bits, qint64(file.creation_date),
                             qint64(file.modification_date), file.data_fork_size,
                             file.resource_fork_size, file.mac_file_type, file.mac_creator,
                             file.crc_data_fork, file.crc_resource_fork, file.unix_owner_id,
                             file.unix_group_id, file.unix_mode, file.file_flags);
            file.id = query.scalarUInt();
            if (!file.sd.isEmpty())
                dbFilesInsertOrUpdateACLData(connection, file);
        },
        "[%1]: unable to insert new file with objectID %2, reason = %3", __func__, file.id);
}

void dbFoldersNewItem(const ZT::DatabaseConnectionPtr& connection, DB_Folder& folder)
{
    ZT::logFailure(
        [&] {
            // NULLIF turns an id of 0 into NULL, and COALESCE then draws the next number of the
            // sequence. An id of 250 is taken as it is, and the sequence doesn't move.
            ZT::DatabaseQuery query(
                connection,
                "INSERT INTO admin.folder (id, parent_id, name, comment, unix_owner_id, "
                "unix_group_id, unix_mode, date_created, date_modified, folder_flags) "
                "VALUES (COALESCE(NULLIF(?::bigint, 0), nextval('admin.object_id_seq')), "
                "?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING id");
            query.bindValues(folder.id, folder.parent_id, folder.name, folder.comment,
                             folder.unix_owner_id, folder.unix_group_id, folder.unix_mode,
                             folder.date_created, folder.date_modified, folder.folder_flags);
            folder.id = query.scalarUInt();
            if (!folder.sd.isEmpty())
                dbFoldersSetACL(connection, folder);
        },
        "%1: unable to insert folder record, reason = %2", __func__);
}

// Looking and inserting are two statements, so the caller should hold the content lock; otherwise
// two transactions can both miss the name.
quint32 createFolderForBatch(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                             quint32 parentId)
{
    DB_Folder folder;
    if (dbFoldersGetItemByNameParent(connection, name, parentId, folder) == 0)
        return folder.id;
    // Only parent and name are set. The id of 0 makes dbFoldersNewItem draw a new one, and the
    // empty `sd` means that no list is written.
    folder.parent_id = parentId;
    folder.name = name;
    dbFoldersNewItem(connection, folder);
    logMessage(kLogDebug, "creating folder ID: %1, target: %2, name: %3", folder.id, parentId,
               name);
    return folder.id;
}

void setFileNameComment(const ZT::DatabaseConnectionPtr& connection, quint32 fileId,
                        const QString& name, const std::optional<QString>& comment)
{
    setNameComment(connection, "file", fileId, name, comment);
}

void setFolderNameComment(const ZT::DatabaseConnectionPtr& connection, quint32 folderId,
                          const QString& name, const std::optional<QString>& comment)
{
    setNameComment(connection, "folder", folderId, name, comment);
}

// Unlike setFolderNameComment this stores an empty name too, and it leaves the comment alone.
void dbFoldersChangeFolderName(const ZT::DatabaseConnectionPtr& connection, quint32 folderId,
                               const QString& name)
{
    ZT::logFailure(
        [&] {
            changeRows(connection, "UPDATE admin.folder SET name = ? WHERE id = ?", name, folderId);
        },
        "%1: unable to set the name of folder %2 to %3, reason = %4", __func__, folderId, name);
}

// What lies in the folder moves along, since it refers to the folder by id. Whether the new parent
// is the folder itself or lies below it isn't checked here; the caller has to rule that out, or
// the folders form a cycle.
void dbFoldersChangeParentID(const ZT::DatabaseConnectionPtr& connection, quint32 folderId,
                             quint32 parentId)
{
    ZT::logFailure(
        [&] {
            changeRows(connection, "UPDATE admin.folder SET parent_id = ? WHERE id = ?", parentId,
                       folderId);
        },
        "%1: unable to set the parent_id of folder %2 to %3, reason = %4", __func__, folderId,
        parentId);
}

// The files are picked by id alone, whatever revision they are in, and all land in the one folder.
// Their ids stay, so their access-control lists remain valid. The scripts in the revisions'
// properties are not touched.
void dbFilesChangeParentIDAndFilesetID(const ZT::DatabaseConnectionPtr& connection,
                                       const IDSet& fileIds, quint32 parentId, quint32 revisionId)
{
    ZT::logFailure(
        [&] {
            changeRows(connection,
                       "UPDATE admin.file SET parent_id = ?, fileset_revision_id = ? "
                       "WHERE id = ANY(?::bigint[])",
                       parentId, revisionId, ZT::idArray(fileIds));
        },
        "%1: unable to modify parentID and filesetID of files to %2 %3, reason = %4", __func__,
        parentId, revisionId);
}

void dbFilesSetForkContents(const ZT::DatabaseConnectionPtr& connection, quint32 fileId,
                            bool dataFork, qint64 size, quint32 crc)
{
    logMessage(kLogTrace, "%1 -- %2 %3 %4 %5", __func__, fileId, int(dataFork), size, crc);
    ZT::logFailure(
        [&] {
            // The placeholder stands in two column names: a data fork sets data_fork_size and
            // crc_data_fork, the other one resource_fork_size and crc_resource_fork. Size and CRC
            // go in together, so the row never has one without the other.
            changeRows(connection,
                       fillText("UPDATE admin.file SET %1_fork_size = ?, crc_%1_fork = ? "
                                "WHERE id = ?",
                                dataFork ? "data" : "resource"),
                       size, crc, fileId);
        },
        "%1: unable to update crc data for file %2, reason = %3", __func__, fileId);
}

int dbSetFileAttributes(const ZT::DatabaseConnectionPtr& connection, const DB_File& file)
{
    return ZT::logFailure(
        [&] {
            // An UPDATE counts the rows that it matches, even if their values stay the same, so 0
            // means that the file doesn't exist. Leaving here keeps a list from being stored for
            // an id without a row.
            if (changeRows(connection,
                           "UPDATE admin.file SET zephtor_bits = ?, unix_owner_id = ?, "
                           "unix_group_id = ?, unix_mode = ?, file_flags = ? WHERE id = ?",
                           file.zephtor_bits, file.unix_owner_id, file.unix_group_id,
                           file.unix_mode, file.file_flags, file.id) == 0)
                return -1;
            if (!file.sd.isEmpty())
                dbFilesInsertOrUpdateACLData(connection, file);
            return 0;
        },
        "%1: unable to modify zephtor_bits for file id %2, reason = %3", __func__, file.id);
}

int dbSetFolderAttributes(const ZT::DatabaseConnectionPtr& connection, const DB_Folder& folder)
{
    return ZT::logFailure(
        [&] {
            if (changeRows(connection,
                           "UPDATE admin.folder SET unix_owner_id = ?, unix_group_id = ?, "
                           "unix_mode = ?, folder_flags = ? WHERE id = ?",
                           folder.unix_owner_id, folder.unix_group_id, folder.unix_mode,
                           folder.folder_flags, folder.id) == 0)
                return -1;
            // Called for an empty `sd` as well, unlike in dbFoldersNewItem, because that is how a
            // folder loses its list.
            dbFoldersSetACL(connection, folder);
            return 0;
        },
        "%1: unable to set folder attribs, reason = %2", __func__);
}

// Files and folders may be mixed in the set, since the table tells them apart by nothing but the
// id.
IDSet dbDeleteACLs(const ZT::DatabaseConnectionPtr& connection, const IDSet& objectIds)
{
    return ZT::logFailure(
        [&] {
            return selectIds<IDSet>(connection,
                                    "DELETE FROM admin.security_descriptor "
                                    "WHERE object_id = ANY(?::bigint[]) RETURNING object_id",
                                    ZT::idArray(objectIds));
        },
        "%1: unable to delete ACL data for %2 objects, reason = %3", __func__, objectIds.size());
}

void dbFilesBatchDeleteItems(const ZT::DatabaseConnectionPtr& connection, const IDSet& fileIds,
                             quint32 revisionId)
{
    if (fileIds.empty())
        return;
    // One statement deletes both, and the lists are chosen by the ids that `files` has really
    // deleted. If 5 belongs to the revision and 6 to another, only 5 loses its row and its list.
    // PostgreSQL carries out both deletions in full, though just the counts are selected.
    ZT::DatabaseQuery counts(
        connection,
        "WITH files AS (DELETE FROM admin.file WHERE fileset_revision_id = ? "
        "AND id = ANY(?::bigint[]) RETURNING id), "
        "lists AS (DELETE FROM admin.security_descriptor USING files WHERE object_id = files.id "
        "RETURNING object_id) "
        "SELECT (SELECT count(*) FROM files), (SELECT count(*) FROM lists)");
    counts.bindValues(revisionId, ZT::idArray(fileIds));
    // The reason is numbered after the three arguments, so it is %4 although it stands before %3
    // in the text.
    ZT::logFailure([&] { counts.next(); },
                   "%1: unable to delete a partial list of files for fileset revision = %2; "
                   "reason = %4\nThe size of the list of IDs is: %3",
                   Q_FUNC_INFO, revisionId, fileIds.size());
    logMessage(kLogDebug, "%1, removed %2 entries from admin.file", Q_FUNC_INFO,
               counts.valueInt(0));
    logMessage(kLogDebug, "%1, removed %2 entries from admin.security_descriptor", Q_FUNC_INFO,
               counts.valueInt(1));
}

int dbChangeFileId(const ZT::DatabaseConnectionPtr& connection, const DB_File& file,
                   PropertyMap& properties, WorkCopies& copies)
{
    quint32 newId = 0;
    ZT::logFailure(
        [&] {
            // The clone comes first, as it reads the row and the list that the next call deletes.
            // That call also goes by the revision, so `file` must carry the one its row has;
            // otherwise the old row would stay beside the clone.
            newId = dbFilesCloneFile(connection, file.id);
            dbFilesBatchDeleteItems(connection, {file.id}, file.fileset_revision_id);
        },
        "dbFilesChangeItemID: unable to change ID of file %1 to %2, reason = %3", file.id, newId);
    // A duplicate has no forks on the disk for those that are empty.
    bool hasContent = file.data_fork_size == 0 && file.resource_fork_size == 0;
    // One fork on the disk is enough. With sizes 10 and 0 and no fork there, `hasContent` stays
    // false and the result is 149; with sizes 0 and 0 it is true from the start, and missing forks
    // are no failure.
    for (const char fork : {'D', 'R'}) {
        const QString source = latestForkPath(file.id, fork);
        if (!QFile::exists(source))
            continue;
        // When the resource fork fails, the data fork has been handed over already and the rows
        // are changed, so the caller can't simply go on after this.
        if (!copies.takeOverFork(file.id, newId, fork)) {
            logMessage(kLogFatal, "%1: failed to move the file '%2' to '%3'", __func__, source,
                       workCopyPath(newId, fork));
            return kNotCopied;
        }
        logMessage(kLogDebug, "%1: Moved '%2' to '%3'", __func__, source,
                   workCopyPath(newId, fork));
        hasContent = true;
    }
    if (!hasContent) {
        logMessage(kLogFatal, "%1: file %2 not found", __func__, file.id);
        return kNoContent;
    }
    // This changes the map in memory only; storing the properties is left to the caller.
    return changeScriptFileId(file.id, newId, properties) ? 0 : kNotCopied;
}
