/*
 * Opens outgoing connections in blocking steps and decides which certificate errors a handshake
 * may survive. getSocket sets up TLS, then establish connects, waits for the handshake and looks
 * at a booster's revocation; a failure comes back as text and becomes an empty holder. The two
 * verify functions fit ConnectionOptions::SslErrorHandler: as such they run inside the sslErrors
 * signal, and let the handshake go on only by calling ignoreSslErrors.
 */
#include "transport/socket_man.h"

#include "runtime/log.h"
#include "runtime/metrics.h"
#include "transport/trust/certificates.h"
#include "transport/trust/revocation_store.h"

#include <QCoreApplication>
#include <QSet>
#include <QSslCipher>

#include <algorithm>

namespace {

constexpr int kQuickHandshakeMs = 1000;

bool isHostNameMismatch(const QSslError& error)
{
    return error.error() == QSslError::HostNameMismatch;
}

// True obliges the caller to give up the connection; this only looks and logs. A serial number
// 01:a2:ff is logged as 0x01a2ff.
bool refuseIfRevoked(const QSslCertificate& peer)
{
    if (!isCertificateRevoked(peer))
        return false;
    logMessage(kLogFatal, "serial number 0x%1 is in CRL, connection will be dropped",
               peer.serialNumber().replace(":", ""));
    return true;
}

// Anybody can get a certificate from a public CA. The peer chooses what it sends, so the last
// certificate of its chain proves nothing: the chain is verified again, without those CAs.
bool isIssuedByOwnCa(const QSslSocket& socket)
{
    const QList<QSslCertificate> system = QSslConfiguration::systemCaCertificates();
    const QSet<QSslCertificate> publicCas(system.begin(), system.end());
    QList<QSslCertificate> ownCas = socket.sslConfiguration().caCertificates();
    // A CA in both lists counts as public: from the socket's A, B and C, with A and B also known
    // to the system, only C is left to vouch for the peer.
    ownCas.removeIf([&](const QSslCertificate& ca) { return publicCas.contains(ca); });
    return isServerChainTrustedBy(socket.peerCertificateChain(), ownCas);
}

void configureTls(ZT::SslSocket& socket, const ConnectionOptions& options)
{
    QSslConfiguration tls = options.sslConfiguration;
    // setSslConfiguration replaces everything at once, so the ciphers that the socket's
    // constructor has applied are read back first, or the caller's list would win.
    tls.setProtocol(socket.protocol());
    tls.setCiphers(socket.sslConfiguration().ciphers());
    tls.setPeerVerifyMode(QSslSocket::VerifyPeer);
    socket.setSslConfiguration(tls);
    if (!options.sslErrorHandler)
        return;
    // The handler is copied, so the options needn't outlive this call. It runs directly inside the
    // signal, where ignoreSslErrors still takes effect.
    const auto handling =
        QObject::connect(&socket, &QSslSocket::sslErrors, &socket,
                         [&socket, handler = options.sslErrorHandler](
                             const QList<QSslError>& errors) { handler(&socket, errors); });
    QObject::connect(&socket, &QSslSocket::encrypted, &socket,
                     [handling] { QObject::disconnect(handling); });
}

bool waitForHandshake(ZT::SslSocket& socket, bool quickFirst)
{
    if (quickFirst && !socket.waitForEncrypted(kQuickHandshakeMs))
        QCoreApplication::processEvents();
    // waitForEncrypted returns false on a socket that is encrypted already, hence the question
    // first. A handshake of 300 ms ends in the quick wait; one of 1500 ms outlasts it, has the
    // thread's events delivered once and ends in the second wait.
    return socket.isEncrypted() || (socket.state() == QAbstractSocket::ConnectedState &&
                                    socket.waitForEncrypted(ZT::socketTimes().handshake));
}

// What went wrong; null when the connection stands.
QString establish(ZT::SslSocket& socket, const QString& host, quint16 port,
                  const ConnectionOptions& options)
{
    logMessage(kLogTrace, "Attempting to connect to server - %1:%2", host, port);
    if (options.useSsl)
        socket.connectToHostEncrypted(host, port);
    else
        socket.connectToHost(host, port);
    if (!socket.waitForConnected(ZT::socketTimes().connect) ||
        (options.useSsl && !waitForHandshake(socket, options.quickHandshakeWait)))
        return socket.errorString();
    // No handler is asked about a certificate that has no other fault.
    if (options.peerIsBooster && refuseIfRevoked(socket.peerCertificate()))
        return QSslError(QSslError::CertificateRevoked).errorString();
    return {};
}

} // namespace

