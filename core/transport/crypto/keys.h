// Keys: between Qt's type and OpenSSL's, new ones, and what identifies them.
//
// QSslKey holds RSA, DSA and EC keys. It has no room for ML-DSA and ML-KEM keys: those travel as
// EvpKeyPtr. Nothing here throws unless it says so; what can't be read or written is a null key.
#pragma once

#include "transport/crypto/openssl.h"

#include <QSslKey>

constexpr int kKeyAlgorithmOther = 0;
constexpr int kKeyAlgorithmRsa = 1;
constexpr int kKeyAlgorithmDsa = 2;
constexpr int kKeyAlgorithmEc = 3;
constexpr int kKeyAlgorithmMlDsa = 5;

int keyAlgorithmCode(const EVP_PKEY* key);
int keyAlgorithmCode(const QSslKey& publicKey);

// Unencrypted keys only: a pass phrase is never asked for.
EvpKeyPtr privateKeyFromPem(const QByteArray& pem);
EvpKeyPtr publicKeyFromPem(const QByteArray& pem);
// Throws std::runtime_error.
EvpKeyPtr privateKeyFromDer(const QByteArray& der);

EvpKeyPtr evpPrivateKey(const QSslKey& privateKey);
EvpKeyPtr evpPublicKey(const QSslKey& publicKey);
QSslKey toQSslKey(const EVP_PKEY* privateKey);

QSslKey publicKeyOf(const QSslKey& privateKey);
QByteArray publicKeyDer(const EVP_PKEY* key);
EvpKeyPtr publicOnlyKey(const EVP_PKEY* key);
// SHA-256 of the public half as 64 lower-case hexadecimal digits; empty for a null key.
QByteArray publicKeyFingerprint(const QSslKey& key);

// One key of the context's kind; `setCurve` chooses "prime256v1".
EvpKeyPtr generateKeyPair(EVP_PKEY_CTX* context, bool setCurve);
QSslKey generateEcKey();
EvpKeyPtr generateMlDsaKey();
EvpKeyPtr generateMlKemKey();
