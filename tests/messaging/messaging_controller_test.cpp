/*
 * Runs controllers against bus servers that the tests stop, freeze and restart, and checks what
 * gets through: messages, streams, key-value buckets and requests. Heard collects what a
 * subscription receives, and the tests poll it until it matches. The bus forgets what nobody
 * listens to, so a test either repeats its first message until that arrives or uses a stream,
 * which keeps messages for later readers. The plain security handlers leave out all cryptography,
 * so that only the transport is tested.
 */
#include "messaging/messaging_controller.h"

#include "runtime/host/files.h"
#include "runtime/log.h"
#include "runtime/metrics.h"
#include "support/captured_log.h"
#include "support/nats_server.h"
#include "support/wait_for.h"
#include "transport/trust/revocation_store.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QSslSocket>

#include <gtest/gtest.h>

using msg::nats::MessagingController;

namespace {

// Passes everything on as it is.
class PlainServerSecurity : public msg::ServerMessageSecurityHandlerBase {
public:
    msg::Message verifyRequest(const msg::Message& request) override
    {
        // The two exceptions lead to different refusals: a revoked sender gets "Error-Status 1",
        // the other one only hears that there are no responders.
        if (request.data == "revoked")
            throw msg::CertificateRevoked(7);
        if (request.data == "forged")
            throw std::logic_error("wrong signature");
        return request;
    }
    msg::Message encryptReply(const msg::Message& request, const QByteArray& payload) override
    {
        return {request.replySubject(), payload, nullptr, 0};
    }
};

class PlainDeviceSecurity : public msg::ClientMessageSecurityHandlerBase {
public:
    PreparedRequest prepareClientRequest(const msg::Message& request) override
    {
        return {request, {}};
    }
    msg::Message decryptRequest(const msg::Message& request) override { return request; }
    msg::Message encryptReply(const msg::Message& request, const QByteArray& payload) override
    {
        return {request.replySubject(), payload, nullptr, 0};
    }
    msg::Message decryptReply(const msg::Message& reply, const QByteArray&) override
    {
        return reply;
    }
};

// Collects on the library's thread: the thread sanitizer can't follow what a queued signal brings.
class Heard {
public:
    // The returned subscription belongs to m_owner, but a test may delete it earlier to end it; a
    // QObject that is deleted leaves its parent by itself.
    msg::Subscription* subscribe(MessagingController& controller, const msg::Subject& subject)
    {
        msg::Subscription* const subscription = msg::makeSubscription(subject).release();
        subscription->setParent(&m_owner);
        QObject::connect(subscription, &msg::Subscription::messageReceived,
                         [this](const msg::Message& message) {
                             const std::lock_guard lock(m_mutex);
                             // Built from pointer and size to copy the bytes; copying the
                             // QByteArray would share them with the message across threads.
                             m_messages.emplace_back(message.data.constData(), message.data.size());
                         });
        controller.subscribeTo(subscription);
        return subscription;
    }
    QList<QByteArray> messages() const
    {
        const std::lock_guard lock(m_mutex);
        return {m_messages.begin(), m_messages.end()};
    }
    void clear()
    {
        const std::lock_guard lock(m_mutex);
        m_messages.clear();
    }
    bool waitFor(const QList<QByteArray>& expected) const
    {
        // The member hides the global function of the same name, hence the "::".
        return ::waitFor([&] { return messages() == expected; });
    }

private:
    mutable std::mutex m_mutex;
    std::vector<QByteArray> m_messages;
    // Declared last and so destroyed first: the subscriptions are gone before the list and the
    // mutex that their callback uses.
    QObject m_owner;
};

} // namespace

