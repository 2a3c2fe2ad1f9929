/*
 * Hands the given addresses to one BoosterServerProber and blocks in a local event loop until it
 * signals an update. Timeouts, the CA and the settings are put in place first, because
 * checkAllServers() starts the work with them. The resulting statuses are printed line by line and
 * then sorted twice, by priority and by latency; the priority order also decides the exit code.
 */
#include "certificate_commands.h"
#include "road.h"

#include "runtime/log.h"
#include "startup/process_startup.h"
#include "transport/booster_prober.h"
#include "transport/trust/revocation_store.h"

#include <QCommandLineParser>
#include <QEventLoop>
#include <QUrl>

#include <cstdio>

namespace {

constexpr char kDescription[] =
    R"(Finds out which servers and boosters answer, and in which order a device would take them.

The first address is the device's server, and those on other hosts are boosters. Each has its base
port, and is tried first on the port 2 above it, or 4 for a booster. No revocation list is read.

Ends with 0 when one of them is reachable.)";

// With no servers in the list only the name is printed.
void printOrder(const char* name, const ZT::BoosterServerStatuses& servers)
{
    QString line = name;
    for (const ZT::BoosterServerStatus& server : servers)
        line += fillText(" %1:%2", server.host, server.port);
    std::puts(qUtf8Printable(line));
}

} // namespace

int probeCommand(const QStringList& arguments)
{
    QCommandLineParser parser;
    parser.setApplicationDescription(kDescription);
    parser.addHelpOption();
    parser.addOptions({
        {"identity", "Certificate and key: NAME.crt and NAME.key.", "name", "device"},
        {"ca", "What issued the peers' certificates; ca.crt beside the identity by default.",
         "file"},
        {"timeout", "How long to wait for a connection, and for its handshake.", "seconds", "10"},
        {"verbose", "Show the log as well."},
    });
    parser.addPositionalArgument("address", "A server or booster.", "probe HOST:PORT...");
    parser.process(arguments);
    if (parser.positionalArguments().isEmpty())
        parser.showHelp(2);
    initMetaTypesAndNetworkLayer(true);
    setupLogging({}, parser.isSet("verbose") ? kLogTrace : 0, parser.isSet("verbose"), "DEV");
    // The two limits share one value, so a single attempt may take up to both together: 10 seconds
    // to connect and 10 more for the handshake.
    ZT::socketTimes().connect = ZT::socketTimes().handshake =
        parser.value("timeout").toInt() * 1000;

    // Declared outside the try block because the prober's callback refers to it until the end of
    // the function.
    DeviceIdentity identity;
    try {
        identity = DeviceIdentity::read(parser.value("identity"), parser.value("ca"));
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
    replaceCaForClients(QSslCertificate::fromData(identity.ca));
    ZT::BoosterServerProber::Settings settings;
    settings.useAlternatePort = true;
    for (const QString& word : parser.positionalArguments()) {
        // The leading slashes make QUrl read the word as an authority. Without them
        // "localhost:20015" would be taken for a scheme and a path. A word without a port gets
        // 20015.
        const QUrl address("//" + word);
        settings.servers.append({address.host(), quint16(address.port(20015))});
    }
    // first() needs a non-empty list, which the check of the positional arguments has ensured.
    const auto [host, port] = settings.servers.first();
    ZT::BoosterServerProber prober(settings, [&] { return identity.connectionOptions(); },
                                   {host, port});
    QEventLoop loop;
    QObject::connect(&prober, &ZT::BoosterServerProber::statusUpdated, &loop, &QEventLoop::quit);
    prober.checkAllServers();
    loop.exec();

    for (const ZT::BoosterServerStatus& server : prober.statuses()) {
        QString line = server.toString();
        if (server.status == ZT::BoosterServerStatus::Reachable)
            line += fillText(" in %1 ms on its %2 port", server.latencyMs,
                             server.viaAlternatePort ? "alternate" : "base");
        std::puts(qUtf8Printable(line));
    }
    const auto candidates = ZT::makePriorityPickStrategy()->orderCandidates(prober.statuses());
    printOrder("by priority:", candidates);
    printOrder("by latency:",
               ZT::BoosterServerLatencyPickStrategy().orderCandidates(prober.statuses()));
    // A server that the priority strategy leaves out doesn't count, whatever its printed status.
    return candidates.isEmpty() ? 1 : 0;
}
