// The beginning or the end of a file, with the MD5 digest of just that part, for consoles that show
// log files.
#pragma once

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QString>

// At most `limit` bytes; 0: the whole file. Empty when the file can't be read.
gpb_server::PartialFileData readFileHead(const QString& path, qint64 limit);
gpb_server::PartialFileData readFileTail(const QString& path, qint64 limit);
