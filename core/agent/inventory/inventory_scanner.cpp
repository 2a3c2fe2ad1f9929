#include "agent/inventory/inventory_scanner.h"

#include "runtime/log.h"
#include "runtime/process/type_name.h"

#include <QtConcurrentRun>

InventoryScanner::InventoryScanner(Scan scan, Place place, QObject* parent)
    : QObject(parent), m_scan(std::move(scan)), m_place(place)
{
    qRegisterMetaType<InventoryScanner*>("InventoryScanner*");
    connect(&m_watcher, &QFutureWatcherBase::finished, this, &InventoryScanner::onScanFinished);
}

InventoryScanner::~InventoryScanner()
{
    m_watcher.waitForFinished();
}

bool InventoryScanner::startScan()
{
    if (!isThreaded()) {
        logMessage(kLogDebug, "non threaded scan for %1 started", demangledTypeName(typeid(*this)));
        handleScanResult(m_scan());
        return true;
    }
    if (std::exchange(m_isScanning, true))
        return false;
    logMessage(kLogInfo, "started scan for %1", demangledTypeName(typeid(*this)));
    m_watcher.setFuture(QtConcurrent::run(m_scan));
    return true;
}

void InventoryScanner::onScanFinished()
{
    logMessage(kLogInfo, "finished scan for %1", demangledTypeName(typeid(*this)));
    m_isScanning = false;
    handleScanResult(m_watcher.result());
}

void InventoryScanner::handleScanResult(const ZTIDesktopClient& result)
{
    const bool isNew = result.properties() != m_lastResult.properties();
    m_lastResult = result;
    emit dataScanned(this, isNew, isExpressDelivery());
}
