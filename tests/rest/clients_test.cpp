/*
 * Runs the REST clients against Companion servers on this machine, which speak TLS with
 * certificates of a TestCa, record each request and can be told to answer differently. A test
 * changes an answer with change(), makes a call, and compares both the reply and what requests()
 * has recorded. Clients that belong to the web service get their address and secret through
 * configureService(), the inventory client directly through configure(). Changes of status arrive
 * later than the call that causes them, hence the many waitFor(). The TLS defaults, the pinned
 * certificate and the singletons are shared by the whole process and outlast a test.
 */
#include "rest/clients.h"
#include "rest/django_service.h"
#include "rest/inventory_client.h"
#include "runtime/paths.h"
#include "support/companion.h"
#include "support/made_up_machine.h"
#include "support/openssl_program.h"
#include "support/own_folders.h"
#include "support/test_ca.h"
#include "support/wait_for.h"
#include "transport/trust/certificates.h"

#include <QDir>
#include <QElapsedTimer>
#include <QTcpServer>
#include <QTcpSocket>

#include <gtest/gtest.h>

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

using namespace std::chrono_literals;

namespace {

// The CA is made once for a suite, while each test gets a Companion and an inventory client of its
// own. The derived fixture below is a suite of its own and so makes the CA anew.
class Clients : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        s_ca = std::make_unique<TestCa>();
        // As in the server processes: the default accepts any peer.
        QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
        // QueryPeer lets a connection go on whatever certificate the peer shows. The tests with
        // foreign servers can therefore pass only if the clients demand verification themselves.
        tls.setPeerVerifyMode(QSslSocket::QueryPeer);
        tls.setCaCertificates({s_ca->certificate("ca_for_clients")});
        QSslConfiguration::setDefaultConfiguration(tls);
    }
    static void TearDownTestSuite() { s_ca.reset(); }

    // The body runs when the members exist, so the port is known. The false leaves the first check
    // to checkNow(), which repeats the same settings with true; a test can connect watch() before
    // it.
    Clients() { inventory.configure("localhost", companion.port(), "secret", false); }

    // What a client has announced since the watch began.
    static auto watch(DjangoRestClient& client)
    {
        // Shared between the connection and the test, so the list stays valid whichever of the two
        // ends first. One test destroys its client while it still holds the list.
        auto changes = std::make_shared<QList<bool>>();
        QObject::connect(&client, &DjangoRestClient::statusChanged,
                         [changes](bool online) { changes->append(online); });
        return changes;
    }
    void checkNow(DjangoRestClient& client)
    {
        client.configure(client.host(), client.port(), client.sharedSecret(), true);
    }

    TestCa& ca = *s_ca;
    // Needs the folder of the CA above. The inventory client is declared after it and is therefore
    // destroyed before its server.
    Companion companion{ca.folder()};
    DjangoRestClient inventory{"", 0, "inv/api/v1"};

private:
    static inline std::unique_ptr<TestCa> s_ca;
};

void configureService(quint16 port, const char* secret)
{
    gpb_server::Preferences preferences;
    preferences.mutable_mdm()->set_host("localhost");
    preferences.mutable_mdm()->set_admin_ssl_port(port);
    // Just the admin port leads to the Companion, so a client that took this one instead would not
    // reach it.
    preferences.mutable_mdm()->set_server_ssl_port(1);
    preferences.mutable_mdm()->set_shared_secret(secret);
    ZT::DjangoService::instance().pushMdmServerConfiguration(preferences);
}

TEST_F(Clients, AnnounceEachChangeOfTheServiceOnce)
{
    const auto changes = watch(inventory);
    checkNow(inventory);
    ASSERT_TRUE(waitFor([&] { return inventory.isOnline(); }));
    companion.stop();
    checkNow(inventory);
    ASSERT_TRUE(waitFor([&] { return !inventory.isOnline(); }));
    companion.start(); // the next check comes by itself
    ASSERT_TRUE(waitFor([&] { return inventory.isOnline(); }));
    // Further checks that find the same state must not add an entry.
    EXPECT_EQ(*changes, QList<bool>({true, false, true}));
}

