/*
 * Checks that proxy credentials stored by one process let another through a proxy that demands
 * them, and which stored entry a system proxy receives. The fixture starts a web server and the
 * proxy, then runs this same test program again in a sandbox, filtered to one disabled Step test.
 * Steps report by printing, and the fixture's tests search that output. The temporary folder
 * serves as configuration home for each run, so settings and key file carry over from one step to
 * the next.
 */
#include "transport/proxy_settings.h"

#include "rest/rest_client.h"
#include "runtime/log.h"
#include "support/guarded_proxy.h"
#include "support/locations.h"

#include <QFile>
#include <QProcess>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <cstdio>

using gpb_server::ProxyAuthentication;
using gpb_server::ProxyAuthentications;

namespace {

constexpr const char* kPassword = GuardedProxy::kPassword;

void add(ProxyAuthentications& list, ProxyAuthentication::ProxyProtocol protocol, const char* host,
         int port, const char* user)
{
    // The list owns the new entry; the pointer only serves to fill it in. Entries share one
    // password, so tests tell them apart by user name.
    ProxyAuthentication* added = list.add_authentications();
    added->set_protocol(protocol);
    added->set_hostname(host);
    added->set_port(quint32(port));
    added->set_username(user);
    added->set_password(kPassword);
}

// A web server behind a proxy that asks for a password, and processes that share a settings store
// and a certificate folder.
class PasswordProtectedProxy : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_TRUE(webServer.listen(QHostAddress::LocalHost));
        // The web server works through this process's event loop, so it answers only while events
        // are being processed.
        QObject::connect(&webServer, &QTcpServer::newConnection, [this] {
            QTcpSocket* socket = webServer.nextPendingConnection();
            QObject::connect(socket, &QTcpSocket::readyRead, socket, [socket] {
                // The answer is the same for any request. disconnectFromHost() still sends what is
                // pending before it closes.
                socket->write("HTTP/1.0 200 OK\r\nContent-Length: 2\r\n\r\nhi");
                socket->disconnectFromHost();
            });
        });

        // The proxy hands every request to the web server: Qt asks no proxy about local hosts.
        proxy.emplace("Upstream http 127.0.0.1:" + QByteArray::number(webServer.serverPort()));
        writeKey('k');
    }

    void write(const QString& name, const QByteArray& content)
    {
        QDir().mkpath(QFileInfo(folder.filePath(name)).path());
        QFile file(folder.filePath(name));
        // A failed assertion leaves only this function, not the test. WriteOnly truncates, so
        // writing a name again replaces the file.
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }

    void writeKey(char letter)
    {
        // The letter changes only the 32 bytes before the separator; the 16 after it are the same
        // for each key.
        write("zephtor/certs/db_symmetric_key.aes",
              QByteArray(32, letter) + "\n__sep__\n" + QByteArray(16, 'v'));
    }

    // Another process, which runs one of the steps below.
    QByteArray run(const QString& step)
    {
        QProcess process;
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        // Points the step at the folder that holds the key file and will receive the settings.
        environment.insert("XDG_CONFIG_HOME", folder.path());
        environment.insert("http_proxy", QString("http://127.0.0.1:%1").arg(proxy->port));
        // Overrides an inherited exception list, which could let requests bypass the proxy.
        environment.insert("no_proxy", "");
        environment.insert("PROXY_PORT", QString::number(proxy->port));
        process.setProcessEnvironment(environment);
        // The steps' names begin with DISABLED_, which keeps them out of an ordinary run, so the
        // child needs the extra flag as well as the filter.
        process.start(sourcePath("tools/sandbox"),
                      {folder.path(), QCoreApplication::applicationFilePath(),
                       "--gtest_also_run_disabled_tests", "--gtest_filter=Step.DISABLED_" + step});
        // Events must go on being handled during this wait: the step's request ends at the web
        // server in this process, and a blocking wait would leave it unanswered.
        EXPECT_TRUE(waitFor([&] { return process.state() == QProcess::NotRunning; }));
        return process.readAllStandardOutput() + process.readAllStandardError();
    }

    QTemporaryDir folder;
    QTcpServer webServer;
    // Empty until SetUp(), because its configuration contains the web server's port, which is
    // known only after listen().
    std::optional<GuardedProxy> proxy;
};

} // namespace

TEST(Step, DISABLED_store)
{
    ProxyAuthentications list;
    add(list, ProxyAuthentication::HTTPProtocol, "127.0.0.1",
        qEnvironmentVariableIntValue("PROXY_PORT"), "admin");
    // The bool prints as 0 or 1, and the tests look for exactly that text.
    printf("stored: %d\n", storeProxyConfig(list));
}

