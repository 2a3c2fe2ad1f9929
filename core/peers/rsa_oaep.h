// RSA-OAEP over data of any length, one block after the other. Everything throws
// std::runtime_error.
#pragma once

#include "transport/crypto/openssl.h"

EvpKeyContextPtr makeRsaOaepContext(EVP_PKEY* key, bool forEncryption);
QByteArray rsaOaepEncrypt(EVP_PKEY* key, const QByteArray& plain);
// Whole blocks only; an empty input is an error too, since encryption never gives one.
QByteArray rsaOaepDecrypt(EVP_PKEY* key, const QByteArray& cipherText);
