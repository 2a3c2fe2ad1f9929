#include "peers/key_exchange.h"

#include <openssl/err.h>

#include <stdexcept>

namespace {

// Other kinds of keys can encapsulate too, by weaker means: they are refused.
EvpKeyContextPtr contextFor(EVP_PKEY* key)
{
    if (!key || !EVP_PKEY_is_a(key, "ML-KEM-768")) {
        ERR_raise(ERR_LIB_EVP, EVP_R_DIFFERENT_KEY_TYPES);
        return nullptr;
    }
    return EvpKeyContextPtr(EVP_PKEY_CTX_new_from_pkey(nullptr, key, nullptr));
}

} // namespace

MlKemEncapsulation encapsulateMlKem(EVP_PKEY* peerKemPublicKey, const PrivateKeySigner& signer)
{
    const OpenSslCall call;
    const auto require = [](int result, const char* what) {
        if (result < 1)
            throw std::logic_error(what + OpenSslCall::errorText());
    };
    const EvpKeyContextPtr context = contextFor(peerKemPublicKey);
    require(context ? EVP_PKEY_encapsulate_init(context.get(), nullptr) : 0,
            "ML-KEM encapsulation init failed: ");
    size_t ciphertextSize = 0;
    size_t secretSize = 0;
    require(EVP_PKEY_encapsulate(context.get(), nullptr, &ciphertextSize, nullptr, &secretSize),
            "ML-KEM getting lengths failed: ");
    MlKemEncapsulation result;
    result.ciphertext.resize(static_cast<qsizetype>(ciphertextSize));
    result.sharedSecret.resize(static_cast<qsizetype>(secretSize));
    require(EVP_PKEY_encapsulate(context.get(), bytesOf(result.ciphertext), &ciphertextSize,
                                 bytesOf(result.sharedSecret), &secretSize),
            "ML-KEM encapsulation failed: ");
    result.signature = signData(signer, result.ciphertext);
    return result;
}

QByteArray decapsulateMlKem(EVP_PKEY* ownKemPrivateKey, const PrivateKeySignatureVerifier& peer,
                            const QByteArray& ciphertext, const QByteArray& signature)
{
    if (!peer.verify(ciphertext, signature))
        throw std::runtime_error("ML-KEM failed to check signature of ciphered AES key");
    const OpenSslCall call;
    const EvpKeyContextPtr context = contextFor(ownKemPrivateKey);
    if (!context || EVP_PKEY_decapsulate_init(context.get(), nullptr) < 1)
        throw std::logic_error("ML-KEM decapsulation init failed");
    const auto* wrapped = bytesOf(ciphertext);
    const auto wrappedSize = static_cast<size_t>(ciphertext.size());
    size_t size = 0;
    if (EVP_PKEY_decapsulate(context.get(), nullptr, &size, wrapped, wrappedSize) < 1)
        throw std::logic_error("ML-KEM getting secret length failed");
    QByteArray secret(static_cast<qsizetype>(size), Qt::Uninitialized);
    if (EVP_PKEY_decapsulate(context.get(), bytesOf(secret), &size, wrapped, wrappedSize) <= 0)
        throw std::runtime_error("ML-KEM decapsulation failed (Invalid ciphertext or key)");
    return secret;
}
