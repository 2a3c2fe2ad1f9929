// What the handshakes of one thread's accepted connections have in common: the server's identity
// and the CAs of its clients, prepared once instead of for every connection, which would double the
// cost of a new one.
#pragma once

#include "transport/trust/server_identity.h"

#include <QSslConfiguration>

#include <memory>

class QSslContext;
class QSslSocket;

class SharedTlsContext {
public:
    // Begins the server's side of the handshake, with the identity and the CAs of this moment. The
    // peer must present a certificate of such a CA.
    void startEncryption(QSslSocket& socket);

private:
    std::shared_ptr<const ServerIdentity> m_identity;
    QList<QSslCertificate> m_clientCas;
    ServerIdentity m_presented; // m_identity with its whole chain
    QSslConfiguration m_configuration;
    std::shared_ptr<QSslContext> m_context;
};
