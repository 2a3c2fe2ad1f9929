#include "agent/inventory/network_scanner.h"
#include "agent/inventory/system_info_scanner.h"

#include "agent/inventory/local_users.h"
#include "agent/inventory/login_sessions.h"
#include "agent/inventory/well_known_sids.h"
#include "inventory/ZTINetworkAddress.h"
#include "inventory/ZTINetworkInterface.h"
#include "inventory/ZTIOperatingSystem.h"
#include "rest/json.h"
#include "runtime/names/platforms.h"
#include "runtime/process/process_executor.h"
#include "support/made_up_machine.h"
#include "support/system_bus.h"

#include <QHostInfo>
#include <QThreadPool>

#include <csignal>

namespace {

QString told(const QString& command)
{
    return runProcess({"/bin/sh", {"-c", command}}).output.trimmed();
}

ZTIDesktopClient inventoryOfZtdevice()
{
    const ProcessOutcome outcome = runProcess({buildPath("bin/ztdevice"), {"inventory"}, 90000});
    EXPECT_TRUE(outcome.succeeded()) << outcome.errorOutput.constData();
    return ZTIDesktopClient(variantFromJson(outcome.output).toMap());
}

// "name address address", with a star behind the current one; then the current address.
std::string summary(const ZTIDesktopClient& client)
{
    QStringList lines;
    for (const ZTINetworkInterface& interface : client.networkInterfaces()) {
        QString line = interface.interfaceName() + (interface.current() ? "*" : "");
        for (const ZTINetworkAddress& address : interface.networkAddresses())
            line += " " + address.ipAddress();
        lines.append(line);
    }
    lines.sort();
    return (lines.join(", ") + " -> " + client.valueOr("current_ip_address", "none").toString())
        .toStdString();
}

struct CountingScanner : InventoryScanner {
    explicit CountingScanner(std::atomic<int>& scans)
        : InventoryScanner(
              [&scans] {
                  return ZTIDesktopClient({{"pair", scans++ / 2}});
              },
              Place::Pool, nullptr)
    {}
};

} // namespace

TEST(InventoryScanner, EveryStartHasItsOneResult)
{
    std::atomic<int> scans = 0;
    std::vector<bool> news;
    {
        CountingScanner scanner(scans);
        QObject::connect(&scanner, &InventoryScanner::dataScanned,
                         [&](InventoryScanner*, bool isNew) {
                             news.push_back(isNew);
                             EXPECT_TRUE(scanner.startScan());
                         });
        EXPECT_TRUE(scanner.startScan());
        QThreadPool::globalInstance()->waitForDone();
        EXPECT_FALSE(scanner.startScan()) << "the result hasn't been taken";
        ASSERT_TRUE(waitFor([&] { return news.size() >= 3; }));
    } // while the next one is under way
    const size_t delivered = news.size();
    EXPECT_EQ(scans, delivered + 1);
    QCoreApplication::processEvents();
    EXPECT_EQ(news.size(), delivered);
    news.resize(3);
    EXPECT_EQ(news, (std::vector{true, false, true}));
}

TEST(Inventory, AgreesWithTheToolsOfTheRealMachine)
{
    const ZTIDesktopClient client = inventoryOfZtdevice();
    EXPECT_EQ(client.operatingSystem().version(),
              told("uname -r | grep -oE '^[0-9]+\\.[0-9]+\\.[0-9]+'"));
    EXPECT_EQ(client.operatingSystem().name(), told("lsb_release -ds"));
    EXPECT_EQ(client.operatingSystem().value("type"), "LIN");
    EXPECT_EQ(client.cpuCount(), told("getconf _NPROCESSORS_ONLN").toInt());
    EXPECT_EQ(client.ramSize(),
              told("awk '/^MemTotal:/ {print $2}' /proc/meminfo").toLongLong() * 1024);
    EXPECT_EQ(client.totalDiskSpace(), told("echo $(($(stat -f -c '%b * %S' /)))").toLongLong());

    std::set<QString> expected, reported;
    for (const QVariant& link : variantFromJson(told("ip -j address").toUtf8()).toList()) {
        const QVariantMap fields = link.toMap();
        for (const QVariant& address : fields["addr_info"].toList()) {
            if (fields["link_type"] != "loopback" && fields.contains("address"))
                expected.insert(fields["ifname"].toString() + " " +
                                address.toMap()["local"].toString());
        }
    }
    for (const ZTINetworkInterface& interface : client.networkInterfaces()) {
        for (const ZTINetworkAddress& address : interface.networkAddresses())
            reported.insert(interface.interfaceName() + " " +
                            address.ipAddress().section('%', 0, 0));
    }
    EXPECT_EQ(reported, expected);
}

