/*
 * Checks the ciphers and key exchanges of the transport: payload encryption with a tag, shared EC
 * keys, ML-KEM with signed ciphertexts, AES-CBC, RSA-OAEP and the removal of CMS wrappers. Most
 * tests make fresh keys, go there and back through our functions and, where they can, let the
 * openssl program do one side, so that an error made alike in both directions still shows.
 * Failures are compared by exception type and text, as callers get logic errors from some
 * functions and runtime errors from others.
 */
#include "peers/key_exchange.h"
#include "peers/rsa_oaep.h"
#include "transport/crypto/aes_key.h"
#include "transport/crypto/cms.h"
#include "transport/crypto/keys.h"
#include "transport/crypto/payload_cipher.h"

#include "support/openssl_program.h"

#include <gtest/gtest.h>
#include <openssl/pem.h>

#include <stdexcept>

namespace {

QByteArray hex(const char* digits)
{
    return QByteArray::fromHex(digits);
}

// Only the named exception type is caught. Another type leaves this function and fails the test,
// so the template argument is part of what is checked.
template <typename Exception, typename Call>
std::string textOf(Call call)
{
    try {
        call();
    } catch (const Exception& error) {
        return error.what();
    }
    return "nothing thrown";
}

bool startsWith(const std::string& text, const char* start)
{
    return text.rfind(start, 0) == 0;
}

} // namespace

// The vector is the published one for 256-bit keys without additional data.
TEST(PayloadCipher, AgreesWithAKnownVector)
{
    const QByteArray key = hex("feffe9928665731c6d6a8f9467308308feffe9928665731c6d6a8f9467308308");
    const QByteArray iv = hex("cafebabefacedbaddecaf888");
    const QByteArray plain =
        hex("d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a72"
            "1c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba637b391aafd255");
    const QByteArray cipherText =
        hex("522dc1f099567d07f47f37a32a84427d643a8cdcbfe5c0c97598a2bd2555d1aa"
            "8cb08e48590dbb3da7b08b1056828838c5f61e6393ba7a0abcc9f662898015ad");
    const QByteArray tag = hex("b094dac5d93471bdec1a502270e3cc6c");
    EXPECT_EQ(encryptForNats(plain, key, iv), std::pair(cipherText, tag));
    EXPECT_EQ(decryptForNats(cipherText, key, iv, tag), plain);
    // Only the first 12 bytes of a longer vector count.
    EXPECT_EQ(decryptForNats(cipherText, key, iv + "more", tag), plain);
}

TEST(PayloadCipher, EmptyPayloadHasATag)
{
    const QByteArray key = randomBytes(32);
    const QByteArray iv = generateIv();
    const auto [cipherText, tag] = encryptForNats("", key, iv);
    EXPECT_EQ(cipherText, "");
    EXPECT_EQ(tag.size(), 16);
    EXPECT_EQ(decryptForNats("", key, iv, tag), "");
    // Without ciphertext the tag still depends on key and vector, so a random one must be refused.
    EXPECT_THROW(decryptForNats("", key, iv, randomBytes(16)), std::logic_error);
}

TEST(PayloadCipher, AnyChangeIsNoticed)
{
    const QByteArray key = randomBytes(32);
    const QByteArray iv = generateIv();
    const auto [cipherText, tag] = encryptForNats("payload", key, iv);
    // Flips the lowest bit of the fourth byte in a copy, so the originals stay intact for the
    // other cases. The argument needs at least four bytes, which is why the payload isn't shorter.
    const auto changed = [](QByteArray bytes) {
        bytes[3] = char(bytes[3] ^ 1);
        return bytes;
    };
    // Each row holds the four arguments of decryptForNats in their order, with exactly one of them
    // changed.
    const QByteArray cases[][4] = {{changed(cipherText), key, iv, tag},
                                   {cipherText, changed(key), iv, tag},
                                   {cipherText, key, changed(iv), tag},
                                   {cipherText, key, iv, changed(tag)}};
    for (const auto& c : cases)
        EXPECT_EQ(textOf<std::logic_error>([&] { decryptForNats(c[0], c[1], c[2], c[3]); }),
                  "Decryption failed in EVP_DecryptFinal_ex because of bad authentication tag.");
}

