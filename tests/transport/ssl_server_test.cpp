/*
 * Runs the singleton TLS server against real loopback connections made with Qt sockets, the
 * openssl tool and bare descriptors, and checks who is let in, who is cut off and how much one
 * peer can cost the others. A typical test shortens a timeout in ZT::socketTimes(), starts a
 * TlsServer with a handler and then judges by what the client side sees. Handlers run on the
 * server's threads, so what they share with a test is atomic. Timeouts, cap, rejection count and
 * metrics are process-wide: SetUp resets the first two, and the count is compared with an earlier
 * reading. The last test picks threads without any connection.
 */
#include "support/tls_server.h"

#include "runtime/metrics.h"
#include "transport/crypto/keys.h"
#include "transport/trust/revocation_store.h"
#include "transport/worker_pool.h"

#include <QProcess>
#include <QTemporaryFile>

#include <gtest/gtest.h>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <openssl/ssl.h>
#include <sys/resource.h>
#include <sys/socket.h>

using ZT::SslServer;
using ZT::SslSocket;

namespace {

// Answers every request with its own header, and its payload, and ends the connection.
void echo(SslSocket*& socket)
{
    // What is buffered here is taken for the whole request, since the server calls a handler only
    // once header and payload are complete.
    QByteArray request(socket->bytesAvailable(), Qt::Uninitialized);
    socket->readRawData(request.data(), request.size());
    socket->writeRawData(request.constData(), request.size());
    SslSocket::closeAndDeleteSocket(socket);
}

// The server is one object for the whole process, so a test compares this with a reading taken
// before its own connections, not with zero.
int rejected()
{
    return SslServer::instance().rejectedConnections();
}

// Gives each test the default times and a cap of 500 connections, whatever the test before it has
// set.
class SslServerTest : public testing::Test {
protected:
    void SetUp() override
    {
        // Tests change these times and don't put them back; without this line a timeout of 100 ms
        // would leak into the next test.
        ZT::socketTimes() = {};
        SslServer::instance().setMaxConnections(500);
    }

    // Whatever happened: no socket stays behind.
    static void expectNobodyIsLeft()
    {
        // The server's threads let go of a socket some time after the client has seen its end, so
        // this has to wait. The gauge below is read just once: it must be down by the time the
        // last place is free.
        EXPECT_TRUE(waitFor([] { return ConnectionPlace::taken() == 0; }))
            << ConnectionPlace::taken();
        EXPECT_EQ(Monitoring::Gauge("tcp_active_connections", "").value(), 0);
    }
};

// What `openssl s_client` prints when it sends the request with this certificate.
QByteArray talkWithOpenSsl(quint16 port, const QString& certificate, const QByteArray& request,
                           const QStringList& options = {})
{
    // With -quiet the output holds the server's answer without session details. It also implies
    // -ign_eof, so the client goes on after its input has ended and exits when the server closes
    // the connection.
    QStringList arguments{"s_client", "-quiet", "-connect", "127.0.0.1:" + QString::number(port)};
    // An empty name means a client that presents no certificate at all.
    if (!certificate.isEmpty())
        arguments << "-cert" << TlsServer::ca().path(certificate + ".crt") << "-key"
                  << TlsServer::ca().path(certificate + ".key");
    QProcess client;
    client.start("openssl", arguments + options);
    // The process may still be starting; QProcess buffers the request until it can pass it on.
    client.write(request);
    EXPECT_TRUE(waitFor([&] { return client.state() == QProcess::NotRunning; }));
    return client.readAllStandardOutput();
}

// A plain connection that says nothing.
int connectFrom(const char* address, quint16 port)
{
    // The caller owns the returned descriptor and has to close it.
    const int client = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in from{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {}, .sin_zero = {}};
    inet_pton(AF_INET, address, &from.sin_addr);
    EXPECT_EQ(::bind(client, reinterpret_cast<sockaddr*>(&from), sizeof from), 0);
    sockaddr_in to{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {}, .sin_zero = {}};
    to.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(::connect(client, reinterpret_cast<sockaddr*>(&to), sizeof to), 0);
    return client;
}

} // namespace

TEST_F(SslServerTest, asks_for_a_certificate_of_its_ca)
{
    TestCa& ca = TlsServer::ca();
    ca.run({"ca", "other_ca"});
    ca.run({"issue", "stranger", "--ca", "other_ca"});
    ca.run({"issue", "expired", "--days", "0"});
    ca.run({"issue", "revoked", "--serial", "1234"});
    // 2 + 38 hex digits make 20 bytes, the longest serial number that X.509 certificates may have.
    // It fits no built-in integer, so a store that kept serials as numbers would miss this one.
    ca.run({"issue", "long_revoked", "--serial", "7A" + QString(38, 'b')});
    ca.run({"issue", "wrong_name", "--san", "DNS:elsewhere.example"});
    ca.run({"revoke", "revoked"});
    ca.run({"revoke", "long_revoked"});

    const TlsServer server(echo);
    // The certificates were revoked before the server started, but the test makes it read the list
    // now rather than rely on when it would do so itself.
    TlsServer::refreshRevocations();
    const QByteArray request = requestBytes("ZBHB");
    // Goes up with each expected refusal below, so that every certificate has to add exactly one
    // to the count.
    int refused = rejected();
    EXPECT_EQ(talkWithOpenSsl(server.port(), "device", request), request);
    EXPECT_EQ(talkWithOpenSsl(server.highPriorityPort(), "device", request), request);
    EXPECT_EQ(rejected(), refused);

    for (const char* certificate :
         {"", "stranger", "expired", "revoked", "long_revoked", "wrong_name"}) {
        SCOPED_TRACE(certificate);
        EXPECT_EQ(talkWithOpenSsl(server.port(), certificate, request), QByteArray());
        ++refused;
        // The client may have exited before the server has counted the refusal.
        EXPECT_TRUE(waitFor([&] { return rejected() == refused; }));
    }
    expectNobodyIsLeft();
    const Monitoring::Counter failures(
        "connection_error_total", "",
        {{"peer_address", ""}, {"host_name", ""}, {"error", "SslHandshakeFailedError"}});
    // A lower bound: of the six refusals above, just three need to be counted under this error.
    EXPECT_GE(failures.value(), 3);
}

