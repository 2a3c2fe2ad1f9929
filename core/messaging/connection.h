// Keeps one connection to the message bus alive, whatever happens to the server.
//
// A thread of its own connects, notices a loss, waits and connects again; nobody else ever waits
// for the network. Everybody takes the present session, which stays usable until its last holder
// lets it go, also while it is being replaced.
#pragma once

#include "messaging/session.h"
#include "runtime/try_again.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <random>
#include <thread>

namespace msg::nats {

struct Intervals {
    std::chrono::milliseconds connect{20000};
    std::chrono::milliseconds connectToBooster{5000};
    std::chrono::milliseconds firstRetry{2000};
    std::chrono::milliseconds longestRetry{300000};
    std::chrono::milliseconds longestAfterLoss{300000}; // when connections break again and again
    std::chrono::milliseconds staleFlush{3000};
    std::chrono::milliseconds boosterCheck{3600000};
    std::chrono::milliseconds subscriptionRetry{60000};
    std::chrono::milliseconds consumerAckWait{60000};
    std::chrono::milliseconds publishRetry{3000};
    std::chrono::milliseconds drain{1500};
    std::chrono::milliseconds longOutage{60000}; // is worth a warning

    // With what ZTCLD_NATS_CONN_CHECK_INTERVAL_MS, ZTCLD_NATS_RETRY_SUBSCRIPTIONS_INTERVAL_MS and
    // ZTCLD_NATS_CONSUMER_ACK_WAIT_MS say.
    static Intervals fromEnvironment();
};

class Connection {
public:
    struct Callbacks { // called on the connection's thread
        std::function<void(const SessionPtr&)> connected;
        std::function<void()> disconnected;
        std::function<void()> retry; // every `subscriptionRetry`, and after retrySoon()
    };

    Connection(const Intervals& intervals, Callbacks callbacks);
    ~Connection();
    // No callback runs or comes any more when this returns. Key/value readers may hold on to the
    // object.
    void shutDown();

    // Takes effect in the background. Until the new settings have connected, the old connection
    // stays.
    void configure(const ConnectionSettings& settings);

    // Null while there is no connection.
    SessionPtr session() const;
    bool isConnected() const;
    // A restart of the server has cut off those who listen as well, and what is sent before they
    // are back doesn't reach them. They try as often as we do.
    bool areOthersBack() const;
    // Configured, but it isn't known yet whether the server will be reached.
    bool isAtFirstAttempt() const;

    void noteMessage() { m_errors = 0; }            // the connection is alive
    void checkIfStale();                            // in the background
    bool isAnswering(const Session& session) const; // waits for the server, `staleFlush` at most
    void retrySoon();

private:
    using Clock = std::chrono::steady_clock;
    struct Attempt;

    void run();
    void connectAnew();
    void setBoosterCheckTimer(bool on);
    void refreshRevocationsAfterTlsError();
    void ensureConnectionToBoosterIfAvailable();
    void dropIfStale();
    Attempt attempt(const ConnectionSettings& settings, std::chrono::milliseconds timeout);
    SessionPtr setNatsConnection(SessionPtr session); // gives the previous one
    void install(const SessionPtr& session);
    void drop();
    void scheduleRetry();

    static void onClosed(natsConnection* connection, void* id);
    static void onStatus(natsConnection* connection, void* id);
    static void onError(natsConnection* connection, natsSubscription* subscription,
                        natsStatus status, void* id);
    static void withLiving(void* id, const std::function<void(Connection&)>& action);

    const Intervals m_intervals;
    const Callbacks m_callbacks;
    const quintptr m_id; // how the library's callbacks find us, or don't any more

    mutable std::mutex m_mutex; // held for moments only
    std::condition_variable m_wake;
    ConnectionSettings m_settings;
    SessionPtr m_session;
    Clock::time_point m_droppedAt{};
    Clock::time_point m_othersBackAt{};
    Clock::time_point m_boosterCheckAt = Clock::time_point::max(); // never with a single server
    Clock::time_point m_outageIsLongAt = Clock::time_point::max(); // never while connected
    bool m_settingsChanged = false;
    bool m_hasAttempted = false;
    bool m_lost = false;
    bool m_staleCheckWanted = false;
    bool m_retryWanted = false;
    bool m_stop = false;

    std::atomic<int> m_errors{0};

    // Of the connection's thread alone.
    std::chrono::milliseconds m_retryDelay;
    RetryPause m_pauseAfterLoss;
    Clock::time_point m_connectedAt{};
    Clock::time_point m_retryAt = Clock::time_point::max();
    Clock::time_point m_lastRevocationRefresh{};
    bool m_lastWasTlsError = false;
    QString m_lastProblem;
    std::mt19937 m_random{std::random_device{}()};

    std::thread m_thread;
};

} // namespace msg::nats
