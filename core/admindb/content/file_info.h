// Files and folders as consoles see them, and their searches.
#pragma once

#include "admindb/content/content_records.h"
#include "runtime/db/connection.h"

#include <unordered_set>

namespace gpb_server {
class FileFolderInfo;
class FileFolderInfoData;
class IDList;
} // namespace gpb_server

void fileFolderInfoFromFile(const DB_File& file, gpb_server::FileFolderInfo& info);
void fileRecordToInfo(const DB_Folder& folder, gpb_server::FileFolderInfo& info);

// These give 0, or -1 when something doesn't exist.
int getFileInfo(const ZT::DatabaseConnectionPtr& connection, quint32 fileId,
                gpb_server::FileFolderInfo& info);
int getFolderInfo(const ZT::DatabaseConnectionPtr& connection, quint32 folderId,
                  gpb_server::FileFolderInfo& info);
// Each once, in the order of the ids, up to the first that is missing.
int collectFileInfos(const ZT::DatabaseConnectionPtr& connection, const gpb_server::IDList& ids,
                     gpb_server::FileFolderInfoData& infos);
// All that exist, by ascending id.
int dbGetFolderInfoMulti(const ZT::DatabaseConnectionPtr& connection, const gpb_server::IDList& ids,
                         gpb_server::FileFolderInfoData& infos);

// The bytes of a FileSearchDataResponse, which may name every file that there is. With `contains`
// the name is a pattern of ILIKE for any part of a file's name.
QByteArray dbFilesGetAllFilesWithName(const ZT::DatabaseConnectionPtr& connection,
                                      const QString& name, bool contains,
                                      const std::unordered_set<quint64>& hiddenFilesets);

struct ProfileIdentifierUse {
    enum State { Free, Taken, Reserved }; // an empty identifier is reserved too
    State state = Free;
    quint32 revisionId = 0; // of the oldest profile that has taken it
    quint32 fileId = 0;
};
// Reads every configuration profile of the store.
ProfileIdentifierUse dbCheckPayloadIdentifierValidity(const ZT::DatabaseConnectionPtr& connection,
                                                      const QString& identifier);
