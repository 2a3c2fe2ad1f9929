/*
 * Checks in which order and on which thread an ActionDispatcher runs its actions, and that a
 * ThreadGroup can be stopped at any moment after its start. The actions release a semaphore, by
 * which the test knows that they have run before it looks at what they wrote.
 */
#include "runtime/action_dispatcher.h"
#include "runtime/thread_group.h"

#include <QElapsedTimer>
#include <QSemaphore>

#include <gtest/gtest.h>

namespace {

TEST(ActionDispatcher, KeepsTheOrderOfAKey)
{
    constexpr int kActions = 1000;
    QSemaphore done;
    // Needs no mutex: actions with one key run on one thread, and the test reads the list only
    // after it has acquired the semaphore for all of them.
    std::vector<int> order;
    QThread* thread = nullptr;
    QThread* neighbour = nullptr;
    ZT::ActionDispatcher dispatcher("work", 3);
    for (int i = 0; i < kActions; ++i) {
        dispatcher.dispatch(4, [&, i] {
            thread = QThread::currentThread();
            order.push_back(i);
            done.release();
            // Thrown after the release, so failed actions count as well. If an exception ended the
            // thread, 1001 releases would never come.
            if (i % 100 == 0)
                throw std::runtime_error("an action may fail");
        });
    }
    // The thread is the key modulo the number of threads: 4 % 3 and 7 % 3 are both 1, hence
    // "work[1]".
    dispatcher.dispatch(4 + 3, [&] {
        neighbour = QThread::currentThread();
        done.release();
    });
    ASSERT_TRUE(done.tryAcquire(kActions + 1, 20000));
    EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
    EXPECT_EQ(order.size(), size_t(kActions));
    EXPECT_EQ(thread, neighbour);
    EXPECT_EQ(thread->objectName(), "work[1]");
}

TEST(ActionDispatcher, ActionsMayDispatchToTheirOwnThread)
{
    QSemaphore done;
    ZT::ActionDispatcher dispatcher("work", 1);
    // With a single thread, this would hang if the dispatcher held its lock while an action runs.
    dispatcher.dispatch(0, [&] { dispatcher.dispatch(0, [&] { done.release(); }); });
    EXPECT_TRUE(done.tryAcquire(1, 20000));
}

TEST(ActionDispatcher, EndsWithoutStarting)
{
    // Each dispatcher is destroyed at once, perhaps before its threads have got going; many rounds
    // make that moment likely to be hit.
    for (int i = 0; i < 200; ++i)
        ZT::ActionDispatcher("idle", 2);
}

TEST(ThreadGroup, WakesAndWaits)
{
    ThreadGroup group;
    const auto sleepUntilStopped = [&group] {
        QMutexLocker lock(&group.mutex);
        // Tested with the mutex held and before the first wait, so a thread that gets here after
        // it was asked to stop doesn't go to sleep.
        while (!QThread::currentThread()->isInterruptionRequested())
            group.wakeUp.wait(&group.mutex);
    };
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
