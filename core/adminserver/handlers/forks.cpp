/*
 * Moves file contents between consoles and the disk: uploaded chunks come in, while single forks,
 * published files and freshly built containers go out. The downloads check the permission first,
 * open a file and hand it to answerWithFile. Duplicating a fileset takes another path: the
 * ordinary answer is suppressed, and DuplicateFilesetCopy reports over the socket while the forks
 * are copied. Only after the copying does it take the model lock, check that the originals are
 * unchanged, and write the records. Refusals leave the handlers as ZT::RequestFailure, except for
 * the result code of an upload.
 */
#include "adminserver/handlers/forks.h"

#include "admindb/content/content_tree.h"
#include "admindb/content/duplication.h"
#include "admindb/content/filesets.h"
#include "adminserver/handlers/content_requests.h"
#include "filesets/store/container_builder.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/uploads.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "runtime/host/storage.h"
#include "runtime/log.h"
#include "runtime/paths.h"
#include "runtime/quit_flag.h"
#include "transport/frame.h"
#include "transport/ssl_socket.h"

#include <QDeadlineTimer>
#include <QTemporaryFile>

#include <thread>

using namespace admin_result;

namespace {

constexpr quint64 kContainerKind = 2;
// Not longer: a revert may wait for the folders that the transaction keeps.
constexpr std::chrono::seconds kLongestWaitForModel{30};

// 'E' names no fork.
char forkOfKind(quint64 kind)
{
    // Kind 0 gives 'D' and 1 gives 'R'; 2 and above give 'E', so callers that need a real fork
    // must check the kind themselves.
    return kind == 0 ? 'D' : kind == 1 ? 'R' : 'E';
}

// A duplicate has no forks on the disk for those that are empty.
bool isEmptyFork(const DB_File& file, char fork)
{
    // Both signs are needed. A missing file with a recorded size of 10 isn't an empty fork but a
    // lost one, and must go on to fail when it is opened.
    return !QFile::exists(latestForkPath(file.id, fork)) &&
           (fork == 'D' ? file.data_fork_size : file.resource_fork_size) == 0;
}

// The open function also has to give the file its name, since the QFile starts without one and the
// log line below prints it. Callers get null on failure and must check for it.
std::shared_ptr<QFile> openFork(bool (*open)(QFile&, quint32, char), quint32 fileId, char fork)
{
    auto file = std::make_shared<QFile>();
    if (open(*file, fileId, fork))
        return file;
    logMessage(kLogFatal, "failed to open file: %1", file->fileName());
    return nullptr;
}

// Refuses the request when the disk hasn't room for a container: a full one would stop the others
// who write there, maybe the database. It has no contents, but a record of each file and folder.
void requireRoomForContainer(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId)
{
    // Reckons 1 KiB for each counted entry plus the length of the XML: 500 entries and 20,000
    // bytes of XML make 532,000 bytes. Without coalesce, a revision that has no XML would turn the
    // whole sum into null.
    ZT::DatabaseQuery size(connection,
                           "SELECT 1024 * count + coalesce(octet_length(properties_xml), 0) "
                           "FROM admin.fileset_revision WHERE id = ?");
    size.addBindValue(revisionId);
    // A revision without a row passes here, as there is no size to compare.
    if (size.next() && !hasSpaceForUpload(availableDiskSpace(serverPaths().transferFolder),
                                          size.valueULongLong(0), 0, kKeptFree))
        throw ZT::RequestFailure(kNoDiskSpace);
}

std::shared_ptr<QFile> createFilesetContainerFile(const ZT::DatabaseConnectionPtr& connection,
                                                  quint32 revisionId)
{
    requireRoomForContainer(connection, revisionId);
    logMessage(kLogInfo, "creating fileset container for id: %1", revisionId);
    // QTemporaryFile deletes its file when the last shared pointer goes, so whoever sends the
    // container must hold on to the pointer until the end.
    const auto file = std::make_shared<QTemporaryFile>(
        filesetPackagePath(serverPaths().transferFolder, revisionId));
    // The builder leaves the position at the end of what it wrote; without seek(0) a reader would
    // start there and find nothing.
    if (!file->open())
        logMessage(kLogFatal, "error opening Fileset revision: %1 File", revisionId);
    else if (buildFilesetContainer(connection, revisionId, *file) && file->flush() && file->seek(0))
        return file;
    logMessage(kLogFatal, "unable to create the fileset container for id: %1, errno = %2",
               revisionId, -1);
    return nullptr;
}

// Asked again while the copies grow, since others write there as well.
bool hasRoomFor(quint64 bytes)
{
    return hasSpaceForUpload(availableDiskSpace(serverPaths().dataFolder), bytes, 0, kKeptFree);
}

// What a duplication sends in place of an answer: the list of the copies, reports of its progress,
// perhaps one of a failure, and a final one.
class DuplicateFilesetCopy {
public:
    // Keeps a reference to the request, which must therefore outlive this object and the actions
    // that share it.
    explicit DuplicateFilesetCopy(ZT::AdminRequestData& request) : m_request(request) {}

