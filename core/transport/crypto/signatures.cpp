/*
 * Signs and verifies by copying a prepared context for each use. The constructors bind key and
 * digest to m_context once, and after that it serves as a template that is only read. signData and
 * verify run the one-shot OpenSSL functions on a copy, which would otherwise be used up.
 */
#include "transport/crypto/signatures.h"

#include "transport/crypto/keys.h"

#include <stdexcept>

namespace {

// Room for the longest signature expected: ML-DSA-87 needs 4627 bytes, RSA with 4096 bits 512. A
// longer one makes EVP_DigestSign fail.
constexpr size_t kMaxSignatureSize = 8192;

const EVP_MD* digestFor(const EVP_PKEY* key)
{
    // A null digest tells OpenSSL that the algorithm takes the message itself.
    return keyAlgorithmCode(key) == kKeyAlgorithmMlDsa ? nullptr
                                                       : CryptoContext::instance().sha256();
}

DigestContextPtr copyOf(const DigestContextPtr& context)
{
    DigestContextPtr copy(EVP_MD_CTX_new());
    return copy && EVP_MD_CTX_copy_ex(copy.get(), context.get()) ? std::move(copy) : nullptr;
}

} // namespace

// The temporary key may go once the other constructor is done, since the context holds its own
// reference. PEM that can't be read arrives there as null and throws.
PrivateKeySigner::PrivateKeySigner(const QByteArray& privateKeyPem)
    : PrivateKeySigner(privateKeyFromPem(privateKeyPem).get())
{}

PrivateKeySigner::PrivateKeySigner(EVP_PKEY* privateKey) : m_context(EVP_MD_CTX_new())
{
    const OpenSslCall call;
    if (!privateKey || !m_context ||
        EVP_DigestSignInit(m_context.get(), nullptr, digestFor(privateKey), nullptr, privateKey) !=
            1)
        throw std::logic_error("PrivateKeySigner private key could not be loaded");
}

QByteArray signData(const PrivateKeySigner& signer, const QByteArray& data)
{
    const OpenSslCall call;
    const DigestContextPtr context = copyOf(signer.m_context);
    unsigned char signature[kMaxSignatureSize];
    // Holds the room at first, then the true length, which for ECDSA varies between signatures.
    size_t size = sizeof signature;
    if (!context || EVP_DigestSign(context.get(), signature, &size, bytesOf(data),
                                   static_cast<size_t>(data.size())) != 1)
        throw std::logic_error("Failed to sign data with private key " + OpenSslCall::errorText());
    return {reinterpret_cast<const char*>(signature), static_cast<qsizetype>(size)};
}

PrivateKeySignatureVerifier::PrivateKeySignatureVerifier(const QSslKey& publicKey)
    : PrivateKeySignatureVerifier(evpPublicKey(publicKey).get())
{}

PrivateKeySignatureVerifier::PrivateKeySignatureVerifier(EVP_PKEY* publicKey)
    : m_context(EVP_MD_CTX_new())
{
    const OpenSslCall call;
    if (!publicKey || !m_context ||
        EVP_DigestVerifyInit(m_context.get(), nullptr, digestFor(publicKey), nullptr, publicKey) !=
            1)
        throw std::logic_error("PrivateKeySignatureVerifier public key could not be loaded");
}

bool PrivateKeySignatureVerifier::verify(const QByteArray& data, const QByteArray& signature) const
{
    const OpenSslCall call;
    const DigestContextPtr context = copyOf(m_context);
    // EVP_DigestVerify returns 0 for a wrong signature and may return a negative number for a
    // malformed one, so anything but 1 counts as false.
    return context && EVP_DigestVerify(context.get(), bytesOf(signature),
                                       static_cast<size_t>(signature.size()), bytesOf(data),
                                       static_cast<size_t>(data.size())) == 1;
}
