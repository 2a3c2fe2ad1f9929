/*
 * Checks signing and verifying with EC, RSA and ML-DSA keys, and the helpers that load, convert
 * and identify keys. The parameterized tests run once for each kind of key, with a new pair made
 * by the openssl program, and our signatures are checked by that program and its signatures by us.
 * The other tests cover keys that are refused, fingerprints and algorithm codes.
 */
#include "transport/crypto/signatures.h"

#include "support/openssl_program.h"
#include "transport/crypto/keys.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <thread>

namespace {

struct Kind {
    // Becomes part of the test's name, where GoogleTest allows no hyphen.
    const char* name;
    const char* options; // for a new key
};

class Signatures : public testing::TestWithParam<Kind> {
protected:
    // The program writes its own public half for its checks, while ours is derived from the loaded
    // private key. If loading fails, the assertion keeps the test body from running.
    void SetUp() override
    {
        openssl.run(QString("genpkey -algorithm %1 -out private.pem").arg(GetParam().options));
        openssl.run("pkey -in private.pem -pubout -out public.pem");
        openssl.write("data", data);
        privateKey = privateKeyFromPem(openssl.read("private.pem"));
        ASSERT_TRUE(privateKey);
        publicKey = publicOnlyKey(privateKey.get());
    }

    OpenSslProgram openssl;
    const QByteArray data = "what is signed";
    EvpKeyPtr privateKey;
    EvpKeyPtr publicKey;
};

} // namespace

TEST_P(Signatures, AreTheSameAsThoseOfTheOpensslProgram)
{
    // The signature bytes can't be compared directly, since an EC signature contains a random part
    // and differs each time. So each side verifies what the other signed.
    const QByteArray signature = signData(PrivateKeySigner(openssl.read("private.pem")), data);
    openssl.write("signature", signature);
    openssl.run("pkeyutl -verify -rawin -in data -pubin -inkey public.pem -sigfile signature");

    // This overwrites the file, but our own signature stays in the variable for the checks below.
    openssl.run("pkeyutl -sign -rawin -in data -inkey private.pem -out signature");
    const PrivateKeySignatureVerifier verifier(publicKey.get());
    EXPECT_TRUE(verifier.verify(data, openssl.read("signature")));
    EXPECT_TRUE(verifier.verify(data, signature));
    EXPECT_FALSE(verifier.verify(data + "!", signature));
    EXPECT_FALSE(verifier.verify(data, signature.chopped(1)));
    EXPECT_FALSE(verifier.verify(data, ""));
}

TEST_P(Signatures, OneSignerAndOneVerifierServeSeveralThreads)
{
    const PrivateKeySigner signer(privateKey.get());
    const PrivateKeySignatureVerifier verifier(publicKey.get());
    std::atomic<int> good = 0;
    std::vector<std::thread> threads;
    // The threads share one signer and one verifier by reference, which holds because they are
    // joined before those go away. The number t is copied, as the loop changes it.
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&, t] {
            for (int i = 0; i < 20; ++i) {
                // Each message is different, such as 2/17, so state mixed up between threads would
                // make a signature fail and the sum miss 4 * 20 = 80.
                const QByteArray own = QByteArray::number(t) + '/' + QByteArray::number(i);
                good += verifier.verify(own, signData(signer, own));
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(good, 80);
}

INSTANTIATE_TEST_SUITE_P(Keys, Signatures,
                         testing::Values(Kind{"EC", "EC -pkeyopt ec_paramgen_curve:P-256"},
                                         Kind{"RSA", "RSA -pkeyopt rsa_keygen_bits:2048"},
                                         Kind{"MLDSA", "ML-DSA-87"}),
                         [](const auto& info) { return info.param.name; });

TEST(Keys, AQtKeySignsForItsPublicHalf)
{
    const QSslKey key = generateEcKey();
    const QByteArray signature = signData(PrivateKeySigner(key.toPem()), "data");
    EXPECT_TRUE(PrivateKeySignatureVerifier(publicKeyOf(key)).verify("data", signature));
    EXPECT_FALSE(
        PrivateKeySignatureVerifier(publicKeyOf(generateEcKey())).verify("data", signature));
}

TEST(Keys, UnusableKeysAreRefusedWithoutShowingThem)
{
    OpenSslProgram openssl;
    const QByteArray encrypted =
        openssl.run("genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-256 -aes256 -pass pass:x");
    // An empty key, text that is no key and a key that needs a passphrase all give the same fixed
    // message, so nothing of the input gets into logs.
    for (const QByteArray& pem : {QByteArray(), QByteArray("secret text"), encrypted}) {
        try {
            PrivateKeySigner signer(pem);
            FAIL() << "accepted " << pem.toStdString();
        } catch (const std::logic_error& error) {
            EXPECT_STREQ(error.what(), "PrivateKeySigner private key could not be loaded");
        }
    }
    // The braces matter: with parentheses this statement would declare a function named QSslKey,
    // and nothing would be constructed or thrown.
    EXPECT_THROW(PrivateKeySignatureVerifier{QSslKey()}, std::logic_error);
    // ML-KEM keys don't sign.
    EXPECT_THROW(PrivateKeySigner(generateMlKemKey().get()), std::logic_error);
}

TEST(Keys, FingerprintIsThatOfThePublicHalf)
{
    OpenSslProgram openssl;
    const QSslKey key = generateEcKey();
    openssl.write("key.pem", key.toPem());
    openssl.run("pkey -in key.pem -pubout -outform DER -out key.der");
    // The program prints the digest as hex digits followed by the file name. The first 64
    // characters are the 32 bytes of SHA-256.
    const QByteArray expected = openssl.run("dgst -sha256 -r key.der").left(64);
    EXPECT_EQ(publicKeyFingerprint(key), expected);
    EXPECT_EQ(publicKeyFingerprint(publicKeyOf(key)), expected);
    EXPECT_EQ(publicKeyFingerprint(QSslKey()), "");
}

TEST(Keys, KnowsTheAlgorithm)
{
    EXPECT_EQ(keyAlgorithmCode(publicKeyOf(generateEcKey())), kKeyAlgorithmEc);
    EXPECT_EQ(keyAlgorithmCode(generateMlDsaKey().get()), kKeyAlgorithmMlDsa);
    EXPECT_EQ(keyAlgorithmCode(generateMlKemKey().get()), kKeyAlgorithmOther);
    EXPECT_EQ(keyAlgorithmCode(QSslKey()), kKeyAlgorithmOther);
    // QSslKey has no type for ML-DSA keys, so the conversion gives a null key, which callers have
    // to expect.
    EXPECT_TRUE(toQSslKey(generateMlDsaKey().get()).isNull());
}

TEST(Keys, DerKeysAreReadOrRefused)
{
    const QSslKey key = generateEcKey();
    EXPECT_EQ(toQSslKey(privateKeyFromDer(key.toDer()).get()), key);
    EXPECT_THROW(privateKeyFromDer("no key"), std::runtime_error);
}
