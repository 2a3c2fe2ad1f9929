// The list that follows a request for many files. An entry has the fields of a work item,
// big-endian and with gaps between them.
#pragma once

#include "transport/worker_pool.h"

#include <vector>

constexpr qsizetype kDownloadListEntrySize = 48;

// Bytes behind the last whole entry are ignored.
std::vector<ServerWorkItemNetwork> readDownloadList(const QByteArray& bytes);
// The one that begins there, and is whole.
ServerWorkItemNetwork readDownloadListEntry(const char* bytes);
QByteArray downloadListEntry(const ServerWorkItemNetwork& entry);
