// A key agreement that holds against quantum computers: ML-KEM-768, its ciphertext signed by the
// sender's key.
#pragma once

#include "transport/crypto/openssl.h"
#include "transport/crypto/signatures.h"

struct MlKemEncapsulation {
    QByteArray sharedSecret;
    QByteArray ciphertext;
    QByteArray signature; // over the ciphertext
};

// Throws std::logic_error.
MlKemEncapsulation encapsulateMlKem(EVP_PKEY* peerKemPublicKey, const PrivateKeySigner& signer);

// The shared secret. Nothing is decapsulated before the signature has been checked. Throws
// std::runtime_error for a bad signature or ciphertext, std::logic_error for a key that can't do
// it.
QByteArray decapsulateMlKem(EVP_PKEY* ownKemPrivateKey, const PrivateKeySignatureVerifier& peer,
                            const QByteArray& ciphertext, const QByteArray& signature);