// The message names all the lengths, also those that fit: here the key of 32 bytes in the first
// case and the vector of 12 in the second.
TEST(PayloadCipher, ShortKeysVectorsAndTagsAreRefused)
{
    EXPECT_EQ(
        textOf<std::logic_error>([] { encryptForNats("x", QByteArray(32, 0), "11 letters."); }),
        "Encryption for NATS init failed because of bad iv/key length: iv:11, key:32");
    EXPECT_EQ(textOf<std::logic_error>(
                  [] { decryptForNats("x", QByteArray(31, 0), QByteArray(12, 0), "short"); }),
              "Decryption for NATS failed because of bad iv/key/authtag length: iv:12, key:31, "
              "authtag:5");
}

TEST(SharedKey, IsTheSameOnBothSidesAndForTheOpensslProgram)
{
    const QSslKey a = generateEcKey();
    const QSslKey b = generateEcKey();
    const QByteArray secret = deriveSharedKey(a, publicKeyOf(b));
    EXPECT_EQ(secret.size(), 32);
    EXPECT_EQ(secret, deriveSharedKey(b, publicKeyOf(a)));

    OpenSslProgram openssl;
    openssl.write("a.pem", a.toPem());
    // The program gets only the public half of b, as a real peer would.
    openssl.write("b.pem", publicKeyOf(b).toPem());
    EXPECT_EQ(openssl.run("pkeyutl -derive -inkey a.pem -peerkey b.pem"), secret);
}

TEST(SharedKey, KeysThatDoNotFitAreALogicError)
{
    OpenSslProgram openssl;
    const QSslKey rsa(openssl.run("genpkey -algorithm RSA"), QSsl::Rsa);
    // Had the key not loaded, the RSA cases would silently turn into further cases of a null key.
    ASSERT_FALSE(rsa.isNull());
    const QSslKey ec = generateEcKey();
    for (const auto& [own, peer] :
         {std::pair(ec, publicKeyOf(rsa)), std::pair(rsa, publicKeyOf(ec)),
          std::pair(QSslKey(), publicKeyOf(ec)), std::pair(ec, QSslKey())})
        EXPECT_TRUE(startsWith(textOf<std::logic_error>([&] { deriveSharedKey(own, peer); }),
                               "Failed to derive common shared key: "));
}

TEST(MlKem, BothSidesAndTheOpensslProgramGetTheSameSecret)
{
    const EvpKeyPtr kemKey = generateMlKemKey();
    const EvpKeyPtr signingKey = generateMlDsaKey();
    ASSERT_TRUE(kemKey && signingKey);
    // The sender has just the public half of the KEM key and signs the ciphertext with a key of
    // its own. The receiver checks that signature with the sender's public half and decapsulates
    // with the private KEM key.
    const MlKemEncapsulation sent =
        encapsulateMlKem(publicOnlyKey(kemKey.get()).get(), PrivateKeySigner(signingKey.get()));
    EXPECT_EQ(sent.sharedSecret.size(), 32);
    const PrivateKeySignatureVerifier peer(publicOnlyKey(signingKey.get()).get());
    EXPECT_EQ(decapsulateMlKem(kemKey.get(), peer, sent.ciphertext, sent.signature),
              sent.sharedSecret);

    OpenSslProgram openssl;
    const BioPtr pem = makeBio();
    // No cipher and no passphrase are given, so the key is written unencrypted and the program can
    // read it without asking.
    PEM_write_bio_PrivateKey(pem.get(), kemKey.get(), nullptr, nullptr, 0, nullptr, nullptr);
    openssl.write("kem.pem", bioToByteArray(pem.get()));
    openssl.write("ciphertext", sent.ciphertext);
    openssl.run("pkeyutl -decap -inkey kem.pem -in ciphertext -secret secret");
    EXPECT_EQ(openssl.read("secret"), sent.sharedSecret);
}

