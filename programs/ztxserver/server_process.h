// Starts the process that the command line asks for.
#pragma once

#include "command_line.h"

class ZTServerApplication;

// Without a value the event loop is to run; otherwise the process ends with this exit code, and the
// reason stands in the log.
[[nodiscard]] std::optional<int> startServerProcess(ZTServerApplication& application,
                                                    const ServerOptions& options);

// Asks the running server processes to end: those that hold a PID lock now, nobody else.
void terminateRunningServers();