TEST(Inventory, ReportsTheHardwareOrItsFallbacks)
{
    if (!inOwnFolders())
        return;
    const MadeUpMachine machine;
    qputenv("PATH", "/usr/local/zephtor");
    ZTIDesktopClient client = inventoryOfZtdevice();
    for (const char* key : {"rom_bios_version", "device_product_name", "serial_number"})
        EXPECT_EQ(toJsonBody(client.value(key)), R"("")") << key;
    EXPECT_EQ(toJsonBody(client.operatingSystem().value("build")), R"("")");
    EXPECT_FALSE(client.contains("device_manufacturer") || client.contains("cpu_speed"));
    EXPECT_EQ(client.cpuType(), "N.A.");
    EXPECT_EQ(client.operatingSystem().name(), platformDisplayName(kLinuxPlatform));

    for (const char* name : {"bios_version", "board_vendor", "product_name", "product_serial"})
        machine.write(QString("/sys/class/dmi/id/") + name, QByteArray(" ü ") + name + "\n");
    machine.write("/sys/class/dmi/id/sys_vendor", "\n");
    machine.write(
        "/proc/cpuinfo",
        "model name\t: First\nmodel name\t: a: b\ncpu MHz\t\t: 2400.000\n\nmodel name\t: Second\n");
    machine.write("/usr/local/zephtor/lsb_release", "#!/bin/sh\necho '\"Quoted 1\"'; exit 1");
    machine.shell("/bin/chmod +x /usr/local/zephtor/lsb_release");
    client = inventoryOfZtdevice();
    EXPECT_EQ(client.romBiosVersion(), "ü bios_version");
    EXPECT_EQ(client.deviceManufacturer(), "ü board_vendor");
    EXPECT_EQ(client.deviceProductName(), "ü product_name");
    EXPECT_EQ(client.serialNumber(), "ü product_serial");
    EXPECT_EQ(client.cpuType(), "First");
    EXPECT_EQ(client.cpuSpeed(), 2400000000);
    EXPECT_EQ(client.operatingSystem().name(), "Quoted 1");
    machine.write("/sys/class/dmi/id/sys_vendor", "Maker");
    EXPECT_EQ(SystemInfoScanner::scan().deviceManufacturer(), "Maker");
}

TEST(Inventory, KnowsWhoUsesTheMachine)
{
    if (!inOwnFolders())
        return;
    const MadeUpMachine machine;
    machine.write("/etc/passwd", "root:x:0:0::/private:/bin/sh\n"
                                 "local:x:1000:1000::/private:/bin/sh\n"
                                 "twin:x:1000:1000::/private:/bin/sh\n"
                                 "service:x:600:600::/private:/bin/sh\n"
                                 "homeless:x:1001:1001::/nowhere:/bin/sh\n"
                                 "+plus:x:1002:1002::/private:/bin/sh\n"
                                 "short:x:1003:1003::/private\n"
                                 "nobody:x:65534:65534::/private:/bin/sh\n");
    machine.write("/var/lib/extrausers/passwd", "kim:x:5001:5001::/private:/bin/sh\n"
                                                "earlier:x:5002:5002::/private:/bin/sh\n"
                                                "never:x:5003:5003::/private:/bin/sh\n");
    for (const char* name : {"local", "earlier", "unknown"})
        machine.write(QString("/var/lib/AccountsService/users/") + name, "");
    for (const char* uid : {"5001", "7777"})
        machine.write(QString("/run/systemd/users/") + uid, "");
    machine.write("/run/systemd/seats/seat0", "ACTIVE=c1\n");

    const auto regular = [] {
        QStringList names;
        for (const UserAccount& user : regularUsers())
            names.append(user.userName);
        return names.join(' ').toStdString();
    };
    machine.write("/etc/login.defs", "UID_MIN 500\n UID_MIN\tnone\n");
    EXPECT_EQ(regular(), "local earlier kim");
    machine.write("/etc/login.defs", "UID_MIN 500\n#UID_MIN 2000\n");
    EXPECT_EQ(regular(), "local service earlier kim");

    const struct {
        const char* session;
        QVariant directoryUser;
        QStringList graphicalUsers;
    } cases[] = {
        {"UID=5001\nTYPE=wayland\n", "kim", {"kim"}},
        {"UID=1000\nTYPE=x11\n", {}, {"local"}},
        {"UID=5001\nTYPE=tty\n", {}, {}},
        {"TYPE=x11\n", {}, {""}},
    };
    for (const auto& one : cases) {
        machine.write("/run/systemd/sessions/c1", one.session);
        EXPECT_EQ(SystemInfoScanner::scan().value("last_ldap_username"), one.directoryUser)
            << one.session;
        EXPECT_EQ(graphicalSessionUsers(), one.graphicalUsers) << one.session;
    }
}

