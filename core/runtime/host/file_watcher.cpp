#include "runtime/host/file_watcher.h"

#include "runtime/log.h"

#include <QFile>
#include <QFileInfo>
#include <QTimerEvent>

#include <sys/stat.h>

namespace {

constexpr int kSettleMs = 50;
constexpr int kRetryMs = 5000;

// Tells one file at the path from the next; 0 when there is none.
quint64 inodeAt(const QString& path)
{
    struct stat status = {};
    return stat(QFile::encodeName(path).constData(), &status) == 0 ? status.st_ino : 0;
}

} // namespace

FileWatcher::FileWatcher(QObject* parent, const QString& path, std::function<void()> callback)
    : QObject(parent), m_path(path), m_callback(std::move(callback)), m_inode(inodeAt(path))
{
    const QString folder = QFileInfo(path).absolutePath();
    if (!QFileInfo::exists(folder)) {
        logMessage(kLogFatal, "Cannot add watcher for file %1: parent directory does not exist",
                   path);
        return;
    }
    logMessage(kLogDebug, "Adding watcher for file %1", path);
    connect(&m_watcher, &QFileSystemWatcher::fileChanged, this, &FileWatcher::expectChange);
    // The folder reports a file that appears, disappears or is replaced; changes to other files in
    // it don't count.
    connect(&m_watcher, &QFileSystemWatcher::directoryChanged, this, [this] {
        if (inodeAt(m_path) != m_inode)
            expectChange();
    });
    if (!m_watcher.addPath(folder))
        logMessage(kLogFatal, "Failed to add directory path %1 to watcher", folder);
    if (m_inode && !m_watcher.addPath(path))
        logMessage(kLogFatal, "Failed to add file path %1 to watcher", path);
    if (m_callback)
        m_callback();
}

void FileWatcher::expectChange()
{
    m_timer.start(kSettleMs, Qt::CoarseTimer, this);
}

void FileWatcher::timerEvent(QTimerEvent* event)
{
    if (event->timerId() != m_timer.timerId()) {
        QObject::timerEvent(event);
        return;
    }
    m_timer.stop();
    m_inode = inodeAt(m_path);
    // The watch is on the file that was there when it began, and somebody may still hold that open.
    m_watcher.removePath(m_path);
    if (m_inode)
        m_watcher.addPath(m_path);
    if (m_callback)
        m_callback();
}

FileLoader::FileLoader(QObject* parent, const QString& path, const char* name,
                       std::function<QString()> load)
    : QObject(parent), m_name(name), m_load(std::move(load))
{
    new FileWatcher(this, path, [this] { update(); });
}

void FileLoader::timerEvent(QTimerEvent* event)
{
    if (event->timerId() == m_retry.timerId())
        update();
    else
        QObject::timerEvent(event);
}

void FileLoader::update()
{
    const QString problem = m_load();
    if (problem.isEmpty())
        m_retry.stop();
    else
        m_retry.start(kRetryMs, this);
    if (!problem.isEmpty() && problem != m_problem)
        logMessage(kLogFatal, "[%1] %2", m_name, problem);
    m_problem = problem;
}
