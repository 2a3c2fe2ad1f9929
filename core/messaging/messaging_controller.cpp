/*
 * Connects the process to a NATS bus and sends, asks, answers and delivers messages, passing those
 * with protected subjects through a security handler. Subscriptions hands an incoming message to
 * prepareIncoming, which lets it pass, opens it or leaves it to another thread; request and reply
 * go the other way, through the same handlers. Handlers and configuration are shared by all
 * threads under one mutex and copied out before use. With each new session the subscriptions come
 * back first, then the key is published, then `connected` is emitted. Handlers, key publisher and
 * encrypted subjects belong before configureClientConnection, since messages can arrive from then
 * on.
 */
#include "messaging/messaging_controller.h"

#include "messaging/bucket_guard.h"
#include "messaging/publisher.h"
#include "messaging/stream_answers.h"
#include "messaging/subscriptions.h"
#include "runtime/errors.h"
#include "runtime/log_throttle.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QHash>
#include <QRegularExpression>
#include <QTimer>

namespace msg {

MessagingControllerBase::MessagingControllerBase(QObject* parent) : QObject(parent)
{
    // Queued connections look an argument's type up by name, and a signal may spell it with or
    // without its namespace, so both spellings are registered.
    qRegisterMetaType<msg::Message>("msg::Message");
    qRegisterMetaType<msg::Message>("Message");
}

namespace nats {

namespace {

ConnectionSettings toSettings(const gpb_server::NatsConfiguration& configuration)
{
    ConnectionSettings settings;
    for (const std::string& server : configuration.servers())
        settings.servers.append(QString::fromStdString(server));
    settings.name = QByteArray::fromStdString(configuration.connection_name());
    settings.ca = QByteArray::fromStdString(configuration.ca());
    settings.expectedHostName = QByteArray::fromStdString(configuration.expected_hostname());
    settings.certificateChain = QByteArray::fromStdString(configuration.client_certificate());
    settings.privateKey = QByteArray::fromStdString(configuration.client_private_key());
    return settings;
}

} // namespace

// The order of the members is the order of the shutdown, backwards: the publisher goes, `end`
// stops the connection's thread, the subscriptions go, then this reference to the connection, and
// last `farewell` waits for sessions that are still closing. Moving a member changes that.
struct MessagingController::Private {
    // The callbacks refer to members that are constructed after the connection, so none of them
    // may run before this constructor is through. The farewell waits a second longer than a drain
    // may take: with a drain of 5 s, up to 6 s.
    explicit Private(MessagingController& self, const Intervals& intervals)
        : farewell{intervals.drain + std::chrono::seconds(1)},
          connection(std::make_shared<Connection>(
              intervals,
              Connection::Callbacks{[this, &self](const SessionPtr& session) {
                                        // Subscriptions first and signals last, because whoever
                                        // receives `connected` may rely on being subscribed. The
                                        // key counts as unpublished with each session, since the
                                        // configuration may have brought another one; when
                                        // publishing fails, the signals are emitted all the same
                                        // and retryFailed tries again.
                                        subscriptions.resubscribeAll(session);
                                        isKeyPublished = false;
                                        publishKey();
                                        emit self.statusChanged(NATS_CONN_STATUS_CONNECTED);
                                        emit self.connected();
                                    },
                                    [this, &self] {
                                        subscriptions.dropAll();
                                        emit self.statusChanged(NATS_CONN_STATUS_DISCONNECTED);
                                    },
                                    [this] { retryFailed(); }})),
          subscriptions(
              intervals.consumerAckWait, std::bind_front(&Private::prepareIncoming, this),
              std::bind_front(&Private::refuse, this), [this] { connection->noteMessage(); },
              [this] { return connection->session(); }),
          publisher(*connection, intervals)
    {}

