/*
 * Checks that changes to a file of CA certificates reach Qt's default TLS configuration, and
 * through it the requests of a client that already exists. The store watches a folder, the tests
 * write, extend or delete the file in it, and then wait until the configuration shows the effect.
 * Requests to a companion server with a certificate from the test CA show whom the client trusts,
 * and the process's open sockets show whether a connection was kept.
 */
#include "peers/trust_store.h"

#include "rest/rest_client.h"
#include "support/captured_log.h"
#include "support/companion.h"
#include "support/test_ca.h"
#include "support/wait_for.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <set>

namespace {

// Tells connections apart, also when a new one has the descriptor of an old one.
std::set<std::string> socketsOfThisProcess()
{
    std::set<std::string> sockets;
    for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd")) {
        // A descriptor may be closed while the folder is being listed. With an error code,
        // read_symlink() then returns an empty path instead of throwing, and the entry is passed
        // over.
        std::error_code closedMeanwhile;
        const std::string name = std::filesystem::read_symlink(file, closedMeanwhile);
        if (name.starts_with("socket:"))
            sockets.insert(name);
    }
    return sockets;
}

class TrustStore : public testing::Test {
protected:
    void write(const QByteArray& content, QIODevice::OpenMode mode = QIODevice::WriteOnly)
    {
        QFile file(path);
        ASSERT_TRUE(file.open(mode));
        file.write(content);
    }
    // Waits for the state asked for, so false means until the certificate is gone. If it never was
    // there, this returns true at once.
    bool becomesTrusted(const char* name, bool isTrusted = true)
    {
        return waitFor([&] {
            return QSslConfiguration::defaultConfiguration().caCertificates().contains(
                       ca.certificate(name)) == isTrusted;
        });
    }

    // The order matters: path and store take their folder from ca, which therefore has to be
    // constructed first and destroyed last.
    TestCa ca;
    const QString path = ca.path("trusted [new]/ca");
    SSLCertificateTrustStore store{nullptr, ca.path("trusted [new]")};
};

} // namespace

TEST_F(TrustStore, DecidesWhomTheNextRequestTrusts)
{
    const CapturedLog log;
    Companion companion(ca.folder());
    const RestClient client("127.0.0.1", companion.port(), {});
    EXPECT_TRUE(client.get("api/fingerprint").failed());

    // The file holds two certificates, but the device's isn't taken in. That is why the log speaks
    // of one.
    write(ca.read("ca_for_clients.crt") + ca.read("device.crt"));
    ASSERT_TRUE(becomesTrusted("ca_for_clients"));
    EXPECT_TRUE(becomesTrusted("device", false));
    EXPECT_GT(log.count("SSL trust store updated with 1 certificate(s)."), 0);
    EXPECT_EQ(client.get("api/fingerprint").status, 200);

    // While the CAs stay as they are, so does the connection.
    const auto sockets = socketsOfThisProcess();
    EXPECT_EQ(client.get("api/fingerprint").status, 200);
    // The sockets after the request are all among those before it, so no new connection was
    // opened.
    EXPECT_TRUE(std::ranges::includes(sockets, socketsOfThisProcess()));

    // A request that is under way isn't lost with its connections.
    companion.change("GET api/health_check", {{"delay", 1}});
    int status = -1;
    client.getWithCallback("api/health_check", &store,
                           [&](const NetworkReply& reply) { status = reply.status; });
    QFile::remove(path);
    ASSERT_TRUE(becomesTrusted("ca_for_clients", false));
    // A new request already fails, although the older one hasn't necessarily been answered yet.
    EXPECT_TRUE(client.get("api/fingerprint").failed());
    ASSERT_TRUE(waitFor([&] { return status >= 0; }));
    EXPECT_EQ(status, 200);
    EXPECT_TRUE(waitFor([&] { return !std::ranges::includes(socketsOfThisProcess(), sockets); }))
        << "the connection ends with its last request";
}

TEST_F(TrustStore, NoticesWhatIsWrittenIntoAFile)
{
    ca.run({"ca", "other"});
    int updates = 0;
    QObject::connect(&store, &SSLCertificateTrustStore::updated, [&] { ++updates; });
    const QByteArray pem = ca.read("ca_for_clients.crt");
    // The first 100 bytes are not yet a whole certificate. Waiting for an update makes sure that
    // the store has seen this state before the rest follows.
    write(pem.left(100));
    ASSERT_TRUE(waitFor([&] { return updates > 0; }));
    // Appending changes the content but not the folder's entries, so watching the folder alone
    // would miss it.
    write(pem.mid(100), QIODevice::Append);
    EXPECT_TRUE(becomesTrusted("ca_for_clients"));

    // The same file now holds binary DER instead of PEM, and what it held before must no longer be
    // trusted.
    write(ca.certificate("other").toDer());
    EXPECT_TRUE(becomesTrusted("other"));
    EXPECT_TRUE(becomesTrusted("ca_for_clients", false));
}