// It can take as long as the stranger likes.
TEST_F(SslServerTest, checks_no_strangers_signature)
{
    TestCa& ca = TlsServer::ca();
    ca.run({"ca", "another_ca"});
    ca.run({"issue", "stranger", "--ca", "another_ca"});
    const TlsServer server(echo);
    const int refused = rejected();

    // The certificate's public key with another private one.
    unsigned char publicKey[65], privateKey[32] = {2};
    size_t size = 0;
    EVP_PKEY_get_octet_string_param(privateKeyFromPem(ca.read("stranger.key")).get(), "pub",
                                    publicKey, sizeof publicKey, &size);
    char curve[] = "prime256v1";
    OSSL_PARAM parts[] = {OSSL_PARAM_construct_utf8_string("group", curve, 0),
                          OSSL_PARAM_construct_octet_string("pub", publicKey, size),
                          OSSL_PARAM_construct_BN("priv", privateKey, sizeof privateKey),
                          OSSL_PARAM_construct_end()};
    // Built from its parts, the key isn't checked for whether the halves belong together.
    // SSL_CTX_use_PrivateKey compares just the public half with the certificate, so it accepts the
    // pair, and the client then signs with a key that cannot match.
    const EvpKeyContextPtr maker(EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr));
    EVP_PKEY* made = nullptr;
    ASSERT_EQ(EVP_PKEY_fromdata_init(maker.get()), 1);
    ASSERT_EQ(EVP_PKEY_fromdata(maker.get(), &made, EVP_PKEY_KEYPAIR, parts), 1);
    const EvpKeyPtr key(made);

    const std::unique_ptr<SSL_CTX, OpenSslDelete<SSL_CTX_free>> context(
        SSL_CTX_new(TLS_client_method()));
    ASSERT_EQ(SSL_CTX_use_certificate_file(context.get(), qPrintable(ca.path("stranger.crt")),
                                           SSL_FILETYPE_PEM),
              1);
    ASSERT_EQ(SSL_CTX_use_PrivateKey(context.get(), key.get()), 1);
    const std::unique_ptr<SSL, OpenSslDelete<SSL_free>> stranger(SSL_new(context.get()));
    const ZT::AcceptedConnection connection(connectFrom("127.0.0.1", server.port()));
    // SSL_set_fd doesn't take over the descriptor; closing it stays with the connection object.
    SSL_set_fd(stranger.get(), int(connection.descriptor()));
    // The result is ignored on purpose: with TLS 1.3 the client's side can finish before the
    // server has judged the certificate. What counts is the rejection, which shows that the
    // certificate was refused before its signature was looked at.
    SSL_connect(stranger.get());
    EXPECT_TRUE(waitFor([&] { return rejected() == refused + 1; }))
        << "the signature has ended the handshake, not the certificate";
}

// Reading them holds the thread that others share. Seventy of these are as long as four with ML-DSA
// keys, which a device may have.
TEST_F(SslServerTest, reads_no_long_list_of_certificates)
{
    const TlsServer server(echo);
    const QByteArray request = requestBytes("ZBHB");
    for (const int count : {70, 100}) {
        QTemporaryFile chain;
        ASSERT_TRUE(chain.open());
        chain.write(TlsServer::ca().read("device.crt").repeated(count));
        // Closing flushes the file, which the other process is about to read. The file itself
        // lives until the end of this round.
        chain.close();
        // The same valid certificate is sent throughout, so the length of the list alone makes the
        // difference: 70 get the answer, 100 get nothing.
        EXPECT_EQ(
            talkWithOpenSsl(server.port(), "device", request, {"-cert_chain", chain.fileName()}),
            count == 70 ? request : QByteArray());
    }
    expectNobodyIsLeft();
}

// A resumed handshake doesn't send the client's certificate again. The server therefore has to
// judge the one it knows from the first session, or a revoked device could go on for as long as
// its session is valid.
TEST_F(SslServerTest, judges_the_certificate_of_a_resumed_session)
{
    TestCa& ca = TlsServer::ca();
    ca.run({"issue", "later_revoked"});
    const TlsServer server(echo);
    const QByteArray request = requestBytes("ZBHB");
    // The version is part of the file name, as in "session-tls1_2", because TLS 1.2 and 1.3
    // sessions can't stand in for each other.
    const auto talk = [&](const char* version, const char* option) {
        return talkWithOpenSsl(server.port(), "later_revoked", request,
                               {version, option, ca.path(QString("session") + version)});
    };
    for (const char* version : {"-tls1_2", "-tls1_3"}) {
        // The first talk stores a session and the second resumes it while the certificate is still
        // good. Without the second, the refusals further down might just mean that resuming
        // doesn't work.
        EXPECT_EQ(talk(version, "-sess_out"), request);
        EXPECT_EQ(talk(version, "-sess_in"), request);
    }
    ca.run({"revoke", "later_revoked"});
    TlsServer::refreshRevocations();
    for (const char* version : {"-tls1_2", "-tls1_3"})
        EXPECT_EQ(talk(version, "-sess_in"), QByteArray());
}

TEST_F(SslServerTest, presents_the_certificate_of_the_moment_with_its_issuer)
{
    TestCa& ca = TlsServer::ca();
    ca.run({"ca", "public_ca"});
    ca.run({"issue", "bought", "--ca", "public_ca"});
    const TlsServer server(echo);
    // Compares the whole chain in its order, the server's own certificate first. Every call makes
    // a new connection, so it sees what the running server presents at that moment.
    const auto expectChain = [&](const QStringList& names) {
        QList<QSslCertificate> chain;
        for (const QString& name : names)
            chain << ca.certificate(name);
        TlsPeer device(server);
        ASSERT_TRUE(waitFor([&] { return device.socket().isEncrypted(); }));
        EXPECT_TRUE(device.socket().peerCertificateChain() == chain) << qPrintable(names.join(' '));
    };
    expectChain({"server", "ca_for_clients"});

    // The issuer of this certificate isn't among the CAs for clients yet, so the server has
    // nothing to add and sends the certificate alone. Once public_ca joins them, it goes along.
    ASSERT_TRUE(setServerIdentity(CertAndPKey(ca.certificate("bought"), {}, ca.key("bought"))));
    expectChain({"bought"});
    replaceCaForClients({ca.certificate("ca_for_clients"), ca.certificate("public_ca")});
    expectChain({"bought", "public_ca"});
}

