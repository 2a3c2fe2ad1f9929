// Requests per second with 100,000 clients in the cache, each beside the same exchange without a
// handler in the same run. The database is stopped meanwhile: no request may need it.

#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "clientserver/dispatch.h"
#include "messaging/server_message_security.h"
#include "peers/device_message_security.h"
#include "proto/messages.h"
#include "runtime/db/transaction.h"
#include "runtime/names/nats_subjects.h"
#include "support/database.h"
#include "support/nats_server.h"
#include "support/tls_server.h"
#include "transport/trust/certificates.h"

#include <QEventLoop>

#include <gtest/gtest.h>

#include <cstdio>
#include <thread>

#include "transport/trust/serial_number.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr int kPeers = 4;
constexpr int kRounds = 3;
constexpr auto kRound = std::chrono::milliseconds(900);
// A request type of the bench's own. The TLS server in OverTls answers it with echo() and hands
// the other types to serverHandleRequest().
constexpr quint32 kEcho = fourCharCode("echo");
constexpr char kPlainSubject[] = "bench.echo";

// Makes what one peer does over and over again.
using Peer = std::function<std::function<bool()>()>;

// Events go on meanwhile: the listener needs them.
int countExchanges(const Peer& makePeer)
{
    // Shared by all peer threads, hence atomic. It is read for the result only after every thread
    // has been joined.
    std::atomic<int> count{0};
    std::atomic<int> running{kPeers};
    QEventLoop loop;
    std::vector<std::thread> threads;
    for (int i = 0; i < kPeers; ++i)
        threads.emplace_back([&] {
            // The peer is made before the clock starts, so what makePeer() itself sets up, such as
            // a NATS connection, does not count. A TLS peer connects within its first exchange,
            // and that does count.
            const auto exchange = makePeer();
            const auto end = Clock::now() + kRound;
            // The time is looked at only between exchanges, so one begun just before the end is
            // still finished and counted: at most one for each peer.
            while (Clock::now() < end) {
                // A failure ends the whole program, since exchanges that fail quickly would
                // otherwise pass for a high rate.
                if (!exchange()) {
                    std::fprintf(stderr, "an exchange has failed\n");
                    std::abort();
                }
                ++count;
            }
            // The last peer to finish ends the loop. The call is queued, so it runs in the loop's
            // own thread, and it still works if the peers are done before exec() begins, when a
            // direct quit() would be lost.
            if (--running == 0)
                QMetaObject::invokeMethod(&loop, &QEventLoop::quit, Qt::QueuedConnection);
        });
    loop.exec();
    for (std::thread& thread : threads)
        thread.join();
    return count;
}

// Yardstick and measured side take turns, so a change in the machine's load during the run touches
// both. The counts of all rounds are added up, not the best one taken.
void compare(const char* name, const Peer& measured, const char* yardstickName,
             const Peer& yardstick)
{
    int count = 0, yardstickCount = 0;
    for (int round = 0; round < kRounds; ++round) {
        yardstickCount += countExchanges(yardstick);
        count += countExchanges(measured);
    }
    // Three rounds of 0.9 s make 2.7 s for each side, so 27,000 exchanges would be shown as
    // 10000/s.
    const double seconds = kRounds * std::chrono::duration<double>(kRound).count();
    std::printf("%-24s %7.0f/s   %-16s %7.0f/s   ratio %.2f\n", name, count / seconds,
                yardstickName, yardstickCount / seconds, double(count) / yardstickCount);
}

// Name and fingerprint have to match the row with i = 7 that ClientRequests inserts: 'client-' ||
// i and 'M' || i.
QByteArray logonRequest()
{
    gpb_client::Login login;
    login.set_client_name("client-7");
    login.set_fingerprint("M7");
    login.set_root_free_space(1 << 30);
    login.set_client_version("17.0.0");
    return requestBytes("Z2BL", 0, serializeToByteArray(login));
}

