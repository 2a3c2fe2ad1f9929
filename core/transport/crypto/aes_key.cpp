#include "transport/crypto/aes_key.h"

#include "transport/crypto/openssl.h"

#include <climits>
#include <stdexcept>

namespace {

constexpr int kBlockSize = 16;

struct StepFailures {
    const char* init;
    const char* update;
    const char* final;
    bool withReason; // the final step finds wrong keys and damaged data: the reason helps
};

QByteArray runCipher(const AesKey& key, const QByteArray& input, bool encrypt,
                     const StepFailures& failures)
{
    const OpenSslCall call;
    const CipherContextPtr context(EVP_CIPHER_CTX_new());
    if (!key.isComplete() || EVP_CipherInit_ex(context.get(), EVP_aes_256_cbc(), nullptr,
                                               bytesOf(key.key), bytesOf(key.iv), encrypt) != 1)
        throw std::runtime_error(failures.init);
    QByteArray output(input.size() + kBlockSize, Qt::Uninitialized);
    unsigned char* out = bytesOf(output);
    int size = 0;
    if (input.size() > INT_MAX - kBlockSize ||
        EVP_CipherUpdate(context.get(), out, &size, bytesOf(input),
                         static_cast<int>(input.size())) != 1)
        throw std::runtime_error(failures.update);
    int rest = 0;
    if (EVP_CipherFinal_ex(context.get(), out + size, &rest) != 1)
        throw std::runtime_error(failures.withReason
                                     ? failures.final + (' ' + OpenSslCall::errorText())
                                     : failures.final);
    output.resize(size + rest);
    return output;
}

} // namespace

QByteArray aesEncrypt(const AesKey& key, const QByteArray& plain)
{
    return runCipher(key, plain, true,
                     {"EVP_EncryptInit_ex failed", "EVP_EncryptUpdate failed",
                      "EVP_EncryptFinal_ex failed", false});
}

QByteArray aesDecrypt(const AesKey& key, const QByteArray& cipherText)
{
    return runCipher(key, cipherText, false,
                     {"Decryption failed in EVP_DecryptInit_ex",
                      "Decryption failed in EVP_DecryptUpdate",
                      "Decryption failed in EVP_DecryptFinal_ex", true});
}
