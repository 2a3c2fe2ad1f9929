/*
 * Resolves a service announced over DNS-SD with a real daemon, and checks the order of the
 * signals, including when a resolver is reused or deleted from inside one. Resolver appends each
 * signal to the text `told`, so a single comparison covers content and order. The steps build on
 * each other: no daemon, an unknown name, a host without an address, then a full success.
 */
#include "transport/service_resolver.h"

#include "support/dns_sd_daemon.h"
#include "support/made_up_machine.h"

#include <sys/mount.h>

namespace {

// Writes down the signals.
class Resolver : public BonjourServiceResolver {
public:
    Resolver()
    {
        // The data comes with its size and may contain zero bytes, so the string is built from the
        // range.
        connect(this, &Resolver::bonjourTXTRecordResolved, [this](quint16 size, const uchar* txt) {
            told += "txt " + std::string(txt, txt + size) + ", ";
        });
        connect(this, &Resolver::bonjourRecordResolved, [this](const QHostInfo& host, int port) {
            told += host.addresses().value(0).toString().toStdString() + ":" +
                    std::to_string(port) + ", ";
        });
        connect(this, &Resolver::error,
                [this](int code) { told += "error " + std::to_string(code) + ", "; });
        connect(this, &Resolver::bonjourResolverReady, [this] { told += "ready."; });
    }

    // Handing over the text also clears it, so the next wait sees only later signals.
    std::string waitUntilTold(const char* word)
    {
        EXPECT_TRUE(waitFor([&] { return told.find(word) != told.npos; })) << told;
        return std::exchange(told, {});
    }

    std::string told;
};

} // namespace

TEST(ServiceResolver, FindsWhatIsAnnounced)
{
    if (!inOwnFolders(Network::Own))
        return;
    const ServiceRecord record{"Main", "_ztsrv-s._tcp", {}};
    DnsSdDaemon daemon;
    Resolver resolver;
    resolver.resolve(record);
    // Read without waiting: this error is reported before resolve() returns.
    EXPECT_TRUE(std::exchange(resolver.told, {}).starts_with("error -")) << "without a daemon";

    daemon.start();
    QProcess publisher;
    publisher.start("avahi-publish", {"-s", "Main", "_ztsrv-s._tcp", "20015", "v=1"});
    // The publisher works in its own process; resolving has to wait until the daemon lists the
    // service.
    ASSERT_TRUE(waitFor([&] { return DnsSdDaemon::browse(record.type).contains(";20015;"); }));
    const MadeUpMachine machine;
    machine.write("/private/hosts", "");
    // Host lookups now read a file that the test can change. While it is empty, the service's host
    // has no address.
    ASSERT_EQ(mount("/private/hosts", "/etc/hosts", nullptr, MS_BIND, nullptr), 0);

    resolver.resolve({"Nobody", record.type, {}});
    resolver.resolve(record); // refused
    EXPECT_TRUE(resolver.waitUntilTold("error").starts_with("error -"));
    QCoreApplication::processEvents();

    // The end of the one that failed must not reach the one that begins with its last signal.
    QObject::connect(
        &resolver, &Resolver::bonjourResolverReady, &resolver,
        [&] {
            // The first attempt gets the TXT data but no address, hence "error 3, ready." Its last
            // signal adds the address and starts the second attempt, which reaches 127.0.0.9. The
            // \3 is the length byte before "v=1".
            machine.write("/private/hosts", "127.0.0.9 test.local.\n");
            resolver.resolve(record);
        },
        Qt::SingleShotConnection);
    resolver.resolve(record);
    EXPECT_EQ(resolver.waitUntilTold(":20015"),
              "txt \3v=1, error 3, ready.txt \3v=1, 127.0.0.9:20015, ready.");

    // The resolver is destroyed while it emits, so it must not touch its own members afterwards.
    // The resolve that follows shows that others still work.
    auto abandoned = std::make_unique<Resolver>();
    QObject::connect(abandoned.get(), &Resolver::bonjourTXTRecordResolved,
                     [&] { abandoned.reset(); });
    abandoned->resolve(record);
    EXPECT_TRUE(waitFor([&] { return !abandoned; }));
    resolver.resolve(record);
    resolver.waitUntilTold("ready");
    publisher.terminate();
    publisher.waitForFinished();
}
