// Keeps the scripts in a revision's properties in step with its files, and fit for devices.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <QHash>

class WorkCopies;
struct PropertyMap;

// The files that are run as scripts, in the order of the lists; one may come several times.
std::vector<quint32> scriptFilesOf(const PropertyMap& properties);

// From the id of a file that is deleted to that of the file which takes its place.
using Replacements = QHash<quint32, quint32>;
// What takes a script's place is run in its place, unless it is a script already: then the entries
// of the deleted file go. Tells whether the properties must be stored again.
bool passScriptsOn(const Replacements& replacements, PropertyMap& properties);

// Stores the properties and does nothing else: their files keep their ids.
void dbStoreProperties(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                       const PropertyMap& properties);

// After files of the revision, or the folder, have got other paths: those of the scripts that are
// embedded follow. Their contents stay, also when the files are lost.
void dbRenewScriptPaths(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId);
void dbRenewScriptPathsBelow(const ZT::DatabaseConnectionPtr& connection, quint32 folderId);
// After a file has got another content, which may be too large: see below.
void dbEmbedUploadedScript(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                           quint32 fileId);

// The two steps before properties are stored.

// Requirement and preflight scripts run before a device has the files, so their paths and contents
// go into the properties, in place of all that were embedded. What can't be read is logged and left
// out. More than 8 MiB end the request (-105), since every console reads the properties of all
// revisions; but as much as the stored revision has it may keep.
void dbWriteRequirementScriptsIntoProperties(const ZT::DatabaseConnectionPtr& connection,
                                             quint32 revisionId, PropertyMap& properties);

// Devices run activation scripts by ascending id: from the first that is out of order on, the
// revision's own files get new ids. Throws std::runtime_error
// when one can't.
void dbReorderScriptIDs(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                        PropertyMap& properties, WorkCopies& copies);
