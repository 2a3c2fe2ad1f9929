// All files of a list, back to back behind one header. Nothing parts them but the sizes that the
// list names, so either every file is there with that size, or none is sent.

#include "clientserver/file_server/file_map.h"
#include "clientserver/file_server/stored_files.h"
#include "clientserver/file_server/transfer.h"
#include "runtime/log_throttle.h"
#include "runtime/metrics.h"
#include "transport/download_list.h"

#include <QFileInfo>
#include <QThread>

#include <ranges>

namespace {

constexpr char kName[] = "workerThreadSendAllFilesetFiles";
// In the request's offset: the peer takes a list of all missing files, not only the first.
constexpr quint64 kListsMissingFiles = 1;

LogThrottle interruptions; // which a peer can cause as often as it likes

// The files of a list that aren't empty. Each is read when its turn comes: a list can name a
// million, and is needed for as long as the download lasts.
auto filesOf(const QByteArray& list)
{
    // The view refers to `list` and copies nothing, so the bytes have to outlive every loop over
    // it.
    const auto read = [&list](qsizetype index) {
        return readDownloadListEntry(list.constData() + index * kDownloadListEntrySize);
    };
    // The filter decodes an entry to test it, and it is decoded again when the loop takes it,
    // which costs a little time but no memory for the list as a whole.
    return std::views::iota(qsizetype(0), list.size() / kDownloadListEntrySize) |
           std::views::transform(read) | std::views::filter([](const ServerWorkItemNetwork& entry) {
               // An empty file adds no bytes to the stream, so it is neither checked nor sent.
               return entry.fileSize != 0;
           });
}

StoredFile fileOf(const ServerWorkItemNetwork& entry)
{
    return {entry.fileNum, entry.version, entry.fork};
}

// Those that are missing or have another size; the first one only, unless `listMissing`.
std::vector<StoredFile> checkAllFilesetFiles(const QByteArray& list, bool listMissing)
{
    static LogThrottle throttle;
    std::vector<StoredFile> missing;
    for (const ServerWorkItemNetwork& entry : filesOf(list)) {
        const std::optional<quint64> size = getFilesetFileSize(fileOf(entry), entry.fileSize);
        // An absent size never equals a number, so a missing file also gets past this line. With
        // 100 listed, a stored 100 is skipped, while a stored 90 and no file at all are both
        // reported.
        if (size == entry.fileSize)
            continue;
        // A wrong size is logged here in either mode. Absence is logged here only when the first
        // file is enough, since the full list gets a summary line of its own later.
        if (size)
            throttle.log(kLogFatal, "File ZT%1%2 incorrect size on disk, fileset could be damaged",
                         entry.fileNum, entry.fork);
        else if (!listMissing)
            throttle.log(kLogFatal, "File ZT%1%2 not found on disk, fileset could be damaged",
                         entry.fileNum, entry.fork);
        // To the peer a file of the wrong size is as good as missing, since the listed sizes are
        // all it has to divide the stream.
        missing.push_back(fileOf(entry));
        if (!listMissing)
            break;
    }
    return missing;
}

// False means that the peer can't be reached any more, and the caller must not write a body.
bool writeHeader(Transfer& transfer, const BoosterReply& header)
{
    logMessage(kLogDebug, "%1: about to send reply: %2 to %3", kName, header.status, transfer.peer);
    if (transfer.write(header))
        return true;
    interruptions.log(kLogInfo, "error: %1 while sending BOOSTER_RESPONSE_2 to %2",
                      transfer.socket.errorString(), transfer.peer);
    return false;
}

void tellFirstMissing(Transfer& transfer, const StoredFile& file)
{
    static LogThrottle throttle;
    throttle.log(kLogFatal, "Client: %1 requested fileset file: %2 %3 not found", transfer.peer,
                 file.id, file.fork);
    BoosterReply header = transfer.header();
    // The header alone carries the answer here, so nothing follows it and the result of writing it
    // doesn't matter.
    nameAsMissing(header, file);
    writeHeader(transfer, header);
}

void tellAllMissing(Transfer& transfer, const std::vector<StoredFile>& files)
{
    static LogThrottle throttle;
    throttle.log(kLogFatal, "%1 files cannot be found for request download all fileset files",
                 files.size());
    QByteArray list;
    QDataStream stream(&list, QIODevice::WriteOnly);
    // The body starts with the number of files, so that the peer knows how many entries to read.
    // QDataStream writes integers in big-endian order by default.
    stream << quint32(files.size());
    for (const StoredFile& file : files) {
        logMessage(kLogTrace, "Client: %1 requested fileset file: %2 %3 not found", transfer.peer,
                   file.id, file.fork);
        // The order of id, version and fork is part of the format, and the cast makes the fork
        // exactly one signed byte.
        stream << file.id << file.version << qint8(file.fork);
    }
    // Built only now, because the header has to give the size of the finished list.
    BoosterReply header = transfer.header();
    header.status = BoosterReply::kFailure;
    header.setSize(quint64(list.size()));
    if (!writeHeader(transfer, header))
        return;
    interruptions.log(kLogInfo, "Sending information about missing files in one message");
    (void)transfer.write(list); // the connection ends either way
}

// Looks at the file a second time, because it may have changed or gone since the whole list was
// checked. The header has been sent by now, so a failure can't be reported any more and can only
// end the connection.
bool openAsListed(QFile& file, const ServerWorkItemNetwork& entry)
{
    if (!file.open(QIODevice::ReadOnly | QIODevice::Unbuffered))
        logMessage(kLogInfo, "failed to %1 file:%2 in sendAllFileset files",
                   QFileInfo(file).isFile() ? "open" : "stat", file.fileName());
    else if (quint64(file.size()) != entry.fileSize)
        logMessage(kLogInfo, "error reading file %1%2 from disk", entry.fileNum, entry.fork);
    else
        return true;
    forgetFile(entry.fileNum, entry.fork); // so that the next list is told what is wrong
    return false;
}

bool sendEntry(Transfer& transfer, const ServerWorkItemNetwork& entry)
{
    // Opened only when its turn comes and closed on return, so a long list never holds more than
    // one file open.
    QFile file(fileOf(entry).path());
    if (!openAsListed(file, entry))
        return false;
    if (static LogThrottle throttle; entry.fileOffset > entry.fileSize)
        throttle.log(kLogFatal,
                     "assert: (0 == fileSize || fileNum.fileOffset <= fileSize). filesize:%1. "
                     "fileOffset:%2",
                     entry.fileSize, entry.fileOffset);
    logMessage(kLogTrace, "about to serve fileID:%1, fork:%2 offset:%3 size:%4", entry.fileNum,
               entry.fork, entry.fileOffset, entry.fileSize);
    switch (transfer.write(file, entry.fileOffset, entry.fileSize)) {
    case Transfer::Sent::All:
        logMessage(kLogTrace, "FileID:%1 was just downloaded to %2", entry.fileNum, transfer.peer);
        return true;
    case Transfer::Sent::FileFailed:
        logMessage(kLogInfo, "error reading file %1%2 from disk", entry.fileNum, entry.fork);
        break;
    case Transfer::Sent::PeerFailed:
        // The last number is what hadn't been read from the file: with a size of 1000 and a
        // position of 600, the log says 400. Bytes that were read but still wait in the socket
        // aren't part of it.
        interruptions.log(
            kLogInfo,
            "error %1 while trying to send file data %2%3 to %4, total size: %5, remaining "
            "size to send:%6",
            transfer.socket.errorString(), entry.fileNum, entry.fork, transfer.peer, entry.fileSize,
            qint64(entry.fileSize) - file.pos());
        dumpServerWorkItem(entry);
    }
    // Reached after either kind of failure, and the caller then gives up the rest of the list.
    return false;
}

std::optional<QByteArray> readList(Transfer& transfer)
{
    // In this kind of request `fileNum` holds the number of entries that follow, not an id. It is
    // widened before the multiplication, so that a large count can't wrap around.
    const quint64 size = quint64{transfer.item.fileNum} * kDownloadListEntrySize;
    QByteArray bytes = transfer.read(size, 1);
    // A list cut short is refused as a whole and gets no reply. With a count of zero an empty
    // array passes, no file is found wrong, and the answer is a header alone.
    if (quint64(bytes.size()) != size) {
        static LogThrottle throttle;
        throttle.log(
            kLogFatal,
            "%1: Illegal download Fileset packet received from %2, error: %3, bytesRead:%4", kName,
            transfer.peer, transfer.socket.errorString(), bytes.size());
        return std::nullopt;
    }
    return bytes;
}

} // namespace

