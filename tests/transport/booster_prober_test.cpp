/*
 * Checks how booster servers are probed and in which order they are offered. The pick strategies
 * work on lists of statuses written by hand. The prober meets OpenSSL servers, ports where nobody
 * listens, and servers that accept but stay silent. Its passes end with the signal statusUpdated,
 * so the tests run the event loop through waitFor(), and the counter of rejected connections tells
 * how many attempts a server has cost.
 */
#include "transport/booster_prober.h"

#include "runtime/metrics.h"
#include "support/client_server.h"
#include "support/openssl_server.h"
#include "transport/trust/revocation_store.h"

#include <QTcpServer>

#include <gmock/gmock.h>

using Prober = ZT::BoosterServerProber;
using Server = ZT::BoosterServerStatus;
using Servers = ZT::BoosterServerStatuses;

namespace {

ConnectionOptions usualOptions()
{
    return ConnectionOptions(true);
}

// Runs one pass; false when it isn't over within a minute. The signal is connected before the pass
// starts, so an early end isn't missed, and `context` cuts the connection on return, when `isOver`
// goes out of scope.
bool runPass(Prober& prober)
{
    bool isOver = false;
    const QObject context;
    QObject::connect(&prober, &Prober::statusUpdated, &context, [&] { isOver = true; });
    prober.checkAllServers();
    return waitFor([&] { return isOver; }, 60000);
}

// Reads the counter by its name and label. It keeps what earlier tests have added, so tests that
// share an upstream compare differences.
double rejections(const std::string& upstream)
{
    return Monitoring::Counter("rejected_connections", "number of rejection connections",
                               {{"upstream", upstream}})
        .value();
}

std::string hostsOf(const Servers& servers)
{
    QStringList hosts;
    for (const Server& server : servers)
        hosts << server.host;
    return hosts.join(' ').toStdString();
}

// Accepts connections and says nothing.
class SilentServer : public QTcpServer {
public:
    explicit SilentServer(const QString& host = "127.0.0.1", quint16 port = 0)
    {
        EXPECT_TRUE(listen(QHostAddress(host), port));
        // Kept open and unanswered, the connection leaves the client waiting in its handshake
        // until it gives up or hangUp() is called.
        connect(this, &QTcpServer::newConnection, [this] { peers << nextPendingConnection(); });
    }
    void hangUp()
    {
        // The list is emptied before the sockets are deleted, so a second call can't delete them
        // again.
        for (QTcpSocket* peer : std::exchange(peers, {}))
            delete peer;
    }

    QList<QTcpSocket*> peers;
};

} // namespace

TEST(PickStrategies, OrderWhatMayBeReached)
{
    // Both strategies leave out "down" and "unmeasured", which is reachable but has no latency; a
    // latency of 0 counts as measured. By priority, reachable servers keep their order and the
    // unknown one comes last. By latency the unknown one comes first.
    const Servers all{{"new", 1},
                      {"slow", 1, Server::Reachable, 90},
                      {"down", 1, Server::Unreachable, 5},
                      {"unmeasured", 1, Server::Reachable},
                      {"fast", 1, Server::Reachable, 0}};
    EXPECT_EQ(hostsOf(ZT::makePriorityPickStrategy()->orderCandidates(all)), "slow fast new");
    EXPECT_EQ(hostsOf(ZT::BoosterServerLatencyPickStrategy().orderCandidates(all)),
              "new fast slow");
}

