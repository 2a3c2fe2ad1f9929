#include "messaging/connection.h"

#include "runtime/log.h"
#include "transport/trust/revocation_store.h"

#include <QThread>

#include <unordered_map>

namespace msg::nats {

using namespace std::chrono_literals;

namespace {

constexpr auto kConnectGrace = 5s; // the library's time-out doesn't cover the TLS handshake
constexpr auto kRevocationRefreshPeriod = 30s;
constexpr int kStaleErrors = 3;
constexpr auto kReaderGrace = 100ms; // the library's reader is done with what it had read
constexpr int64_t kFreeTimeoutMs = 2000;
constexpr int64_t kWriteDeadlineMs = 5000;

std::atomic<int> closingSessions{0};

// Connections that still exist: the library's callbacks arrive on its own threads, also after an
// end.
std::mutex livingMutex;
std::unordered_map<quintptr, Connection*>& living()
{
    static auto* const connections = new std::unordered_map<quintptr, Connection*>;
    return *connections;
}

std::chrono::milliseconds fromEnvironment(const char* name, std::chrono::milliseconds value,
                                          const char* message = nullptr)
{
    bool isNumber = false;
    const int ms = qEnvironmentVariableIntValue(name, &isNumber);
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
    free(ip);
    return address;
}

QString withoutScheme(const QString& url)
{
    return url.section(QLatin1String("://"), -1);
}

void drainAndDestroy(natsConnection* connection, std::chrono::milliseconds drain,
                     const std::vector<natsSubscription*>& ended)
{
    if (!natsConnection_IsClosed(connection)) {
        const natsStatus status = natsConnection_DrainTimeout(connection, drain.count());
        if (status != NATS_OK)
            logMessage(kLogFatal, "[NATS] failed to drain the connection: %1", natsText(status));
        logMessage(kLogInfo, "[NATS] waiting for the connection to drain and close...");
        for (auto waited = 0ms; waited < drain + 500ms && !natsConnection_IsClosed(connection);
             waited += 50ms)
            std::this_thread::sleep_for(50ms);
    }
    logMessage(kLogInfo, "[NATS] destroying the connection.");
    natsConnection_Close(connection);
    if (!ended.empty())
        std::this_thread::sleep_for(kReaderGrace);
    for (natsSubscription* subscription : ended)
        natsSubscription_Destroy(subscription);
    natsConnection_Destroy(connection);
}

} // namespace

bool ConnectionSettings::needsNewConnection(const ConnectionSettings& other) const
{
    return servers != other.servers || name != other.name ||
           expectedHostName != other.expectedHostName ||
           certificateChain != other.certificateChain || privateKey != other.privateKey;
}

Intervals Intervals::fromEnvironment()
{
    Intervals i;
    i.boosterCheck = nats::fromEnvironment("ZTCLD_NATS_CONN_CHECK_INTERVAL_MS", i.boosterCheck);
    i.subscriptionRetry =
        nats::fromEnvironment("ZTCLD_NATS_RETRY_SUBSCRIPTIONS_INTERVAL_MS", i.subscriptionRetry,
                              "[NATS] Failed subscription attempts will be retried at every %1 ms");
    i.consumerAckWait = nats::fromEnvironment(
        "ZTCLD_NATS_CONSUMER_ACK_WAIT_MS", i.consumerAckWait,
        "[NATS] Messages will be re-delivered after %1 ms if no ack is received");
    return i;
}

Session::Session(natsConnection* connection, std::chrono::milliseconds drain)
    : m_connection(connection), m_drain(drain)
{
    jsOptions options;
    jsOptions_Init(&options);
    options.Domain = "server";
    const natsStatus status = natsConnection_JetStream(&m_jetStream, m_connection, &options);
    if (status != NATS_OK)
        logMessage(kLogFatal, "[%1] error initiating JetStream: %2", "Session", natsText(status));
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
    free(ip);
}

Session::~Session()
{
    jsCtx_Destroy(m_jetStream);
    // Whoever lets a session go last doesn't wait for its server.
    ++closingSessions;
    std::thread([connection = m_connection, drain = m_drain, ended = std::move(m_ended)] {
        drainAndDestroy(connection, drain, ended);
        --closingSessions;
    }).detach();
}

void Session::end(natsSubscription* subscription)
{
    natsSubscription_Unsubscribe(subscription);
    const std::lock_guard lock(m_mutex);
    m_ended.push_back(subscription);
}

void Session::freeEnded()
{
    std::vector<natsSubscription*> ended;
    {
        const std::lock_guard lock(m_mutex);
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
    m_ended.insert(m_ended.end(), ended.begin(), ended.end());
}

void waitForClosingSessions(std::chrono::milliseconds timeout)
{
    for (auto waited = 0ms; waited < timeout && closingSessions > 0; waited += 10ms)
        std::this_thread::sleep_for(10ms);
}

struct Connection::Attempt {
    SessionPtr session; // null when it failed
    natsStatus status = NATS_ERR;
    QString reason;
    bool hadTlsError = false;
};

Connection::Connection(const Intervals& intervals, Callbacks callbacks)
    : m_intervals(intervals), m_callbacks(std::move(callbacks)), m_id([] {
          static std::atomic<quintptr> last{0};
          return ++last;
      }()),
      m_retryDelay(intervals.firstRetry)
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
    if (!m_thread.joinable())
        return;
    {
        const std::lock_guard lock(livingMutex);
        living().erase(m_id);
    }
    {
        const std::lock_guard lock(m_mutex);
        m_stop = true;
    }
    m_wake.notify_all();
    m_thread.join();
    SessionPtr last;
    const std::lock_guard lock(m_mutex);
    last.swap(m_session);
}

void Connection::configure(const ConnectionSettings& settings)
{
    {
        const std::lock_guard lock(m_mutex);
        const QByteArray oldCa = m_settings.ca;
        const bool changed = settings.needsNewConnection(m_settings);
        m_settings = settings;
        if (m_settings.ca.isEmpty())
            m_settings.ca = oldCa;
        if (!changed)
            return;
        m_settingsChanged = true;
    }
    logMessage(kLogInfo, "[%1] Configuration changed", "configureClientConnection");
    m_wake.notify_all();
}

SessionPtr Connection::session() const
{
    const std::lock_guard lock(m_mutex);
    return m_session;
}

bool Connection::isConnected() const
{
    const std::lock_guard lock(m_mutex);
    return m_session && !m_lost;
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
    QThread::currentThread()->setObjectName(QStringLiteral("nats"));
    auto nextRetry = Clock::now() + m_intervals.subscriptionRetry;
    auto nextBoosterCheck = Clock::now() + m_intervals.boosterCheck;
    std::unique_lock lock(m_mutex);
    while (!m_stop) {
        const auto now = Clock::now();
        // One piece of work a round, without the lock; then look again.
        std::function<void()> work;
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
        } else if (std::exchange(m_staleCheckWanted, false)) {
            work = [this] { dropIfStale(); };
        } else if (now >= m_retryAt) {
            work = [this] {
                logMessage(kLogInfo, "[NATS] Trying to connect again");
                connectAnew();
            };
        } else if (now >= nextBoosterCheck) {
            nextBoosterCheck = now + m_intervals.boosterCheck;
            work = [this] { moveToBooster(); };
        } else if (std::exchange(m_retryWanted, false) || now >= nextRetry) {
            nextRetry = now + m_intervals.subscriptionRetry;
            work = [this] {
                m_callbacks.retry();
                if (const SessionPtr current = session())
                    current->freeEnded();
            };
        }
        if (work) {
            lock.unlock();
            work();
            lock.lock();
        } else {
            m_wake.wait_until(lock, std::min({nextRetry, nextBoosterCheck, m_retryAt, now + 1h}));
        }
    }
}

