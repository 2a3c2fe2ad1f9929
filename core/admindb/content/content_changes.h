// Changes of single files and folders, in the caller's transaction.
//
// The triggers of `admin.file` keep the revisions' counts and sizes and note deleted files: nobody
// else does. A revision is marked modified only where that is said.
#pragma once

#include "admindb/content/content_records.h"
#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <optional>

class WorkCopies;
struct PropertyMap;

// Waits until no other transaction changes files, folders or revisions, and keeps them out until
// this one ends. To be called before anything is written: one writer goes from a file to its
// revision and another the reverse way, and each relies on the folders that it has read.
void lockFilesetContent(const ZT::DatabaseConnectionPtr& connection);

// False when there is no such row, or when the statement fails, which leaves the caller's
// transaction whole. Table and column are SQL text and never come from outside.
bool dbDeleteRowById(const ZT::DatabaseConnectionPtr& connection, const QString& table, quint64 id,
                     const QString& keyColumn);

// The columns of `admin.file` but its id and revision, for statements that copy rows.
extern const char kCopiedFileColumns[];

// Both fill in the new id. A folder that has an id is inserted under it.
void dbFilesNewItem(const ZT::DatabaseConnectionPtr& connection, DB_File& file);
void dbFoldersNewItem(const ZT::DatabaseConnectionPtr& connection, DB_Folder& folder);
// The id of the folder with that name in the parent, which is created when there is none.
quint32 createFolderForBatch(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                             quint32 parentId);

// Nothing happens for an empty name. Without a comment the stored one stays.
void setFileNameComment(const ZT::DatabaseConnectionPtr& connection, quint32 fileId,
                        const QString& name, const std::optional<QString>& comment);
void setFolderNameComment(const ZT::DatabaseConnectionPtr& connection, quint32 folderId,
                          const QString& name, const std::optional<QString>& comment);
void dbFoldersChangeFolderName(const ZT::DatabaseConnectionPtr& connection, quint32 folderId,
                               const QString& name);

void dbFoldersChangeParentID(const ZT::DatabaseConnectionPtr& connection, quint32 folderId,
                             quint32 parentId);
void dbFilesChangeParentIDAndFilesetID(const ZT::DatabaseConnectionPtr& connection,
                                       const IDSet& fileIds, quint32 parentId, quint32 revisionId);

void dbFilesSetForkContents(const ZT::DatabaseConnectionPtr& connection, quint32 fileId,
                            bool dataFork, qint64 size, quint32 crc);

// Stores the bits, owner, group, mode and flags of the record. An empty `sd` leaves the file's list
// as it is. -1 when there is no such file.
int dbSetFileAttributes(const ZT::DatabaseConnectionPtr& connection, const DB_File& file);
// Stores owner, group, mode and flags. An `sd` without entries removes the folder's list. -1 when
// there is no such folder.
int dbSetFolderAttributes(const ZT::DatabaseConnectionPtr& connection, const DB_Folder& folder);

// Removes the access-control lists of files and folders, and gives the ids of those that had one.
IDSet dbDeleteACLs(const ZT::DatabaseConnectionPtr& connection, const IDSet& objectIds);
// Deletes those of the files that belong to the revision, with their lists.
void dbFilesBatchDeleteItems(const ZT::DatabaseConnectionPtr& connection, const IDSet& fileIds,
                             quint32 revisionId);

// Gives the file a new id, higher than all others: its row, its list, its forks, which the caller
// makes work copies (WorkCopies::finish), and its scripts in `properties`. 0; 149: its content is
// lost; 140: that can't be copied, or the file is no script. After a failure the transaction must
// be undone.
[[nodiscard]] int dbChangeFileId(const ZT::DatabaseConnectionPtr& connection, const DB_File& file,
                                 PropertyMap& properties, WorkCopies& copies);
