#include "agent/enrolment/security.h"

#include "inventory/ZTIClient.h"
#include "rest/clients.h"
#include "rest/django_service.h"
#include "support/captured_log.h"
#include "support/companion.h"
#include "support/file_steps.h"
#include "support/test_ca.h"
#include "support/wait_for.h"
#include "transport/trust/certificates.h"
#include "transport/trust/revocation_store.h"

#include <QAbstractEventDispatcher>
#include <QDir>
#include <QTemporaryDir>
#include <QTimerEvent>

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

constexpr char kFetch[] = "POST auth/api/v1/client/certificate/*";
constexpr char kRenew[] = "POST auth/api/v1/client/certificate_renewal";
constexpr char kEnrol[] = "POST linux/enrol";

// Enrols from within the check, as long as the service gives no reason for an endless recursion.
class Device : public Security {
public:
    Device(const QString& folder, const QString& name)
        : Security(folder, "device.key", "device.crt"), name(name)
    {
        QDir().mkpath(folder);
    }

    bool sendCertificateSigningRequest() override
    {
        ZTIClient machine;
        machine.setDeviceId(name);
        onEnrollmentReply(
            LinuxEnrollmentClient::instance().enrol(createCertificateSigningRequest(machine)));
        return true;
    }
    void scheduleRetry() override { willRetry = true; }
    QString machineCommonName() override { return name; }
    bool checkHook() override { return false; }
    void checkFallbackHook() override { checkCertificate(); }

    QSslCertificate installed() { return tlsSettings().sslConfiguration.localCertificate(); }

    const QString name;
    bool willRetry = false;
};

enum class Timer { Daily, Revocations };

// Lets that timer's time be up.
void fireTimer(Security& object, Timer which)
{
    for (const auto& timer : QAbstractEventDispatcher::instance()->registeredTimers(&object)) {
        if ((std::chrono::milliseconds(timer.interval) == 24h) == (which == Timer::Daily)) {
            QTimerEvent event(timer.timerId);
            QCoreApplication::sendEvent(&object, &event);
            return;
        }
    }
    ADD_FAILURE() << "no such timer";
}

class Lifecycle : public testing::Test {
protected:
    Lifecycle()
    {
        setPinnedRestCertificate(ca.certificate("server"));
        LinuxEnrollmentClient::instance();
        ZT::DjangoService::instance().configure("127.0.0.1", companion.port(), {}, false);
    }

    // With the CA in its folder, and what test-ca issues with these options.
    std::unique_ptr<Device> deviceWith(const QString& options)
    {
        const QString name = "M" + QString::number(++m_devices);
        auto device = std::make_unique<Device>(ca.path(name), name);
        ca.run(QStringList{"issue", name, "--san=DNS:client.nats.zephtor"} +
               options.split(' ', Qt::SkipEmptyParts));
        put(device->keyPath(), ca.read(name + ".key"));
        put(device->certificatePath(), ca.read(name + ".crt"));
        put(device->caForClientsPath(), ca.read("ca_for_clients.crt"));
        replaceCaForClients({}); // as in a new process
        return device;
    }

    static void put(const QString& path, const QByteArray& content)
    {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }

    // Makes the service know the device with another key.
    void enrolTwin(const Device& device)
    {
        Device(ca.path("twin of " + device.name), device.name).sendCertificateSigningRequest();
    }

    // What the service is asked in one check, and what becomes of the files.
    std::string check(Device& device)
    {
        const qsizetype earlier = companion.requests().size();
        const QByteArray key = readFileContents(device.keyPath());
        const QByteArray certificate = readFileContents(device.certificatePath());
        device.willRetry = false;
        device.checkCertificate();

        QStringList words;
        for (const QJsonObject& request : companion.requests().mid(earlier)) {
            const QString path = request["path"].toString();
            if (path.startsWith("/crl/"))
                continue;
            words << (path.endsWith("ca_for_clients") ? "ca"
                      : path.endsWith("enrol")        ? "enrol"
                      : path.endsWith("renewal")      ? "renew"
                      : request["verb"] == "GET"      ? "fetch-by-name"
                                                      : "fetch") +
                         (request["status"] == 200 ? ""
                                                   : QString::number(request["status"].toInt()));
        }
        const auto fate = [](const QString& path, const QByteArray& before) {
            return !QFile::exists(path) ? "no" : readFileContents(path) == before ? "same" : "new";
        };
        words << "->" << fate(device.keyPath(), key) << "key,"
              << fate(device.certificatePath(), certificate) << "certificate";
        if (!device.installed().isNull())
            words << (device.installed() == device.certAndPKey().certificate()
                          ? "installed"
                          : "(old one serves)");
        if (device.willRetry)
            words << "retry";
        return words.join(' ').toStdString();
    }