TEST_F(Clients, FollowTheServerOfAnotherClient)
{
    DashBoardClient dashboard;
    checkNow(inventory);
    ASSERT_TRUE(waitFor([&] { return inventory.isOnline(); }));
    // Passes on the present state at once: the dashboard is online without a check of its own.
    // Later changes of the secret or the server follow by themselves.
    DjangoRestClient::connectStatusChanged(dashboard, inventory);
    EXPECT_TRUE(dashboard.isOnline());

    inventory.setSharedSecret("renewed");
    EXPECT_EQ(dashboard.sharedSecret(), "renewed");
    EXPECT_TRUE(dashboard.isOnline());

    TestCa otherFolder;
    Companion moved(otherFolder.folder());
    const auto changes = watch(dashboard);
    // That the old server was online says nothing about the new one, so the move alone takes the
    // dashboard offline, and it announces that once. A new secret for the same server, as above,
    // leaves it online. The dashboard keeps its own base path in either case.
    inventory.configure("127.0.0.1", moved.port(), "renewed", false);
    EXPECT_EQ(dashboard.port(), moved.port());
    EXPECT_EQ(dashboard.buildUrl("server/x"),
              QUrl(QString("https://127.0.0.1:%1/dashboard/server/x").arg(moved.port())));
    EXPECT_EQ(*changes, QList<bool>({false}));
}

TEST_F(Clients, CheckSessionsAtTheAuthService)
{
    configureService(companion.port(), "token");
    const NetworkReply reply = AuthRestClient::instance().checkSession("abc");
    EXPECT_EQ(reply.toString(), "");
    EXPECT_EQ(reply.json().toMap()["session_key_hash"], "abc");
    EXPECT_TRUE(reply.json().toMap()["permissions"].toList().contains("ztauth.users.administer"));
    const QList<QJsonObject> requests = companion.requests("POST auth/api/v1/check_session");
    ASSERT_EQ(requests.size(), 1);
    EXPECT_EQ(requests[0]["headers"]["Authorization"], "Bearer token");

    // The explanation that the service gives under "details" has to reach the end of the reply's
    // text, so that the caller can show it.
    companion.change("* auth/*", {{"status", 403}, {"json", QJsonObject{{"details", "unknown"}}}});
    const NetworkReply refused = AuthRestClient::instance().checkSession("abc");
    EXPECT_EQ(refused.status, 403);
    EXPECT_TRUE(refused.toString().endsWith(": unknown"));
}

TEST_F(Clients, SendNoSecretToAForeignServer)
{
    // This CA isn't in the list that the suite has set up. The handshake has to fail before a
    // request with its Authorization header goes out, which is why the impostor must not have
    // recorded a request at all.
    TestCa foreign;
    Companion impostor(foreign.folder());
    inventory.configure("localhost", impostor.port(), "secret", false);
    const NetworkReply reply = inventory.get("field_type/");
    EXPECT_EQ(reply.errorNumber, QNetworkReply::SslHandshakeFailedError);
    EXPECT_TRUE(reply.failed());
    EXPECT_TRUE(impostor.requests().isEmpty());
}