TEST(Messaging, PublishesInOrderAndForgetsDestroyedSubscriptions)
{
    NatsServer server;
    const auto sender = server.connect("nats_server"), receiver = server.connect("device");
    Heard kept, dropped;
    kept.subscribe(*receiver, {{}, {}, "news"});
    delete dropped.subscribe(*receiver, {{}, {}, "news"});
    ASSERT_TRUE(waitFor([&] { // the server knows of the subscription
        sender->publish({"news", "first", nullptr, 0});
        return waitFor([&] { return !kept.messages().isEmpty(); }, 200);
    }));
    // Nothing but "first" has been sent so far, so the inner wait runs its full 300 ms. That gives
    // repeats still on their way time to arrive before the list is cleared.
    ASSERT_TRUE(
        waitFor([&] { return !waitFor([&] { return kept.messages().last() != "first"; }, 300); }));
    kept.clear();

    QList<QByteArray> expected;
    for (int i = 0; i < 500; ++i) {
        expected.append(QByteArray::number(i));
        sender->publish({"news", expected.last(), nullptr, 0});
    }
    // Compares the whole list, so a lost, repeated or displaced message would show.
    EXPECT_TRUE(kept.waitFor(expected));
    EXPECT_TRUE(dropped.messages().isEmpty());
}

TEST(Messaging, KeepsWhatIsPublishedWhileItFirstConnects)
{
    NatsServer server;
    server.createStream("news", "news");
    // A frozen server can't finish the connection, so the message below is published while the
    // sender is still connecting. The stream must exist before that, to keep the message for the
    // reader who comes later.
    server.freeze();
    MessagingController sender(nullptr, NatsServer::quickIntervals());
    sender.configureClientConnection(server.configuration());
    sender.publish({"news", "early", nullptr, 0});
    server.thaw();

    const auto receiver = server.connect("device");
    Heard heard;
    heard.subscribe(*receiver, {"news", "reader", "news"});
    EXPECT_TRUE(heard.waitFor({"early"}));
}

TEST(Messaging, LosesNothingThatIsPublishedAroundARestartOfTheServer)
{
    NatsServer server;
    server.createStream("news", "news");
    const auto sender = server.connect("nats_server");
    QSet<QByteArray> expected;
    for (int i = 0; i < 100; ++i) {
        // With 10 ms between messages the server is away for some 300 ms, from message 30 until
        // just before 60.
        if (i == 30)
            server.stop();
        if (i == 60)
            server.start();
        expected.insert(QByteArray::number(i));
        sender->publish({"news", QByteArray::number(i), nullptr, 0});
        QThread::msleep(10);
    }
    const auto receiver = server.connect("device");
    Heard heard;
    heard.subscribe(*receiver, {"news", "reader", "news"});
    EXPECT_TRUE(waitFor([&] { // one that was on its way may come twice
        const QList<QByteArray> messages = heard.messages();
        // Asks only that each message has come at least once; neither order nor repetition counts.
        return QSet<QByteArray>(messages.begin(), messages.end()).contains(expected);
    }));
}

TEST(Messaging, TellsOfALongOutage)
{
    NatsServer server;
    auto intervals = NatsServer::quickIntervals();
    // Short enough for the test, yet the log must have one line for each outage and not one for
    // each second of it.
    intervals.longOutage = std::chrono::seconds(1);
    const CapturedLog log;
    MessagingController controller(nullptr, intervals);
    controller.configureClientConnection(server.configuration());
    const Monitoring::Gauge isConnected("message_bus_is_connected", "");
    // The second round shows that the controller tells again after it had been connected in
    // between.
    for (const int outages : {1, 2}) {
        EXPECT_TRUE(waitFor([&] { return isConnected.value() == 1; }));
        server.stop();
        EXPECT_TRUE(waitFor([&] { return log.count("The message bus hasn't been") == outages; }));
        EXPECT_EQ(isConnected.value(), 0);
        server.start();
    }
}

