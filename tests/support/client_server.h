// A running client server process with all that it needs, and devices that log on to it on both
// roads. To be made where a test has the folders and the network to itself, see whole_system.h.
//
//     ClientServer server;
//     server.addClient(101);             // "Lab-101", with the machine id "M101"
//     server.issue("own", "M101");
//     server.addRow("own", 101);
//     server.start();
//     EXPECT_EQ(server.logOnOverBus("own", 101), 101u);
#pragma once

#include "messaging/message_security.h"
#include "messaging/nats_handles.h"
#include "proto/messages.h"
#include "runtime/host/files.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/text.h"
#include "support/tls_server.h"
#include "support/whole_system.h"
#include "transport/crypto/signatures.h"

#include <QBuffer>

#include "transport/trust/serial_number.h"
#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

// 0 under a sanitizer, whose own memory would be counted.
inline qint64 peakMemoryMiB([[maybe_unused]] const ServerProcess& process)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    return 0;
#else
    // Whole MiB, rounded down: 2047 KiB gives 1.
    return process.peakMemoryKiB() / 1024;
#endif
}

// Somebody on the message bus, past the system's own code.
class BusPeer {
public:
    // Needs a bus that is already running, and device.crt, device.key and ca_for_clients.crt in
    // the folder. A failed connection fails the test but doesn't throw.
    explicit BusPeer(const QString& certificates)
    {
        natsOptions* created = nullptr;
        natsOptions_Create(&created);
        const NatsOptions options(created);
        natsOptions_SetURL(created, "tls://127.0.0.1:20022");
        natsOptions_LoadCATrustedCertificates(created,
                                              qPrintable(certificates + "/ca_for_clients.crt"));
        natsOptions_LoadCertificatesChain(created, qPrintable(certificates + "/device.crt"),
                                          qPrintable(certificates + "/device.key"));
        EXPECT_EQ(natsConnection_Connect(&m_connection, created), NATS_OK);
    }
    ~BusPeer() { natsConnection_Destroy(m_connection); }
    // A copy would destroy the same connection twice. This line rules out moving as well.
    BusPeer(const BusPeer&) = delete;

    void publish(const char* subject, const QByteArray& data, const QByteArray& replySubject = {},
                 const msg::Headers& headers = {})
    {
        natsMsg* created = nullptr;
        // An empty reply subject is passed as null, which means that no answer is asked for.
        natsMsg_Create(&created, subject, replySubject.isEmpty() ? nullptr : replySubject.data(),
                       data.constData(), int(data.size()));
        // Publishing doesn't take the message over, so it is freed here at the end of the call.
        const NatsMessage message(created);
        for (const auto& [name, value] : headers)
            natsMsgHeader_Set(created, name.c_str(), value.c_str());
        EXPECT_EQ(natsConnection_PublishMsg(m_connection, created), NATS_OK);
    }

    // Collects what arrives on a subject.
    class Inbox {
    public:
        // To be made before the request is published, or the answer may find no subscriber. Both
        // use the same connection, so the bus sees them in that order and no flush is needed. The
        // peer must outlive the inbox.
        Inbox(BusPeer& peer, const QByteArray& subject) : subject(subject)
        {
            natsConnection_SubscribeSync(&m_subscription, peer.m_connection, subject.constData());
        }
        ~Inbox() { natsSubscription_Destroy(m_subscription); }
        Inbox(const Inbox&) = delete;

        // Empty for "Status" 503, without a value while nothing is there.
        std::optional<QByteArray> next()
        {
            natsMsg* message = nullptr;
            // Waits 1 ms at most, so that next() can be called over and over in a polling loop.
            const natsStatus status = natsSubscription_NextMsg(&message, m_subscription, 1);
            if (status == NATS_TIMEOUT)
                return std::nullopt;
            // Only a timeout means that nothing is there yet. Other failures bring no message
            // either and give the empty value, so a caller that polls doesn't go on waiting.
            return message ? msg::Message::fromNatsMsg(message).data : QByteArray();
        }

        const QByteArray subject;

    private:
        natsSubscription* m_subscription = nullptr;
    };
    // Gives "_INBOX.1", then "_INBOX.2", so a late answer to one request can't turn up in the
    // inbox of the next. The numbers are unique within one peer only.
    Inbox inbox() { return {*this, "_INBOX." + QByteArray::number(++m_inboxes)}; }

private:
    natsConnection* m_connection = nullptr;
    int m_inboxes = 0;
};