TEST_F(SslServerTest, calls_the_handler_for_whole_requests_only)
{
    const TlsServer server(echo);
    const QByteArray request = requestBytes("Z2BL", 0, "the payload");
    TlsPeer device(server);
    ASSERT_TRUE(waitFor([&] { return device.socket().isEncrypted(); }));
    // A handler called too early would echo a part and close, which the check before the next byte
    // notices. Its 10 ms also keep the bytes apart.
    for (const char byte : request) {
        ASSERT_FALSE(device.isCutOff(10));
        device.send(QByteArray(1, byte));
    }
    EXPECT_EQ(device.read(request.size()), request);
    EXPECT_TRUE(device.isCutOff());
}

TEST_F(SslServerTest, lets_slow_peers_delay_nobody)
{
    // Every slow peer below sends one byte of a request and may then keep its connection for about
    // 3 s.
    ZT::socketTimes().pieceOfRequest = 3000;
    const TlsServer server(echo);
    std::vector<std::unique_ptr<TlsPeer>> slow;
    for (int i = 0; i < 50; ++i) {
        slow.push_back(std::make_unique<TlsPeer>(server));
        slow.back()->send("Z");
    }
    // The clock must not start before all 50 are past their handshakes and waiting in the middle
    // of a request.
    ASSERT_TRUE(waitFor([&] {
        return std::ranges::all_of(slow, [](auto& peer) { return peer->socket().isEncrypted(); });
    }));
    QElapsedTimer clock;
    clock.start();
    TlsPeer device(server);
    device.send(requestBytes("ZBHB"));
    EXPECT_EQ(device.read(32), requestBytes("ZBHB"));
    // Less than the 3 s of the slow peers, so the answer can't have waited for even one of them to
    // be given up.
    EXPECT_LT(clock.elapsed(), 2000);

    for (auto& peer : slow)
        EXPECT_TRUE(peer->isCutOff());
    expectNobodyIsLeft();
}

TEST_F(SslServerTest, lets_slow_readers_delay_nobody)
{
    ZT::socketTimes().slowReader = 6000;
    // Far more than the system's socket buffers hold, so most of it stays queued in the server
    // until the peer reads.
    const QByteArray answer(20'000'000, 'x');
    const TlsServer server([&](SslSocket*& socket) {
        BoosterRequest request;
        readBoosterRequest(*socket, request);
        socket->write(BoosterReply(request));
        if (request.type == BR_SERVER_SEND_TICKLE) {
            EXPECT_EQ(socket->writeRawData(answer.constData(), answer.size()), answer.size());
        }
        SslSocket::closeAndDeleteSocket(socket);
    });
    TlsPeer slow(server), stuck(server);
    for (TlsPeer* peer : {&slow, &stuck}) {
        // Qt stops reading from the connection when this much is buffered. The 20 bytes are the
        // reply's header; the rest of the answer backs up to the server.
        peer->socket().setReadBufferSize(20);
        peer->send(requestBytes("ZTtk"));
        ASSERT_TRUE(waitFor([&] { return peer->socket().bytesAvailable() == 20; }));
    }
    QElapsedTimer clock;
    clock.start();
    TlsPeer device(server);
    device.send(requestBytes("ZBHB"));
    EXPECT_EQ(device.read(20).size(), 20);
    // Below the 6 s after which a slow reader is given up, so the device was served while both
    // others were still blocking their answers.
    EXPECT_LT(clock.elapsed(), 5000);

    // Zero means no limit: this peer starts to read again before its time is over and must still
    // get all of the answer, while the other one stays stuck.
    slow.socket().setReadBufferSize(0);
    EXPECT_EQ(slow.read(20).size(), 20);
    EXPECT_TRUE(slow.read(answer.size()) == answer);
    EXPECT_TRUE(slow.isCutOff());
    expectNobodyIsLeft(); // the stuck one was given up
}

// An answer that just fits the system's buffer leaves no room for the good-bye.
TEST_F(SslServerTest, waits_for_nobody_to_take_the_good_bye)
{
    // The size that just fills the buffers depends on the system, so the loop tries ten of them,
    // each a tenth larger: 2 MB, 2.2 MB, 2.42 MB and so on up to about 4.7 MB.
    std::atomic<qsizetype> size{2'000'000};
    std::atomic<qint64> longest{0};
    std::atomic<int> served{0};
    const TlsServer server([&](SslSocket*& socket) {
        const QByteArray answer(size, 'x');
        socket->writeRawData(answer.constData(), answer.size());
        QElapsedTimer clock;
        clock.start();
        SslSocket::closeAndDeleteSocket(socket);
        // Reading and storing are two steps, which is enough because the loop below waits for each
        // request before it sends the next. The time is stored before the count goes up, so
        // whoever sees the count sees the time too.
        longest = std::max<qint64>(longest, clock.elapsed());
        ++served;
    });
    for (int asked = 1; size < 5'000'000; ++asked, size = size * 11 / 10) {
        TlsPeer slow(server);
        slow.socket().setReadBufferSize(20);
        slow.send(requestBytes("ZBHB"));
        ASSERT_TRUE(waitFor([&] { return served == asked; }));
    }
    EXPECT_LT(longest, 500);
}

TEST_F(SslServerTest, serves_who_asks_on_only_as_fast_as_it_takes_its_answers)
{
    ZT::socketTimes().slowReader = 2000;
    const QByteArray answer(1'000'000, 'x');
    std::atomic<int> served{0};
    const TlsServer server([&](SslSocket*& socket) {
        BoosterRequest request;
        readBoosterRequest(*socket, request);
        // Keeps the connection for further requests instead of closing it after the answer.
        socket->setStaleCheck(true);
        socket->writeRawData(answer.constData(), answer.size());
        ++served;
    });
    QByteArray requests;
    for (int i = 0; i < 100; ++i)
        requests += requestBytes("ZBSI");
    TlsPeer greedy(server);
    greedy.socket().setReadBufferSize(20);
    greedy.send(requests);
    ASSERT_TRUE(waitFor([&] { return served > 0; }));
    // The greedy peer reads nothing beyond 20 bytes, so after 2 s it counts as too slow and loses
    // its place, with most of its 100 requests unserved.
    expectNobodyIsLeft();
    // Each answer has 1 MB. If the server took up requests without regard to unsent answers, it
    // would reach 100 and hold 100 MB for one peer.
    EXPECT_LT(served, 20); // what the system's buffers hold

    // The same 100 requests from a peer that reads: holding back must delay the answers, not lose
    // any. The longer time keeps a busy machine from looking like a slow reader.
    ZT::socketTimes().slowReader = 30'000;
    TlsPeer busy(server);
    busy.send(requests);
    EXPECT_EQ(busy.read(100 * answer.size()).size(), 100 * answer.size());
}