TEST(Messaging, TakesARenewedKeyOnceDevicesCanKnowIt)
{
    struct KeyTaker : PlainServerSecurity {
        // Counts how often the controller hands over a key, which it may do only after the
        // publisher below has succeeded.
        explicit KeyTaker(std::atomic<int>& keys) : m_keys(keys) {}
        void setPrivateKey(const QByteArray&) override { ++m_keys; }
        std::atomic<int>& m_keys;
    };
    NatsServer server;
    std::atomic<int> keys{0}, tries{0};
    std::atomic<bool> canPublish{false};
    MessagingController controller(nullptr, NatsServer::quickIntervals());
    controller.setSecurityHandler(std::make_unique<KeyTaker>(keys));
    controller.setKeyPublisher([&](const QByteArray&) {
        ++tries;
        return canPublish.load();
    });
    controller.configureClientConnection(server.configuration());
    // More than one try shows that a failed publication is repeated; until one succeeds, the
    // server must go on with its old key.
    ASSERT_TRUE(waitFor([&] { return tries > 1; }));
    EXPECT_EQ(keys, 0);
    canPublish = true;
    EXPECT_TRUE(waitFor([&] { return keys == 1; }));
}

TEST(Messaging, AMessageThatIsTooLargeHoldsNobodyUp)
{
    NatsServer server;
    auto intervals = NatsServer::quickIntervals();
    // If the message that is too large were kept for another try, "next" would have to wait behind
    // it for an hour.
    intervals.publishRetry = std::chrono::hours(1);
    MessagingController sender(nullptr, intervals);
    sender.configureClientConnection(server.configuration());
    server.createStream("news", "news");
    // 2 << 20 is 2,097,152 bytes, above the 1 MiB that a NATS server accepts by default.
    sender.publish({"news", QByteArray(2 << 20, 'x'), nullptr, 0});
    sender.publish({"news", "next", nullptr, 0});
    const auto receiver = server.connect("device");
    Heard heard;
    heard.subscribe(*receiver, {"news", "reader", "news"});
    EXPECT_TRUE(heard.waitFor({"next"}));
}

TEST(Messaging, AnswersRequestsAndRefusesThemAtOnce)
{
    NatsServer server;
    const auto device = server.connect("device"), host = server.connect("nats_server");
    device->setSecurityHandler(std::make_unique<PlainDeviceSecurity>());
    host->addEncryptedSubject("questions");

    // Needs no lock: the handler runs in the event loop of this thread, which also reads the
    // number.
    int ignored = 0;
    QObject context;
    msg::nats::subscribe(*host, {{}, {}, "questions"}, &context, [&](const msg::Message& m) {
        if (m.data == "ignored")
            ++ignored;
        else if (m.data == "unknown")
            host->replyError(m, 404, "not found");
        else
            host->reply(m, "answer to " + m.data, {});
    });

    // An empty header name means that no header is checked, and an empty answer matches any text,
    // so "unknown" and "revoked" are told apart by their headers alone.
    struct {
        const char* question;
        const char* answer;
        const char* header;
        const char* value;
    } const cases[] = {
        {"one", "answer to one", "", ""},     {"unknown", "", "Nats-Service-Error-Code", "404"},
        {"revoked", "", "Error-Status", "1"}, {"forged", "No responders", "", ""},
        {"ignored", "Timeout", "", ""},
    };
    const auto ask = [&](const QByteArray& question) {
        // On another thread: the answers come from this one's event loop.
        msg::Message answer;
        std::atomic<bool> done{false};
        std::thread asking([&] {
            try {
                // The ignored question has to run into its time-out, so it gets a short one.
                answer = device->request({"questions", question, nullptr, 0},
                                         question == "ignored" ? 300 : 5000);
            } catch (const std::exception& error) {
                answer.data = error.what();
            }
            done = true;
        });
        EXPECT_TRUE(waitFor([&] { return done.load(); }));
        asking.join();
        return answer;
    };

    host->setSecurityHandler(std::make_unique<PlainServerSecurity>());
    // The handler and the subscription take effect with some delay; asking until an answer comes
    // keeps that out of the cases below.
    ASSERT_TRUE(waitFor([&] { return ask("ready?").data == "answer to ready?"; }));
    for (const auto& c : cases) {
        const msg::Message answer = ask(c.question);
        EXPECT_TRUE(answer.data.contains(c.answer))
            << c.question << ": " << answer.data.constData();
        if (*c.header) {
            EXPECT_EQ(answer.header(c.header), c.value) << c.question;
        }
    }
    EXPECT_EQ(ignored, 2); // a connection that works is worth a second question
    // Without a handler nobody is believed.
    host->setSecurityHandler(std::unique_ptr<PlainServerSecurity>());
    EXPECT_TRUE(ask("one").data.contains("No responders"));
}

