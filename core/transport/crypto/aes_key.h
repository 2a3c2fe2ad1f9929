// AES-256-CBC with padding, for secrets that are kept at rest.
#pragma once

#include <QByteArray>

struct AesKey {
    QByteArray key; // the first 32 bytes count
    QByteArray iv;  // the first 16 bytes count

    bool isComplete() const { return key.size() >= 32 && iv.size() >= 16; }
};

// Both throw std::runtime_error, also for an incomplete key.
QByteArray aesEncrypt(const AesKey& key, const QByteArray& plain);
QByteArray aesDecrypt(const AesKey& key, const QByteArray& cipherText);
