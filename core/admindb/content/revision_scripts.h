// The two steps that make a revision's scripts fit for devices before its properties are stored.
#pragma once

#include "runtime/db/connection.h"

class WorkCopies;
struct PropertyMap;

// Requirement and preflight scripts run before a device has the files, so their paths and contents
// go into the properties, in place of all that were embedded. What can't be read is logged and left
// out.
void dbWriteRequirementScriptsIntoProperties(const ZT::DatabaseConnectionPtr& connection,
                                             quint32 revisionId, PropertyMap& properties);

// Devices run activation scripts by ascending id: from the first that is out of order on, the
// revision's own files get new ids. Throws std::runtime_error
// when one can't.
void dbReorderScriptIDs(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                        PropertyMap& properties, WorkCopies& copies);
