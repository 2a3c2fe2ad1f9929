/*
 * Carries fork contents and whole folders over a ConsoleClient connection, and asks for the
 * duplication of filesets. A folder upload numbers the local tree with provisional ids, sends the
 * records as one container, and uses the pairs in the answer to address each file in the database
 * when its bytes follow through uploadFork. A lost connection comes back as an empty optional, a
 * refusal as the answer itself. Both downloadFork and askForDuplicate read the console's socket
 * directly, so they must take exactly the bytes that belong to the answer, or the next request
 * would begin in the middle of them.
 */
#include "ztconsole/transfers.h"

#include "filesets/store/store_files.h"
#include "proto/messages.h"
#include "runtime/host/file_metadata.h"
#include "runtime/host/files.h"
#include "transport/frame.h"

#include <QBuffer>
#include <QDir>
#include <QtEndian>

namespace {

constexpr int kWaitMs = 300'000;
constexpr qint64 kPieceSize = 256 << 10;
constexpr quint32 kPermissionBits = 07777;

// The ids of the payload are the places in `paths`, counted from the first ordinary one.
struct LocalTree {
    ContainerRecords records;
    QStringList paths;

    // Holds only for ids that add gave out: the first entry has the id kFirstOrdinaryFolder and
    // the place 0.
    const QString& pathOf(quint32 id) const { return paths.at(id - kFirstOrdinaryFolder); }

    // Walks depth first, so a folder's row exists and has its id before its children name it as
    // their parent. Symbolic links below the top are left out, and hidden entries are taken along.
    void add(const QFileInfo& entry, quint32 parentId)
    {
        ZTFileMetadata status(entry.absoluteFilePath());
        status.readStat();
        const auto describe = [&](auto& row) {
            // The id comes from the length of `paths` before this entry is appended. With three
            // entries present the next one gets kFirstOrdinaryFolder + 3 and lands at place 3;
            // appending earlier would shift each id by one against pathOf.
            row.id = kFirstOrdinaryFolder + quint32(paths.size());
            row.parent_id = parentId;
            row.name = entry.fileName();
            row.unix_owner_id = qint32(status.ownerId);
            row.unix_group_id = qint32(status.groupId);
            row.unix_mode = status.mode & kPermissionBits;
            paths.append(status.path);
            return row.id;
        };
        if (entry.isFile()) {
            DB_File& file = records.files.emplace_back();
            describe(file);
            file.creation_date = file.modification_date = quint64(status.modificationTime);
            return;
        }
        // Only the id is kept, not a reference to the row: the recursive calls append to the same
        // list and may move its rows.
        const quint32 id = describe(records.folders.emplace_back());
        for (const QFileInfo& child : QDir(status.path)
                                          .entryInfoList(QDir::Files | QDir::Dirs | QDir::Hidden |
                                                         QDir::NoSymLinks | QDir::NoDotAndDotDot))
            add(child, id);
    }
};

} // namespace

QByteArray batchPayload(const ContainerRecords& records)
{
    QBuffer bytes;
    bytes.open(QIODevice::WriteOnly);
    if (!writeFilesetContainer(bytes, {}, {}, records))
        throwIoError("write", bytes);
    return bytes.data();
}

QList<quint32> idsIn(const QByteArray& data)
{
    QList<quint32> ids;
    // One to three bytes left over at the end are ignored, so 10 bytes give two numbers.
    for (qsizetype at = 0; at + 4 <= data.size(); at += 4)
        ids.append(qFromBigEndian<quint32>(data.constData() + at));
    return ids;
}

QMap<quint32, quint32> idPairsIn(const QByteArray& data)
{
    const QList<quint32> ids = idsIn(data);
    QMap<quint32, quint32> pairs;
    // A last number without a partner is dropped, and a repeated key keeps its later value.
    for (qsizetype i = 0; i + 1 < ids.size(); i += 2)
        pairs.insert(ids[i], ids[i + 1]);
    return pairs;
}

std::optional<ConsoleAnswer> uploadFork(ConsoleClient& console, quint32 fileId, ForkKind kind,
                                        QIODevice& content, qint64 chunkSize)
{
    // The device has to stand at its beginning, since the size counts from there while reading
    // goes on from the current position. A chunk size of 0 would never end the loop.
    const qint64 size = content.size();
    quint32 crc = 0;
    // The end is tested after sending, so an empty fork still goes out as one chunk of length 0.
    // With the default size, 10 MiB go as 4, 4 and 2 MiB at the positions 0, 4 and 8 MiB.
    for (qint64 position = 0;;) {
        const qint64 length = std::min(chunkSize, size - position);
        const QByteArray chunk = content.read(length);
        if (chunk.size() != length)
            throwIoError("read", content);
        // The CRC runs on from chunk to chunk: each request carries that of all bytes sent so far,
        // not that of its own chunk.
        updateCrc32(crc, chunk);
        const auto answer = console.ask(
            gpb_server::ZTS_SEND_FILEFORK_DATA,
            {fileId, kind, quint64(size), quint64(position), quint64(length), crc}, chunk);
        position += length;
        if (!answer || answer->result() != 0 || position == size)
            return answer;
    }
}

