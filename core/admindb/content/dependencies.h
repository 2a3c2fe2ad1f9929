// Which filesets a revision needs installed first. All reads give direct dependencies, in the order
// of their list; nothing here follows them further or looks for cycles.
//
// A dependency names a fixed revision, or follows the default one. One on a fileset without a
// default revision is seen by dbFilesetGetRevisionDependencies alone.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <QList>

#include <map>
#include <unordered_map>
#include <vector>

namespace gpb_server {
class FilesetDependencies;
}

// Both are about the revision that the message names; the fixed revision 0 is none.
void dbFilesetGetRevisionDependencies(const ZT::DatabaseConnectionPtr& connection,
                                      gpb_server::FilesetDependencies& list);
void dbFilesetSetRevisionDependencies(const ZT::DatabaseConnectionPtr& connection,
                                      const gpb_server::FilesetDependencies& list);

struct FilesetDependencyRow {
    qint32 revisionId = 0; // the one that depends
    qint32 dependencyFilesetId = 0;
    qint32 resolvedRevisionId = 0;
    bool followsDefault = false;
};

struct FilesetDependencyStatusRow : FilesetDependencyRow {
    qint32 lastStatus = 0; // of the needed revision
};

// By the revision that depends.
using FilesetDependencyMap = std::unordered_map<quint32, QList<FilesetDependencyRow>>;
using FilesetDependencyStatusMap =
    std::unordered_map<quint32, std::vector<FilesetDependencyStatusRow>>;

FilesetDependencyMap
dbFilesetsGetAllFilesetDependencies(const ZT::DatabaseConnectionPtr& connection);
// Only those for which the client has reported a status.
FilesetDependencyStatusMap
dbFilesetsGetFilesetDependenciesWithStatus(const ZT::DatabaseConnectionPtr& connection,
                                           ucgid_t clientId);

// Both directions, for consoles: from a revision to pairs of a fileset and a revision.
struct FilesetDependencyInfo {
    using Links = std::multimap<quint32, std::pair<quint32, quint32>>;
    Links dependents;   // who needs the revision
    Links dependencies; // what it needs: the fixed revision, or 0
};

// What the fileset's revisions need, and who needs the fileset.
FilesetDependencyInfo dbGetFilesetDependencyInfo(const ZT::DatabaseConnectionPtr& connection,
                                                 quint32 filesetId);
FilesetDependencyInfo dbGetAllDependencyInfo(const ZT::DatabaseConnectionPtr& connection);
