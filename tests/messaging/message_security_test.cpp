// Devices and the server through a message bus and a database.

#include "messaging/messaging_controller.h"
#include "messaging/server_message_security.h"
#include "peers/device_message_security.h"
#include "runtime/clock.h"
#include "runtime/db/transaction.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/paths.h"
#include "runtime/text.h"
#include "support/database.h"
#include "support/nats_server.h"
#include "support/own_folders.h"
#include "support/wait_for.h"
#include "transport/crypto/keys.h"
#include "transport/crypto/payload_cipher.h"
#include "transport/trust/certificates.h"
#include "transport/trust/revocation_store.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QJsonDocument>
#include <QJsonObject>

#include <gtest/gtest.h>

#include <future>

using namespace msg::nats;
using namespace msg::security_headers;

namespace {

const char* const kQuestions = nats_subjects::kClientServerClientRequest;

// Sends a request as it is given and reads the reply as it comes.
class RawDevice : public msg::ClientMessageSecurityHandlerBase {
public:
    PreparedRequest prepareClientRequest(const msg::Message& request) override
    {
        return {request, {}};
    }
    msg::Message decryptRequest(const msg::Message& request) override { return request; }
    msg::Message encryptReply(const msg::Message&, const QByteArray&) override { return {}; }
    msg::Message decryptReply(const msg::Message& reply, const QByteArray&) override
    {
        return reply;
    }
};

// As a request does it.
msg::ClientCertificatePtr lookUp(msg::ClientCertificates& certificates, qint64 serial)
{
    if (certificates.needsLookUp(serial)) {
        // Shared with the callback, because set_value() may still be at work on its thread when
        // the wait here is over and this function returns.
        const auto done = std::make_shared<std::promise<void>>();
        // A look-up that is refused gets no callback, and the wait below would not end.
        EXPECT_TRUE(certificates.lookUp(serial, 100, [done] { done->set_value(); }));
        done->get_future().wait();
    }
    return certificates.findValid(serial);
}

// Joins a bus, a database and a server's certificate cache. Tests add their rows first, the one
// for "console" among them, and then call startServer(), whose probe signs as "console". Each
// answer names the client and machine the server took the sender for, so the text of the answer
// proves the identification.
class MessageSecurity : public testing::Test {
protected:
    // The certificate's row, and the client's when it has an id.
    void addRow(const QString& name, ucgid_t client)
    {
        const qint64 serial = serialNumberToInt64(bus.ca().certificate(name));
        // Several certificates may belong to one client, as "device" and "renewed" do with 7, so a
        // client that exists already is no error.
        if (client)
            database.run(QString("INSERT INTO generic_genericclient (id, zephtor_id) "
                                 "VALUES (%1, %1) ON CONFLICT DO NOTHING")
                             .arg(client));
        // Client 0 is stored as NULL: a certificate that belongs to nobody.
        database.run(QString("INSERT INTO ztauth_clientcertificate (client_id, serial_number, "
                             "pem_data) VALUES (%1, %2, '%3')")
                         .arg(client ? QString::number(client) : "NULL", QString::number(serial),
                              QString(bus.ca().read(name + ".crt"))));
    }

    // A server that answers with what it knows about the sender.
    void startServer()
    {
        host = bus.connect();
        host->setSecurityHandler(
            std::make_unique<ServerMessageSecurityHandler>(host.get(), certificates));
        host->addEncryptedSubject(kQuestions);
        subscribe(*host, {{}, {}, kQuestions}, &context, [this](const msg::Message& m) {
            // Set anew by each question, so after an answer it tells about that question and not
            // about earlier ones.
            wasEncrypted = !m.header(kReplyIv).isNull();
            try {
                host->reply(m, m.data + " from " + QByteArray::number(m.origin.id) + " " +
                                   m.origin.machineId.toUtf8());
            } catch (const std::logic_error&) {
                // No answer may go there.
            }
        });
        // Until the bus knows of the subscription, it answers by itself.
        auto probe = bus.connect("console");
        probe->setSecurityHandler(std::make_unique<RawDevice>());
        // A signed question may be sent more than once, so the wait below can repeat this one
        // until the server hears it.
        const msg::Message signedBySomebody =
            signedAs("console", "ready?", serialNumberToInt64(bus.ca().certificate("console")));
        // Compares no client number, because the tests give "console" different clients.
        ASSERT_TRUE(waitFor([&] { return ask(*probe, signedBySomebody).contains("ready? from"); }));
    }

