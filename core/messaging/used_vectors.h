// The initialisation vectors with which requests and their answers were encrypted of late. Whoever
// has captured a request could send it again, and have the answer encrypted so that it gives away
// the request. Any thread may call.
#pragma once

#include <QByteArray>
#include <QHash>
#include <QSet>

#include <chrono>
#include <mutex>

namespace msg {

class UsedVectors {
public:
    // For a request that has been decrypted: false when its certificate has used one of the two
    // within the last minutes, or they are the same.
    [[nodiscard]] bool take(qint64 serial, const QByteArray& request, const QByteArray& reply);

private:
    using Clock = std::chrono::steady_clock;

    struct Generation {
        QSet<size_t> vectors;        // as hashes
        QHash<qint64, int> requests; // by certificate
    };

    std::mutex m_mutex;
    Generation m_newer;
    Generation m_older;
    Clock::time_point m_next;
};

} // namespace msg
