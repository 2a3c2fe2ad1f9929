// What every program does early to guard itself: one instance a PID file, signal handlers, the
// file-creation mask. All of it is called from the main thread during start-up.
#pragma once

#include <QString>

#include <sys/types.h>

// Takes the lock that keeps a second instance of the same process from running, and holds it until
// the process exits. 0 when it is held, -1 when another live process kept it for 20 s; the lock of
// a dead process is taken over. Later calls return the state of the first lock. `command` is what
// the log calls the holder.
[[nodiscard]] int lockPidFile(const QString& path, const char* command);

// 0 on success; the handler isn't re-entered for its own signal. Handlers may only set flags.
int installSignalHandler(int signal, void (*handler)(int));

mode_t setUmask(mode_t mask); // returns the previous one
void ignoreSigPipe();
