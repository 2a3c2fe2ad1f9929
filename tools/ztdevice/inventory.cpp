/*
 * Gathers system properties, network properties and the desktop applications, merges them into one
 * ZTIDesktopClient and returns its properties as JSON text.
 */
#include "inventory.h"

#include "agent/inventory/desktop_applications.h"
#include "agent/inventory/network_scanner.h"
#include "agent/inventory/system_info_scanner.h"

#include <QEventLoop>
#include <QJsonDocument>

QByteArray inventoryAsJson()
{
    SystemInfoScanner system;
    NetworkScanner network;
    QEventLoop loop;
    QObject::connect(&system, &InventoryScanner::dataScanned, &loop, &QEventLoop::quit);
    system.startScan();
    network.startScan();
    const std::vector<ZTIApplication> applications = scanDesktopApplications();
    loop.exec();

    QVariantMap properties = system.lastResult().properties();
    // Inserting a map overwrites equal keys, so the network scanner's value wins where both report
    // the same property.
    properties.insert(network.lastResult().properties());
    ZTIDesktopClient client(properties);
    client.setApplications(applications);
    return QJsonDocument::fromVariant(client.properties()).toJson();
}
