/*
 * Keeps one set of transfer counters behind a mutex and hands out copies of it. `initStatusModule`
 * resets them and, for a relay, then restores the saved values from the status file before it
 * starts the thread whose timer calls the handler. The handler therefore never runs before the
 * saved values are back.
 */
#include "clientserver/status_module.h"

#include "filesets/formats/mini_xml.h"
#include "runtime/host/files.h"
#include "runtime/host/storage.h"
#include "runtime/paths.h"

#include <QDateTime>
#include <QThread>
#include <QTimer>

#include <mutex>

namespace {

constexpr int kIntervalMs = 120000;

std::mutex mutex; // guards the counters
StatusCounters counters;

// A number of either width; one that is missing changes nothing.
template <typename Number>
void read(const QByteArray& document, const QByteArray& name, Number& target)
{
    // The width of the target chooses the parser, so a field's type in StatusCounters has to fit
    // the entry that it is read from.
    if constexpr (sizeof(Number) == sizeof(quint32))
        MiniXML::getUInt32(document, name.constData(), target);
    else
        MiniXML::getUInt64(document, name.constData(), target);
}

void startStatusThread(std::function<void()> handler)
{
    static QThread* const thread = [] {
        auto* const created = new QThread;
        created->setObjectName(QStringLiteral("status"));
        return created;
    }();
    // The thread is made once for the process. A further call while it runs ends here, and its
    // handler is dropped.
    if (thread->isRunning())
        return;
    thread->start();
    auto* const timer = new QTimer;
    timer->setTimerType(Qt::CoarseTimer);
    timer->moveToThread(thread);
    QObject::connect(thread, &QThread::finished, timer, &QObject::deleteLater);
    // With the timer as context the handler runs on the timer's thread, not on the caller's.
    if (handler)
        QObject::connect(timer, &QTimer::timeout, timer, std::move(handler));
    // A QTimer can only be started from the thread it lives in, so the start is queued to that
    // thread's event loop.
    QMetaObject::invokeMethod(timer, [timer] { timer->start(kIntervalMs); });
}

} // namespace

StatusCounters statusCounters()
{
    const std::lock_guard lock(mutex);
    return counters;
}

void initStatusModule(size_t upstreamCount, bool startThread, std::function<void()> handler)
{
    {
        const std::lock_guard lock(mutex);
        // Taken out before the reset, so the upstream values survive it: with three entries and a
        // count of 2 the first two stay, and with a count of 4 a zeroed one is added.
        std::vector<StatusCounters::Upstream> upstreams = std::move(counters.upstreams);
        upstreams.resize(upstreamCount);
        counters = {};
        counters.upstreams = std::move(upstreams);
        counters.startTime = QDateTime::currentSecsSinceEpoch();
        if (startThread)
            counters.freeSpaceAtStart = availableDiskSpace(serverPaths().dataFolder);
    }
    if (!startThread)
        return;
    bool exists = false;
    const QByteArray document = readFileContents(boosterPaths().statusFile, &exists);
    // The block above has released the mutex by now; `restoreStatusCounters` locks it again, and a
    // std::mutex can't be locked twice by one thread.
    if (exists)
        restoreStatusCounters(document);
    startStatusThread(std::move(handler));
}

void restoreStatusCounters(const QByteArray& document)
{
    const std::lock_guard lock(mutex);
    read(document, "numFilesServed", counters.filesServed);
    read(document, "httpDataTransferred", counters.httpDataTransferred);
    read(document, "httpDataCacheSize", counters.httpDataCacheSize);
    read(document, "numKBServed", counters.kbServed);
    read(document, "numfileID", counters.fileId);
    read(document, "serverStatus", counters.serverStatus);
    read(document, "serverRejectedSslConnectionCount", counters.rejectedSslConnections);
    read(document, "numFilesRemaining", counters.filesRemaining);
    read(document, "numKBRemaining", counters.kbRemaining);
    if (counters.filesRemaining == 0)
        counters.kbRemaining = 0;
    for (size_t i = 0; i < counters.upstreams.size() && i < 5; ++i) {
        StatusCounters::Upstream& upstream = counters.upstreams[i];
        // The first upstream's entries carry no number: "numFilesLoaded", then "num2FilesLoaded"
        // for the second, up to "num5FilesLoaded".
        const QByteArray number = i == 0 ? QByteArray() : QByteArray::number(qulonglong(i + 1));
        read(document, "num" + number + "FilesLoaded", upstream.filesLoaded);
        read(document, "num" + number + "KBLoaded", upstream.kbLoaded);
        quint32 time = quint32(upstream.lastConnectTime);
        read(document, "last" + number + "ServerConnectTime", time);
        upstream.lastConnectTime = time;
    }
}
