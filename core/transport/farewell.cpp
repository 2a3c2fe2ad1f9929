#include "transport/farewell.h"

#include "runtime/log.h"
#include "runtime/process/crash_handler.h"
#include "runtime/process/thread_name.h"
#include "transport/ssl_socket.h"

#include <condition_variable>
#include <list>
#include <mutex>
#include <system_error>
#include <thread>

#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

namespace ZT {

namespace {

using Clock = std::chrono::steady_clock;

constexpr int kTalkerMs = 5000;
constexpr int kLongestPauseMs = 500;
constexpr int kReadsAtOnce = 64;
constexpr std::chrono::milliseconds kBetweenRounds(5); // each looks at the whole list

void tellThatItIsTaken(Farewell& farewell)
{
    for (const auto& action : std::exchange(farewell.whenTaken, {}))
        action();
}

// Nothing will be confirmed any more.
bool hasEnded(int descriptor)
{
    tcp_info info = {};
    socklen_t size = sizeof info;
    return ::getsockopt(descriptor, IPPROTO_TCP, TCP_INFO, &info, &size) != 0 ||
           info.tcpi_state == TCP_CLOSE;
}

bool isOver(Farewell& farewell)
{
    const int descriptor = static_cast<int>(farewell.connection.descriptor());
    bool hasClosed = false;
    char ignored[16 * 1024];
    for (int i = 0; i < kReadsAtOnce; ++i) {
        const ssize_t count = ::recv(descriptor, ignored, sizeof ignored, MSG_DONTWAIT);
        if (count > 0) {
            farewell.peerTalks = true;
            continue;
        }
        hasClosed = count == 0;
        break;
    }
    // Devices close as soon as they have read the answer. With our good-bye still unread that is a
    // reset, and overtakes their confirmation; so all that was sent counts as taken.
    if (hasEnded(descriptor)) {
        int unsent = 0;
        if (::ioctl(descriptor, SIOCOUTQNSD, &unsent) == 0 && unsent == 0)
            tellThatItIsTaken(farewell);
        return true;
    }
    const int unsent = unconfirmedBytes(descriptor);
    if (std::exchange(farewell.unsent, unsent) != unsent)
        farewell.sinceProgress.start();
    if (unsent != 0)
        return unsent < 0 || farewell.sinceProgress.hasExpired(socketTimes().slowReader);
    tellThatItIsTaken(farewell);
    return hasClosed || !farewell.peerTalks || farewell.sinceProgress.hasExpired(kTalkerMs);
}

// Looks at all of them by turns, on a thread that the first one starts.
class Lingering {
public:
    void add(Farewell farewell)
    {
        const std::lock_guard lock(m_mutex);
        m_waiting.push_back({std::move(farewell), Clock::now()});
        try {
            if (!m_thread.joinable())
                m_thread = std::thread([this] { run(); });
            m_wake.notify_one();
        } catch (const std::system_error& error) { // the system has no thread to give
            logMessage(kLogFatal, "Closing a connection early: %1", error.what());
            m_waiting.clear();
        }
    }

    void end()
    {
        std::unique_lock lock(m_mutex);
        m_isEnding = true;
        m_wake.notify_one();
        std::thread thread = std::move(m_thread);
        lock.unlock();
        if (thread.joinable())
            thread.join();
        lock.lock();
        m_isEnding = false;
    }

private:
    struct Entry {
        Farewell farewell;
        Clock::time_point nextLook;
    };

    void run()
    {
        nameThisThread("Farewell");
        reportStackOverflowsOfThisThread();
        std::unique_lock lock(m_mutex);
        while (!m_isEnding) {
            std::list<Entry> due;
            Clock::time_point next = Clock::now() + std::chrono::hours(1);
            for (auto entry = m_waiting.begin(); entry != m_waiting.end();) {
                const auto current = entry++;
                if (current->nextLook <= Clock::now())
                    due.splice(due.end(), m_waiting, current);
                else
                    next = std::min(next, current->nextLook);
            }
            if (due.empty()) {
                m_wake.wait_until(lock, std::max(next, Clock::now() + kBetweenRounds));
                continue;
            }
            lock.unlock();
            due.remove_if([](Entry& entry) { return isOver(entry.farewell); });
            for (Entry& entry : due) {
                int& pause = entry.farewell.pause;
                entry.nextLook = Clock::now() + std::chrono::milliseconds(pause);
                pause = std::min(2 * pause, kLongestPauseMs);
            }
            lock.lock();
            m_waiting.splice(m_waiting.end(), due);
        }
        m_waiting.clear();
    }

    std::mutex m_mutex;
    std::condition_variable m_wake;
    std::list<Entry> m_waiting;
    std::thread m_thread;
    bool m_isEnding = false;
};

// Kept until the process is gone: a worker may outlive the end of main().
Lingering& lingering()
{
    static auto* const value = new Lingering;
    return *value;
}

} // namespace

void bidFarewell(Farewell farewell)
{
    ::shutdown(static_cast<int>(farewell.connection.descriptor()), SHUT_WR);
    if (!isOver(farewell))
        lingering().add(std::move(farewell));
}

void endFarewells()
{
    lingering().end();
}

int unconfirmedBytes(qintptr descriptor)
{
    int count = 0;
    return ::ioctl(static_cast<int>(descriptor), SIOCOUTQ, &count) == 0 ? count : -1;
}

} // namespace ZT
