/*
 * Keeps the program's subscriptions going while connections come and go, and brings what the
 * library receives to their Subscription objects. `add` wraps each in a Registration, and
 * `subscribe` has the library listen for it on the current session, with a pointer to the
 * Registration as the closure. The library then calls `receive`, which filters plain messages and
 * answers for those of a stream, and `deliver`, which prepares the message and emits the signal.
 * `resubscribeAll` moves the registrations to a new session, and `retryFailed` takes up those that
 * have none. A delivery holds `deliveries` first and `delivery` second; the two plain mutexes are
 * held briefly, inside these.
 */
#include "messaging/subscriptions.h"

#include "messaging/message_security.h"
#include "messaging/stream_answers.h"
#include "runtime/log_throttle.h"
#include "runtime/process/thread_name.h"

#include <shared_mutex>

namespace msg::nats {

namespace {

constexpr int64_t kConsumerInactiveNs = 2592000000000000; // 30 days
constexpr char kNatsSubscribe[] = "natsSubscribe";

// Also for patterns with "*" and ">".
bool matches(const QByteArray& pattern, const QByteArray& subject)
{
    if (pattern == subject)
        return true;
    // Compared word by word: "a.*.c" takes "a.b.c" but not "a.b.d", and "*" stands for exactly one
    // word.
    const QList<QByteArray> words = pattern.split('.'), given = subject.split('.');
    for (qsizetype i = 0; i < words.size(); ++i) {
        if (i >= given.size())
            return false;
        // Comes after the length test, so ">" needs at least one word: "a.>" takes "a.b" and
        // "a.b.c", but not "a".
        if (words[i] == ">")
            return true;
        if (words[i] != "*" && words[i] != given[i])
            return false;
    }
    // Here all words of the pattern have matched; a longer subject still fails, as "a.b.c" does
    // for "a.b".
    return words.size() == given.size();
}

// Null on failure, and then the closure still belongs to the caller. On success `onMessage` may
// run on a library thread before this has returned.
natsSubscription* listenToSubject(const Session& session, const Subject& subject,
                                  natsMsgHandler onMessage, void* closure)
{
    natsSubscription* created = nullptr;
    const natsStatus status = natsConnection_Subscribe(
        &created, session.connection(), subject.subject.constData(), onMessage, closure);
    if (status != NATS_OK)
        logMessage(kLogFatal, "[NATS] Error Subscribing to subject <%1>: %2", subject.subject,
                   natsText(status));
    return created;
}

// Made by hand and bound by name: a consumer that the subscription makes itself is deleted with it,
// and the messages of an interruption would be lost.
bool addConsumer(const Session& session, const Subject& subject, std::chrono::nanoseconds ackWait)
{
    // Stream "S" and consumer "C" give "S_ds_C". The name is the same each time, so adding a
    // consumer that exists already with this configuration succeeds. The configuration only points
    // to the text, which has to live until the call is over.
    const QByteArray deliverSubject = subject.stream + "_ds_" + subject.consumer;
    jsConsumerConfig config;
    jsConsumerConfig_Init(&config);
    config.Durable = subject.consumer.constData();
    config.DeliverSubject = deliverSubject.constData();
    config.AckPolicy = js_AckExplicit;
    // In nanoseconds. A message that isn't acknowledged within this time is delivered again.
    config.AckWait = ackWait.count();
    config.InactiveThreshold = kConsumerInactiveNs;
    // Without a filter the consumer delivers all that the stream holds.
    if (!subject.subject.isEmpty())
        config.FilterSubject = subject.subject.constData();
    jsErrCode jsError = jsErrCode(0);
    const natsStatus status = js_AddConsumer(
        nullptr, session.jetStream(), subject.stream.constData(), &config, nullptr, &jsError);
    if (status != NATS_OK)
        logMessage(kLogFatal, "[%1] Error creating consumer in stream: %2, jerr = %3",
                   kNatsSubscribe, natsText(status), jsError);
    else
        logMessage(kLogDebug, "[%1] Consumer %2 created in stream %3", kNatsSubscribe,
                   subject.consumer, subject.stream);
    return status == NATS_OK;
}

natsSubscription* listenToStream(const Session& session, const Subject& subject,
                                 std::chrono::nanoseconds ackWait, natsMsgHandler onMessage,
                                 void* closure)
{
    // Without a consumer name the library makes a consumer of its own, which ends with the
    // subscription. With one, the consumer has to be there first, so a failure to add it ends the
    // attempt.
    const bool isDurable = !subject.consumer.isEmpty();
    if (!session.jetStream() || (isDurable && !addConsumer(session, subject, ackWait)))
        return nullptr;
    jsSubOptions options;
    jsSubOptions_Init(&options);
    options.Stream = subject.stream.constData();
    if (isDurable)
        options.Consumer = subject.consumer.constData();
    // An empty subject stands for the whole stream. The text also serves the log when null is
    // passed to the library.
    const QByteArray listened = subject.subject.isEmpty() ? QByteArray(">") : subject.subject;
    natsSubscription* created = nullptr;
    jsErrCode jsError = jsErrCode(0);
    const natsStatus status =
        js_Subscribe(&created, session.jetStream(),
                     // A durable consumer says itself what it delivers.
                     isDurable && subject.subject.isEmpty() ? nullptr : listened.constData(),
                     onMessage, closure, nullptr, &options, &jsError);
    if (status != NATS_OK)
        logMessage(kLogFatal,
                   "[NATS] js_Subscribe failed to subject '%1' stream %2 consumer %3, ns: %4, "
                   "status text: %5, lastError: %6, jerr %7",
                   listened, subject.stream, subject.consumer, status, natsText(status),
                   natsErrorText(status), jsError);
    else
        logMessage(kLogDebug, "[%1] Created subscription %2 to consumer %3 in stream %4",
                   kNatsSubscribe, natsSubscription_GetID(created), subject.consumer,
                   subject.stream);
    return created;
}

} // namespace

// What deliveries need of the owner. Registrations refer to it weakly, so a late call from the
// library finds it either gone or marked as ended, and doesn't touch a destroyed Subscriptions.
struct Subscriptions::Shared {
    Shared(std::chrono::milliseconds ackWait, Prepare prepare, Refuse refuse, Received received,
           Current current)
        : ackWait(ackWait), prepare(std::move(prepare)), refuse(std::move(refuse)),
          received(std::move(received)), current(std::move(current))
    {}