    // Key and handler are read under one lock, so they belong to the same moment, and are returned
    // as copies, so that the caller can use them without the mutex.
    std::pair<QByteArray, std::shared_ptr<ServerMessageSecurityHandlerBase>> currentServerSecurity()
    {
        const std::lock_guard lock(mutex);
        return {QByteArray::fromStdString(configuration.client_private_key()), serverSecurity};
    }

    void retryFailed()
    {
        publishKey();
        subscriptions.retryFailed();
    }

    // Gives the handler the key only after the publisher has returned true, so that it doesn't
    // change to a key that devices can't know yet. Without a publisher the key counts as published
    // at once. When the publisher returns false, the flag stays false and the next retryFailed
    // comes back here.
    void publishKey()
    {
        if (isKeyPublished)
            return;
        const auto [key, security] = currentServerSecurity();
        isKeyPublished = !keyPublisher || keyPublisher(key);
        if (isKeyPublished && security)
            security->setPrivateKey(key);
    }

    // Called with `mutex` held.
    bool isEncrypted(const Message& message) const
    {
        // A search, not a full match: the pattern "orders" also finds "new.orders.eu". A pattern
        // that is meant for whole subjects needs its own ^ and $, and a dot in it stands for any
        // character unless it is escaped.
        const QString subject = message.subjectText();
        return std::any_of(encrypted.begin(), encrypted.end(),
                           [&](const QRegularExpression& e) { return subject.contains(e); });
    }

    // Returns the message to deliver, or nothing when `again` will be called with it later; throws
    // when it can't be opened. Subjects that match no pattern pass unchanged.
    std::optional<Message> prepareIncoming(const Message& message,
                                           const Subscriptions::Again& again)
    {
        std::shared_ptr<ServerMessageSecurityHandlerBase> server;
        std::shared_ptr<ClientMessageSecurityHandlerBase> device;
        {
            // The copied pointers keep the handlers alive when setSecurityHandler replaces them
            // meanwhile, and let the slow cryptography run without the mutex.
            const std::lock_guard lock(mutex);
            if (!isEncrypted(message))
                return message;
            server = serverSecurity;
            device = deviceSecurity;
        }
        // A device's handler takes precedence when both kinds are set, as it does in reply().
        if (device)
            return device->decryptRequest(message);
        if (!server)
            throw logicError("Message %1 should be decrypted but no security handler is set",
                             message.subject);
        // Without `again` nobody could take up a postponed message, so it is verified on this
        // thread, and admit() is left out.
        if (!again)
            return server->verifyRequest(message);
        const Message admitted = server->admit(message);
        // The closure holds a copy of `admitted`, so a request that waits for another thread goes
        // on counting against its sender's share. Capturing `message` instead would end the
        // admission as soon as this function returns.
        if (server->postpone(admitted, [again, admitted] { again(admitted); }))
            return std::nullopt;
        return server->verifyRequest(admitted);
    }

    // So that its sender needn't wait for a time-out.
    void refuse(const Message& request, const char* header, const char* value)
    {
        // Stays null for subjects that aren't protected, and the handler is then not asked whether
        // the sender may be answered in clear.
        std::shared_ptr<ServerMessageSecurityHandlerBase> server;
        {
            const std::lock_guard lock(mutex);
            if (isEncrypted(request))
                server = serverSecurity;
        }
        const SessionPtr session = connection->session();
        const QByteArray inbox = request.replySubject();
        // The sender gets nothing and runs into its time-out when there is no session, when it
        // gave no reply subject, or when the handler objects to an unencrypted answer.
        if (!session || inbox.isEmpty() || (server && !server->mayHearInClear(request)))
            return;
        natsMsg* created = nullptr;
        // The message has no payload, only the one header. Publishing doesn't take it over from
        // its creator, hence the owner `answer` below.
        if (natsMsg_Create(&created, inbox.constData(), nullptr, nullptr, 0) != NATS_OK)
            return;
        const NatsMessage answer(created);
        natsMsgHeader_Set(created, header, value);
        natsConnection_PublishMsg(session->connection(), created);
    }

