/*
 * Receives forks that clients send in chunks, gathers each in a temporary file, and puts the
 * finished fork into the place of its work copy. receiveDataFileUpload reads through ChunkReader,
 * while takeChunk holds a Claim on the fork's entry in pendingUploads, the state that connections
 * share. The last chunk goes on to finishFork, which replaces the file under lockFilesetContent
 * and before the commit; a doubtful commit is decided by settleUpload. removeLostUploads and
 * removeUndoneUploads bring the work folder back into step with the database.
 */
#include "filesets/store/uploads.h"

#include "admindb/content/content_changes.h"
#include "admindb/content/content_tree.h"
#include "admindb/content/fileset_changes.h"
#include "admindb/content/revision_scripts.h"
#include "admindb/result_codes.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/replaced_fork.h"
#include "filesets/store/store_files.h"
#include "filesets/store/work_copies.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "runtime/host/storage.h"
#include "runtime/log.h"
#include "runtime/paths.h"
#include "runtime/quit_flag.h"
#include "transport/ssl_socket.h"

#include <QDirIterator>
#include <QRegularExpression>
#include <QScopeGuard>

#include <map>
#include <mutex>
#include <thread>

#include <fcntl.h>
#include <unistd.h>

using namespace admin_result;

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::minutes kIdleTime{5};
constexpr quint64 kPieceSize = 256 << 10;

// The file is open only while a chunk is written: many uploads may wait.
struct Upload {
    explicit Upload(const QString& name) : owner(name) {}
    ~Upload()
    {
        // A finished fork has been renamed by then, and nothing is found under this name; any
        // other end discards the partial file here.
        if (!path.isEmpty())
            QFile::remove(path);
    }

    QString path; // of the temporary file
    // Bytes of the chunks accepted so far, which `crc` covers too, and the position the next chunk
    // must have. If it is 0 when a claim ends, the upload is dropped.
    quint64 size = 0;
    quint32 crc = 0;
    // Guarded by the mutex
    const QString owner;
    bool isBeingWritten = false;
    Clock::time_point lastChunk;
};

using ForkKey = std::pair<quint32, char>;

std::mutex pendingUploadsMutex;
// Shared ownership lets a connection go on with an Upload that has been replaced here; its file is
// removed when the last holder lets go.
std::map<ForkKey, std::shared_ptr<Upload>> pendingUploads;

// Has a fork's upload to itself while a chunk is written.
class Claim {
public:
    // A fork without an upload gets a new one. The same owner may start over at position 0 at any
    // time, but may go on only while no other chunk is being written. Otherwise m_upload stays
    // null, and the running upload isn't touched.
    explicit Claim(const UploadChunk& chunk) : m_key(chunk.fileId, chunk.fork)
    {
        std::shared_ptr<Upload> replaced; // its file goes after the lock
        const std::lock_guard lock(pendingUploadsMutex);
        const auto entry = pendingUploads.find(m_key);
        if (entry == pendingUploads.end()) {
            m_upload = std::make_shared<Upload>(chunk.owner);
        } else if (entry->second->owner != chunk.owner) {
            return;
        } else if (chunk.position == 0) {
            // Also while another connection still waits for the rest of a chunk.
            replaced = std::move(entry->second);
            m_upload = std::make_shared<Upload>(chunk.owner);
        } else if (!entry->second->isBeingWritten) {
            m_upload = entry->second;
        } else {
            return;
        }
        m_upload->isBeingWritten = true;
        pendingUploads[m_key] = m_upload;
    }
    ~Claim()
    {
        if (!m_upload)
            return;
        const std::lock_guard lock(pendingUploadsMutex);
        m_upload->isBeingWritten = false;
        m_upload->lastChunk = Clock::now();
        // The pointer is compared because a restart may have put another Upload there, which must
        // stay. m_upload still holds this one until the lock is released, so the file isn't
        // removed under the lock.
        if (const auto entry = pendingUploads.find(m_key);
            m_upload->size == 0 && entry != pendingUploads.end() && entry->second == m_upload)
            pendingUploads.erase(entry);
    }

    // Null when another connection or another administrator has it.
    Upload* upload() const { return m_upload.get(); }
    // False once it has begun anew elsewhere.
    bool isCurrent() const
    {
        const std::lock_guard lock(pendingUploadsMutex);
        const auto entry = pendingUploads.find(m_key);
        return entry != pendingUploads.end() && entry->second == m_upload;
    }

private:
    const ForkKey m_key;
    std::shared_ptr<Upload> m_upload;
};

