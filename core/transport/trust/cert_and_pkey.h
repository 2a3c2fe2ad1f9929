// An identity: a certificate, the certificates that issued it, and its private key. A value; any
// part may be missing. Nothing throws: what can't be read is null or empty.
#pragma once

#include <QList>
#include <QSslCertificate>
#include <QSslKey>
#include <QUrl>

class CertAndPKey {
public:
    CertAndPKey() = default;
    // `chain` starts with the issuer of `certificate` and never contains the certificate itself.
    CertAndPKey(QSslCertificate certificate, QList<QSslCertificate> chain, QSslKey key);

    // PEM certificates (the first one is the certificate, the others its chain) or one in DER.
    static CertAndPKey fromData(const QByteArray& bytes);
    static CertAndPKey fromPkcs12(const QByteArray& bundle, const QString& password,
                                  bool* badPassword = nullptr);
    static CertAndPKey fromPkcs12File(const QString& path, const QString& password,
                                      bool* badPassword = nullptr);

    QSslCertificate certificate() const { return m_certificate; }
    QList<QSslCertificate> chain() const { return m_chain; }
    QSslKey key() const { return m_key; }
    // Whether the pair was read whole from a PKCS#12 bundle.
    bool isFullyLoaded() const { return m_loadState == kLoadedFromBundle; }

    // The certificate, then its chain.
    QList<QSslCertificate> fullChain() const;
    QByteArray certificateChainPem() const;
    // Appends the certificate (PEM or DER) when it issued the last one; otherwise changes nothing.
    bool addIssuerCertificate(const QByteArray& bytes);

    bool keyMatchesCertificate() const;
    // Only "prime256v1" serves every peer; another curve is logged.
    bool isKeyOnExpectedCurve() const;

    // Where the issuer of the chain's last certificate can be downloaded.
    QUrl caIssuersUrl() const;
    // Where the revocation list for this certificate is published: the first HTTP address.
    QUrl crlDistributionPointUrl() const;

private:
    static constexpr quint32 kLoadedFromBundle = 3;

    QSslCertificate lastCertificate() const;

    QSslCertificate m_certificate;
    QList<QSslCertificate> m_chain;
    QSslKey m_key;
    quint32 m_loadState = 0;
};
