#include "filesets/store/crc_reset.h"

#include "admindb/content/content_changes.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/store_files.h"
#include "runtime/db/cursor.h"
#include "runtime/paths.h"

#include <QFileInfo>

namespace {

struct Fork {
    quint32 fileId;
    char kind;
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
            forks.push_back({files.valueUInt(0), 'D', files.valueUInt(3)});
        if (files.valueLongLong(2) != 0)
            forks.push_back({files.valueUInt(0), 'R', files.valueUInt(4)});
    }
    return forks;
}

void check(const ZT::DatabaseConnectionPtr& connection, const Fork& fork)
{
    // The row describes the latest upload. Until that is published the store has the one before.
    const QString& dataFolder = serverPaths().dataFolder;
    QFileInfo file(adminWorkPath(dataFolder, fork.fileId, fork.kind));
    if (!file.exists())
        file.setFile(filesetRevisionZtdPath(dataFolder, fork.fileId, fork.kind));
    const QString path = file.filePath();
    if (file.isDir()) {
        logMessage(kLogFatal, "*** serious error - %1 is a directory, and it should be a file",
                   path);
        return;
    }
    const std::optional<quint32> crc = tryCrc32OfFile(path);
    if (!crc) {
        logMessage(kLogFatal, "*** cannot checksum file %1 because it could not be opened",
                   file.exists() ? path : adminWorkPath(dataFolder, fork.fileId, fork.kind));
        return;
    }
    if (*crc != fork.storedCrc)
        dbFilesSetForkCRC(connection, fork.fileId, fork.kind == 'D', *crc);
    logMessage(kLogInfo, "CRC = %1 for file %2 (%3)", *crc, path,
               *crc == fork.storedCrc ? "Verifies OK - DB not updated" : "Re-written to DB");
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
            for (const Fork& fork : forks)
                check(connection, fork);
        },
        "%1: unable to cross check CRCs for all files in DB, reason = %2", __func__);
}