TEST_F(Clients, KeepTheSecretFromOtherOrigins)
{
    // It has the same CA and the same host name, and just the port differs. So if the client
    // doesn't follow the redirection, it is because of the other origin and not because of the
    // certificate.
    Companion other(ca.folder());
    const QString address =
        QString("https://localhost:%1/crl/ca_for_clients.crl").arg(other.port());
    companion.change("GET inv/api/v1/away",
                     {{"status", 302}, {"headers", QJsonObject{{"Location", address}}}});
    companion.change("GET inv/api/v1/near",
                     {{"status", 302}, {"headers", QJsonObject{{"Location", "field_type/"}}}});
    EXPECT_FALSE(inventory.get("near").failed());
    EXPECT_TRUE(inventory.get("away").failed());
    // A request without the secret may follow the same redirection. It is the single one recorded
    // below: the client's own call to "away" never got there.
    const NetworkReply list = RestClient::sendGet(QNetworkRequest(inventory.buildUrl("away")));
    EXPECT_EQ(list.body, ca.read("ca_for_clients.crl"));
    const QList<QJsonObject> redirected = companion.requests("GET crl/*"); // of both, in one folder
    ASSERT_EQ(redirected.size(), 1);
    EXPECT_FALSE(redirected[0]["headers"].toObject().contains("Authorization"));
}

TEST_F(Clients, AcceptOnlyThePinnedCertificate)
{
    TestCa unknown;
    Companion pinned(unknown.folder());
    DjangoRestClient client("localhost", pinned.port(), "inv/api/v1");
    EXPECT_TRUE(client.get("field_type/").failed());
    setPinnedRestCertificate(unknown.certificate("server"));
    EXPECT_FALSE(client.get("field_type/").failed());
    // The pin replaces the CA instead of adding to it: this server's certificate was accepted
    // before and is refused now.
    EXPECT_TRUE(inventory.get("field_type/").failed());
    // The pin holds for the whole process and would make the calls of the tests that follow fail.
    setPinnedRestCertificate(QSslCertificate());
}

// Lays a file over /etc/hosts for the whole mount namespace, so callers ask inOwnFolders() first.
// The file is still open when it is mounted; without the flush its lines could still be in the
// buffer.
void nameHosts(const QByteArray& lines)
{
    QFile hosts(installRootPath() + "/hosts");
    EXPECT_TRUE(hosts.open(QIODevice::WriteOnly) && hosts.write(lines) && hosts.flush());
    EXPECT_EQ(QProcess::execute("mount", {"--bind", hosts.fileName(), "/etc/hosts"}), 0);
}

TEST_F(Clients, AcceptTheServersOwnCertificateUnderAnyName)
{
    if (!inOwnFolders())
        return;
    nameHosts("127.0.0.1 mdm.example\n");
    TestCa selfMade;
    Companion webApplication(selfMade.folder());
    DjangoRestClient client("mdm.example", webApplication.port(), "inv/api/v1");
    ASSERT_TRUE(QDir().mkpath(certificatesPath()));
    // The foreign certificate comes first, then the server's own. The same client serves both
    // rounds, so it has to notice the exchanged file without being configured again.
    for (const char* name : {"device", "server"}) {
        // QFile::copy() doesn't overwrite, so the second round would fail without this.
        QFile::remove(serverCertificatePath());
        ASSERT_TRUE(QFile::copy(selfMade.path(QString(name) + ".crt"), serverCertificatePath()));
        EXPECT_EQ(client.get("field_type/").failed(), QString(name) != "server");
    }
    // The single request is from the second round. In the first one the connection ended before
    // anything was sent.
    EXPECT_EQ(webApplication.requests().size(), 1) << "also while it was foreign";
}

// A name can have an address of each kind in a network of its own, also where the machine's has no
// IPv6.
class ClientsOfTwoAddresses : public Clients {
protected:
    void SetUp() override
    {
        // Skipping in SetUp() keeps the body of the test from running.
        if (!QFile::exists("/proc/net/if_inet6"))
            GTEST_SKIP() << "the kernel knows only one kind";
    }
};

