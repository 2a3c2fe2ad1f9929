// The bus answers questions about its streams, to any subject that a device names.
#include "runtime/names/nats_subjects.h"
#include "support/nats_server.h"
#include "support/wait_for.h"

#include <QJsonDocument>
#include <QJsonObject>

#include <gtest/gtest.h>

#include <mutex>

namespace {

// Hears everything on a subject, as the servers may.
class Spy {
public:
    Spy(const NatsServer& bus, const char* subject) : m_connection(bus.connectPlain())
    {
        natsSubscription* created = nullptr;
        natsConnection_SubscribeSync(&created, m_connection.get(), subject);
        m_subscription.reset(created);
        natsConnection_Flush(m_connection.get());
    }
    int count() const
    {
        natsConnection_Flush(m_connection.get());
        int pending = 0;
        natsSubscription_GetPending(m_subscription.get(), &pending, nullptr);
        return pending;
    }

private:
    const NatsConnection m_connection;
    NatsHandle<natsSubscription, natsSubscription_Destroy> m_subscription;
};

class StreamAnswers : public testing::Test {
protected:
    StreamAnswers()
    {
        bus.ca().run({"issue", "client", "--san", "DNS:client.nats.zephtor"});
        bus.createStream(nats_streams::kUserNotificationsStream, "user.notifications");
        server = bus.connect();
        device = bus.connectPlain("client");
    }

    void ask(const QByteArray& question, const QByteArray& about, const QByteArray& answerTo) const
    {
        EXPECT_EQ(natsConnection_PublishRequest(device.get(), question, answerTo, about.constData(),
                                                int(about.size())),
                  NATS_OK);
        EXPECT_EQ(natsConnection_Flush(device.get()), NATS_OK);
    }

    QJsonObject stateOf(const QByteArray& stream) const
    {
        natsMsg* answer = nullptr;
        natsConnection_RequestString(&answer, plain.get(), "$JS.API.STREAM.INFO." + stream, "",
                                     5000);
        return QJsonDocument::fromJson(msg::Message::fromNatsMsg(answer).data)["state"].toObject();
    }