// The bytes of one chunk on the connection.
class ChunkReader {
public:
    ChunkReader(ZT::SslSocket& socket, quint64 length)
        : m_socket(socket), m_left(length),
          m_piece(qsizetype(std::min(length, kPieceSize)), Qt::Uninitialized)
    {}

    // Empty at the end, and once the connection has failed.
    QByteArrayView next()
    {
        // A chunk of 600000 bytes comes as 262144, 262144 and 75712. A short read is a failure,
        // and it sticks: the connection isn't read again.
        const qint64 wanted = qint64(std::min(m_left, kPieceSize));
        m_hasFailed =
            m_hasFailed || (wanted > 0 && m_socket.readRawData(m_piece.data(), wanted) != wanted);
        if (m_hasFailed)
            return {};
        m_left -= quint64(wanted);
        return {m_piece.constData(), wanted};
    }
    // Reads the rest; false when it doesn't come.
    bool drain()
    {
        while (!next().isEmpty()) {
        }
        return !m_hasFailed;
    }

private:
    ZT::SslSocket& m_socket;
    quint64 m_left;
    QByteArray m_piece;
    bool m_hasFailed = false;
};

bool openTemporaryFile(Upload& upload, const QString& finalPath, QFile& file)
{
    if (!makeAdminWorkFolder()) {
        logMessage(kLogFatal, "Could not create directory: %1 file upload request rejected",
                   adminWorkFolderPath(serverPaths().dataFolder));
        return false;
    }
    const bool isNew = upload.path.isEmpty();
    file.setFileName(isNew ? unfinishedCopyPath(finalPath) : upload.path);
    // Without the temporary file nothing may be appended: there would be a hole.
    if (!file.open(QIODevice::ReadWrite | QIODevice::Unbuffered |
                   (isNew ? QIODevice::NewOnly : QIODevice::ExistingOnly)) ||
        !file.seek(qint64(upload.size))) {
        logMessage(kLogFatal, "failed to open file, path: %1", finalPath);
        return false;
    }
    // Noted only once it is open, so that ~Upload doesn't remove somebody else's file, because of
    // which NewOnly has failed.
    upload.path = file.fileName();
    return true;
}

// `crc` comes in with the value over all earlier chunks, so the sender's value has to cover the
// fork from its start to the end of this chunk, not the chunk alone.
int writeChunk(const UploadChunk& chunk, ChunkReader& reader, QFile& file, quint32& crc)
{
    for (QByteArrayView piece; !(piece = reader.next()).isEmpty();) {
        updateCrc32(crc, piece.data(), piece.size());
        // What there was room for at first, others may have taken: a chunk can be a whole fork.
        if (availableDiskSpace(serverPaths().dataFolder) < kKeptFree ||
            file.write(piece.data(), piece.size()) != piece.size())
            return kNoDiskSpace;
    }
    // The loop ends alike at the end of the chunk and on a failed connection. This tells them
    // apart, before missing bytes could pass for a wrong checksum.
    if (!reader.drain())
        return kUploadInterrupted;
    if (crc != chunk.crc) {
        logMessage(kLogFatal, "The Expected CRC does not match with the CRC we got for fileID %1",
                   chunk.fileId);
        logMessage(kLogFatal,
                   "while reading data file '%1' - the provided checksum (%2) didn't match the one "
                   "we computed (%3) - file deleted",
                   workCopyPath(chunk.fileId, chunk.fork), chunk.crc, crc);
        return kInvalidCrc;
    }
    // The disk begins now, so that the last chunk doesn't wait for the whole fork.
    sync_file_range(file.handle(), qint64(chunk.position), 0, SYNC_FILE_RANGE_WRITE);
    return kDone;
}

// The revision of a file that the sender may write; nothing when there is no such file.
std::optional<quint32> admit(const ZT::DatabaseConnectionPtr& connection, quint32 fileId,
                             const UploadCheck& check)
{
    const auto revisions = dbFilesGetFilesetIDs(connection, {fileId});
    if (revisions.empty())
        return std::nullopt;
    // Its answer isn't looked at: a refusal has to come as an exception.
    check(connection);
    return revisions.at(fileId);
}

