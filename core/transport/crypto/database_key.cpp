/*
 * Reads a key file and runs the AES functions under what it holds. The functions that take data
 * answer empty input first, then go through openDBEncryptionKeyFile, which splits the file into
 * key and vector. Where a try block stands, the file is read before it, so a bad file throws to
 * the caller while a cipher failure is logged and becomes an empty result.
 */
#include "transport/crypto/database_key.h"

#include "runtime/errors.h"
#include "runtime/log.h"
#include "runtime/paths.h"

#include <QFile>

#include <stdexcept>

AesKey openDBEncryptionKeyFile(const QString& path)
{
    static constexpr QByteArrayView kSeparator = "\n__sep__\n";
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        throw runtimeError("Cannot open db encryption key file %1", path);
    const QByteArray content = file.readAll();
    const qsizetype position = content.indexOf(kSeparator);
    AesKey key;
    // The first separator divides the file. After a 32-byte key it stands at 32 and is 9 bytes
    // long, so the vector begins at 41 and takes in whatever follows.
    if (position >= 0)
        key = {content.left(position), content.mid(position + kSeparator.size())};
    // Without a separator both parts are still empty, so this check rejects that file too.
    if (!key.isComplete())
        throw std::runtime_error("Invalid db encryption key file");
    return key;
}

QByteArray encryptUsingDBEncryptionKeyFile(const QString& path, const QByteArray& plain)
{
    if (plain.isEmpty())
        return {};
    const AesKey key = openDBEncryptionKeyFile(path);
    try {
        return aesEncrypt(key, plain);
    } catch (const std::runtime_error& error) {
        logMessage(kLogFatal, "[%1] Cannot encrypt data: %2", "encryptUsingDBEncryptionKeyFile",
                   error.what());
        // The input had bytes, so an empty result means failure here.
        return {};
    }
}

QByteArray encryptUsingDBEncryptionKey(const QByteArray& plain)
{
    return encryptUsingDBEncryptionKeyFile(symmetricKeyFilePath(), plain);
}

QByteArray decryptUsingDBEncryptionKey(const QByteArray& cipherText)
{
    if (cipherText.isEmpty())
        return {};
    const AesKey key = openDBEncryptionKeyFile(symmetricKeyFilePath());
    try {
        return aesDecrypt(key, cipherText);
    } catch (const std::runtime_error& error) {
        logMessage(kLogFatal,
                   "[%1] Cannot decrypt data: %2\n"
                   "    (Is the encryption key [db_symmetric_key.aes] stale or incorrect?)",
                   "decryptUsingDBEncryptionKey", error.what());
        return {};
    }
}

QByteArray decryptUsingDBEncryptionKeyFile(const QString& path, const QByteArray& cipherText)
{
    return cipherText.isEmpty() ? QByteArray()
                                : aesDecrypt(openDBEncryptionKeyFile(path), cipherText);
}
