// ztxserver runs as the admin server process (-a) or as the client server process (-s).

#include "command_line.h"
#include "server_process.h"

#include "runtime/db/exceptions.h"
#include "runtime/log.h"
#include "runtime/paths.h"
#include "runtime/process/process_end.h"
#include "runtime/quit_flag.h"
#include "server/application.h"
#include "startup/process_startup.h"

#include <QThreadPool>

// Read by the allocator. Left to itself it takes no small piece out of a large freed area, and a
// second flood of requests would come on top of what the first has just given back.
[[gnu::visibility("default")]] const char* malloc_conf = "lg_extent_max_active_fit:20";

namespace {

void openLog(const ServerOptions& options)
{
    const ServerPaths& paths = serverPaths();
    if (options.mode == ServerOptions::Mode::None)
        return setupLogging(paths.otherLog, kLogInfo, options.verbose, "root");
    // The file may rotate as soon as it is opened; nothing that this says is written yet.
    applyLogLimitsFromEnvironment();
    if (options.mode == ServerOptions::Mode::Admin)
        setupLogging(paths.adminLog, kLogInfo, options.verbose, "ADM");
    else
        setupLogging(paths.serverLog, kLogInfo, options.verbose, "SRV");
}

int run(ZTServerApplication& application, int argc, char** argv)
{
    QThreadPool* pool = QThreadPool::globalInstance();
    pool->setMaxThreadCount(std::max(pool->maxThreadCount(), 10));

    ServerOptions options;
    if (const std::optional<int> exitCode = parseServerCommandLine(argc, argv, options))
        return *exitCode;
    openLog(options);
    if (options.kill) {
        terminateRunningServers();
        return 0;
    }
    if (const std::optional<int> exitCode = startServerProcess(application, options))
        return *exitCode;
    return QCoreApplication::exec();
}

// A start that was asked to end has not failed, however far it had come.
int exitCodeOfFailure(int exitCode)
{
    return isTerminationRequested() ? 0 : exitCode;
}

} // namespace

int main(int argc, char** argv)
{
    ZTServerApplication application(argc, argv);
    startProgram(QStringLiteral("ztxserver"));
    try {
        return finishProcess(run(application, argc, argv));
    } catch (const ZT::DatabaseMgrException& error) {
        logMessage(kLogFatal, "failed to run ztxserver - database exception: %1", error.what());
        return exitCodeOfFailure(11);
    } catch (const std::exception& error) {
        logMessage(kLogFatal, "failed to run ztxserver - exception: %1", error.what());
        return exitCodeOfFailure(-1);
    }
}
