// OpenSSL as this folder uses it: objects that free themselves, the algorithms fetched once a
// process, and an error queue that no call leaves dirty for the next one.
#pragma once

#include <QByteArray>

#include <memory>
#include <string>

#include <openssl/bio.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

template <auto Free>
struct OpenSslDelete {
    template <typename Object>
    void operator()(Object* object) const
    {
        Free(object);
    }
};

using BioPtr = std::unique_ptr<BIO, OpenSslDelete<BIO_free>>;
using EvpKeyPtr = std::unique_ptr<EVP_PKEY, OpenSslDelete<EVP_PKEY_free>>;
using EvpKeyContextPtr = std::unique_ptr<EVP_PKEY_CTX, OpenSslDelete<EVP_PKEY_CTX_free>>;
using CipherContextPtr = std::unique_ptr<EVP_CIPHER_CTX, OpenSslDelete<EVP_CIPHER_CTX_free>>;
using DigestContextPtr = std::unique_ptr<EVP_MD_CTX, OpenSslDelete<EVP_MD_CTX_free>>;
using X509Ptr = std::unique_ptr<X509, OpenSslDelete<X509_free>>;
using X509CrlPtr = std::unique_ptr<X509_CRL, OpenSslDelete<X509_CRL_free>>;

// Created on first use; ends when OpenSSL itself does, after all objects that may use it. Any
// thread may use it.
class CryptoContext {
public:
    static const CryptoContext& instance();

    const EVP_MD* sha256() const { return m_sha256; }
    const EVP_CIPHER* aes256Gcm() const { return m_aes256Gcm; }

private:
    CryptoContext();
    ~CryptoContext();

    OSSL_PROVIDER* m_default;
    OSSL_PROVIDER* m_legacy;
    EVP_MD* m_sha256;
    EVP_CIPHER* m_aes256Gcm;
};

// Stands first in every function that calls OpenSSL: the thread's error queue is empty when the
// function starts, so that errorText() speaks of its own calls, and empty again when it returns.
class OpenSslCall {
public:
    OpenSslCall();
    ~OpenSslCall();
    OpenSslCall(const OpenSslCall&) = delete;
    OpenSslCall& operator=(const OpenSslCall&) = delete;

    static bool hasError();
    static std::string errorText(); // of the first error since the call began
};

// Bytes as OpenSSL takes them.
inline const unsigned char* bytesOf(const QByteArray& data)
{
    return reinterpret_cast<const unsigned char*>(data.constData());
}
inline unsigned char* bytesOf(QByteArray& data)
{
    return reinterpret_cast<unsigned char*>(data.data());
}

// Reads `data`, which must outlive the buffer.
BioPtr makeBio(const QByteArray& data);
BioPtr makeBio(QByteArray&& data) = delete;
// An empty buffer to write into.
BioPtr makeBio();
QByteArray bioToByteArray(BIO* bio);

// Goes with every call that reads PEM, whatever it holds: without it OpenSSL asks on the terminal
// for the pass phrase of an encrypted block, and waits.
int noPassPhrase(char* buffer, int size, int isWriting, void* data);
