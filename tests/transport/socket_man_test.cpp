/*
 * Opens connections with SocketMan::getSocket() to servers that use certificates from a test CA,
 * and checks which are accepted, refused or given up. refusal() turns an attempt into its error
 * text, so an empty string means success. The certificate tests run one server at a time on the
 * same port, which must be gone before the next starts. Between them they cover name and chain
 * errors, revocation, options that try to loosen the rules, and a peer that never answers.
 */
#include "transport/socket_man.h"

#include "runtime/metrics.h"
#include "support/captured_log.h"
#include "support/made_up_machine.h"
#include "support/openssl_server.h"
#include "support/tls_server.h"
#include "transport/trust/revocation_store.h"

#include <QSslCipher>
#include <QTcpServer>

namespace {

constexpr quint16 kPort = 20017;

// Why there is no connection; empty when there is one.
QString refusal(const ConnectionOptions& options, quint16 port = kPort)
{
    QString error;
    const auto socket =
        SocketMan::getSocket("127.0.0.1", port, options, ZT::SslSocketMode::Usual, true, &error);
    // An error text must be there exactly when the socket isn't, or callers relying on one of the
    // two would be misled.
    EXPECT_EQ(socket == nullptr, !error.isEmpty());
    EXPECT_TRUE(!socket || socket->isEncrypted() == options.useSsl);
    return error;
}

ConnectionOptions trusting(const QList<QSslCertificate>& authorities,
                           const ConnectionOptions::SslErrorHandler& handler)
{
    ConnectionOptions options(true, handler);
    // Replaces the configuration's list of authorities, so just the given ones count.
    options.sslConfiguration.setCaCertificates(authorities);
    return options;
}

} // namespace

TEST(SocketMan, ForgivesAServersWrongNameOnlyUnderTheInstallationsCa)
{
    if (!inOwnFolders(Network::Own))
        return;
    const MadeUpMachine machine;
    // Hides the machine's own authorities; the system folder will contain only the "public" one
    // made below.
    machine.mountEmptyFolder("/etc/ssl/certs");
    TestCa ca;
    ca.run({"ca", "public"});
    ca.run({"issue", "public-right", "--ca", "public", "--san", "IP:127.0.0.1"});
    ca.run({"issue", "public-wrong", "--ca", "public", "--san", "DNS:example.org"});
    ca.run({"issue", "expired", "--days", "0"});
    machine.write("/etc/ssl/certs/public.pem", ca.read("public.crt"));
    const QList both{ca.certificate("ca_for_clients"), ca.certificate("public")};
    const struct {
        // The certificate to present, what the client trusts, the expected outcome and extra
        // server options. "device" has the wrong name but comes from the installation's CA and
        // passes; "public-wrong" doesn't, even when the server sends that CA's certificate along.
        // "expired" passes only where it is itself the trusted certificate.
        const char* server;
        QList<QSslCertificate> trusted;
        bool isAccepted;
        QStringList options = {};
    } cases[] = {
        {"server", both, true},
        {"public-right", both, true},
        {"device", both, true},
        {"expired", {ca.certificate("expired")}, true}, // pinned
        {"public-wrong", both, false},
        {"public-wrong", both, false, {"-cert_chain", ca.path("ca_for_clients.crt")}},
        {"expired", both, false},
        {"server", {ca.certificate("public")}, false},
    };
    const Monitoring::Counter refusals("connection_error_total",
                                       "error while creating socket connection",
                                       {{"peer_address", ""}, {"host_name", ""}, {"error", ""}});
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &row - cases);
        // Lives for one row, so the port is free again for the next.
        const OpenSslServer server(ca.path(row.server), "127.0.0.1", kPort, row.options);
        // The counter keeps growing over the rows, so each row looks at the difference: one for a
        // refusal, none for a success.
        const double before = refusals.value();
        EXPECT_EQ(refusal(trusting(row.trusted, verifyServerCertificate)).isEmpty(),
                  row.isAccepted);
        EXPECT_EQ(refusals.value() - before, row.isAccepted ? 0 : 1);
    }
}

TEST(SocketMan, RefusesARevokedBoosterUnderAnyName)
{
    if (!inOwnFolders(Network::Own))
        return;
    TestCa ca;
    ca.run({"issue", "expired", "--days", "0"});
    ca.run({"revoke", "server"});
    ca.run({"revoke", "console"});
    // Set before the CA is, so that a revocation list wanted for it comes from here and already
    // contains both revoked certificates.
    setCrlDownload([&](const QUrl&) { return CrlAnswer{ca.read("ca_for_clients.crl"), {}}; });
    updateCaForClientsIfChanged({ca.certificate("ca_for_clients")});
    ConnectionOptions options = trusting(caForClients(), verifyBoosterCertificate);
    options.peerIsBooster = true;
    const CapturedLog log;
    // "device" passes despite its name, while the revoked "server" fails although its name fits.
    // "expired" fails for another reason, so the log has two messages about revocation for three
    // refusals.
    const std::pair<const char*, bool> cases[] = {
        {"nats_bus", true}, {"device", true},   {"server", false},
        {"console", false}, {"expired", false},
    };
    for (const auto& [name, isAccepted] : cases) {
        const OpenSslServer booster(ca.path(name), "127.0.0.1", kPort);
        EXPECT_EQ(refusal(options).isEmpty(), isAccepted) << name;
    }
    EXPECT_EQ(log.count("is in CRL, connection will be dropped"), 2);
}

TEST(SocketMan, OptionsWeakenNeitherCiphersNorVerification)
{
    if (!inOwnFolders(Network::Own))
        return;
    TestCa ca;
    ConnectionOptions options = trusting({ca.certificate("ca_for_clients")}, {});
    // Asks for every cipher the library supports and for no verification; the refusals below show
    // that neither request is honoured.
    options.sslConfiguration.setCiphers(QSslConfiguration::supportedCiphers());
    options.sslConfiguration.setPeerVerifyMode(QSslSocket::VerifyNone);
    const auto connects = [&](const char* name, const char* cipher) {
        // The option selects ciphers only up to TLS 1.2. With 1.3 allowed, the two sides could
        // agree on a different one.
        const OpenSslServer server(ca.path(name), "127.0.0.1", kPort,
                                   {"-tls1_2", "-cipher", cipher});
        return refusal(options).isEmpty();
    };
    // Shows that the setup works. The next line changes only the cipher, to one without GCM, and
    // the last only the certificate, to one with the wrong name.
    EXPECT_TRUE(connects("server", "ECDHE-ECDSA-AES128-GCM-SHA256"));
    EXPECT_FALSE(connects("server", "ECDHE-ECDSA-AES128-SHA256"));
    EXPECT_FALSE(connects("device", "ECDHE-ECDSA-AES128-GCM-SHA256"));
}

TEST(SocketMan, GivesUpASilentPeerAndKeepsNoSocket)
{
    // The setting is shared by the whole process; the guard restores it for later tests.
    const QScopedValueRollback shortWait(ZT::socketTimes().handshake, 100);
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    const quint16 port = silent.serverPort();
    // The kernel still completes TCP connections from its queue, but nobody answers the TLS
    // handshake. So the two encrypted attempts run out of time and the plain one succeeds.
    silent.pauseAccepting();
    // Counted after the listener is open, so any increase at the end comes from the three
    // attempts.
    const int before = openSockets();
    ConnectionOptions options(true);
    EXPECT_NE(refusal(options, port), "");
    options.quickHandshakeWait = true;
    EXPECT_NE(refusal(options, port), "");
    EXPECT_EQ(refusal(ConnectionOptions(false), port), "");
    EXPECT_EQ(openSockets(), before);
}
