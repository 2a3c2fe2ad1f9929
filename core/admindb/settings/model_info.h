#pragma once

#include "runtime/db/connection.h"

// The number of the model that was published last; 0 before the first. Without a connection: on
// that of the thread.
qint32 loadModelInfo(const ZT::DatabaseConnectionPtr& connection);
qint32 loadModelInfo();