    const std::chrono::milliseconds ackWait;
    const Prepare prepare;
    const Refuse refuse;
    const Received received;
    const Current current;

    // Taken shared by deliveries: what `prepare` and `received` refer to ends only after them.
    std::shared_mutex deliveries;
    // Written with `deliveries` held exclusively and read with it held shared.
    bool hasEnded = false;

    std::mutex mutex; // guards the list only
    std::vector<RegistrationPtr> registrations;
};

// One added Subscription and its current place at the library. The list, the Subscription's
// unregister function and the library's closures hold it together, so it may outlive its target.
struct Subscriptions::Registration : std::enable_shared_from_this<Registration> {
    Registration(const std::shared_ptr<Shared>& shared, Subscription* target)
        : shared(shared), subject(target->subject()), target(target)
    {}

    std::weak_ptr<Shared> shared;
    // A copy, so that it can be read without a lock, also when the target is gone.
    const Subject subject;

    // Held while a message is delivered, so that a subscription isn't destroyed under its
    // receivers. Recursive, because a receiver may destroy it itself.
    std::recursive_mutex delivery;
    // Guarded by `delivery`.
    Subscription* target; // null once destroyed

    std::mutex mutex; // guards `active`
    struct Active {
        SessionPtr session; // null when there is none
        natsSubscription* subscription = nullptr;

