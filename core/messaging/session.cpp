/*
 * Opens connections to a server and takes them down again without making the caller hang on a
 * server that has gone quiet. `connectTo` turns the settings into library options, connects on a
 * detached thread and wraps the result in a Session, which owns the connection from then on. While
 * it lives, a Session names the subscriptions between `begin` and `end` and parks the ended ones
 * in `m_ended` until their memory may go. Its destructor hands the connection and the parked
 * subscriptions to another detached thread; `closingSessions` counts those threads, so that the
 * end of the process can wait for them.
 */
#include "messaging/session.h"

#include "runtime/log.h"
#include "runtime/process/thread_name.h"
#include "transport/trust/revocation_store.h"

#include <atomic>
#include <condition_variable>
#include <thread>

namespace msg::nats {

using namespace std::chrono_literals;

namespace {

constexpr auto kConnectGrace = 5s;   // the library's time-out doesn't cover the TLS handshake
constexpr auto kReaderGrace = 100ms; // the library's reader is done with what it had read
constexpr int64_t kFreeTimeoutMs = 2000;
constexpr int64_t kWriteDeadlineMs = 5000;

// Raised before the thread starts and lowered as its last step, so a waiter can't see zero while a
// drain is still to begin.
std::atomic<int> closingSessions{0};

// Blocks for as long as the drain takes, so it belongs on a thread of its own. `ended` are
// subscriptions that were unsubscribed but not yet freed.
void drainAndDestroy(natsConnection* connection, std::chrono::milliseconds drain,
                     const std::vector<natsSubscription*>& ended)
{
    if (!natsConnection_IsClosed(connection)) {
        const natsStatus status = natsConnection_DrainTimeout(connection, drain.count());
        if (status != NATS_OK)
            logMessage(kLogFatal, "[NATS] failed to drain the connection: %1", natsText(status));
        logMessage(kLogInfo, "[NATS] waiting for the connection to drain and close...");
        // The drain goes on in the background, so its end has to be polled for. With a drain of 2
        // s the limit is 2.5 s, which is 50 rounds of 50 ms.
        for (auto waited = 0ms; waited < drain + 500ms && !natsConnection_IsClosed(connection);
             waited += 50ms)
            std::this_thread::sleep_for(50ms);
    }
    logMessage(kLogInfo, "[NATS] destroying the connection.");
    // Cuts off whatever the drain didn't finish. The subscriptions may be freed only after this
    // and the grace: until then the reader may still hold one of them.
    natsConnection_Close(connection);
    if (!ended.empty())
        std::this_thread::sleep_for(kReaderGrace);
    for (natsSubscription* subscription : ended)
        natsSubscription_Destroy(subscription);
    natsConnection_Destroy(connection);
}

NatsOptions createOptions(const QString& server, const ConnectionSettings& settings,
                          std::chrono::milliseconds timeout, const ConnectionListener& listener)
{
    natsOptions* created = nullptr;
    if (const natsStatus status = natsOptions_Create(&created); status != NATS_OK) {
        logMessage(kLogFatal, "[%1] Error creating NATS Options: %2", "createOptions",
                   natsText(status));
        return nullptr;
    }
    // Takes ownership, so that each return below frees the options; the setters go on using the
    // raw pointer.
    NatsOptions options(created);
    const QByteArray trusted = settings.ca + '\n' + validCrlsPem(); // the file may end without one

    // Without the required ones a connection would reach a server that nobody has verified.
    const struct {
        const char* failure;
        bool required;
        // The setter calls are the initializers themselves: all of them have run, in the order
        // written, before the loop looks at the first status.
        natsStatus status;
        QByteArray detail = {};
    } steps[] = {
        {"Error setting Error Handler", false,
         natsOptions_SetErrorHandler(created, listener.onError, listener.closure)},
        {"Error setting Closed Handler", false,
         natsOptions_SetClosedCB(created, listener.onClosed, listener.closure)},
        {"Error setting Disconnected Handler", false,
         natsOptions_SetDisconnectedCB(created, listener.onStatus, listener.closure)},
        {"Error forbidding the connection to reconnect", false,
         natsOptions_SetAllowReconnect(created, false)},
        {"natsOptions_SetName failed", false,
         natsOptions_SetName(created, settings.name.constData())},
        {"natsOptions_SetServers failed", true,
         natsOptions_SetURL(created, server.toUtf8().constData())},
        {"natsOptions_SetSecure failed", true, natsOptions_SetSecure(created, true)},
        {"Error setting CA certificates", true,
         settings.ca.isEmpty()
             ? NATS_OK
             : natsOptions_SetCATrustedCertificates(created, trusted.constData())},
        {"Error setting expected Host Name", true,
         settings.expectedHostName.isEmpty()
             ? NATS_OK
             : natsOptions_SetExpectedHostname(created, settings.expectedHostName.constData())},
        {"natsOptions_TLSHandshakeFirst failed", true, natsOptions_TLSHandshakeFirst(created)},
        {"natsOptions_SetMaxPingsOut set failed", false, natsOptions_SetMaxPingsOut(created, 5)},
        {"natsOptions_SetPingInterval set failed", false,
         natsOptions_SetPingInterval(created, 20000)},
        {"natsOptions_SetTimeout set failed", false,
         natsOptions_SetTimeout(created, timeout.count())},
        {"natsOptions_SetWriteDeadline failed", false,
         natsOptions_SetWriteDeadline(created, kWriteDeadlineMs)},
        {"natsOptions_SetCertificatesChain failed", false,
         natsOptions_SetCertificatesChain(created, settings.certificateChain.constData(),
                                          settings.privateKey.constData()),
         " (cert=" + settings.certificateChain + ")"},
    };
    bool usable = true;
    for (const auto& step : steps) {
        if (step.status == NATS_OK)
            continue;
        logMessage(kLogFatal, "[%1] %2: %3%4", "createOptions", step.failure, natsText(step.status),
                   step.detail);
        // Goes on after a failure, so that the log shows each step that failed and not just the
        // first.
        usable = usable && !step.required;
    }
    return usable ? std::move(options) : nullptr;
}

} // namespace

bool ConnectionSettings::needsNewConnection(const ConnectionSettings& other) const
{
    // The order of the servers counts too: {a, b} against {b, a} asks for a new connection.
    return servers != other.servers || name != other.name ||
           expectedHostName != other.expectedHostName ||
           certificateChain != other.certificateChain || privateKey != other.privateKey;
}

// A failure in here is only logged. It leaves the stream context null or the text empty, and the
// users of the session have to check for that.
Session::Session(natsConnection* connection, std::chrono::milliseconds drain)
    : m_connection(connection), m_drain(drain)
{
    jsOptions options;
    jsOptions_Init(&options);
    options.Domain = "server";
    const natsStatus status = natsConnection_JetStream(&m_jetStream, m_connection, &options);
    if (status != NATS_OK)
        logMessage(kLogFatal, "[%1] error initiating JetStream: %2", "applyConnectAttempt",
                   natsText(status));
    // A URL that doesn't fit with its terminator counts as an error and leaves `m_serverUrl`
    // empty, upon which `connectTo` gives the session up.
    char url[256] = {};
    if (const natsStatus failed = natsConnection_GetConnectedUrl(connection, url, sizeof url);
        failed != NATS_OK)
        logMessage(kLogWarn, "[%1] Error reading ConnectedURL: %2", "connectedServer",
                   natsText(failed));
    m_serverUrl = url;
    char* ip = nullptr;
    int port = 0;
    if (const natsStatus failed = natsConnection_GetLocalIPAndPort(connection, &ip, &port);
        failed == NATS_OK)
        m_localIp = ip;
    else
        logMessage(kLogFatal, "MessagingController::getLocalIP() failed with %1", natsText(failed));
    // The library allocates the text for the caller. After a failure it is still null, which
    // `free` accepts.
    free(ip);
}

Session::~Session()
{
    logMessage(kLogDebug, "[MessagingController::setNatsConnection] Clearing JetStream (including "
                          "kv store)");
    jsCtx_Destroy(m_jetStream);
    // Whoever lets a session go last doesn't wait for its server.
    ++closingSessions;
    // The thread outlives the Session, so it gets its own copies and no `this`. `m_ended` needs no
    // lock here, as nobody else may use a session that is being destroyed.
    std::thread([connection = m_connection, drain = m_drain, ended = std::move(m_ended)] {
        nameThisThread("nats-drain");
        drainAndDestroy(connection, drain, ended);
        --closingSessions;
    }).detach();
}

Session::SubscriptionName Session::nameOf(const natsSubscription* subscription)
{
    const std::lock_guard lock(m_mutex);
    // Looks the pointer up by its value and doesn't follow it, so it may belong to a subscription
    // that was freed long ago.
    const auto found = m_names.find(subscription);
    return found != m_names.end() ? found->second : SubscriptionName();
}

void Session::begin(natsSubscription* subscription)
{
    // Read while the subscription is surely valid, and copied, so that the name can still be told
    // when the library's object can't be asked.
    const SubscriptionName name{natsSubscription_GetSubject(subscription),
                                natsSubscription_GetID(subscription)};
    const std::lock_guard lock(m_mutex);
    m_names[subscription] = name;
}

void Session::end(natsSubscription* subscription)
{
    // Outside the lock, as this may wait for a slow server and `nameOf` must not. A failure
    // changes nothing below: the subscription is parked all the same.
    natsSubscription_Unsubscribe(subscription);
    const std::lock_guard lock(m_mutex);
    m_names.erase(subscription);
    // From here on the session owns it. A second `end` for the same one would park it twice, and
    // it would be destroyed twice.
    m_ended.push_back(subscription);
}

void Session::freeEnded()
{
    std::vector<natsSubscription*> ended;
    {
        const std::lock_guard lock(m_mutex);
        // Taken out of the list, so that the flush runs without the lock and two callers can't
        // free the same subscription.
        ended.swap(m_ended);
    }
    if (ended.empty())
        return;
    // The answer passes the reader after all messages of these subscriptions.
    if (natsConnection_FlushTimeout(m_connection, kFreeTimeoutMs) == NATS_OK) {
        for (natsSubscription* subscription : ended)
            natsSubscription_Destroy(subscription);
        return;
    }
    const std::lock_guard lock(m_mutex);
    // Appended and not swapped back, since others may have ended during the flush: with A and B
    // taken and C ended meanwhile, the list becomes C, A, B. The next call or the destructor frees
    // them.
    m_ended.insert(m_ended.end(), ended.begin(), ended.end());
}

void waitForClosingSessions(std::chrono::milliseconds timeout)
{
    // Returns at once when no session is closing. The time-out is rounded up to whole steps: 25 ms
    // means three sleeps, 30 ms.
    for (auto waited = 0ms; waited < timeout && closingSessions > 0; waited += 10ms)
        std::this_thread::sleep_for(10ms);
}

ConnectResult connectTo(const QString& server, const ConnectionSettings& settings,
                        std::chrono::milliseconds timeout, std::chrono::milliseconds drain,
                        const ConnectionListener& listener, const std::function<bool()>& isUnwanted)
{
    NatsOptions options = createOptions(server, settings, timeout, listener);
    if (!options)
        return {nullptr, NATS_INVALID_ARG, QStringLiteral("the options could not be set")};

    // On a thread of its own: the library would wait for ever for a server that accepts and then
    // says nothing. An attempt that is given up ends by itself some time.
    struct Shared {
        std::mutex mutex;
        std::condition_variable ended;
        bool isDone = false;
        bool isAbandoned = false;
        natsConnection* connection = nullptr;
        // The answer if the wait ends before the thread has reported, whether by the clock or
        // because of `isUnwanted`.
        natsStatus status = NATS_TIMEOUT;
        QString reason = QStringLiteral("the server does not answer");
    };
    const auto shared = std::make_shared<Shared>();
    std::thread([shared, options = std::shared_ptr<natsOptions>(std::move(options))] {
        nameThisThread("nats-library"); // it makes others, which take the name over
        natsConnection* connection = nullptr;
        const natsStatus status = natsConnection_Connect(&connection, options.get());
        const std::lock_guard lock(shared->mutex);
        // The caller has gone, so nobody would ever take this connection over. It ends here.
        if (shared->isAbandoned) {
            natsConnection_Destroy(connection);
            return;
        }
        shared->connection = connection;
        shared->status = status;
        shared->reason = status == NATS_OK ? QString() : natsErrorText(status);
        shared->isDone = true;
        shared->ended.notify_all();
    }).detach();

    std::unique_lock lock(shared->mutex);
    const auto end = std::chrono::steady_clock::now() + timeout + kConnectGrace;
    // Looks up every 100 ms to ask `isUnwanted`, which runs with the mutex held: a slow one holds
    // up the thread's report.
    while (!shared->isDone && std::chrono::steady_clock::now() < end && !isUnwanted())
        shared->ended.wait_for(lock, 100ms);
    // Set under the same mutex under which the thread tests it, so exactly one side ends up owning
    // the connection.
    shared->isAbandoned = !shared->isDone;
    if (!shared->connection)
        return {nullptr, shared->status, shared->reason};
    const auto made = std::make_shared<Session>(shared->connection, drain);
    // The connection may have broken since it was made. Returning lets go of `made`, whose
    // destructor closes it in the background.
    if (!made->isConnected() || made->serverUrl().empty())
        return {nullptr, NATS_CONNECTION_CLOSED, natsText(NATS_CONNECTION_CLOSED)};
    return {made, NATS_OK, {}};
}

} // namespace msg::nats
