#pragma once

#include <QtGlobal>

// The number of the model that was published last; 0 before the first. Uses the thread's
// connection.
qint32 loadModelInfo();
