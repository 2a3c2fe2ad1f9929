/*
 * Brings the process from its signal handlers to open ports in one fixed order. The database is
 * opened first; then come the wait for the inventory service, a first cycle that takes up waiting
 * clients, the evaluation of smart groups and the wait for revocation lists. The TLS ports open
 * only after these, and the bus subscriptions that depend on a serving process follow. Along the
 * way an early return carries an exit code, while an empty result means that the process serves.
 * What has to stop together is gathered in closeRoads, which the end of the application and the
 * periodic checks share.
 */
#include "clientserver/client_process.h"

#include "admindb/clients/client_rows.h"
#include "admindb/settings/app_token.h"
#include "admindb/settings/model_info.h"
#include "admindb/settings/preferences.h"
#include "clientserver/bundle_upload.h"
#include "clientserver/cache/manifests.h"
#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "clientserver/dispatch.h"
#include "clientserver/file_server/file_server.h"
#include "clientserver/periodic_checks.h"
#include "clientserver/reinstall_files.h"
#include "clientserver/smart_groups.h"
#include "clientserver/status_module.h"
#include "messaging/messaging_controller.h"
#include "messaging/nats_rotate_log.h"
#include "messaging/server_message_security.h"
#include "rest/clients.h"
#include "rest/device_revocations.h"
#include "rest/django_service.h"
#include "rest/inventory_client.h"
#include "runtime/db/database_mgr.h"
#include "runtime/log_throttle.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/paths.h"
#include "runtime/process/crash_handler.h"
#include "runtime/process/process_guard.h"
#include "runtime/quit_flag.h"
#include "runtime/settings.h"
#include "runtime/version.h"
#include "server/application.h"
#include "server/ports.h"
#include "transport/announce.h"
#include "transport/proxy_settings.h"
#include "transport/ssl_server.h"

#include <QEventLoop>
#include <QPointer>

#include <climits>