// Whether the upload of this content was recorded; else the former content is back.
bool settleUpload(const ZT::DatabaseConnectionPtr& connection, quint32 fileId, char fork,
                  qint64 size, quint32 crc)
{
    ZT::DatabaseTransaction transaction("ADM, doubtful upload", connection);
    lockFilesetContent(connection); // the server may still be at the commit
    DB_File file;
    const bool hasRow = DBFileGetter(connection, fileId, file) == 0;
    // Size and CRC of the row decide. If the former content had the same ones, they match even
    // after a failed commit, and the row fits either file.
    if (hasRow && (fork == 'D' ? std::pair(file.data_fork_size, file.crc_data_fork)
                               : std::pair(file.resource_fork_size, file.crc_resource_fork)) ==
                      std::pair(size, crc)) {
        forgetFormerWorkCopy(fileId, fork);
        return true;
    }
    restoreFormerWorkCopy(fileId, fork);
    if (hasRow) // an update of the model may have come first, and published the other one
        dbFilesetRevisionSetIsModified(connection, {file.fileset_revision_id});
    transaction.commit();
    return false;
}

// After a commit that has failed, or maybe only lost its connection. Waits for the database,
// without which nobody gets on. When the process has to end before that, the next start decides.
bool settleCommit(const UploadChunk& chunk)
{
    // False makes finishFork throw the exception of its commit again. When the loop is left by an
    // exception, the former content or its marker still lies beside the work copy, where
    // removeLostUploads finds it.
    for (;; std::this_thread::sleep_for(std::chrono::seconds(1))) {
        try {
            return settleUpload(ZT::DatabaseMgr::getConnection(), chunk.fileId, chunk.fork,
                                qint64(chunk.totalSize), chunk.crc);
        } catch (const std::exception& exception) {
            logMessage(kLogFatal,
                       "Nobody can tell yet whether the upload of file %1 was recorded: %2",
                       chunk.fileId, exception.what());
            if (isQuitRequested() || isTerminationRequested())
                throw;
        }
    }
}

// A row that can't be written keeps the content it tells of.
int finishFork(const UploadChunk& chunk, const QFile& file, const UploadCheck& check)
{
    // The content has to be on the disk before a row can tell of it. This comes before the
    // transaction, so that others don't wait for the lock while the disk works.
    if (fdatasync(file.handle()) != 0 || !setFileOwnership(file.fileName(), 0660))
        return kNoDiskSpace;
    const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
    ZT::DatabaseTransaction transaction("ADM, uploaded fork", connection);
    lockFilesetContent(connection);
    // Asked again under the lock, as the file or the sender's rights may have changed since the
    // first chunk.
    const std::optional<quint32> revisionId = admit(connection, chunk.fileId, check);
    if (!revisionId)
        return kItemNotFound;
    dbFilesSetForkContents(connection, chunk.fileId, chunk.fork == 'D', qint64(chunk.totalSize),
                           chunk.crc);
    dbFilesetRevisionSetIsModified(connection, {*revisionId});
    if (!replaceWorkCopy(file.fileName(), chunk.fileId, chunk.fork))
        return kNoDiskSpace;
    // Covers an exception from dbEmbedUploadedScript. It is dismissed before the commit, because
    // after a failed one the row may have been recorded all the same, and the old content would
    // contradict it.
    auto restore = qScopeGuard([&] { restoreFormerWorkCopy(chunk.fileId, chunk.fork); });
    dbEmbedUploadedScript(connection, *revisionId, chunk.fileId);
    restore.dismiss();
    try {
        transaction.commit();
        forgetFormerWorkCopy(chunk.fileId, chunk.fork);
    } catch (const std::exception&) {
        if (!settleCommit(chunk))
            throw;
    }
    return kDone;
}

