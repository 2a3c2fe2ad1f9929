#include "server_process.h"

#include "admindb/settings/app_token.h"
#include "admindb/settings/preferences.h"
#include "adminserver/admin_process.h"
#include "adminserver/admin_request.h"
#include "adminserver/follow_ups.h"
#include "adminserver/imaging_serials.h"
#include "adminserver/sessions.h"
#include "clientserver/client_process.h"
#include "clientserver/web_service_link.h"
#include "messaging/messaging_controller.h"
#include "messaging/server_message_security.h"
#include "rest/django_service.h"
#include "rest/inventory_client.h"
#include "rest/token_renewal.h"
#include "runtime/db/database_mgr.h"
#include "runtime/host/machine.h"
#include "runtime/log.h"
#include "runtime/metrics.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/paths.h"
#include "runtime/process/process_guard.h"
#include "runtime/quit_flag.h"
#include "server/application.h"
#include "server/operator_watch.h"
#include "server/ports.h"
#include "startup/process_startup.h"
#include "transport/proxy_settings.h"
#include "transport/trust/server_identity.h"
#include "transport/worker_pool.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QDir>
#include <QLockFile>

#include <csignal>
#include <unistd.h>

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

// The process's one access to the message bus. What it publishes and hears starts with the first
// connection; until then it goes on trying.
msg::nats::MessagingController& startMessaging(ZTServerApplication& application, Mode mode)
{
    auto* const controller = new msg::nats::MessagingController(&application);
    application.setMessagingController(controller);
    if (mode == Mode::Server) {
        const std::shared_ptr<msg::KeyValueWriterBase> bucket =
            controller->guardBucket(nats_bucket::kName, ">");
        const std::shared_ptr<void> notifications =
            controller->guardStream(nats_streams::kUserNotificationsStream);
        // Keeps both guards for as long as there is a bus.
        controller->setKeyPublisher([bucket, notifications](const QByteArray& privateKeyPem) {
            return msg::nats::storePublicKeyInKVStore(*bucket, privateKeyPem);
        });
    }
    msg::nats::loadNatsConfiguration(*controller, mode == Mode::Admin ? "Zephtor Admin Server"
                                                                      : "Zephtor Client Server");
    msg::nats::followCertificateFiles(*controller);
    InventoryClient& inventory = InventoryClient::instance();
    msg::nats::subscribe(*controller, {{}, {}, nats_subjects::kMdmCustomFieldsChanged}, &inventory,
                         [&inventory](const msg::Message&) { inventory.buildMetadata(); });
    // Nobody repeats what was said while there was no bus.
    QObject::connect(controller, &msg::nats::MessagingController::connected, &inventory,
                     &InventoryClient::buildMetadata);
    return *controller;
}

// What an earlier run left behind; only the holder of the PID lock may tell. The temporary folder
// is everybody's: only real folders that are our own count.
void removeStaleTemporaryFolders()
{
    const QFileInfoList folders =
        QDir(QDir::tempPath())
            .entryInfoList({QStringLiteral("ztxserver-*")},
                           QDir::Dirs | QDir::NoSymLinks | QDir::NoDotAndDotDot, QDir::Unsorted);
    for (const QFileInfo& folder : folders) {
        if (folder.ownerId() != geteuid())
            continue;
        const bool removed = QDir(folder.filePath()).removeRecursively();
        logMessage(kLogInfo, "Deleting stale temporary directory '%1' %2", folder.filePath(),
                   removed ? "succeeded" : "failed");
    }
}

std::optional<int> startMode(ZTServerApplication& application, Mode mode)
{
    const ServerPaths& paths = serverPaths();
    if (mode == Mode::None)
        return kStartFailed;
    logMessage(kLogInfo,
               mode == Mode::Admin ? "ADM: running ADMIN ONLY" : "SRV: running SERVER ONLY");
    if (mode == Mode::Server)
        ZT::setDatabaseMgrClassName(QStringLiteral("server"));
    // Before anything is subscribed: a second process would handle messages twice while it waits.
    if ((mode == Mode::Admin ? lockPidFile(paths.adminPidFile, "ztxserver -a")
                             : lockPidFile(paths.serverPidFile, "ztxserver -s")) != 0)
        return kStartFailed;
    setTokenRenewal([] { renewOwnToken(); });
    startMetrics(mode); // a predecessor has kept their port for as long as the lock
    if (mode == Mode::Admin)
        removeStaleTemporaryFolders();
    new ServerIdentityFiles(serverCertificatePath(), serverKeyPath(), &application);
    watchForOperator(&application);
    msg::nats::MessagingController& controller = startMessaging(application, mode);
    checkVmOvercommitSettings();
    if (mode == Mode::Server) {
        const std::optional<int> exitCode = startClientServer(application, controller);
        if (!exitCode)
            emit ZT::DjangoService::instance().startHeartBeat();
        return exitCode;
    }
    if (!adminProcessMain(application, controller))
        return kStartFailed;
    setupWebServiceLink(application, ZT::DatabaseMgr::getConnection(), removeLocksOfEndedSessions);
    // They may have missed the last change.
    const gpb_server::Preferences preferences =
        DB_Preferences::getPreferences(ZT::DatabaseMgr::getConnection(), false);
    if (preferences.imagingsettings().items_size() > 0)
        collectImagingUsers(preferences.imagingsettings());
    // The web application tells them, which can only now be asked.
    setModelLocks(&application.restrictionManager());
    ImagingSerialsCache::instance().start(application.restrictionManager());
    return std::nullopt;
}

} // namespace

std::optional<int> startServerProcess(ZTServerApplication& application,
                                      const ServerOptions& options)
{
    QDir::setCurrent(serverPaths().dataFolder);
    WorkerThreadPool::adjustWorkerPoolSize(); // and the number of open files, for connections
    logLaunch();
    applyNetworkProxySettings();
    logPlatformBanner();
    readServerPorts();
    applyLogLimitsFromEnvironment();

    const std::optional<int> exitCode = startMode(application, options.mode);
    if (exitCode == kStartFailed && isTerminationRequested())
        return 0; // before it had come far
    if (exitCode == kStartFailed)
        logMessage(kLogFatal, "there was an error running this process - aborting");
    return exitCode;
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
