#include "transport/shared_tls_context.h"

#include "transport/ssl_socket.h"
#include "transport/trust/certificates.h"
#include "transport/trust/revocation_store.h"

// QNetworkAccessManager shares contexts by the same two calls; there are no public ones.
#include <QtNetwork/private/qsslsocket_p.h>

#include <openssl/ssl.h>

namespace {

// Reading a stranger's certificates takes far longer than refusing them: with keys made for it, the
// 100 KB that OpenSSL allows would hold the thread for 40 ms. Qt offers no way to set this, so each
// context of a server is changed when OpenSSL has made it. A peer may send all its issuers up to
// the root, and each certificate with an ML-DSA key takes 7.5 KB: there is room for four.
void limitCertificatesOfPeers()
{
    constexpr long kMaxBytes = 32 << 10;
    static const int index = SSL_CTX_get_ex_new_index(
        0, nullptr,
        [](void* created, void*, CRYPTO_EX_DATA*, int, long, void*) {
            auto* const context = static_cast<SSL_CTX*>(created);
            if (SSL_CTX_get_ssl_method(context) == TLS_server_method())
                SSL_CTX_set_max_cert_list(context, kMaxBytes);
        },
        nullptr, nullptr);
    Q_UNUSED(index);
}

} // namespace

void SharedTlsContext::startEncryption(QSslSocket& socket)
{
    const auto identity = serverIdentity();
    const QList<QSslCertificate> clientCas = caForClients();
    if (m_identity != identity || m_clientCas != clientCas) {
        m_identity = identity;
        m_clientCas = clientCas;
        // OpenSSL completes a lone certificate from the CAs, but anew for every handshake and with
        // a check of its signature.
        m_presented = *identity;
        if (identity->chain.size() == 1)
            m_presented.chain = chainWithIssuers(identity->chain.first(), clientCas);
        m_context.reset();
        limitCertificatesOfPeers();
        m_configuration = socket.sslConfiguration();
        m_configuration.setCaCertificates(clientCas);
        m_configuration.setPeerVerifyMode(QSslSocket::VerifyPeer);
        // Before a stranger's signature is checked: with a key that he has made for it, each would
        // hold the thread for ten milliseconds.
        m_configuration.setHandshakeMustInterruptOnError(true);
        // Every connection proves its certificate anew: a resumed one would skip that.
        m_configuration.setSslOption(QSsl::SslOptionDisableSessionTickets, true);
        m_configuration.setSslOption(QSsl::SslOptionDisableSessionSharing, true);
    }
    socket.setSslConfiguration(m_configuration);
    if (m_context)
        QSslSocketPrivate::checkSettingSslContext(&socket, m_context);
    startServerEncryption(socket, m_presented);
    if (!m_context)
        m_context = QSslSocketPrivate::sslContext(&socket);
}