// Gives "localhost" two addresses. The first one passes everything on to the service, for a while.
std::unique_ptr<QTcpServer> relayAtFirstAddress(quint16 port)
{
    nameHosts("::1 localhost\n127.0.0.1 localhost\n");
    auto first = std::make_unique<QTcpServer>();
    // Keeps the queue of connections that aren't accepted yet so short that a few sockets can fill
    // it, which the test with the silent address relies on.
    first->setListenBacklogSize(1);
    EXPECT_TRUE(first->listen(QHostAddress::LocalHostIPv6, port));
    QObject::connect(first.get(), &QTcpServer::newConnection, [port, relay = first.get()] {
        QTcpSocket* const in = relay->nextPendingConnection();
        // Its parent is the incoming socket, which in turn belongs to the server. Deleting the
        // server thus ends both halves of each connection. The bytes pass through unread, so TLS
        // is spoken between the client and the Companion.
        auto* const out = new QTcpSocket(in);
        out->connectToHost(QHostAddress::LocalHost, port);
        QObject::connect(in, &QTcpSocket::readyRead, [=] { out->write(in->readAll()); });
        QObject::connect(out, &QTcpSocket::readyRead, [=] { in->write(out->readAll()); });
    });
    return first;
}

TEST_F(ClientsOfTwoAddresses, FindAServiceAtTheOther)
{
    if (!inOwnFolders(Network::Own))
        return;
    auto first = relayAtFirstAddress(companion.port());
    checkNow(inventory);
    ASSERT_TRUE(waitFor([&] { return inventory.isOnline(); }));
    EXPECT_FALSE(first->findChildren<QTcpSocket*>().isEmpty()) << "it took the other one at once";
    // Closes the first address together with the connections through it. The client was using them
    // and has to find the second address by itself, for which it may need several attempts.
    first.reset();
    EXPECT_TRUE(waitFor([&] { return !inventory.get("field_type/").failed(); }, 10'000));
}

// As behind a line that is broken: nothing refuses the connection.
TEST_F(ClientsOfTwoAddresses, FindAServiceAtTheOtherWhenTheFirstIsSilent)
{
    if (!inOwnFolders(Network::Own))
        return;
    const auto first = relayAtFirstAddress(companion.port());
    checkNow(inventory);
    ASSERT_TRUE(waitFor([&] { return inventory.isOnline(); }));
    // The kernel goes on completing connections until the queue is full, so this alone wouldn't
    // make the address silent.
    first->pauseAccepting();
    // Direct children only: each outgoing socket is a child of its incoming one and is deleted
    // with it. A recursive list would hold both and delete the outgoing one twice.
    qDeleteAll(first->findChildren<QTcpSocket*>(Qt::FindDirectChildrenOnly));
    QTcpSocket waiting[3]; // they fill the queue, and nobody else gets an answer
    for (QTcpSocket& socket : waiting) {
        socket.connectToHost(QHostAddress::LocalHostIPv6, companion.port());
        socket.waitForConnected(500);
    }
    // Shows that the queue is full. If the third socket were connected, the client would be as
    // well, and the test would prove nothing.
    ASSERT_NE(waiting[2].state(), QAbstractSocket::ConnectedState);
    // The short time-out ends an attempt at the silent address early enough for others to follow
    // within the 20 seconds.
    const RestCall call{.verb = "GET", .path = "field_type/", .timeout = 3s};
    EXPECT_TRUE(waitFor([&] { return !inventory.call(call).failed(); }, 20'000));
}

TEST_F(Clients, EndARequestThatIsNeverAnswered)
{
    companion.change("GET *", {{"delay", 60}});
    QElapsedTimer clock;
    clock.start();
    // The answer would take far longer than the limit below, so a reply by then can only come from
    // the time-out. The limit is wide to allow for a slow machine.
    const NetworkReply reply = inventory.call({.verb = "GET", .path = "slow", .timeout = 500ms});
    EXPECT_TRUE(reply.failed());
    EXPECT_LT(clock.elapsed(), 10000);
}

// There are six connections: the last of these go out after more than the time-out.
TEST_F(Clients, LetARequestWaitForItsTurn)
{
    // Six at a time with 0.4 seconds each make ten rounds, and the last round starts after 3.6
    // seconds. The time-out of 3 seconds must therefore count from the sending of a request and
    // not from callLater().
    constexpr int kRequests = 60;
    companion.change("POST *", {{"delay", 0.4}});
    int answers = 0;
    int failures = 0;
    for (int i = 0; i < kRequests; ++i)
        inventory.callLater({.verb = "POST", .path = "x", .body = "[]", .timeout = 3s}, &inventory,
                            [&](const NetworkReply& reply) {
                                ++answers;
                                failures += reply.failed();
                            });
    ASSERT_TRUE(waitFor([&] { return answers == kRequests; }));
    EXPECT_EQ(failures, 0);
}

TEST_F(Clients, DontTakeAPageToLogOnWithForAnAnswer)
{
    // After a 302 a client usually goes on with a GET and drops the body, so the page it gets
    // would look like an answer to a POST. A 307 keeps the verb and the body and may be followed.
    for (const int status : {302, 307}) {
        companion.change("* inv/api/v1/change",
                         {{"status", status}, {"headers", QJsonObject{{"Location", "taken"}}}});
        companion.change("* inv/api/v1/taken", {{"json", QJsonObject{{"a", 1}}}});
        for (const char* verb : {"POST", "PUT", "DELETE", "GET"}) {
            // The comparison with a QByteArray is one of the text; two plain pointers would be
            // compared by address.
            const bool isTaken = status == 307 || verb == QByteArray("GET");
            const NetworkReply reply =
                inventory.call({.verb = verb, .path = "change", .body = "[]"});
            EXPECT_EQ(reply.failed(), !isTaken) << verb << status;
            // The redirection itself is the result where it isn't followed: 302 / 100 is 3, while
            // the answer from "taken" gives 2.
            EXPECT_EQ(reply.status / 100, isTaken ? 2 : 3) << verb << status;
        }
    }
    const QList<QJsonObject> taken = companion.requests("POST inv/api/v1/taken");
    // Of the two POSTs just the one that met the 307 came through, with its body.
    ASSERT_EQ(taken.size(), 1);
    EXPECT_EQ(taken[0]["body"], "[]");
}

TEST_F(Clients, DontWaitBehindReports)
{
    companion.change("POST inv/api/v1/query/*", {{"delay", 30}});
    QObject receiver;
    // Twice as many as there are connections, so the reports occupy all they can get and leave
    // others waiting. A call in the same queue would have to wait for the 30 seconds of their
    // delay.
    for (int i = 0; i < 12; ++i)
        inventory.callLater({.verb = "POST", .path = "query/execute/", .body = "{}"}, &receiver,
                            [](const NetworkReply&) {});
    const auto underWay = [&] { return companion.requests("POST *").size(); };
    (void)waitFor([&] { return underWay() == 6; }, 5000);
    // Without a report under way the measurement below would say nothing.
    ASSERT_GE(underWay(), 1) << "six, or one where \"localhost\" has two addresses";
    QElapsedTimer clock;
    clock.start();
    inventory.blockingPostJsonMap("client/update_or_create/", {});
    EXPECT_LT(clock.elapsed(), 15000);
}

TEST_F(Clients, DontCallADeadReceiver)
{
    companion.change("GET *", {{"delay", 0.3}});
    int calls = 0;
    auto receiver = std::make_unique<QObject>();
    // Adds 100 so that a call for the dead receiver can't be mistaken for the one that is
    // expected: the sum would be 100 or 101 and not 1.
    inventory.getWithCallback("first", receiver.get(), [&](const NetworkReply&) { calls += 100; });
    // The answer is delayed, so the receiver dies while its request is still under way.
    receiver.reset();
    inventory.getWithCallback("second", &inventory, [&](const NetworkReply&) { ++calls; });
    ASSERT_TRUE(waitFor([&] { return calls != 0; }));
    EXPECT_EQ(calls, 1);
}

TEST_F(Clients, PresentACertificateOnlyWhereOneIsGiven)
{
    configureService(companion.port(), "token");
    const AuthRestClient& auth = AuthRestClient::instance();
    auth.fetchCAForClients();
    auth.requestCertificateRenewal(CertAndPKey(ca.certificate("device"), {}, ca.key("device")), {});
    // A connection keeps the identity of its handshake. If this call reused the one before it, the
    // device's certificate would show up a second time.
    auth.fetchCAForClients();
    QStringList clients;
    for (const QJsonObject& request : companion.requests())
        clients.append(request["client"].toString());
    EXPECT_EQ(clients, QStringList({"", "test-device", ""}));
}

TEST_F(Clients, KeepOutsideValuesInTheirPlace)
{
    configureService(companion.port(), "token");
    // The value must stay a single part of the path: its slashes, its question mark and its
    // percent signs are encoded, so "%2F" becomes "%252F". The "%1" at the end would also show if
    // the text were taken for a pattern of QString::arg().
    AuthRestClient::instance().fetchCertificate("a/../b?c=%2F%1");
    inventory.call({.verb = "DELETE",
                    .path = "configuration/",
                    .caller = {"hash", "eve\r\nAuthorization: x"}});
    const QList<QJsonObject> requests = companion.requests();
    ASSERT_EQ(requests.size(), 2);
    EXPECT_EQ(requests[0]["path"], "/auth/api/v1/client/certificate/a%2F..%2Fb%3Fc%3D%252F%251");
    // The line break has become a space. Left as it was, it would have ended this header and begun
    // a second Authorization.
    EXPECT_EQ(requests[1]["headers"]["Ztadminname"], "eve Authorization: x");
    EXPECT_EQ(requests[1]["headers"]["Authorization"], "Bearer secret");
}

TEST_F(Clients, TellHowTheWebServiceIs)
{
    ZT::DjangoService& service = ZT::DjangoService::instance();
    configureService(companion.port(), "token");
    service.setServerVersion("17.0.0");
    QList<QPair<bool, bool>> reports;
    QObject context;
    QObject::connect(&service, &ZT::DjangoService::serviceStatusChanged, &context,
                     [&](bool up, const zt_rest_server::HealthCheck& health) {
                         reports.append({up, health.apn_cert_uploaded()});
                     });
    // Each heartbeat has to bring a report, also when nothing has changed. Waiting for it before
    // the service is altered keeps the reports in the order that is compared below.
    auto beat = [&](int expectedReports) {
        emit service.startHeartBeat();
        return waitFor([&] { return reports.size() >= expectedReports; });
    };
    ASSERT_TRUE(beat(1));
    // These two bytes are a protobuf message with field 1 set to 1, which the second report shows
    // as apn_cert_uploaded.
    companion.change("GET api/health_check", {{"text", "\b\u0001"}});
    ASSERT_TRUE(beat(2));
    companion.stop();
    ASSERT_TRUE(beat(3));
    companion.start();
    ASSERT_TRUE(beat(4));
    // While the service is down, the report has an unset health message and not the last known
    // one. After the restart the changed answer applies again.
    EXPECT_EQ(reports, (QList<QPair<bool, bool>>{
                           {true, false}, {true, true}, {false, false}, {true, true}}));
    EXPECT_EQ(companion.requests()[0]["path"], "/api/health_check?version=17.0.0");
}

TEST_F(Clients, ReportAWipeUntilTheWebServiceHasTakenIt)
{
    configureService(companion.port(), "token");
    const char* const kReport = "POST clients/7/remote_wipe_executed";
    const auto comesTo = [&](int times) {
        // The client repeats its report by itself after a pause, hence the long limit. Each new
        // answer is set during such a pause, for the attempt that follows.
        return waitFor([&] { return companion.requests(kReport).size() == times; }, 30000);
    };
    companion.change(kReport, {{"status", 503}});
    reportRemoteWipeExecuted(7);
    ASSERT_TRUE(comesTo(1));
    // A refused secret isn't final either: the report has to be repeated as after a 503.
    companion.change(kReport, {{"status", 401}});
    ASSERT_TRUE(comesTo(2));
    companion.change(kReport, {});
    EXPECT_TRUE(comesTo(3));
}

TEST_F(Clients, EnrolmentTakesTheNextServerOfTheWebService)
{
    configureService(1111, "old");
    auto client = std::make_unique<LinuxEnrollmentClient>();
    const auto changes = watch(*client);
    // The same settings again are no news, so the client doesn't take them up. It waits for a
    // change, which the next push brings.
    configureService(1111, "old");
    EXPECT_EQ(client->host(), "");
    configureService(companion.port(), "new");
    EXPECT_EQ(client->port(), companion.port());
    EXPECT_EQ(client->sharedSecret(), "new");
    EXPECT_EQ(*changes, QList<bool>({false}));
    EXPECT_EQ(client->enrol({{"name", "x"}}).status, 400); // it has no signing request
    // The push after this would reach a dead object if the client were still registered with the
    // service.
    client.reset();
    configureService(1111, "old"); // reaches nobody
}

TEST_F(Clients, AreConfiguredFromAnyThread)
{
    const auto configure = [&](int first) {
        // The host is the same in each of these calls, so the reader below must see it whatever
        // port is current. The last argument starts a check in every second round, so checks and
        // changes overlap as well.
        for (int i = 0; i < 200; ++i)
            inventory.configure("localhost", first + i % 3, "secret", i % 2);
    };
    std::thread one(configure, 1000), two(configure, 2000);
    for (int i = 0; i < 200; ++i)
        EXPECT_EQ(inventory.createRequest("x", "").url().host(), "localhost");
    one.join();
    two.join();
    // The threads are joined first, so no port of theirs can replace this one. The client must
    // still be usable after all the interrupted checks.
    inventory.configure("localhost", companion.port(), "secret", true);
    EXPECT_TRUE(waitFor([&] { return inventory.isOnline(); }));
}

TEST_F(Clients, GiveACallWithoutPathTheUsualTime)
{
    EXPECT_EQ(inventory.createRequest({}, "").transferTimeout(), kDefaultTransferTimeout.count());
}

// Companies renew their CA under its old name.
TEST(RestClients, TrustACaOfTheSystemThatHasBeenRenewed)
{
    if (!inOwnFolders())
        return;
    const MadeUpMachine machine;
    // Hides the machine's own CAs, so that just the files written below can vouch for the server.
    machine.mountEmptyFolder("/etc/ssl/certs");
    TestCa ca;
    // Makes a CA of the same name with a new key and a server certificate from it, and files the
    // CA as OpenSSL looks it up: by the hash of its name and a running number. The name stays, so
    // the hash does too, and the old CA remains as .0 beside the new .1.
    const auto renewCa = [&](const char* number) {
        ca.run({"ca", "company"});
        ca.run({"issue", "server", "--ca", "company", "--san", "IP:127.0.0.1"});
        const QByteArray hash =
            OpenSslProgram().run("x509 -noout -subject_hash -in " + ca.path("company.crt"));
        machine.write("/etc/ssl/certs/" + hash.trimmed() + number, ca.read("company.crt"));
    };
    renewCa(".0");
    Companion companion(ca.folder());
    const DjangoRestClient client("127.0.0.1", companion.port(), "inv/api/v1");
    const auto isAnswered = [&] { return !client.get("field_type/").failed(); };
    ASSERT_TRUE(isAnswered());
    // Stopped during the renewal so that the server comes back with the new certificate.
    companion.stop();
    renewCa(".1");
    companion.start();
    // The client isn't configured again. It has to go past the old CA, which has the right name
    // but doesn't fit the signature, and find the new one.
    EXPECT_TRUE(waitFor(isAnswered));
}

} // namespace
