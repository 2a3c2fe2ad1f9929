// The client server process: what `ztxserver -s` runs once the program has started. It answers
// managed devices and boosters.
#pragma once

#include <optional>

class ZTServerApplication;

namespace msg::nats {
class MessagingController;
}

// Exit codes
constexpr int kStartFailed = 10; // of the admin server as well
constexpr int kQuitExitCode = 100;

// Called on the main thread before its event loop runs. No port opens before the inventory service
// has answered and the first exchange with the database has been committed. Without a value the
// process is serving; otherwise it is to end with this exit code, and the reason stands in the log.
[[nodiscard]] std::optional<int> startClientServer(ZTServerApplication& application,
                                                   msg::nats::MessagingController& controller);
