// Gathers one kind of a device's inventory, keeps the last result and tells whether it has changed.
// The object belongs to one thread, which needs an event loop when the scanner is threaded.
#pragma once

#include "inventory/ZTIDesktopClient.h"

#include <QObject>

#include <functional>
#include <future>

class InventoryScanner : public QObject {
    Q_OBJECT
public:
    ~InventoryScanner() override; // waits for a scan that runs, and emits nothing

    // False while the previous scan's result is still to come. Otherwise one `dataScanned` follows,
    // before this returns when the scanner isn't threaded. A slot may start the next scan.
    bool startScan();
    const ZTIDesktopClient& lastResult() const { return m_lastResult; }

    bool isThreaded() const { return m_place == Place::Pool; }
    virtual bool isExpressDelivery() const { return false; }

signals:
    void dataScanned(InventoryScanner* scanner, bool newData, bool expressDelivery);

protected:
    enum class Place { Pool, Caller };
    // A function and no virtual method: on the pool it may still run while the scanner is ending.
    using Scan = std::function<ZTIDesktopClient()>;
    InventoryScanner(Scan scan, Place place, QObject* parent);

private:
    void onScanFinished();
    void handleScanResult(const ZTIDesktopClient& result);

    const Scan m_scan;
    const Place m_place;
    std::future<ZTIDesktopClient> m_running; // valid until its result has been taken
    ZTIDesktopClient m_lastResult;
};
