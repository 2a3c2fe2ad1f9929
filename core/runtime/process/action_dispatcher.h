// Runs small pieces of work on a fixed set of threads and keeps those in order that belong
// together.
#pragma once

#include <QThread>

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

using Action = std::function<void()>;

namespace ZT {

// Actions of one key run one after the other, in the order of their dispatch; those of different
// keys may run at the same time. Any thread may dispatch, an action too.
//
// The destructor waits for the actions that are running; those still queued are dropped.
class ActionDispatcher {
public:
    class Executor : public QThread {
    public:
        explicit Executor(const QString& name);
        ~Executor() override;

        void enqueue(Action action);

    protected:
        void run() override;

    private:
        std::mutex m_mutex;
        std::deque<Action> m_queue;
        std::condition_variable m_wakeUp;
    };

    // The threads are named "name[0]", "name[1]" …; there is at least one.
    ActionDispatcher(const char* name, int executorCount);

    void dispatch(quint64 key, Action action);
    // Whether all that this key was given before has ended within that time.
    bool waitForEarlier(quint64 key, std::chrono::milliseconds longest);

private:
    std::vector<std::unique_ptr<Executor>> m_executors;
};

} // namespace ZT
