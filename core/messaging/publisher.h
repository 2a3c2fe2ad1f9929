// Sends events in the order in which they were published, on a thread of its own: whoever publishes
// never waits for the server.
#pragma once

#include "messaging/connection.h"
#include "messaging/message.h"
#include "runtime/budget.h"

#include <deque>

namespace msg::nats {

class Publisher {
public:
    Publisher(const Connection& connection, const Intervals& intervals);
    ~Publisher(); // sends what is still queued, for a moment at most

    // A message waits for a connection for up to a minute, is then tried three times, on the one
    // that is current, and dropped with a log line afterwards. It may arrive twice when the
    // connection is replaced meanwhile. The very first attempt to connect is waited for.
    void publish(const Message& message);

private:
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::minutes kLongestWait{1};

    struct Waiting {
        Message message;
        Budget::Share place;
        Clock::time_point dropAt = Clock::now() + kLongestWait;
    };

    void run();
    void send(const Waiting& next);
    // Null when the message has waited long enough, or it is time to end.
    SessionPtr waitForSession(Clock::time_point until);
    bool pause(std::chrono::milliseconds duration); // false when it is time to end

    const Connection& m_connection;
    const std::chrono::milliseconds m_retryPause;
    std::mutex m_mutex;
    std::condition_variable m_wake;
    Budget m_room{256 << 20}; // bytes that wait while the server is slow
    std::deque<Waiting> m_queue;
    bool m_stop = false;
    std::thread m_thread;
};

} // namespace msg::nats
