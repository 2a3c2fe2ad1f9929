// Tells the log when nothing that devices report has been written to the database for half an hour.
// The main thread can't: it is what waits, for a database that doesn't answer or for somebody's
// open transaction, and meanwhile devices are answered as ever.
#pragma once

#include <atomic>
#include <chrono>
#include <thread>

class CycleWatch {
public:
    explicit CycleWatch(std::chrono::milliseconds period = std::chrono::minutes(30));
    void noteCycle() { m_hasWritten = true; }

private:
    void run(const std::stop_token& stop, std::chrono::milliseconds period);

    std::atomic<bool> m_hasWritten{false};
    std::jthread m_thread; // the last: it uses the other
};
