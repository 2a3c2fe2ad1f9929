/*
 * Notes cycles every 20 ms for about 800 ms, four periods of the watch, without a complaint, then
 * stops and awaits two.
 */
#include "clientserver/cycle_watch.h"

#include "support/captured_log.h"
#include "support/wait_for.h"

using namespace std::chrono_literals;

TEST(CycleWatch, TellsOnlyWhenNothingIsWritten)
{
    const CapturedLog log;
    CycleWatch watch(200ms);
    for (int i = 0; i < 40; ++i) {
        watch.noteCycle();
        std::this_thread::sleep_for(20ms);
    }
    EXPECT_EQ(log.count("hasn't been written"), 0);
    EXPECT_TRUE(waitFor([&] { return log.count("hasn't been written") == 2; }));
}
