/*
 * Reads a digest of the mobile devices from the database at intervals, and raises a flag and a
 * signal when it differs from the last. The timer starts a read on a worker, whose result is
 * posted back to this object's thread and compared there. One read runs at a time.
 */
#include "smartgroups/changes/ios_digest.h"

#include "admindb/clients/mobile_devices.h"
#include "runtime/db/database_mgr.h"
#include "runtime/log.h"
#include "runtime/singleton.h"

#include <QCoreApplication>

namespace {

std::optional<QString> readDigest()
{
    // Stays empty when the query throws, which onRead takes as a failed read and not as a changed
    // list.
    std::optional<QString> digest;
    try {
        digest = dbMobileDevicesDigest(ZT::DatabaseMgr::getConnection());
    } catch (const std::exception& exception) {
        logMessage(kLogFatal, "failed to query ios device expressions list from DB view: %1",
                   exception.what());
    }
    ZT::DatabaseMgr::releaseThreadConnection();
    return digest;
}

} // namespace

namespace ZT {

IOSExpressionDataRetrieval& IOSExpressionDataRetrieval::instance()
{
    return mainThreadSingleton<IOSExpressionDataRetrieval>();
}

IOSExpressionDataRetrieval::IOSExpressionDataRetrieval(std::chrono::milliseconds interval)
    : m_interval(interval)
{
    using Self = IOSExpressionDataRetrieval;
    connect(this, &Self::stopTimerRequested, &m_timer, &QTimer::stop);
    connect(this, &Self::startTimerRequested, this, &Self::start);
    connect(&m_timer, &QTimer::timeout, this, &Self::read);
    // The process-wide object is never destroyed, and nothing may read while the process ends.
    if (const auto* application = QCoreApplication::instance())
        connect(application, &QObject::destroyed, this, [this] { m_reader.waitForDone(); });
}

bool IOSExpressionDataRetrieval::takeDeviceListChanged(bool clear)
{
    // The exchange reads and clears in one step, so two threads that ask can't both take the same
    // change.
    return clear ? m_hasChanged.exchange(false) : m_hasChanged.load();
}

void IOSExpressionDataRetrieval::start(bool immediately)
{
    m_timer.start(m_interval);
    if (immediately)
        read();
}

void IOSExpressionDataRetrieval::read()
{
    // Set until onRead has run, so a timeout or an immediate start during a slow read adds no
    // second one.
    if (std::exchange(m_isReading, true))
        return;
    m_reader.start([this] {
        // The capture is evaluated first, on the worker; only the finished digest goes to the
        // object's thread.
        QMetaObject::invokeMethod(this, [this, digest = readDigest()] { onRead(digest); });
    });
}

void IOSExpressionDataRetrieval::onRead(const std::optional<QString>& digest)
{
    m_isReading = false;
    // A timer stopped during the read stays stopped. With an interval of 60 s and a pause of 5 s,
    // a failure is retried after 5 s; the next success restores the 60 s.
    if (m_timer.isActive())
        m_timer.start(digest ? m_interval : std::min(m_interval, m_retryPause.next()));
    if (!digest)
        return;
    m_retryPause.reset();
    setDeviceList(*digest);
}

void IOSExpressionDataRetrieval::setDeviceList(const QString& digest)
{
    if (std::exchange(m_digest, digest) == digest)
        return;
    // Set before the signal, so that a slot which asks for the change finds it.
    m_hasChanged = true;
    emit newDeviceList();
}

} // namespace ZT
