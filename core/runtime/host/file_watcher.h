// Calls a function when one file is created, changed, replaced or removed, and once at
// construction, so that the caller loads the file's present state. A burst of changes gives one
// call. Lives on, and calls on, its parent's thread.
#pragma once

#include <QBasicTimer>
#include <QFileSystemWatcher>
#include <QObject>

#include <functional>

class FileWatcher : public QObject {
    Q_OBJECT
public:
    FileWatcher(QObject* parent, const QString& path, std::function<void()> callback);

protected:
    void timerEvent(QTimerEvent* event) override;

private:
    void expectChange();

    QFileSystemWatcher m_watcher;
    QBasicTimer m_timer;
    const QString m_path;
    const std::function<void()> m_callback;
    quint64 m_inode; // of the file as last seen
};

// Keeps something in step with a file, which may be caught half replaced. `load` tells what stood
// in its way, or gives an empty text; after a failure it is called again every few seconds. The log
// names each problem once.
class FileLoader : public QObject {
    Q_OBJECT
public:
    FileLoader(QObject* parent, const QString& path, const char* name,
               std::function<QString()> load);

protected:
    void timerEvent(QTimerEvent* event) override;

private:
    void update();

    const char* const m_name; // in the log
    const std::function<QString()> m_load;
    QString m_problem; // as last logged
    QBasicTimer m_retry;
};
