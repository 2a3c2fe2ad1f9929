// What it costs to prove the sender of a request: requests that the server verifies and answers
// beside bare ones on the same message bus, with the same payload.
#include "messaging/messaging_controller.h"
#include "messaging/server_message_security.h"
#include "support/database.h"
#include "support/nats_server.h"
#include "transport/crypto/keys.h"
#include "transport/crypto/payload_cipher.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QCoreApplication>
#include <QElapsedTimer>

#include <openssl/pem.h>

#include <algorithm>
#include <cstdio>
#include <thread>

using namespace msg::nats;
using namespace msg::security_headers;

namespace {

// Fills a database with client certificates, lets the server's security handler load them, then
// times requests sent in three ways: bare, signed and encrypted. speed() measures whole round
// trips, with each device on its own thread and connection, while microseconds() calls the handler
// directly to show the server's share. The provider of requests must be safe to call from several
// threads at once. The database has to be filled before the handler is made, because its
// construction is timed as the loading.
constexpr int kCertificates = 10000;
constexpr int kDevices = 8;
constexpr int kRounds = 5;
const QByteArray kPayload(500, 'p');

// A valid certificate for every serial number from 1 on; all with one key, which costs the server
// as much as many.
void fillDatabase(TestDatabase& database, EVP_PKEY* key)
{
    // One X509 object is reused for all rows; only the serial number and the signature change from
    // one row to the next.
    const X509Ptr x509(X509_new());
    X509_set_version(x509.get(), X509_VERSION_3);
    X509_gmtime_adj(X509_getm_notBefore(x509.get()), 0);
    X509_gmtime_adj(X509_getm_notAfter(x509.get()), 86400);
    X509_NAME_add_entry_by_txt(X509_get_subject_name(x509.get()), "CN", MBSTRING_UTF8,
                               reinterpret_cast<const unsigned char*>("device"), -1, -1, 0);
    X509_set_pubkey(x509.get(), key);
    database.run(QString("INSERT INTO generic_genericclient (id, zephtor_id) "
                         "SELECT n, n FROM generate_series(1, %1) n")
                     .arg(kCertificates));
    QStringList rows;
    for (int serial = 1; serial <= kCertificates; ++serial) {
        ASN1_INTEGER_set(X509_get_serialNumber(x509.get()), serial);
        // The signature covers the serial number, so each certificate must be signed again after
        // its number is set.
        X509_sign(x509.get(), key, EVP_sha256());
        const BioPtr pem = makeBio();
        PEM_write_bio_X509(pem.get(), x509.get());
        rows.append(QString("(%1, %1, '%2')").arg(serial).arg(bioToByteArray(pem.get())));
        // Rows are written in full batches only: 10,000 certificates make ten statements.
        // kCertificates must therefore stay a multiple of 1000, or the last rows would never be
        // inserted.
        if (rows.size() == 1000) {
            database.run("INSERT INTO ztauth_clientcertificate (client_id, serial_number, "
                         "pem_data) VALUES " +
                         rows.join(','));
            rows.clear();
        }
    }
}

// Answered requests per second, from several devices at once.
double speed(const NatsServer& bus, const std::function<msg::Message()>& nextRequest)
{
    std::atomic<int> answered{0};
    std::vector<std::thread> devices;
    std::vector<NatsConnection> connections;
    // All devices connect before the clock starts, so the cost of connecting isn't counted.
    for (int i = 0; i < kDevices; ++i)
        connections.push_back(bus.connectPlain());
    QElapsedTimer clock;
    clock.start();
    for (const NatsConnection& connection : connections) {
        devices.emplace_back([&] {
            while (clock.elapsed() < 1000) {
                // The request is made inside the timed loop, so the encrypted road also pays here
                // for the device's own encryption.
                const msg::Message request = nextRequest();
                natsMsg* answer = nullptr;
                natsConnection_RequestMsg(&answer, connection.get(), request.natsMessage.get(),
                                          5000);
                // A request that gets no answer leaves the pointer null and counts as nothing. Of
                // an answer only the length is compared, not the content.
                answered += answer && natsMsg_GetDataLength(answer) == kPayload.size();
                natsMsg_Destroy(answer);
            }
        });
    }
    for (std::thread& device : devices)
        device.join();
    // The clock is read after the joins, so requests still under way at the end of the second
    // count with their time: 20,000 answers in 1.02 s give 19,608 per second.
    return answered * 1e9 / double(clock.nsecsElapsed());
}

// Average time per request: 3000 requests in 150 ms give 50 us. The list must not be empty, as its
// size is the divisor.
template <typename Work>
double microseconds(const std::vector<msg::Message>& requests, const Work& work)
{
    QElapsedTimer clock;
    clock.start();
    for (const msg::Message& request : requests)
        work(request);
    return double(clock.nsecsElapsed()) / 1000 / double(requests.size());
}

void answerBare(natsConnection* connection, natsSubscription*, natsMsg* request, void*)
{
    // The data still belongs to the request, so the request may be destroyed only after
    // publishing.
    natsConnection_Publish(connection, natsMsg_GetReply(request), natsMsg_GetData(request),
                           natsMsg_GetDataLength(request));
    natsMsg_Destroy(request);
}

} // namespace