    // Sends the list before any progress report, then copies fork by fork and stops at the first
    // failure. Forks of size 0 are skipped, as they may have no file to copy from.
    bool copyFiles(const gpb_server::DuplicateFilesetFileInfoList& list, WorkCopies& copies)
    {
        if (!send(list, "copyFilesForDuplicateFileset"))
            return false;
        for (const gpb_server::DuplicateFilesetFileInfo& file : list.file_list()) {
            if ((file.data_size() != 0 && !copyFork(file, 'D', copies)) ||
                (file.resource_size() != 0 && !copyFork(file, 'R', copies)))
                return false;
        }
        return copies.flush();
    }

    // Reports the running total, not the bytes since the last report. A console can tell the end
    // only by isFinal, so an error alone doesn't finish the exchange.
    bool sendUpdateReply(int error, bool isFinal)
    {
        gpb_server::DuplicateFilesetReply reply;
        reply.set_bytes_copied(m_bytesCopied);
        reply.set_error(error);
        reply.set_is_final(isFinal);
        return send(reply, __func__);
    }

private:
    bool copyFork(const gpb_server::DuplicateFilesetFileInfo& file, char fork, WorkCopies& copies)
    {
        const auto progress = [this](qint64 bytes) {
            m_bytesCopied += bytes;
            // The first piece is reported at once, as m_nextReport starts at 0. With full pieces
            // of size P, the total P sets the next mark to 2P; 2P doesn't exceed it, 3P does, so
            // every second piece is reported.
            if (m_bytesCopied <= m_nextReport)
                return true;
            m_nextReport = m_bytesCopied + WorkCopies::kPieceSize;
            // The disk is asked about at the same pace as the reports. Too little space or a lost
            // console makes the callback return false.
            return hasRoomFor(0) && sendUpdateReply(kDone, false);
        };
        if (copies.copyFork(file.original_file_id(), file.copy_file_id(), fork, progress))
            return true;
        logMessage(
            kLogFatal, "failed to copy file for duplicate fileset, source %1, to destination %2",
            latestForkPath(file.original_file_id(), fork), workCopyPath(file.copy_file_id(), fork));
        return false;
    }

    bool send(const google::protobuf::Message& message, const char* step)
    {
        // Once a write has failed, nothing more is written: later calls return false at once,
        // including those from the rollback action.
        if (m_hasLostConsole)
            return false;
        // A request without a socket counts as sent, so the copying goes on without a listener.
        m_hasLostConsole =
            m_request.socket() && !writeProtobufMessage(message, *m_request.socket());
        if (m_hasLostConsole) {
            logMessage(kLogFatal, "[%1] Error writing data to socket", step);
            m_request.closeAfterAnswer();
        }
        return !m_hasLostConsole;
    }

