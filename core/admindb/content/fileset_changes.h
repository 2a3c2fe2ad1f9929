// Changes of filesets and revisions, in the caller's transaction (see lockFilesetContent).
//
// Only what is marked modified is published by the next update of the model.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

class WorkCopies;
struct PropertyMap;

// Stores the properties and their priority, marks the revision modified, and links its fileset to
// the software update that it installs. Before that, scripts are embedded and files may get new ids
// (revision_scripts.h), which changes `properties` and makes `copies`. Throws
// ZT::DatabaseMgrException for an unknown revision.
void dbFilesetSetProperties(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                            PropertyMap& properties, WorkCopies& copies);

// Saves the properties of the revision again too, now that its files are there; 0 is no revision.
void dbFilesetSetCompleteStatus(const ZT::DatabaseConnectionPtr& connection, quint32 filesetId,
                                quint32 revisionId, bool complete, WorkCopies& copies);

void dbFilesetRevisionSetIsModified(const ZT::DatabaseConnectionPtr& connection,
                                    const IDSet& revisionIds);
// Marks every revision that has files in the folders or below them, and gives their filesets.
IDSet dbFilesTouchAllFilesetRevisionsWithFolderTrees(const ZT::DatabaseConnectionPtr& connection,
                                                     const IDSet& folderIds);

// With its files. When it is the default one of several, `successorId` becomes that. False, with
// nothing deleted and the reason in the log, when that is no other revision of the same fileset,
// when an association or another revision's dependency names this one, or when it is the last one
// and they name the fileset. The association of an item that is gone counts for nothing.
[[nodiscard]] bool dbFilesetRevisionDelete(const ZT::DatabaseConnectionPtr& connection,
                                           quint32 revisionId, qint64 successorId);