std::optional<ConsoleAnswer> downloadFork(ConsoleClient& console, quint32 id, quint64 kind,
                                          QIODevice& content)
{
    // Qt copies all that has arrived several times, and slowly once that is many megabytes.
    console.socket().setSocketOption(QAbstractSocket::ReceiveBufferSizeSocketOption, kPieceSize);
    const auto answer = console.ask(gpb_server::ZTS_GET_FILEFORK_DATA, {id, kind});
    QByteArray piece(kPieceSize, Qt::Uninitialized);
    // The answer tells in datafield8 how many bytes follow it. Without an answer the count is 0,
    // the loop is skipped and the empty optional is returned.
    for (qint64 left = answer ? qint64(answer->frame.datafield8()) : 0; left > 0;) {
        if (!waitForAvailable(console.socket(), 1, kWaitMs))
            return std::nullopt;
        // Reading no more than what is left keeps the bytes of a later answer on the socket.
        const qint64 count = console.socket().read(piece.data(), std::min(left, kPieceSize));
        if (count < 0)
            return std::nullopt;
        if (content.write(piece.constData(), count) != count)
            throwIoError("write", content);
        left -= count;
    }
    return answer;
}

std::optional<ConsoleAnswer> uploadFolder(ConsoleClient& console, const QString& path,
                                          quint32 filesetId, quint32 revisionId)
{
    // The canonical path gives the uploaded folder its real name, even for "." or a path with a
    // slash at its end. It is empty for a path that doesn't exist, which then fails the test for a
    // folder.
    const QFileInfo top(QFileInfo(path).canonicalFilePath());
    if (!top.isDir())
        throw std::runtime_error(path.toStdString() + " is no folder");
    LocalTree tree;
    tree.add(top, kRootFolder);
    constexpr quint64 kReplace = 1;
    auto answer = console.ask(gpb_server::ZTS_FILESET_BATCH_CREATE_FILES_FOLDERS,
                              {filesetId, 0, kReplace, revisionId}, batchPayload(tree.records));
    if (!answer || answer->result() != 0)
        return answer;
    // From here on the provisional ids serve only to find local paths; requests need the ones from
    // the database.
    const QMap<quint32, quint32> ids = idPairsIn(answer->data);
    for (const DB_File& file : tree.records.files) {
        QFile content(tree.pathOf(file.id));
        if (!content.open(QIODevice::ReadOnly))
            throwIoError("open " + content.fileName().toUtf8(), content);
        answer = uploadFork(console, ids.value(file.id), kDataFork, content);
        if (!answer || answer->result() != 0)
            return answer;
    }
    // Comes last, so that the fileset is declared complete only after each fork has been accepted.
    return console.ask(gpb_server::ZTS_COMPLETE_BATCH_FILESET, {filesetId, 0, revisionId});
}

int FilesetDuplication::result() const
{
    if (refusal)
        return refusal->result();
    // The error code itself is the predicate: the first reply with one other than 0 is found, and
    // 0 means that none failed.
    const auto failure = std::ranges::find_if(replies, &gpb_server::DuplicateFilesetReply::error);
    return failure == replies.end() ? 0 : failure->error();
}

std::optional<FilesetDuplication> askForDuplicate(ConsoleClient& console, quint32 sourceId,
                                                  quint32 targetId)
{
    quint32 length = 0;
    if (!console.send(gpb_server::ZTS_DUPLICATE_FILESET, {sourceId, targetId}) ||
        readFrameHeader(console.socket(), length, kWaitMs) != FrameResult::Complete)
        return std::nullopt;
    // A list lacks the field that every answer has.
    const QByteArray first = console.socket().read(length);
    FilesetDuplication duplication;
    // The frame may hold either message, so it is kept as bytes and tried as an answer first.
    if (gpb_server::AdminAnswer answer; readProtobufFromByteArray(answer, first)) {
        duplication.refusal = answer;
        return duplication;
    }
    if (!readProtobufFromByteArray(duplication.files, first))
        return std::nullopt;
    // At least one reply is read, even for an empty list of files, because only a reply can say
    // that it is the final one.
    do {
        if (readFramedProtobufMessage(console.socket(), duplication.replies.emplace_back(),
                                      kWaitMs) != FrameResult::Complete)
            return std::nullopt;
    } while (!duplication.replies.back().is_final());
    return duplication;
}
