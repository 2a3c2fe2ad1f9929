// The key under which secrets lie in the database and in the settings store.
//
// It is a file: the key's bytes, a line feed, "__sep__", a line feed, the vector's bytes. The file
// is read at every call, so that a new one counts at once. Where no path is given it is
// symmetricKeyFilePath().
//
// A missing or malformed key file throws std::runtime_error. Empty input gives empty output and
// needs no file.
#pragma once

#include "transport/crypto/aes_key.h"

#include <QString>

AesKey openDBEncryptionKeyFile(const QString& path);

// Empty, after a line in the log, when the cipher fails.
QByteArray encryptUsingDBEncryptionKeyFile(const QString& path, const QByteArray& plain);
QByteArray encryptUsingDBEncryptionKey(const QByteArray& plain);
// Empty, after a line in the log, when the data was encrypted under another key or is damaged.
QByteArray decryptUsingDBEncryptionKey(const QByteArray& cipherText);
// Throws std::runtime_error in that case too: whoever replaces a key must know what it can't read.
QByteArray decryptUsingDBEncryptionKeyFile(const QString& path, const QByteArray& cipherText);
