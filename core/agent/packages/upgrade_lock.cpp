#include "agent/packages/upgrade_lock.h"

#include "runtime/clock.h"
#include "runtime/log.h"
#include "runtime/paths.h"

#include <QDateTime>
#include <QFileInfo>

#include <sys/file.h>
#include <sys/stat.h>

namespace {

constexpr qint64 kLifeSeconds = 300;

// A clock that was ahead may have dated the file; it can't hold until time has caught up.
bool isOver(qint64 age)
{
    return age > kLifeSeconds || age < -kLifeSeconds;
}

// False when it holds, or when another process is just replacing it. Without the kernel's lock on
// the old file, two could find it stale, and the slower one would remove its successor.
bool removeIfStale(const QString& path)
{
    QFile old(path);
    if (!old.open(QIODevice::ReadOnly))
        return !old.exists();
    struct stat status = {};
    if (flock(old.handle(), LOCK_EX | LOCK_NB) != 0 || fstat(old.handle(), &status) != 0 ||
        status.st_nlink == 0 || !isUpgradeLockStale(path))
        return false;
    logMessage(kLogInfo, "Removing stale upgrade lock");
    return QFile::remove(path);
}

} // namespace

bool acquireUpgradeLock(const QString& path)
{
    if (isClientDaemonMode())
        return true;
    QFile file(path);
    if (removeIfStale(path) &&
        file.open(QIODevice::NewOnly, QFile::ReadOwner | QFile::WriteOwner)) {
        logMessage(kLogInfo, "Successfully acquired upgrade lock");
        return true;
    }
    if (file.error() == QFile::NoError || file.exists())
        logMessage(kLogInfo, "Upgrade lock is held by another process, skipping upgrade");
    else
        logMessage(kLogFatal, "Failed to create upgrade lock file: %1", file.errorString());
    return false;
}

bool isUpgradeLockStale(const QString& path)
{
    const QFileInfo file(path);
    if (!file.exists())
        return true;
    // Not every file system keeps the time of birth.
    const QDateTime birth = file.birthTime().isValid() ? file.birthTime() : file.lastModified();
    const qint64 age = currentTime() - birth.toSecsSinceEpoch();
    if (isOver(age))
        logMessage(kLogInfo, "Upgrade lock is stale (age: %1 minutes, timeout: %2 minutes)",
                   age / 60, kLifeSeconds / 60);
    return isOver(age);
}

void releaseUpgradeLock(const QString& path)
{
    if (isClientDaemonMode()) // it has taken none, so the file is somebody else's
        return;
    if (QFile::remove(path))
        logMessage(kLogInfo, "Released upgrade lock");
    else
        logMessage(kLogDebug, "Upgrade lock file already removed");
}