    ZT::AdminRequestData& m_request;
    qint64 m_bytesCopied = 0;
    qint64 m_nextReport = 0;
    bool m_hasLostConsole = false;
};

// An update of the model takes seconds, mostly, and what has been copied may have taken an hour.
bool takeModelLock(const ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection,
                   const std::function<bool()>& goesOn)
{
    for (const QDeadlineTimer end(kLongestWaitForModel);;) {
        {
            // Each attempt has a transaction of its own, which ends with this block. A failed one
            // is never committed and is over before the sleep, so it holds nothing while others
            // work.
            ZT::DatabaseTransaction attempt(QStringLiteral("model lock"), connection);
            if (request.checkModelLock(connection)) {
                attempt.commit();
                return true;
            }
        }
        // Tested after the attempt, so that there is at least one. Asking goesOn each second also
        // notices a console that has gone away.
        if (end.hasExpired() || isQuitRequested() || !goesOn())
            return false;
        std::this_thread::sleep_for(std::chrono::seconds(1));
    }
}

} // namespace

void writeUploadedDataFile(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr&)
{
    const auto [fileId, kind, totalSize, position, length, crc] =
        fieldsOf<quint32, quint64, quint64, quint64, quint64, quint32>(request);
    const UploadChunk chunk{.owner = request.session.userName,
                            .fileId = fileId,
                            .fork = forkOfKind(kind),
                            .totalSize = totalSize,
                            .position = position,
                            .length = length,
                            .crc = crc};
    // A chunk can be a whole fork, whose length the announcement can't hold from 2 GiB on.
    const qint32 announced = request.request.additionalbytes();
    // An announcement of 0 skips the comparison. With any other mismatch, say 100 announced and a
    // length of 200, it is unclear where the next request would begin, so the connection can't be
    // used further.
    if (announced != 0 && announced != qint32(chunk.length)) {
        request.closeAfterAnswer();
        throw ZT::RequestFailure(kIllegalRequest);
    }
    // The permission is checked on the connection that the receiver passes in; the handler's own
    // stays unused.
    const int result = receiveDataFileUpload(chunk, *request.socket(), [&](const auto& connection) {
        request.requireLevel(connection, {fileKey(chunk.fileId)}, AdminPermissionLevel::Change);
    });
    request.reply.set_result(result);
    if (result == kUploadInterrupted)
        request.closeAfterAnswer();
}

// The second field says what the first one names: a file's data fork (0) or resource fork (1), or a
// revision whose container is wanted (2).
void getFileforkData(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [id, kind] = fieldsOf<quint32, quint64>(request);
    request.requireLevel(connection, {kind == kContainerKind ? revisionKey(id) : fileKey(id)},
                         AdminPermissionLevel::Read);
    // Stands for an empty fork, which returns below without a file; otherwise the deferred action
    // puts the real size here.
    request.reply.set_datafield8(0);
    std::shared_ptr<QFile> file;
    DB_File row; // without one nobody can tell whose content is still on the disk
    if (kind == kContainerKind) {
        file = createFilesetContainerFile(connection, id);
    } else if (kind < kContainerKind && DBFileGetter(connection, id, row) == 0) {
        // forkOfKind can only yield 'D' or 'R' here, since kinds from 2 on don't reach this
        // branch. Kinds above 2 leave the file null and are refused.
        if (isEmptyFork(row, forkOfKind(kind)))
            return;
        file = openFork(openLatestFork, id, forkOfKind(kind));
    }
    if (!file)
        throw ZT::RequestFailure(kIllegalRequest);
    const qint64 size = file->size();
    request.addDeferredAction([&request, size] { request.reply.set_datafield8(quint64(size)); });
    answerWithFile(request, file, size);
}

