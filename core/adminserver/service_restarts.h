// Restarting the services that run beside the server, through the host's control tool. The calling
// thread waits for the tool, up to several minutes; the log tells the outcome.
#pragma once

void restartNats();

// These give the result for the console: the tool's exit code, kUnexpectedError when it has none,
// or kApacheRestartTimedOut.
[[nodiscard]] int restartWebServices();
[[nodiscard]] int restartGrafanaService();