// Reads the list, checks every file in it, then sends one header and the files in list order. The
// check has to be finished before the header goes out, because there is no way to report a missing
// file between the contents.
void workerThreadSendAllFilesetFiles(Transfer& transfer)
{
    static Monitoring::Counter requests("filesets_files_count_requests",
                                        "total count of download files requests from server");
    requests.increment();
    const bool listMissing = transfer.item.fileOffset == kListsMissingFiles;
    logMessage(kLogTrace, "Booster can handle all missing files IDs together: %1", listMissing);
    logMessage(kLogDebug, "%1. enter. numberOfFiles:%2. thread:%3. addr :%4", kName,
               transfer.item.fileNum, QThread::currentThread()->objectName(), transfer.peer);
    const std::optional<QByteArray> list = readList(transfer);
    if (!list)
        return;
    logMessage(kLogDebug, "about send :%1 files to %2", transfer.item.fileNum, transfer.peer);

    // Which answer goes out depends on what the peer said it can take. Either one ends the request
    // without any file content.
    if (const auto missing = checkAllFilesetFiles(*list, listMissing); !missing.empty())
        return listMissing ? tellAllMissing(transfer, missing)
                           : tellFirstMissing(transfer, missing.front());
    if (!writeHeader(transfer, transfer.header()))
        return;
    // Walks the same entries in the same order as the check did, again without the empty ones.
    for (const ServerWorkItemNetwork& entry : filesOf(*list)) {
        if (!sendEntry(transfer, entry))
            return; // what follows would be taken for the rest of this file
    }
    logMessage(kLogDebug, "%1. finished sending to %2", kName, transfer.peer);
}
