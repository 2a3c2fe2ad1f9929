/*
 * Connects the process's signals to flags that ordinary code acts on later, because reading
 * settings and logging are not allowed inside a signal handler.
 */
#include "server/signals.h"

#include "runtime/log.h"
#include "runtime/process/process_guard.h"
#include "runtime/quit_flag.h"
#include "server/ports.h"

#include <csignal>

namespace {

std::atomic<bool> reloadRequested{false};

void onReload(int)
{
    reloadRequested = true;
}

void onQuit(int)
{
    requestQuit();
}

} // namespace

void installServerSignalHandlers(void (*onTerminate)(int))
{
    logMessage(kLogDebug, "Setting up signal handlers");
    installSignalHandler(SIGINT, onTerminate);
    installSignalHandler(SIGTERM, onTerminate);
    installSignalHandler(SIGHUP, onReload);
    installSignalHandler(SIGQUIT, onQuit);
}

void reloadConfigIfRequested()
{
    // Cleared before the ports are read, so a SIGHUP that arrives during the reading causes
    // another round.
    if (!reloadRequested.exchange(false))
        return;
    logMessage(kLogInfo, "received SIGHUP, will reload config");
    readServerPorts();
}