TEST_F(SslServerTest, gives_up_on_silent_peers)
{
    ZT::socketTimes().firstData = 300;
    const TlsServer server(echo);
    TlsPeer silent(server);
    EXPECT_TRUE(silent.isCutOff());

    TlsPeer leaving(server);
    leaving.send("Z");
    // Ensures that the peer leaves an established session in the middle of a request, not a
    // handshake. Its place has to come free then as well.
    ASSERT_TRUE(waitFor([&] { return leaving.socket().isEncrypted(); }));
    leaving.socket().disconnectFromHost();
    expectNobodyIsLeft();
}

TEST_F(SslServerTest, takes_a_large_request_from_a_slow_line)
{
    ZT::socketTimes().pieceOfRequest = 3000;
    const TlsServer server(echo);
    const QByteArray request = requestBytes("Z2BL", 0, QByteArray(64 << 10, 'x'));
    TlsPeer slow(server), trickling(server);
    // 64 KiB and the header of 32 bytes make 65,568 bytes, sent in eight pieces of up to 9 KiB,
    // one a second. That takes far longer than the 3 s set above, so enough progress has to earn
    // more time, while a single byte a second must not.
    for (qsizetype sent = 0; sent < request.size(); sent += 9 << 10) {
        // Serves as the pause of one second between the pieces too.
        ASSERT_FALSE(slow.isCutOff(1000));
        slow.send(request.mid(sent, 9 << 10));
        trickling.send("Z");
    }
    EXPECT_EQ(slow.read(request.size()), request);
    EXPECT_TRUE(trickling.isCutOff(0));
}

TEST_F(SslServerTest, gives_a_request_that_has_begun_its_own_time)
{
    ZT::socketTimes().firstData = 1000;
    const TlsServer server(echo);
    const QByteArray request = requestBytes("ZBHB");
    TlsPeer device(server);
    device.send(request.first(1));
    // 1.5 s is beyond the time for first data. The one byte sent has ended that period, and the
    // longer one for a piece of a request applies.
    EXPECT_FALSE(device.isCutOff(1500));
    device.send(request.sliced(1));
    EXPECT_EQ(device.read(32), request);
}

TEST_F(SslServerTest, makes_up_to_a_slow_request_only_for_the_time_that_others_took)
{
    ZT::socketTimes().pieceOfRequest = 3000;
    const TlsServer server([](SslSocket*& socket) {
        // Holds the server's thread for 400 ms, time in which the slow peer's data couldn't have
        // been read.
        QThread::msleep(400);
        echo(socket);
    });
    TlsPeer slow(server);
    slow.send("Z");
    ASSERT_TRUE(waitFor([&] { return slow.socket().isEncrypted(); }));
    TlsPeer device(server);
    device.send(requestBytes("ZBHB"));
    // The slow peer should go after about 3.4 s, its 3 s and the 400 ms that the other request
    // took. A whole new period would last until about 6 s, beyond this wait.
    EXPECT_TRUE(slow.isCutOff(5000));
}

TEST_F(SslServerTest, gives_peers_another_chance_when_the_thread_was_busy)
{
    // The thread sleeps until about 3.5 s. The first period ends at 2 s, and one that followed it
    // directly would end at 4 s; a whole one from the moment the thread is free ends at 5.5 s. The
    // look after 4.5 s tells the two apart.
    ZT::socketTimes().firstData = 2000;
    std::atomic<bool> started{false};
    const TlsServer server([&](SslSocket*& socket) {
        // The exchange lets just the first request sleep; the one sent later is answered at once.
        if (!started.exchange(true))
            QThread::msleep(3500);
        echo(socket);
    });
    // Its connection waits for the request behind the one that holds the only thread.
    TlsPeer waiting(server);
    ASSERT_TRUE(waitFor([&] { return waiting.socket().isEncrypted(); }));
    TlsPeer first(server);
    first.send(requestBytes("ZBHB"));
    ASSERT_TRUE(waitFor([&] { return started.load(); }));
    // A whole period from when the thread is free, not the rest of the second one.
    EXPECT_FALSE(waiting.isCutOff(4500));
    waiting.send(requestBytes("ZBHB"));
    EXPECT_EQ(waiting.read(32), requestBytes("ZBHB"));
}

TEST_F(SslServerTest, ends_while_a_request_is_at_work_and_gives_it_no_late_answer)
{
    // Static, because the handler still reads them after the server object is gone.
    static std::atomic<int> begun{0};
    static std::atomic<bool> mayGoOn{false};
    std::optional<TlsServer> server(std::in_place, [](SslSocket*& socket) {
        ++begun;
        while (!mayGoOn)
            QThread::msleep(10);
        echo(socket);
    });
    TlsPeer busy(*server), waiting(*server);
    for (TlsPeer* peer : {&busy, &waiting}) {
        ASSERT_TRUE(waitFor([&] { return peer->socket().isEncrypted(); }));
        peer->send(requestBytes("ZBHB"));
        // The count stays at 1 for the second peer, whose request waits behind the first. Waiting
        // for an empty send buffer makes sure that it has left the client before the server ends.
        ASSERT_TRUE(
            waitFor([&] { return begun == 1 && peer->socket().encryptedBytesToWrite() == 0; }));
    }
    // Has to return while the handler is still in its loop: the handler is released on the next
    // line, so a shutdown that waited for it would hang here.
    server.reset();
    mayGoOn = true;
    EXPECT_EQ(busy.read(32), QByteArray());
    EXPECT_EQ(waiting.read(32), QByteArray());
    // The request that was waiting must not be started by the shutdown.
    EXPECT_EQ(begun, 1);
    expectNobodyIsLeft();
}

