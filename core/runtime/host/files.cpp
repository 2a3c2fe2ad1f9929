#include "runtime/host/files.h"

#include "runtime/host/file_metadata.h"
#include "runtime/host/storage.h"

#include <QCryptographicHash>
#include <QDir>
#include <QFileInfo>
#include <QTemporaryFile>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <stdexcept>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr qint64 kCopyBlock = 1024 * 1024;

bool copyAll(QFile& source, QFile& target)
{
    QByteArray block(kCopyBlock, Qt::Uninitialized);
    qint64 count = 0;
    while ((count = source.read(block.data(), block.size())) > 0) {
        if (target.write(block.constData(), count) != count)
            return false;
    }
    return count == 0 && source.error() == QFileDevice::NoError;
}

// Keeps what a plain rename would have kept.
void copyAttributes(const struct stat& status, int target)
{
    // The owner goes first: changing it clears the set-user-id bits. Without the right to give
    // files away the copy stays ours, as with mv.
    [[maybe_unused]] const int owned = fchown(target, status.st_uid, status.st_gid);
    fchmod(target, status.st_mode & 07777);
    const timespec times[] = {status.st_atim, status.st_mtim};
    futimens(target, times);
}

bool moveAcrossFileSystems(const QString& from, const QString& to)
{
    QFile source(from);
    struct stat status = {};
    if (!source.open(QIODevice::ReadOnly) || fstat(source.handle(), &status) != 0 ||
        !S_ISREG(status.st_mode))
        return false;
    // Beside the target, so that the last step is a rename; removed by itself on every failure.
    QTemporaryFile copy(to + QStringLiteral(".XXXXXX"));
    if (!copy.open() || !copyAll(source, copy) || !copy.flush())
        return false;
    copyAttributes(status, copy.handle());
    if (fsync(copy.handle()) != 0 ||
        std::rename(QFile::encodeName(copy.fileName()), QFile::encodeName(to)) != 0)
        return false;
    copy.setAutoRemove(false);
    return source.remove();
}

char maskControlCharacter(char c)
{
    const auto code = static_cast<unsigned char>(c);
    return code < 0x20 && c != '\t' && c != '\n' && c != '\r' ? '?' : c;
}

qint64 maskControlCharacters(char* data, qint64 size)
{
    if (size > 0)
        std::transform(data, data + size, data, maskControlCharacter);
    return size;
}

} // namespace

QByteArray readFileContents(const QString& path, bool* exists)
{
    QFile file(path);
    const bool opened = file.open(QIODevice::ReadOnly);
    if (exists)
        *exists = opened || file.exists();
    return opened ? file.readAll() : QByteArray();
}

QString fileMd5Hex(const QString& path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) {
        qWarning("Failed to open file: %s", qUtf8Printable(path));
        return {};
    }
    QCryptographicHash hash(QCryptographicHash::Md5);
    if (!hash.addData(&file) || file.error() != QFileDevice::NoError)
        return {};
    return QString::fromLatin1(hash.result().toHex());
}

bool moveFile(const QString& from, const QString& to)
{
    if (std::rename(QFile::encodeName(from), QFile::encodeName(to)) == 0)
        return true;
    return errno == EXDEV && moveAcrossFileSystems(from, to);
}

bool removePathRecursively(const QString& path, bool removableStorageOnly)
{
    ZTFileMetadata metadata(path);
    metadata.readStat();
    if (!metadata.exists || path.endsWith(QLatin1String("_deleted")))
        return false;
    if (!metadata.isDirectory)
        return QFile::remove(path);
    if (removableStorageOnly && !isRemovableStorage(path))
        return false;
    const auto entries = QDir(path).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::System |
                                                  QDir::NoDotAndDotDot);
    for (const QFileInfo& entry : entries) {
        // What stays behind makes the removal of the folder fail.
        [[maybe_unused]] const bool removed =
            removePathRecursively(entry.absoluteFilePath(), removableStorageOnly);
    }
    return QDir().rmdir(path);
}

QString readSymlinkTarget(const QString& path)
{
    QByteArray target(256, Qt::Uninitialized);
    const QByteArray name = path.toUtf8();
    for (;;) {
        const ssize_t length = readlink(name.constData(), target.data(), size_t(target.size()));
        if (length < 0)
            return {};
        if (length < target.size())
            return QString::fromUtf8(target.constData(), length);
        target.resize(target.size() * 2);
    }
}

bool isReadablePath(const QString& path)
{
    const QFileInfo info(path);
    if (!info.exists())
        return false;
    if (info.isDir())
        return !QDir(path).entryList(QDir::AllEntries).isEmpty(); // "." counts
    return QFile(path).open(QIODevice::ReadOnly);
}

void insertCleanPath(QSet<QByteArray>& paths, const QString& path)
{
    if (!path.isEmpty())
        paths.insert(QDir::cleanPath(path).toUtf8());
}

void throwIoError(const QByteArray& step, const QIODevice& device)
{
    throw std::runtime_error("I/O error during " + step.toStdString() +
                             " step: reason=" + device.errorString().toStdString());
}

qint64 SkipInvalidCharFile::readData(char* data, qint64 maxSize)
{
    return maskControlCharacters(data, QFile::readData(data, maxSize));
}

qint64 SkipInvalidCharFile::readLineData(char* data, qint64 maxSize)
{
    return maskControlCharacters(data, QFile::readLineData(data, maxSize));
}
