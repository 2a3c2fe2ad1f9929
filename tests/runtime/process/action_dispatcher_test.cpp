/*
 * Checks that actions with the same key run in order on one worker thread, and that a group of
 * threads can be stopped while they sleep. The actions report through a semaphore, on which the
 * test waits with a time limit, so a lost action fails the test and doesn't hang it there.
 */
#include "peers/thread_group.h"
#include "runtime/process/action_dispatcher.h"

#include <gtest/gtest.h>

#include <semaphore>

namespace {

constexpr std::chrono::seconds kPatience(20);

TEST(ActionDispatcher, KeepsTheOrderOfAKey)
{
    constexpr int kActions = 1000;
    std::counting_semaphore<> done(0);
    std::vector<int> order;
    QThread* thread = nullptr;
    QThread* neighbour = nullptr;
    // Declared after what the actions use by reference, so it is destroyed first and no late
    // action finds those variables gone.
    ZT::ActionDispatcher dispatcher("work", 3);
    for (int i = 0; i < kActions; ++i) {
        dispatcher.dispatch(4, [&, i] {
            thread = QThread::currentThread();
            // No lock is needed: the actions of a key share one thread, and the test reads the
            // list after it has acquired every release.
            order.push_back(i);
            done.release();
            // Thrown after the release, so a failing action is counted as well. The actions behind
            // it must still run.
            if (i % 100 == 0)
                throw std::runtime_error("an action may fail");
        });
    }
    // With 3 threads the keys 4 and 7 both leave 1, hence the same thread, "work[1]".
    dispatcher.dispatch(4 + 3, [&] {
        neighbour = QThread::currentThread();
        done.release();
    });
    for (int i = 0; i < kActions + 1; ++i)
        ASSERT_TRUE(done.try_acquire_for(kPatience));
    EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
    EXPECT_EQ(order.size(), size_t(kActions));
    EXPECT_EQ(thread, neighbour);
    EXPECT_EQ(thread->objectName(), "work[1]");
}

TEST(ActionDispatcher, ActionsMayDispatchToTheirOwnThread)
{
    std::counting_semaphore<> done(0);
    ZT::ActionDispatcher dispatcher("work", 1);
    // The only worker dispatches to itself. If dispatch() waited for the action to run, this would
    // never end.
    dispatcher.dispatch(0, [&] { dispatcher.dispatch(0, [&] { done.release(); }); });
    EXPECT_TRUE(done.try_acquire_for(kPatience));
}

TEST(ActionDispatcher, EndsWithoutStarting)
{
    // The temporary is destroyed at once, while its threads may still be starting; the repetition
    // gives that overlap many chances to go wrong.
    for (int i = 0; i < 200; ++i)
        ZT::ActionDispatcher("idle", 2);
}

TEST(ThreadGroup, WakesAndWaits)
{
    ThreadGroup group;
    const auto sleepUntilStopped = [&group] {
        std::unique_lock lock(group.mutex);
        // Tested under the mutex before waiting, so a thread that gets here after the request to
        // stop doesn't go to sleep.
        while (!QThread::currentThread()->isInterruptionRequested())
            group.wakeUp.wait(lock);
    };
    // The group gets plain pointers; the threads stay owned here and must have finished before
    // this array is destroyed.
    const std::unique_ptr<QThread> threads[] = {
        std::unique_ptr<QThread>(QThread::create(sleepUntilStopped)),
        std::unique_ptr<QThread>(QThread::create(sleepUntilStopped))};
    for (const auto& thread : threads)
        group.threads.append(thread.get());
    group.startAll();
    group.stopAll();
    for (const auto& thread : threads)
        EXPECT_TRUE(thread->isFinished());
}

} // namespace
