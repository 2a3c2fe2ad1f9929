/*
 * Holds the base port and the console port, and derives the device ports from the base when asked.
 * readServerPorts applies the port file first and the settings second, so the settings win; it
 * runs again for a reload.
 */
#include "server/ports.h"

#include "runtime/log.h"
#include "runtime/names/setting_keys.h"
#include "runtime/paths.h"
#include "runtime/settings.h"

#include <atomic>

namespace {

// Atomic, as other threads may ask while a reload writes.
std::atomic<quint16> basePort{20015};
std::atomic<quint16> consolePort{20016};

} // namespace

void readServerPorts()
{
    QFile file(serverPaths().portFile);
    if (file.open(QIODevice::ReadOnly)) {
        const int port = file.readLine().trimmed().toInt();
        // An unreadable number becomes 0 and fails this test, which leaves the port as it was.
        if (port >= 1025 && port <= 65499)
            basePort = quint16(port);
    }
    const auto settings = createSettings(QSettings::SystemScope, "zephtor", "ztxserver");
    for (const QString& key : settings->allKeys()) // in their order
        logMessage(kLogInfo, "key=%1", key);
    // The port so far is the default. The upper limit leaves room for base + 4, which is at most
    // 65535.
    basePort = quint16(numberSetting(*settings, setting_keys::kServerPort, basePort, 1, 65531));
    consolePort =
        quint16(numberSetting(*settings, setting_keys::kAdminPort, consolePort, 1, 65535));
    logMessage(kLogInfo, "Server TLS port: %1", clientServerPort());
    logMessage(kLogInfo, "Admin port: %1", adminPort());
}

quint16 serverBasePort()
{
    return basePort;
}
quint16 adminPort()
{
    return consolePort;
}
quint16 clientServerPort()
{
    return quint16(basePort + 2);
}
quint16 highPriorityPort()
{
    return quint16(basePort + 4);
}
