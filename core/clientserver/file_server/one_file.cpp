// One fork or container, from an offset on. The header tells its whole size and its CRC.

#include "clientserver/file_server/stored_files.h"
#include "clientserver/file_server/transfer.h"
#include "filesets/store/store_files.h"
#include "runtime/log_throttle.h"
#include "runtime/metrics.h"
#include "runtime/paths.h"

#include <QFileInfo>

#include <sys/stat.h>

namespace {

LogThrottle throttle; // for whatever a peer may name, or break off

// Compares the inode behind the open descriptor with the one now found at the path. A file put in
// place by renaming has another inode, while the descriptor still reads the old content.
bool hasBeenReplaced(const QFile& file)
{
    struct stat opened, current;
    // If either call fails, as when the path is gone, the file counts as replaced, so that no
    // doubtful CRC is given out.
    return fstat(file.handle(), &opened) != 0 ||
           stat(QFile::encodeName(file.fileName()), &current) != 0 ||
           opened.st_ino != current.st_ino;
}

// Of the file that is open. When a model update has just replaced it, its CRC isn't known.
quint32 crcOf(const StoredFile& wanted, const QFile& file)
{
    // The CRC has to be fetched before the check for a replacement. The other way round, a new
    // file could arrive between the two steps, and its CRC would be sent with the old content.
    const quint32 crc =
        getCRCFromCRCFileForFileID(wanted.id, wanted.fork, serverPaths().dataFolder);
    // Zero means that the CRC isn't known, and the comparison in workerThreadSendFile never takes
    // it for a match.
    return hasBeenReplaced(file) ? 0 : crc;
}

void countContainerRequest()
{
    static Monitoring::Counter requests(
        "filesets_fileset_container_count_requests",
        "total count of download fileset container requests from server");
    requests.increment();
}

// `size` is that of the whole file, as the header promised it, and sending starts at the offset
// the peer asked for.
void sendContent(Transfer& transfer, QFile& file, quint64 size)
{
    const ServerWorkItemNetwork& item = transfer.item;
    switch (transfer.write(file, item.fileOffset, size)) {
    case Transfer::Sent::All:
        return logMessage(kLogDebug, "workerThreadProcessRequest. exit");
    case Transfer::Sent::FileFailed:
        return throttle.log(kLogInfo, "error reading file %1%2 from disk", item.fileNum, item.fork);
    case Transfer::Sent::PeerFailed:
        // Of 1000 bytes with the position at 600, 400 are unread. If the socket still holds 50
        // plain and 30 encrypted bytes, 80 are unsent and the log gives 480 as remaining.
        // Encryption adds some bytes of its own, so this is an estimate.
        const qint64 unread = qint64(size) - file.pos();
        const qint64 unsent =
            transfer.socket.bytesToWrite() + transfer.socket.encryptedBytesToWrite();
        return throttle.log(kLogInfo,
                            "error %1 while trying to send file data %2%3, total size: %4, bytes "
                            "remaining to be read: %5, bytes remaining to be sent: %6, bytes being "
                            "sent: %7",
                            transfer.socket.errorString(), item.fileNum, item.fork, size, unread,
                            unread + unsent, unsent);
    }
}

} // namespace

// Opens the file first and fills the header from it, then sends the header and, if the peer needs
// it, the content. A missing or unreadable file is answered with a failure header, whereas a
// request without a path or for a directory ends with no reply.
void workerThreadSendFile(Transfer& transfer)
{
    const ServerWorkItemNetwork& item = transfer.item;
    const StoredFile wanted{item.fileNum, item.version, item.fork};
    if (wanted.fork == kREQUEST_FILESET_CONTAINER)
        countContainerRequest();
    const QString path = wanted.path();
    if (path.isEmpty())
        return throttle.log(kLogInfo,
                            "for socket '%1' / '%2', fileNum '%3', version '%4', fork '%5' - "
                            "failed to form a path for the requested file",
                            transfer.socket.socketId(), transfer.peer, wanted.id, wanted.version,
                            wanted.fork);

    // All that is promised and sent comes from the open file, whatever takes its place meanwhile.
    QFile file(path);
    BoosterReply header = transfer.header();
    if (file.open(QIODevice::ReadOnly | QIODevice::Unbuffered)) {
        // Size and content come from the same descriptor, so they agree even if another file takes
        // over the path meanwhile.
        header.setSize(quint64(file.size()));
        header.crc = crcOf(wanted, file);
    } else if (const QFileInfo status(path); status.isDir()) {
        return throttle.log(
            kLogInfo,
            "WorkerThreadProcessRequest(): unsupported request for directory: %1, requested by: %2",
            path, transfer.peer);
    } else {
        // No return here: the failure header still goes out below, and the file that isn't open
        // keeps any content from following.
        header.status = BoosterReply::kFailure;
        if (status.exists())
            throttle.log(kLogInfo, "error reading file ZT%1%2 error:%3", wanted.id, wanted.fork,
                         file.errorString());
        else
            throttle.log(kLogInfo,
                         "WorkerThreadProcessRequest() couldn't find file: %1, requested by: %2",
                         path, transfer.peer);
    }
    if (!transfer.write(header))
        return throttle.log(kLogInfo,
                            "error while trying to write reply. Client connection closed.");
    // The peer may name the CRC of the copy it has. If that equals the CRC in the header, the
    // header alone tells it that its copy is current. A zero from the peer never matches, so the
    // content is sent.
    const bool peerHasIt = item.fileCRC != 0 && item.fileCRC == header.crc;
    if (file.isOpen() && !peerHasIt)
        sendContent(transfer, file, header.size());
}
