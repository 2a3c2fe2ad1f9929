// Follows all that lies in a stream of the bus and comes to it, on whatever connection is current.
// Begins again with the oldest message on each new connection, and every hour: what was to be done
// about one may have failed. The stream needn't exist yet.
#pragma once

#include "messaging/connection.h"
#include "messaging/message.h"

#include <condition_variable>
#include <thread>

namespace msg::nats {

class StreamWatch {
public:
    // On a thread of the watch's own. The number is the message's in the stream.
    using Stored = std::function<void(const Session&, const Message&, quint64 number)>;

    StreamWatch(std::shared_ptr<const Connection> connection, const QByteArray& stream,
                const QByteArray& subject, Stored stored);
    ~StreamWatch(); // waits for a callback in progress

private:
    bool pause(std::chrono::milliseconds duration); // false at the end
    void run();
    void follow(const SessionPtr& session);

    const std::shared_ptr<const Connection> m_connection;
    const QByteArray m_stream;
    const QByteArray m_subject;
    const Stored m_stored;
    std::mutex m_mutex;
    std::condition_variable m_wake;
    bool m_stop = false;
    std::thread m_thread; // last: it uses the others
};

} // namespace msg::nats
