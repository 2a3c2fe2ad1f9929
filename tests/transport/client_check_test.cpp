/*
 * Checks how repeated TLS errors of a peer are held back and counted, and that the memory of peers
 * stays bounded. Times are passed in as offsets from the clock's epoch, so an hour passes without
 * waiting.
 */
#include "transport/client_check.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

class SslErrorThrottleTest : public testing::Test {
protected:
    // Whether the error is reported, and after how many that weren't.
    std::pair<bool, int> check(const QString& peer, SslErrorThrottle::Time::duration after)
    {
        const auto [suppressed, report] =
            m_throttle.check(peer, "expired", SslErrorThrottle::Time() + after);
        return {report, suppressed};
    }

    SslErrorThrottle m_throttle;
};

} // namespace

TEST_F(SslErrorThrottleTest, reports_a_peer_once_an_hour)
{
    EXPECT_EQ(check("a", 0min), std::pair(true, 0));
    EXPECT_EQ(check("a", 1min), std::pair(false, 1));
    EXPECT_EQ(check("b", 1min), std::pair(true, 0));
    EXPECT_EQ(check("a", 59min), std::pair(false, 2));
    // The report after a full hour carries the two errors held back since the first one and starts
    // a new count, so the next is 1 again.
    EXPECT_EQ(check("a", 60min), std::pair(true, 2));
    EXPECT_EQ(check("a", 61min), std::pair(false, 1));
}

TEST_F(SslErrorThrottleTest, does_not_grow_with_a_scan)
{
    for (int i = 0; i < 10; ++i)
        check("old" + QString::number(i), 0min);
    for (int i = 0; i < 1015; ++i)
        check(QString::number(i), 30min);
    EXPECT_EQ(m_throttle.size(), 1025u);
    // The ten old entries are now an hour old and go, while those of minute 30 stay: 1025 - 10 + 1
    // = 1016.
    check("next", 60min);
    EXPECT_EQ(m_throttle.size(), 1016u);
    // None of these is old enough to expire, so only a limit on the number of entries can keep the
    // size down.
    for (int i = 0; i < 10'000; ++i)
        check("scan" + QString::number(i), 61min);
    EXPECT_LT(m_throttle.size(), 10'000u);
}
