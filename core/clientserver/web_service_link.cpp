/*
 * Ties the server to the web service and does the work that is due when that service first
 * answers. `setupWebServiceLink` passes on the configuration, connects the status signal and
 * starts the heartbeat last. Each status change then reaches `onServiceStatusChanged`, which
 * starts or stops the device list's timer. The first UP also clears the locks and sessions of an
 * earlier run, syncs the fingerprint and sends missing records. What waits for a reply or for the
 * database runs on the global thread pool.
 */
#include "clientserver/web_service_link.h"

#include "admindb/clients/accepted_requests.h"
#include "admindb/clients/missing_records.h"
#include "admindb/settings/preferences.h"
#include "clientserver/dashboard_manager.h"
#include "rest/clients.h"
#include "rest/django_service.h"
#include "rest/inventory_client.h"
#include "rest/restriction_manager.h"
#include "runtime/db/database_mgr.h"
#include "runtime/host/machine.h"
#include "runtime/log.h"
#include "runtime/version.h"
#include "server/application.h"
#include "smartgroups/changes/ios_digest.h"

#include <QThreadPool>

namespace {

constexpr char kStatusChanged[] = "ZTServerApplication::serviceStatusChanged";

void endEarlierSessions()
{
    logMessage(kLogInfo, "[%1] Clearing all sessions...", kStatusChanged);
    // Returns only with the service's reply, which is why the caller hands this function to the
    // thread pool.
    const NetworkReply reply = AuthRestClient::instance().forceLogoutAllSessions();
    if (reply.failed())
        logMessage(kLogFatal, "[%1] Error deleting all sessions: %2", kStatusChanged,
                   reply.toString());
    else
        logMessage(kLogInfo, "[%1] All previous sessions successfully terminated", kStatusChanged);
}

// Locks and sessions of an earlier life of this process: nobody else would ever end them.
void endEarlierOperations(ZTServerApplication& application,
                          const std::function<void()>& onLocksLeft)
{
    logMessage(kLogInfo, "[%1] Release all locks...", kStatusChanged);
    ZT::DjangoService::instance().callLater(
        {.verb = "DELETE", .path = "restrictions/operations/user_operations/"}, &application,
        [&application, onLocksLeft](const NetworkReply& reply) {
            if (reply.failed()) {
                logMessage(kLogFatal, "[%1] Error removing pending operations: %2", kStatusChanged,
                           reply.toString());
                // Called only when the removal failed, so that the caller of `setupWebServiceLink`
                // can react to locks that are still there.
                onLocksLeft();
            } else {
                logMessage(kLogInfo, "[%1] Pending operations successfully removed",
                           kStatusChanged);
            }
            // Done after success and failure alike, and only once the reply is in: an earlier
            // refresh could still see the locks that are being removed.
            application.restrictionManager().refresh();
        });
    // At the same time: whoever logs on before it is done is thrown out again.
    QThreadPool::globalInstance()->start(endEarlierSessions);
}

// The whole body is a try block because this runs as a pool task: an exception that left it would
// end the process.
void sendWhatIsMissing()
try {
    // Before the search for missing records, so that the search sees the database as the accepted
    // requests leave it.
    acceptRemainingCertificateRequests(ZT::DatabaseMgr::getConnection());
    const PendingClients missing = dbDevicesWithoutRecord(ZT::DatabaseMgr::getConnection());
    if (missing.clients.empty())
        return;
    logMessage(kLogInfo, "The inventory service gets the records of %1 devices that it lacks",
               missing.clients.size());
    missing.send();
} catch (const std::exception& error) {
    logMessage(kLogFatal, "[%1] %2", __func__, error.what());
}

void onServiceStatusChanged(ZTServerApplication& application, bool up,
                            const std::function<void()>& onLocksLeft)
{
    logMessage(kLogInfo, "Status change on MDM service detected, new status is: %1",
               up ? "UP" : "DOWN");
    auto& deviceList = ZT::IOSExpressionDataRetrieval::instance();
    if (up)
        emit deviceList.startTimerRequested(true);
    else
        emit deviceList.stopTimerRequested();
    // Set by the first UP and never cleared. For UP, DOWN, UP the block below runs once, so a
    // short outage of the service doesn't throw out users who have logged on since. A DOWN before
    // the first UP doesn't set it either, because `up` is tested first.
    static bool wasUp = false;
    if (up && !std::exchange(wasUp, true)) {
        endEarlierOperations(application, onLocksLeft);
        QThreadPool::globalInstance()->start(syncFingerprint);
        QThreadPool::globalInstance()->start(sendWhatIsMissing);
    }
}

} // namespace

// Waits for the service's answer, so call it where blocking is acceptable. A failure is only
// logged; nothing here tries again.
void syncFingerprint()
{
    const QString fingerprint = machineFingerprint();
    logMessage(kLogInfo, "Syncing fingerprint (%1)...", fingerprint);
    const NetworkReply reply = ZT::DjangoService::instance().getFingerprint(fingerprint);
    if (reply.failed())
        logMessage(kLogWarn, "Fingerprint synchronization error: %1", reply.toString());
    else
        logMessage(kLogWarn, "Fingerprint synchronization succeeded!");
}

void setupWebServiceLink(ZTServerApplication& application,
                         const ZT::DatabaseConnectionPtr& connection,
                         const std::function<void()>& onLocksLeft)
{
    // Called only so that the instance exists before `endEarlierSessions` asks for it on a pool
    // thread.
    AuthRestClient::instance();
    ZT::DjangoService& service = ZT::DjangoService::instance();
    const gpb_server::Preferences preferences = DB_Preferences::getPreferences(connection, true);
    service.pushMdmServerConfiguration(preferences);
    service.setServerVersion(versionToString(currentVersionInfo(), 3));
    // With the application as context, the handler runs on the application's thread and the
    // connection ends with the application, to which the lambda holds a reference. `onLocksLeft`
    // is copied, so it may outlive this call.
    QObject::connect(&service, &ZT::DjangoService::serviceStatusChanged, &application,
                     [&application, onLocksLeft](bool up) {
                         onServiceStatusChanged(application, up, onLocksLeft);
                     });

    InventoryClient& inventory = InventoryClient::instance();
    inventory.configureFromPreferences(preferences, true);
    // These clients take their status from the inventory client, which has its configuration by
    // now, instead of each being set up here.
    for (DjangoRestClient* follower : std::initializer_list<DjangoRestClient*>{
             &LDAPRestClient::instance(), &SchemaRestClient::instance(),
             &DashBoardClient::instance(), &ZTOneRestClient::instance()})
        DjangoRestClient::connectStatusChanged(*follower, inventory);
    new DashBoardManager(application.restrictionManager(), &application);

    // Comes last, so that the status handler is connected and the configuration passed on before
    // the heartbeat can report a first change. An UP that came before the connection would be
    // lost, and with it the cleanup.
    emit service.startHeartBeat();
}
