// The threads on which the admin server does everything that waits.
//
// A console holds one for as long as it is connected. What the process does for itself has threads
// of its own, so that idle consoles never keep it waiting. Any thread may call.
#pragma once

#include <functional>

namespace admin_threads {

constexpr int kMaxConsoles = 50; // more of them wait until one leaves

void serveConsole(std::function<void()> work);
void runInBackground(std::function<void()> work);

// Forgets what hasn't begun yet, and takes nothing new but `lastWork`.
void stop(std::function<void()> lastWork);
// Whether everything that had begun has ended. Doesn't wait.
bool haveEnded();

} // namespace admin_threads
