#include "server_process.h"

#include "adminserver/admin_process.h"
#include "runtime/log.h"
#include "runtime/metrics.h"
#include "runtime/paths.h"
#include "runtime/process_guard.h"
#include "runtime/version.h"
#include "startup/process_startup.h"
#include "transport/proxy_settings.h"

#include <QDir>
#include <QLockFile>

#include <csignal>

namespace {

using Mode = ServerOptions::Mode;

void startMetrics(Mode mode)
{
    try {
        if (mode == Mode::Admin)
            startMetricsExposer("0.0.0.0:21102", "zephtor_admin");
        else if (mode == Mode::Server)
            startMetricsExposer("0.0.0.0:21103", "zephtor_server");
    } catch (const std::exception& error) {
        logMessage(kLogWarn, "Monitoring initialization failed: %1", error.what());
    }
}

bool startAdmin(QCoreApplication& application)
{
    logMessage(kLogInfo, "ADM: running ADMIN ONLY");
    return lockPidFile(serverPaths().adminPidFile) == 0 && adminProcessMain(application);
}

bool startMode(QCoreApplication& application, Mode mode)
{
    switch (mode) {
    case Mode::Admin:
        return startAdmin(application);
    case Mode::Server:
    case Mode::None:
        break;
    }
    return false;
}

} // namespace

bool startServerProcess(QCoreApplication& application, const ServerOptions& options)
{
    QDir::setCurrent(serverPaths().dataFolder);
    setUmask(022);
    checkLogLevelFile();

    logMessage(kLogInfo, "ztxserver is launching. Version %1",
               versionToString(currentVersionInfo(), 4));
    logMessage(kLogInfo, "ztxserver log level is: %1 (change this by writing a number to %2)",
               logLevel(), serverPaths().logLevelFile);
    applyNetworkProxySettings();
    logPlatformBanner();
    startMetrics(options.mode);
    applyLogLimitsFromEnvironment();

    if (startMode(application, options.mode))
        return true;
    logMessage(kLogFatal, "there was an error running this process - aborting");
    return false;
}

void terminateRunningServers()
{
    logMessage(kLogInfo, "sending Kill requests");
    for (const QString& path : {serverPaths().adminPidFile, serverPaths().serverPidFile}) {
        QLockFile lock(path);
        if (!QFile::exists(path) || lock.tryLock(0))
            continue;
        qint64 pid = 0;
        QString host, program;
        if (lock.getLockInfo(&pid, &host, &program) && pid > 0 &&
            program == QLatin1String("ztxserver"))
            kill(pid_t(pid), SIGTERM);
    }
}
