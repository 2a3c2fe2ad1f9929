/*
 * Turns a std::runtime_error from decryption into a log line and an empty result; exceptions of
 * other types pass through.
 */
#include "admindb/settings/stored_secret.h"

#include "runtime/log.h"
#include "transport/crypto/database_key.h"

#include <stdexcept>

QByteArray decryptStoredSecret(const QByteArray& stored)
{
    try {
        return decryptUsingDBEncryptionKey(stored);
    } catch (const std::runtime_error& error) {
        logMessage(kLogFatal, "[%1] Cannot decrypt data: %2", __func__, error.what());
        return {};
    }
}
