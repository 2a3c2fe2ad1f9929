// ztxfilesets mirrors the fileset store into object storage, and tells devices where to find it.

#include "ztxfilesets/application_controller.h"
#include "ztxfilesets/sync_manager.h"

#include "messaging/feature_flags.h"
#include "rest/last_requests.h"
#include "runtime/log.h"
#include "runtime/paths.h"
#include "runtime/process/crash_handler.h"
#include "runtime/process/dot_env.h"
#include "runtime/process/process_guard.h"
#include "runtime/quit_flag.h"
#include "startup/process_startup.h"
#include "startup/termination.h"
#include "transport/proxy_settings.h"

#include <QCoreApplication>

namespace {

int run(QCoreApplication& application)
{
    if (!initServerPaths(defaultServerBasePath()))
        throw std::runtime_error("Cannot correctly determine configuration paths");
    loadDotEnv(true, serverPaths().dotEnvFile.toUtf8());
    setupLogging(serverPaths().filesetsLog, kLogInfo, true, "root");
    logPlatformBanner();
    logMessage(kLogDebug, "Setting up signal handlers");
    endOnTerminationSignals();
    ignoreSigPipe();
    setupCrashHandlers();
    logPlatformBanner();

    if (!isFilesetStorageServiceEnabled()) {
        logMessage(kLogInfo, "HTTP Fileset service is not enabled.");
        return QCoreApplication::exec();
    }
    logMessage(kLogInfo, "Initializing remote storage...");
    applyNetworkProxySettings(); // the connection to the bucket asks for them once
    const UnfinishedWork work(QStringLiteral("the sync, or an answer to a device"));
    SyncManager syncManager;
    msg::nats::MessagingController bus(nullptr);
    const ApplicationController controller(bus, syncManager, &application);
    logMessage(kLogInfo, "Successfully initializing remote storage...");
    const int exitCode = QCoreApplication::exec();
    limitLastRequests(std::chrono::seconds(5));
    return exitCode;
}

} // namespace

int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    startProgram(QStringLiteral("ztxfilesets"));
    try {
        return run(application);
    } catch (const std::exception& error) {
        logMessage(kLogFatal, QString::fromUtf8(error.what()));
        return isTerminationRequested() ? 0 : -1; // a start that was asked to end hasn't failed
    }
}