TEST(MlKem, ForeignSignaturesAndWrongKeysAreRefused)
{
    const EvpKeyPtr kemKey = generateMlKemKey();
    const QSslKey signingKey = generateEcKey();
    const PrivateKeySigner signer(signingKey.toPem());
    const MlKemEncapsulation sent = encapsulateMlKem(kemKey.get(), signer);

    const PrivateKeySignatureVerifier peer(publicKeyOf(signingKey));
    const PrivateKeySignatureVerifier stranger(publicKeyOf(generateEcKey()));
    // An EC key is a valid key, but of a kind that can't encapsulate. The signature passed with it
    // is good, so the refusal comes from the key alone.
    const EvpKeyPtr ecKey = evpPrivateKey(signingKey);
    EXPECT_EQ(textOf<std::runtime_error>([&] {
                  decapsulateMlKem(kemKey.get(), stranger, sent.ciphertext, sent.signature);
              }),
              "ML-KEM failed to check signature of ciphered AES key");
    EXPECT_EQ(textOf<std::logic_error>(
                  [&] { decapsulateMlKem(ecKey.get(), peer, sent.ciphertext, sent.signature); }),
              "ML-KEM decapsulation init failed");
    EXPECT_TRUE(startsWith(textOf<std::logic_error>([&] { encapsulateMlKem(ecKey.get(), signer); }),
                           "ML-KEM encapsulation init failed: "));
    // The shortened ciphertext is signed anew. With the old signature the call would already fail
    // at the signature check and never reach the decapsulation.
    const QByteArray shorter = sent.ciphertext.chopped(1);
    EXPECT_EQ(textOf<std::runtime_error>([&] {
                  decapsulateMlKem(kemKey.get(), peer, shorter, signData(signer, shorter));
              }),
              "ML-KEM decapsulation failed (Invalid ciphertext or key)");
}

// Padding adds 1 to 16 bytes to reach a multiple of 16. So 10 bytes become 16, but 16 become 32,
// and 100,000, which is 6250 whole blocks, grows by a full block too.
TEST(AesCbc, GivesBackWhatItGotAndAgreesWithTheOpensslProgram)
{
    const AesKey key{randomBytes(32), randomBytes(16)};
    for (const auto& [size, expected] :
         {std::pair(0, 16), {10, 16}, {16, 32}, {100000, 100000 + 16}}) {
        const QByteArray plain = randomBytes(size);
        const QByteArray cipherText = aesEncrypt(key, plain);
        EXPECT_EQ(cipherText.size(), expected);
        EXPECT_EQ(aesDecrypt(key, cipherText), plain);
    }
    OpenSslProgram openssl;
    openssl.write("cipher", aesEncrypt(key, "plain"));
    // The program takes key and vector as hex digits, not as raw bytes.
    EXPECT_EQ(openssl.run(QString("enc -d -aes-256-cbc -in cipher -K %1 -iv %2")
                              .arg(QString(key.key.toHex()), QString(key.iv.toHex()))),
              "plain");
}

TEST(AesCbc, ShortKeysAndDamagedDataAreRuntimeErrors)
{
    const AesKey key{QByteArray(32, 'k'), QByteArray(16, 'v')};
    const auto decrypt = [](const AesKey& with, const QByteArray& data) {
        return textOf<std::runtime_error>([&] { aesDecrypt(with, data); });
    };
    // Fifteen bytes are no whole block, which is noticed only in the final step. A key or vector
    // one byte short already fails at the start, whatever the data is.
    EXPECT_TRUE(startsWith(decrypt(key, "fifteen letters"),
                           "Decryption failed in EVP_DecryptFinal_ex error:"));
    EXPECT_EQ(decrypt({key.key, key.iv.chopped(1)}, "x"),
              "Decryption failed in EVP_DecryptInit_ex");
    EXPECT_EQ(textOf<std::runtime_error>([&] {
                  aesEncrypt({key.key.chopped(1), key.iv}, "x");
              }),
              "EVP_EncryptInit_ex failed");
}