    TestCa ca;
    Companion companion{ca.folder()};

    int m_devices = 0;
};

} // namespace

TEST_F(Lifecycle, TakesTheStepThatTheFilesDemand)
{
    using Change = std::function<void(Device&)>;
    const Change damage = [](Device& device) { put(device.certificatePath(), "<html>"); };
    const Change lose = [](Device& device) { QFile::remove(device.certificatePath()); };
    const struct {
        const char* options;
        Change change;
        const char* expected;
    } cases[] = {
        {"", {}, "-> same key, same certificate installed"},
        {"--san=URI:urn:device", {}, "-> same key, same certificate installed"},
        {"--days=0", {}, "enrol -> same key, new certificate installed"},
        {"--days=150", {}, "renew -> same key, new certificate installed"},
        {"--key=P-384", {}, "renew -> new key, new certificate installed"},
        {"--key=P-384 --days=150", {}, "renew -> new key, new certificate installed"},
        {"--san=", {}, "renew -> same key, new certificate installed"},
        {"--cn=other", {}, "enrol -> same key, new certificate installed"},
        {"",
         [&](Device& device) {
             ca.run({"revoke", device.name});
         },
         "enrol -> same key, new certificate installed"},
        {"", [&](Device& device) { put(device.keyPath(), ca.read("console.key")); },
         "enrol -> same key, new certificate installed"},
        {"", [](Device& device) { put(device.keyPath(), "damaged"); },
         "enrol400 -> no key, no certificate"},
        {"", [](Device& device) { QFile::remove(device.keyPath()); },
         "enrol -> new key, new certificate installed"},
        {"", damage, "fetch400 enrol -> same key, new certificate installed"},
        {"", [&](Device& device) { lose(device), enrolTwin(device); },
         "fetch409 enrol -> same key, new certificate installed"},
        {"", [](Device& device) { put(device.caForClientsPath(), ""); },
         "ca -> same key, same certificate installed"},
        {"",
         [&](Device&) {
             ca.run({"ca", "ca_for_clients", "--cn=New CA"});
         },
         "ca enrol -> new key, new certificate installed"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << "row " << &row - cases);
        const auto device = deviceWith(row.options);
        if (row.change)
            row.change(*device);
        EXPECT_EQ(check(*device), row.expected);
        if (!device->installed().isNull()) {
            EXPECT_EQ(serverIdentity()->chain, QList{device->installed()});
            EXPECT_EQ(check(*device), "-> same key, same certificate installed");
        }
    }
}

TEST_F(Lifecycle, WaitsUntilItsRequestIsAccepted)
{
    companion.change(kEnrol, {{"hold", true}});
    Device device(ca.path("empty"), "Käthe's a/b");
    int replies = 0;
    QObject::connect(&device, &Security::enrollmentDone, [&] { ++replies; });
    EXPECT_EQ(check(device), "ca enrol -> new key, no certificate retry");
    EXPECT_EQ(check(device), "fetch404 -> same key, no certificate retry");
    EXPECT_TRUE(
        companion.requests(kEnrol).first()["body"].toString().contains(R"("platform":"L")"));

    Device twin(ca.path("twin"), device.name);
    EXPECT_EQ(check(twin), "ca enrol409 -> new key, no certificate retry");
    EXPECT_EQ(check(twin), "fetch409 -> same key, no certificate retry");

    AuthRestClient::instance().acceptCertificateSigningRequests({device.name});
    companion.change(kFetch, {{"status", 503}});
    EXPECT_EQ(check(device), "fetch503 -> same key, no certificate retry");
    companion.change(kFetch, {{"status", 405}});
    EXPECT_EQ(check(device), "fetch405 fetch-by-name -> same key, new certificate installed");
    EXPECT_EQ(check(twin), "fetch405 fetch-by-name enrol -> same key, no certificate retry");
    EXPECT_EQ(replies, 1);
}