TEST_F(SslServerTest, limits_what_a_request_may_announce)
{
    const TlsServer server([](SslSocket*& socket) {
        // Answers with the number of bytes received, which proves the size without sending the
        // payload back.
        const QByteArray size = QByteArray::number(socket->bytesAvailable());
        socket->writeRawData(size.constData(), size.size());
        SslSocket::closeAndDeleteSocket(socket);
    });
    const QByteArray whole = requestBytes("Z2BL", 0, QByteArray(kMaxRequestPayload, 'x'));
    TlsPeer largest(server);
    // Qt encrypts all that it is given before it sends any: the header goes ahead, to be in time.
    largest.send(whole.first(BoosterRequest::kSize));
    ASSERT_TRUE(waitFor([&] {
        const QSslSocket& socket = largest.socket();
        return socket.isEncrypted() && socket.bytesToWrite() + socket.encryptedBytesToWrite() == 0;
    }));
    largest.send(whole.sliced(BoosterRequest::kSize));
    EXPECT_EQ(largest.read(8), QByteArray::number(kMaxRequestPayload + BoosterRequest::kSize));

    QByteArray request = requestBytes("Z2BL");
    // These four bytes of the header announce the payload's size, here 4,194,305 bytes, one more
    // than 4 MiB. No payload follows, so the announcement alone has to end the connection.
    request.replace(24, 4, QByteArray::fromHex("00400001"));
    TlsPeer device(server);
    device.send(request);
    EXPECT_TRUE(device.isCutOff());
    EXPECT_EQ(device.socket().bytesAvailable(), 0);
}

TEST_F(SslServerTest, buffers_little_beyond_what_is_announced)
{
    std::atomic<qint64> mostBeyond{0};
    const TlsServer server([&](SslSocket*& socket) {
        BoosterRequest request;
        readBoosterRequest(*socket, request);
        // With its own payload gone, whatever is left in the buffers, decrypted or not, belongs to
        // later requests.
        socket->skip(request.payloadSize());
        mostBeyond = std::max<qint64>(mostBeyond,
                                      socket->bytesAvailable() + socket->encryptedBytesAvailable());
        socket->setStaleCheck(true);
        socket->write(BoosterReply(request));
    });
    // All at once, so that each request finds the next ones pressing.
    QByteArray requests;
    for (int i = 0; i < 10; ++i) {
        // With the header of 32 bytes, a payload of 16,352 makes 16,384, exactly the most that one
        // TLS record holds. The others are empty, tiny, or span several records, so requests begin
        // at changing places within a record.
        for (const int size : {0, 1'000'000, 16'352, 70'000, 5})
            requests += requestBytes("Z2BL", 0, QByteArray(size, 'x'));
    }
    TlsPeer booster(server);
    booster.send(requests);
    // Ten rounds of five requests, each answered with a reply of 20 bytes.
    EXPECT_EQ(booster.read(50 * 20).size(), 50 * 20);
    EXPECT_LE(mostBeyond, 64 << 10);
}

TEST_F(SslServerTest, serves_the_next_requests_of_a_kept_connection)
{
    ZT::socketTimes().staleCheck = 200;
    ZT::socketTimes().staleAfter = 1500;
    const TlsServer server([](SslSocket*& socket) {
        BoosterRequest request;
        readBoosterRequest(*socket, request);
        socket->setStaleCheck(true);
        socket->write(BoosterReply(request));
    });
    TlsPeer booster(server);
    booster.send(requestBytes("ZBSI") + requestBytes("ZBHB")); // both are there at the first look
    // Both replies have 20 bytes, so the second starts at 20, and its first eight name the request
    // it answers. This also checks that the answers keep the order of the requests.
    EXPECT_EQ(booster.read(40).sliced(20, 8), "ZeToZBHB");
    booster.send(requestBytes("ZBHB"));
    EXPECT_EQ(booster.read(20).first(8), "ZeToZBHB");
    // Nothing was asked since the last answer, so the connection goes after the 1.5 s of
    // staleAfter.
    EXPECT_TRUE(booster.isCutOff()); // silent for too long
    TlsPeer leaving(server);
    leaving.send(requestBytes("ZBSI"));
    EXPECT_EQ(leaving.read(20).size(), 20);
    leaving.socket().disconnectFromHost();
    expectNobodyIsLeft();
}