namespace {

constexpr uint kMostIoThreads = 1000;

// The connection limit goes to setMaxConnections and the two thread counts to init, all before a
// port opens.
struct ListenerSettings {
    uint connections;
    uint ioThreads;
    uint highPriorityIoThreads;
};

ListenerSettings readListenerSettings()
{
    const auto settings = createSettings(QSettings::SystemScope, "zephtor", "ztxserver");
    uint connections = numberSetting(*settings, "socketCount", 500, 0, UINT_MAX);
    if (connections == 100) { // what earlier versions stored as their default
        connections = 500;
        // With the key gone, the next start gets 500 as the default and doesn't come here again.
        // So a count of 100 can't be configured, while 99 or 101 is taken as it stands.
        settings->remove("socketCount");
    }
    logMessage(kLogInfo, "reading settings: socket count %1", connections);
    return {connections, numberSetting(*settings, "ioThreadCount", 1, 0, kMostIoThreads),
            numberSetting(*settings, "dedicatedHighPriorityIoThreadCount", 1, 0, kMostIoThreads)};
}

// Until the inventory service has described its data: nothing can be judged without. A value is the
// exit code of a process that was asked to end meanwhile.
std::optional<int> waitForInventory(const ZT::DatabaseConnectionPtr& connection)
{
    logMessage(kLogInfo, "Connecting to inventory server ...");
    InventoryClient& inventory = InventoryClient::instance();
    QEventLoop loop;
    bool hasAnswered = false;
    // The loop is the context of the connection, which therefore ends when this function returns;
    // only so may the lambda refer to locals. The flag is needed because the timers quit the same
    // loop, and exec() doesn't tell who did.
    QObject::connect(&inventory, &InventoryClient::buildMetadataFinished, &loop, [&] {
        hasAnswered = true;
        loop.quit();
    });
    QTimer nextAttempt;
    QObject::connect(&nextAttempt, &QTimer::timeout, &loop, &QEventLoop::quit);
    // Polls the flags five times a second, so that a request to end takes effect after about 200
    // ms instead of at the end of a five-second attempt.
    QTimer signalCheck;
    QObject::connect(&signalCheck, &QTimer::timeout, &loop, [&] {
        if (isQuitRequested() || isTerminationRequested())
            loop.quit();
    });
    signalCheck.start(200);
    for (;;) {
        // Asked for in each round, so that a host or port corrected meanwhile is used by the next
        // attempt without a restart.
        const gpb_server::Preferences preferences =
            DB_Preferences::getPreferences(connection, true);
        setPrefs(preferences);
        inventory.configureFromPreferences(preferences, true);
        logMessage(kLogInfo, "Configuring inventory server with config=%1:%2", inventory.host(),
                   inventory.port());
        // Starting a timer that already runs begins its interval anew: each attempt gets the full
        // five seconds, whatever the preferences took to read.
        nextAttempt.start(5000);
        loop.exec();
        // Comes before the look at the quit flags: when an answer and a request to end arrive in
        // the same round, the start goes on.
        if (hasAnswered)
            break;
        if (isQuitRequested() || isTerminationRequested()) {
            logMessage(kLogInfo,
                       "Server has been asked to shut down while connecting to inventory server");
            // If both flags are set, termination wins and the code is 0; a quit alone gives 100.
            return isTerminationRequested() ? 0 : kQuitExitCode;
        }
        logMessage(kLogInfo, "Waiting for inventory server to be available...");
    }
    logMessage(kLogDebug, "Connected to inventory server");
    return std::nullopt;
}

// Devices that have logged on before the restart and wait for a place in the model.
void takeUpNewClients(const ZT::DatabaseConnectionPtr& connection)
{
    // Given to the first cycle at startup. Unless the preferences carry this setting, nobody is
    // taken up here.
    if (!gPrefs()->has_committed_auto_add_new_desktop_clients())
        return;
    for (const auto& [name, device] : getAllNewUsersByName(connection))
        ServerDBCache::instance().addNewClient(device);
}

class ServerProcessFunctor : public ZT::ZtFunctorBase {
public:
    int invoke(int, void* socket) override
    {
        // The cast is unchecked, so the caller must pass a ZT::SslSocket. Whether the connection
        // is closed or kept is settled in serverHandleRequest, and the 0 returned says nothing
        // about the request.
        serverHandleRequest(static_cast<ZT::SslSocket*>(socket));
        return 0;
    }
    bool mayHoldMany(const QSslCertificate& certificate) const override
    {
        return senderOf(certificate).speaksForOthers;
    }
};

// Not by way of the main thread, which waits for the database at times. One subscription takes both
// notices: each has a thread of its own, and an end that overtook its start would leave the ports
// paused.
void followModelUpdates(ZTServerApplication& application,
                        msg::nats::MessagingController& controller)
{
    // The wildcard stands for one further token, so other server notices arrive as well and fall
    // through the branches without effect. The direct connection runs this handler on the thread
    // that delivers the message.
    msg::nats::subscribe(
        controller, {{}, {}, "server.*"}, &application,
        [](const msg::Message& message) {
            if (message.subject == nats_subjects::kServerUpdateModelStarted) {
                static LogThrottle throttle;
                // A notice that carries data pauses in any case. Only an empty one is weighed
                // against what came of the last pause.
                if (message.data.isEmpty() && wasPausedForNothing())
                    throttle.log(kLogWarn, "Accepting connections all the same: the last such "
                                           "notice was followed by no update of the model");
                else
                    ZT::SslServer::instance().pauseAccepting(true);
            } else if (message.subject == nats_subjects::kServerUpdateModelFinished) {
                // Noted before the ports accept again, so that no connection taken after the pause
                // can get ahead of the note.
                noteModelUpdate(!message.data.isEmpty());
                ZT::SslServer::instance().pauseAccepting(false);
            } else if (message.subject == nats_subjects::kServerRevertModel) {
                // After a restart devices see names and categories that aren't published yet.
                noteModelUpdate(!message.data.isEmpty());
            }
        },
        Qt::DirectConnection);
}

void subscribeServing(ZTServerApplication& application, msg::nats::MessagingController& controller,
                      SmartGroupService& smartGroups)
{
    const auto on = [&](const char* subject, std::function<void(const msg::Message&)> handler) {
        msg::nats::subscribe(controller, {{}, {}, subject}, &application, std::move(handler));
    };
    serveBundleUploads(controller);

    followModelUpdates(application, controller);
    on(nats_subjects::kServerMdmConfigChanged, [&smartGroups](const msg::Message&) {
        applyNetworkProxySettings(); // a console may have saved other passwords
        // The cache reads the preferences again and hands on what it got, so that it and the smart
        // groups go by the same values.
        smartGroups.applyPreferences(ServerDBCache::instance().applyPreferencesFromDatabase(
            ZT::DatabaseMgr::getConnection()));
    });
    smartGroups.serveRefreshes();
}

} // namespace

