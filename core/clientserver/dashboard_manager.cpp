/*
 * Reports the state of the machine in three stages: a timer starts a probe of the model lock on a
 * pool thread, its result comes back to this object's thread, and the figures are sent from there
 * unless the model is being changed. A second, faster timer samples the processor load. Both
 * timers follow the online state of the dashboard service.
 */
#include "clientserver/dashboard_manager.h"

#include "admindb/locks.h"
#include "rest/clients.h"
#include "rest/restriction_manager.h"
#include "runtime/db/database_mgr.h"
#include "runtime/host/machine.h"
#include "runtime/host/storage.h"
#include "runtime/log.h"
#include "runtime/paths.h"

#include <QtConcurrentRun>

DashBoardManager::DashBoardManager(const RestrictionManager& locks, QObject* parent,
                                   std::chrono::milliseconds reportPeriod,
                                   std::chrono::milliseconds samplePeriod)
    : QObject(parent), m_locks(locks)
{
    m_reportTimer.setInterval(reportPeriod);
    m_sampleTimer.setInterval(samplePeriod);
    connect(&m_reportTimer, &QTimer::timeout, this, &DashBoardManager::runReport);
    connect(&m_sampleTimer, &QTimer::timeout, this,
            [this] { m_cpuLoads = m_sampler.sampleCpuLoad(); });
    connect(&m_probe, &QFutureWatcherBase::finished, this, &DashBoardManager::onModelProbed);

    const DashBoardClient& client = DashBoardClient::instance();
    connect(&client, &DashBoardClient::statusChanged, this,
            &DashBoardManager::onServiceStatusChanged);
    // The signal tells only of later changes, so the present state is applied by hand. If the
    // service is online already, the first report starts here.
    onServiceStatusChanged(client.isOnline());
}

void DashBoardManager::onServiceStatusChanged(bool online)
{
    for (QTimer* timer : {&m_reportTimer, &m_sampleTimer})
        online ? timer->start() : timer->stop();
    if (online)
        runReport();
}

// With the database away this takes ten seconds.
DashBoardManager::Model DashBoardManager::probeModel()
{
    try {
        const auto connection = ZT::DatabaseMgr::createConnection(ZT::databaseMgrClassName(), true);
        return connection->isAdvisoryLockHeld(kModelLock, true) ? Model::Updating : Model::AtRest;
    } catch (const std::exception& error) {
        logMessage(kLogFatal, "No figures for the dashboard, since the database can't be asked: %1",
                   error.what());
        return Model::Unknown;
    }
}

void DashBoardManager::runReport()
{
    // A probe that outlasts the report period makes the next report drop out; they don't queue up.
    if (m_probe.isRunning())
        return;
    // Kept now because sampling goes on during the probe, which may take many samples' time.
    m_reportedLoads = m_cpuLoads;
    m_probe.setFuture(QtConcurrent::run(&probeModel));
}

void DashBoardManager::onModelProbed()
{
    const Model model = m_probe.result();
    // The timer is stopped if the service went offline while the probe ran, and then nothing is
    // sent.
    if (model == Model::Unknown || !m_reportTimer.isActive())
        return;
    if (model == Model::Updating || m_locks.isLocked(kModelRevertKey))
        logMessage(kLogDebug, "Model Update or Revert Model running, don't run Dashboard scanners");
    else
        sendServerData();
}

void DashBoardManager::sendServerData()
{
    const DiskSpace disk = diskSpaceOf(serverPaths().dataFolder);
    const quint64 memory = totalMemoryBytes();
    // The values are unsigned: used memory is capped at the total, so that a reading above it
    // gives 0 free bytes and not a huge number.
    const QVariantMap figures{
        {"server_total_disk_space", disk.total},
        {"server_free_disk_space", disk.available},
        {"server_total_ram", memory},
        {"server_free_ram", memory - qMin(memory, usedMemoryBytes())},
        {"server_cpu_load", QVariantList(m_reportedLoads.begin(), m_reportedLoads.end())},
    };
    DashBoardClient::instance().callLater(
        {.verb = "PUT", .path = "server/set_server_data", .body = toJsonBody(figures)}, this,
        [](const NetworkReply& reply) {
            if (reply.failed())
                logMessage(kLogFatal, "Error while reporting server data to dashboard : %1",
                           reply.toString());
        });
}