    NatsServer bus{std::make_shared<TestCa>(), NatsServer::Permissions::AsInstalled};
    std::unique_ptr<msg::nats::MessagingController> server;
    NatsConnection plain = bus.connectPlain();
    NatsConnection device;
};

const QByteArray kConsumer =
    R"({"stream_name": "user-notifications-stream", "config": )"
    R"({"durable_name": "c", "ack_policy": "explicit", "deliver_subject": )";

TEST_F(StreamAnswers, DontStayInTheBucket)
{
    constexpr char kKey[] = "autopkg_catalog";
    const auto web = server->createKeyValueWriter(nats_bucket::kName);
    web->put(kKey, "old");
    web->put("other", "other");
    const auto guard = server->guardBucket(nats_bucket::kName, ">");
    const auto reader = server->createKeyValueReader(nats_bucket::kName);
    const auto value = [&](const char* key) { return reader->get(key).value; };
    const Spy stored(bus, "$KV.>");
    guard->put("own", "own");
    // The bus's answer, and then what was there before.
    const auto isPutBack = [&](const char* key, const QByteArray& question,
                               const QByteArray& about) {
        const int seen = stored.count();
        const QByteArray before = value(key);
        ask(question, about, "$KV.ZephtorServer." + QByteArray(key));
        return waitFor([&] { return stored.count() == seen + 2 && value(key) == before; });
    };
    ASSERT_TRUE(isPutBack("own", "$JS.API.STREAM.NAMES", ""));
    web->put(kKey, "new");
    ASSERT_TRUE(isPutBack("own", "$JS.API.STREAM.NAMES", "")) << "by then it has seen the new one";

    ask("$JS.API.CONSUMER.DURABLE.CREATE.user-notifications-stream.c", kConsumer + R"("c"}})",
        "_INBOX.mine");
    const QByteArray questions[][2] = {
        {"$JS.API.STREAM.INFO.KV_ZephtorServer", ""},
        {"$JS.API.STREAM.MSG.GET.KV_ZephtorServer",
         R"({"last_by_subj": "$KV.ZephtorServer.other"})"},
        {"$JS.API.DIRECT.GET.KV_ZephtorServer.$KV.ZephtorServer.other", ""},
        {"$JS.ACK.user-notifications-stream.c.1.1.1.1.0", "+WPI"}, // with a receipt
    };
    for (const auto& [question, about] : questions) {
        for (const char* key : {kKey, "own"})
            EXPECT_TRUE(isPutBack(key, question, about)) << question.constData() << " to " << key;
    }
    EXPECT_EQ(value(kKey), "new");
    web->remove(kKey);
    ASSERT_TRUE(isPutBack("own", "$JS.API.STREAM.NAMES", ""));
    EXPECT_THROW(value(kKey), std::out_of_range) << "what the servers delete stays deleted";
}

TEST_F(StreamAnswers, TakeNoRoom)
{
    constexpr int kQuestions = 100;
    const QByteArray catalog(100'000, 'x');
    const auto web = server->createKeyValueWriter(nats_bucket::kName);
    web->put("catalog", catalog);
    server->publish({"user.notifications", "hello", {}});
    const auto guard = server->guardBucket(nats_bucket::kName, ">");
    const auto notifications = server->guardStream(nats_streams::kUserNotificationsStream);

    for (int i = 0; i < kQuestions; ++i) {
        const QByteArray key = "$KV.ZephtorServer.key" + QByteArray::number(i);
        for (const QByteArray& answerTo : {key, QByteArray("user.notifications")})
            ask("$JS.API.STREAM.MSG.GET.KV_ZephtorServer",
                R"({"last_by_subj": "$KV.ZephtorServer.catalog"})", answerTo);
        ask("$JS.API.DIRECT.GET.KV_ZephtorServer.$KV.ZephtorServer.catalog", "", key + ".direct");
    }
    ask("$JS.API.CONSUMER.CREATE.KV_ZephtorServer",
        R"({"stream_name": "KV_ZephtorServer", "config": {"ack_policy": "none", )"
        R"("deliver_subject": "user.notifications"}})",
        "_INBOX.mine");
    EXPECT_TRUE(waitFor([&] {
        return stateOf("KV_ZephtorServer")["last_seq"].toInt() > 2 * kQuestions &&
               stateOf("KV_ZephtorServer")["bytes"].toInt() < 2 * catalog.size();
    })) << stateOf("KV_ZephtorServer")["bytes"].toInt();
    EXPECT_TRUE(waitFor([&] {
        const QJsonObject now = stateOf(nats_streams::kUserNotificationsStream);
        return now["last_seq"].toInt() > kQuestions && now["messages"].toInt() == 1;
    })) << stateOf(nats_streams::kUserNotificationsStream)["messages"].toInt();
    EXPECT_EQ(server->createKeyValueReader(nats_bucket::kName)->get("catalog").value, catalog);
    EXPECT_EQ(stateOf(nats_streams::kUserNotificationsStream)["first_seq"].toInt(), 1);
}

TEST_F(StreamAnswers, CostNobodyANotification)
{
    server->createKeyValueWriter(nats_bucket::kName)->put("key", "value");
    server->publish({"user.notifications", "hello", {}});
    ASSERT_TRUE(waitFor(
        [&] { return stateOf(nats_streams::kUserNotificationsStream)["messages"].toInt() == 1; }));
    natsSubscription* created = nullptr;
    ASSERT_EQ(natsConnection_SubscribeSync(&created, device.get(), "_INBOX.>"), NATS_OK);
    const NatsHandle<natsSubscription, natsSubscription_Destroy> spy(created);
    natsConnection_Flush(device.get());
    const auto guard = server->guardStream(nats_streams::kUserNotificationsStream);

    // The bus tells the guard where it will deliver to it, and all devices hear that.
    const auto nextInbox = [&] {
        QByteArray inbox;
        EXPECT_TRUE(waitFor([&] {
            natsMsg* heard = nullptr;
            if (natsSubscription_NextMsg(&heard, created, 10) != NATS_OK)
                return false;
            const QJsonObject answer =
                QJsonDocument::fromJson(msg::Message::fromNatsMsg(heard).data).object();
            if (answer["stream_name"] == QLatin1String(nats_streams::kUserNotificationsStream))
                inbox = answer["config"]["deliver_subject"].toString().toLatin1();
            return !inbox.isEmpty();
        }));
        return inbox;
    };
    // The first delivery is out of turn. The guard then begins anew, and the second one is not.
    for (int i = 0; i < 2; ++i)
        ask("$JS.API.CONSUMER.CREATE.KV_ZephtorServer",
            R"({"stream_name": "KV_ZephtorServer", "config": {"ack_policy": "none", )"
            R"("deliver_subject": ")" +
                nextInbox() + R"("}})",
            "_INBOX.mine");
    ask("$JS.API.STREAM.NAMES", "", "user.notifications");
    EXPECT_TRUE(waitFor([&] {
        const QJsonObject now = stateOf(nats_streams::kUserNotificationsStream);
        return now["last_seq"].toInt() == 2 && now["messages"].toInt() < 2;
    })) << "what the device has had stored is removed";
    EXPECT_EQ(stateOf(nats_streams::kUserNotificationsStream)["first_seq"].toInt(), 1);
}

