#include "filesets/store/work_copies.h"

#include "filesets/store/fileset_paths.h"
#include "filesets/store/store_files.h"
#include "runtime/paths.h"

#include <QDirIterator>
#include <QFile>

#include <fcntl.h>
#include <unistd.h>

namespace {

QString firstThatExists(quint32 fileId, char fork, bool workCopyFirst)
{
    const QString& folder = serverPaths().dataFolder;
    const QString first = filesetFolderPath(folder, fileId, fork, workCopyFirst);
    return QFile::exists(first) ? first : filesetFolderPath(folder, fileId, fork, !workCopyFirst);
}

} // namespace

QString workCopyPath(quint32 fileId, char fork)
{
    return adminWorkPath(serverPaths().dataFolder, fileId, fork);
}

QString latestForkPath(quint32 fileId, char fork)
{
    return firstThatExists(fileId, fork, true);
}

QString publishedForkPath(quint32 fileId, char fork)
{
    return firstThatExists(fileId, fork, false);
}

quint32 filesetRevisionZtdCrc(quint32 fileId, char fork)
{
    return crc32OfFile(filesetRevisionZtdPath(serverPaths().dataFolder, fileId, fork));
}

bool makeAdminWorkFolder()
{
    const QString folder = adminWorkFolderPath(serverPaths().dataFolder);
    return QFileInfo(folder).isDir() || makeDirectory(folder, true);
}

void cleanAdminWorkFolder()
{
    constexpr qsizetype kShortestName = 6;
    QDirIterator entries(adminWorkFolderPath(serverPaths().dataFolder),
                         QDir::Files | QDir::Hidden | QDir::System);
    while (entries.hasNext()) {
        const QString path = entries.next();
        const QString name = entries.fileName();
        if (name.size() >= kShortestName && name.startsWith(QLatin1String("ZT")))
            QFile::remove(path);
    }
}

bool WorkCopies::copyFork(quint32 fromFileId, quint32 toFileId, char fork, const Progress& progress)
{
    QFile source(latestForkPath(fromFileId, fork));
    QFile copy(workCopyPath(toFileId, fork));
    if (!source.open(QIODevice::ReadOnly | QIODevice::Unbuffered) || !makeAdminWorkFolder())
        return false;
    copy.remove(); // never written over: it can be a second name of the published fork
    if (!copy.open(QIODevice::WriteOnly | QIODevice::Unbuffered))
        return false;
    m_paths.append(copy.fileName());
    QByteArray piece(kPieceSize, Qt::Uninitialized);
    for (qint64 left = source.size(); left > 0;) {
        const qint64 count = source.read(piece.data(), std::min(left, kPieceSize));
        if (count <= 0 || copy.write(piece.constData(), count) != count ||
            (progress && !progress(count)))
            return false;
        left -= count;
    }
    // The disk begins now, so that flush() finds little left to wait for.
    sync_file_range(copy.handle(), 0, 0, SYNC_FILE_RANGE_WRITE);
    return setFileOwnership(copy.fileName(), 0660);
}

bool WorkCopies::flush()
{
    for (; m_flushed < m_paths.size(); ++m_flushed) {
        QFile file(m_paths[m_flushed]);
        if (!file.open(QIODevice::ReadOnly) || fdatasync(file.handle()) != 0)
            return false;
    }
    return true;
}

void WorkCopies::keep()
{
    m_paths.clear();
    m_flushed = 0;
}

void WorkCopies::discard()
{
    for (const QString& path : std::as_const(m_paths))
        QFile::remove(path);
    keep();
}