TEST(PickStrategies, PreferWhatIsNewOrHasMovedUp)
{
    const auto up = [](const char* host, int latency, bool isAlternate = false) {
        return Server{host, 1, Server::Reachable, latency, isAlternate};
    };
    // Row 3: b was behind a and now leads, so b is picked. Row 4: c and d are both new, but just c
    // is faster than a, which was there before. Rows 5 and 6: another port or another spelling of
    // the host makes a server new. Row 7: "own", the server passed as third argument, is picked
    // although nothing about it has changed.
    const struct {
        Servers now, before;
        const char* expected;
    } cases[] = {
        {{}, {}, ""},
        {{up("b", 2), up("a", 1)}, {}, "a b"},
        {{up("a", 1), up("b", 2)}, {up("b", 9), up("a", 8)}, ""},
        {{up("a", 2), up("b", 1)}, {up("a", 1), up("b", 2)}, "b"},
        {{up("a", 2), up("c", 1), up("d", 3)}, {up("a", 1)}, "c"},
        {{up("a", 1, true)}, {up("a", 1)}, "a"},
        {{up("A", 1)}, {up("a", 1)}, "A"},
        {{up("own", 1, true), up("c", 2)}, {up("own", 1, true)}, "own"},
        {{up("own", 2, true), up("c", 1), up("d", 3)}, {}, "c own d"},
    };
    for (const auto& row : cases)
        EXPECT_EQ(
            hostsOf(ZT::BoosterServerLatencyPickStrategy().pick(row.now, row.before, {"own", 1})),
            row.expected)
            << "row " << &row - cases;
    // Equality ignores status and latency but not the alternate port, which is why the lists
    // expected further down can leave both empty.
    EXPECT_EQ(QVariant::fromValue(Servers{up("a", 1)}), QVariant::fromValue(Servers{{"a", 1}}));
    EXPECT_NE(QVariant::fromValue(up("a", 1)), QVariant::fromValue(up("a", 1, true)));
}

TEST(Prober, TellsWhoAnswers)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer system;
    system.start();
    const QString folder = system.system.certificates();
    // The booster is configured with port 30000 but listens on 30004, so it can be reached just by
    // the alternate port. The old one knows port 30000 alone. Nobody listens on 127.0.0.4.
    const OpenSslServer booster(folder + "/console", "127.0.0.2", 30004);
    const OpenSslServer oldBooster(folder + "/console", "127.0.0.3", 30000);
    const SilentServer silent("127.0.0.5", 30000);

    QProcess tool;
    tool.start(buildPath("bin/ztdevice"),
               {"probe", "--identity", folder + "/device", "--ca", folder + "/ca_for_clients.crt",
                "localhost:20015", "127.0.0.4:30000", "127.0.0.2:30000"});
    ASSERT_TRUE(tool.waitForFinished(60000));
    EXPECT_THAT(
        tool.readAll().toStdString(),
        testing::ContainsRegex("host=127.0.0.4 port=30000 status=unreachable.*"
                               "by priority: localhost:20015 127.0.0.2:30000\nby latency: "));

    replaceCaForClients(QSslCertificate::fromPath(folder + "/ca_for_clients.crt"));
    // Limits how long the silent server can hold up an attempt, since runPass() gives the whole
    // pass one minute.
    ZT::socketTimes().handshake = 3000;
    const auto options = [&] {
        ConnectionOptions own(true);
        own.sslConfiguration.setCaCertificates(caForClients());
        own.sslConfiguration.setLocalCertificateChain(
            QSslCertificate::fromPath(folder + "/device.crt"));
        own.sslConfiguration.setPrivateKey({readFileContents(folder + "/device.key"), QSsl::Ec});
        return own;
    };
    Prober prober({.servers = {{"127.0.0.4", 30000},
                               {"127.0.0.2", 30000},
                               {"localhost", 20015},
                               {"127.0.0.5", 30000},
                               {"127.0.0.3", 30000}},
                   .maxAttempts = 2,
                   .useAlternatePort = true},
                  options, {"LocalHost", 20015});
    ASSERT_TRUE(runPass(prober));
    const Servers found = prober.statuses();
    EXPECT_EQ(ZT::makePriorityPickStrategy()->orderCandidates(found),
              (Servers{{"127.0.0.2", 30000, {}, {}, true},
                       {"localhost", 20015, {}, {}, true},
                       {"127.0.0.3", 30000}}));
    const Servers byLatency = ZT::BoosterServerLatencyPickStrategy().orderCandidates(found);
    EXPECT_EQ(byLatency.size(), 3);
    EXPECT_TRUE(std::ranges::is_sorted(byLatency, {}, &Server::latencyMs));
    // Two attempts on two ports each make four rejections. The old booster costs one, for the
    // alternate port that is tried first.
    EXPECT_EQ(rejections("127.0.0.4:30000"), 4);
    EXPECT_EQ(rejections("127.0.0.5:30000"), 4);
    EXPECT_EQ(rejections("127.0.0.3:30000"), 1);
    EXPECT_EQ(rejections("localhost:20015"), 0);

    prober.markServerUnreachable({"localhost", 20015}); // that isn't the port it answered on
    prober.markServerUnreachable(found[1]);
    EXPECT_EQ(hostsOf(ZT::makePriorityPickStrategy()->orderCandidates(prober.statuses())),
              "localhost 127.0.0.3");
}

