// The rows of a fileset's duplicate, in the caller's transaction. The web application has made the
// target, with one revision that has the target's id.
//
// Copying the contents takes long, and no other change may have to wait for it. So the files are
// only noted at first, and rows are written when the contents are there, under lockFilesetContent.
#pragma once

#include "runtime/db/connection.h"

#include <map>

struct DB_Fileset;
namespace gpb_server {
class DuplicateFilesetFileInfoList;
}

// False when the target has files or further revisions already, or another duplication is filling
// it. Keeps others out until the transaction ends.
[[nodiscard]] bool dbClaimDuplicationTarget(const ZT::DatabaseConnectionPtr& connection,
                                            quint32 targetId);

// Notes the files of the source's revisions as they are now, with their access-control lists, and
// draws ids for their copies in the order of their own, which is the order of scripts. Their
// folders, in which the copies will lie, can't be deleted until the transaction ends. Once in a
// transaction.
gpb_server::DuplicateFilesetFileInfoList
dbFilesNoteOriginals(const ZT::DatabaseConnectionPtr& connection, const DB_Fileset& source);

// Whether a fork of a noted file has been uploaded anew: its copy may not be what the note says.
bool dbFilesHaveOriginalsChanged(const ZT::DatabaseConnectionPtr& connection);

// From each revision of the source to its copy.
using RevisionCopies = std::map<quint32, quint32>;

// The default revision is copied onto the target's, all others into new ones; each is marked
// modified. Their scripts still name the source's files, and dependencies aren't copied.
RevisionCopies dbCopyAllRevisionsForFileset(const ZT::DatabaseConnectionPtr& connection,
                                            const DB_Fileset& source, quint32 targetId);

// Writes the copies of the noted files.
void dbFilesDuplicateRecords(const ZT::DatabaseConnectionPtr& connection, quint32 sourceId,
                             quint32 targetId, const RevisionCopies& revisions);