// A chunk that fails in writeChunk leaves size and CRC as they were, so it can be sent again; a
// first one leaves no upload behind. Once the last chunk has been written, any failure means
// starting over at 0.
int takeChunk(const UploadChunk& chunk, ChunkReader& reader, const UploadCheck& check)
{
    const QString path = workCopyPath(chunk.fileId, chunk.fork);
    // The position is tested first, so the difference can't fall below zero. Of 1000 bytes,
    // position 800 with length 300 is refused, as only 200 are left.
    if (path.isEmpty() || chunk.position > chunk.totalSize ||
        chunk.length > chunk.totalSize - chunk.position)
        return kIllegalRequest;
    // Later chunks are let in by the owner kept in the Upload, without a query; finishFork asks
    // the database once more.
    if (chunk.position == 0 && !admit(ZT::DatabaseMgr::getConnection(), chunk.fileId, check))
        return kItemNotFound;

    const Claim claim(chunk);
    Upload* const upload = claim.upload();
    if (!upload)
        return kIllegalRequest;
    if (chunk.position != upload->size) {
        logMessage(kLogFatal, "File id %1 %2 is at position %3 while %4 was expected", chunk.fileId,
                   path, upload->size, chunk.position);
        return kIllegalRequest;
    }
    // Declared after the claim, and so closed before the claim is given up and ~Upload may remove
    // the file.
    QFile file;
    if (!openTemporaryFile(*upload, path, file))
        return kIllegalRequest;

    quint32 crc = upload->crc;
    if (const int result = writeChunk(chunk, reader, file, crc); result != kDone) {
        // Cuts off the bytes of the failed chunk, so that the file ends where the next one starts.
        // If that fails, size 0 makes ~Claim drop the upload.
        if (ftruncate(file.handle(), qint64(upload->size)) != 0)
            upload->size = 0;
        return result;
    }
    // Of 1000 bytes in chunks of 400, those ending at 400 and 800 return here, and the last one,
    // of 200, goes on. An empty fork is finished by its only chunk, as 0 < 0 is false.
    if (chunk.position + chunk.length < chunk.totalSize) {
        upload->size += chunk.length;
        upload->crc = crc;
        return kDone;
    }
    upload->size = 0; // it ends here, however this goes
    // The sender may have started over while this chunk was written; the older content must not
    // win.
    if (!claim.isCurrent())
        return kIllegalRequest;
    return finishFork(chunk, file, check);
}

// A shortage seen before anything was written is logged as a file that can't be created, one met
// on the way as a failed write. Results without a branch, such as kInvalidCrc, get no line here.
void logOutcome(const UploadChunk& chunk, int result, bool hasSpace)
{
    const QString path = workCopyPath(chunk.fileId, chunk.fork);
    if (result == kDone && chunk.totalSize < 1024)
        logMessage(kLogTrace, "data file uploaded OK: %1 (%2 bytes)", path, chunk.totalSize);
    else if (result == kDone)
        logMessage(kLogTrace, "data file uploaded OK: %1 (%2 kb)", path, chunk.totalSize / 1024);
    else if (result == kNoDiskSpace && hasSpace)
        logMessage(kLogFatal,
                   "while writing data file '%1' server could not write to file (no space, quota "
                   "exceeded?), aborted",
                   path);
    else if (result == kUploadInterrupted)
        logMessage(kLogFatal,
                   "while uploading the data for file '%1' socket connection from client was "
                   "dropped, aborted",
                   path);
    else if (result == kIllegalRequest || !hasSpace)
        logMessage(kLogFatal, "cannot create local data file '%1', aborted", path);
}

} // namespace

// Reads the whole chunk off the connection whatever becomes of it, as unread bytes would stand
// before whatever follows there. kDatabaseError stays the result when a DatabaseSQLException is
// caught.
int receiveDataFileUpload(const UploadChunk& chunk, ZT::SslSocket& socket, const UploadCheck& check)
{
    ChunkReader reader(socket, chunk.length);
    const bool hasSpace = hasSpaceForUpload(availableDiskSpace(serverPaths().dataFolder),
                                            chunk.totalSize, chunk.position, kKeptFree);
    int result = kDatabaseError;
    try {
        result = hasSpace ? takeChunk(chunk, reader, check) : kNoDiskSpace;
    } catch (const ZT::DatabaseSQLException& exception) {
        logMessage(kLogFatal, "failed to set file fork contents data for fileID: %1, err = %2",
                   chunk.fileId, exception.what());
    } catch (...) {
        // Other exceptions go on to the caller only if the rest of the chunk has come; on a broken
        // connection the result is kUploadInterrupted instead.
        if (reader.drain())
            throw;
    }
    if (!reader.drain())
        result = kUploadInterrupted;
    logOutcome(chunk, result, hasSpace);
    return result;
}

void expireStaleUploads(Clock::time_point now)
{
    std::vector<std::shared_ptr<Upload>> dropped; // their files go after the lock
    const std::lock_guard lock(pendingUploadsMutex);
    const Clock::time_point cutoff = now - kIdleTime;
    for (auto entry = pendingUploads.begin(); entry != pendingUploads.end();) {
        // With `now` at 12:10, an upload whose last chunk ended at 12:04 goes. A new Upload has no
        // lastChunk until its claim ends, so isBeingWritten has to be tested too.
        if (!entry->second->isBeingWritten && entry->second->lastChunk < cutoff) {
            dropped.push_back(std::move(entry->second));
            entry = pendingUploads.erase(entry);
        } else {
            ++entry;
        }
    }
}

