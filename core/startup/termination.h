// How a program whose main thread runs an event loop ends: SIGINT and SIGTERM leave the loop, and
// raise the two flags of runtime/quit_flag.h for whoever is at work.
#pragma once

#include "runtime/process/process_end.h"

// Once the log is open. Throws std::system_error.
void endOnTerminationSignals(const EndLimits& limits = {});