TEST_F(Lifecycle, KeepsAValidCertificateThatCannotBeRenewed)
{
    const struct {
        const char* options;
        QJsonObject answer;
        const char* requests;
    } cases[] = {
        {"--days=150", {{"status", 503}}, "renew503 fetch400"},
        {"--days=150 --san=", {{"status", 503}}, "renew503 fetch400"},
        {"--days=150", {{"text", "Please log on"}}, "renew"},
        {"--days=150", {{"file", "console.crt"}}, "renew"},
        {"--days=150", {{"days", 0}}, "renew"},
        {"--key=P-384", {{"text", "Please log on"}}, "renew"},
    };
    for (const auto& row : cases) {
        companion.change(kRenew, row.answer);
        EXPECT_EQ(check(*deviceWith(row.options)),
                  row.requests + std::string(" -> same key, same certificate installed retry"))
            << "row " << &row - cases;
    }
    companion.change(kRenew, {});
    // No certificate is asked for a key that could get lost.
    for (const auto& [blocked, requests] :
         {std::pair{"/device.key.new", ""}, {"/device.crt.new", "renew "}}) {
        const auto device = deviceWith("--key=P-384");
        QDir().mkpath(ca.path(device->name) + blocked);
        EXPECT_EQ(check(*device),
                  requests + std::string("-> same key, same certificate installed retry"));
    }
}

TEST_F(Lifecycle, TriesAgainWhenTheDiskTakesNoCertificate)
{
    Device device(ca.path("full"), "full");
    const QString blocked = device.certificatePath() + ".new";
    QDir().mkpath(blocked);
    EXPECT_EQ(check(device), "ca enrol -> new key, no certificate retry");
    EXPECT_EQ(check(device), "fetch -> same key, no certificate retry");
    QDir().rmdir(blocked);
    EXPECT_EQ(check(device), "fetch -> same key, new certificate installed");
}

TEST_F(Lifecycle, RenewsOnceACheck)
{
    companion.change(kRenew, {{"days", 90}});
    const auto device = deviceWith("--days=150");
    EXPECT_EQ(check(*device), "renew -> same key, new certificate installed");
    EXPECT_EQ(check(*device), "renew -> same key, new certificate installed");

    companion.change(kRenew, {{"san", ""}});
    const CapturedLog log;
    EXPECT_EQ(check(*deviceWith("--san=")),
              "renew -> same key, new certificate (old one serves) retry");
    EXPECT_EQ(log.count("Scheduling a renewal later."), 1);
}

TEST_F(Lifecycle, RecoversFromARenewalThatWentHalfWay)
{
    const auto device = deviceWith("--days=150");
    AuthRestClient::instance().requestCertificateRenewal(device->certAndPKey(), {});
    EXPECT_EQ(check(*device), "renew403 fetch -> same key, new certificate installed");

    companion.change(kRenew, {{"status", 404}});
    companion.change(kEnrol, {{"hold", true}});
    EXPECT_EQ(check(*deviceWith("--key=P-384")),
              "renew404 fetch400 enrol -> new key, no certificate (old one serves) retry");
}

// The files as an end between any two steps of a renewal with a new key leaves them.
TEST_F(Lifecycle, AKilledRenewalLeavesAPairThatFits)
{
    const auto device = deviceWith("--days=150 --key=P-384");
    const QByteArray oldKey = readFileContents(device->keyPath());
    const QByteArray oldCertificate = readFileContents(device->certificatePath());
    const QString waiting = device->keyPath() + ".new";

    companion.change(kRenew, {{"status", 503}});
    companion.change(kFetch, {{"status", 503}});
    check(*device);
    const QByteArray newKey = readFileContents(waiting);
    EXPECT_FALSE(newKey.isEmpty()) << "it must not be lost with an answer that doesn't arrive";
    companion.change(kRenew, {});
    EXPECT_EQ(check(*device), "renew -> new key, new certificate installed");
    const QByteArray newCertificate = readFileContents(device->certificatePath());
    EXPECT_EQ(readFileContents(device->keyPath()), newKey);
    EXPECT_FALSE(QFile::exists(waiting));

    put(device->keyPath(), oldKey);
    put(waiting, newKey);
    EXPECT_EQ(check(*device), "-> new key, same certificate installed");
    EXPECT_EQ(readFileContents(device->keyPath()), newKey);
    EXPECT_EQ(readFileContents(device->certificatePath()), newCertificate);
}

