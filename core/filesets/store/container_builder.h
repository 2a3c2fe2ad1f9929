// The container of a revision as the database describes it now.
#pragma once

#include "runtime/db/connection.h"

class QIODevice;

// False when there is no such revision, or when the open device doesn't take all of it. A device
// that buffers is the caller's to flush.
[[nodiscard]] bool buildFilesetContainer(const ZT::DatabaseConnectionPtr& connection,
                                         quint32 revisionId, QIODevice& device);
