/*
 * Sets OpenSSL up once for the process and keeps each thread's error queue tidy. An OpenSslCall
 * first makes sure that the CryptoContext exists, then clears the queue. Because a nested
 * OpenSslCall clears it as well, error text must be read before another such function is called.
 */
#include "transport/crypto/openssl.h"

#include <openssl/err.h>
#include <openssl/provider.h>

#include <climits>

CryptoContext::CryptoContext()
{
    OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CRYPTO_STRINGS | OPENSSL_INIT_ADD_ALL_CIPHERS |
                            OPENSSL_INIT_ADD_ALL_DIGESTS,
                        nullptr);
    // Loading any provider by name switches the implicit default one off, for Qt and libpq too.
    // The legacy one opens old PKCS#12 bundles; where it isn't installed, only those stay closed.
    m_default = OSSL_PROVIDER_load(nullptr, "default");
    m_legacy = OSSL_PROVIDER_load(nullptr, "legacy");
    m_sha256 = EVP_MD_fetch(nullptr, "SHA256", nullptr);
    m_aes256Gcm = EVP_CIPHER_fetch(nullptr, "AES-256-GCM", nullptr);
    // A provider that failed to load leaves errors behind.
    ERR_clear_error();
}

CryptoContext::~CryptoContext()
{
    // The algorithms come from the providers, so they are released first.
    EVP_CIPHER_free(m_aes256Gcm);
    EVP_MD_free(m_sha256);
    OSSL_PROVIDER_unload(m_legacy);
    OSSL_PROVIDER_unload(m_default);
}

const CryptoContext& CryptoContext::instance()
{
    // The static's initialization lets one thread create the object while others wait. When the
    // exit handler runs, instance() returns that same object.
    static const CryptoContext* const context = [] {
        OPENSSL_atexit([] { delete &instance(); });
        return new CryptoContext;
    }();
    return *context;
}

OpenSslCall::OpenSslCall()
{
    CryptoContext::instance();
    ERR_clear_error();
}

OpenSslCall::~OpenSslCall()
{
    ERR_clear_error();
}

bool OpenSslCall::hasError()
{
    return ERR_peek_error() != 0;
}

std::string OpenSslCall::errorText()
{
    char text[256];
    ERR_error_string_n(ERR_peek_error(), text, sizeof text);
    return text;
}

BioPtr makeBio(const QByteArray& data)
{
    // BIO_new_mem_buf takes an int and reads a negative length as "measure the string". 3 GiB
    // would turn into such a number.
    if (data.size() > INT_MAX)
        return nullptr;
    return BioPtr(BIO_new_mem_buf(data.constData(), static_cast<int>(data.size())));
}

BioPtr makeBio()
{
    return BioPtr(BIO_new(BIO_s_mem()));
}

QByteArray bioToByteArray(BIO* bio)
{
    char* data = nullptr;
    const long size = BIO_get_mem_data(bio, &data);
    // Copies the bytes, which belong to the buffer.
    return size > 0 ? QByteArray(data, size) : QByteArray();
}

int noPassPhrase(char*, int, int, void*)
{
    // A negative length makes the read fail; zero would stand for an empty pass phrase.
    return -1;
}
