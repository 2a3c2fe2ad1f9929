/*
 * Exchanges a work copy for an uploaded file in a way that can be undone. setAside first leaves a
 * second name or a copy of the old content, or an empty marker where there was none; then a rename
 * puts the new file in place. The caller ends it by forgetting or restoring the former one, and
 * until then a further replacement of that fork is refused.
 */
#include "filesets/store/replaced_fork.h"

#include "filesets/store/work_copies.h"
#include "runtime/log.h"

#include <QFile>

#include <unistd.h>

namespace {

// One of the two is there while an upload replaces a work copy.
QString formerPath(const QString& workCopy)
{
    return workCopy + QLatin1String(".former");
}
QString nonePath(const QString& workCopy) // there was none
{
    return workCopy + QLatin1String(".none");
}

bool setAside(const QString& workCopy)
{
    const QString former = formerPath(workCopy), none = nonePath(workCopy);
    // What is left of an unsettled upload may be the last copy of the old content, so it isn't
    // overwritten.
    if (QFile::exists(former) || QFile::exists(none))
        return false;
    if (!QFile::exists(workCopy))
        return QFile(none).open(QIODevice::WriteOnly);
    // Not every file system gives a file two names.
    return ::link(QFile::encodeName(workCopy), QFile::encodeName(former)) == 0 ||
           QFile::copy(workCopy, former);
}

} // namespace

bool replaceWorkCopy(const QString& path, quint32 fileId, char fork)
{
    const QString workCopy = workCopyPath(fileId, fork);
    if (!setAside(workCopy)) {
        logMessage(kLogFatal, "The work copy %1 can't be kept, and isn't replaced", workCopy);
        return false;
    }
    // A rename swaps the name in one step: a reader finds the old file or the new one, not a part.
    if (::rename(QFile::encodeName(path), QFile::encodeName(workCopy)) == 0 &&
        syncAdminWorkFolder())
        return true;
    logMessage(kLogFatal, "%1 can't become the work copy %2", path, workCopy);
    restoreFormerWorkCopy(fileId, fork);
    return false;
}

void forgetFormerWorkCopy(quint32 fileId, char fork)
{
    const QString workCopy = workCopyPath(fileId, fork);
    QFile::remove(formerPath(workCopy));
    QFile::remove(nonePath(workCopy));
}

void restoreFormerWorkCopy(quint32 fileId, char fork)
{
    const QString workCopy = workCopyPath(fileId, fork);
    const QString former = formerPath(workCopy);
    // The marker goes last: if the process ends after the removal, the next restore still finds it
    // and comes to the same result.
    if (QFile::exists(nonePath(workCopy)))
        QFile::remove(workCopy);
    else if (::rename(QFile::encodeName(former), QFile::encodeName(workCopy)) != 0)
        return logMessage(kLogFatal, "The work copy %1 can't be put back from %2", workCopy,
                          former);
    forgetFormerWorkCopy(fileId, fork); // a second name of the same file stays after a renaming
}