TEST(Step, DISABLED_fetch)
{
    setupLogging({}, kLogInfo, true, "test");
    // Has to come before the request, which otherwise wouldn't go through the proxy with the
    // stored credentials. Logging is set up earlier still, as the tests look for log lines about
    // the key.
    applyNetworkProxySettings();
    const NetworkReply reply = RestClient::sendGet(QNetworkRequest(QUrl("http://web.example/")));
    printf("answer: %d %s\n", reply.status, reply.body.constData());
}

TEST_F(PasswordProtectedProxy, LetsInAProcessWithTheCredentialsThatAnotherHasStored)
{
    // Shows that the proxy really refuses strangers; without this, the later 200 would prove
    // nothing about the credentials.
    EXPECT_TRUE(run("fetch").contains("answer: 407")) << "the proxy asks for no password";
    const QByteArray stored = run("store");
    EXPECT_TRUE(stored.contains("stored: 1")) << stored.toStdString();
    const QByteArray fetched = run("fetch");
    EXPECT_TRUE(fetched.contains("answer: 200 hi")) << fetched.toStdString();

    // The entry must be in the settings file, but the password must not be readable there.
    QFile settings(folder.filePath("zephtor/test_transport_proxy_settings.conf"));
    ASSERT_TRUE(settings.open(QIODevice::ReadOnly));
    const QByteArray content = settings.readAll();
    EXPECT_TRUE(content.contains("proxyConfig"));
    EXPECT_FALSE(content.contains(kPassword));
}

TEST_F(PasswordProtectedProxy, IsDoneWithoutWhereTheKeyFileIsWrongOrMissing)
{
    ASSERT_TRUE(run("store").contains("stored: 1"));
    writeKey('x');
    // The first pass runs with a key that differs from the one used for storing. The end of that
    // pass removes the file, so the second meets a missing key. Both log one fatal line and still
    // send the request, which the proxy answers with 407.
    for (const char* reason : {"stale or incorrect", "Cannot open db encryption key file"}) {
        const QByteArray output = run("fetch");
        EXPECT_EQ(output.count("|FATAL|"), 1) << output.toStdString();
        EXPECT_TRUE(output.contains(reason)) << output.toStdString();
        EXPECT_TRUE(output.contains("answer: 407")) << output.toStdString();
        QFile::remove(folder.filePath("zephtor/certs/db_symmetric_key.aes"));
    }
    // Storing without a key fails and must leave the earlier entry intact: with the first key
    // back, it works again.
    EXPECT_TRUE(run("store").contains("stored: 0"));
    writeKey('k');
    EXPECT_TRUE(run("fetch").contains("answer: 200 hi")) << "the old credentials are gone";
}

TEST(SystemProxies, GetTheCredentialsStoredForExactlyThem)
{
    ProxyAuthentications list;
    // Host and port are the same three times, so only the protocol separates the first two
    // entries, and only the order the last two.
    add(list, ProxyAuthentication::SOCKSProtocol, "proxy.example", 8080, "socks");
    add(list, ProxyAuthentication::HTTPProtocol, "proxy.example", 8080, "http");
    add(list, ProxyAuthentication::HTTPProtocol, "proxy.example", 8080, "second");
    const SystemWideProxyFactory factory(list);

    // A URL request may use an HTTP proxy; the bare host and port below stand for a plain TCP
    // connection.
    const QNetworkProxyQuery url(QUrl("https://web.example/"));
    const QNetworkProxyQuery socket("web.example", 443);
    const auto http = QNetworkProxy::HttpProxy;
    const auto socks = QNetworkProxy::Socks5Proxy;
    const struct {
        QNetworkProxy proxy;
        QNetworkProxyQuery query;
        QNetworkProxy::ProxyType type;
        const char* user;
    } cases[] = {
        {{http, "proxy.example", 8080}, url, http, "http"},
        {{socks, "proxy.example", 8080}, url, socks, "socks"},
        {{socks, "proxy.example", 8080}, socket, socks, "socks"},
        {{http, "proxy.example", 8081}, url, http, ""},
        {{http, "Proxy.example", 8080}, url, http, "http"},
        {{http, "proxy.example", 8080}, socket, QNetworkProxy::NoProxy, ""},
        {{QNetworkProxy::NoProxy}, url, QNetworkProxy::NoProxy, ""},
    };
    for (const auto& c : cases) {
        // One proxy goes in and one comes out. Port 8081 matches no entry and keeps an empty user,
        // the host's capital letter doesn't matter, and of two HTTP entries the first wins. For
        // the TCP query the HTTP proxy turns into NoProxy, while the SOCKS one stays.
        const QList<QNetworkProxy> result = factory.withCredentials({c.proxy}, c.query);
        ASSERT_EQ(result.size(), 1);
        EXPECT_EQ(result[0].type(), c.type);
        EXPECT_EQ(result[0].user(), c.user) << c.proxy.hostName().toStdString() << c.proxy.port();
    }
}
