/*
 * Holds one run back with a semaphore while 20 more ask for the same name, and expects a single
 * further run to serve them all, with other work still getting a thread.
 */
#include "adminserver/admin_threads.h"
#include "support/wait_for.h"

#include <gtest/gtest.h>

#include <atomic>
#include <semaphore>

TEST(AdminThreads, RunOnceForAllWhoAsk)
{
    std::atomic<int> begun{0};
    std::atomic<int> running{0};
    std::atomic<bool> overlap{false};
    std::counting_semaphore<> mayEnd{0};
    const auto ask = [&] {
        admin_threads::runOnceInBackground("work", [&] {
            overlap = overlap || ++running > 1;
            ++begun;
            mayEnd.acquire();
            --running;
            // A run that throws must not keep the next from starting.
            throw std::runtime_error("also when it fails");
        });
    };
    ask();
    ASSERT_TRUE(waitFor([&] { return begun == 1; }));
    for (int i = 0; i < 20; ++i) // more than there are threads
        ask();
    std::atomic<bool> hasOtherRun{false};
    admin_threads::runInBackground([&] { hasOtherRun = true; });
    EXPECT_TRUE(waitFor([&] { return hasOtherRun.load(); }));
    EXPECT_EQ(begun, 1);

    mayEnd.release(10);
    EXPECT_TRUE(waitFor([&] { return begun == 2 && admin_threads::haveEnded(); }));
    EXPECT_FALSE(overlap);
    ask();
    // The runs use this test's locals by reference, so they must have ended before it returns.
    EXPECT_TRUE(waitFor([&] { return begun == 3 && admin_threads::haveEnded(); }));
}
