// How the payloads of messages are encrypted: AES-256-GCM under a key that both sides derive from
// their key pairs. The 12-byte vector and the 16-byte tag travel beside the cipher text, which is
// as long as the plain text.
//
// Everything here throws std::logic_error unless it says otherwise.
#pragma once

#include <QByteArray>

#include <openssl/types.h>

#include <utility>

class QSslKey;

constexpr int kNatsIvSize = 12;

// {cipher text, tag}
std::pair<QByteArray, QByteArray> encryptForNats(const QByteArray& plain, const QByteArray& key,
                                                 const QByteArray& iv);
QByteArray decryptForNats(const QByteArray& cipherText, const QByteArray& key, const QByteArray& iv,
                          const QByteArray& authTag);

// The raw shared secret, which serves as the key as it is: 32 bytes for two P-256 keys.
QByteArray deriveSharedKey(const QSslKey& ownPrivateKey, const QSslKey& peerPublicKey);
QByteArray deriveSharedKey(EVP_PKEY* ownPrivateKey, EVP_PKEY* peerPublicKey);

// Both throw std::runtime_error when the random generator fails.
QByteArray randomBytes(int count);
// From the kernel, which notices when its machine is cloned: two copies of a running process would
// use the same vectors under the same key.
QByteArray generateIv();
