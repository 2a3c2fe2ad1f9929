// Reads of files and folders. What answers an int gives 0 when it has found the thing and -1 when
// not, and then leaves its output alone. Names are compared exactly; of namesakes the oldest
// counts.
#pragma once

#include "admindb/content/content_records.h"
#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <functional>
#include <map>
#include <unordered_map>
#include <vector>

using FolderMap = std::map<quint32, DB_Folder>;

int DBFileGetter(const ZT::DatabaseConnectionPtr& connection, quint32 fileId, DB_File& file);
// Those of the files that exist, by id.
std::unordered_map<quint32, DB_File> dbFilesGetItems(const ZT::DatabaseConnectionPtr& connection,
                                                     const IDSet& fileIds);
void dbFilesOfRevision(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                       const std::function<void(const DB_File&)>& take);
int dbFilesGetItemByNameParentFileset(const ZT::DatabaseConnectionPtr& connection,
                                      const QString& name, quint32 parentId, quint32 revisionId,
                                      DB_File& file);
// The filesets that have files in the folder or below it.
IDSet dbFilesetsWithFolderTree(const ZT::DatabaseConnectionPtr& connection, quint32 folderId);
// The ids of a revision's files in one folder.
std::vector<quint32>
dbFilesGetWithParentAndFilesetRevision(const ZT::DatabaseConnectionPtr& connection,
                                       quint32 parentId, quint32 revisionId);
// The revision of each of the files that exist.
std::unordered_map<quint32, quint32>
dbFilesGetFilesetIDs(const ZT::DatabaseConnectionPtr& connection, const IDSet& fileIds);

// Where the data fork lies of the revision's file that ends in "." and `extension`: in the store,
// else the work copy, which may be missing too. Empty when the revision has no such file.
QString dbFilesetRevisionsGetFileWithExtension(const ZT::DatabaseConnectionPtr& connection,
                                               quint32 revisionId, const QString& extension,
                                               quint32& fileId);

class DBFolderGetter {
public:
    explicit DBFolderGetter(const ZT::DatabaseConnectionPtr& connection) : m_connection(connection)
    {}

    int getParentID(quint32 folderId, quint32& parentId) const;
    int getFolder(quint32 folderId, DB_Folder& folder) const;
    // Hands over those that exist, by ascending id.
    void getFolderBatch(const IDSet& folderIds,
                        const std::function<void(const DB_Folder&)>& take) const;

private:
    ZT::DatabaseConnectionPtr m_connection;
};

// Whether something can be put into each of the folders: it has a row, or is predefined.
bool dbFoldersExist(const ZT::DatabaseConnectionPtr& connection, const IDSet& folderIds);
int dbFoldersGetItemByNameParent(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                                 quint32 parentId, DB_Folder& folder);
std::vector<DB_Folder> dbFoldersGetAllFolders(const ZT::DatabaseConnectionPtr& connection,
                                              quint32 parentId);
std::vector<quint32> dbFoldersGetAllFolderIDs(const ZT::DatabaseConnectionPtr& connection,
                                              quint32 parentId);

// The walks take one statement each, and end also where parents form a cycle.

struct FolderLink {
    quint32 id = 0;
    quint32 parentId = 0; // 0 for a folder that a walk starts at
};
// The folders, with or without a row, and all below them, each once and after its parent.
std::vector<FolderLink> dbFoldersGetTree(const ZT::DatabaseConnectionPtr& connection,
                                         const IDSet& folderIds);
// The ids of the folders and of all below them.
IDSet dbFoldersGetFoldersWithParentRecursive(const ZT::DatabaseConnectionPtr& connection,
                                             const IDSet& folderIds);
// Adds the rows of the folders and of all above them. What `folders` holds already stays.
void dbFilesGetFoldersRecursive(const ZT::DatabaseConnectionPtr& connection, FolderMap& folders,
                                const IDSet& folderIds);
// The folders of a revision. The root is among them as an empty record.
FolderMap dbFilesGetAllFoldersOfFileset(const ZT::DatabaseConnectionPtr& connection,
                                        quint32 revisionId, bool omitRootWhenEmpty);