    SessionPtr sessionOrThrow(const char* text) const
    {
        SessionPtr session = connection->session();
        if (!session)
            throw std::logic_error(text);
        return session;
    }

    // First, so that it goes last.
    const struct Farewell {
        std::chrono::milliseconds timeout;
        ~Farewell() { waitForClosingSessions(timeout); }
    } farewell;

    std::mutex mutex; // guards what follows; never held while calling out
    gpb_server::NatsConfiguration configuration;
    std::shared_ptr<ServerMessageSecurityHandlerBase> serverSecurity;
    std::shared_ptr<ClientMessageSecurityHandlerBase> deviceSecurity;
    // By the pattern's text, so adding the same one again doesn't make isEncrypted search twice.
    QHash<QByteArray, QRegularExpression> encrypted;

    std::function<bool(const QByteArray&)> keyPublisher;
    bool isKeyPublished = false; // used on the connection's thread only

    // The connection's thread, which calls the subscriptions, ends before them; the connection
    // itself, which they ask, after them. Key/value readers may hold it longer.
    struct EndOfThread {
        void operator()(std::shared_ptr<Connection>* connection) const
        {
            (*connection)->shutDown();
        }
    };
    std::shared_ptr<Connection> connection;
    Subscriptions subscriptions;
    // Owns nothing: it holds the address of the member above, and its deleter shuts the connection
    // down at this place in the order of destruction, even when readers still share the
    // connection.
    const std::unique_ptr<std::shared_ptr<Connection>, EndOfThread> end{&connection};
    Publisher publisher;
};

MessagingController::MessagingController(QObject* parent)
    : MessagingController(parent, Intervals::fromEnvironment())
{}

MessagingController::MessagingController(QObject* parent, const Intervals& intervals)
    : MessagingControllerBase(parent), d(new Private(*this, intervals))
{
    // statusChanged is emitted on another thread than its receivers' and can be queued only when
    // its argument type is known to Qt.
    qRegisterMetaType<natsConnStatus>("natsConnStatus");
}

// Defined here because destroying `d` needs the complete Private, which the header only declares.
MessagingController::~MessagingController() = default;

void MessagingController::configureClientConnection(
    const gpb_server::NatsConfiguration& configuration)
{
    std::shared_ptr<ClientMessageSecurityHandlerBase> device;
    {
        const std::lock_guard lock(d->mutex);
        const gpb_server::NatsConfiguration old = std::exchange(d->configuration, configuration);
        if (configuration.ca().empty())
            d->configuration.set_ca(old.ca());
        // The handler is told only of another certificate or key: a new server list alone doesn't
        // reach it. The first configuration is compared with an empty one, so a handler that was
        // set before it is told then.
        if (old.client_certificate() != configuration.client_certificate() ||
            old.client_private_key() != configuration.client_private_key())
            device = d->deviceSecurity;
    }
    // After the lock has been released, since the handler is foreign code. A server's handler
    // isn't called here; it gets its key from publishKey, once that is published.
    if (device)
        device->setCertificate(QByteArray::fromStdString(configuration.client_certificate()),
                               QByteArray::fromStdString(configuration.client_private_key()));
    d->connection->configure(toSettings(configuration));
}

gpb_server::NatsConfiguration MessagingController::configuration() const
{
    const std::lock_guard lock(d->mutex);
    return d->configuration;
}

void MessagingController::setSecurityHandler(
    std::unique_ptr<ServerMessageSecurityHandlerBase> handler)
{
    // Declared before the lock and therefore destroyed after it: the former handler, which the
    // swap puts here, may run its destructor without holding the mutex.
    std::shared_ptr<ServerMessageSecurityHandlerBase> next = std::move(handler);
    const std::lock_guard lock(d->mutex);
    d->serverSecurity.swap(next); // the old one may still be at work elsewhere
}

void MessagingController::setSecurityHandler(
    std::unique_ptr<ClientMessageSecurityHandlerBase> handler)
{
    std::shared_ptr<ClientMessageSecurityHandlerBase> next = std::move(handler);
    const std::lock_guard lock(d->mutex);
    d->deviceSecurity.swap(next);
}

void MessagingController::setKeyPublisher(std::function<bool(const QByteArray&)> publish)
{
    // Takes no lock, as publishKey reads it on the connection's thread without one. Replacing it
    // while that thread is at work would be a data race.
    d->keyPublisher = std::move(publish);
}

void MessagingController::publish(const Message& message)
{
    d->publisher.publish(message);
}

// Asks at most twice, and a second time only after a time-out on a connection that still answers.
// With a timeoutMs of 5000 the two attempts alone can take 10 s, and the server may receive the
// question twice, so serving it must bear repetition.
Message MessagingController::request(const Message& message, qint64 timeoutMs,
                                     const Headers& headers)
{
    std::shared_ptr<ClientMessageSecurityHandlerBase> security;
    {
        const std::lock_guard lock(d->mutex);
        security = d->deviceSecurity;
    }
    if (!security)
        throw std::logic_error("No message security handler set");
    SessionPtr session = d->sessionOrThrow("Nats is not connected.");
    natsStatus status = NATS_OK;
    for (int attempt = 0; attempt < 2 && session; ++attempt) {
        // Prepared anew for each attempt, because the context belongs to this one question and
        // decryptReply needs the matching one.
        const auto [prepared, context] = security->prepareClientRequest(message);
        const std::shared_ptr<natsMsg> question = prepared.toNatsMsg();
        for (const auto& [name, value] : headers)
            natsMsgHeader_Set(question.get(), name.c_str(), value.c_str());
        natsMsg* answer = nullptr;
        status =
            natsConnection_RequestMsg(&answer, session->connection(), question.get(), timeoutMs);
        if (status == NATS_OK)
            return security->decryptReply(Message::fromNatsMsg(answer), context);
        // Other failures end it at once, among them NATS_NO_RESPONDERS, which the library makes of
        // an empty answer with "Status" 503, as refuse() sends it.
        if (status != NATS_TIMEOUT || attempt > 0)
            break;
        // Asking again is worth while only when the connection isn't the reason.
        if (!d->connection->isAnswering(*session)) {
            d->connection->checkIfStale();
            break;
        }
        // The session may have been replaced during the wait. If there is none now, the loop ends
        // and the time-out of the first attempt is reported.
        session = d->connection->session();
    }
    throw std::logic_error(natsStatus_GetText(status));
}

void MessagingController::reply(const Message& request, const QByteArray& payload,
                                const Headers& headers)
{
    const SessionPtr session = d->sessionOrThrow("Nats::Message::reply: No NATS connection");
    if (request.replySubject().isEmpty())
        throw std::logic_error("Nats::Message::reply: No reply subject found");
    std::shared_ptr<ServerMessageSecurityHandlerBase> server;
    std::shared_ptr<ClientMessageSecurityHandlerBase> device;
    {
        const std::lock_guard lock(d->mutex);
        server = d->serverSecurity;
        device = d->deviceSecurity;
    }
    if (!device && !server)
        throw std::logic_error("No message security handler set");
    const Message answer =
        device ? device->encryptReply(request, payload) : server->encryptReply(request, payload);
    const std::shared_ptr<natsMsg> library = answer.toNatsMsg();
    // After encryption, so a header of the caller's replaces one of the same name that the handler
    // has set.
    for (const auto& [name, value] : headers)
        natsMsgHeader_Set(library.get(), name.c_str(), value.c_str());
    logMessage(kLogTrace, "[%1] replying to %2 with %3 bytes", "reply", request.subject,
               payload.size());
    // Success means that the library has accepted the message for sending, not that the requester
    // has received it.
    const natsStatus status = natsConnection_PublishMsg(session->connection(), library.get());
    if (status == NATS_OK)
        return;
    // Lets the requester fail early where that is possible; the caller gets the exception in any
    // case.
    replyUnavailable(request);
    throw logicError("%1: sending a fake 'no responder' reply.", natsText(status));
}

void MessagingController::replyError(const Message& request, quint32 code, const std::string& text,
                                     const QByteArray& payload, const Headers& headers)
{
    Headers all = headers; // the caller's own values win
    all.emplace("Nats-Service-Error-Code", std::to_string(code));
    all.emplace("Nats-Service-Error", text);
    reply(request, payload, all);
}

void MessagingController::replyUnavailable(const Message& request)
{
    d->refuse(request, "Status", "503");
}

bool MessagingController::isConnected() const
{
    return d->connection->isConnected();
}

std::string MessagingController::connectedServer() const
{
    const SessionPtr session = d->connection->session();
    return session && isConnected() ? session->serverUrl() : std::string();
}

std::string MessagingController::getLocalIP() const
{
    const SessionPtr session = d->connection->session();
    return session ? session->localIp() : std::string();
}

qint64 MessagingController::maxPayload() const
{
    const SessionPtr session = d->connection->session();
    return session ? session->maxPayload() : 1 << 20;
}

void MessagingController::connectStatusChanged(QObject* receiver,
                                               std::function<void(natsConnStatus)> changed)
{
    // With the receiver as context, the call is queued to its thread, which needs a running event
    // loop, and the connection ends when the receiver is destroyed.
    connect(this, &MessagingController::statusChanged, receiver, std::move(changed));
}

std::unique_ptr<KeyValueReaderBase> MessagingController::createKeyValueReader(const QString& bucket)
{
    // Shares the connection object, so a reader that outlives the controller still has a valid
    // one, though it has been shut down by then.
    return std::make_unique<KeyValueReader>(d->connection, bucket);
}

std::unique_ptr<KeyValueWriterBase> MessagingController::createKeyValueWriter(const QString& bucket)
{
    return std::make_unique<KeyValueWriter>(d->connection, bucket);
}

std::unique_ptr<KeyValueWriterBase> MessagingController::guardBucket(const QString& bucket,
                                                                     const QByteArray& keys)
{
    return std::make_unique<BucketGuard>(d->connection, bucket, keys);
}

std::shared_ptr<void> MessagingController::guardStream(const QByteArray& stream)
{
    const auto check = [stream](const Session& session, const Message& stored, quint64 number) {
        static LogThrottle throttle;
        // A consumer of another stream can deliver here, under the subjects of that one.
        if (!isWrittenByTheBus(stored) && !stored.subject.startsWith('$'))
            return;
        // Without waiting for the answer, or a device would be faster.
        natsConnection_PublishString(
            session.connection(), ("$JS.API.STREAM.MSG.DELETE." + stream).constData(),
            (R"({"no_erase":true,"seq":)" + QByteArray::number(number) + '}').constData());
        throttle.log(kLogWarn,
                     "[NATS] A device has had %1 bytes stored in the stream %2; removing them",
                     stored.data.size(), stream);
    };
    return std::make_shared<StreamWatch>(d->connection, stream, ">", check);
}

void MessagingController::subscribeTo(Subscription* subscription)
{
    // When it can't be put in place now, the connection is asked to call retryFailed soon, instead
    // of making the caller wait.
    if (!d->subscriptions.add(subscription))
        d->connection->retrySoon();
}

void MessagingController::addEncryptedSubject(const QByteArray& pattern)
{
    // Compiled once here, as isEncrypted runs for each incoming message. It applies to messages
    // that arrive from now on, so add the pattern before subscribing to what it covers.
    const std::lock_guard lock(d->mutex);
    d->encrypted.insert(pattern, QRegularExpression(QString::fromUtf8(pattern)));
}

namespace {

// Any device can have the bus send empty notices without end, and what they ask for may keep a
// server busy for seconds.
class EmptyNotices {
public:
    explicit EmptyNotices(std::chrono::milliseconds rest) : m_rest(rest) {}

