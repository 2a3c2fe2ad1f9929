// A device's three files: its key, its certificate and the CAs for clients.
//
// Each is written beside its place and then renamed: a failure, which is logged, leaves what was
// there. Nobody but the owner can ever read a key file. What is missing or damaged reads as null.
//
// A new key lies beside the old one from before the service hears of it until its certificate is in
// place, so that a crash at any moment leaves the device with a pair that fits.
#pragma once

#include "transport/trust/cert_and_pkey.h"

class CertificateFiles {
public:
    CertificateFiles(const QString& folder, const QString& keyFileName,
                     const QString& certificateFileName);

    const QString keyPath;
    const QString certificatePath;
    const QString caPath;

    // Where it doesn't fit the certificate and the one that waits does, that one takes its place.
    QSslKey key() const;
    // The key for the next renewal: the one that waits, or a new one. Null when it can't be saved.
    QSslKey nextKey() const;
    QSslCertificate certificate() const;

    [[nodiscard]] bool writeKey(const QByteArray& pem) const;
    [[nodiscard]] bool writeCertificate(const QByteArray& pem) const;
    [[nodiscard]] bool writeCa(const QByteArray& pem) const;
    // Both or neither.
    [[nodiscard]] bool writePair(const QByteArray& keyPem, const QByteArray& certificatePem) const;

    // For the key of the key file, which is made when there is none. Empty on failure.
    QByteArray signingRequest(const QString& commonName) const;
};
