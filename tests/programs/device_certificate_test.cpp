// `ztdevice enrol` against the companion's services, and what it leaves against `ztxserver -s`.
#include "runtime/process/process_executor.h"
#include "support/client_server.h"
#include "support/openssl_program.h"

#include <QDir>

#include <sys/stat.h>
#include <thread>

namespace {

constexpr char kEnrol[] = "POST linux/enrol";

ProcessOutcome ztdevice(const QStringList& arguments)
{
    return runProcess({buildPath("bin/ztdevice"), arguments, 60000});
}

mode_t modeOf(const char* path)
{
    struct stat status = {};
    stat(path, &status);
    return status.st_mode & 07777;
}

} // namespace

TEST(DeviceCertificate, ADeviceWithAnEmptyFolderGetsToItsServer)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    server.start();
    Companion& companion = *server.system.companion;
    const QString ca = server.system.certificates() + "/ca_for_clients.crt";
    QDir().mkpath("/private/trusted");
    QFile::copy(ca, "/private/trusted/ca.crt");
    umask(0);
    const auto enrols = [](const char* timeout) {
        const ProcessOutcome outcome =
            ztdevice({"enrol", "/private/own", "--web", "localhost:20443", "--trust",
                      "/private/trusted", "--name", "M1", "--timeout", timeout});
        EXPECT_EQ(outcome.output.contains("Installed: M1, serial "), outcome.succeeded());
        return outcome.succeeded();
    };
    const auto isAnswered = [] {
        return ztdevice({"--tls", "localhost:20017", "--identity", "/private/own/device", "--ca",
                         "/private/own/ca_for_clients.crt", "ZBSI", "ZBHB"})
            .succeeded();
    };

    companion.change(kEnrol, {{"hold", true}});
    EXPECT_FALSE(enrols("0"));
    std::jthread administrator([&] {
        EXPECT_TRUE(waitFor([&] { return !companion.requests("* */certificate/M1").isEmpty(); }));
        (void)runProcess(
            {"/usr/bin/curl",
             {"--cacert", ca, "-d", R"(["M1"])",
              "https://localhost:20443/auth/api/v1/client/accept_certificate_signing_request"},
             60000});
    });
    ASSERT_TRUE(enrols("40"));
    administrator.join();
    EXPECT_TRUE(OpenSslProgram().succeeds("verify -CAfile " + ca + " /private/own/device.crt"));
    EXPECT_EQ(modeOf("/private/own/device.key"), 0600u);
    EXPECT_EQ(modeOf("/private/own/device.crt"), 0644u);
    EXPECT_EQ(modeOf("/private/own/ca_for_clients.crt"), 0644u);
    EXPECT_TRUE(isAnswered());

    EXPECT_TRUE(enrols("0"));
    EXPECT_EQ(companion.requests(kEnrol).size(), 1);
    EXPECT_EQ(companion.requests("POST *renewal").size(), 0);

    server.system.runTestCa({"revoke", "enrolled-M1"});
    server.process.reset();
    server.start(); // which reads the revocations
    ASSERT_TRUE(server.process->waitForLog("CRL(s) updated"));
    EXPECT_FALSE(isAnswered());
    companion.change(kEnrol, {{"days", 0}});
    EXPECT_FALSE(enrols("0"));
    EXPECT_EQ(companion.requests(kEnrol).size(), 2) << "one a round, whatever the answer";
    companion.change(kEnrol, {});
    EXPECT_TRUE(enrols("0"));
    EXPECT_TRUE(isAnswered());
}