TEST(NetworkScanner, FindsTheCurrentInterface)
{
    if (!inOwnFolders(Network::Own))
        return;
    const SystemBus none;
    const MadeUpMachine machine;
    machine.shell(
        "ip link add name a type veth peer name b; ip link add name c type veth peer name d;"
        "ip link set dev c address 02:00:4c:4f:4f:50; ip tuntap add tunnel mode tun;"
        "for link in a b tunnel; do ip link set dev $link addrgenmode none; ip link set dev "
        "$link up; done");
    const std::pair<const char*, const char*> steps[] = {
        {"ip address add 169.254.0.1/16 dev b", "a, b 169.254.0.1, d -> none"},
        {"ip address add 10.1.0.1/24 dev a; ip address add 10.1.0.1/25 dev a; ip route add default "
         "dev b metric 1",
         "a* 10.1.0.1, b 169.254.0.1, d -> 10.1.0.1"},
        {"ip route add default via 10.1.0.9 metric 30; ip route add default via 169.254.0.9 metric "
         "20",
         "a 10.1.0.1, b* 169.254.0.1, d -> 169.254.0.1"},
        {"ip address add 10.2.0.1/24 dev tunnel; ip route add default via 10.2.0.9 metric 10",
         "a 10.1.0.1, b 169.254.0.1, d -> none"},
    };
    for (const auto& [change, expected] : steps) {
        machine.shell(change);
        // Some kernels give every network tunnels of their own, which have a hardware address.
        ZTIDesktopClient client = NetworkScanner::scan();
        std::vector<ZTINetworkInterface> ours = client.networkInterfaces();
        std::erase_if(
            ours, [](const ZTINetworkInterface& one) { return one.interfaceName().endsWith('0'); });
        client.setNetworkInterfaces(ours);
        EXPECT_EQ(summary(client), expected) << change;
    }
}

TEST(NetworkScanner, FollowsNetworkManagerAndDoesWithoutIt)
{
    if (!inOwnFolders(Network::Own))
        return;
    SystemBus bus;
    bus.start();
    told("ip link add name a type veth peer name b");
    QProcess manager;
    manager.start("/usr/bin/python3",
                  {"-m", "dbusmock", "--system", "--template", "networkmanager"});
    const auto tellMock = [](const QString& calls) {
        const QString opening = "import dbus; name = 'org.freedesktop.NetworkManager'; "
                                "mock = dbus.Interface(dbus.SystemBus().get_object(name, "
                                "'/org/freedesktop'), 'org.freedesktop.DBus.Mock'); ";
        return runProcess({"/usr/bin/python3", {"-c", opening + calls}}).succeeded();
    };
    ASSERT_TRUE(waitFor([&] { return tellMock("mock.SetGlobalConnectionState(70)"); }, 60000));
    ASSERT_TRUE(
        tellMock("mock.AddObject('/active', name + '.Connection.Active', {'Id': 'Office', 'State': "
                 "2}, dbus.Array([], '(ssss)')); "
                 "mock.SetDeviceActive(mock.AddEthernetDevice('one', 'a', 100), '/active'); "
                 "mock.AddEthernetDevice('two', 'b', 30)"));
    const auto nameOf = [](const char* interface) {
        return NetworkScanner::networkConnectionName(
            QNetworkInterface::interfaceFromName(interface));
    };
    EXPECT_EQ(nameOf("b"), QHostInfo::localDomainName());

    NetworkScanner scanner;
    ASSERT_TRUE(tellMock("mock.SetGlobalConnectionState(20)"));
    EXPECT_TRUE(
        waitFor([&] { return toJsonBody(scanner.lastResult().properties()).contains("Office"); }));

    kill(pid_t(manager.processId()), SIGSTOP);
    EXPECT_EQ(nameOf("a"), QHostInfo::localDomainName());
    manager.kill();
    manager.waitForFinished();
    EXPECT_TRUE(scanner.startScan());
    EXPECT_FALSE(toJsonBody(scanner.lastResult().properties()).contains("Office"));
}

TEST(WellKnownSids, TheFirstRuleThatFitsHolds)
{
    const std::pair<const char*, const char*> cases[] = {
        {"S-1-5-32-544", "0 80 Administrators"},
        {"S-1-5-18", "1 0 Local System"},
        {"S-1-5-21-1-2-3-512", "0 80 Domain Administrators"},
        {"S-1-5-21-1-2-3-1104", "0 0 "},
        {"s-1-5-2", "0 20 Network"},
        {"S-1-5-20", "0 1 Network Service"},
        {"S-1-5-12", "0 20 Dialup"},
        {"S-1-5-1000", "0 62 Other Organization"},
        {"", "0 0 "},
    };
    for (const auto& [sid, expected] : cases) {
        const WellKnownSid info = wellKnownSidInfo(sid);
        EXPECT_EQ(QString("%1 %2 %3").arg(info.isAccount).arg(info.id).arg(info.name), expected)
            << sid;
    }
}
