// The permissions that an installation's message bus gets, install/nats-permissions.conf.
#include "runtime/names/nats_subjects.h"
#include "support/nats_server.h"
#include "support/wait_for.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <gtest/gtest.h>

#include <QSslSocket>

#include <atomic>

namespace {

using NatsSubscription = NatsHandle<natsSubscription, natsSubscription_Destroy>;

// Googletest builds the fixture anew for each test, so each one has its own bus and certificate
// authority, and no subscription or stream carries over.
class BusPermissions : public testing::Test {
protected:
    BusPermissions()
    {
        // The DNS name in the certificate decides which permissions a connection gets, so both
        // kinds of device need theirs before they connect.
        for (const QString kind : {"client", "booster"})
            bus.ca().run({"issue", kind, "--san", "DNS:" + kind + ".nats.zephtor"});
    }

    // Whether what one publishes reaches the other, who subscribes to the pattern.
    bool arrives(const char* from, const char* subject, const char* to, const char* pattern) const
    {
        const NatsConnection sender = bus.connectPlain(from), receiver = bus.connectPlain(to);
        natsSubscription* created = nullptr;
        // The status does not tell whether the subscription is allowed: the bus reports a refusal
        // later, as an asynchronous error. The same goes for publishing, so only the arrival of
        // the message counts.
        EXPECT_EQ(natsConnection_SubscribeSync(&created, receiver.get(), pattern), NATS_OK);
        const NatsSubscription subscription(created);
        // The flush waits until the bus has answered, so the subscription is in place before the
        // other connection publishes. Otherwise the message could be too early and get lost.
        EXPECT_EQ(natsConnection_Flush(receiver.get()), NATS_OK);
        EXPECT_EQ(natsConnection_PublishString(sender.get(), subject, "x"), NATS_OK);
        // The bus answers each of them only after what it had for them before.
        EXPECT_EQ(natsConnection_Flush(sender.get()), NATS_OK);
        EXPECT_EQ(natsConnection_Flush(receiver.get()), NATS_OK);
        // Nobody reads from the synchronous subscription, so a message that got through is still
        // in its queue and is counted.
        int pending = 0;
        natsSubscription_GetPending(created, &pending, nullptr);
        return pending > 0;
    }

