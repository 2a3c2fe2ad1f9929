// The process-wide wish to end. Signal handlers set it, every serving loop polls it; it never falls
// back.
#pragma once

#include <atomic>

namespace quit_detail {
inline std::atomic<bool> requested{false};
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
