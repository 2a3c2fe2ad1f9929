// What the client server keeps in memory so that requests never wait for the database: the clients,
// and what is sent to all of them. Requests leave here what devices have reported; a cycle every
// half minute writes that to the database and reads everything else anew.
//
// Any thread may call. What is handed out as a pointer is a snapshot: it stays as it is while a
// cycle puts a newer one into its place, and only `find…` gives null.
#pragma once

#include "admindb/clients/client_rows.h"
#include "admindb/clients/client_updates.h"
#include "admindb/content/filesets.h"
#include "clientserver/cache/conflict_resolution.h"
#include "clientserver/cache/cycle.h"
#include "clientserver/cache/emm_devices.h"
#include "clientserver/cache/newcomers.h"
#include "clientserver/cache/status_writeback.h"
#include "clientserver/request_sender.h"
#include "clientserver/upgrade_batches.h"
#include "runtime/process/action_dispatcher.h"
#include "runtime/snapshot.h"
#include "runtime/version.h"

#include <QElapsedTimer>
#include <QObject>

#include "zephtor/zt_gpb/KioskProtocol.pb.h"
#include "zephtor/zt_gpb/ZTClientMessages.pb.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

namespace msg {
class ClientCertificates;
}

// What a device is told that has logged on.
struct LogonVerdict {
    std::shared_ptr<const DB_User> client{}; // null: refused
    bool isArchived = false;                 // therefore
    bool needsInventoryClient = false;
};

class ServerDBCache : public QObject {
    Q_OBJECT
public:
    static ServerDBCache& instance();
    // `mostWaiting` are the bytes of reports that wait, those of all clients together.
    explicit ServerDBCache(qint64 mostWaiting = usualMostWaiting());

    // Clients

    // Null when there is none.
    std::shared_ptr<const DB_User> findClient(ucgid_t id) const;
    std::shared_ptr<const ClientUpgradeInfo> findUpgradeInfo(ucgid_t id) const;

    bool isKnownClient(ucgid_t id) const;
    bool isClientLocked(ucgid_t id) const;
    ZTIClient::State getState(ucgid_t id) const; // Invalid, with a line in the log, when unknown
    bool isArchived(ucgid_t id) const { return getState(id) == ZTIClient::State::Archived; }
    // Both throw std::out_of_range when there is none.
    DB_User getAllowedUser(ucgid_t id) const;
    ClientUpgradeInfo getCachedClientData(ucgid_t id) const;
    // Without a value for an unknown client; empty for one that has never logged on.
    std::optional<QString> machineIdOf(ucgid_t id) const;
    // For both roads.
    const std::shared_ptr<msg::ClientCertificates>& certificates() const { return m_certificates; }

    // Decides which client of ours the device is, if any. Throws WrongSender.
    [[nodiscard]] LogonVerdict registerLogon(const ClientReport& device, const QString& version,
                                             const RequestSender& sender);
    // A computer that waits for a place in the model. False when one of that name waits already.
    bool addNewClient(const ClientReport& device);
    // The inventory service has a record of the client now.
    void clearNeedsInventoryClient(ucgid_t id);
    // A call that creates the records of these is under way: their logons make none.
    void beginInventoryCall(const std::vector<ucgid_t>& ids);
    void endInventoryCall(const std::vector<ucgid_t>& ids, const std::vector<ucgid_t>& created);
    // The client has been told its current name in place of this one. Versions before 13.2.0 don't
    // take it over.
    void queuePriorNameClear(ucgid_t id, const QString& priorName);

    // Reports: each takes the place of the one before, and the next cycle writes the last. What
    // waits of one client may take 8 MiB, and as much that of all unknown ids together; that of all
    // clients a quarter of the machine's memory, since a database can be away for hours. A report
    // beyond that isn't kept, and gives false.

    void updateUserStatus(ucgid_t id, qint32 modelNumber, const QHostAddress& address);
    [[nodiscard]] bool updateFilesetStatus(ucgid_t id, gpb_client::FilesetStatus status);
    [[nodiscard]] bool replaceFilesetStatuses(ucgid_t id, ReportedStatuses statuses);

    UpgradeBatches& upgradeBatches() { return m_upgradeBatches; }
    EmmDevices& emmDevices() { return m_emmDevices; }
    ConflictResolution& conflictResolution() { return m_conflictResolution; }

    // Sent to clients and boosters

    // In a frame, as they are sent: with their pictures they can take many megabytes. Empty
    // when they can't be sent.
    QByteArray getKioskCategories() const { return *m_kioskCategories.get(); }
    std::shared_ptr<const gpb_client::KioskFilesetInfoList> getKioskDownloadCounts() const;
    // The secret opens the inventory service to whoever has it. Without it: host and port alone.
    gpb_server::DjangoServerData getDjangoServerData(bool withSecret = true) const;
    gpb_server::DjangoServerData getMdmServerData(bool withSecret = true) const;
    qint32 getModelNumber() const { return m_modelNumber; }

    std::shared_ptr<const StatusModel> statusModel() const { return m_statusModel.get(); }

