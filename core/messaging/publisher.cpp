/*
 * Queues messages and sends them one by one from a single thread. publish() reserves room, appends
 * and wakes run(), which takes the oldest message, releases m_mutex and lets send() publish and
 * flush it, so that publishers are not held up by the network. m_mutex guards the queue and
 * m_stop. After a stop, run() goes on with the queue, but begins no further message once
 * kLastWords have passed.
 */
#include "messaging/publisher.h"

#include "runtime/log_throttle.h"
#include "runtime/process/thread_name.h"

namespace msg::nats {

namespace {
// Small messages are charged 2048 bytes, so the 256 MiB of m_room hold at most 131,072 messages.
constexpr qint64 kSmallestShare = 2 << 10;
constexpr int64_t kFlushMs = 100;
constexpr int64_t kBytesPerMs = 500; // a large message gets more time
constexpr auto kLastWords = std::chrono::seconds(2);
constexpr auto kLookAgain = std::chrono::milliseconds(10);
} // namespace

// m_thread is the last member because run() starts at once and uses the others.
Publisher::Publisher(const Connection& connection, const Intervals& intervals)
    : m_connection(connection), m_retryPause(intervals.publishRetry), m_thread([this] { run(); })
{}

Publisher::~Publisher()
{
    {
        const std::lock_guard lock(m_mutex);
        m_stop = true;
    }
    m_wake.notify_all();
    m_thread.join();
}

void Publisher::publish(const Message& message)
{
    Budget::Share place = m_room.take(std::max(message.memorySize(), kSmallestShare));
    if (!place) {
        static LogThrottle throttle;
        throttle.log(kLogFatal, "[%1] Too many messages are waiting, dropping one to subject %2",
                     __func__, message.subject);
        return;
    }
    const std::lock_guard lock(m_mutex);
    m_queue.push_back({message, std::move(place)});
    m_wake.notify_all();
}

void Publisher::run()
{
    nameThisThread("nats-publish");
    auto end = Clock::time_point::max();
    std::unique_lock lock(m_mutex);
    for (;;) {
        m_wake.wait(lock, [this] { return m_stop || !m_queue.empty(); });
        // Only the first pass after the stop sets the deadline; max() means that there is none
        // yet.
        if (m_stop && end == Clock::time_point::max())
            end = Clock::now() + kLastWords;
        if (m_queue.empty() || Clock::now() >= end)
            return;
        if (m_connection.isAtFirstAttempt()) {
            m_wake.wait_for(lock, kLookAgain);
            continue;
        }
        const Waiting next = std::move(m_queue.front());
        m_queue.pop_front();
        lock.unlock();
        send(next);
        lock.lock();
    }
}

bool Publisher::pause(std::chrono::milliseconds duration)
{
    std::unique_lock lock(m_mutex);
    return !m_wake.wait_for(lock, duration, [this] { return m_stop; });
}

// Asks for the session at least once, even when the time has passed or the publisher ends: a late
// message still goes out if there is a connection.
SessionPtr Publisher::waitForSession(Clock::time_point until)
{
    SessionPtr session = m_connection.session();
    while ((!session || !m_connection.areOthersBack()) && Clock::now() < until && pause(kLookAgain))
        session = m_connection.session();
    return session;
}

void Publisher::send(const Waiting& next)
{
    const Message& message = next.message;
    std::weak_ptr<Session> carrier; // what it has taken arrives, unless it ends before
    for (int left = 2; left >= 0; --left) {
        const SessionPtr session = waitForSession(next.dropAt);
        if (!session) {
            logMessage(kLogFatal, "MessagingController::publish: NATS is not connected");
            return;
        }
        natsConnection* const connection = session->connection();
        // If this session has taken the message already, only the flush failed, and publishing
        // again would send it twice. Another session has to get it anew.
        natsStatus status = carrier.lock() == session
                                ? NATS_OK
                                : natsConnection_PublishMsg(connection, message.toNatsMsg().get());
        if (status == NATS_OK) {
            carrier = session;
            // A message of 1,000,000 bytes gets 100 + 1,000,000 / 500 = 2100 ms.
            status = natsConnection_FlushTimeout(connection,
                                                 kFlushMs + message.data.size() / kBytesPerMs);
        }
        if (status == NATS_OK) {
            if (left < 2)
                logMessage(kLogInfo,
                           "[%1] published message to subject %2 (back to normal, state is %3)",
                           "publish", message.subject, natsConnection_Status(connection));
            return;
        }
        if (status == NATS_MAX_PAYLOAD)
            left = 0; // it never gets smaller, and the others wait
        logMessage(
            left ? kLogInfo : kLogFatal,
            "[%1] Error publishing to NATS subject %2: %3 (retries left %4), connection state %5",
            "publish", message.subject, natsText(status), left, natsConnection_Status(connection));
        // While the publisher ends, pause() returns false at once, so a failed message gets no
        // further attempt.
        if (left && !pause(m_retryPause))
            return;
    }
}

} // namespace msg::nats
