/*
 * Converts keys between PEM, DER, QSslKey and EVP_PKEY, and creates new ones. The conversions go
 * through serialized bytes, so their result is an independent key and the source stays with its
 * owner. QSslKey is rebuilt from PEM plus the number from keyAlgorithmCode, and the generators go
 * through generateKeyPair.
 */
#include "transport/crypto/keys.h"

#include <QCryptographicHash>

#include <openssl/pem.h>

#include <cstring>
#include <stdexcept>

namespace {

EvpKeyPtr publicKeyFromDer(const QByteArray& der)
{
    // d2i_PUBKEY moves the pointer it is given, so it gets a local one. The functions that call
    // this have an OpenSslCall open already.
    const unsigned char* bytes = bytesOf(der);
    return EvpKeyPtr(d2i_PUBKEY(nullptr, &bytes, der.size()));
}

EvpKeyPtr generateKey(const char* algorithm, bool setCurve = false)
{
    const OpenSslCall call;
    const EvpKeyContextPtr context(EVP_PKEY_CTX_new_from_name(nullptr, algorithm, nullptr));
    return generateKeyPair(context.get(), setCurve);
}

} // namespace

int keyAlgorithmCode(const EVP_PKEY* key)
{
    if (!key)
        return kKeyAlgorithmOther;
    switch (EVP_PKEY_get_base_id(key)) {
    case EVP_PKEY_RSA:
        return kKeyAlgorithmRsa;
    case EVP_PKEY_DSA:
        return kKeyAlgorithmDsa;
    case EVP_PKEY_EC:
        return kKeyAlgorithmEc;
    }
    const char* name = EVP_PKEY_get0_type_name(key);
    // The first 7 characters decide: "ML-DSA-87" counts as ML-DSA, while "ML-KEM-768" ends as
    // kKeyAlgorithmOther.
    return name && strncmp(name, "ML-DSA-", 7) == 0 ? kKeyAlgorithmMlDsa : kKeyAlgorithmOther;
}

int keyAlgorithmCode(const QSslKey& publicKey)
{
    return keyAlgorithmCode(evpPublicKey(publicKey).get());
}

EvpKeyPtr privateKeyFromPem(const QByteArray& pem)
{
    const OpenSslCall call;
    const BioPtr bio = makeBio(pem);
    if (!bio)
        return nullptr;
    return EvpKeyPtr(PEM_read_bio_PrivateKey(bio.get(), nullptr, noPassPhrase, nullptr));
}

EvpKeyPtr publicKeyFromPem(const QByteArray& pem)
{
    const OpenSslCall call;
    const BioPtr bio = makeBio(pem);
    return EvpKeyPtr(bio ? PEM_read_bio_PUBKEY(bio.get(), nullptr, noPassPhrase, nullptr)
                         : nullptr);
}

EvpKeyPtr privateKeyFromDer(const QByteArray& der)
{
    const OpenSslCall call;
    const BioPtr bio = makeBio(der);
    if (!bio)
        throw std::runtime_error("Error loading private key");
    EvpKeyPtr key(d2i_PrivateKey_bio(bio.get(), nullptr));
    // The text is built while `call` still lives; its destructor empties the queue.
    if (!key)
        throw std::runtime_error(OpenSslCall::errorText());
    return key;
}

EvpKeyPtr evpPrivateKey(const QSslKey& privateKey)
{
    return privateKeyFromPem(privateKey.toPem());
}

EvpKeyPtr evpPublicKey(const QSslKey& publicKey)
{
    const OpenSslCall call;
    return publicKeyFromDer(publicKey.toDer());
}

QSslKey toQSslKey(const EVP_PKEY* privateKey)
{
    const OpenSslCall call;
    const BioPtr bio = makeBio();
    if (!privateKey || !bio ||
        !PEM_write_bio_PrivateKey(bio.get(), privateKey, nullptr, nullptr, 0, nullptr, nullptr))
        return {};
    // The codes 1, 2 and 3 equal Qt's Rsa, Dsa and Ec, which this cast relies on. Renumbering the
    // constants would mislabel keys.
    return QSslKey(bioToByteArray(bio.get()),
                   static_cast<QSsl::KeyAlgorithm>(keyAlgorithmCode(privateKey)), QSsl::Pem,
                   QSsl::PrivateKey);
}

QSslKey publicKeyOf(const QSslKey& privateKey)
{
    if (privateKey.isNull())
        return {};
    const OpenSslCall call;
    const EvpKeyPtr key = evpPrivateKey(privateKey);
    const BioPtr bio = makeBio();
    if (!key || !bio || !PEM_write_bio_PUBKEY(bio.get(), key.get()))
        return {};
    return QSslKey(bioToByteArray(bio.get()),
                   static_cast<QSsl::KeyAlgorithm>(keyAlgorithmCode(key.get())), QSsl::Pem,
                   QSsl::PublicKey);
}

QByteArray publicKeyDer(const EVP_PKEY* key)
{
    const OpenSslCall call;
    unsigned char* bytes = nullptr;
    // Given a null pointer, i2d_PUBKEY allocates the buffer itself. It belongs to this function,
    // which copies it and must release it with OPENSSL_free.
    const int size = key ? i2d_PUBKEY(key, &bytes) : 0;
    if (size <= 0)
        return {};
    const QByteArray der(reinterpret_cast<const char*>(bytes), size);
    OPENSSL_free(bytes);
    return der;
}

EvpKeyPtr publicOnlyKey(const EVP_PKEY* key)
{
    const OpenSslCall call;
    // The DER form holds just the public half, so the round trip leaves the private one behind. A
    // null key gives empty bytes, which don't parse, and so null again.
    return publicKeyFromDer(publicKeyDer(key));
}

QByteArray publicKeyFingerprint(const QSslKey& key)
{
    // A private key is reduced to its public half first, so both halves of a pair give the same
    // fingerprint.
    const QSslKey publicKey = key.type() == QSsl::PublicKey ? key : publicKeyOf(key);
    if (publicKey.isNull())
        return {};
    return QCryptographicHash::hash(publicKey.toDer(), QCryptographicHash::Sha256).toHex();
}

EvpKeyPtr generateKeyPair(EVP_PKEY_CTX* context, bool setCurve)
{
    const OpenSslCall call;
    if (!context || EVP_PKEY_keygen_init(context) <= 0)
        return nullptr;
    // The group is a setting of the key generation, so it must follow EVP_PKEY_keygen_init and
    // precede EVP_PKEY_generate.
    if (setCurve && EVP_PKEY_CTX_set_group_name(context, "prime256v1") <= 0)
        return nullptr;
    EVP_PKEY* key = nullptr;
    // With `key` null OpenSSL creates the object, and the returned pointer takes it over. The
    // context stays the caller's.
    return EVP_PKEY_generate(context, &key) > 0 ? EvpKeyPtr(key) : nullptr;
}

QSslKey generateEcKey()
{
    return toQSslKey(generateKey("EC", true).get());
}
EvpKeyPtr generateMlDsaKey()
{
    return generateKey("ML-DSA-87");
}
EvpKeyPtr generateMlKemKey()
{
    return generateKey("ML-KEM-768");
}