TEST_F(StreamAnswers, ArentNotices)
{
    std::mutex mutex;
    QList<QByteArray> heard;
    QObject context;
    msg::nats::subscribe(
        *server, {{}, {}, "server.*"}, &context,
        [&](const msg::Message& message) {
            const std::lock_guard lock(mutex);
            heard.append(message.subject + ' ' + message.data);
        },
        Qt::DirectConnection);
    server->createKeyValueWriter(nats_bucket::kName)->put("key", "value");
    server->publish({"user.notifications", "hello", {}});

    constexpr char kNotice[] = "server.update_model_started";
    const Spy published(bus, kNotice);
    ask("$JS.API.STREAM.INFO.KV_ZephtorServer", "", kNotice);
    ask("$JS.API.DIRECT.GET.KV_ZephtorServer.$KV.ZephtorServer.key", "", kNotice);
    ask("$JS.API.DIRECT.GET.KV_ZephtorServer.$KV.ZephtorServer.none", "", kNotice);
    ask("$JS.API.CONSUMER.DURABLE.CREATE.user-notifications-stream.c",
        kConsumer + '"' + kNotice + R"("}})", "_INBOX.mine");
    EXPECT_TRUE(waitFor([&] { return published.count() == 4; }));
    server->publish({kNotice, "{}", {}});
    EXPECT_TRUE(waitFor([&] {
        const std::lock_guard lock(mutex);
        return !heard.isEmpty();
    }));
    const std::lock_guard lock(mutex);
    EXPECT_EQ(heard, QList<QByteArray>{"server.update_model_started {}"});
}

TEST_F(StreamAnswers, ThatAreEmptyDontPileUp)
{
    constexpr char kNotice[] = "server.mdm_config_changed";
    int handled = 0;
    QObject context;
    msg::nats::subscribe(*server, {{}, {}, kNotice}, &context,
                         [&](const msg::Message&) { ++handled; });
    const Spy published(bus, kNotice);
    const auto flood = [&](int count) {
        for (int i = 0; i < count; ++i)
            ask("$JS.ACK.user-notifications-stream.c.1.1.1.1.0", "+WPI", kNotice); // with a receipt
    };
    ask("$JS.API.CONSUMER.DURABLE.CREATE.user-notifications-stream.c", kConsumer + R"("c"}})",
        "_INBOX.mine");
    flood(500);
    // This thread has handled none yet.
    ASSERT_TRUE(waitFor([&] { return published.count() == 500; }));
    EXPECT_TRUE(waitFor([&] { return handled > 0; }));
    EXPECT_LT(handled, 50);
    const int before = handled;
    flood(1);
    EXPECT_TRUE(waitFor([&] { return handled > before; }));

    // However slowly they come.
    const auto comes = [&] {
        const int last = handled;
        flood(1);
        return waitFor([&] { return handled > last; }, 1000);
    };
    while (handled < 50 && comes()) {
    }
    EXPECT_LT(handled, 50);
}

} // namespace