// Of a renewal with a new key, and of an enrolment.
TEST_F(Lifecycle, ADeviceThatIsCutOffAtAnyStepHasACertificateThatFitsAfterItsNextStart)
{
    const auto enrolled = [&] { return deviceWith("--days=150 --key=P-384"); };
    const auto fresh = [&] {
        const QString name = "fresh " + QString::number(++m_devices);
        return std::make_unique<Device>(ca.path(name), name);
    };
    for (const auto& make :
         std::initializer_list<std::function<std::unique_ptr<Device>()>>{enrolled, fresh}) {
        std::unique_ptr<Device> device;
        atEveryStep(
            [&] {
                device = make();
                return QStringList{QFileInfo(device->keyPath()).path()};
            },
            [&] { device->checkCertificate(); },
            [&] {
                Device successor(QFileInfo(device->keyPath()).path(), device->name);
                for (int tries = 0; tries < 2 && successor.installed().isNull(); ++tries)
                    successor.checkCertificate();
                const CertAndPKey pair = successor.certAndPKey();
                EXPECT_TRUE(pair.keyMatchesCertificate());
                EXPECT_EQ(successor.installed(), pair.certificate());
                EXPECT_EQ(pair.certificate().subjectInfo(QSslCertificate::CommonName),
                          QStringList{device->name});
            });
    }
}

TEST_F(Lifecycle, InstallsNothingThatItCannotTrust)
{
    ca.run({"ca", "other"});
    const auto foreign = deviceWith("--ca=other");
    EXPECT_EQ(check(*foreign), "-> same key, same certificate retry");
    EXPECT_EQ(check(*foreign), "ca enrol -> new key, new certificate installed");

    companion.change("GET crl/*", {{"file", "other.crl"}});
    EXPECT_EQ(check(*deviceWith("")), "ca -> same key, same certificate retry");
    companion.change("GET crl/*", {});

    // A revocation that comes while it runs.
    companion.change(kEnrol, {{"hold", true}});
    const auto revoked = deviceWith("");
    updateCaForClientsIfChanged(revoked->getCAForClients());
    ca.run({"revoke", revoked->name});
    revoked->refreshCrlAndScheduleCheck(0);
    EXPECT_TRUE(waitFor([&] { return revoked->willRetry; }));
    EXPECT_TRUE(revoked->installed().isNull());
    EXPECT_FALSE(QFile::exists(revoked->certificatePath()));
}

TEST_F(Lifecycle, RenewsByItselfEveryDay)
{
    const auto device = deviceWith("--days=150");
    companion.change(kRenew, {{"status", 503}});
    ASSERT_TRUE(device->checkCertificate());
    const QSslCertificate old = device->installed();
    fireTimer(*device, Timer::Daily);
    EXPECT_EQ(device->installed(), old);

    companion.change(kRenew, {});
    fireTimer(*device, Timer::Daily);
    EXPECT_GT(device->installed().expiryDate(), old.expiryDate());
    fireTimer(*device, Timer::Daily);
    EXPECT_EQ(companion.requests(kRenew).size(), 3);
}

TEST_F(Lifecycle, LearnsOfRevocationsByItself)
{
    const auto device = deviceWith("");
    int refreshes = 0;
    QObject::connect(device.get(), &Security::signalCRLUpdated, [&] { ++refreshes; });
    fireTimer(*device, Timer::Revocations);
    EXPECT_EQ(refreshes, 0) << "without a CA";

    ASSERT_TRUE(device->checkCertificate());
    ca.run({"revoke", device->name});
    EXPECT_FALSE(isCertificateRevoked(device->installed()));
    fireTimer(*device, Timer::Revocations);
    EXPECT_EQ(refreshes, 1);
    EXPECT_TRUE(isCertificateRevoked(device->installed()));
}

TEST_F(Lifecycle, KeepsItsIdentityWhenItTrustsOtherCas)
{
    const auto device = deviceWith("");
    ASSERT_TRUE(device->checkCertificate());
    QSslConfiguration other;
    other.setCaCertificates({ca.certificate("ca_for_clients")});
    QSslConfiguration whenTold;
    QObject::connect(device.get(), &Security::caUpdated,
                     [&] { whenTold = device->tlsSettings().sslConfiguration; });
    device->applyCaCertificates(other);
    EXPECT_EQ(whenTold.caCertificates(), other.caCertificates());
    EXPECT_EQ(whenTold.localCertificate(), device->certAndPKey().certificate());
}

TEST(CertificateFiles, TakeTheCertificateBackWhenTheKeyCannotFollow)
{
    const QTemporaryDir folder;
    const CertificateFiles files(folder.path(), "key", "certificate");
    ASSERT_TRUE(files.writeCertificate("old"));
    QDir().mkpath(files.keyPath); // no file can be renamed to that
    EXPECT_FALSE(files.writePair("new key", "new"));
    EXPECT_EQ(readFileContents(files.certificatePath), "old");
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files), QStringList{"certificate"});
}