    // Whether one waits already, which stands for this one as well. Any thread may call.
    bool isOneWaiting() { return m_isWaiting.exchange(true); }

    // The others for the subscription's thread.

    // How long the one that waits has to: some come at once, and then one in each rest.
    std::chrono::milliseconds pause()
    {
        // Each notice adds one rest to a debt that runs off with time, and waits for what exceeds
        // twenty rests. With a rest of 30 s, twenty at one moment make 600 s and wait 0; the next
        // makes 630 s and waits 30 s. Taking the later of debt and now keeps a quiet time from
        // saving up more than those twenty.
        const auto now = Clock::now();
        m_restsUntil = std::max(m_restsUntil, now) + m_rest;
        return std::chrono::ceil<std::chrono::milliseconds>(
            std::max<Clock::duration>(m_restsUntil - now - kAtOnce * m_rest, {}));
    }
    void begin() { m_isWaiting = false; }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr int kAtOnce = 20;

    const std::chrono::milliseconds m_rest;
    std::atomic<bool> m_isWaiting{false};
    Clock::time_point m_restsUntil; // in all, for those that have come
};

// Wraps a handler for direct connection: the result runs on the library's thread and only posts to
// the subscription's. The subscription is the context of each posted call, so what is still
// waiting is dropped when it is destroyed.
std::function<void(const Message&)> queued(Subscription* subscription,
                                           std::chrono::milliseconds restAfterEmpty,
                                           std::function<void(const Message&)> handler)
{
    // Shared, because a std::function may be copied and the copies have to count together.
    const auto empty = std::make_shared<EmptyNotices>(restAfterEmpty);
    return [=](const Message& message) {
        // Only notices that say nothing of their own can stand for each other. Under a wildcard
        // the actual subject differs from the subscribed one and tells the handler something, so
        // those are delivered one by one.
        const bool isEmpty = message.data.isEmpty() && message.replySubject().isEmpty() &&
                             message.subject == subscription->subject().subject;
        if (!isEmpty) {
            QMetaObject::invokeMethod(
                subscription, [=] { handler(message); }, Qt::QueuedConnection);
        } else if (!empty->isOneWaiting()) {
            const auto handle = [=] {
                // Before the handler, not after it: a notice that comes while the handler is
                // reading may concern something it has already passed, and has to cause another
                // run.
                empty->begin();
                handler(message);
            };
            // pause() changes its debt without a lock and the timer needs an event loop, so both
            // are left to the subscription's thread. Because of the delay, messages with content
            // can overtake an empty notice.
            QMetaObject::invokeMethod(
                subscription, [=] { QTimer::singleShot(empty->pause(), subscription, handle); },
                Qt::QueuedConnection);
        }
    };
}

} // namespace

Subscription* subscribe(MessagingControllerBase& controller, const Subject& subject,
                        QObject* context, std::function<void(const Message&)> handler,
                        Qt::ConnectionType type, std::chrono::milliseconds restAfterEmpty)
{
    Subscription* const subscription = makeSubscription(subject).release();
    // The wrapper does the queueing itself, hence the direct connection. Messages of a stream and
    // other connection types reach the handler unthinned.
    if (type == Qt::AutoConnection && subject.stream.isEmpty()) {
        handler = queued(subscription, restAfterEmpty, std::move(handler));
        type = Qt::DirectConnection;
    }
    // Connected before subscribeTo, or the first messages would find no receiver.
    QObject::connect(subscription, &Subscription::messageReceived, context, std::move(handler),
                     type);
    // An object can be moved only from its own thread and while it has no parent, so this precedes
    // setParent, which in turn has to run on the thread of the context.
    subscription->moveToThread(context->thread());
    QMetaObject::invokeMethod(context, [=] { subscription->setParent(context); });
    controller.subscribeTo(subscription);
    return subscription;
}

} // namespace nats

} // namespace msg
