/*
 * Runs the given scan on the caller's thread or on the global pool and hands its result to
 * handleScanResult on the object's own thread. On the pool, the worker queues onScanFinished and
 * then keeps the promise; m_running is both the way back for the result and the sign that a scan
 * is under way.
 */
#include "agent/inventory/inventory_scanner.h"

#include "runtime/log.h"
#include "runtime/process/type_name.h"

#include <QThreadPool>

InventoryScanner::InventoryScanner(Scan scan, Place place, QObject* parent)
    : QObject(parent), m_scan(std::move(scan)), m_place(place)
{
    qRegisterMetaType<InventoryScanner*>("InventoryScanner*");
}

InventoryScanner::~InventoryScanner()
{
    if (m_running.valid())
        m_running.wait();
}

bool InventoryScanner::startScan()
{
    if (!isThreaded()) {
        logMessage(kLogDebug, "non threaded scan for %1 started", demangledTypeName(typeid(*this)));
        handleScanResult(m_scan());
        return true;
    }
    if (m_running.valid())
        return false;
    logMessage(kLogInfo, "started scan for %1", demangledTypeName(typeid(*this)));
    const auto promise = std::make_shared<std::promise<ZTIDesktopClient>>();
    m_running = promise->get_future();
    QThreadPool::globalInstance()->start([this, promise] {
        ZTIDesktopClient result = m_scan();
        // In this order: once the promise is kept, the scanner may be gone.
        QMetaObject::invokeMethod(this, &InventoryScanner::onScanFinished, Qt::QueuedConnection);
        promise->set_value(std::move(result));
    });
    return true;
}

void InventoryScanner::onScanFinished()
{
    logMessage(kLogInfo, "finished scan for %1", demangledTypeName(typeid(*this)));
    // The queued call may come before the promise is kept, so this can wait a moment. Taking the
    // result also makes m_running invalid, which lets a slot of dataScanned start the next scan.
    handleScanResult(m_running.get());
}

void InventoryScanner::handleScanResult(const ZTIDesktopClient& result)
{
    // Has to be compared before the old result is overwritten; the first scan is compared with an
    // empty client.
    const bool isNew = result.properties() != m_lastResult.properties();
    m_lastResult = result;
    emit dataScanned(this, isNew, isExpressDelivery());
}