    NatsServer bus{std::make_shared<TestCa>(), NatsServer::Permissions::AsInstalled};
};

TEST_F(BusPermissions, DevicesAskAndHearTheirOwnSubjectsOnly)
{
    const char* const server = "nats_server";
    const char* const request = nats_subjects::kClientServerClientRequest;
    const char* const metadata = nats_subjects::kClientServerHttpsFilesetsMetadata;
    // The rows that must arrive also give meaning to those that must not: the server's own
    // auth.user.login reaches auth.>, so when a client's does not, the sender was refused. In a
    // pattern * stands for one part and > for all that follow. The client's request is tried with
    // several patterns that would match it, because a refusal of the exact subject says nothing
    // about wider ones.
    const struct {
        const char *from, *subject, *to, *pattern;
        bool arrives;
    } cases[] = {
        {"client", request, server, request, true},
        {"booster", request, server, request, true},
        {"client", metadata, server, "client.>", true},
        {server, "client.7.verify", "client", "client.7.>", true},
        {server, "booster.b.upgrade", "booster", "booster.b.upgrade", true},
        {server, "auth.user.login", server, "auth.>", true},

        {"client", "auth.user.login", server, "auth.>", false},
        {"booster", "auth.user.login", server, "auth.>", false},
        {"client", nats_subjects::kServerUpdateModelFinished, server, "server.>", false},
        {"client", "client.7.verify", "client", "client.7.>", false},
        {"client", "$KV.ZephtorServer.request_reply.public_key", server, "$KV.>", false},
        {"client", request, "client", request, false},
        {"client", request, "client", "client.*.>", false},
        {"client", request, "client", ">", false},
        {"client", request, "client", "client.*.client_request", false},
        {"client", request, "client", "client.*.*", false},
        {"client", metadata, "client", "client.*.*.metadata", false},
        {"client", request, "booster", request, false},
        {server, "auth.user.login", "client", "auth.user.login", false},
        {server, "booster.b.upgrade", "client", "booster.b.upgrade", false},
    };
    // Each call makes its own connections, so the rows do not affect each other although they
    // share one bus.
    for (const auto& one : cases)
        EXPECT_EQ(arrives(one.from, one.subject, one.to, one.pattern), one.arrives)
            << one.subject << " from " << one.from << " to " << one.to << " on " << one.pattern;

    EXPECT_THROW(bus.connectPlain("console"), std::runtime_error) << "it has none of the names";
}

// Who could answer what he hears could publish wherever its sender has asked for the answer.
TEST_F(BusPermissions, ADeviceAnswersNothingThatItHears)
{
    const char* const notice = nats_subjects::kServerUpdateModelStarted;
    const NatsConnection server = bus.connectPlain("nats_server");
    natsSubscription* created = nullptr;
    // This needs no flush: the request below goes out on the same connection, and the bus handles
    // what one connection sends in order.
    ASSERT_EQ(natsConnection_SubscribeSync(&created, server.get(), notice), NATS_OK);
    const NatsSubscription notices(created);
    for (const char* const kind : {"client", "booster"}) {
        const NatsConnection device = bus.connectPlain(kind);
        const QByteArray subject = kind + QByteArray(".7.verify");
        ASSERT_EQ(natsConnection_SubscribeSync(&created, device.get(), subject), NATS_OK);
        const NatsSubscription heard(created);
        ASSERT_EQ(natsConnection_Flush(device.get()), NATS_OK);
        // The notice is passed as the subject for the answer. If the bus let devices reply to what
        // they hear, the "!" below would reach the server's subscription.
        ASSERT_EQ(natsConnection_PublishRequestString(server.get(), subject, notice, "?"), NATS_OK);
        natsMsg* message = nullptr;
        // The device has to have received the request first; otherwise an empty queue at the end
        // would prove nothing.
        ASSERT_EQ(natsSubscription_NextMsg(&message, heard.get(), 5000), NATS_OK);
        natsMsg_Destroy(message);
        EXPECT_EQ(natsConnection_PublishString(device.get(), notice, "!"), NATS_OK);
        // The order matters: the device's flush makes the bus deal with the answer, and the
        // server's flush then brings in whatever was forwarded. The other way round, the count
        // could come too early.
        EXPECT_EQ(natsConnection_Flush(device.get()), NATS_OK);
        EXPECT_EQ(natsConnection_Flush(server.get()), NATS_OK);
        int pending = 0;
        // By now created points to the device's subscription, so the server's is reached through
        // its handle.
        natsSubscription_GetPending(notices.get(), &pending, nullptr);
        EXPECT_EQ(pending, 0) << kind;
    }
}

TEST_F(BusPermissions, ThereAreOnlySoManyConsumers)
{
    natsMsg* answer = nullptr;
    ASSERT_EQ(natsConnection_RequestString(&answer, bus.connectPlain("nats_server").get(),
                                           "$JS.API.INFO", "", 5000),
              NATS_OK);
    // The comma belongs to the search text: without it, a limit of 200000 would match as well.
    EXPECT_TRUE(msg::Message::fromNatsMsg(answer).data.contains("\"max_consumers\":20000,"));
}

// As when a whole fleet comes back at once, or a line is slow.
TEST_F(BusPermissions, AHandshakeMayTakeSomeSeconds)
{
    QSslSocket device;
    device.setPeerVerifyMode(QSslSocket::VerifyNone);
    device.setLocalCertificate(bus.ca().certificate("client"));
    device.setPrivateKey(bus.ca().key("client"));
    // The connection starts unencrypted because a NATS server sends its greeting in plain text
    // before TLS begins. A bare socket also lets the test pause between the two.
    device.connectToHost(QHostAddress::LocalHost, bus.port());
    ASSERT_TRUE(device.waitForReadyRead(20'000)); // it begins with a greeting
    device.readAll();
    // The bus has sent its greeting and now hears nothing for three seconds, which its time limit
    // for the handshake has to allow.
    QThread::sleep(3);
    device.startClientEncryption();
    ASSERT_TRUE(device.waitForEncrypted(20'000)) << device.errorString().toStdString();
    // In TLS 1.3 the client's side can be done before the server has checked the client's
    // certificate, so only an answer from the bus shows that it kept the connection.
    device.write("CONNECT {}\r\nPING\r\n");
    EXPECT_TRUE(device.waitForReadyRead(20'000)) << device.errorString().toStdString();
}

TEST_F(BusPermissions, ADeviceFollowsTheBucketAndItsNotifications)
{
    // The stream has to exist before the device subscribes to it further down.
    bus.createStream(nats_streams::kUserNotificationsStream, "user.notifications");
    const auto server = bus.connect();
    // The server's connection writes and the device's only reads, so this covers a device's right
    // to read and watch the bucket, not to change it.
    const auto writer = server->createKeyValueWriter(nats_bucket::kName);
    writer->put("key", "first");

    // Being atomic, the flag may be set by a callback on another thread while the test waits for
    // it.
    std::atomic<bool> hasSeenChange = false;
    const auto device = bus.connect("client");
    const auto reader = device->createKeyValueReader(nats_bucket::kName);
    EXPECT_EQ(reader->get("key").value, "first");
    // Comparing with "second" keeps a report of the value that was there before from counting as
    // the change.
    reader->watch("key", [&](const QByteArray&, const QByteArray& value) {
        hasSeenChange = value == "second";
    });
    writer->put("key", "second");
    EXPECT_TRUE(waitFor([&] { return hasSeenChange.load(); }));

    QByteArray heard;
    QObject context;
    msg::nats::subscribe(*device, {nats_streams::kUserNotificationsStream, "client_7", {}},
                         &context, [&](const msg::Message& message) { heard = message.data; });
    server->publish({"user.notifications", "hello", nullptr});
    EXPECT_TRUE(waitFor([&] { return heard == "hello"; }));
}

} // namespace
