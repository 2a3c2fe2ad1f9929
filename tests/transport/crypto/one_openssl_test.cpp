#include "transport/crypto/openssl.h"

#include <QFile>
#include <QSslSocket>

#include <gtest/gtest.h>
#include <libpq-fe.h>
#include <nats/nats.h>
#include <openssl/crypto.h>

// Qt loads its TLS library by name, the clients of the database and of the message bus bring
// theirs. Two copies in one process would each have keys, providers and errors of their own.
TEST(Process, HasOneCopyOfOpenSslInTheRightVersion)
{
    ASSERT_TRUE(QSslSocket::supportsSsl());
    EXPECT_EQ(QSslSocket::sslLibraryVersionString(), OpenSSL_version(OPENSSL_VERSION));
    PQfinish(PQconnectdb("host=127.0.0.1 port=1 sslmode=require"));
    natsOptions* options = nullptr;
    ASSERT_EQ(natsOptions_Create(&options), NATS_OK);
    EXPECT_EQ(natsOptions_SetSecure(options, true), NATS_OK);
    natsOptions_Destroy(options);

    QFile maps("/proc/self/maps");
    ASSERT_TRUE(maps.open(QIODevice::ReadOnly));
    QSet<QByteArray> copies;
    for (const QByteArray& line : maps.readAll().split('\n')) {
        const QByteArray path = line.mid(line.indexOf('/'));
        if (path.contains("/libssl") || path.contains("/libcrypto"))
            copies.insert(path);
    }
    EXPECT_EQ(copies, QSet<QByteArray>({OPENSSL_LIBRARY_DIR "/libssl.so.3",
                                        OPENSSL_LIBRARY_DIR "/libcrypto.so.3"}));
    EXPECT_GE(OpenSSL_version_num(), 0x30500000UL);
}
