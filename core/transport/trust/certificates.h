// Questions about single certificates, signing requests, and the REST clients' pinned certificate.
// The questions answer false, 0 or null for input that can't be read; nothing throws.
#pragma once

#include "transport/crypto/openssl.h"

#include <QHashFunctions>
#include <QSslCertificate>

class QIODevice;

// Which certificate, as its CA and that CA's revocation list name it. Serial numbers have up to 20
// bytes, and two CAs may issue the same one: whoever judges a peer compares these.
struct CertificateId {
    QByteArray issuer; // independent of the name's encoding, letter case and spacing
    QByteArray serial; // hexadecimal digits; empty where there is no serial number, or 0

    CertificateId() = default;
    explicit CertificateId(const QSslCertificate& certificate);
    CertificateId(const X509_NAME* issuer, const ASN1_INTEGER* serial);

    bool isNull() const { return serial.isEmpty(); }
    friend bool operator==(const CertificateId&, const CertificateId&) = default;
};

inline size_t qHash(const CertificateId& id, size_t seed = 0)
{
    return qHashMulti(seed, id.issuer, id.serial);
}

// The short form that message headers and the database carry. 0 stands for a serial number that
// doesn't fit into 63 bits: it never identifies a certificate.
qint64 serialNumberToInt64(const QSslCertificate& certificate);
qint64 serialNumberToInt64(const X509* certificate);
QString firstCommonName(const X509* certificate); // of its subject; empty without one

X509Ptr certificateFromPem(const QByteArray& pem);
// Shared with `certificate` and its copies: for reading only.
X509Ptr evpCertificate(const QSslCertificate& certificate);

// The certificate, then its issuer and that one's, as far as `authorities` has them.
QList<QSslCertificate> chainWithIssuers(const QSslCertificate& certificate,
                                        const QList<QSslCertificate>& authorities);
// Whether what a server has sent, its own certificate first, leads to a root among `authorities`.
bool isServerChainTrustedBy(const QList<QSslCertificate>& chain,
                            const QList<QSslCertificate>& authorities);

bool isCaCertificate(const QSslCertificate& certificate);
bool isCertificateSignedBy(const QByteArray& certificatePem, const QSslCertificate& issuer);
bool isUsableCertificatePem(const QByteArray& bytes);
bool hasSubjectAlternativeNames(const QSslCertificate& certificate);

// The names under which boosters and clients know the message bus: the settings "booster_hostname"
// and "client_hostname" of the group "NATS", read once a process.
const QStringList& natsCertificateHostNames();
const QString& boosterHostName();
// Whether one of the certificate's DNS names is among them, letter for letter, or it has none at
// all.
bool certificateNamesServiceHost(const QSslCertificate& certificate);

// A PEM signing request for "CN = commonName"; empty when the key can't be read or the request not
// be made.
QByteArray createCsrPem(const QString& commonName, const QByteArray& privateKeyPem);
// The same with a new P-256 key, which is written to `keyOutput` first; empty when that fails.
QByteArray generateKeyAndCsr(const QString& commonName, QIODevice& keyOutput);

// Null until set; then the only certificate that the REST clients accept from their server.
QSslCertificate pinnedRestCertificate();
void setPinnedRestCertificate(const QSslCertificate& certificate);