TEST(Messaging, LosesNothingOfAStreamWhileTheServerIsAway)
{
    NatsServer server;
    server.createStream("model-update-stream", "model.>");
    const auto receiver = server.connect("nats_server");
    const auto writer = receiver->createKeyValueWriter("ZephtorServer");
    const auto reader = receiver->createKeyValueReader("ZephtorServer");
    writer->put("key", "before");
    std::mutex mutex;
    QList<QByteArray> seen;
    // The mutex is there because the callback may come on another thread than the one that reads
    // the list.
    reader->watch("key", [&](const QByteArray&, const QByteArray& value) {
        const std::lock_guard lock(mutex);
        seen.append(value);
    });
    const auto lastSeen = [&] {
        // The lambda gives an empty text before the first value, too. That can't be mistaken for
        // the removal below, as "before" has been seen by then.
        const std::lock_guard lock(mutex);
        return seen.isEmpty() ? QByteArray() : seen.last();
    };
    EXPECT_TRUE(waitFor([&] { return lastSeen() == "before"; }));
    Heard heard;
    heard.subscribe(*receiver, {"model-update-stream", "console", {}});
    receiver->publish({"model.a", "0", nullptr, 0});
    ASSERT_TRUE(heard.waitFor({"0"}));

    // The receiver finds the server again only after others have published to it.
    server.stop();
    // Without this wait the controller might not have noticed the outage before it gets the other
    // address.
    ASSERT_TRUE(waitFor([&] { return !receiver->isConnected(); }));
    auto absent = server.configuration();
    // Nothing answers at port 1, so the receiver stays away although the server is back, and the
    // ten messages are published without it.
    absent.set_servers(0, "tls://127.0.0.1:1");
    receiver->configureClientConnection(absent);
    server.start();
    const auto other = server.connect("device");
    QList<QByteArray> expected{"0"};
    for (int i = 1; i <= 10; ++i) {
        expected.append(QByteArray::number(i));
        other->publish({"model.a", expected.last(), nullptr, 0});
    }
    receiver->configureClientConnection(server.configuration());
    // The stream remembers how far the consumer "console" has read, so the receiver goes on after
    // "0", with no gap and no repetition.
    EXPECT_TRUE(heard.waitFor(expected)) << heard.messages().join(' ').constData();

    ASSERT_TRUE(waitFor([&] { return receiver->isConnected(); }));
    writer->put("key", "after");
    EXPECT_EQ(reader->get("key").value, "after");
    EXPECT_TRUE(waitFor([&] { return lastSeen() == "after"; }));
    writer->remove("key");
    // Removing a key that doesn't exist is no error, whereas reading it throws.
    writer->remove("never_written");
    // The watcher learns of a removal by an empty value.
    EXPECT_TRUE(waitFor([&] { return lastSeen().isEmpty(); }));
    EXPECT_THROW(reader->get("never_written"), std::out_of_range);
}