std::optional<int> startClientServer(ZTServerApplication& application,
                                     msg::nats::MessagingController& controller)
{
    // The handlers come before all that can take long, so that a signal can already end the wait
    // for the inventory service.
    installClientServerSignalHandlers();
    // Otherwise a write to a connection that the other end has closed could end the whole process;
    // with the signal ignored, the write just fails.
    ignoreSigPipe();
    setupCrashHandlers();
    startQuitWatch(&application);
    // From now on the metrics say that nobody is served yet, however long this start takes.
    ZT::SslServer::instance();
    // Used by threads of the pool soon; they belong to this one.
    ZT::DjangoService::instance();
    AuthRestClient::instance();

    if (ZT::DatabaseMgr::openAdminDatabaseAtStartup() != 0) {
        logMessage(kLogFatal, "could not open/init the SQLite database system");
        return kStartFailed;
    }
    const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
    // Installed before this function subscribes to anything, so that none of those messages
    // arrives without it.
    controller.setSecurityHandler(std::make_unique<msg::nats::ServerMessageSecurityHandler>(
        &controller, ServerDBCache::instance().certificates()));

    const ListenerSettings listener = readListenerSettings();
    // Only names the port, which init opens much later.
    logMessage(kLogInfo, "Zephtor Server process on encrypted port %1", clientServerPort());
    logMessage(kLogDebug, "Zephtorr Server revision: %1", currentVersionInfo().revision);
    initStatusModule(1, false, {});
    // Tests for the presence of a value, not for its size: the 0 of a termination ends the start
    // too.
    if (const auto exitCode = waitForInventory(connection))
        return exitCode;
    DjangoRestClient::connectStatusChanged(DashBoardClient::instance(),
                                           InventoryClient::instance());
    // A cycle goes through the list of steps to hand out the model and to exchange data. Added
    // after runCycle, the manifest cache would miss the first cycle. The order counts as well,
    // since a step that refuses the model keeps it from those behind it.
    ServerDBCache::instance().addStep(ManifestCache::instance());
    auto* const smartGroups = new SmartGroupService(application);

    // Loaded before the subscription below, so that a reinstall that arrives at once meets what
    // saveReinstalls kept at the last end.
    loadReinstalls();
    msg::nats::subscribe(controller, {{}, {}, nats_subjects::kFilesetsReinstall}, &application,
                         [](const msg::Message& message) { reinstallFilesets(message); });
    msg::nats::subscribe(controller, {{}, {}, nats_subjects::kEmmNewUpstreamDevices}, &application,
                         [](const msg::Message& message) {
                             ServerDBCache::instance().emmDevices().slotNewEMMDevices(message);
                         });
    msg::nats::subscribe(controller, {{}, {}, nats_subjects::kAuthUserChanged}, &application,
                         [](const msg::Message&) { renewOwnToken(); });
    runCycle("Admin DB: Start of server process", takeUpNewClients);
    // False stands for a failure as well as for a request to end, so the flags decide: 0 for
    // termination, 100 for a quit, 10 if neither is set.
    if (!smartGroups->evaluateAtStart())
        return isTerminationRequested() ? 0 : isQuitRequested() ? kQuitExitCode : kStartFailed;
    // The lists come from where the exchange has found the services.
    waitForRevocationLists(judgeDevices(application, controller));

    // Downloads and the connection limit are set up before init, because the first connection may
    // need both.
    serveDownloads();
    ZT::SslServer& server = ZT::SslServer::instance();
    server.setMaxConnections(listener.connections);
    if (!server.init(listener.ioThreads, listener.highPriorityIoThreads,
                     std::make_unique<ServerProcessFunctor>(), clientServerPort(),
                     highPriorityPort()))
        return kStartFailed;
    // With the event loop at the latest, while everything that requests need is still there.
    const auto closeRoads = [busRoad =
                                 QPointer<QObject>(serveClientRequests(controller).release())] {
        // Each copy of this function holds its own QPointer, and all of them turn null once the
        // object is deleted. Whichever copy is called first does the work, and later calls return
        // here.
        if (!busRoad)
            return; // done already
        // Ends the bus requests first, then the TLS server, then the large requests. Reinstalls
        // are saved last, so that the file has what requests changed while they were waited for.
        delete busRoad;
        ZT::SslServer::instance().shutdown();
        endLargeRequests();
        saveReinstalls();
    };
    QObject::connect(&application, &QCoreApplication::aboutToQuit, closeRoads);
    subscribeServing(application, controller, *smartGroups);
    // Notices of model updates are followed only since subscribeServing, so one sent during the
    // evaluation was missed. If the first cycle read model 41 and the database now has 42, the
    // mark makes the next cycle read the model again.
    if (loadModelInfo() != ServerDBCache::instance().getModelNumber()) {
        logMessage(kLogInfo, "Model update occurred during smart filter evaluation");
        ServerDBCache::instance().markModelChanged();
    }
    (new BonjourServiceRegister(&application))
        ->registerService(QStringLiteral("_ztsrv-s._tcp"), serverBasePort());
    (new PeriodicChecks(&application, *smartGroups))->closeRoadsWith(closeRoads);
    NatsRotateLog::instance().setDirectory(installRootPath() + QLatin1String("/log"));
    NatsRotateLog::instance().start();
    logMessage(kLogInfo, "ZT Server Process: now listening");
    return std::nullopt;
}
