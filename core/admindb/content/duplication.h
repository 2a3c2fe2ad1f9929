// The rows of a fileset's duplicate, in the caller's transaction. The web application has made the
// target, with one revision that has the target's id.
//
// Copying the contents takes long, so this runs without lockFilesetContent.
#pragma once

#include "runtime/db/connection.h"

#include <map>

namespace gpb_server {
class DuplicateFilesetFileInfoList;
}

// From each revision of the source to its copy.
using RevisionCopies = std::map<quint32, quint32>;

// The copies will lie in the folders of their originals: keeps these from being deleted until the
// transaction ends. Comes first, since whoever is deleting them now may wait for a revision's row.
void dbHoldFoldersOfFileset(const ZT::DatabaseConnectionPtr& connection, quint32 filesetId);

// The default revision is copied onto the target's, all others into new ones; each is marked
// modified. Their scripts still name the source's files, and dependencies aren't copied.
RevisionCopies dbCopyAllRevisionsForFileset(const ZT::DatabaseConnectionPtr& connection,
                                            quint32 sourceId, quint32 targetId);

// Copies the files with their access-control lists, in the order of their ids, which is the order
// of scripts. Appends them to `copies` and gives the bytes of all their forks.
qint64 dbFilesDuplicateRecords(const ZT::DatabaseConnectionPtr& connection, quint32 sourceId,
                               quint32 targetId, const RevisionCopies& revisions,
                               gpb_server::DuplicateFilesetFileInfoList& copies);
