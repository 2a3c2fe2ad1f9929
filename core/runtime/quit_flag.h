// The process-wide wish to end. Signal handlers set it, every serving loop polls it; it never falls
// back.
#pragma once

#include <atomic>

namespace quit_detail {
inline std::atomic<bool> requested{false};
inline std::atomic<bool> terminating{false};
static_assert(std::atomic<bool>::is_always_lock_free); // set from signal handlers
} // namespace quit_detail

inline void requestQuit()
{
    quit_detail::requested.store(true, std::memory_order_relaxed);
}
inline bool isQuitRequested()
{
    return quit_detail::requested.load(std::memory_order_relaxed);
}

// For a process that ends in order, and serves until it does.
inline void requestTermination()
{
    quit_detail::terminating.store(true, std::memory_order_relaxed);
}
inline bool isTerminationRequested()
{
    return quit_detail::terminating.load(std::memory_order_relaxed);
}
