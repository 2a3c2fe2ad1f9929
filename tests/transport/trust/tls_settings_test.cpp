/*
 * Tests the TLS rules for outgoing connections against a real server: accepted protocols and
 * ciphers, the pinned certificate and the list of blocked certificates. Connection starts the
 * openssl program on a free port and offers a QSslSocket; a test configures that socket first and
 * then calls encrypts(), which performs the handshake and reports whether it succeeded.
 */
#include "transport/trust/tls_settings.h"

#include "support/test_ca.h"
#include "support/wait_for.h"

#include <QCryptographicHash>
#include <QProcess>
#include <QSslConfiguration>
#include <QSslSocket>
#include <QTcpServer>

#include <gtest/gtest.h>

namespace {

// An `openssl s_server` with the certificate, and a socket that connects to it.
class Connection {
public:
    Connection(const TestCa& ca, const QString& certificate, const QStringList& options = {})
    {
        // Listening without a port number lets the system choose a free one. It is closed again so
        // that the server process can take it.
        QTcpServer freePort;
        freePort.listen(QHostAddress::LocalHost);
        port = freePort.serverPort();
        freePort.close();
        server.start("openssl",
                     QStringList{"s_server", "-accept", QString("127.0.0.1:%1").arg(port), "-cert",
                                 ca.path(certificate + ".crt"), "-key",
                                 ca.path(certificate + ".key")} +
                         options);
        // The process needs a moment before it listens, so plain TCP connections are tried until
        // one succeeds.
        EXPECT_TRUE(waitFor([this] {
            QTcpSocket probe;
            probe.connectToHost(QHostAddress::LocalHost, port);
            return probe.waitForConnected(100);
        }));
    }

    ~Connection()
    {
        // s_server runs until it is stopped; waiting afterwards lets the process end before its
        // QProcess goes.
        server.kill();
        server.waitForFinished();
    }

    bool encrypts()
    {
        socket.connectToHostEncrypted("127.0.0.1", port);
        return socket.waitForEncrypted(10000);
    }

    QSslSocket socket;

private:
    QProcess server;
    quint16 port = 0;
};

} // namespace

TEST(TlsSettings, OldProtocolsAndCiphersWithoutForwardSecrecyFail)
{
    TestCa ca;
    // The cipher names below call for a certificate with an RSA key.
    ca.run({"issue", "rsa", "--key", "rsa"});
    // The refused TLS 1.2 ciphers differ in their reason: the first exchanges keys with plain RSA,
    // without forward secrecy, the second has ECDHE but uses CBC instead of GCM. SECLEVEL=0 makes
    // the server willing to speak TLS 1.1, so that the refusal comes from the client.
    const struct {
        QStringList options;
        bool expected;
    } cases[] = {
        {{}, true},
        {{"-tls1_2"}, true},
        {{"-tls1_2", "-cipher", "ECDHE-RSA-AES256-GCM-SHA384"}, true},
        {{"-tls1_2", "-cipher", "AES256-GCM-SHA384"}, false},
        {{"-tls1_2", "-cipher", "ECDHE-RSA-AES256-SHA384"}, false},
        {{"-tls1_1", "-cipher", "ALL:@SECLEVEL=0"}, false},
    };
    for (const auto& c : cases) {
        Connection connection(ca, "rsa", c.options);
        applyTlsCipherList(connection.socket);
        // Certificate errors must not affect the result, which is to depend on protocol and cipher
        // alone.
        connection.socket.setPeerVerifyMode(QSslSocket::VerifyNone);
        EXPECT_EQ(connection.encrypts(), c.expected) << c.options.join(' ').toStdString();
    }
}

TEST(TlsSettings, PinnedConnectionAcceptsExactlyItsCertificate)
{
    const TestCa ca;
    for (const char* presented : {"device", "console"}) {
        Connection connection(ca, presented);
        QSslSocket& socket = connection.socket;
        QSslConfiguration configuration = QSslConfiguration::defaultConfiguration();
        configuration.setCaCertificates({ca.certificate("device")});
        configuration.setPeerVerifyMode(QSslSocket::AutoVerifyPeer);
        socket.setSslConfiguration(configuration);
        // Without a context object the lambda is called directly during the handshake, the only
        // time at which errors can still be ignored.
        QObject::connect(&socket, &QSslSocket::sslErrors, [&](const QList<QSslError>& errors) {
            handlePinnedCertificateSslErrors(socket, errors);
        });
        EXPECT_EQ(connection.encrypts(), QLatin1String(presented) == QLatin1String("device"));
    }
}

TEST(TlsSettings, BlockedCertificatesAreLeftOut)
{
    const TestCa ca;
    const QList all{ca.certificate("ca_for_clients"), ca.certificate("device"),
                    ca.certificate("console")};
    // Blocked certificates are given by their SHA-256 digest; the others keep their order.
    EXPECT_EQ(removeBlockedCertificates(all, {all[1].digest(QCryptographicHash::Sha256)}),
              QList({all[0], all[2]}));
    EXPECT_EQ(removeBlockedCertificates(all), all);
}