// The constructor doesn't start the server process: a test first adds clients, certificates and
// rows, and then calls start(). The logons over TLS and bus need the running process, as well as
// the key files that issue() has written.
class ClientServer {
public:
    static constexpr char kClientName[] = "client.nats.zephtor";
    static constexpr char kBoosterName[] = "booster.nats.zephtor";

    // With a database server that the test may stop or freeze.
    explicit ClientServer(DatabaseServer* own = nullptr)
        : m_ownDatabase(own ? std::make_unique<TestDatabase>(TestDatabase::Pooled, *own) : nullptr)
    {}

    // The helpers below go through this and not through system.database, so their rows land in the
    // database that the test has chosen.
    TestDatabase& database() { return m_ownDatabase ? *m_ownDatabase : system.database; }

    // Name and machine id must match what logonRequest() sends: for 101 both use "Lab-101" and
    // "M101".
    void addClient(int id)
    {
        database().run(
            QString("INSERT INTO admin.user (id, ucg_id, name, unique_machine_id, platform, state, "
                    "new_user_flag) VALUES (%1, %1, 'Lab-%1', 'M%1', 'L', 0, 0)")
                .arg(id));
    }
    // The other functions find the certificate by `name`, as name.crt and name.key, whatever its
    // common name is. A null dnsName leaves the alternative name out.
    void issue(const QString& name, const QString& commonName, const char* dnsName = kClientName)
    {
        QStringList command{"issue", name, "--cn", commonName};
        if (dnsName)
            command << "--san" << QString("DNS:") + dnsName;
        system.runTestCa(command);
    }
    // The certificate's row; its client needn't exist, and 0 is none.
    void addRow(const QString& name, int client, int usage = 0, bool isRevoked = false)
    {
        // issue() must have run before, as serial number and PEM text are read from its file. The
        // generic client may exist already, so several certificates can belong to one client.
        // NULLIF turns client 0 into a NULL zephtor_id.
        database().run(fillText(
            "INSERT INTO generic_genericclient (id, zephtor_id) VALUES (%1, NULLIF(%1, 0)) "
            "ON CONFLICT DO NOTHING; INSERT INTO ztauth_clientcertificate (client_id, "
            "serial_number, pem_data, usage, revocation_date) VALUES (%1, %2, '%3', %4, %5)",
            client, serialOf(name), read(name + ".crt"), usage, isRevoked ? "now()" : "NULL"));
    }
    // addRow() stores this decimal text and proof() sends it, so both sides name a certificate in
    // the same way.
    QByteArray serialOf(const QString& name) const
    {
        return decimalSerialNumber(QSslCertificate(read(name + ".crt")));
    }

    void start()
    {
        // For a restart, reset `process` first: the new object is made before the assignment
        // destroys the old one.
        process = std::make_unique<ServerProcess>("-s");
        EXPECT_TRUE(process->waitForLog("ZT Server Process: now listening"));
        // Until the bus knows of the subscription, the server can't refuse anything.
        EXPECT_TRUE(waitFor([&] {
            // Carries no headers, so the server logs a refusal as soon as such a request reaches
            // it. Each round sends one more and gives the log 200 ms, so the refusal may be logged
            // more than once.
            ask("", {}, "_INBOX.nobody");
            return process->waitForLog("NATS message missing serial number", 200);
        }));
        // Holds the test back until a periodic check has shown up in the log.
        EXPECT_TRUE(process->waitForLog("handlePeriodicChecks, "));
    }

    // The key must be an EC key, as another kind would load as a null key. When the handshake
    // fails, the test fails, but the socket is still returned and is not null.
    std::unique_ptr<QSslSocket> connect(const QString& name, quint16 port = 20017) const
    {
        auto socket = std::make_unique<QSslSocket>();
        socket->setLocalCertificate(QSslCertificate(read(name + ".crt")));
        socket->setPrivateKey(QSslKey(read(name + ".key"), QSsl::Ec));
        socket->setPeerVerifyMode(QSslSocket::VerifyNone);
        socket->connectToHostEncrypted("127.0.0.1", port);
        EXPECT_TRUE(socket->waitForEncrypted(kPatienceMs)) << qPrintable(socket->errorString());
        return socket;
    }
    // Whether a request that is answered with a bare header gets it.
    static bool isAnswered(QSslSocket& socket, const char (&code)[5])
    {
        // The array type admits codes of four letters only, plus the closing zero.
        socket.write(requestBytes(code));
        return waitForAvailable(socket, BoosterReply::kSizeVersion1, kPatienceMs) &&
               socket.readAll().startsWith("ZeTo");
    }