void Connection::connectAnew()
{
    m_retryAt = Clock::time_point::max();
    m_errors = 0;
    // The server's certificate may have been judged by an old revocation list.
    if (m_lastWasTlsError && Clock::now() - m_lastRevocationRefresh >= kRevocationRefreshPeriod) {
        m_lastRevocationRefresh = Clock::now();
        logMessage(kLogInfo,
                   "[NATS] Previous connection failed with an SSL error - refreshing the CRL "
                   "before retrying");
        updateRevokedSerialNumbersAndCheckCA();
    }
    ConnectionSettings settings;
    {
        const std::lock_guard lock(m_mutex);
        settings = m_settings;
    }
    const Attempt result = attempt(settings, m_intervals.connect);
    m_lastWasTlsError = result.hadTlsError;
    if (result.session) {
        install(result.session);
        return;
    }
    logMessage(kLogInfo, "[%1] Not yet connected to NATS - connect status: %2; reason: %3",
               "applyConnectAttempt", natsText(result.status), result.reason);
    scheduleRetry();
}

void Connection::moveToBooster()
{
    ConnectionSettings settings;
    {
        const std::lock_guard lock(m_mutex);
        settings = m_settings;
    }
    const SessionPtr current = session();
    if (settings.servers.size() < 2 || !current)
        return;
    logMessage(kLogDebug, "[%1] Check NATS connection with Booster",
               "ensureConnectionToBoosterIfAvailable");
    const QString server = withoutScheme(settings.servers.takeLast());
    if (withoutScheme(QString::fromStdString(current->serverUrl())) != server)
        return;
    logMessage(kLogInfo,
               "[%1] NATS connection established to the server but there are boosters configured",
               "ensureConnectionToBoosterIfAvailable");
    const Attempt result = attempt(settings, m_intervals.connectToBooster);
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

// One server after the other: in one call the library would wait for ever for a server that accepts
// and then says nothing, and never come to the next.
Connection::Attempt Connection::attempt(const ConnectionSettings& settings,
                                        std::chrono::milliseconds timeout)
{
    Attempt result;
    for (const QString& server : settings.servers) {
        const bool hadTlsError = result.hadTlsError;
        result = attemptOne(settings, server, timeout);
        result.hadTlsError = hadTlsError || result.status == NATS_SSL_ERROR;
        const std::lock_guard lock(m_mutex);
        if (result.session || m_stop || m_settingsChanged)
            break;
    }
    return result;
}

Connection::Attempt Connection::attemptOne(const ConnectionSettings& settings,
                                           const QString& server, std::chrono::milliseconds timeout)
{
    NatsOptions options = createOptions(settings, server, timeout);
    if (!options)
        return {nullptr, NATS_INVALID_ARG, QStringLiteral("the options could not be set")};

    // On a thread of its own, for the same reason. An attempt that is given up ends by itself some
    // time.
    struct Shared {
        std::mutex mutex;
        std::condition_variable ended;
        bool isDone = false;
        bool isAbandoned = false;
        natsConnection* connection = nullptr;
        natsStatus status = NATS_TIMEOUT;
        QString reason = QStringLiteral("the server does not answer");
    };
    const auto shared = std::make_shared<Shared>();
    std::thread([shared, options = std::shared_ptr<natsOptions>(std::move(options))] {
        natsConnection* connection = nullptr;
        const natsStatus status = natsConnection_Connect(&connection, options.get());
        const std::lock_guard lock(shared->mutex);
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
    const auto end = Clock::now() + timeout + kConnectGrace;
    while (!shared->isDone && Clock::now() < end) {
        shared->ended.wait_for(lock, 100ms);
        const std::lock_guard own(m_mutex);
        if (m_stop || m_settingsChanged)
            break;
    }
    shared->isAbandoned = !shared->isDone;
    if (!shared->connection)
        return {nullptr, shared->status, shared->reason};
    const auto made = std::make_shared<Session>(shared->connection, m_intervals.drain);
    if (!made->isConnected() || made->serverUrl().empty())
        return {nullptr, NATS_CONNECTION_CLOSED, natsText(NATS_CONNECTION_CLOSED)};
    return {made, NATS_OK, {}};
}

void Connection::install(const SessionPtr& session)
{
    SessionPtr old = session;
    {
        const std::lock_guard lock(m_mutex);
        m_session.swap(old);
        m_lost = false;
    }
    // Lost already, before anybody could tell whose connection it was.
    if (!session->isConnected())
        onStatus(session->connection(), reinterpret_cast<void*>(m_id));
    m_retryAt = Clock::time_point::max();
    m_retryDelay = m_intervals.firstRetry;
    logMessage(kLogInfo, "[%1] Successfully connected to NATS: %2", "applyConnectAttempt",
               session->serverUrl());
    m_callbacks.connected(session);
}

void Connection::drop()
{
    SessionPtr old;
    {
        const std::lock_guard lock(m_mutex);
        m_session.swap(old);
    }
    if (old)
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
        const SessionPtr current = self.session();
        if (current && current->connection() == connection)
            logMessage(kLogWarn, "[NATS] Connection Closed - Last Error: %1",
                       lastError ? lastError : "");
    });
    onStatus(connection, id);
}

void Connection::onStatus(natsConnection* connection, void* id)
{
    if (natsConnection_Status(connection) == NATS_CONN_STATUS_CONNECTED)
        return;
    withLiving(id, [connection](Connection& self) {
        {
            const std::lock_guard lock(self.m_mutex);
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
    const QString address = localAddress(connection);
    withLiving(id, [&](Connection& self) {
        const SessionPtr current = self.session();
        const int count = ++self.m_errors;
        logMessage(kLogWarn,
                   "[NATS] Error #%1 on connection %2 subscription %3 - %4: %5 (current conn %6)",
                   count, address, subscription ? natsSubscription_GetSubject(subscription) : "",
                   subscription ? natsSubscription_GetID(subscription) : 0, natsText(status),
                   current && current->connection() == connection);
        self.checkIfStale();
    });
}

NatsOptions Connection::createOptions(const ConnectionSettings& settings, const QString& server,
                                      std::chrono::milliseconds timeout)
{
    natsOptions* created = nullptr;
    if (const natsStatus status = natsOptions_Create(&created); status != NATS_OK) {
        logMessage(kLogFatal, "[%1] Error creating NATS Options: %2", "createOptions",
                   natsText(status));
        return nullptr;
    }
    NatsOptions options(created);
    void* const id = reinterpret_cast<void*>(m_id);
    const QByteArray trusted = settings.ca + validCrlsPem();

    // Without the required ones a connection would reach a server that nobody has verified.
    const struct {
        const char* failure;
        bool required;
        natsStatus status;
    } steps[] = {
        {"Error setting Error Handler", false, natsOptions_SetErrorHandler(created, onError, id)},
        {"Error setting Closed Handler", false, natsOptions_SetClosedCB(created, onClosed, id)},
        {"Error setting Disconnected Handler", false,
         natsOptions_SetDisconnectedCB(created, onStatus, id)},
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
#ifdef ZEPHTOR_NATS_TLS_HANDSHAKE_FIRST
        {"natsOptions_TLSHandshakeFirst failed", true, natsOptions_TLSHandshakeFirst(created)},
#endif
        {"natsOptions_SetMaxPingsOut set failed", false, natsOptions_SetMaxPingsOut(created, 5)},
        {"natsOptions_SetPingInterval set failed", false,
         natsOptions_SetPingInterval(created, 20000)},
        {"natsOptions_SetTimeout set failed", false,
         natsOptions_SetTimeout(created, timeout.count())},
        {"natsOptions_SetWriteDeadline failed", false,
         natsOptions_SetWriteDeadline(created, kWriteDeadlineMs)},
        {"natsOptions_SetCertificatesChain failed", false,
         natsOptions_SetCertificatesChain(created, settings.certificateChain.constData(),
                                          settings.privateKey.constData())},
    };
    bool usable = true;
    for (const auto& step : steps) {
        if (step.status == NATS_OK)
            continue;
        logMessage(kLogFatal, "[%1] %2: %3", "createOptions", step.failure, natsText(step.status));
        usable = usable && !step.required;
    }
    return usable ? std::move(options) : nullptr;
}

} // namespace msg::nats