// Must not run beside uploads, as it doesn't look at pendingUploads and would take away their
// files. That map lives only in memory, so after a restart nobody can continue a numbered file,
// and it is removed; `former` and `none` tell of a commit that wasn't settled.
void removeLostUploads(const ZT::DatabaseConnectionPtr& connection)
{
    static const QRegularExpression temporaryName(
        QStringLiteral("\\AZT([0-9]+)([DR])\\.([0-9]+|former|none)\\z"));
    QDirIterator entries(adminWorkFolderPath(serverPaths().dataFolder), QDir::Files);
    while (entries.hasNext()) {
        const QString path = entries.next();
        const QRegularExpressionMatch name = temporaryName.match(entries.fileName());
        if (!name.hasMatch())
            continue;
        if (name.capturedView(3).front().isDigit()) {
            if (!QFile::remove(path))
                logMessage(kLogFatal, "The unfinished upload %1 can't be removed", path);
            continue;
        }
        const quint32 fileId = name.captured(1).toUInt();
        const char fork = name.captured(2).at(0).toLatin1();
        const QString latest = latestForkPath(fileId, fork); // it may have been published since
        const bool isKept =
            settleUpload(connection, fileId, fork, QFileInfo(latest).size(), crc32OfFile(latest));
        logMessage(kLogInfo, "The upload %1 %2", workCopyPath(fileId, fork),
                   isKept ? "was recorded" : "wasn't recorded: what was there before is back");
    }
}

// Removes work copies whose size or CRC isn't that of the row, or that have no row. Whole files
// are read before the lock is taken; under it the rows are only compared again with the CRCs
// noted, so that others don't wait long.
void removeUndoneUploads(const ZT::DatabaseConnectionPtr& connection)
{
    struct Content {
        QDateTime modified;
        qint64 size = 0;
        std::optional<quint32> crc = {}; // once it has been read
    };
    static const QRegularExpression workCopyName(QStringLiteral("\\AZT([0-9]+)([DR])\\z"));
    std::map<ForkKey, Content> undone;
    QDirIterator entries(adminWorkFolderPath(serverPaths().dataFolder), QDir::Files);
    while (entries.hasNext()) {
        const QFileInfo file(entries.next());
        const QRegularExpressionMatch name = workCopyName.match(file.fileName());
        if (name.hasMatch())
            undone[{name.captured(1).toUInt(), name.captured(2).at(0).toLatin1()}] = {
                file.lastModified(), file.size()};
    }

    const auto keepWhatFits = [&](bool mayRead) {
        IDSet files;
        for (const auto& [key, content] : undone)
            files.insert(key.first);
        ZT::DatabaseQuery rows(connection, "SELECT id, data_fork_size, crc_data_fork, "
                                           "resource_fork_size, crc_resource_fork "
                                           "FROM admin.file WHERE id = ANY(?::bigint[])");
        rows.addBindValue(ZT::idArray(files));
        while (rows.next()) {
            for (const auto& [fork, column] : {std::pair('D', 1), {'R', 3}}) {
                const auto copy = undone.find({rows.valueUInt(0), fork});
                const quint32 crc = rows.valueUInt(column + 1); // 0 when nobody has noted it
                if (copy == undone.end() || copy->second.size != rows.valueLongLong(column))
                    continue;
                if (crc != 0 && mayRead)
                    copy->second.crc = tryCrc32OfFile(workCopyPath(copy->first.first, fork));
                // In doubt the copy stays: a row without a CRC is content with the size, and a
                // copy whose CRC isn't known, unread or unreadable, counts as fitting.
                if (crc == 0 || copy->second.crc.value_or(crc) == crc)
                    undone.erase(copy);
            }
        }
    };
    keepWhatFits(true);
    lockFilesetContent(connection);
    keepWhatFits(false); // rows may have changed meanwhile

    for (const auto& [key, content] : undone) {
        const QString path = workCopyPath(key.first, key.second);
        if (QFileInfo(path).lastModified() != content.modified)
            continue; // replaced since it was read
        logMessage(kLogInfo, "The upload %1 has been undone, removing it", path);
        if (!QFile::remove(path))
            logMessage(kLogFatal, "The undone upload %1 can't be removed", path);
    }
}

bool hasSpaceForUpload(quint64 free, quint64 size, quint64 present, quint64 reserve)
{
    // The reserve is taken off only after the first test, so nothing wraps below zero. With 1000
    // free, 200 in reserve and 300 of 900 bytes present, 800 >= 600 holds. A position beyond the
    // size, which takeChunk refuses only later, counts as nothing left to store.
    return free >= reserve && free - reserve >= size - std::min(present, size);
}