TEST(Prober, AsksAllAtOnceAndLetsNoPassesPileUp)
{
    std::array<SilentServer, 20> servers;
    Prober::Settings settings{.servers = {}, .probeIntervalMs = 1};
    for (const SilentServer& server : servers)
        settings.servers.append({"127.0.0.1", server.serverPort()});
    int passes = 0;
    // The options are asked for once per pass, so this function counts passes.
    Prober prober(settings, [&] { return ++passes, usualOptions(); }, {});
    Servers before;
    QObject::connect(&prober, &Prober::statusUpdated, [&](const Servers&, const Servers& old) {
        before = old;
        // Keeps another pass from starting before the results have been checked.
        prober.setProbeInterval(3'600'000);
    });
    prober.start();
    // No server has answered or hung up yet, so this can come true only if the prober connects to
    // all 20 at the same time.
    ASSERT_TRUE(waitFor([&] {
        return std::ranges::none_of(servers, [](auto& server) { return server.peers.isEmpty(); });
    }));
    for (SilentServer& server : servers)
        server.hangUp();
    ASSERT_TRUE(waitFor([&] { return !before.isEmpty(); }));
    // With an interval of 1 ms many passes were due while the first one hung, yet none has
    // started.
    EXPECT_EQ(passes, 1);
    EXPECT_EQ(before.last().status, Server::Unknown);
    EXPECT_EQ(prober.statuses().last().status, Server::Unreachable);
}

TEST(Prober, LeavesNoSocketBehind)
{
    if (!inOwnFolders(Network::Own))
        return;
    TestCa ca;
    replaceCaForClients({ca.certificate("ca_for_clients")});
    const OpenSslServer booster(ca.path("console"), "127.0.0.1", 30004);
    ConnectionOptions options(true);
    // The first server answers on the alternate port 30004; nobody listens for the second. So each
    // pass covers a success and a failure.
    Prober prober({.servers = {{"127.0.0.1", 30000}, {"127.0.0.1", 31000}},
                   .probeIntervalMs = 1,
                   .useAlternatePort = true},
                  [&] { return options; }, {});
    int passes = 0;
    QObject::connect(&prober, &Prober::statusUpdated, [&](const Servers& now) {
        EXPECT_EQ(now[0].status, Server::Reachable);
        // After pass 100 the probing rests, so no socket of a further pass disturbs the count
        // below.
        if (++passes == 100)
            prober.setProbeInterval(3'600'000);
    });
    const int before = openSockets();
    prober.start();
    int renewals = 0;
    ASSERT_TRUE(waitFor(
        [&] {
            // waitFor() evaluates this on each of its turns, so the identity changes between
            // "device" and "server" all the time.
            const char* name = ++renewals % 2 ? "device" : "server"; // also during a pass
            options.sslConfiguration.setLocalCertificate(ca.certificate(name));
            options.sslConfiguration.setPrivateKey(ca.key(name));
            return passes == 100;
        },
        90000));
    EXPECT_EQ(openSockets(), before);
    EXPECT_EQ(Monitoring::Gauge("tcp_active_connections", "number of active connections").value(),
              0);
}

TEST(Prober, EndsThePausesOfPassesThatNobodyWaitsFor)
{
    SilentServer server;
    // After a failed first attempt the pass waits an hour for its second, so neither pass can end
    // by itself and statusUpdated must not come.
    Prober prober({.servers = {{"127.0.0.1", server.serverPort()}},
                   .maxAttempts = 2,
                   .retryPauseMs = 3'600'000},
                  usualOptions, {});
    QObject::connect(&prober, &Prober::statusUpdated, [] { ADD_FAILURE(); });
    const std::string upstream = "127.0.0.1:" + std::to_string(server.serverPort());
    const double before = rejections(upstream);
    for (const int pass : {1, 2}) {
        prober.checkAllServers();
        ASSERT_TRUE(waitFor([&] {
            // Repeated on each turn, because the connection arrives at an unknown moment. The
            // second rejection can come only if the new pass has ended the pause of the first.
            server.hangUp();
            return rejections(upstream) == before + pass;
        }));
    }
}

TEST(Prober, EndsAPassWithoutServers)
{
    // Even with nothing to probe the signal has to come, or whoever waits for the pass would wait
    // for ever.
    Prober prober({}, usualOptions, {});
    EXPECT_TRUE(runPass(prober));
}