    // The name picks the key that signs and the serial number the certificate that is claimed.
    // They are separate so that a test can let one device claim to be another.
    msg::Message signedAs(const QString& name, const QByteArray& data, qint64 serial)
    {
        msg::Message message{kQuestions, data, nullptr, {}};
        const PrivateKeySigner signer(bus.ca().read(name + ".key"));
        message.setHeader(kSignature, signData(signer, data).toBase64());
        message.setHeader(kOriginSerialNumber, QByteArray::number(serial));
        return message;
    }

    // The answer, or why there is none.
    QByteArray ask(MessagingController& device, const msg::Message& question)
    {
        // The server's handler runs in this thread's event loop. A request that blocked this
        // thread would keep the server from answering it.
        auto answer = std::async(std::launch::async, [&]() -> QByteArray {
            try {
                const msg::Message reply = device.request(question, 5000);
                const QByteArray error = reply.header(kErrorStatus);
                // Refusals and exceptions become text like answers do, so a test can compare any
                // outcome with one string.
                return error.isNull() ? reply.data : "Error-Status " + error;
            } catch (const std::exception& error) {
                return error.what();
            }
        });
        // Looks without waiting, which leaves this thread free to serve the question between two
        // looks.
        EXPECT_TRUE(waitFor(
            [&] { return answer.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
        return answer.get();
    }
    QByteArray ask(MessagingController& device, const QByteArray& question)
    {
        return ask(device, msg::Message{kQuestions, question, nullptr, {}});
    }

    TestDatabase database;
    NatsServer bus;
    QObject context;
    // Declared after the bus, the database and the context, so it is destroyed before them.
    std::unique_ptr<MessagingController> host;
    // The server's handler uses this same object, so tests can see and change what the server
    // knows.
    const std::shared_ptr<msg::ClientCertificates> certificates =
        std::make_shared<msg::ClientCertificates>();
    bool wasEncrypted = false;
};

} // namespace

TEST_F(MessageSecurity, SignsUntilTheServersKeyIsPublishedAndEncryptsFromThenOn)
{
    addRow("console", 5);
    addRow("device", 7);
    startServer();
    const auto device = bus.connect("device");
    device->setSecurityHandler(std::make_unique<DeviceMessageSecurityHandler>(device.get()));
    // No key of the server's has been published yet, so the device can only sign.
    EXPECT_EQ(ask(*device, "hello"), "hello from 7 test-device");
    EXPECT_FALSE(wasEncrypted);

    const auto bucket = host->createKeyValueWriter(nats_bucket::kName);
    // Reads the configuration at each call, so the second call publishes the key of the
    // certificate that the server has changed to by then.
    const auto publishKey = [&] {
        storePublicKeyInKVStore(
            *bucket, QByteArray::fromStdString(host->configuration().client_private_key()));
    };
    publishKey();
    // The answer is checked in each round, not just at the end: while the device moves from
    // signing to encrypting, no question may fail.
    EXPECT_TRUE(waitFor([&] {
        EXPECT_EQ(ask(*device, "secret"), "secret from 7 test-device");
        return wasEncrypted;
    }));

    // Who comes later says nothing in clear.
    const auto late = bus.connect("console");
    late->setSecurityHandler(std::make_unique<DeviceMessageSecurityHandler>(late.get()));
    EXPECT_EQ(ask(*late, "first"), "first from 5 test-console");
    EXPECT_TRUE(wasEncrypted);

    // Both sides follow a new key of the server's.
    host->configureClientConnection(bus.configuration("server"));
    // Questions encrypted for the old key stop being answered once the server has changed to the
    // new one. Without this wait the next check could pass with the old key still in use.
    ASSERT_TRUE(waitFor([&] { return !ask(*device, "new").startsWith("new from"); }));
    publishKey();
    EXPECT_TRUE(waitFor([&] { return ask(*device, "new") == "new from 7 test-device"; }));
    EXPECT_TRUE(wasEncrypted);
    // A key that can't be read leaves the good one.
    storePublicKeyInKVStore(*bucket, "nonsense");
    EXPECT_EQ(ask(*device, "still"), "still from 7 test-device");

    // And a new certificate of the device's.
    bus.ca().run({"issue", "renewed"});
    addRow("renewed", 7);
    device->configureClientConnection(bus.configuration("renewed"));
    // The client is still 7 but the machine name is the new certificate's, so the server has
    // really identified the device by that one.
    EXPECT_EQ(ask(*device, "again"), "again from 7 renewed");
    EXPECT_TRUE(wasEncrypted);
}

TEST_F(MessageSecurity, RefusesAtOnceWhatIsntProven)
{
    bus.ca().run({"issue", "revoked"});
    bus.ca().run({"issue", "rsa", "--key", "rsa"});
    bus.ca().run({"issue", "expired", "--days", "0"});
    bus.ca().run({"revoke", "revoked"});
    for (const char* name : {"console", "device", "revoked", "rsa", "expired"})
        addRow(name, 7);
    // Serves the test CA's own list instead of fetching one. It was written by the revocation
    // above, so the server knows of it from its first question on.
    setCrlDownload([this](const QUrl&) {
        return CrlAnswer{bus.ca().read("ca_for_clients.crl"), {}};
    });
    updateCaForClientsIfChanged({bus.ca().certificate("ca_for_clients")});
    startServer();

    const auto serial = [this](const char* name) {
        return serialNumberToInt64(bus.ca().certificate(name));
    };
    // The server reaches the same secret from its own private key and the device's public one, so
    // these messages can be built without a device handler.
    const QByteArray secret =
        deriveSharedKey(bus.ca().key("device"), publicKeyOf(bus.ca().key("nats_server")));
    // Fixed beforehand so that the encrypted answer can be computed for the table: the same text,
    // key and vector give the same bytes.
    const QByteArray replyIv = generateIv();
    const auto encrypted = [&](const char* name, bool changeTag) {
        const QByteArray iv = generateIv();
        auto [cipherText, tag] = encryptForNats("question", secret, iv);
        // True flips the lowest bit of the first byte, 0x41 to 0x40 for example; false leaves the
        // tag as it is.
        tag[0] = char(tag[0] ^ changeTag);
        msg::Message message{kQuestions, cipherText, nullptr, {}};
        message.setHeader(kOriginSerialNumber, QByteArray::number(serial(name)));
        message.setHeader(kRequestIv, iv.toBase64());
        message.setHeader(kReplyIv, replyIv.toBase64());
        message.setHeader(kAuthTag, tag.toBase64());
        return message;
    };
    // Without the tag it can't pass as encrypted, and it has no signature to pass as signed
    // either.
    msg::Message halfEncrypted = encrypted("device", false);
    natsMsgHeader_Delete(halfEncrypted.natsMessage.get(), kAuthTag);
    // Without a vector for the answer the server could only reply in clear to a question that came
    // encrypted.
    msg::Message replayed = encrypted("device", false);
    natsMsgHeader_Delete(replayed.natsMessage.get(), kReplyIv);
    const msg::Message once = encrypted("device", false);
    // One secret serves both directions, so with a single vector the question and the answer would
    // be encrypted under the same key and vector.
    msg::Message mirrored = encrypted("device", false);
    mirrored.setHeader(kReplyIv, mirrored.header(kRequestIv));
    msg::Message withoutSerial{kQuestions, "question", nullptr, {}};
    // Most refusals look as if nobody listened, which ends the device's request at once instead of
    // after its time-out.
    const char* const nobody = natsStatus_GetText(NATS_NO_RESPONDERS);

    // The order matters for the message used twice: its first use is answered, and the second is
    // refused because its vector is spent. Only the revoked device learns why it gets no answer.
    struct {
        const char* name;
        msg::Message question;
        QByteArray answer;
    } const cases[] = {
        {"signed", signedAs("device", "question", serial("device")), "question from 7 test-device"},
        {"signed with RSA", signedAs("rsa", "question", serial("rsa")), "question from 7 rsa"},
        {"encrypted", once, encryptForNats("question from 7 test-device", secret, replyIv).first},
        {"encrypted, for an answer in clear", replayed, nobody},
        {"encrypted, and sent again", once, nobody},
        {"encrypted, with one vector for the answer, too", mirrored, nobody},
        {"no serial number", withoutSerial, nobody},
        {"serial number 0", signedAs("device", "question", 0), nobody},
        {"unknown", signedAs("server", "question", serial("server")), nobody},
        {"expired", signedAs("expired", "question", serial("expired")), nobody},
        {"revoked", signedAs("revoked", "question", serial("revoked")), "Error-Status 1"},
        {"signed by another", signedAs("console", "question", serial("device")), nobody},
        {"changed tag", encrypted("device", true), nobody},
        {"no tag and no signature", halfEncrypted, nobody},
    };
    for (const auto& c : cases) {
        const auto sender = bus.connect("device"); // with an inbox that nobody has used
        // Hands over the reply undecrypted, so the encrypted answer can be compared byte by byte.
        sender->setSecurityHandler(std::make_unique<RawDevice>());
        QElapsedTimer clock;
        clock.start();
        EXPECT_EQ(ask(*sender, c.question), c.answer) << c.name;
        EXPECT_LT(clock.elapsed(), 3000) << c.name; // the time-out is 5000
    }
}

TEST_F(MessageSecurity, AnswersInClearOnlyWhereOneClientAsks)
{
    bus.ca().run({"issue", "revoked"});
    bus.ca().run({"issue", "renewed"});
    bus.ca().run({"revoke", "revoked"});
    // "revoked" gets no row, so only the revocation list can tell the server about it.
    addRow("console", 5);
    addRow("device", 7);
    addRow("renewed", 7);
    setCrlDownload([this](const QUrl&) {
        return CrlAnswer{bus.ca().read("ca_for_clients.crl"), {}};
    });
    updateCaForClientsIfChanged({bus.ca().certificate("ca_for_clients")});
    startServer();
    // A plain connection can name its own reply subjects and hear what arrives below
    // "_INBOX.mine.", whoever was meant by it.
    const NatsConnection spy = bus.connectPlain("device");
    natsSubscription* created = nullptr;
    ASSERT_EQ(natsConnection_SubscribeSync(&created, spy.get(), "_INBOX.mine.>"), NATS_OK);
    const NatsHandle<natsSubscription, natsSubscription_Destroy> inbox(created);

    // What comes back there, before the answer to a question whose answer goes elsewhere.
    const auto hearAfter = [&](const QString& signer, const QString& named) -> QByteArray {
        // Where signer and named differ, the signature comes from one device and the serial number
        // from another, so the proof must fail.
        const qint64 serial = serialNumberToInt64(bus.ca().certificate(named));
        msg::Message question = signedAs(signer, "question", serial);
        // Reads the question by reference, so it sends whatever was assigned last: first the one
        // under test, then the device's.
        const auto send = [&](const char* reply) {
            natsMsg* message = nullptr;
            natsMsg_Create(&message, kQuestions, reply, "question", 8);
            const NatsMessage owned(message);
            for (const char* header : {kSignature, kOriginSerialNumber})
                natsMsgHeader_Set(message, header, question.header(header));
            natsConnection_PublishMsg(spy.get(), message);
        };
        send("_INBOX.mine.1");
        question =
            signedAs("device", "question", serialNumberToInt64(bus.ca().certificate("device")));
        natsSubscription* last = nullptr;
        natsConnection_SubscribeSync(&last, spy.get(), "_INBOX.last.1");
        const NatsHandle<natsSubscription, natsSubscription_Destroy> end(last);
        send("_INBOX.last.1");
        natsMsg* answer = nullptr;
        // This answer marks the point by which one to the earlier question would have arrived too,
        // so "nothing" can be told without a long wait.
        EXPECT_TRUE(waitFor([&] { return natsSubscription_NextMsg(&answer, last, 1) == NATS_OK; }));
        natsMsg_Destroy(answer);
        if (natsSubscription_NextMsg(&answer, created, 1) != NATS_OK)
            return "nothing";
        const msg::Message heard = msg::Message::fromNatsMsg(answer);
        for (const char* header : {"Status", kErrorStatus}) {
            if (const QByteArray value = heard.header(header); !value.isNull())
                return header + (' ' + value);
        }
        return heard.data;
    };
    // The steps build on each other, because the server remembers which clients have proven
    // themselves at this inbox. Client 7 takes it first, with either of its certificates. A wrong
    // signature changes nothing, but the valid question from client 5 makes the inbox shared, and
    // from then on not even client 7 is answered there.
    EXPECT_EQ(hearAfter("revoked", "revoked"), "Error-Status 1") << "nobody's inbox yet";
    EXPECT_EQ(hearAfter("device", "device"), "question from 7 test-device");
    EXPECT_EQ(hearAfter("renewed", "renewed"), "question from 7 renewed") << "the same client";
    // Nobody else can say something there in the server's name, proven or not.
    EXPECT_EQ(hearAfter("revoked", "revoked"), "nothing");
    EXPECT_EQ(hearAfter("console", "device"), "nothing");
    EXPECT_EQ(hearAfter("device", "device"), "question from 7 test-device");
    EXPECT_EQ(hearAfter("console", "console"), "nothing");
    EXPECT_EQ(hearAfter("device", "device"), "nothing") << "it could be meant for the other one";

    bus.ca().run({"revoke", "console"});
    // Fetches the list that now names "console". With client 5 gone, the inbox belongs to client 7
    // alone again.
    ASSERT_TRUE(updateRevokedSerialNumbersAndCheckCA());
    EXPECT_EQ(hearAfter("device", "device"), "question from 7 test-device");
}

TEST_F(MessageSecurity, AdmitsAShareOfEachNumberUntilTheRequestsAreServed)
{
    host = bus.connect();
    ServerMessageSecurityHandler handler(host.get(), certificates);
    const auto request = [](const char* serial) {
        msg::Message message{kQuestions, "question", nullptr, {}};
        message.setHeader(kOriginSerialNumber, serial);
        return message;
    };
    std::vector<msg::Message> served;
    // Nothing is proven yet at this point: the limit counts by the number that a request claims.
    // The bound of 1000 ends the loop if no limit takes effect.
    EXPECT_THROW(
        {
            while (served.size() < 1000)
                served.push_back(handler.admit(request("7")));
        },
        std::logic_error);
    EXPECT_GE(served.size(), 100u);
    EXPECT_EQ(served.back().header(kOriginSerialNumber), "7");
    // A number that has used up its share must not cost another one its own.
    EXPECT_NO_THROW((void)handler.admit(request("8")));
    // A place is held as long as any copy of the message lives. Removing the original therefore
    // frees nothing, while removing the next request, which has no copy, lets a new one in.
    const msg::Message copy = served.back();
    served.pop_back();
    EXPECT_THROW((void)handler.admit(request("7")), std::logic_error);
    served.pop_back();
    EXPECT_NO_THROW((void)handler.admit(request("7")));
}

TEST_F(MessageSecurity, AsksTheDatabaseOnlyForWhatItDoesntKnow)
{
    addRow("console", 5);
    addRow("device", 0);
    startServer();
    const auto serial = [this](const char* name) {
        return serialNumberToInt64(bus.ca().certificate(name));
    };
    // A certificate without a client stands for nobody but names its machine.
    EXPECT_EQ(certificates->findValid(serial("device"))->owner.id, 0u);
    EXPECT_EQ(certificates->findValid(serial("device"))->owner.machineId, "test-device");
    // There is no row, and this miss is remembered as well, which the checks below rely on.
    EXPECT_EQ(lookUp(*certificates, serial("server")), nullptr);

    // None of these looks again: the rows have gone or come unnoticed.
    database.run("DELETE FROM ztauth_clientcertificate");
    addRow("server", 9);
    // Both rows are deleted by now, and "server" has one; answers that follow the old state prove
    // that the cache gave them.
    EXPECT_NE(lookUp(*certificates, serial("console")), nullptr);
    EXPECT_NE(lookUp(*certificates, serial("device")), nullptr);
    EXPECT_EQ(lookUp(*certificates, serial("server")), nullptr);

    // A notice says where to look, not what is true.
    const QJsonObject notice{
        {"zephtor_id", 666}, {"usage", 0}, {"pem_data", QString(bus.ca().read("server.crt"))}};
    const auto other = bus.connect("device");
    other->publish({nats_subjects::kServerClientCertificateAdded,
                    QJsonDocument(notice).toJson(),
                    nullptr,
                    {}});
    EXPECT_TRUE(waitFor([&] { return certificates->findValid(serial("server")) != nullptr; }));
    // The 9 comes from the row. The 666 in the notice must not count.
    EXPECT_EQ(certificates->findValid(serial("server"))->owner.id, 9u);
    other->publish({nats_subjects::kServerClientCertificateRevoked,
                    "{\"serial_numbers\": [" + QByteArray::number(serial("console")) + "]}",
                    nullptr,
                    {}});
    // The row was deleted above, so reading it again confirms that the certificate is no longer
    // valid.
    EXPECT_TRUE(waitFor([&] { return certificates->findValid(serial("console")) == nullptr; }));

    // A notice for a certificate that is known already brings its new client.
    addRow("device", 11);
    // Being known doesn't stop this from reading the row again; otherwise the owner would stay 0.
    certificates->onAdded(serial("device"));
    EXPECT_TRUE(waitFor([&] { return certificates->findValid(serial("device"))->owner.id == 11; }));
}

TEST(ClientCertificates, AreKnownWhileStrangersWaitForTheDatabase)
{
    TestCa ca;
    TestDatabase database(TestDatabase::Direct);
    const auto addRow = [&](const QString& name) {
        const qint64 serial = serialNumberToInt64(ca.certificate(name));
        database.run(
            QString("INSERT INTO ztauth_clientcertificate (serial_number, pem_data, usage) VALUES "
                    "(%1, '%2', 0)")
                .arg(QString::number(serial), QString(ca.read(name + ".crt"))));
        return serial;
    };
    const qint64 known = addRow("device");
    const auto certificates = std::make_shared<msg::ClientCertificates>();
    // Reads the rows that exist now. "console" comes afterwards and stays a stranger until it is
    // looked up.
    certificates->refresh(database.connection());
    const qint64 added = addRow("console");

    ZT::DatabaseTransaction locking("test", database.connection());
    // The lock keeps every reader of the table waiting until the commit below, as a database that
    // doesn't answer would.
    database.connection()->execute("LOCK ztauth_clientcertificate");
    const auto served = std::make_shared<std::atomic<int>>(0);
    int waiting = 0;
    // Numbers without rows, each asking for a place. 256 may wait; the other 744 are refused at
    // once and get no callback.
    for (int serial = 1; serial <= 1000; ++serial)
        waiting += certificates->lookUp(serial, 100, [served] { ++*served; });
    EXPECT_EQ(waiting, 256);
    // Known certificates need no database, so they are found even with all places taken and the
    // table locked.
    EXPECT_NE(lookUp(*certificates, known), nullptr);
    locking.commit();
    EXPECT_TRUE(waitFor([&] { return *served == waiting; }));
    EXPECT_LE(database.connectionCount(), 2) << "this thread's and the reader's";

    // Retries because a place may come free only a moment after its callback has run.
    EXPECT_TRUE(waitFor([&] { return certificates->lookUp(added, 100, [] {}); }));
    EXPECT_NE(lookUp(*certificates, added), nullptr);
    // The notice makes the cache read the row again, and the row says the certificate is still
    // good.
    certificates->onRevoked(known); // which isn't true
    EXPECT_NE(lookUp(*certificates, known), nullptr);
}

TEST(ClientCertificates, StayRevokedThoughASlowRefreshHasReadTheirRowsBefore)
{
    TestCa ca;
    TestDatabase database(TestDatabase::Direct);
    const qint64 serial = serialNumberToInt64(ca.certificate("device"));
    // The view takes the table's name and sleeps two seconds for its one row, but only in a
    // session that has set test.slow. Elsewhere the setting is NULL and the row comes at once.
    database.run(fillText("INSERT INTO ztauth_clientcertificate (serial_number, pem_data, usage) "
                          "VALUES (%1, '%2', 0);"
                          "ALTER TABLE ztauth_clientcertificate RENAME TO stored;"
                          "CREATE VIEW ztauth_clientcertificate AS SELECT * FROM stored WHERE "
                          "current_setting('test.slow', true) IS NULL OR pg_sleep(2) IS NOT NULL;"
                          "GRANT SELECT ON ztauth_clientcertificate TO PUBLIC",
                          serial, ca.read("device.crt")));
    const auto certificates = std::make_shared<msg::ClientCertificates>();
    certificates->refresh(database.connection());
    ASSERT_NE(certificates->findValid(serial), nullptr);

    auto refresh = std::async(std::launch::async, [&] {
        const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
        // The setting belongs to this connection alone, so the reading that onRevoked() causes
        // isn't slowed.
        connection->execute("SET test.slow = 'yes'");
        certificates->refresh(connection);
        ZT::DatabaseMgr::releaseThreadConnection();
    });
    // Once the query sleeps, it works on the state before the update below and will report the
    // certificate as not revoked.
    ASSERT_TRUE(waitFor([&] {
        return database.read("SELECT count(*) FROM pg_stat_activity WHERE datname = "
                             "current_database() AND wait_event = 'PgSleep'") == "1";
    }));
    database.run("UPDATE stored SET revocation_date = now()");
    certificates->onRevoked(serial);
    const auto isRevoked = [&] {
        return certificates->find(QByteArray::number(serial))->isRevoked;
    };
    // Less than the two seconds of sleep, so the revocation must show while the refresh is still
    // waiting.
    ASSERT_TRUE(waitFor(isRevoked, 1500)) << "before the refresh has its answer";
    refresh.get();
    // The older answer has arrived by now and must not replace the newer one.
    EXPECT_TRUE(isRevoked());
}

TEST(ClientCertificates, KeepNoKeysOfTheExpired)
{
    TestCa ca;
    TestDatabase database(TestDatabase::Direct);
    const QSslCertificate device = ca.certificate("device");
    const qint64 serial = serialNumberToInt64(device);
    database.run(fillText("INSERT INTO ztauth_clientcertificate (serial_number, pem_data, usage) "
                          "VALUES (%1, '%2', 0)",
                          serial, ca.read("device.crt")));
    const auto certificates = std::make_shared<msg::ClientCertificates>();
    // The clock override holds for the whole process; left in place, it would make certificates
    // look expired in later tests.
    const auto restoreClock = qScopeGuard([] { setCurrentTimeOverride(0); });
    const auto hasKey = [&] {
        return certificates->find(QByteArray::number(serial))->publicKey != nullptr;
    };
    setCurrentTimeOverride(device.expiryDate().toSecsSinceEpoch() + 1);
    certificates->refresh(database.connection());
    EXPECT_FALSE(hasKey());
    // The entry stays without its key, so an expired device causes no look-ups.
    EXPECT_FALSE(certificates->needsLookUp(serial));

    // By the corrected clock the certificate is valid again but its key is gone, so it has to be
    // looked up once more.
    setCurrentTimeOverride(0); // it was ahead
    EXPECT_NE(lookUp(*certificates, serial), nullptr);
    EXPECT_FALSE(certificates->needsLookUp(serial));

    setCurrentTimeOverride(device.expiryDate().toSecsSinceEpoch() + 1);
    certificates->refresh(database.connection());
    EXPECT_FALSE(hasKey());
}

TEST(InboxClaims, LetAStrangerBeToldOfItsRevocationNowAndThen)
{
    msg::InboxClaims claims([](qint64) { return false; });
    int told = 0;
    // A new inbox each time, so the limit must hold over all inboxes together and can't be escaped
    // by inventing names.
    for (int i = 0; i < 1000; ++i)
        told += claims.takeRevocationNotice("_INBOX.new." + QByteArray::number(i));
    EXPECT_GE(told, 1);
    EXPECT_LT(told, 100);
}

TEST(NatsCertificateFiles, AreTakenOverOnceTheyBelongTogether)
{
    if (!inOwnFolders())
        return;
    TestCa ca;
    const auto install = [&](const QString& name, const QString& path) {
        // QFile::copy() doesn't overwrite an existing file.
        QFile::remove(path);
        ASSERT_TRUE(QFile::copy(ca.path(name), path));
    };
    ASSERT_TRUE(QDir().mkpath(QFileInfo(natsServerKeyPath()).path()));
    install("ca_for_clients.crt", caForClientsCertificatePath());
    install("nats_server.crt", natsServerCertificatePath());
    install("nats_server.key", natsServerKeyPath());
    MessagingController controller(nullptr);
    EXPECT_EQ(loadNatsConfiguration(controller, "test").servers(0), "tls://127.0.0.1:20022");
    followCertificateFiles(controller);

    const auto key = [&] {
        return QByteArray::fromStdString(controller.configuration().client_private_key());
    };
    install("server.crt", natsServerCertificatePath());
    // The new certificate doesn't match the old key, so for half a second nothing may change.
    EXPECT_FALSE(waitFor([&] { return key() != ca.read("nats_server.key"); }, 500));
    install("server.key", natsServerKeyPath());
    EXPECT_TRUE(waitFor([&] { return key() == ca.read("server.key"); }));
}
