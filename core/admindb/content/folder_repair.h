#pragma once

#include "runtime/db/connection.h"

// Merges folders that have the same name and parent into the one with the lowest id, and marks the
// revisions with files in them modified. Predefined folders stay. All or nothing: false, with a
// line in the log, while the model is being updated or reverted.
[[nodiscard]] bool dbFoldersFindBadFolderAndFix(const ZT::DatabaseConnectionPtr& connection);