        // Call it without `mutex`: unsubscribing may wait for the server, and `isActive` would
        // wait along.
        void end() const
        {
            if (session)
                session->end(subscription);
        }
    } active;

    bool isActive()
    {
        const std::lock_guard lock(mutex);
        return active.session != nullptr;
    }

    void forgetTarget()
    {
        // Waits for a delivery on another thread. On the delivering thread itself it passes at
        // once, as the mutex is recursive.
        const std::lock_guard lock(delivery);
        target = nullptr;
    }

    SessionPtr drop()
    {
        Active old;
        {
            const std::lock_guard lock(mutex);
            // Leaves an empty Active behind, so of two threads that drop at the same time only one
            // ends the subscription, and the other gets null.
            std::swap(old, active);
        }
        old.end();
        return old.session;
    }

    // Takes the new subscription unless another thread was faster or the connection is an old one.
    void activate(Active next, const Current& current)
    {
        {
            const std::lock_guard lock(mutex);
            // After a swap `next` holds the former subscription, otherwise still the new one.
            // Whichever it is has become superfluous and is ended below, so one at most remains.
            if (next.session == current() && next.session != active.session)
                std::swap(active, next);
        }
        next.end();
    }

    void receive(natsMsg* library);
    // What becomes of a stream's message: Taken is acknowledged, NobodyThere is offered again at
    // once, Refused again after a delay. For plain messages the value has no effect.
    enum class Fate { Taken, NobodyThere, Refused };
    Fate deliver(const Message& message, const Again& again);
};

void Subscriptions::Registration::receive(natsMsg* library)
{
    static LogThrottle throttle;
    // The initializer runs once for each thread, so the name is set with the first message and
    // costs nothing afterwards.
    thread_local const bool isNamed = (nameThisThread("nats-delivery"), true);
    Q_UNUSED(isNamed);
    if (!subject.stream.isEmpty()) {
        // The library acknowledges and frees it when we return, also if nobody has seen it.
        switch (deliver(Message::fromStreamDelivery(library), nullptr)) {
        case Fate::Taken:
            break;
        case Fate::NobodyThere:
            // This is already the answer to the stream; the library's own acknowledgement after
            // our return then does nothing.
            natsMsg_Nak(library, nullptr);
            break;
        case Fate::Refused:
            if (const auto owner = shared.lock())
                natsMsg_NakWithDelay(library, owner->ackWait.count(), nullptr);
            break;
        }
        return;
    }
    // Only plain messages get this far. An empty reply subject passes, and so does "_INBOX.x";
    // "orders.new" is dropped.
    const Message message = Message::fromNatsMsg(library);
    // Answers are published with our rights, and the bus lets anybody name any subject for them.
    if (const QByteArray reply = message.replySubject();
        !reply.isEmpty() && !reply.startsWith('_')) {
        return throttle.log(kLogWarn,
                            "[NATS] Dropping a message on <%1>: its reply subject is no inbox",
                            message.subject);
    }
    // Any device can have the bus say something about its streams, on any subject.
    if (isWrittenByTheBus(message) || !matches(subject.subject, message.subject))
        return throttle.log(kLogWarn,
                            "[NATS] Dropping a message to <%1>: it comes from a stream (%2), or is "
                            "full of headers",
                            subject.subject, message.subject);
    // Lets `prepare` have a message delivered in a further pass. The registration is kept alive
    // for it, and that pass gets a null `again`, so it can't ask for another.
    deliver(message, [self = shared_from_this()](const Message& admitted) {
        self->deliver(admitted, nullptr);
    });
}

Subscriptions::Registration::Fate Subscriptions::Registration::deliver(const Message& message,
                                                                       const Again& again)
{
    static LogThrottle refusals;
    const auto owner = shared.lock();
    if (!owner)
        return Fate::NobodyThere;
    // Held until the end of the delivery, which makes the destructor of Subscriptions wait for it.
    const std::shared_lock running(owner->deliveries);
    // Asked only under the lock: the destructor may have been ahead of us while we waited for it.
    if (owner->hasEnded)
        return Fate::NobodyThere;
    owner->received();
    try {
        // Runs before `delivery` is taken, so a slow preparation doesn't hold up whoever destroys
        // the subscription.
        const std::optional<Message> prepared = owner->prepare(message, again);
        // Counts as taken, so a stream won't send the message again.
        if (!prepared)
            return Fate::Taken;
        const std::lock_guard lock(delivery);
        if (!target) {
            logMessage(kLogFatal, "[NATS] No subscription for message with subject <%1>",
                       message.subject);
            return Fate::NobodyThere;
        }
        emit target->messageReceived(*prepared);
        // Asked right after the signal, still under `delivery`. A receiver connected through a
        // queue hasn't run by now, so its refusal would come too late.
        if (target->takeRefusal())
            return Fate::Refused;
    } catch (const CertificateRevoked& revoked) {
        // The sender gets an answer, and the message then counts as taken: delivering it once more
        // would only fail again.
        owner->refuse(message, security_headers::kErrorStatus, "1");
        refusals.log(kLogInfo, "certificate with serial <%1> was revoked", revoked.serial);
    } catch (const std::exception& error) {
        refusals.log(kLogFatal, "[NATS] MessagingController::onMessage <%1>", error.what());
        owner->refuse(message, "Status", "503");
    }
    // Also reached after an exception, so a stream doesn't repeat a message whose receiver threw.
    return Fate::Taken;
}

Subscriptions::Subscriptions(std::chrono::milliseconds ackWait, Prepare prepare, Refuse refuse,
                             Received received, Current current)
    : m_shared(std::make_shared<Shared>(ackWait, std::move(prepare), std::move(refuse),
                                        std::move(received), std::move(current)))
{}

Subscriptions::~Subscriptions()
{
    {
        // Waits for the deliveries in progress, so a receiver must not destroy the Subscriptions:
        // its own thread holds this lock shared.
        const std::unique_lock lock(m_shared->deliveries);
        m_shared->hasEnded = true;
    }
    for (const RegistrationPtr& registration : registrations()) {
        // A delivery in progress ends first; none begins after it.
        registration->forgetTarget();
        registration->drop();
    }
}

std::vector<Subscriptions::RegistrationPtr> Subscriptions::registrations()
{
    const std::lock_guard lock(m_shared->mutex);
    // A copy, so that callers can subscribe and drop without the list's lock. A registration that
    // is removed meanwhile stays alive through it.
    return m_shared->registrations;
}

bool Subscriptions::add(Subscription* subscription)
{
    const auto registration = std::make_shared<Registration>(m_shared, subscription);
    // The Subscription may outlive us, hence the weak pointer; without the list there is only the
    // registration left to clean up.
    subscription->setUnregister([weak = std::weak_ptr(m_shared), registration] {
        // First of all, since it waits for a delivery on another thread: after it no receiver of
        // the dying subscription is called.
        registration->forgetTarget();
        if (const auto shared = weak.lock()) {
            const std::lock_guard lock(shared->mutex);
            std::erase(shared->registrations, registration);
        }
        registration->drop();
    });
    {
        const std::lock_guard lock(m_shared->mutex);
        // Listed before it subscribes, so that a change of connection at this moment doesn't miss
        // it. If both then subscribe, `activate` keeps one.
        m_shared->registrations.push_back(registration);
    }
    // False leaves a stream's subscription to the next `retryFailed` or `resubscribeAll`. True
    // only says that it was tried: a failure is logged and retried later.
    if (!registration->subject.stream.isEmpty())
        return false;
    subscribe(registration);
    return true;
}

SessionPtr Subscriptions::drop(const std::vector<RegistrationPtr>& registrations)
{
    logMessage(kLogDebug,
               "[MessagingController::setNatsConnection] Clearing the NATS subscription objects");
    SessionPtr old;
    for (const RegistrationPtr& registration : registrations) {
        // Null comes from those that had no subscription. The session returned is the last one
        // that any of them left.
        if (SessionPtr left = registration->drop())
            old = std::move(left);
    }
    return old;
}

void Subscriptions::dropAll()
{
    drop(registrations());
}

void Subscriptions::resubscribeAll(const SessionPtr& session)
{
    auto all = registrations();
    // Those that are already on this session stay as they are; dropping them would interrupt them
    // for nothing.
    std::erase_if(all, [&](const RegistrationPtr& registration) {
        const std::lock_guard lock(registration->mutex);
        return registration->active.session == session;
    });
    // The server must have heard of the end of the old ones: a durable consumer serves one at a
    // time.
    if (const SessionPtr old = drop(all); old && old->isConnected())
        natsConnection_FlushTimeout(old->connection(), 1000);
    for (const RegistrationPtr& registration : all)
        subscribe(registration);
}

void Subscriptions::retryFailed()
{
    // Without a session each attempt would end at once and only fill the log.
    if (!m_shared->current())
        return;
    for (const RegistrationPtr& registration : registrations()) {
        if (registration->isActive())
            continue;
        const Subject& subject = registration->subject;
        logMessage(kLogInfo,
                   "[NATS] Trying to subscribe again to subject '%1', stream: %2, consumer: %3",
                   subject.subject, subject.stream, subject.consumer);
        subscribe(registration);
    }
}

void Subscriptions::keepForGood(const RegistrationPtr* closure)
{
    static std::mutex mutex;
    // Allocated and never destroyed, so the closures stay valid even for a library thread that
    // delivers while the process is ending.
    static auto* const kept = new std::vector<const RegistrationPtr*>;
    const std::lock_guard lock(mutex);
    kept->push_back(closure);
}

void Subscriptions::subscribe(const RegistrationPtr& registration)
{
    // Held to the end of the function, so the connection can't be closed while the library
    // subscribes on it.
    const SessionPtr session = m_shared->current();
    if (!session)
        return;
    const Subject& subject = registration->subject;
    // The library's deliveries hold the registration until the subscription has ended for good.
    auto* const closure = new RegistrationPtr(registration);
    const natsMsgHandler onMessage = [](natsConnection*, natsSubscription*, natsMsg* message,
                                        void* held) {
        // A copy of its own keeps the registration alive until `receive` returns, even if a
        // receiver causes all the others to be let go.
        const RegistrationPtr kept = *static_cast<RegistrationPtr*>(held);
        kept->receive(message);
    };

    natsSubscription* const created =
        subject.stream.isEmpty()
            ? listenToSubject(*session, subject, onMessage, closure)
            : listenToStream(*session, subject, m_shared->ackWait, onMessage, closure);
    if (!created) {
        // The library has no subscription that could call back, so nobody else would free it.
        delete closure;
        return;
    }
    // The library calls this after the last delivery, when nothing reads the closure any more.
    const auto onComplete = [](void* held) { delete static_cast<RegistrationPtr*>(held); };
    // Refused when the connection has ended already, perhaps in the middle of a delivery.
    if (natsSubscription_SetOnCompleteCB(created, onComplete, closure) != NATS_OK)
        keepForGood(closure);
    // Before `activate`, which may end the subscription at once. A `begin` after the `end` would
    // leave a name behind for a subscription that is gone.
    session->begin(created);
    registration->activate({session, created}, m_shared->current);
    // Its owner may have destroyed it meanwhile.
    const std::lock_guard lock(registration->delivery);
    // If the owner unregistered before `activate`, its `drop` found nothing to end, so it is made
    // up for here. If it does so later, its own `drop` finds the subscription.
    if (!registration->target)
        registration->drop();
}

} // namespace msg::nats
