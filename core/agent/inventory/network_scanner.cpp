/*
 * Lists the machine's network interfaces with their addresses and connection names, and decides
 * which interface and IPv4 address are the current ones. The default route names the current
 * interface; without one, scan picks the first interface with a usable IPv4 address. Connection
 * names come from NetworkManager over the system bus, with blocking calls on the thread that
 * started the scan.
 */
#include "agent/inventory/network_scanner.h"

#include "inventory/ZTINetworkAddress.h"
#include "inventory/ZTINetworkInterface.h"
#include "runtime/host/files.h"
#include "runtime/log.h"

#include <QHostInfo>
#include <QNetworkInformation>
#include <QtDBus/QDBusConnection>
#include <QtDBus/QDBusMessage>
#include <QtDBus/QDBusObjectPath>

#include <net/route.h>

namespace {

// For a single call. A connection's name takes up to three in a row, so an interface may hold the
// caller up for about six seconds.
constexpr int kAnswerMs = 2000;
const QString kNetworkManager = QStringLiteral("org.freedesktop.NetworkManager");

// Empty after any failure.
QVariant askNetworkManager(const QString& object, const QString& interface, const QString& method,
                           const QVariantList& arguments)
{
    if (object.isEmpty() || object == u"/") // how it says "none"
        return {};
    QDBusMessage call = QDBusMessage::createMethodCall(kNetworkManager, object, interface, method);
    call.setArguments(arguments);
    const QDBusMessage answer = QDBusConnection::systemBus().call(call, QDBus::Block, kAnswerMs);
    return answer.type() == QDBusMessage::ReplyMessage ? answer.arguments().value(0) : QVariant();
}

// The object is the answer to an earlier call. If that failed, its path is empty and no further
// call is made, so a chain of these can go on without checks in between. The value arrives wrapped
// in a D-Bus variant, which is taken off here.
QVariant propertyOf(const QVariant& object, const char* interface, const QString& name)
{
    return askNetworkManager(object.value<QDBusObjectPath>().path(),
                             "org.freedesktop.DBus.Properties", "Get",
                             {kNetworkManager + interface, name})
        .value<QDBusVariant>()
        .variant();
}

// Interfaces without a hardware address, as many tunnels are, don't count. Upper case makes the
// comparison independent of how the address is written.
bool isReal(const QNetworkInterface& interface)
{
    constexpr QStringView kVirtualLoopback = u"02:00:4C:4F:4F:50";
    const QString address = interface.hardwareAddress().toUpper();
    return !interface.flags().testFlag(QNetworkInterface::IsLoopBack) && !address.isEmpty() &&
           address != kVirtualLoopback;
}

} // namespace

NetworkScanner::NetworkScanner(QObject* parent) : InventoryScanner(&scan, Place::Caller, parent)
{
    // From here on, each change of reachability starts a scan by itself. Without a backend, a scan
    // runs only when somebody calls startScan.
    if (QNetworkInformation::loadBackendByFeatures(QNetworkInformation::Feature::Reachability))
        connect(QNetworkInformation::instance(), &QNetworkInformation::reachabilityChanged, this,
                &NetworkScanner::startScan);
    else
        logMessage(kLogWarn, "NetworkScanner could not initialize the reachability check.");
}

QString NetworkScanner::defaultRouteInterface()
{
    // The first line holds the column headings.
    for (const QByteArray& line :
         readFileContents(QStringLiteral("/proc/net/route")).split('\n').mid(1)) {
        const QByteArrayList fields = line.simplified().split(' ');
        // A destination of zeros is the default route, and the flags are hexadecimal: 0003
        // contains the gateway bit 2, 0001 doesn't.
        if (fields.size() <= 7 || fields[1] != "00000000" ||
            !(fields[3].toUInt(nullptr, 16) & RTF_GATEWAY))
            continue;
        const QNetworkInterface interface = QNetworkInterface::interfaceFromName(fields[0]);
        if (interface.isValid() && !interface.flags().testFlag(QNetworkInterface::IsLoopBack))
            return fields[0];
    }
    return {};
}

QString NetworkScanner::networkConnectionName(const QNetworkInterface& interface)
{
    const QVariant device = askNetworkManager("/org/freedesktop/NetworkManager", kNetworkManager,
                                              "GetDeviceByIpIface", {interface.name()});
    const QVariant connection = propertyOf(device, ".Device", "ActiveConnection");
    const QString name = propertyOf(connection, ".Connection.Active", "Id").toString();
    // When NetworkManager doesn't run or knows no active connection for the interface, the host's
    // domain name stands in; that may be empty too.
    return name.isEmpty() ? QLatin1String("") + QHostInfo::localDomainName() : name;
}

ZTIDesktopClient NetworkScanner::scan()
{
    // May be empty here; the address loop then fills it in.
    QString current = defaultRouteInterface();
    ZTIDesktopClient client;
    std::vector<ZTINetworkInterface> interfaces;
    for (const QNetworkInterface& source : systemNetworkInterfaces()) {
        if (!isReal(source))
            continue;
        std::vector<ZTINetworkAddress> addresses;
        QSet<QString> seen;
        for (const QNetworkAddressEntry& entry : source.addressEntries()) {
            const QString text = entry.ip().toString();
            if (seen.contains(text))
                continue;
            seen.insert(text);
            const bool isV6 = entry.ip().protocol() == QAbstractSocket::IPv6Protocol;
            ZTINetworkAddress& address = addresses.emplace_back();
            address.setIpAddress(text);
            address.setIpVersion(isV6 ? ZTINetworkAddress::IpVersion::IPv6
                                      : ZTINetworkAddress::IpVersion::IPv4);
            // The first IPv4 address that fits is kept, and IPv6 ones are listed but don't become
            // the current one.
            if (isV6 || !client.currentIpAddress().isEmpty())
                continue;
            // Addresses in 169.254 are self-assigned and say nothing about a working network, so
            // they don't make an interface current. If the default route has already chosen the
            // interface, such an address is still accepted below.
            if (current.isEmpty() && !text.startsWith(u"169.254."))
                current = source.name();
            // Comes after the choice above, so the address that made this interface current is
            // also the one stored.
            if (current == source.name())
                client.setCurrentIpAddress(text);
        }
        ZTINetworkInterface& interface = interfaces.emplace_back();
        interface.setInterfaceName(source.humanReadableName());
        interface.setMacAddress(source.hardwareAddress());
        interface.setNetworkName(networkConnectionName(source));
        // Has to follow the address loop, which may only just have chosen this interface.
        interface.setCurrent(current == source.name());
        interface.setNetworkAddresses(addresses);
    }
    client.setNetworkInterfaces(interfaces);
    return client;
}
