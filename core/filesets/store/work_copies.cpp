#include "filesets/store/work_copies.h"

#include "filesets/store/fileset_paths.h"
#include "filesets/store/store_files.h"
#include "runtime/paths.h"
#include "runtime/text.h"

#include <QFile>
#include <QRandomGenerator>

#include <fcntl.h>
#include <unistd.h>

namespace {

QString firstThatExists(quint32 fileId, char fork, bool workCopyFirst)
{
    const QString& folder = serverPaths().dataFolder;
    const QString first = filesetFolderPath(folder, fileId, fork, workCopyFirst);
    return QFile::exists(first) ? first : filesetFolderPath(folder, fileId, fork, !workCopyFirst);
}

bool openNamed(QString (*path)(quint32, char), QFile& file, quint32 fileId, char fork)
{
    const auto open = [&] {
        file.setFileName(path(fileId, fork));
        return file.open(QIODevice::ReadOnly | QIODevice::Unbuffered);
    };
    return open() || open(); // it may have been published between the look and the opening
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

bool openLatestFork(QFile& file, quint32 fileId, char fork)
{
    return openNamed(latestForkPath, file, fileId, fork);
}

bool openPublishedFork(QFile& file, quint32 fileId, char fork)
{
    return openNamed(publishedForkPath, file, fileId, fork);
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

bool syncAdminWorkFolder()
{
    const QByteArray path = QFile::encodeName(adminWorkFolderPath(serverPaths().dataFolder));
    const int folder = ::open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0)
        return false;
    // Some file systems can't do that, and say so.
    const bool isSynced = fsync(folder) == 0 || errno == EINVAL;
    ::close(folder);
    return isSynced;
}

QString unfinishedCopyPath(const QString& workCopy)
{
    return fillText("%1.%2", workCopy, QRandomGenerator::global()->generate64());
}

bool WorkCopies::copyFork(quint32 fromFileId, quint32 toFileId, char fork, const Progress& progress)
{
    QFile source;
    if (!openLatestFork(source, fromFileId, fork) || !makeAdminWorkFolder())
        return false;
    const QString workCopy = workCopyPath(toFileId, fork);
    QFile copy(unfinishedCopyPath(workCopy));
    if (!copy.open(QIODevice::WriteOnly | QIODevice::NewOnly | QIODevice::Unbuffered))
        return false;
    m_copies.push_back({copy.fileName(), workCopy});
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

bool WorkCopies::takeOverFork(quint32 fromFileId, quint32 toFileId, char fork)
{
    const QString workCopy = workCopyPath(toFileId, fork);
    const QString copy = unfinishedCopyPath(workCopy);
    if (!makeAdminWorkFolder() ||
        ::link(QFile::encodeName(latestForkPath(fromFileId, fork)), QFile::encodeName(copy)) != 0)
        return copyFork(fromFileId, toFileId, fork);
    m_copies.push_back({copy, workCopy});
    return setFileOwnership(copy, 0660);
}

bool WorkCopies::flush()
{
    for (; m_flushed < m_copies.size(); ++m_flushed) {
        QFile file(m_copies[m_flushed].path);
        if (!file.open(QIODevice::ReadOnly) || fdatasync(file.handle()) != 0)
            return false;
    }
    return true;
}

bool WorkCopies::finish()
{
    if (m_finished == m_copies.size())
        return true;
    if (!flush())
        return false;
    for (; m_finished < m_copies.size(); ++m_finished) {
        auto& [path, workCopy] = m_copies[m_finished];
        if (::rename(QFile::encodeName(path), QFile::encodeName(workCopy)) != 0)
            return false;
        path = workCopy;
    }
    return syncAdminWorkFolder();
}

void WorkCopies::keep()
{
    m_copies.erase(m_copies.begin(), m_copies.begin() + qsizetype(m_finished));
    discard();
}

void WorkCopies::discard()
{
    for (const Copy& copy : m_copies)
        QFile::remove(copy.path);
    m_copies.clear();
    m_flushed = m_finished = 0;
}
