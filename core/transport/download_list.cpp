/*
 * Translates between work items and 48-byte entries of a download list. Reading and writing both
 * go through linkFields, so the two directions can't disagree about an offset.
 */
#include "transport/download_list.h"

#include <QtEndian>

namespace {

// Calls `link(field, offset)` for each field.
template <typename Entry, typename Link>
void linkFields(Entry& entry, Link link)
{
    // The width of a field on the wire is that of its C++ type, so changing a type in
    // ServerWorkItemNetwork changes the format.
    link(entry.fileNum, 4);
    link(entry.version, 8);
    link(entry.fork, 12);
    link(entry.fileOffset, 24);
    link(entry.requestType, 32);
    link(entry.fileSize, 36);
    link(entry.fileCRC, 44);
}

} // namespace

std::vector<ServerWorkItemNetwork> readDownloadList(const QByteArray& bytes)
{
    // The division rounds down: 100 bytes give 2 entries, and the last 4 are left.
    std::vector<ServerWorkItemNetwork> entries(size_t(bytes.size() / kDownloadListEntrySize));
    const char* next = bytes.constData();
    for (ServerWorkItemNetwork& entry : entries) {
        entry = readDownloadListEntry(next);
        next += kDownloadListEntrySize;
    }
    return entries;
}

ServerWorkItemNetwork readDownloadListEntry(const char* bytes)
{
    ServerWorkItemNetwork entry;
    linkFields(entry, [&]<typename Field>(Field& field, int offset) {
        field = qFromBigEndian<Field>(bytes + offset);
    });
    return entry;
}

QByteArray downloadListEntry(const ServerWorkItemNetwork& entry)
{
    // Zeroed, so that the gaps between fields go out as zeros.
    QByteArray bytes(kDownloadListEntrySize, 0);
    linkFields(entry, [&](auto field, int offset) { qToBigEndian(field, bytes.data() + offset); });
    return bytes;
}
