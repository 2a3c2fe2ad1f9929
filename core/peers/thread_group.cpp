/*
 * Starts the threads, and stops them by request, wake-up and a limited wait.
 */
#include "peers/thread_group.h"

#include <QDeadlineTimer>

void ThreadGroup::startAll()
{
    for (QThread* thread : std::as_const(threads))
        thread->start();
}

void ThreadGroup::stopAll()
{
    {
        // Without the lock, a thread between its check and its sleep would miss the wake-up. It is
        // released before the waiting, since the threads need it to wake.
        const std::lock_guard lock(mutex);
        for (QThread* thread : std::as_const(threads))
            thread->requestInterruption();
        wakeUp.notify_all();
    }
    // Each wait has its own second, so three stuck threads take about three.
    for (QThread* thread : std::as_const(threads))
        thread->wait(QDeadlineTimer(1000, Qt::CoarseTimer));
}