TEST(Messaging, TakesAStreamOverFromWhoeverHeldItsConsumer)
{
    NatsServer server;
    server.createStream("model-update-stream", "model.>");
    auto first = server.connect();
    const auto second = server.connect(), sender = server.connect("device");
    Heard before, after;
    const msg::Subject subject{"model-update-stream", "console", "model.a"};
    const msg::Subscription* const held = before.subscribe(*first, subject);
    sender->publish({"model.a", "1", nullptr, {}});
    ASSERT_TRUE(before.waitFor({"1"}));

    // The server delivers to one at a time; the other one keeps trying.
    after.subscribe(*second, subject);
    sender->publish({"model.a", "2", nullptr, {}});
    // The second message still goes to the first receiver, as it holds the consumer.
    ASSERT_TRUE(before.waitFor({"1", "2"}));
    // Ends the first subscription, which lets the second receiver take the consumer over on one of
    // its next tries.
    delete held;
    sender->publish({"model.b", "not asked for", nullptr, {}});
    sender->publish({"model.a", "3", nullptr, {}});
    // "1" and "2" were dealt with by the first receiver and must not come again, and "model.b"
    // doesn't match the subject.
    EXPECT_TRUE(after.waitFor({"3"})) << after.messages().join(' ').constData();

    // Who names no consumer gets all that the stream has kept.
    Heard all;
    all.subscribe(*sender, {"model-update-stream", {}, {}});
    EXPECT_TRUE(all.waitFor({"1", "2", "not asked for", "3"}));
}

TEST(Messaging, PrefersTheFirstServerThatAnswers)
{
    // One CA for all three servers, so a single client configuration fits each of them.
    const auto ca = std::make_shared<TestCa>();
    NatsServer frozen(ca), booster(ca), main(ca);
    // Two ways to be away: a frozen server leaves the client waiting until its time is up, a
    // stopped one refuses at once.
    frozen.freeze();
    booster.stop();
    auto configuration = main.configuration();
    configuration.clear_servers();
    // The order in the list is the order of preference, so the main server is the last resort.
    for (const NatsServer* server : {&frozen, &booster, &main})
        configuration.add_servers(server->configuration().servers(0));
    auto intervals = NatsServer::quickIntervals();
    intervals.connectToBooster = intervals.connect;
    // How soon the controller notices that a preferred server is back; the check after
    // booster.start() depends on it.
    intervals.boosterCheck = std::chrono::milliseconds(500);
    MessagingController controller(nullptr, intervals);
    controller.configureClientConnection(configuration);
    const auto isOn = [&](const NatsServer& server) {
        return waitFor([&] {
            // The colon keeps a port from matching the end of a longer one, as 222 would match
            // 4222.
            return controller.connectedServer().ends_with(":" + std::to_string(server.port()));
        });
    };
    EXPECT_TRUE(isOn(main));
    booster.start();
    EXPECT_TRUE(isOn(booster));
    booster.stop();
    EXPECT_TRUE(isOn(main));
}

// A whole fleet would do the same at once.
TEST(Messaging, WhoIsRefusedAsksMoreAndMoreRarely)
{
    const CapturedLog log; // before anybody else writes to it
    NatsServer server(std::make_shared<TestCa>(), NatsServer::Permissions::AsInstalled);
    server.ca().run({"issue", "client", "--san", "DNS:client.nats.zephtor"});
    // Hears the questions about the bucket "Missing", which the bus keeps as a stream named
    // KV_Missing. It doesn't exist, so the reader has to ask again and again.
    const NatsConnection ear = server.connectPlain();
    natsSubscription* created = nullptr;
    ASSERT_EQ(natsConnection_SubscribeSync(&created, ear.get(), "$JS.API.STREAM.INFO.KV_Missing"),
              NATS_OK);
    const NatsHandle<natsSubscription, natsSubscription_Destroy> questions(created);
    const auto admin = server.connect();
    const auto reader = admin->createKeyValueReader("Missing");
    reader->watch("key", [](const QByteArray&, const QByteArray&) {});

    const char* const connected = "Successfully connected to NATS";
    // The admin's connection writes the same line, so what is there already is subtracted later.
    const qsizetype others = log.count(connected);
    msg::nats::Intervals intervals = NatsServer::quickIntervals();
    // Raises the upper bound of the waits far above the length of the test, so that they can go on
    // growing.
    intervals.longestAfterLoss = std::chrono::minutes(1);
    MessagingController device(nullptr, intervals);
    Heard heard;
    for (const char* subject : {"client.server.a", "client.server.b", "client.server.c"})
        heard.subscribe(device, {{}, {}, subject}); // each of them an error that the bus reports
    device.configureClientConnection(server.configuration("client"));

    // Waits that didn't grow would give far more tries in seven seconds than the bounds below
    // allow. The lower bounds make sure that neither side gives up.
    std::this_thread::sleep_for(std::chrono::seconds(7));
    const qsizetype connections = log.count(connected) - others;
    EXPECT_GT(connections, 2);
    EXPECT_LT(connections, 9);
    int asked = 0;
    // Nobody reads this subscription, so the pending messages are all the questions that were
    // asked.
    natsSubscription_GetPending(created, &asked, nullptr);
    EXPECT_GT(asked, 1);
    EXPECT_LT(asked, 5);
}

