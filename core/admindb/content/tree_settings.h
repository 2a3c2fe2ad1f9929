// One setting for a folder of a revision and all below it, in the caller's transaction (see
// lockFilesetContent). The root stands for the whole revision, and stays as it is itself.
//
// Files change in this revision alone. Its folders are shared, so that every revision with files
// below a changed folder is marked modified; the result is their filesets. Folders that one of
// `keptFilesets` has files below stay as they are.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

IDSet setFolderTreeMode(const ZT::DatabaseConnectionPtr& connection, quint32 folderId, quint32 mode,
                        quint32 revisionId, const IDSet& keptFilesets);
// The folders lose their access-control lists.
IDSet setFolderTreeOwnership(const ZT::DatabaseConnectionPtr& connection, quint32 folderId,
                             qint32 owner, qint32 group, quint32 revisionId,
                             const IDSet& keptFilesets);

// `bits` replace the verification mode (0x07) and the overwrite mode (0xF0) of the files; all other
// bits that are set stay. The revision is marked modified.
void dbFilesSetTreeVerification(const ZT::DatabaseConnectionPtr& connection, quint32 folderId,
                                quint32 bits, quint32 revisionId);
// -1 when there is no such file or a statement fails, which leaves the transaction whole.
int dbSetFileVerification(const ZT::DatabaseConnectionPtr& connection, quint32 fileId,
                          quint32 bits);