    // All three: the id that the server tells, 0 when it refuses.
    static ucgid_t logOn(QSslSocket& socket, int client)
    {
        socket.write(logonRequest(client));
        return idIn(socket, kPatienceMs);
    }
    // The temporary socket lives until the id has been read, then the connection closes.
    ucgid_t logOnOverTls(const QString& name, int client) { return logOn(*connect(name), client); }
    ucgid_t logOnOverBus(const QString& name, int client)
    {
        // A request whose signature doesn't fit is noticed by its log line, not by an answer.
        // Waiting for either one spares such a test the full 20 s.
        const auto impostors = [&] { return process->log().count("does not match signature"); };
        // The log may hold earlier refusals, so only a rise counts: with 2 before, the third ends
        // the wait.
        const auto before = impostors();
        BusPeer::Inbox inbox = bus.inbox();
        // The request is built twice, once to send and once to sign, so logonRequest() must give
        // the same bytes for the same client.
        ask(logonRequest(client), proof(name, logonRequest(client)), inbox.subject);
        std::optional<QByteArray> answer;
        EXPECT_TRUE(
            waitFor([&] { return (answer = inbox.next()) || impostors() > before; }, kPatienceMs));
        QBuffer buffer;
        // Without an answer the buffer is empty and the id comes out as 0. An answer is complete
        // by now, hence no waiting.
        buffer.setData(answer.value_or(QByteArray()));
        buffer.open(QIODevice::ReadOnly);
        return idIn(buffer, kDontWait);
    }

    static QByteArray logonRequest(int client)
    {
        gpb_client::Login login;
        login.set_client_name("Lab-" + std::to_string(client));
        login.set_fingerprint("M" + std::to_string(client));
        login.set_root_free_space(1);
        return requestBytes("Z2BL", 0, serializeToByteArray(login));
    }
    msg::Headers proof(const QString& name, const QByteArray& request) const
    {
        // Signs the complete request as it is sent, frame included, so any change to the bytes
        // afterwards breaks the proof.
        const QByteArray signature = signData(PrivateKeySigner(read(name + ".key")), request);
        return {{msg::security_headers::kOriginSerialNumber, serialOf(name).toStdString()},
                {msg::security_headers::kSignature, signature.toBase64().toStdString()}};
    }
    void ask(const QByteArray& request, const msg::Headers& headers, const QByteArray& replySubject)
    {
        bus.publish(nats_subjects::kClientServerClientRequest, request, replySubject, headers);
    }
    // Requests under serial numbers that nobody has.
    void sendStrangers(int count, const QByteArray& payload, const QByteArray& replySubject)
    {
        // The number goes on from call to call: two calls with a count of 3 use 1 to 3 and then 4
        // to 6.
        while (count-- > 0)
            ask(payload,
                {{msg::security_headers::kOriginSerialNumber, std::to_string(++m_strangers)},
                 {msg::security_headers::kSignature, "AAAA"}},
                replySubject);
    }

    WholeSystem system;

private:
    // Less than a thread would take that waits for a frozen database.
    static constexpr int kPatienceMs = 20'000;

    QByteArray read(const QString& file) const
    {
        return readFileContents(system.certificates() + "/" + file);
    }
    static ucgid_t idIn(QIODevice& answer, int timeoutMs)
    {
        // The result of reading is dropped because last_user_id is 0 in a fresh message, which is
        // what callers take for a refusal.
        gpb_client::LoginResponse response;
        (void)readFramedProtobufMessage(answer, response, timeoutMs);
        return response.last_user_id();
    }

    const std::unique_ptr<TestDatabase> m_ownDatabase;
    int m_strangers = 0;

public:
    // Members are built in the order they stand. The bus peer needs the certificates of `system`,
    // and `process` comes last so that it is destroyed first, while bus and databases still exist.
    BusPeer bus{system.certificates()};
    std::unique_ptr<ServerProcess> process;
};
