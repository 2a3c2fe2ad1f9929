// For a line that a peer can cause as often as it likes: a few are written in each interval, the
// others only at debug level, and the next one that is written tells how many those were.
//
//     static LogThrottle throttle;
//     throttle.log(kLogFatal, "Request of %1 refused", peer);
#pragma once

#include "runtime/log.h"

#include <chrono>
#include <mutex>
#include <optional>

class LogThrottle {
public:
    // Any thread may call.
    template <typename... Values>
    void log(int level, const char* pattern, const Values&... values)
    {
        const int leftOut = count();
        if (leftOut <= 0)
            logMessage(leftOut == 0 ? level : kLogDebug, pattern, values...);
        else if constexpr (sizeof...(Values) == 0)
            logMessage(level, withCount(QString::fromUtf8(pattern), leftOut));
        else
            logMessage(level, withCount(fillText(pattern, values...), leftOut));
    }

    // The same for a line that goes elsewhere; nothing when it is to be left out.
    std::optional<QString> admit(const QString& text)
    {
        const int leftOut = count();
        if (leftOut < 0)
            return {};
        return leftOut == 0 ? text : withCount(text, leftOut);
    }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::seconds kInterval{10};
    static constexpr int kLinesPerInterval = 10;

    static QString withCount(const QString& text, int leftOut)
    {
        return fillText("%1 (%2 more since the last report)", text, leftOut);
    }

    // How many were left out before this line; -1 when it is left out itself.
    int count()
    {
        const std::lock_guard lock(m_mutex);
        if (const Clock::time_point now = Clock::now(); now >= m_intervalEnd) {
            m_intervalEnd = now + kInterval;
            m_written = 0;
        }
        if (m_written == kLinesPerInterval) {
            ++m_leftOut;
            return -1;
        }
        ++m_written;
        return std::exchange(m_leftOut, 0);
    }

    std::mutex m_mutex;
    Clock::time_point m_intervalEnd;
    int m_written = 0;
    int m_leftOut = 0;
};
