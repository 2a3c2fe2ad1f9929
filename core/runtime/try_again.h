// "Later", for whatever has failed and can succeed by itself: after two seconds, then after twice
// as long each time, up to a minute.
#pragma once

#include <QTimer>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>

class RetryPause {
public:
    using Duration = std::chrono::milliseconds;

    explicit RetryPause(Duration first = std::chrono::seconds(2),
                        Duration longest = std::chrono::minutes(1))
        : m_first(first), m_longest(longest), m_next(first)
    {}

    Duration next() { return std::exchange(m_next, std::min(m_next * 2, m_longest)); }
    void reset() { m_next = m_first; }

private:
    Duration m_first;
    Duration m_longest;
    Duration m_next;
};

// Does something again, on the thread of `context` and as long as that lives. However often it is
// asked meanwhile, it comes back once. Any thread may call.
//
//     TryAgain m_retry{this, [this] { refresh(); }};
//     if (reply.failed())
//         return m_retry.later();
//     m_retry.reset();
class TryAgain {
public:
    TryAgain(QObject* context, std::function<void()> action)
        : m_context(context), m_action(std::move(action))
    {}

    void later()
    {
        if (m_isPlanned.exchange(true))
            return;
        const std::unique_lock lock(m_mutex);
        QTimer::singleShot(m_pause.next(), m_context, [this] {
            m_isPlanned = false;
            m_action();
        });
    }
    // After a success: the next failure is the first again.
    void reset()
    {
        const std::lock_guard lock(m_mutex);
        m_pause.reset();
    }

private:
    QObject* const m_context;
    const std::function<void()> m_action;
    std::atomic<bool> m_isPlanned{false};
    std::mutex m_mutex;
    RetryPause m_pause;
};
