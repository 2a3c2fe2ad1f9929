// The signals that both server processes answer.
#pragma once

// SIGINT and SIGTERM call `onTerminate`, which runs as a signal handler and may only set flags;
// SIGQUIT asks the process to quit, SIGHUP to read its ports again.
void installServerSignalHandlers(void (*onTerminate)(int));

// Called now and then on the main thread: does what SIGHUP has asked for since the last call.
void reloadConfigIfRequested();
