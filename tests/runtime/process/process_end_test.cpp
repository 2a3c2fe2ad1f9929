/*
 * Checks how long a process that is asked to end waits for unfinished work, and with which exit
 * code it goes. Each case runs in a child that announces some work, lasts for a given time and
 * then ends in order, unless its time limit ends it first with kGaveUpExitCode.
 */
#include "runtime/process/process_end.h"

#include "runtime/log.h"
#include "runtime/quit_flag.h"

#include <gtest/gtest.h>

#include <thread>

using namespace std::chrono_literals;

namespace {

// Asked to end, with work that takes so long.
void endWith(UnfinishedWork::Kind kind, std::chrono::milliseconds duration,
             std::chrono::seconds idle = 0s, void (*ask)() = requestTermination)
{
    setupLogging({}, kLogInfo, false, "TAG");
    limitEndOfProcess([] {}, {.usual = 1s, .whileWriting = 3s, .mayStopAnywhere = idle > 0s});
    ask();
    {
        // The work counts as unfinished until the end of this block, so the sleep inside it stands
        // for its duration.
        const UnfinishedWork work("the letter to Kim", kind);
        std::this_thread::sleep_for(duration);
    }
    std::this_thread::sleep_for(idle);
    // Leaves at once, so the child runs no destructors or exit handlers.
    _exit(finishProcess(0));
}

} // namespace

TEST(ProcessEnd, ComesInTimeAndNamesWhatWasGivenUp)
{
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const testing::ExitedWithCode inOrder(0), gaveUp(kGaveUpExitCode);
    EXPECT_EXIT(endWith(UnfinishedWork::Usual, 0s), inOrder, "");
    EXPECT_EXIT(endWith(UnfinishedWork::Usual, 1h), gaveUp, "Not finished: the letter to Kim");
    // 1.8 seconds lie between the usual limit of 1 second and the 3 seconds for writing, so this
    // shows which limit was applied.
    EXPECT_EXIT(endWith(UnfinishedWork::Writing, 1800ms), inOrder, "");
    EXPECT_EXIT(endWith(UnfinishedWork::Writing, 1h), gaveUp, "Not finished: the letter to Kim");
    // No work is left here and the process may stop anywhere, so it has to end in order without
    // sleeping out the hour.
    EXPECT_EXIT(endWith(UnfinishedWork::Usual, 0s, 3600s), inOrder, "");
    // Nothing is written by a process that quits.
    EXPECT_EXIT(endWith(UnfinishedWork::Writing, 1800ms, 0s, requestQuit), gaveUp, "letter to Kim");
}