void getRevisionFileContents(ZT::AdminRequestData& request,
                             const ZT::DatabaseConnectionPtr& connection)
{
    const auto [revisionId] = fieldsOf<quint32>(request);
    request.requireLevel(connection, {revisionKey(revisionId)}, AdminPermissionLevel::Read);
    quint32 fileId = 0;
    // Also fills fileId, which openPublishedFork needs, so the lookup must stay ahead of the
    // opening.
    const QString path = dbFilesetRevisionsGetFileWithExtension(
        connection, revisionId, QString::fromUtf8(request.additionalData), fileId);
    const std::shared_ptr<QFile> file =
        path.isEmpty() ? nullptr : openFork(openPublishedFork, fileId, 'D');
    const qint64 size = file ? file->size() : 0;
    // The size must fit the signed 32 bits of datasize: 2147483647 bytes still pass, one more is
    // refused.
    if (size > std::numeric_limits<qint32>::max())
        throw ZT::RequestFailure(kIllegalRequest);
    // No matching path, a file that can't be opened and an empty file all end here, with neither
    // field set.
    if (size == 0)
        return;
    request.reply.set_datafield1(fileId);
    request.reply.set_datasize(qint32(size));
    answerWithFile(request, file, size);
}

void duplicateFileset(ZT::AdminRequestData& request, const ZT::DatabaseConnectionPtr& connection)
{
    const auto [sourceId, targetId] = fieldsOf<quint32, quint32>(request);
    request.requireLevel(connection, {{KeyType::Fileset, targetId}}, AdminPermissionLevel::Change);
    request.requireLevel(connection, {{KeyType::Fileset, sourceId}}, AdminPermissionLevel::Read);
    if (sourceId == targetId)
        throw ZT::RequestFailure(kWrongParameter);
    DB_Fileset source;
    // The target must be given by the fileset's own id: one that resolves to a different id is
    // refused as not found. 0 is excluded separately, because a lookup that yields 0 would match
    // it.
    if (dbFilesetsGetItem(connection, sourceId, source, true) != 0 || targetId == 0 ||
        dbFilesetGetFilesetIdByRevisionId(connection, targetId) != targetId)
        throw ZT::RequestFailure(kItemNotFound);
    // Claimed before the originals are noted and copied, so a target that is refused costs no work
    // on the disk.
    if (!dbClaimDuplicationTarget(connection, targetId))
        throw ZT::RequestFailure(kItemExists);

    const gpb_server::DuplicateFilesetFileInfoList list = dbFilesNoteOriginals(connection, source);
    logMessage(kLogDebug, "Duplicate fileset: copying %1 bytes", list.total_file_data_size());
    // Asks for the whole total up front; the progress callback later asks only whether the reserve
    // is still kept.
    if (!hasRoomFor(quint64(list.total_file_data_size())))
        throw ZT::RequestFailure(kNoDiskSpace);

    // Refusals above this line still get an ordinary answer. Below it, the console learns of them
    // only from the messages of DuplicateFilesetCopy.
    request.suppressAnswer();
    WorkCopies& copies = workCopiesOf(request, connection);
    const auto copy = std::make_shared<DuplicateFilesetCopy>(request);
    request.addDeferredAction([copy] { copy->sendUpdateReply(kDone, true); });
    // The error goes out first, marked as not final, and then the final message, so a console that
    // reads until is_final sees both.
    request.addRollbackAction([copy] {
        copy->sendUpdateReply(kIllegalRequest, false);
        copy->sendUpdateReply(kDone, true);
    });
    if (!copy->copyFiles(list, copies))
        throw ZT::RequestFailure(kIllegalRequest);

    if (!takeModelLock(request, connection, [&] { return copy->sendUpdateReply(kDone, false); }))
        throw ZT::RequestFailure(kModelUpdateRunning);
    beginContentChange(request, connection);
    // Checked after the lock is taken and the change has begun. Any earlier, an original could
    // still change between the check and the new records.
    if (dbFilesHaveOriginalsChanged(connection)) {
        logMessage(kLogFatal,
                   "Duplicate fileset: a file of fileset %1 has changed while it was copied",
                   sourceId);
        throw ZT::RequestFailure(kIllegalRequest);
    }
    // The revisions are copied first, as their result is an argument of the call that duplicates
    // the file records.
    dbFilesDuplicateRecords(connection, sourceId, targetId,
                            dbCopyAllRevisionsForFileset(connection, source, targetId));
    // Comes last, so that a failure in the records leaves the copies unfinished; a failure here
    // throws and takes the records back.
    if (!copies.finish())
        throw ZT::RequestFailure(kIllegalRequest);
}
