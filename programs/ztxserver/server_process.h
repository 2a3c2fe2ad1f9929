// Starts the process that the command line asks for.
#pragma once

#include "command_line.h"

class ZTServerApplication;

// True when the event loop is to run; otherwise the reason stands in the log.
[[nodiscard]] bool startServerProcess(ZTServerApplication& application,
                                      const ServerOptions& options);

// Asks the running server processes to end: those that hold a PID lock now, nobody else.
void terminateRunningServers();
