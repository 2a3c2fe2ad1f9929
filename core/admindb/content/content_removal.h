// Deleting and merging whole sets of files and folders, in the caller's transaction (see
// lockFilesetContent).
//
// A folder goes only when nothing is left in it: not while another revision has files there, or a
// duplication is copying some. Predefined folders always stay.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

class WorkCopies;

// These take the files' scripts out of the revision's properties too, and mark it modified. Storing
// the properties may make `copies`.

// Files of other revisions are passed over.
void dbBatchDeleteFiles(const ZT::DatabaseConnectionPtr& connection, const IDSet& fileIds,
                        quint32 revisionId, WorkCopies& copies);
// -1 when there is no such file.
int dbFilesDeleteItemAndScripts(const ZT::DatabaseConnectionPtr& connection, quint32 fileId,
                                WorkCopies& copies);
// The revision's files in the folders and below them, and the folders that are then empty. False
// when a folder without files of its own stays for what lies below it.
bool dbBatchDeleteFolder(const ZT::DatabaseConnectionPtr& connection, const IDSet& folderIds,
                         quint32 revisionId, WorkCopies& copies);

struct RevisionFolder {
    quint32 folderId = 0;
    quint32 revisionId = 0;
};
enum class MergeResult {
    Merged,
    Conflict,   // without `overwrite`: a file has a namesake at its new place
    IntoItself, // the target lies below the source, or is the source in the same revision
};
// Moves the files in and below the source to the same places in the target, creating folders as
// needed; removes what is then empty of the source and marks both revisions modified. Scripts
// follow their files, and what replaces one is run in its place. Any other result than Merged has
// changed nothing.
[[nodiscard]] MergeResult mergeFolderIntoFolder(const ZT::DatabaseConnectionPtr& connection,
                                                RevisionFolder source, RevisionFolder target,
                                                bool overwrite, WorkCopies& copies);

// For repairs: moves all that the source holds, of every revision, into the target, merges folders
// of the same name and deletes the source. Files of the same name end up side by side, and no
// revision is marked. Nothing happens when the target is the source or lies below it.
void dbFoldersMergeFolder(const ZT::DatabaseConnectionPtr& connection, quint32 sourceId,
                          quint32 targetId);