TEST(Messaging, AFrozenServerNeverStallsTheCaller)
{
    NatsServer server;
    const auto controller = server.connect();
    server.freeze();
    Heard heard;
    QElapsedTimer clock;
    qint64 longest = 0;
    for (int i = 0; i < 100; ++i) {
        // Each round is measured by itself, because a stall in one call must not vanish in an
        // average.
        clock.start();
        controller->publish({"news", QByteArray(10000, 'x'), nullptr, 0});
        controller->isConnected();
        heard.subscribe(*controller, {{}, {}, "news"});
        heard.subscribe(*controller, {"model-update-stream", "console", {}});
        // Alternates between two certificates so that each round brings a real change and a new
        // connection attempt.
        controller->configureClientConnection(server.configuration(i % 2 ? "device" : "console"));
        QCoreApplication::processEvents();
        longest = std::max(longest, clock.elapsed());
    }
    EXPECT_LT(longest, 1000); // whoever waits for the server waits longer
    server.thaw();
    // After a hundred changes made without a server, the last configuration must still lead to a
    // connection.
    EXPECT_TRUE(waitFor([&] { return controller->isConnected(); }));
}

TEST(Messaging, AFloodCostsNobodyTheConnection)
{
    NatsServer server;
    const auto receiver = server.connect();
    std::atomic<bool> wasDropped = false, isOver = false;
    std::atomic<int> handled = 0;
    QObject::connect(receiver.get(), &MessagingController::statusChanged,
                     [&](natsConnStatus status) {
                         if (status != NATS_CONN_STATUS_CONNECTED)
                             wasDropped = true;
                     });
    QObject owner;
    msg::Subscription* const subscription = msg::makeSubscription({{}, {}, "news"}).release();
    subscription->setParent(&owner);
    QObject::connect(subscription, &msg::Subscription::messageReceived,
                     [&](const msg::Message& message) {
                         // Each message sets this anew, so it stays true only when nothing else
                         // follows the last "over".
                         isOver = message.data == "over";
                         // Handling is slowed for the first 5000 messages, at least half a second
                         // in all, so that the sender gets ahead. After that the backlog can drain
                         // quickly.
                         if (++handled < 5000)
                             std::this_thread::sleep_for(std::chrono::microseconds(100));
                     });
    receiver->subscribeTo(subscription);
    const NatsConnection greedy = server.connectPlain("device");
    while (handled < 5000 && !wasDropped) // far more than the library lets wait
        natsConnection_PublishString(greedy.get(), "news", "x");
    EXPECT_TRUE(waitFor([&] {
        // Messages may be lost in a flood, this one too, so it is sent again in each round until
        // one gets through.
        natsConnection_PublishString(greedy.get(), "news", "over");
        return isOver.load();
    }));
    EXPECT_FALSE(wasDropped);
}

