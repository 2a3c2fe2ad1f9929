/*
 * Limits TLS connections to a fixed set of ciphers and tells blocked or pinned certificates from
 * others. The cipher list and the set of blocked digests are each worked out once, on first use,
 * and then shared by all callers. applyTlsCipherList replaces the socket's whole configuration, so
 * it has to come before settings of the socket's own, such as its CA certificates, and before the
 * handshake.
 */
#include "transport/trust/tls_settings.h"

#include "runtime/log.h"

#include <QCryptographicHash>
#include <QSslCipher>
#include <QSslConfiguration>
#include <QSslSocket>

#include <array>

namespace {

constexpr std::array kCipherNames = {
    "ECDHE-ECDSA-AES128-GCM-SHA256", "ECDHE-RSA-AES128-GCM-SHA256",
    "ECDHE-ECDSA-AES256-GCM-SHA384", "ECDHE-RSA-AES256-GCM-SHA384",
    "ECDHE-ECDSA-CHACHA20-POLY1305", "ECDHE-RSA-CHACHA20-POLY1305",
};

// In hexadecimal. None is known yet.
constexpr std::array<const char*, 0> kBlockedDigests = {};

QList<QSslCipher> allowedCiphers()
{
    // Starting from the supported ciphers leaves out names that the TLS library at hand doesn't
    // offer.
    QList<QSslCipher> ciphers = QSslConfiguration::supportedCiphers();
    ciphers.removeIf([](const QSslCipher& cipher) {
        return std::none_of(kCipherNames.begin(), kCipherNames.end(),
                            [&](const char* name) { return cipher.name() == QLatin1String(name); });
    });
    return ciphers;
}

} // namespace

void applyTlsCipherList(QSslSocket& socket)
{
    static const QList<QSslCipher> ciphers = allowedCiphers();
    QSslConfiguration configuration = QSslConfiguration::defaultConfiguration();
    configuration.setProtocol(QSsl::TlsV1_2OrLater);
    configuration.setCiphers(ciphers);
    socket.setSslConfiguration(configuration);
}

const QSet<QByteArray>& blockedCertificateDigests()
{
    static const QSet<QByteArray> digests = [] {
        QSet<QByteArray> decoded;
        for (const char* digest : kBlockedDigests)
            decoded.insert(QByteArray::fromHex(digest));
        return decoded;
    }();
    return digests;
}

bool isBlockedCertificate(const QSslCertificate& certificate, const QSet<QByteArray>& blocked)
{
    // The test for an empty set comes first, so that no certificate is hashed while nothing is
    // blocked.
    return !blocked.isEmpty() && blocked.contains(certificate.digest(QCryptographicHash::Sha256));
}

QList<QSslCertificate> removeBlockedCertificates(const QList<QSslCertificate>& certificates,
                                                 const QSet<QByteArray>& blocked)
{
    QList<QSslCertificate> allowed = certificates;
    allowed.removeIf([&](const QSslCertificate& certificate) {
        return isBlockedCertificate(certificate, blocked);
    });
    return allowed;
}

void handlePinnedCertificateSslErrors(QSslSocket& socket, const QList<QSslError>& errors)
{
    // Whole certificates are compared: one that was merely issued by a CA in the list doesn't
    // match. The list must therefore hold just the pinned certificate.
    if (socket.sslConfiguration().caCertificates().contains(socket.peerCertificate())) {
        socket.ignoreSslErrors();
        return;
    }
    for (const QSslError& error : errors)
        logMessage(kLogFatal, "SSL Error %1", error.errorString());
}