// A 2048-bit key gives blocks of 256 bytes, of which OAEP with SHA-1 takes 42, so one block
// carries 214. That is why 215 bytes need two blocks and 1000 need five (4 * 214 = 856). Empty
// data still makes one block.
TEST(RsaOaep, CarriesDataOfAnyLength)
{
    OpenSslProgram openssl;
    openssl.run("genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:2048 -out rsa.pem");
    const EvpKeyPtr key = privateKeyFromPem(openssl.read("rsa.pem"));
    for (const auto& [size, blocks] : {std::pair(0, 1), {214, 1}, {215, 2}, {1000, 5}}) {
        const QByteArray plain = randomBytes(size);
        const QByteArray cipherText = rsaOaepEncrypt(key.get(), plain);
        EXPECT_EQ(cipherText.size(), blocks * 256);
        EXPECT_EQ(rsaOaepDecrypt(key.get(), cipherText), plain);
    }
    const auto decrypt = [&](EVP_PKEY* with, const QByteArray& data) {
        return textOf<std::runtime_error>([&] { rsaOaepDecrypt(with, data); });
    };
    EXPECT_EQ(decrypt(key.get(), rsaOaepEncrypt(key.get(), "x").chopped(1)),
              "Error decrypting data");
    EXPECT_EQ(decrypt(key.get(), QByteArray(256, 'x')), "Error decrypting data");
    // As even empty data encrypts to a whole block, an empty ciphertext can't be genuine and is an
    // error.
    EXPECT_EQ(decrypt(key.get(), ""), "Error decrypting data");
    EXPECT_EQ(decrypt(nullptr, "x"), "Keys not correctly initialized");
    EXPECT_EQ(decrypt(evpPrivateKey(generateEcKey()).get(), "x"),
              "Error initializing RSA encryption context");
}

TEST(SignedFiles, LoseTheirWrapper)
{
    OpenSslProgram openssl;
    // The line ends are mixed on purpose: with -binary they are signed as they are, and unwrapping
    // has to give back the same bytes.
    const QByteArray profile = "<?xml version=\"1.0\"?>\n<plist/>\r\n";
    openssl.write("profile", profile);
    openssl.run("req -x509 -newkey rsa:2048 -nodes -keyout x.key -subj /CN=x -out x.crt");
    // With -nodetach the content is inside the signature. Without it, as below, the result holds
    // only the signature.
    const QByteArray wrapped = openssl.run("cms -sign -binary -nodetach -outform DER -in profile "
                                           "-signer x.crt -inkey x.key");
    const QByteArray detached = openssl.run("cms -sign -binary -outform DER -in profile "
                                            "-signer x.crt -inkey x.key");
    bool wasSigned = false;
    EXPECT_EQ(ZT::removeCMSIfSigned(wrapped, &wasSigned), profile);
    EXPECT_TRUE(wasSigned);
    // The flag is still true from the call before, so this also shows that it gets reset for
    // unsigned data.
    EXPECT_EQ(ZT::removeCMSIfSigned(profile, &wasSigned), profile);
    EXPECT_FALSE(wasSigned);
    // No signer is looked for: among thousands that would take minutes.
    const QByteArray unnamed = openssl.run("cms -sign -binary -nodetach -nocerts -outform DER "
                                           "-in profile -signer x.crt -inkey x.key");
    EXPECT_EQ(ZT::removeCMSIfSigned(unnamed), profile);
    // A signature without content is left as it is.
    EXPECT_EQ(ZT::removeCMSIfSigned(detached, &wasSigned), detached);
    EXPECT_TRUE(wasSigned);
    EXPECT_EQ(ZT::removeCMSIfSigned("", &wasSigned), "");
    EXPECT_FALSE(wasSigned);
}
