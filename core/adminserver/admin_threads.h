// The threads on which the admin server does everything that waits.
//
// A console holds one for as long as it is connected; console_connection.h tells who gets one. What
// the process does for itself has threads of its own, so that idle consoles never keep it waiting.
// Any thread may call.
#pragma once

#include <QString>

#include <functional>

namespace admin_threads {

constexpr int kMaxConsoles = 50;  // with a session
constexpr int kMaxStrangers = 20; // who haven't shown one yet

void serveConsole(std::function<void()> work);
void runInBackground(std::function<void()> work);
// In the background as well, for work that is done once for all who have asked: a call while the
// work waits for its thread adds nothing, one while it runs makes it run once more.
void runOnceInBackground(const QString& name, const std::function<void()>& work);
// In the background as well, after all that was given earlier under this name.
void runInOrder(const QString& name, std::function<void()> work);

// Forgets what hasn't begun yet, and takes nothing new but `lastWork`.
void stop(std::function<void()> lastWork);
// Whether everything that had begun has ended. Doesn't wait.
bool haveEnded();

} // namespace admin_threads
