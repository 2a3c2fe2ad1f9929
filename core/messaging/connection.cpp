/*
 * Keeps one session with the message bus open and replaces it when settings, errors or a nearer
 * server demand it. Connecting, dropping and the owner's callbacks run on one thread in run();
 * other threads and the library only set flags or times under m_mutex and wake it. A new session
 * goes through attempt() and install(), a lost one through drop() and scheduleRetry(). The library
 * knows a connection only by its number, which withLiving() turns into an object while livingMutex
 * is held. Where both mutexes are needed, livingMutex is taken first.
 */
#include "messaging/connection.h"

#include "runtime/log_throttle.h"
#include "runtime/metrics.h"
#include "runtime/paths.h"
#include "runtime/process/thread_name.h"
#include "transport/trust/revocation_store.h"

#include <unordered_map>

namespace msg::nats {

using namespace std::chrono_literals;

namespace {

constexpr auto kRevocationRefreshPeriod = 30s;
constexpr std::chrono::seconds kLongestReturn{10};
constexpr std::chrono::seconds kLongestRetryOfServer{15};
constexpr int kStaleErrors = 3;
constexpr auto kShortLife = 30s;

// Connections that still exist: the library's callbacks arrive on its own threads, also after an
// end.
std::mutex livingMutex;
std::unordered_map<quintptr, Connection*>& living()
{
    // Never destroyed on purpose, since threads of the library may still call back while the
    // process destroys its static objects.
    static auto* const connections = new std::unordered_map<quintptr, Connection*>;
    return *connections;
}

std::chrono::milliseconds fromEnvironment(const char* name, std::chrono::milliseconds value,
                                          const char* message = nullptr)
{
    bool isNumber = false;
    const int ms = qEnvironmentVariableIntValue(name, &isNumber);
    // Missing, unreadable, zero and negative values all leave the default, so a timer can't be set
    // to a period of 0. The message is logged only for a value that is used.
    if (!isNumber || ms <= 0)
        return value;
    if (message)
        logMessage(kLogInfo, message, ms);
    return std::chrono::milliseconds(ms);
}

QString localAddress(natsConnection* connection)
{
    char* ip = nullptr;
    int port = 0;
    const natsStatus status = natsConnection_GetLocalIPAndPort(connection, &ip, &port);
    const QString address = status == NATS_OK
                                ? fillText("%1:%2", ip, port)
                                : fillText("{could not get ip/port: %1}", natsText(status));
    // The library allocates the text and leaves it to the caller; after a failure the pointer is
    // still null, which free() accepts.
    free(ip);
    return address;
}

void showConnected(bool isConnected)
{
    static Monitoring::Gauge gauge("message_bus_is_connected",
                                   "indicator showing if the process reaches the message bus");
    gauge.set(isConnected);
}

QString withoutScheme(const QString& url)
{
    return url.section(QLatin1String("://"), -1);
}

} // namespace

Intervals Intervals::fromEnvironment()
{
    Intervals i;
    // Pauses that grow with the outage spare the bus a whole fleet. The few servers, whom the fleet
    // waits for, come back before it.
    if (!isClientDaemonMode()) {
        i.longestRetry = kLongestRetryOfServer;
        // With an upper limit equal to the first pause, the pause after a loss can't grow.
        i.longestAfterLoss = i.firstRetry;
    }
    // The namespace is named because this member function has the same name and would hide the
    // other one.
    i.boosterCheck = nats::fromEnvironment("ZTCLD_NATS_CONN_CHECK_INTERVAL_MS", i.boosterCheck);
    i.subscriptionRetry =
        nats::fromEnvironment("ZTCLD_NATS_RETRY_SUBSCRIPTIONS_INTERVAL_MS", i.subscriptionRetry,
                              "[NATS] Failed subscription attempts will be retried at every %1 ms");
    i.consumerAckWait = nats::fromEnvironment(
        "ZTCLD_NATS_CONSUMER_ACK_WAIT_MS", i.consumerAckWait,
        "[NATS] Messages will be re-delivered after %1 ms if no ack is received");
    return i;
}

struct Connection::Attempt : ConnectResult { // with the last server that was tried
    bool hadTlsError = false;                // with any of them
};

// The library gets a running number instead of the address: a later object at the same address
// would otherwise receive the callbacks of an earlier one. The entry in living() comes before the
// thread, which may cause callbacks with its first attempt.
Connection::Connection(const Intervals& intervals, Callbacks callbacks)
    : m_intervals(intervals), m_callbacks(std::move(callbacks)), m_id([] {
          static std::atomic<quintptr> last{0};
          return ++last;
      }()),
      m_retryDelay(intervals.firstRetry),
      m_pauseAfterLoss(intervals.firstRetry, intervals.longestAfterLoss)
{
    {
        const std::lock_guard lock(livingMutex);
        living()[m_id] = this;
    }
    m_thread = std::thread([this] { run(); });
}

Connection::~Connection()
{
    shutDown();
}

void Connection::shutDown()
{
    // Makes a second call harmless, such as that of the destructor after an explicit one. It must
    // not be called from the callbacks that run() makes, because a thread can't join itself.
    if (!m_thread.joinable())
        return;
    {
        const std::lock_guard lock(livingMutex);
        // Comes first: it waits for a callback in progress, and later ones no longer find the
        // object.
        living().erase(m_id);
    }
    {
        const std::lock_guard lock(m_mutex);
        m_stop = true;
    }
    m_wake.notify_all();
    m_thread.join();
    // Declared before the lock and so destroyed after it: the mutex is already free when this hold
    // on the session ends.
    SessionPtr last;
    const std::lock_guard lock(m_mutex);
    last.swap(m_session);
}

void Connection::configure(const ConnectionSettings& settings)
{
    setBoosterCheckTimer(settings.servers.size() > 1);
    {
        const std::lock_guard lock(m_mutex);
        // Settings that come without a CA keep the one known so far.
        const QByteArray oldCa = m_settings.ca;
        const bool changed = settings.needsNewConnection(m_settings);
        m_settings = settings;
        if (m_settings.ca.isEmpty())
            m_settings.ca = oldCa;
        if (!changed)
            return;
        m_settingsChanged = true;
        // Starts the clock for the warning about a long outage when there has been no session yet.
        // One that is already running isn't set back by further changes.
        if (!m_session && m_outageIsLongAt == Clock::time_point::max()) {
            m_outageIsLongAt = Clock::now() + m_intervals.longOutage;
            showConnected(false);
        }
    }
    logMessage(kLogInfo, "[%1] Configuration changed", "configureClientConnection");
    m_wake.notify_all();
}

void Connection::setBoosterCheckTimer(bool on)
{
    const std::lock_guard lock(m_mutex);
    if (on)
        logMessage(kLogDebug, "[%1] Start timer for booster connection check", __func__);
    else if (m_boosterCheckAt != Clock::time_point::max())
        logMessage(kLogDebug, "[%1] Stop timer for booster connection check", __func__);
    // The largest time point means that the timer is off, as for the other times that run()
    // compares. Switching it on again starts a full period.
    m_boosterCheckAt = on ? Clock::now() + m_intervals.boosterCheck : Clock::time_point::max();
}

SessionPtr Connection::session() const
{
    const std::lock_guard lock(m_mutex);
    // The caller shares the session, so it stays usable for him even if run() drops it meanwhile.
    return m_session;
}

bool Connection::isConnected() const
{
    const std::lock_guard lock(m_mutex);
    // The library reports a loss before run() has dropped the session; in between, the session
    // exists but doesn't count.
    return m_session && !m_lost;
}

bool Connection::areOthersBack() const
{
    const std::lock_guard lock(m_mutex);
    return Clock::now() >= m_othersBackAt;
}

bool Connection::isAtFirstAttempt() const
{
    const std::lock_guard lock(m_mutex);
    return !m_settings.servers.isEmpty() && !m_hasAttempted && !m_session;
}

void Connection::checkIfStale()
{
    {
        const std::lock_guard lock(m_mutex);
        // Only a wish, since the check waits for an answer of the server and callers such as
        // onError() hold livingMutex.
        m_staleCheckWanted = true;
    }
    m_wake.notify_all();
}

void Connection::retrySoon()
{
    {
        const std::lock_guard lock(m_mutex);
        m_retryWanted = true;
    }
    m_wake.notify_all();
}

void Connection::run()
{
    nameThisThread("nats");
    auto nextRetry = Clock::now() + m_intervals.subscriptionRetry;
    std::unique_lock lock(m_mutex);
    while (!m_stop) {
        const auto now = Clock::now();
        // One piece of work a round, without the lock; then look again.
        std::function<void()> work;
        // The order is a priority: new settings come before a loss, and both before checks and
        // retries. Flags are cleared only in the branch that is taken, so the others keep their
        // wish for a later round.
        if (std::exchange(m_settingsChanged, false)) {
            work = [this] {
                connectAnew();
                const std::lock_guard attempted(m_mutex);
                m_hasAttempted = true;
            };
        } else if (std::exchange(m_lost, false)) {
            work = [this] {
                drop();
                scheduleRetry();
            };
        } else if (now >= m_outageIsLongAt) {
            // Switched off here, so that one outage is warned about once.
            m_outageIsLongAt = Clock::time_point::max();
            work = [this] {
                logMessage(kLogWarn, "[NATS] The message bus hasn't been reached for %1 s: %2",
                           m_intervals.longOutage.count() / 1000, m_lastProblem);
            };
        } else if (std::exchange(m_staleCheckWanted, false)) {
            work = [this] { dropIfStale(); };
        } else if (now >= m_retryAt) {
            work = [this] {
                refreshRevocationsAfterTlsError();
                logMessage(kLogInfo, "[NATS] Trying to connect again");
                connectAnew();
            };
        } else if (now >= m_boosterCheckAt) {
            m_boosterCheckAt = now + m_intervals.boosterCheck;
            work = [this] { ensureConnectionToBoosterIfAvailable(); };
        } else if (std::exchange(m_retryWanted, false) || now >= nextRetry) {
            nextRetry = now + m_intervals.subscriptionRetry;
            // Without a session nobody needs it, and its owner may not have been made entirely yet.
            work = [this] {
                if (const SessionPtr current = session()) {
                    m_callbacks.retry();
                    current->freeEnded();
                }
            };
        }
        if (work) {
            // The work takes m_mutex itself, and may wait for the network or call the owner, while
            // other threads need the mutex to leave their wishes.
            lock.unlock();
            work();
            lock.lock();
        } else {
            // Flags are tested and the wait begins under one lock, so a wish can't slip in between
            // unnoticed. Any wake-up, also one without a cause, just leads to another round.
            m_wake.wait_until(lock, std::min({nextRetry, m_boosterCheckAt, m_retryAt,
                                              m_outageIsLongAt, now + 1h}));
        }
    }
}

// The server's certificate may have been judged by an old revocation list.
void Connection::refreshRevocationsAfterTlsError()
{
    if (!m_lastWasTlsError || caForClients().isEmpty() ||
        Clock::now() - m_lastRevocationRefresh < kRevocationRefreshPeriod)
        return;
    m_lastRevocationRefresh = Clock::now();
    logMessage(kLogInfo, "[NATS] Previous connection failed with an SSL error - refreshing the CRL "
                         "before retrying");
    updateRevokedSerialNumbersAndCheckCA();
}

void Connection::connectAnew()
{
    // The planned time must be cleared first, because scheduleRetry() does nothing while one is
    // set.
    m_retryAt = Clock::time_point::max();
    m_errors = 0;
    ConnectionSettings settings;
    {
        const std::lock_guard lock(m_mutex);
        settings = m_settings;
    }
    // An existing session stays in use during the attempt, and also after it fails; only install()
    // replaces it.
    const Attempt result = attempt(settings, m_intervals.connect);
    m_lastWasTlsError = result.hadTlsError;
    if (result.session) {
        install(result.session);
        return;
    }
    m_lastProblem = result.reason;
    // A server that is away comes back; one that refuses us, or that we refuse, waits for somebody.
    const bool isAway = result.status == NATS_NO_SERVER || result.status == NATS_TIMEOUT;
    logMessage(isAway && !result.hadTlsError ? kLogInfo : kLogWarn,
               "[%1] Not yet connected to NATS - connect status: %2; reason: %3",
               "applyConnectAttempt", natsText(result.status), result.reason);
    scheduleRetry();
}

void Connection::ensureConnectionToBoosterIfAvailable()
{
    ConnectionSettings settings;
    {
        const std::lock_guard lock(m_mutex);
        settings = m_settings;
    }
    const SessionPtr current = session();
    logMessage(kLogDebug, "[%1] Check NATS connection with Booster", __func__);
    if (settings.servers.size() < 2 || !current)
        return;
    // The last entry is the server itself and those before it are boosters. Taking it off the copy
    // makes attempt() try the boosters only, and a session with another address needs no change.
    const QString server = withoutScheme(settings.servers.takeLast());
    if (withoutScheme(QString::fromStdString(current->serverUrl())) != server)
        return;
    logMessage(kLogInfo,
               "[%1] NATS connection established to the server but there are boosters configured",
               __func__);
    const Attempt result = attempt(settings, m_intervals.connectToBooster);
    // The session with the server is given up only once a booster has accepted us, so a failed
    // check costs no interruption.
    if (result.session) {
        m_errors = 0;
        install(result.session);
    } else {
        logMessage(
            kLogInfo,
            "[%1] No booster reachable, keeping the current NATS connection - connect status: "
            "%2; reason: %3",
            "connectToBoosterIfReachable", natsText(result.status), result.reason);
    }
}

bool Connection::isAnswering(const Session& session) const
{
    // The flush makes a round trip to the server. Even when it succeeds, three counted errors
    // since the last connecting are taken as a sign of a stale connection.
    const natsStatus flushed =
        natsConnection_FlushTimeout(session.connection(), m_intervals.staleFlush.count());
    return flushed == NATS_OK && m_errors < kStaleErrors;
}

void Connection::dropIfStale()
{
    const SessionPtr current = session();
    if (!current || isAnswering(*current))
        return;
    logMessage(kLogWarn, "[%1] NATS detected a stale connection (with error count %2)...",
               "checkStaleConnection", m_errors.load());
    drop();
    scheduleRetry();
}

// One server after the other: given all of them, the library would wait for ever for one that
// accepts and then says nothing, and never come to the next.
Connection::Attempt Connection::attempt(const ConnectionSettings& settings,
                                        std::chrono::milliseconds timeout)
{
    const ConnectionListener listener{onError, onClosed, onStatus, reinterpret_cast<void*>(m_id)};
    // Lets an attempt end early on shutdown or when newer settings have made it pointless. It
    // takes m_mutex, so attempt() must be called without it.
    const auto isUnwanted = [this] {
        const std::lock_guard lock(m_mutex);
        return m_stop || m_settingsChanged;
    };
    Attempt result;
    for (const QString& server : settings.servers) {
        // Assigns only the base part, so hadTlsError keeps what earlier servers caused. With a TLS
        // error at the first and a timeout at the second, the status is the timeout, but the flag
        // is still set.
        static_cast<ConnectResult&>(result) =
            connectTo(server, settings, timeout, m_intervals.drain, listener, isUnwanted);
        result.hadTlsError = result.hadTlsError || result.status == NATS_SSL_ERROR;
        if (result.session || isUnwanted())
            break;
    }
    return result;
}

SessionPtr Connection::setNatsConnection(SessionPtr session)
{
    logMessage(kLogDebug, "[MessagingController::%1] Settings the NATS connection", __func__);
    showConnected(session != nullptr);
    const std::lock_guard lock(m_mutex);
    const auto now = Clock::now();
    if (session)
        m_outageIsLongAt = Clock::time_point::max();
    else if (m_session)
        m_outageIsLongAt = now + m_intervals.longOutage;
    if (!session)
        m_droppedAt = now;
    else if (!m_session && m_droppedAt != Clock::time_point())
        m_othersBackAt = now + std::min<Clock::duration>(now - m_droppedAt, kLongestReturn);
    m_lost = false;
    // The old session is handed to the caller, so that its end doesn't happen under the mutex.
    return std::exchange(m_session, std::move(session));
}

void Connection::install(const SessionPtr& session)
{
    // Held to the end of the function, so the owner hears of the new session before this hold on
    // the old one is released.
    const SessionPtr old = setNatsConnection(session);
    // Lost already, before anybody could tell whose connection it was.
    if (!session->isConnected())
        onStatus(session->connection(), reinterpret_cast<void*>(m_id));
    m_retryAt = Clock::time_point::max();
    m_retryDelay = m_intervals.firstRetry;
    m_connectedAt = Clock::now();
    logMessage(kLogInfo, "[%1] Successfully connected to NATS: %2", "applyConnectAttempt",
               session->serverUrl());
    m_callbacks.connected(session);
}

void Connection::drop()
{
    const SessionPtr old = setNatsConnection(nullptr);
    if (!old)
        return;
    // Where the bus refuses what we want there, connections break one after the other: at an even
    // pace, a whole fleet would do nothing but shake hands with it.
    if (Clock::now() - m_connectedAt > kShortLife)
        m_pauseAfterLoss.reset();
    // Replaces the short first pause that install() had set. Only a connection that lasted longer
    // than kShortLife starts the series of pauses again.
    m_retryDelay = m_pauseAfterLoss.next();
    m_callbacks.disconnected();
}

void Connection::scheduleRetry()
{
    if (m_retryAt != Clock::time_point::max())
        return;
    // Up to a quarter more, so that the devices of a fleet don't come back all at once.
    const auto jitter =
        std::uniform_int_distribution<qint64>(0, m_retryDelay.count() / 4)(m_random);
    const auto delay = m_retryDelay + std::chrono::milliseconds(jitter);
    logMessage(kLogInfo, "[NATS] Not connected. Will retry in %1", fillText("%1ms", delay.count()));
    m_retryAt = Clock::now() + delay;
    // Doubles up to the limit: with one of 15 s, a pause of 8 s is followed by 15 s, not 16 s.
    m_retryDelay = std::min(m_retryDelay * 2, m_intervals.longestRetry);
}

void Connection::withLiving(void* id, const std::function<void(Connection&)>& action)
{
    // The end of a connection waits for a callback in progress.
    const std::lock_guard lock(livingMutex);
    const auto found = living().find(reinterpret_cast<quintptr>(id));
    if (found != living().end())
        action(*found->second);
}

void Connection::onClosed(natsConnection* connection, void* id)
{
    const char* lastError = nullptr;
    natsConnection_GetLastError(connection, &lastError);
    withLiving(id, [&](Connection& self) {
        logMessage(kLogInfo, "[NATS] connection closed - %1, %2",
                   QString::asprintf("%p", connection), QString::asprintf("%p", &self));
        const SessionPtr current = self.session();
        // The end of a connection that has been replaced is expected; only that of the current one
        // deserves a warning.
        if (current && current->connection() == connection)
            logMessage(kLogWarn, "[NATS] Connection Closed - Last Error: %1",
                       lastError ? lastError : "");
    });
    // Called after withLiving() has returned, because it takes livingMutex again.
    onStatus(connection, id);
}

void Connection::onStatus(natsConnection* connection, void* id)
{
    if (natsConnection_Status(connection) == NATS_CONN_STATUS_CONNECTED)
        return;
    withLiving(id, [connection](Connection& self) {
        {
            const std::lock_guard lock(self.m_mutex);
            // A late report about an earlier connection must not mark its successor as lost. For a
            // connection that isn't installed yet, install() repeats the call.
            if (!self.m_session || self.m_session->connection() != connection)
                return;
            self.m_lost = true;
        }
        self.m_wake.notify_all();
    });
}

void Connection::onError(natsConnection* connection, natsSubscription* subscription,
                         natsStatus status, void* id)
{
    static LogThrottle throttle; // who sends too much causes errors, too
    const QString address = localAddress(connection);
    withLiving(id, [&](Connection& self) {
        const SessionPtr current = self.session();
        const bool isCurrent = current && current->connection() == connection;
        const auto name = isCurrent ? current->nameOf(subscription) : Session::SubscriptionName();
        // Whoever floods us proves that the connection works, and mustn't cost the others theirs.
        const bool isFlood = status == NATS_SLOW_CONSUMER;
        // Nor must who takes away or disturbs a consumer of ours, as any device can.
        const bool isOfConsumer = status == NATS_MISSED_HEARTBEAT || status == NATS_MISMATCH;
        // Errors of a consumer aren't counted but still lead to a check below, so they end the
        // connection only if it doesn't answer or has collected enough other errors. A flood does
        // neither.
        const int count = isFlood || isOfConsumer ? self.m_errors.load() : ++self.m_errors;
        throttle.log(kLogWarn,
                     "[NATS] Error #%1 on connection %2 subscription %3 - %4: %5 (current conn %6)",
                     count, address, name.subject, name.id, natsText(status), isCurrent);
        if (!isFlood)
            self.checkIfStale();
    });
}

} // namespace msg::nats