TEST_F(SslServerTest, keeps_a_connection_only_while_it_takes_its_answers)
{
    ZT::socketTimes().slowReader = 1500;
    ZT::socketTimes().staleCheck = 100;
    ZT::socketTimes().staleAfter = 1500;
    // At the 10 MB a second read below this takes about 4 s, well over both limits of 1.5 s. The
    // connection survives only if taking an answer counts as a sign of life.
    const QByteArray answer(40'000'000, 'x');
    const TlsServer server([&](SslSocket*& socket) {
        BoosterRequest request;
        readBoosterRequest(*socket, request);
        socket->setStaleCheck(true);
        if (request.type == BR_SESSION_INIT)
            socket->writeRawData(answer.constData(), answer.size());
    });
    {
        SCOPED_TRACE("reads for longer than it may be silent");
        TlsPeer slow(server);
        slow.socket().setReadBufferSize(1'000'000);
        slow.send(requestBytes("ZBSI"));
        qsizetype got = 0;
        (void)waitFor([&] {
            const qsizetype piece = slow.socket().readAll().size();
            QThread::msleep(piece / 10'000); // 10 MB a second
            got += piece;
            return got == answer.size();
        });
        EXPECT_EQ(got, answer.size());
    }
    expectNobodyIsLeft();

    SCOPED_TRACE("sends heartbeats and reads nothing");
    TlsPeer stuck(server);
    stuck.socket().setReadBufferSize(20);
    stuck.send(requestBytes("ZBSI"));
    ASSERT_TRUE(waitFor([&] { return stuck.socket().bytesAvailable() > 0; }));
    // Sends another heartbeat with each look. Requests that keep coming must not make up for an
    // answer that nobody takes, or this connection would stay for good.
    EXPECT_TRUE(waitFor([&] {
        stuck.send(requestBytes("ZBHB"));
        return ConnectionPlace::taken() == 0;
    }));
}

// Whoever has asked for more than is served learns all that was answered, late as it may read it.
TEST_F(SslServerTest, loses_no_answer_when_it_ends_a_session)
{
    const QByteArray answer(300'000, 'x');
    std::atomic<int> served{0}, taken{0};
    const TlsServer server([&](SslSocket*& socket) {
        BoosterRequest request;
        readBoosterRequest(*socket, request);
        // The fifth request ends the session, so four answers of 300,000 bytes are still on their
        // way when the server closes.
        if (++served == 5)
            return SslSocket::closeAndDeleteSocket(socket); // as after a request that failed
        socket->setStaleCheck(true);
        socket->writeRawData(answer.constData(), answer.size());
        // Called when the peer has taken the answer, not when it was handed to the system; the
        // counts below depend on the difference.
        socket->whenTaken([&] { ++taken; });
    });
    QByteArray requests;
    for (int i = 0; i < 1000; ++i)
        requests += requestBytes("ZBHB");
    TlsPeer booster(server);
    booster.socket().setReadBufferSize(20);
    booster.send(requests);
    ASSERT_TRUE(waitFor([&] { return served == 5; }));
    // More requests arrive while the session ends. Closing a TCP socket with unread input makes
    // the system send a reset, which can destroy answers that the peer hasn't read yet, so the
    // server has to deal with this input first.
    booster.send(requests);
    // The peer has stopped at 20 bytes, so the answers can't have been reported as taken yet.
    EXPECT_FALSE(waitFor([&] { return taken == 4; }, 500));
    booster.socket().setReadBufferSize(0);
    EXPECT_EQ(booster.read(4 * answer.size()).size(), 4 * answer.size());
    EXPECT_TRUE(waitFor([&] { return taken == 4; }));
    EXPECT_TRUE(booster.isCutOff());
    expectNobodyIsLeft();

    // One that goes without its answer.
    served = taken = 0;
    TlsPeer leaving(server);
    leaving.socket().setReadBufferSize(20);
    leaving.send(requests);
    ASSERT_TRUE(waitFor([&] { return served == 5; }));
    // Drops the connection without reading on. The place must come free, yet none of the four
    // answers may be reported as taken.
    leaving.socket().abort();
    expectNobodyIsLeft();
    EXPECT_EQ(taken, 0);
}

// The system holds a small piece back until the one before it is acknowledged, which a peer that
// waits for the rest does 40 ms later.
TEST_F(SslServerTest, sends_the_end_of_an_answer_at_once)
{
    const TlsServer server([](SslSocket*& socket) {
        BoosterRequest request;
        readBoosterRequest(*socket, request);
        socket->setStaleCheck(true);
        socket->write(BoosterReply(request));
        socket->writeRawData("body", 4);
    });
    TlsPeer booster(server);
    ASSERT_TRUE(waitFor([&] { return booster.socket().isEncrypted(); }));
    int prompt = 0;
    for (int i = 0; i < 40; ++i) {
        QElapsedTimer clock;
        clock.start();
        booster.send(requestBytes("ZBHB"));
        // 20 bytes of the reply and the 4 of its body, which the server writes separately.
        // Skipping them together lets the next round start with an empty buffer.
        while (booster.socket().bytesAvailable() < 24)
            ASSERT_TRUE(booster.socket().waitForReadyRead());
        booster.socket().skip(24);
        // 30 ms lies below the 40 ms of a delayed acknowledgement, so a body that was held back
        // can't count as prompt.
        prompt += clock.elapsed() < 30;
    }
    // With the delay hardly any round would be prompt. Asking for just over half of the 40 leaves
    // room for a busy machine.
    EXPECT_GT(prompt, 20);
}

TEST_F(SslServerTest, survives_a_handler_that_throws)
{
    const TlsServer server([](SslSocket*&) { throw std::runtime_error("broken"); });
    TlsPeer device(server);
    device.send(requestBytes("ZBHB"));
    // The exception must not leave the connection open without an answer, nor its place taken.
    EXPECT_TRUE(device.isCutOff());
    expectNobodyIsLeft();
}

TEST_F(SslServerTest, keeps_the_cap_in_a_burst)
{
    // Most of the 2,000 peers wait long for their turn; with a short time for first data some
    // would be cut off instead of served.
    ZT::socketTimes().firstData = 60'000;
    SslServer::instance().setMaxConnections(100);
    std::atomic<int> most{0}, served{0};
    const TlsServer server(
        [&](SslSocket*& socket) {
            const int taken = ConnectionPlace::taken();
            // Raises the maximum although several threads do so at once. When the exchange fails,
            // it loads the current value into seen: with 95 taken and 80 seen, another thread's 90
            // makes it fail, and the next try replaces 90 by 95. It ends as soon as the stored
            // value is no smaller.
            for (int seen = most; taken > seen && !most.compare_exchange_weak(seen, taken);) {
            }
            ++served;
            echo(socket);
        },
        2, 1);
    constexpr int kPeers = 2000;
    // Read after the server has started, so its own files are in both counts. Clients and server
    // share this process, so a leak on either side shows at the end.
    const int socketsBefore = openSockets();
    std::vector<std::unique_ptr<TlsPeer>> peers;
    for (int i = 0; i < kPeers; ++i) {
        peers.push_back(std::make_unique<TlsPeer>(server));
        peers.back()->send(requestBytes("ZBHB"));
        most = std::max<int>(most, ConnectionPlace::taken());
    }
    EXPECT_TRUE(waitFor([&] { return served == kPeers; }, 200'000)) << served;
    for (auto& peer : peers)
        EXPECT_EQ(peer->read(32), requestBytes("ZBHB"));
    // Connections that are still in their handshakes may come on top of the cap.
    EXPECT_LE(most, 100 + Entrance::kHandshakes);
    // Proves that the burst came near the cap; otherwise the limit above would hold without being
    // tested.
    EXPECT_GT(most, 50);
    expectNobodyIsLeft();
    peers.clear();
    EXPECT_TRUE(waitFor([&] { return openSockets() == socketsBefore; }));
}

TEST_F(SslServerTest, lets_silent_strangers_delay_nobody)
{
    // No stranger is timed out during the test, so the devices have to be served in spite of them.
    ZT::socketTimes().firstData = 60'000;
    const TlsServer server(echo);
    std::vector<int> strangers;
    for (int i = 0; i < 700; ++i) {
        for (const quint16 port : {server.port(), server.highPriorityPort()})
            strangers.push_back(connectFrom("127.0.0.9", port));
    }
    // 700 strangers on each of two ports make 1,400 connections from one address. At least 900
    // must hold a place before the devices try, well above the cap of 500.
    ASSERT_TRUE(waitFor([] { return ConnectionPlace::taken() >= 900; }));
    for (const quint16 port : {server.port(), server.highPriorityPort()}) {
        TlsPeer device(port);
        device.send(requestBytes("ZBHB"));
        EXPECT_EQ(device.read(32), requestBytes("ZBHB"));
    }
    // The strangers must not have made the normal port stop listening either.
    EXPECT_EQ(Monitoring::Gauge("tcp_is_listening", "").value(), 1);
    for (const int stranger : strangers)
        ::close(stranger);
    expectNobodyIsLeft();
}

TEST_F(SslServerTest, limits_the_connections_of_one_certificate)
{
    // SetUp doesn't reset this switch, so the test has to turn it off again at its end.
    TlsServer::limitsCertificates = true;
    ZT::socketTimes().firstData = 60'000;
    SslServer::instance().setMaxConnections(200);
    TlsServer::ca().run({"issue", "other_device"});
    const TlsServer server(echo);
    std::vector<std::unique_ptr<TlsPeer>> peers;
    const auto isServed = [&](TlsPeer& peer) {
        peer.send(requestBytes("ZBHB"));
        return peer.read(32) == requestBytes("ZBHB");
    };
    // Fills the certificate's share, checks that one more is refused while the others go on, and
    // that a place given back can be used again. It leaves one connection fewer than count in
    // peers, which the next call builds on.
    const auto expectMost = [&](int count, quint16 port, const char* certificate) {
        SCOPED_TRACE(certificate);
        for (int i = 0; i < count; ++i) {
            peers.push_back(std::make_unique<TlsPeer>(port, certificate));
            ASSERT_TRUE(waitFor([&] { return peers.back()->socket().isEncrypted(); }));
        }
        TlsPeer refused(port, certificate);
        // With 60 s for first data, an end within 5 s comes from the limit and not from the
        // timeout.
        EXPECT_TRUE(refused.isCutOff(5000));
        EXPECT_TRUE(isServed(*peers.back()));
        peers.pop_back();
        // The place of the closed connection comes free with some delay, so several attempts may
        // be needed.
        EXPECT_TRUE(waitFor([&] {
            TlsPeer next(port, certificate);
            return isServed(next);
        }));
    };
    for (const quint16 port : {server.port(), server.highPriorityPort()}) {
        expectMost(100, port, "device"); // half of the places, while nobody else needs them
        // The first device still holds 99 of the 200 places. The second is stopped at 64 although
        // 101 are free, so the share depends on how many places are in use, not just on the
        // certificate.
        expectMost(64, port, "other_device");
        peers.clear();
        expectNobodyIsLeft();
    }
    TlsServer::limitsCertificates = false;
}

TEST_F(SslServerTest, limits_the_unfinished_requests_of_one_certificate)
{
    TlsServer::limitsCertificates = true;
    const TlsServer server(echo);
    const QByteArray large = requestBytes("Z2BL", 0, QByteArray(4 << 20, 'x'));
    std::vector<std::unique_ptr<TlsPeer>> greedy;
    for (int i = 0; i < 9; ++i) {
        greedy.push_back(std::make_unique<TlsPeer>(server));
        // 100 bytes are the header and 68 bytes of a payload of 4 MiB, so each request stays
        // unfinished and claims its whole size.
        greedy.back()->send(large.first(100));
    }
    const auto cutOff = [&] {
        return std::ranges::count_if(greedy, [](const auto& peer) { return peer->isCutOff(0); });
    };
    // Eight such requests of one certificate may stay open; the ninth costs exactly one
    // connection.
    EXPECT_TRUE(waitFor([&] { return cutOff() == 1; }));
    TlsPeer modest(server);
    modest.send(requestBytes("Z2BL", 0, "x"));
    EXPECT_EQ(modest.read(33), requestBytes("Z2BL", 0, "x"));
    // The small request was served beside the eight large ones and hasn't pushed out another of
    // them.
    EXPECT_EQ(cutOff(), 1);
    greedy.clear();
    expectNobodyIsLeft();
    TlsServer::limitsCertificates = false;
}

TEST_F(SslServerTest, exempts_the_high_priority_port_from_the_cap)
{
    SslServer::instance().setMaxConnections(1);
    const TlsServer server(echo);
    Monitoring::Gauge listening("tcp_is_listening", "");
    auto first = std::make_unique<TlsPeer>(server);
    // The cap of 1 is reached with this connection, and the gauge at 0 shows that the normal port
    // has stopped accepting.
    ASSERT_TRUE(waitFor([&] {
        SslServer::instance().pauseAccepting(false); // which looks at the cap
        return first->socket().isEncrypted() && listening.value() == 0;
    }));
    TlsPeer second(server);
    second.send(requestBytes("ZBHB"));
    TlsPeer urgent(server.highPriorityPort());
    urgent.send(requestBytes("ZTtk"));
    EXPECT_EQ(urgent.read(32), requestBytes("ZTtk"));
    EXPECT_EQ(listening.value(), 0);
    // The system has completed this connection, but the server doesn't accept it while the first
    // one holds the only place.
    EXPECT_EQ(second.socket().bytesAvailable(), 0);

    first.reset();
    EXPECT_EQ(second.read(32), requestBytes("ZBHB"));
    EXPECT_TRUE(waitFor([&] { return listening.value() == 1; }));
}

TEST_F(SslServerTest, stays_paused_until_it_is_told_otherwise)
{
    const TlsServer server(echo);
    TlsPeer before(server);
    ASSERT_TRUE(waitFor([&] { return before.socket().isEncrypted(); }));
    EXPECT_TRUE(SslServer::instance().pauseAccepting(true));
    before.send(requestBytes("ZBHB"));
    // A pause concerns new connections: the one that was there before still gets its request
    // handled, after which echo closes it.
    EXPECT_TRUE(before.isCutOff());
    expectNobodyIsLeft(); // which lifts no deliberate pause

    TlsPeer device(server);
    TlsPeer urgent(server.highPriorityPort());
    for (TlsPeer* peer : {&device, &urgent})
        peer->send(requestBytes("ZBHB"));
    // A deliberate pause holds for the high-priority port too, unlike the cap.
    EXPECT_FALSE(waitFor([] { return ConnectionPlace::taken() > 0; }, 500));
    SslServer::instance().pauseAccepting(false);
    for (TlsPeer* peer : {&device, &urgent})
        EXPECT_EQ(peer->read(32), requestBytes("ZBHB"));

    // Whoever paused may have gone.
    ZT::socketTimes().longestPause = 100;
    // Nobody lifts this pause. It has to end by itself after the 100 ms of longestPause.
    SslServer::instance().pauseAccepting(true);
    TlsPeer later(server);
    later.send(requestBytes("ZBHB"));
    EXPECT_EQ(later.read(32), requestBytes("ZBHB"));
}

TEST_F(SslServerTest, accepts_again_after_it_ran_out_of_files)
{
    const TlsServer server(echo);
    for (const quint16 port : {server.port(), server.highPriorityPort()}) {
        TlsPeer before(port); // its thread has all the files it needs
        before.send(requestBytes("ZBHB"));
        ASSERT_EQ(before.read(32).size(), 32);
        ASSERT_TRUE(before.isCutOff()); // later its file would be one to accept with
        expectNobodyIsLeft();

        // The system completes the connection before anybody accepts it.
        const int client = ::socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);

        rlimit usual{};
        getrlimit(RLIMIT_NOFILE, &usual);
        // The system hands out the lowest free descriptor, so when client got its number, all
        // lower ones were in use. With a limit of client + 1 no number is left, and accepting must
        // fail. Only the soft limit changes, so it can be raised again below.
        const rlimit exhausted{static_cast<rlim_t>(client) + 1, usual.rlim_max};
        setrlimit(RLIMIT_NOFILE, &exhausted);
        EXPECT_EQ(::connect(client, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        EXPECT_FALSE(waitFor([] { return ConnectionPlace::taken() > 0; }, 300));
        setrlimit(RLIMIT_NOFILE, &usual);
        // No new connection arrives to wake the server; it has to try again by itself for the one
        // that is still waiting.
        EXPECT_TRUE(waitFor([] { return ConnectionPlace::taken() > 0; }));
        ::close(client);
        expectNobodyIsLeft();
    }
}

TEST_F(SslServerTest, leaves_files_for_others)
{
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    // Fixes the limit, so that the number of files to open below doesn't depend on the machine.
    limit.rlim_cur = 12'288;
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
    const TlsServer server(echo);
    std::vector<int> files;
    // Each dup gets the lowest free number, so once it returns 9,216, three quarters of the limit,
    // all numbers below that are taken.
    for (int file = 0; file < 12'288 / 4 * 3; files.push_back(file))
        file = ::dup(STDERR_FILENO);
    TlsPeer last(server.highPriorityPort());
    last.send(requestBytes("ZBHB"));
    EXPECT_EQ(last.read(32), requestBytes("ZBHB"));
    TlsPeer waiting(server.highPriorityPort());
    waiting.send(requestBytes("ZBHB"));
    // The connection before still got in; with its file added the server accepts no more, even at
    // the high-priority port and although a quarter of the limit is free.
    EXPECT_FALSE(waitFor([&] { return waiting.socket().isEncrypted(); }, 500));
    for (const int file : files)
        ::close(file);
    EXPECT_EQ(waiting.read(32), requestBytes("ZBHB"));
}

TEST_F(SslServerTest, needs_its_normal_port_and_a_handler)
{
    struct Nothing : ZT::ZtFunctorBase {
        int invoke(int, void*) override { return 0; }
    };
    SslServer& server = SslServer::instance();
    QTcpServer other;
    ASSERT_TRUE(other.listen());
    // There is nothing to pause before the server has been started.
    EXPECT_FALSE(server.pauseAccepting(true));
    // The normal port is already taken by the other listener, which makes the start fail. The same
    // conflict at the high-priority port, one line below, does not.
    EXPECT_FALSE(server.init(1, 1, std::make_unique<Nothing>(), other.serverPort(), 0));
    EXPECT_TRUE(server.init(1, 1, std::make_unique<Nothing>(), 0, other.serverPort()));
    EXPECT_TRUE(server.pauseAccepting(true)); // one port listens, the other doesn't
    EXPECT_TRUE(server.pauseAccepting(false));
    EXPECT_FALSE(server.init(1, 1, nullptr, 0, 0));
    // The refused call without a handler has left the server from the successful start in place.
    EXPECT_NE(server.acceptor(), nullptr);
    // No TlsServer object stands behind this test to stop the server for it.
    server.shutdown();
}

// Dedicated threads are numbered first: with one of each, IOThread_1 is dedicated and IOThread_2
// ordinary. Ordinary connections stay with ordinary threads even if those are busy. High-priority
// ones prefer a dedicated thread, move to an idle ordinary one if that is busy, and return to the
// dedicated one if both are.
TEST(IOThreads, take_connections_by_descriptor_and_prefer_idle_ones)
{
    struct Case {
        uint ordinary, dedicated;
        std::vector<int> busy;
        qintptr descriptor;
        bool highPriority;
        const char* thread; // null: the listener's own
    };
    // With two ordinary threads the descriptor decides: 10 is even and goes to the first, 11 to
    // the second, unless that one is busy and the other idle. Without a thread of the fitting kind
    // the result is null.
    for (const Case& one : {
             Case{1, 1, {}, 10, false, "IOThread_2"},
             Case{1, 1, {}, 10, true, "IOThread_1"},
             Case{1, 1, {2}, 10, false, "IOThread_2"}, // never a dedicated one
             Case{1, 1, {1}, 10, true, "IOThread_2"},
             Case{1, 1, {1, 2}, 10, true, "IOThread_1"},
             Case{2, 0, {}, 10, false, "IOThread_1"},
             Case{2, 0, {}, 11, false, "IOThread_2"},
             Case{2, 0, {2}, 11, false, "IOThread_1"},
             Case{2, 0, {}, 10, true, nullptr},
             Case{0, 1, {}, 10, false, nullptr},
             Case{0, 0, {}, 10, false, nullptr},
         }) {
        const ZT::IOThreadMgr threads(one.ordinary, one.dedicated, nullptr);
        // Thread numbers start at 1, positions in the vector at 0.
        for (const int number : one.busy)
            threads.threads()[static_cast<size_t>(number) - 1]->setBusy(true);
        const ZT::IOThread* thread = threads.pickThread(one.descriptor, one.highPriority);
        // A null name becomes a null QString, which equals the one used when no thread was picked.
        EXPECT_EQ(thread ? thread->objectName() : QString(), QString(one.thread));
    }
}
