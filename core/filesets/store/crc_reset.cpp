/*
 * Recomputes the CRC of each fork whose stored size isn't 0, and corrects the rows that have
 * another one. The rows are read into memory first. Then, batch by batch, several threads read the
 * files while the calling thread waits; only the calling thread uses the database connection.
 * Uploads can go on meanwhile, so a row is changed only if its size and CRC are still those of the
 * scan.
 */
#include "filesets/store/crc_reset.h"

#include "admindb/content/content_changes.h"
#include "admindb/content/fileset_changes.h"
#include "admindb/content/id_columns.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/store_files.h"
#include "runtime/db/cursor.h"
#include "runtime/paths.h"

#include <QFileInfo>

#include <atomic>
#include <future>

namespace {

// One thread is slower than a fast disk; many would take it from the servers, which may be running.
constexpr int kReaders = 4;
// Few, so that a CRC is written soon after its file was read.
constexpr size_t kBatchSize = 64;

// One fork of a row as the scan found it. storeCrc compares the stored size and CRC again, to tell
// whether the row has changed since.
struct Fork {
    quint32 fileId;
    char kind;
    qint64 storedSize;
    quint32 storedCrc;
};

std::vector<Fork> storedForks(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseChunkedSelect files(connection,
                                    "SELECT id, data_fork_size, resource_fork_size, crc_data_fork, "
                                    "crc_resource_fork FROM admin.file");
    std::vector<Fork> forks;
    for (qint64 count = 1; files.next(); ++count) {
        if (count % 1000 == 0)
            logMessage(kLogInfo, "scanned %1 items in files database", count);
        if (files.valueLongLong(1) != 0)
            forks.push_back({files.valueUInt(0), 'D', files.valueLongLong(1), files.valueUInt(3)});
        if (files.valueLongLong(2) != 0)
            forks.push_back({files.valueUInt(0), 'R', files.valueLongLong(2), files.valueUInt(4)});
    }
    return forks;
}

struct Reading {
    QString path;
    std::optional<quint32> crc;
};

Reading readFork(const Fork& fork)
{
    // The row describes the latest upload. Until that is published the store has the one before.
    const QString& dataFolder = serverPaths().dataFolder;
    const QString uploaded = adminWorkPath(dataFolder, fork.fileId, fork.kind);
    const QString published = filesetRevisionZtdPath(dataFolder, fork.fileId, fork.kind);
    // An upload that is still there wins, even over an existing published file. When neither
    // exists, the upload's path is tried and then named in the log.
    const bool isPublished = !QFileInfo::exists(uploaded) && QFileInfo::exists(published);
    const QString& path = isPublished ? published : uploaded;
    return {path, tryCrc32OfFile(path)};
}

// False when the row tells of another content by now.
bool storeCrc(const ZT::DatabaseConnectionPtr& connection, const Fork& fork, quint32 crc)
{
    ZT::DatabaseTransaction transaction(QStringLiteral("CRC reset"), connection);
    lockFilesetContent(connection);
    // If the scan saw size 100 and CRC 5, and an upload has made that CRC 9, this matches no row,
    // and the newer CRC stays. Only the column names are filled in as text, from two fixed words;
    // the values are bound.
    const IDSet revisions = selectIds<IDSet>(
        connection,
        fillText("UPDATE admin.file SET crc_%1_fork = ? WHERE id = ? AND crc_%1_fork = ? "
                 "AND %1_fork_size = ? RETURNING fileset_revision_id",
                 fork.kind == 'D' ? "data" : "resource"),
        crc, fork.fileId, fork.storedCrc, fork.storedSize);
    // In the same transaction, so that no corrected CRC is committed without this call for its
    // revision.
    dbFilesetRevisionSetIsModified(connection, revisions);
    transaction.commit();
    return !revisions.empty();
}

void correct(const ZT::DatabaseConnectionPtr& connection, const Fork& fork, const Reading& reading)
{
    const auto& [path, crc] = reading;
    if (!crc) {
        logMessage(kLogFatal,
                   QFileInfo(path).isDir()
                       ? "*** serious error - %1 is a directory, and it should be a file"
                       : "*** cannot checksum file %1 because it could not be opened",
                   path);
        return;
    }
    const char* outcome = "Verifies OK - DB not updated";
    if (*crc != fork.storedCrc)
        outcome = storeCrc(connection, fork, *crc) ? "Re-written to DB"
                                                   : "Uploaded meanwhile - DB not updated";
    logMessage(kLogInfo, "CRC = %1 for file %2 (%3)", *crc, path, outcome);
}

void check(const ZT::DatabaseConnectionPtr& connection, const std::vector<Fork>& forks)
{
    // 130 forks make batches of 64, 64 and 2.
    for (size_t begin = 0; begin < forks.size(); begin += kBatchSize) {
        const size_t end = std::min(begin + kBatchSize, forks.size());
        std::vector<Reading> readings(end - begin);
        // Gives each index to one reader only. No two of them write the same element of
        // `readings`, so it needs no lock.
        std::atomic<size_t> next{begin};
        const auto read = [&] {
            for (size_t i = next++; i < end; i = next++)
                readings[i - begin] = readFork(forks[i]);
        };
        // Declared after what the readers refer to: if a get() throws, the remaining futures wait
        // for their threads in their destructors, while `readings` and `next` still exist.
        std::vector<std::future<void>> readers;
        for (int i = 0; i < kReaders; ++i)
            readers.push_back(std::async(std::launch::async, read));
        for (std::future<void>& reader : readers)
            reader.get();
        for (size_t i = begin; i < end; ++i)
            correct(connection, forks[i], readings[i - begin]);
    }
}

} // namespace

void dbFilesResetAllFileCRCValues(const ZT::DatabaseConnectionPtr& connection)
{
    logMessage(kLogInfo, "scanning all files in the database...");
    ZT::logFailure(
        [&] {
            const std::vector<Fork> forks = storedForks(connection);
            logMessage(kLogInfo,
                       "cross-checking data/resource CRC values for %1 files in the database",
                       forks.size());
            // Each correction has a transaction of its own, so those committed before a failure
            // stay.
            check(connection, forks);
        },
        "%1: unable to cross check CRCs for all files in DB, reason = %2", __func__);
}