TEST(Messaging, AMessageFullOfHeadersHoldsNobodyUp)
{
    NatsServer server;
    const auto receiver = server.connect();
    Heard heard;
    heard.subscribe(*receiver, {{}, {}, "news"});

    // Past the library, which would take as long to write them.
    QSslSocket greedy;
    greedy.setLocalCertificate(server.ca().certificate("device"));
    greedy.setPrivateKey(server.ca().key("device"));
    greedy.setPeerVerifyMode(QSslSocket::VerifyNone);
    greedy.connectToHost("127.0.0.1", server.port());
    // A NATS server first sends a line in clear, and encryption starts only after that, so the
    // line has to be read before the handshake.
    ASSERT_TRUE(waitFor([&] { return greedy.canReadLine(); }));
    greedy.readLine();
    greedy.startClientEncryption();
    // 200,000 headers of 5 bytes with the first line and the end make 1,000,012 bytes, just below
    // the server's default limit of 1 MiB.
    const QByteArray headers = "NATS/1.0\r\n" + QByteArray("a:b\r\n").repeated(200'000) + "\r\n";
    const QByteArray size = QByteArray::number(headers.size());
    // HPUB names the size of the headers and the total size. They are equal here, as the message
    // has no other content.
    greedy.write("CONNECT {\"headers\": true}\r\nHPUB news " + size + ' ' + size + "\r\n" +
                 headers + "\r\nPUB news 4\r\nnext\r\n");
    // The list must hold "next" alone, so the message full of headers may not be handed on, not
    // even as an empty text.
    EXPECT_TRUE(heard.waitFor({"next"}));
}

TEST(Messaging, RefusesAServerThatItCantVerify)
{
    NatsServer server;
    TestCa foreign;
    auto configuration = server.configuration();
    configuration.set_ca(foreign.read("ca_for_clients.crt").toStdString());
    const QTemporaryDir folder;
    // The controller doesn't tell why a connection failed, so the reason is read from a log file.
    setupLogging(folder.filePath("log"), kLogInfo, false, "test");
    const auto expectTlsFailure = [&](const gpb_server::NatsConfiguration& wrong) {
        const auto failures = [&] {
            return readFileContents(folder.filePath("log")).count("connect status: SSL Error");
        };
        // The file keeps the failures of the previous call, so only an increase counts.
        const auto before = failures();
        MessagingController controller(nullptr, NatsServer::quickIntervals());
        controller.configureClientConnection(wrong);
        // Ends on a connection as well, so that a server accepted by mistake fails the next check
        // at once instead of after a time-out.
        EXPECT_TRUE(waitFor([&] { return failures() > before || controller.isConnected(); }));
        EXPECT_FALSE(controller.isConnected());
    };
    expectTlsFailure(configuration);
    configuration = server.configuration();
    // The CA is right this time, and only the name in the certificate doesn't match.
    configuration.set_expected_hostname("elsewhere");
    expectTlsFailure(configuration);
}

TEST(Messaging, TrustsACaWhoseFileEndsWithoutALineBreakBesideRevocationLists)
{
    NatsServer server;
    setCrlDownload([&](const QUrl&) {
        return CrlAnswer{server.ca().read("ca_for_clients.crl"), {}};
    });
    updateCaForClientsIfChanged({server.ca().certificate("ca_for_clients")});
    // Without revocation lists there would be nothing to put beside the CA, and the test would
    // prove nothing.
    ASSERT_FALSE(validCrlsPem().isEmpty());
    auto configuration = server.configuration();
    // trimmed() removes the last line break. If a list were simply appended, its BEGIN line would
    // run into the END line of the CA and neither could be read.
    configuration.set_ca(server.ca().read("ca_for_clients.crt").trimmed().toStdString());
    MessagingController controller(nullptr, NatsServer::quickIntervals());
    controller.configureClientConnection(configuration);
    EXPECT_TRUE(waitFor([&] { return controller.isConnected(); }));
    // The download function and the CA hold for the whole process, so they are reset for the tests
    // that follow.
    setCrlDownload({});
    replaceCaForClients({});
}

TEST(Messaging, StripsControlCodesFromTexts)
{
    EXPECT_EQ(msg::deleteControlCodes("a\tb\x7f\r\nc"), "abc");
    // Spaces and letters beyond ASCII are no control codes and must stay.
    EXPECT_EQ(msg::deleteControlCodes(QString::fromUtf8("Zoë 1")), QString::fromUtf8("Zoë 1"));
}
