/*
 * Checks the key file that protects secrets in the database: a 32-byte key, a separator and a
 * vector of at least 16 bytes. The file is read anew on each use, so a test can swap the key by
 * writing the file again under the same path. Files that don't hold both parts in full are refused
 * with one common message.
 */
#include "transport/crypto/database_key.h"

#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

const QByteArray kKey(32, 'k');
const QByteArray kVector(16, 'v');
const QByteArray kSeparator("\n__sep__\n");

class DatabaseKey : public testing::Test {
protected:
    QString keyFile(const QByteArray& content)
    {
        QFile file(folder.filePath("key.aes"));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
        return file.fileName();
    }

    // An empty result means that the file was accepted.
    std::string refusal(const QString& path)
    {
        try {
            openDBEncryptionKeyFile(path);
        } catch (const std::runtime_error& error) {
            return error.what();
        }
        return "";
    }

    QTemporaryDir folder;
};

} // namespace

TEST_F(DatabaseKey, GivesBackWhatItEncrypted)
{
    const QString path = keyFile(kKey + kSeparator + kVector);
    // The length is given because the text has a zero byte inside, at which a plain C string would
    // end. The four bytes are padded to one block of 16.
    const QByteArray secret("p\0ss", 4);
    const QByteArray cipherText = encryptUsingDBEncryptionKeyFile(path, secret);
    EXPECT_EQ(cipherText.size(), 16);
    EXPECT_EQ(decryptUsingDBEncryptionKeyFile(path, cipherText), secret);
    // Stored secrets are compared and looked up by their cipher text.
    EXPECT_EQ(encryptUsingDBEncryptionKeyFile(path, secret), cipherText);

    // This replaces the file behind the same path. All values are fixed, so the wrong key gives
    // the same bad padding in each run, while a random key could now and then hit a valid one.
    keyFile(QByteArray(32, 'x') + kSeparator + kVector);
    EXPECT_THROW(decryptUsingDBEncryptionKeyFile(path, cipherText), std::runtime_error);
}

TEST_F(DatabaseKey, EndsAtTheFirstSeparator)
{
    // The key begins with the same byte as the separator, which must not end it early. A second
    // separator belongs to the vector, making it 16 + 9 = 25 bytes long.
    const QByteArray key = "\n" + kKey.mid(1);
    const AesKey read = openDBEncryptionKeyFile(keyFile(key + kSeparator + kVector + kSeparator));
    EXPECT_EQ(read.key, key);
    EXPECT_EQ(read.iv, kVector + kSeparator);
}

TEST_F(DatabaseKey, RefusesFilesThatHoldNoWholeKey)
{
    const QByteArray cases[] = {"", kKey + kVector, kKey.mid(1) + kSeparator + kVector,
                                kKey + kSeparator + kVector.mid(1)};
    for (const QByteArray& content : cases)
        EXPECT_EQ(refusal(keyFile(content)), "Invalid db encryption key file")
            << content.toStdString();
    EXPECT_EQ(refusal("/no/such/file"), "Cannot open db encryption key file /no/such/file");
}

TEST_F(DatabaseKey, NothingNeedsNoKey)
{
    // The path doesn't exist, so these calls succeed only if the file isn't opened.
    EXPECT_EQ(encryptUsingDBEncryptionKeyFile("/no/such/file", ""), "");
    EXPECT_EQ(decryptUsingDBEncryptionKeyFile("/no/such/file", ""), "");
}
