#include "runtime/process/action_dispatcher.h"

#include "runtime/log.h"

#include <algorithm>
#include <exception>
#include <future>
#include <utility>

namespace {

void runAction(const Action& action)
{
    try {
        action();
    } catch (const std::exception& error) {
        logMessage(kLogFatal, "Exception propagated out to ActionDispatcher loop: what=%1",
                   error.what());
    }
}

} // namespace

ZT::ActionDispatcher::Executor::Executor(const QString& name)
{
    setObjectName(name);
    start();
}

ZT::ActionDispatcher::Executor::~Executor()
{
    {
        // Under the mutex, or the thread could miss it between its last look and its sleep.
        std::unique_lock lock(m_mutex);
        requestInterruption();
        m_wakeUp.notify_all();
    }
    wait();
    // The thread sanitizer can't see Qt's way of waiting for a thread's end; this it sees.
    const std::lock_guard ended(m_mutex);
}

void ZT::ActionDispatcher::Executor::enqueue(Action action)
{
    std::unique_lock lock(m_mutex);
    m_queue.push_back(std::move(action));
    if (m_queue.size() == 1)
        m_wakeUp.notify_one();
}

void ZT::ActionDispatcher::Executor::run()
{
    std::unique_lock lock(m_mutex);
    while (!isInterruptionRequested()) {
        if (m_queue.empty()) {
            m_wakeUp.wait(lock);
            continue;
        }
        Action action = std::move(m_queue.front());
        m_queue.pop_front();
        lock.unlock();
        runAction(action);
        action = nullptr; // what it holds may call back when it goes
        lock.lock();
    }
}

ZT::ActionDispatcher::ActionDispatcher(const char* name, int executorCount)
{
    for (int i = 0; i < std::max(executorCount, 1); ++i)
        m_executors.push_back(std::make_unique<Executor>(fillText("%1[%2]", name, i)));
}

void ZT::ActionDispatcher::dispatch(quint64 key, Action action)
{
    m_executors[key % m_executors.size()]->enqueue(std::move(action));
}

bool ZT::ActionDispatcher::waitForEarlier(quint64 key, std::chrono::milliseconds longest)
{
    const auto end = std::make_shared<std::promise<void>>(); // the action may outlast the wait
    dispatch(key, [end] { end->set_value(); });
    return end->get_future().wait_for(longest) == std::future_status::ready;
}
