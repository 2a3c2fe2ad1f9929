// Signing and checking with one key many times. Any number of threads may share one object: each
// use works on a copy of a context that is set up once.
//
// SHA-256 with the key's own scheme (ECDSA, RSA with PKCS#1 v1.5), or ML-DSA, which hashes by
// itself.
#pragma once

#include "transport/crypto/openssl.h"

class QSslKey;

class PrivateKeySigner {
public:
    // Throw std::logic_error when the key can't sign.
    explicit PrivateKeySigner(const QByteArray& privateKeyPem);
    explicit PrivateKeySigner(EVP_PKEY* privateKey);

private:
    friend QByteArray signData(const PrivateKeySigner& signer, const QByteArray& data);
    DigestContextPtr m_context;
};

// Throws std::logic_error.
QByteArray signData(const PrivateKeySigner& signer, const QByteArray& data);

class PrivateKeySignatureVerifier {
public:
    // Throw std::logic_error when the key can't verify.
    explicit PrivateKeySignatureVerifier(const QSslKey& publicKey);
    explicit PrivateKeySignatureVerifier(EVP_PKEY* publicKey);

    bool verify(const QByteArray& data, const QByteArray& signature) const;

private:
    DigestContextPtr m_context;
};