    // Exchange with the database

    // Writes what has been collected and reads everything anew, inside the caller's transaction on
    // this thread's connection. Requests see the new clients and the new model number once the
    // cycle is committed; one that isn't gives back to the cache all that it has taken.
    //
    // Does nothing while the admin server changes the model, unless that has kept it waiting for
    // half a minute and it `mayWait`: then it waits for the end of the change. One that may not has
    // no next cycle to leave the reports to, and tries for some seconds. One thread only.
    [[nodiscard]] Cycle syncData(bool mayWait = true);

    // `step` takes part in every cycle from now on, after those that were added before it. It stays
    // the caller's. On the cycle's thread.
    void addStep(CycleStep& step) { m_steps.push_back(&step); }

    // The next cycle reads also what only changes with the model.
    void markModelChanged() { m_modelChanged = true; }
    bool isModelChanged() const { return m_modelChanged; }

    // Tells devices and the REST clients where the companion's services are.
    void setMDMPreferences(const gpb_server::Preferences& preferences);
    gpb_server::Preferences
    applyPreferencesFromDatabase(const ZT::DatabaseConnectionPtr& connection);

    // Runs tasks one after another on a thread of their own.
    void enqueueTask(std::function<void()> task);
    // False when some are still to be done after that time.
    bool waitForTasks(std::chrono::milliseconds longest);

signals:
    void newAutoUserCreated(const QString& device_id, ucgid_t ucgid);

private:
    // What devices have reported since the last cycle.
    struct Collected {
        std::unordered_map<ucgid_t, ClientLogon> loginMap;
        std::unordered_set<ucgid_t> needsInventoryClientClearSet;
        std::unordered_map<ucgid_t, QString> priorNamesToClear;
        // Of clients that were added by hand; the same in both directions.
        std::unordered_map<ucgid_t, QString> firstMachineIds;
        std::unordered_map<QString, ucgid_t> firstClients;
        ReportsByClient<ClientCheckIn> userStatusMap;
        StatusReports statuses;
        // By client; all unknown ids under 0, where it may be too much after a failed cycle.
        std::unordered_map<ucgid_t, qint64> reportBytes;
        qint64 allReportBytes = 0;

        void addOlder(Collected&& older);
    };

    struct CompanionServers {
        gpb_server::DjangoServerData inventory;
        gpb_server::DjangoServerData mdm;
    };

    static qint64 usualMostWaiting();
    // Both under `m_cacheLock`.
    bool hasRoomForAll(qint64 bytes) const;
    bool takeRoom(ucgid_t client, qint64 bytes);

    void queueNewcomer(const ClientReport& device, const RequestSender& sender);
    // The machine id that a client got after the last cycle, and the client that a machine got;
    // empty and 0 for none. All three under `m_cacheLock`.
    QString firstMachineId(ucgid_t client) const;
    ucgid_t firstClient(const QString& machineId) const;
    bool takeFirstMachineId(ucgid_t client, const QString& machineId);

    bool lockCycle(const ZT::DatabaseConnectionPtr& connection, bool mayWait);
    bool readModelData(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle);
    void takeCollected(Cycle& cycle, bool withNewcomers);
    void writeCollected(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle);
    void writeClients(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle);
    void readClients(const ZT::DatabaseConnectionPtr& connection, Cycle& cycle);

    Snapshot<CachedClients> m_clients;
    const std::shared_ptr<msg::ClientCertificates> m_certificates;
    Snapshot<ClientUpgrades> m_clientUpgrades;
    Snapshot<QByteArray> m_kioskCategories;
    Snapshot<gpb_client::KioskFilesetInfoList> m_kioskDownloadCounts;
    Snapshot<StatusModel> m_statusModel;
    Snapshot<CompanionServers> m_companionServers;
    std::atomic<qint32> m_modelNumber{0};
    std::atomic<bool> m_modelChanged{true};
    UpgradeBatches m_upgradeBatches;

    const qint64 m_mostWaiting;
    // Held for moments: never while asking the database or anybody else.
    mutable std::mutex m_cacheLock;
    Collected m_collected;
    Collected m_written; // by a cycle that hasn't been committed yet; changed by its thread only
    std::unordered_map<ucgid_t, VersionInfo> m_clientVersions; // of each client's first logon
    std::unordered_set<ucgid_t> m_inventoryCalls;              // of clients that have just joined
    NewcomerQueue m_newcomers;

    // Of the cycle's thread
    QElapsedTimer m_lastSync;
    bool m_isModelServed = true; // false: a step has refused the one that was read last
    std::vector<CycleStep*> m_steps;
    std::vector<Newcomer> m_judged; // by this cycle
    EmmDevices m_emmDevices{*this};
    ConflictResolution m_conflictResolution{*this};

    ZT::ActionDispatcher m_tasks{"cache-tasks", 1}; // last: they use the others
};

// Whether new devices of this platform join the model by themselves.
bool desktopAutoAddApplies(quint8 platform);
// So many failures pause the upgrading of clients.
int clientUpgradeErrorThreshold();