// User 7 is the same client that logonRequest() names and whose certificate ClientRequests stores.
QByteArray tickleRequest()
{
    gpb_client::Tickle tickle;
    tickle.set_user_id(7);
    tickle.set_model_version(1);
    return requestBytes("ZTtk", 0, serializeToByteArray(tickle));
}

// Blocks until the handshake is over. The certificate and key are set before connecting because
// the handshake presents them. A failed handshake gives null, which tlsPeer() reports as a failed
// exchange.
std::unique_ptr<QSslSocket> connected(quint16 port)
{
    auto socket = std::make_unique<QSslSocket>();
    socket->setLocalCertificate(TlsServer::ca().certificate("device"));
    socket->setPrivateKey(TlsServer::ca().key("device"));
    socket->setPeerVerifyMode(QSslSocket::VerifyNone);
    socket->connectToHostEncrypted("127.0.0.1", port);
    return socket->waitForEncrypted() ? std::move(socket) : nullptr;
}

// The caller has to know the size of the answer beforehand, as nothing here reads a length from
// the stream. An answer that is too short runs into the timeout, and one with surplus bytes
// already received fails the comparison at the end.
bool exchange(QSslSocket& socket, const QByteArray& request, qsizetype answerSize)
{
    socket.write(request);
    while (socket.bytesAvailable() < answerSize) {
        // waitForReadyRead() can return false although the last bytes have arrived, for instance
        // when the other end closes right after them, so the count is checked again before giving
        // up.
        if (!socket.waitForReadyRead(10'000) && socket.bytesAvailable() < answerSize)
            return false;
    }
    return socket.readAll().size() == answerSize;
}

// One connection for each exchange, or one for all of them.
Peer tlsPeer(quint16 port, const QByteArray& request, qsizetype answerSize, bool inSession)
{
    // Everything is captured by value, since the peer is called later and from several threads,
    // after the arguments of tlsPeer() are gone.
    return [=] {
        // A std::function must be copyable, which a lambda holding a unique_ptr is not. The
        // shared_ptr solves that and also lets the inner lambda, whose captures are const, replace
        // the socket.
        auto session = std::make_shared<std::unique_ptr<QSslSocket>>();
        return [=] {
            // Without a session each call replaces the socket, so each exchange pays for a full
            // handshake. In a session only the first call connects, and it sends ZBSI and takes
            // its header-sized answer before the first real request.
            if (!*session || !inSession) {
                *session = connected(port);
                if (*session && inSession &&
                    !exchange(**session, requestBytes("ZBSI"), BoosterReply::kSizeVersion1))
                    return false;
            }
            return *session && exchange(**session, request, answerSize);
        };
    };
}

// Sends as many zeros as the second word says and leaves the connection as it is.
void echo(ZT::SslSocket& socket)
{
    // The server's handler has only peeked at the request, so it is still in the stream and must
    // be read here, or it would be taken for the next one.
    BoosterRequest request;
    readBoosterRequest(socket, request);
    const QByteArray answer(request.param1, '\0');
    socket.writeRawData(answer.constData(), answer.size());
}

// The size wanted travels in param1, where echo() reads it. That way the yardstick returns as many
// bytes as the real answer has.
QByteArray echoRequest(qsizetype answerSize)
{
    BoosterRequest request;
    request.type = kEcho;
    request.param1 = quint32(answerSize);
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    request.writeToStream(stream);
    return bytes;
}

// Fills a database with 100,000 clients and brings them into the cache through one cycle. Client 7
// alone also gets a generic client row and a certificate, and the requests above are made in its
// name.
class ClientRequests {
public:
    explicit ClientRequests(const QSslCertificate& certificate, const QByteArray& pem)
    {
        database.run(
            "INSERT INTO admin.user (id, ucg_id, name, unique_machine_id, platform, state, "
            "new_user_flag) SELECT i, i, 'client-' || i, 'M' || i, 'L', 0, 0 "
            "FROM generate_series(1, 100000) i;"
            "INSERT INTO public.generic_genericclient (id, zephtor_id) VALUES (7, 7)");
        // The serial number is taken from the very certificate that the peers present, so both
        // have to come from the same authority: TlsServer's in one test, the bus's in the other.
        database.run(QString("INSERT INTO public.ztauth_clientcertificate (client_id, "
                             "serial_number, pem_data) VALUES (7, %1, '%2')")
                         .arg(decimalSerialNumber(certificate), QString(pem)));
        setPrefs({});
        ZT::DatabaseTransaction transaction("bench", database.connection());
        // The cycle is told that it is committed only after the transaction really is, so the
        // order of these three calls matters.
        auto cycle = ServerDBCache::instance().syncData();
        transaction.commit();
        cycle.committed();
    }

    // Members are built in the order of declaration and destroyed in reverse, so the server exists
    // before the database that is given it and outlives it.
    DatabaseServer server;
    TestDatabase database{TestDatabase::Pooled, server};
};

// Runs the request through the handler in this process, without a network, to learn how many bytes
// the peers must wait for. The message carries client 7's identity. A request that cannot be read
// or is not handled gives 0.
qsizetype answerSize(const QByteArray& bytes)
{
    const msg::Message message{"", bytes, nullptr, {7, 1, "M7"}};
    NatsChannel channel(message);
    BoosterRequest request;
    return channel.readRequest(request) && ZTServerHandleRequest(request, channel)
               ? channel.reply().size()
               : 0;
}

} // namespace

TEST(ClientRequestsBench, OverTls)
{
    ClientRequests clients(TlsServer::ca().certificate("device"),
                           TlsServer::ca().read("device.crt"));
    // Peeking leaves the request in the stream, so whichever branch is taken can read it from its
    // beginning.
    const TlsServer server([](ZT::SslSocket*& socket) {
        BoosterRequest request;
        if (peekBoosterRequest(*socket, request) && request.type == kEcho)
            echo(*socket);
        else
            serverHandleRequest(socket);
    });
    // The sizes are measured in advance because exchange() needs them for the real requests and
    // echoRequest() asks for the same number of bytes.
    const qsizetype size = answerSize(logonRequest());
    const qsizetype tickleSize = answerSize(tickleRequest());
    clients.server.stop();
    compare("logons over TLS", tlsPeer(server.port(), logonRequest(), size, false), "TLS echo",
            tlsPeer(server.port(), echoRequest(size), size, false));
    // Both sides use the same kind of connection, so the handshake weighs on both in the first
    // pass and on neither in the second, where nearly all the time goes to the requests.
    for (const bool inSession : {false, true})
        compare(inSession ? "tickles in a session" : "tickles over TLS",
                tlsPeer(server.port(), tickleRequest(), tickleSize, inSession), "TLS echo",
                tlsPeer(server.port(), echoRequest(tickleSize), tickleSize, inSession));
    std::puts("goal for tickles over TLS: at least 0.7");
    // A heartbeat is expected to bring back a bare reply header, so its size is a constant and
    // needs no trial run.
    const int header = BoosterReply::kSizeVersion1;
    compare("heartbeats over TLS", tlsPeer(server.port(), requestBytes("ZBHB"), header, true),
            "TLS echo", tlsPeer(server.port(), echoRequest(header), header, true));
    // The server runs again before `clients` goes out of scope and takes its database down.
    clients.server.start();
}

TEST(ClientRequestsBench, OverTheMessageBus)
{
    NatsServer bus;
    ClientRequests clients(bus.ca().certificate("device"), bus.ca().read("device.crt"));
    const auto host = bus.connect();
    host->setSecurityHandler(std::make_unique<msg::nats::ServerMessageSecurityHandler>(host.get()));
    const auto service = serveClientRequests(*host);

    // The library alone, on a connection of its own at either end.
    const auto connectPlainly = [&] {
        // Uses the same server, authority and certificate as the real device below, so that the
        // two kinds of peer differ in the layers above the library and not in the connection.
        const auto settings = bus.configuration("device");
        natsOptions* options = nullptr;
        natsOptions_Create(&options);
        natsOptions_SetURL(options, settings.servers(0).c_str());
        natsOptions_SetCATrustedCertificates(options, settings.ca().c_str());
        natsOptions_SetExpectedHostname(options, "localhost");
        natsOptions_SetCertificatesChain(options, settings.client_certificate().c_str(),
                                         settings.client_private_key().c_str());
        natsConnection* connection = nullptr;
        EXPECT_EQ(natsConnection_Connect(&connection, options), NATS_OK);
        // The library copies the options when it connects, so they can go at once. The connection
        // lives until the last copy of the shared pointer is gone.
        natsOptions_Destroy(options);
        return std::shared_ptr<natsConnection>(connection, natsConnection_Destroy);
    };
    // Both are static so that lambdas without captures can reach them, which the subscription's C
    // callback has to be. The size is atomic because that callback reads it in a thread of the
    // library. The request is changed only between comparisons, when no peer is running.
    static QByteArray request = logonRequest();
    static std::atomic<qsizetype> size = answerSize(request);
    const auto echoHost = connectPlainly();
    natsSubscription* subscription = nullptr;
    natsConnection_Subscribe(
        &subscription, echoHost.get(), kPlainSubject,
        [](natsConnection* connection, natsSubscription*, natsMsg* message, void*) {
            // The size is read anew for each message, so the echo follows when compareBoth() goes
            // from logons to tickles.
            const QByteArray answer(size, '\0');
            natsConnection_Publish(connection, natsMsg_GetReply(message), answer.constData(),
                                   int(answer.size()));
            natsMsg_Destroy(message);
        },
        nullptr);
    // Flushing makes a round trip to the server, so the subscription is in place there before the
    // first request is published.
    natsConnection_Flush(echoHost.get());

    // Each peer thread opens a connection of its own, held by the lambda it gets back, so the
    // peers do not share a socket.
    const Peer plain = [&] {
        const auto connection = connectPlainly();
        return [connection] {
            natsMsg* reply = nullptr;
            const natsStatus status =
                natsConnection_Request(&reply, connection.get(), kPlainSubject, request.constData(),
                                       int(request.size()), 10'000);
            natsMsg_Destroy(reply);
            return status == NATS_OK;
        };
    };
    const Peer device = [&] {
        auto controller =
            std::make_shared<msg::nats::MessagingController>(nullptr, NatsServer::quickIntervals());
        controller->configureClientConnection(bus.configuration("device"));
        // Polls until the controller is connected. This is part of makePeer(), so the waiting does
        // not use up the peer's measured time.
        while (!controller->isConnected())
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        controller->setSecurityHandler(
            std::make_unique<msg::nats::DeviceMessageSecurityHandler>(controller.get()));
        return [controller] {
            const msg::Message reply = controller->request(
                {nats_subjects::kClientServerClientRequest, request, nullptr, {}}, 10'000);
            // Only the size is compared. A reply without data differs from the expected size and
            // so counts as a failure, which ends the program.
            return reply.data.size() == size;
        };
    };
    clients.server.stop();
    const auto compareBoth = [&](const char* logons, const char* tickles) {
        for (const char* name : {logons, tickles}) {
            // This compares pointers, not text: `name` is one of the two arguments, so it tells
            // the first pass from the second. Request and size must change together, because both
            // kinds of peer and the echo rely on them.
            request = name == logons ? logonRequest() : tickleRequest();
            size = answerSize(request);
            compare(name, device, "NATS request", plain);
        }
    };
    compareBoth("signed logons over NATS", "signed tickles");
    // The same two comparisons run again once the key is in the bucket. Each compare() makes new
    // peers, so those of the second pass connect after the key has been stored.
    msg::nats::storePublicKeyInKVStore(*host->createKeyValueWriter(nats_bucket::kName),
                                       bus.ca().read("nats_server.key"));
    compareBoth("encrypted logons", "encrypted tickles");
    std::puts("goal for tickles over NATS: at least 0.5");
    natsSubscription_Destroy(subscription);
    clients.server.start();
}
