#pragma once

#include "runtime/db/connection.h"

// Reads every fork of the store, and corrects the CRC in `admin.file` where it is another one,
// which marks the revision modified; the log has a line for each. A fork that can't be read, or has
// been uploaded meanwhile, keeps its CRC.
void dbFilesResetAllFileCRCValues(const ZT::DatabaseConnectionPtr& connection);
