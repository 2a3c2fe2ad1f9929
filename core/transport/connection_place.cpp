#include "transport/connection_place.h"

#include <atomic>
#include <mutex>
#include <utility>

namespace {

std::atomic<int> places{0};

struct Listener {
    std::mutex mutex;
    std::function<void()> call;
};

// Kept until the process is gone: a thread may close its last socket while others exit.
Listener& listener()
{
    static auto* const value = new Listener;
    return *value;
}

} // namespace

ConnectionPlace::ConnectionPlace()
{
    ++places;
}

ConnectionPlace::ConnectionPlace(ConnectionPlace&& other) noexcept
    : m_held(std::exchange(other.m_held, false))
{}

ConnectionPlace::~ConnectionPlace()
{
    if (!m_held)
        return;
    --places;
    const std::lock_guard lock(listener().mutex);
    if (listener().call)
        listener().call();
}

int ConnectionPlace::taken()
{
    return places;
}

void ConnectionPlace::setListener(std::function<void()> call)
{
    const std::lock_guard lock(listener().mutex);
    listener().call = std::move(call);
}
