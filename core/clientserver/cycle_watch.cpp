/*
 * A thread of its own counts the periods that pass without a call of noteCycle, and logs at the
 * end of each how long that has lasted.
 */
#include "clientserver/cycle_watch.h"

#include "runtime/log.h"
#include "runtime/process/thread_name.h"

#include <condition_variable>
#include <mutex>

CycleWatch::CycleWatch(std::chrono::milliseconds period)
    : m_thread([this, period](const std::stop_token& stop) { run(stop, period); })
{}

void CycleWatch::run(const std::stop_token& stop, std::chrono::milliseconds period)
{
    nameThisThread("cycle watch");
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any wake;
    for (int periods = 0;;) {
        // The predicate stays false, so only the end of the period or a stop request ends this
        // wait.
        wake.wait_for(lock, stop, period, [] { return false; });
        if (stop.stop_requested())
            return;
        // Reads and clears the flag in one step. The third silent period of 30 minutes logs 90.
        periods = m_hasWritten.exchange(false) ? 0 : periods + 1;
        if (periods > 0)
            logMessage(kLogFatal,
                       "What devices report hasn't been written for %1 minutes, and consoles show "
                       "what was before: the database doesn't answer, the model is being updated "
                       "or reverted, or somebody's transaction is still open",
                       std::chrono::duration_cast<std::chrono::minutes>(periods * period).count());
    }
}
