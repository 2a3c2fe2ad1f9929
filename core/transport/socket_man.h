// Outgoing connections to a server or a booster, and whose certificates they accept.
#pragma once

#include "transport/ssl_socket.h"

#include <QSslConfiguration>

#include <functional>
#include <memory>

struct ConnectionOptions {
    // Lets the handshake go on by calling ignoreSslErrors.
    using SslErrorHandler = std::function<void(QSslSocket*, const QList<QSslError>&)>;

    explicit ConnectionOptions(bool useSsl, SslErrorHandler sslErrorHandler = {});

    bool useSsl;
    bool quickHandshakeWait = false; // delivers the thread's events once when a second has passed
    bool peerIsBooster = false;      // refused when its certificate is revoked
    // The CAs and the identity. Protocol, ciphers and that the peer is verified are fixed.
    QSslConfiguration sslConfiguration;
    SslErrorHandler sslErrorHandler; // may be empty; sees the first handshake only
    QString name;                    // the caller's own
};

namespace SocketMan {

struct CloseAndDeleteLater {
    void operator()(ZT::SslSocket* socket) const;
};
// A thread without an event loop releases the socket and deletes it itself.
using SocketHolder = std::unique_ptr<ZT::SslSocket, CloseAndDeleteLater>;

// A new connection that lives on the calling thread; empty on failure. Blocks for `connect` and
// `handshake` of the SocketTimes at most. Under TLS 1.3 the peer judges our certificate only
// afterwards: a socket doesn't mean that it was accepted.
// `abortOnFailure`: a socket that failed is deleted at once, not by the event loop.
[[nodiscard]] SocketHolder getSocket(const QString& host, quint16 port,
                                     const ConnectionOptions& options, ZT::SslSocketMode mode,
                                     bool abortOnFailure, QString* errorText = nullptr);

} // namespace SocketMan

// Accepts a certificate that is itself among the socket's CAs, and one for another host name that
// comes from a CA which the operating system doesn't know: the installation's own.
void verifyServerCertificate(QSslSocket* socket, const QList<QSslError>& errors);
// Accepts any host name, since boosters are reached by any address, unless it is revoked.
void verifyBoosterCertificate(QSslSocket* socket, const QList<QSslError>& errors);