ConnectionOptions::ConnectionOptions(bool useSsl, SslErrorHandler sslErrorHandler)
    : useSsl(useSsl),
      sslConfiguration(useSsl ? QSslConfiguration::defaultConfiguration() : QSslConfiguration()),
      sslErrorHandler(std::move(sslErrorHandler))
{}

void SocketMan::CloseAndDeleteLater::operator()(ZT::SslSocket* socket) const
{
    // Deletion is deferred, so the holder may be released even inside one of the socket's own
    // signals.
    socket->close();
    socket->deleteLater();
}

SocketMan::SocketHolder SocketMan::getSocket(const QString& host, quint16 port,
                                             const ConnectionOptions& options,
                                             ZT::SslSocketMode mode, bool abortOnFailure,
                                             QString* errorText)
{
    // Not accepted, and kept after a timeout: otherwise the socket would delete itself on
    // connectionTimeout while the holder still owns it.
    SocketHolder socket(new ZT::SslSocket(mode, false, true));
    if (options.useSsl)
        configureTls(*socket, options);
    const QString error = establish(*socket, host, port, options);
    if (error.isNull()) {
        logMessage(kLogTrace, "SocketMan::getSocket() pSocket->socketDescriptor(): %1",
                   socket->socketDescriptor());
        return socket;
    }
    logMessage(kLogDebug, "SocketMan::getSocket(). Unable to connect to server - %1:%2 - %3", host,
               port, error);
    if (errorText)
        *errorText = error;
    // Taken from the holder, whose deleter would wait for the event loop; the plain pointer
    // deletes at the end of this statement.
    if (abortOnFailure)
        std::unique_ptr<ZT::SslSocket>(socket.release())->abort();
    return {};
}

void verifyServerCertificate(QSslSocket* socket, const QList<QSslError>& errors)
{
    // An exact match with a listed certificate outweighs whatever errors were found.
    if (socket->sslConfiguration().caCertificates().contains(socket->peerCertificate()))
        return socket->ignoreSslErrors();
    // A mismatch together with an expired certificate makes two errors and is refused. The chain
    // is verified last, as the costliest test.
    if (errors.size() == 1 && isHostNameMismatch(errors.first()) && isIssuedByOwnCa(*socket)) {
        logMessage(kLogTrace,
                   "The ztxserver certificate is for a host name not matching the configuration "
                   "(%1). Ignoring Error.",
                   socket->peerName());
        return socket->ignoreSslErrors();
    }
    for (const QSslError& error : errors)
        logMessage(kLogFatal, "SSL Error connecting to ztxserver %1", error.errorString());
    Monitoring::Counter("connection_error_total", "error while creating socket connection",
                        {{"peer_address", ""}, {"host_name", ""}, {"error", ""}})
        .increment();
}

void verifyBoosterCertificate(QSslSocket* socket, const QList<QSslError>& errors)
{
    // Comes before any leniency. establish repeats the look, because this handler runs only when
    // there are errors.
    if (refuseIfRevoked(socket->peerCertificate()))
        return;
    if (std::ranges::all_of(errors, isHostNameMismatch))
        return socket->ignoreSslErrors();
    for (const QSslError& error : errors)
        logMessage(kLogFatal, "SSL Error connecting to booster %1: %2",
                   socket->peerAddress().toString(), error.errorString());
}
