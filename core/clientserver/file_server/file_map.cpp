/*
 * Keeps one process-wide record of file forks, holding the sizes that are known and the forks that
 * were found missing. Both tables share one mutex, and every function here takes it for a single
 * short step, so callers hold no lock afterwards. The worker takes a queued fork, looks at the
 * disk on its own thread and stores the outcome through the same recording functions. Sizes stay
 * until the fork is forgotten or the whole map is cleared, while missing marks also go with the
 * daily timer.
 */
#include "clientserver/file_server/file_map.h"

#include "filesets/store/fileset_paths.h"
#include "runtime/host/file_metadata.h"
#include "runtime/singleton.h"

#include <QTimer>

#include <unordered_map>

namespace {

struct FileMap {
    std::mutex mutex;
    std::unordered_map<quint64, quint64> knownFileSizes;
    std::unordered_set<quint64> missingFiles;
};

FileMap& fileMap()
{
    static auto* const map = new FileMap; // a worker may outlive the end of main()
    return *map;
}

quint64 keyOf(quint32 fileId, char fork)
{
    // The fork fills the bits above the 32 of the id, so no two pairs share a key: file 5 with
    // fork 'D' (0x44) gives 0x4400000005.
    return quint64(qint64{fork}) << 32 | fileId;
}

void clearMissingFiles()
{
    const std::lock_guard lock(fileMap().mutex);
    fileMap().missingFiles.clear();
}

} // namespace

void recordKnownFileSize(quint32 fileId, char fork, quint64 size)
{
    const std::lock_guard lock(fileMap().mutex);
    fileMap().knownFileSizes.try_emplace(keyOf(fileId, fork), size);
}

std::optional<quint64> knownFileSize(quint32 fileId, char fork)
{
    const std::lock_guard lock(fileMap().mutex);
    const auto size = fileMap().knownFileSizes.find(keyOf(fileId, fork));
    // The size is copied out while the lock is held, so the caller keeps nothing that points into
    // the map.
    return size == fileMap().knownFileSizes.end() ? std::nullopt : std::optional(size->second);
}

void recordMissingFile(quint32 fileId, char fork)
{
    const std::lock_guard lock(fileMap().mutex);
    fileMap().missingFiles.insert(keyOf(fileId, fork));
}

bool isKnownMissingFile(quint32 fileId, char fork)
{
    const std::lock_guard lock(fileMap().mutex);
    return fileMap().missingFiles.contains(keyOf(fileId, fork));
}

void forgetFile(quint32 fileId, char fork)
{
    const std::lock_guard lock(fileMap().mutex);
    // Recording in one table leaves the other as it is, so both have to be cleared of the fork.
    fileMap().knownFileSizes.erase(keyOf(fileId, fork));
    fileMap().missingFiles.erase(keyOf(fileId, fork));
}

void clearFileMap()
{
    const std::lock_guard lock(fileMap().mutex);
    fileMap().knownFileSizes.clear();
    fileMap().missingFiles.clear();
}

ServerFileMapWorker& ServerFileMapWorker::instance()
{
    return mainThreadSingleton<ServerFileMapWorker>();
}

ServerFileMapWorker::ServerFileMapWorker()
{
    auto* const timer = new QTimer(this);
    // Without this a fork once marked missing would stay so until something forgot it or cleared
    // the map, even if its file had arrived since.
    connect(timer, &QTimer::timeout, this, clearMissingFiles);
    timer->start(std::chrono::hours(24));
}

void ServerFileMapWorker::enqueue(quint32 fileId, char fork, const QString& dataFolder)
{
    // The lock belongs to the if statement and is released before the dispatch below. An insertion
    // that adds nothing means that a check of this fork is still waiting.
    if (const std::lock_guard lock(m_mutex); !m_queued.insert(keyOf(fileId, fork)).second)
        return;
    m_thread.dispatch(0, [=, this] {
        {
            const std::lock_guard lock(m_mutex);
            // The fork leaves the queue before the disk is looked at. A check asked for during the
            // look is then queued again, rather than dropped in favour of a result that may
            // already be out of date.
            m_queued.erase(keyOf(fileId, fork));
        }
        ZTFileMetadata file(filesetRevisionZtdPath(dataFolder, fileId, fork));
        file.readStat();
        // A directory at that path counts as a missing file.
        if (file.exists && !file.isDirectory)
            recordKnownFileSize(fileId, fork, quint64(file.size));
        else
            recordMissingFile(fileId, fork);
    });
}
