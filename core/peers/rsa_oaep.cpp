/*
 * Cuts the plain text into pieces that fit one RSA operation, encrypts each into a block as long
 * as the key, and joins the blocks; decryption takes the blocks apart again in the same order.
 * With a 2048-bit key a block has 256 bytes and a piece 214, so 500 bytes become pieces of 214,
 * 214 and 72, and 768 bytes of output.
 */
#include "peers/rsa_oaep.h"

#include <openssl/rsa.h>

#include <stdexcept>

namespace {

// Two hashes of 20 bytes and 2 bytes more. makeRsaOaepContext() names no digest, so OpenSSL's
// default, SHA-1, applies; another digest would change this number.
constexpr qsizetype kOaepOverhead = 42; // with SHA-1

qsizetype blockSizeOf(const EVP_PKEY* key)
{
    if (!key)
        throw std::runtime_error("Keys not correctly initialized");
    return EVP_PKEY_get_size(key);
}

} // namespace

EvpKeyContextPtr makeRsaOaepContext(EVP_PKEY* key, bool forEncryption)
{
    const OpenSslCall call;
    EvpKeyContextPtr context(key ? EVP_PKEY_CTX_new(key, nullptr) : nullptr);
    // The padding can be set only after the context has been initialized for its operation, so the
    // order of these conditions matters.
    if (!context ||
        (forEncryption ? EVP_PKEY_encrypt_init : EVP_PKEY_decrypt_init)(context.get()) <= 0 ||
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING) <= 0)
        throw std::runtime_error("Error initializing RSA encryption context");
    return context;
}

QByteArray rsaOaepEncrypt(EVP_PKEY* key, const QByteArray& plain)
{
    const OpenSslCall call;
    const qsizetype blockSize = blockSizeOf(key);
    const qsizetype pieceSize = blockSize - kOaepOverhead;
    const EvpKeyContextPtr context = makeRsaOaepContext(key, true);
    QByteArray result;
    qsizetype position = 0;
    // Runs at least once, so an empty text gives one block too.
    do {
        const qsizetype length = qMin(pieceSize, plain.size() - position);
        QByteArray block(blockSize, Qt::Uninitialized);
        size_t written = static_cast<size_t>(blockSize);
        // A negative length comes from a key shorter than the overhead and must be caught before
        // the cast to size_t. A block of any other size would shift the cuts that decryption
        // makes.
        if (length < 0 ||
            EVP_PKEY_encrypt(context.get(), bytesOf(block), &written, bytesOf(plain) + position,
                             static_cast<size_t>(length)) <= 0 ||
            written != static_cast<size_t>(blockSize))
            throw std::runtime_error("Error encrypting data");
        result += block;
        position += pieceSize;
    } while (position < plain.size());
    return result;
}

QByteArray rsaOaepDecrypt(EVP_PKEY* key, const QByteArray& cipherText)
{
    const OpenSslCall call;
    const qsizetype blockSize = blockSizeOf(key);
    const EvpKeyContextPtr context = makeRsaOaepContext(key, false);
    if (cipherText.isEmpty() || cipherText.size() % blockSize != 0)
        throw std::runtime_error("Error decrypting data");
    QByteArray result;
    for (qsizetype position = 0; position < cipherText.size(); position += blockSize) {
        QByteArray piece(blockSize, Qt::Uninitialized);
        // Goes in as the room in the buffer and comes back as the length of the piece, which is
        // shorter than the block.
        size_t written = static_cast<size_t>(blockSize);
        if (EVP_PKEY_decrypt(context.get(), bytesOf(piece), &written,
                             bytesOf(cipherText) + position, static_cast<size_t>(blockSize)) <= 0)
            throw std::runtime_error("Error decrypting data");
        result.append(piece.constData(), static_cast<qsizetype>(written));
    }
    return result;
}
