// Worker threads that are started and stopped together.
#pragma once

#include <QList>
#include <QMutex>
#include <QThread>
#include <QWaitCondition>

// The threads stay their makers'. They look for an interruption request under `mutex` and sleep on
// `wakeUp` with it. Used by the thread that owns the group.
struct ThreadGroup {
    QList<QThread*> threads;
    QMutex mutex;
    QWaitCondition wakeUp;

    void startAll();
    // Gives each thread a second to end; one that doesn't is left running.
    void stopAll();
};
