// Describes the machine's network interfaces, and which address is its present one. Scans on the
// caller's thread, and by itself whenever the system reports another reachability.
#pragma once

#include "agent/inventory/inventory_scanner.h"

#include <QNetworkInterface>

class NetworkScanner : public InventoryScanner {
    Q_OBJECT
public:
    explicit NetworkScanner(QObject* parent = nullptr);

    static ZTIDesktopClient scan();
    // That of the first IPv4 default route with a gateway; else empty.
    static QString defaultRouteInterface();
    // As NetworkManager names it, which has two seconds for each answer; else the machine's domain.
    static QString networkConnectionName(const QNetworkInterface& interface);

signals:
    void scanRequired();
};

inline QList<QNetworkInterface> systemNetworkInterfaces()
{
    return QNetworkInterface::allInterfaces();
}
