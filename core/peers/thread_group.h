// Worker threads that are started and stopped together.
#pragma once

#include <QList>
#include <QThread>

#include <condition_variable>
#include <mutex>

// The threads stay their makers'. They look for an interruption request under `mutex` and sleep on
// `wakeUp` with it. Used by the thread that owns the group.
struct ThreadGroup {
    QList<QThread*> threads;
    std::mutex mutex;
    std::condition_variable wakeUp;

    void startAll();
    // Gives each thread a second to end; one that doesn't is left running.
    void stopAll();
};