int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    TestDatabase database;
    NatsServer bus;
    const QSslKey deviceKey = generateEcKey();
    fillDatabase(database, evpPrivateKey(deviceKey).get());

    const auto host = bus.connect();
    QElapsedTimer clock;
    clock.start();
    auto security = std::make_unique<ServerMessageSecurityHandler>(host.get());
    printf("%d certificates loaded in %.2f s (at most 5)\n", kCertificates,
           double(clock.elapsed()) / 1000);
    // Taken before the move, because the host owns the handler afterwards; the direct measurements
    // below still need it.
    ServerMessageSecurityHandler& handler = *security;
    host->setSecurityHandler(std::move(security));
    host->addEncryptedSubject("proven");
    const auto subscription = msg::makeSubscription({{}, {}, "proven"});
    // Without a context object the lambda runs in the thread that emits the signal. That matters
    // here, since the main thread is blocked in speed() while requests arrive.
    QObject::connect(subscription.get(), &msg::Subscription::messageReceived,
                     [&](const msg::Message& request) { host->reply(request, request.data); });
    host->subscribeTo(subscription.get());
    const NatsConnection bareHost = bus.connectPlain();
    natsSubscription* bareSubscription = nullptr;
    natsConnection_Subscribe(&bareSubscription, bareHost.get(), "bare", answerBare, nullptr);
    // Waits until the bus has processed the subscription; otherwise the first bare requests could
    // find nobody to answer.
    natsConnection_Flush(bareHost.get());

    msg::Message bare{"bare", kPayload, nullptr, {}};
    bare.natsMessage = bare.toNatsMsg();
    msg::Message isSigned{"proven", kPayload, nullptr, {}};
    // Any serial number from 1 to kCertificates would do, as all the certificates hold the public
    // half of deviceKey.
    isSigned.setHeader(kOriginSerialNumber, "4711");
    isSigned.setHeader(kSignature,
                       signData(PrivateKeySigner(deviceKey.toPem()), kPayload).toBase64());
    // Derived once, outside the lambda, so that key agreement isn't part of the cost of each
    // request.
    const QByteArray secret = deriveSharedKey(
        deviceKey, publicKeyOf(QSslKey(bus.ca().read("nats_server.key"), QSsl::Ec)));
    // Each with vectors of its own: the server takes them once.
    const auto encrypted = [&] {
        const QByteArray iv = generateIv();
        const auto [cipherText, tag] = encryptForNats(kPayload, secret, iv);
        msg::Message request{"proven", cipherText, nullptr, {}};
        request.setHeader(kOriginSerialNumber, "4711");
        request.setHeader(kRequestIv, iv.toBase64());
        request.setHeader(kReplyIv, generateIv().toBase64());
        request.setHeader(kAuthTag, tag.toBase64());
        return request;
    };

    struct {
        const char* name;
        std::function<msg::Message()> nextRequest;
        double best = 0;
    } roads[] = {{"bare", [&] { return bare; }},
                 {"signed", [&] { return isSigned; }},
                 {"encrypted", encrypted}};
    // The roads take turns within each round, so a slow spell of the machine doesn't hit just one
    // of them. The best round of each counts, and the bare road must stay first because the ratios
    // refer to roads[0].
    for (int round = 0; round < kRounds; ++round) {
        for (auto& road : roads)
            road.best = std::max(road.best, speed(bus, road.nextRequest));
    }
    for (const auto& road : roads)
        printf("%-9s %6.0f requests/s, ratio %.2f\n", road.name, road.best,
               road.best / roads[0].best);
    constexpr size_t kCount = 3000;
    std::vector<msg::Message> fresh(kCount);
    // Made before any clock starts, so that the device's encryption isn't counted as the server's
    // work. Each request goes through verify once, as its vectors demand.
    std::ranges::generate(fresh, encrypted);
    const auto verify = [&](const msg::Message& request) { handler.verifyRequest(request); };
    printf("of that, on the server: checking a signature %.1f us, decrypting a request %.1f us, "
           "encrypting its reply %.1f us\n",
           microseconds(std::vector(kCount, isSigned), verify), microseconds(fresh, verify),
           microseconds(fresh, [&](const msg::Message& request) {
               handler.encryptReply(request, kPayload);
           }));
    natsSubscription_Destroy(bareSubscription);
    return 0;
}
