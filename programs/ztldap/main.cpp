// ztldap imports the users, groups and computers of the organisation's directory servers.

#include "command_line.h"
#include "scheduler.h"

#include "runtime/db/database_mgr.h"
#include "runtime/host/file_watcher.h"
#include "runtime/host/files.h"
#include "runtime/log.h"
#include "runtime/paths.h"
#include "runtime/process/dot_env.h"
#include "runtime/process/process_guard.h"
#include "startup/process_startup.h"
#include "startup/termination.h"
#include "transport/trust/certificates.h"

#include <QCoreApplication>

namespace {

// The dashboard is the only peer of this process's HTTPS, and shows the server's own certificate.
void trustServerCertificate()
{
    // The watcher made in main is given this function, so that a certificate replaced on disk is
    // read again while the process runs.
    setPinnedRestCertificate(QSslCertificate(readFileContents(serverCertificatePath())));
}

// Lists the servers used only for authentication too. A failure ends in the log, and main returns
// the same exit code either way.
void listServers()
try {
    logMessage(kLogInfo, "LDAP: listing all server records");
    for (const DB_LDAPServer& server : fetchServerRecords(ZT::DatabaseMgr::getConnection()).all) {
        logMessage(kLogInfo,
                   "id: %1 host: \"%2\" port: %3 baseDN: \"%4\" user: \"%5\" displayName: \"%6\" "
                   "safetyMargin: %7 protocol: %8 keepRemoved: %9",
                   server.id, server.host, server.port, server.base_dn, server.username,
                   server.display_name, server.orphan_limit_pcnt, server.protocol,
                   server.keep_removed);
    }
} catch (const std::exception& error) {
    logMessage(kLogFatal, "LDAP: the servers cannot be listed: %1", error.what());
}

} // namespace

int main(int argc, char** argv)
{
    // It comes first, since QCoreApplication::arguments() needs the application object.
    QCoreApplication application(argc, argv);
    startProgram(QStringLiteral("ztldap"));
    ignoreSigPipe();

    ImporterOptions options;
    if (const auto exitCode = parseImporterCommandLine(QCoreApplication::arguments(), options))
        return *exitCode;
    if (!initServerPaths(defaultServerBasePath())) {
        // Goes straight to standard output: the log's own path is among those that could not be
        // determined.
        fputs("cannot correctly determine configuration paths, serious install error\r\n", stdout);
        return -1;
    }
    loadDotEnv(true, serverPaths().dotEnvFile.toUtf8());
    // From here on, relative paths are resolved against the data folder.
    QDir::setCurrent(serverPaths().dataFolder);
    setupLogging(serverPaths().ldapLog, kLogInfo, options.consoleLog, "root");
    logLaunch();
    logPlatformBanner();

    ZT::setDatabaseMgrClassName(QStringLiteral("ldap"));
    // Runs on every return below, also after a listing or a refused lock. Locals are destroyed in
    // reverse order, so the timer is gone before its database connection is removed.
    const auto closeDatabase = qScopeGuard([] { removeAdminDatabaseConnection(); });
    if (options.list) { // it changes nothing, so it may run beside the service
        listServers();
        return 1;
    }
    if (lockPidFile(serverPaths().ldapPidFile, "ztldap") != 0) {
        logMessage(kLogFatal,
                   options.onlyServerId == 0
                       ? "Unable to lock PID file %1"
                       : "Unable to lock PID file %1: stop the service first, which imports too",
                   serverPaths().ldapPidFile);
        return 10;
    }

    // A directory may be silent for minutes, and what it was asked for is asked for again.
    endOnTerminationSignals({.mayStopAnywhere = true});
    logMessage(kLogInfo, "LDAP: starting the importer...");
    // Made before the timer, whose constructor already runs a tick that may call the dashboard.
    const FileWatcher certificate(&application, serverCertificatePath(), trustServerCertificate);
    const LDAPTimer timer(options);
    // The first tick is over by now. Later ones, and the dashboard's replies, need this event
    // loop.
    return QCoreApplication::exec();
}
