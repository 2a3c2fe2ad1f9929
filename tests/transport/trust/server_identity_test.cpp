/*
 * Checks that the server's identity follows its certificate and key files, but changes only when
 * both are complete and belong together. The test replaces the files one at a time while a
 * ServerIdentityFiles object exists, and polls serverIdentity() for the change or for its absence.
 */
#include "transport/trust/server_identity.h"

#include "support/test_ca.h"
#include "support/wait_for.h"
#include "transport/crypto/keys.h"

#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

class ServerIdentityTest : public testing::Test {
protected:
    // QFile::rename() doesn't overwrite, so the old file is removed first and is missing for a
    // moment.
    void install(const QString& name, const QByteArray& content)
    {
        // As installers do it: written beside, then put in its place.
        QFile file(folder.filePath(name + ".new"));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
        file.close();
        QFile::remove(folder.filePath(name));
        ASSERT_TRUE(file.rename(folder.filePath(name)));
    }

    bool waitForIdentity(const QString& name)
    {
        return waitFor([&] {
            // One copy for all checks, as the identity may change between two calls. The test for
            // emptiness must precede first().
            const auto identity = serverIdentity();
            return !identity->isEmpty() && identity->chain.first() == ca.certificate(name) &&
                   publicKeyOf(identity->key) == ca.certificate(name).publicKey();
        });
    }

    TestCa ca;
    QTemporaryDir folder;
};

} // namespace

TEST_F(ServerIdentityTest, ChangesOnlyWhenTheFilesFitTogether)
{
    install("server.crt", ca.read("server.crt") + ca.read("ca_for_clients.crt"));
    install("server.key", ca.read("server.key"));
    const ServerIdentityFiles files(folder.filePath("server.crt"), folder.filePath("server.key"),
                                    nullptr);
    // Read without waiting: the constructor has already loaded the pair.
    const auto first = serverIdentity();
    EXPECT_EQ(first->chain, QList({ca.certificate("server"), ca.certificate("ca_for_clients")}));

    // The new certificate arrives some time before its key.
    install("server.crt", ca.read("nats_server.crt"));
    // The new certificate doesn't fit the old key, so for half a second nothing may change.
    EXPECT_FALSE(waitFor([&] { return serverIdentity() != first; }, 500));
    install("server.key", ca.read("nats_server.key"));
    EXPECT_TRUE(waitForIdentity("nats_server"));

    // A file that ends within its second certificate
    const auto second = serverIdentity();
    // The key alone doesn't fit the current certificate. The next file does fit it, but is cut
    // within the second certificate and must be refused as a whole.
    install("server.key", ca.read("server.key"));
    install("server.crt", ca.read("server.crt") + ca.read("ca_for_clients.crt").left(200));
    EXPECT_FALSE(waitFor([&] { return serverIdentity() != second; }, 500));
    install("server.crt", ca.read("server.crt"));
    EXPECT_TRUE(waitForIdentity("server"));
}
