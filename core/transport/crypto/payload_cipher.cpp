/*
 * Encrypts and decrypts payloads with AES-256-GCM, derives the key for it and supplies random
 * bytes. deriveSharedKey gives both sides the same secret, generateIv a vector for one message,
 * and encryptForNats returns the tag that decryptForNats needs to accept the cipher text. No state
 * is kept between calls apart from the shared CryptoContext, so whatever a message needs is passed
 * in.
 */
#include "transport/crypto/payload_cipher.h"

#include "runtime/errors.h"
#include "transport/crypto/keys.h"

#include <openssl/rand.h>

#include <climits>
#include <system_error>

#include <unistd.h>

namespace {

constexpr int kKeySize = 32;
constexpr int kTagSize = 16;

// OpenSSL counts in int; a payload near that size doesn't exist.
int checkedSize(const QByteArray& data)
{
    // std::length_error is a std::logic_error, so callers who catch the latter catch this too.
    if (data.size() > INT_MAX)
        throw std::length_error("The payload is too large");
    return static_cast<int>(data.size());
}

} // namespace

// GCM breaks down when a vector is used twice under one key, so the caller must bring a new one
// for each message.
std::pair<QByteArray, QByteArray> encryptForNats(const QByteArray& plain, const QByteArray& key,
                                                 const QByteArray& iv)
{
    const OpenSslCall call;
    // OpenSSL gets bare pointers and reads 32 bytes of key and 12 of vector whatever the arrays
    // hold, so short ones must stop here. Longer ones pass, and their surplus is ignored.
    if (iv.size() < kNatsIvSize || key.size() < kKeySize)
        throw logicError(
            "Encryption for NATS init failed because of bad iv/key length: iv:%1, key:%2",
            iv.size(), key.size());
    const CipherContextPtr context(EVP_CIPHER_CTX_new());
    if (EVP_EncryptInit_ex(context.get(), CryptoContext::instance().aes256Gcm(), nullptr,
                           bytesOf(key), bytesOf(iv)) != 1)
        throw logicError("Encryption for NATS init failed: in %1 (iv:%2, key:%3)",
                         OpenSslCall::errorText(), iv.size(), key.size());

    // GCM works as a stream cipher without padding: 5 bytes of plain text give 5 bytes of cipher
    // text, so the array needs no spare block and no trimming.
    QByteArray cipherText(checkedSize(plain), Qt::Uninitialized);
    int size = 0;
    if (EVP_EncryptUpdate(context.get(), bytesOf(cipherText), &size, bytesOf(plain),
                          checkedSize(plain)) != 1)
        throw logicError("Encryption for NATS init failed: in %1", OpenSslCall::errorText());
    // The final step writes no bytes in GCM, but it takes a place to write to. It completes the
    // tag.
    unsigned char noRest[EVP_MAX_BLOCK_LENGTH];
    if (EVP_EncryptFinal_ex(context.get(), noRest, &size) != 1)
        throw std::logic_error(OpenSslCall::errorText());
    QByteArray tag(kTagSize, Qt::Uninitialized);
    // The tag can be fetched only after EVP_EncryptFinal_ex.
    if (EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_GET_TAG, kTagSize, tag.data()) != 1)
        throw logicError("Encryption for NATS: Error getting the auth tag %1",
                         OpenSslCall::errorText());
    return {cipherText, tag};
}

QByteArray decryptForNats(const QByteArray& cipherText, const QByteArray& key, const QByteArray& iv,
                          const QByteArray& authTag)
{
    const OpenSslCall call;
    if (iv.size() < kNatsIvSize || key.size() < kKeySize || authTag.size() < kTagSize)
        throw logicError("Decryption for NATS failed because of bad iv/key/authtag length: iv:%1, "
                         "key:%2, authtag:%3",
                         iv.size(), key.size(), authTag.size());
    const CipherContextPtr context(EVP_CIPHER_CTX_new());
    // The expected tag has to be set before EVP_DecryptFinal_ex, which compares it. Only its first
    // 16 bytes are used.
    if (EVP_DecryptInit_ex(context.get(), CryptoContext::instance().aes256Gcm(), nullptr,
                           bytesOf(key), bytesOf(iv)) != 1 ||
        EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_TAG, kTagSize,
                            const_cast<char*>(authTag.constData())) != 1)
        throw logicError("Decryption for NATS init failed: in %1", OpenSslCall::errorText());

    // A tag that doesn't match leaves no entry in the error queue, so a failed step with an empty
    // queue is reported as that.
    const auto decryptionFailure = [](const char* step) {
        return OpenSslCall::hasError()
                   ? logicError("Decryption failed in %1 %2", step, OpenSslCall::errorText())
                   : logicError("Decryption failed in %1 because of bad authentication tag.", step);
    };
    QByteArray plain(checkedSize(cipherText), Qt::Uninitialized);
    int size = 0;
    if (EVP_DecryptUpdate(context.get(), bytesOf(plain), &size, bytesOf(cipherText),
                          checkedSize(cipherText)) != 1)
        throw decryptionFailure("EVP_DecryptUpdate");
    unsigned char noRest[EVP_MAX_BLOCK_LENGTH];
    // Until this step succeeds, `plain` holds bytes that nobody has authenticated. They must not
    // leave the function earlier; on failure the exception discards them.
    if (EVP_DecryptFinal_ex(context.get(), noRest, &size) != 1)
        throw decryptionFailure("EVP_DecryptFinal_ex");
    return plain;
}

QByteArray deriveSharedKey(const QSslKey& ownPrivateKey, const QSslKey& peerPublicKey)
{
    // The temporary keys live until the whole expression ends, so the bare pointers hold during
    // the call. A key that can't be converted arrives as null and throws there.
    return deriveSharedKey(evpPrivateKey(ownPrivateKey).get(), evpPublicKey(peerPublicKey).get());
}

QByteArray deriveSharedKey(EVP_PKEY* ownKey, EVP_PKEY* peerKey)
{
    const OpenSslCall call;
    const EvpKeyContextPtr context(ownKey ? EVP_PKEY_CTX_new(ownKey, nullptr) : nullptr);
    char secret[256];
    // Goes in as the room in `secret` and comes back as the length written, such as 32 for P-256.
    // A secret that doesn't fit makes the derivation fail.
    size_t size = sizeof secret;
    if (!context || !peerKey || EVP_PKEY_derive_init(context.get()) != 1 ||
        EVP_PKEY_derive_set_peer(context.get(), peerKey) != 1 ||
        EVP_PKEY_derive(context.get(), reinterpret_cast<unsigned char*>(secret), &size) != 1)
        throw logicError("Failed to derive common shared key: %1", OpenSslCall::errorText());
    // With the length given, zero bytes inside the secret don't cut it short.
    return {secret, static_cast<qsizetype>(size)};
}

QByteArray randomBytes(int count)
{
    const OpenSslCall call;
    QByteArray bytes(count, Qt::Uninitialized);
    if (RAND_bytes(bytesOf(bytes), count) != 1)
        throw std::runtime_error("The random generator failed: " + OpenSslCall::errorText());
    return bytes;
}

QByteArray generateIv()
{
    QByteArray iv(kNatsIvSize, Qt::Uninitialized);
    // getentropy refuses more than 256 bytes at a time; the 12 of a vector are well within that.
    if (getentropy(iv.data(), size_t(iv.size())) != 0)
        throw std::system_error(errno, std::generic_category(), "The random generator failed");
    return iv;
}
