/*
 * Keeps the inventory's imaging data in memory and writes changed serials into the model. start
 * runs a refresh in the background and then schedules itself again. refresh compares the inventory
 * with the last snapshot, writes the differences in one transaction, replaces the snapshot after
 * the commit and then tells the consoles. serialInfo reads only the snapshot and needs no
 * database.
 */
#include "adminserver/imaging_serials.h"

#include "admindb/locks.h"
#include "adminserver/admin_threads.h"
#include "messaging/change_data_manager.h"
#include "rest/restriction_manager.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/transaction.h"
#include "runtime/log.h"
#include "runtime/singleton.h"

#include <QElapsedTimer>
#include <QScopeGuard>
#include <QTimer>

#include <algorithm>

using namespace std::chrono_literals;

namespace {

// A client counts as changed when any of its imaging data differs, not just the serial. One with
// an empty serial is left out, so nothing overwrites what the model has.
std::map<ucgid_t, QString> changedSerials(const ImagingInformationById& before,
                                          const ImagingInformationById& now)
{
    std::map<ucgid_t, QString> serials;
    for (const auto& [id, client] : now) {
        const auto known = before.find(id);
        if (!client.serial.isEmpty() && (known == before.end() || known->second != client))
            serials.emplace(id, client.serial);
    }
    return serials;
}

} // namespace

ImagingSerialsCache& ImagingSerialsCache::instance()
{
    return mainThreadSingleton<ImagingSerialsCache>();
}

void ImagingSerialsCache::start(const RestrictionManager& locks)
{
    // `locks` is held by reference from one run to the next, so it has to live as long as the runs
    // go on.
    admin_threads::runInBackground([this, &locks] {
        QElapsedTimer clock;
        clock.start();
        if (locks.isLocked(kModelRevertKey))
            logMessage(kLogTrace, "[%1] Revert Model in progress, doing nothing",
                       "void ImagingSerialsCache::fetchImagingSerials()");
        else
            fetchImagingSerials();
        // Reading a large fleet's inventory keeps the database busy for seconds.
        const std::chrono::milliseconds took(clock.elapsed());
        // A run of 0.5 seconds gives 10 seconds, raised to 20; one of 3 seconds gives 60; one of
        // 30 seconds gives 600, cut to 300.
        const auto pause = std::clamp<std::chrono::milliseconds>(20 * took, 20s, 5min);
        // The timer needs a thread with an event loop, so it is started on the thread of this
        // object.
        QMetaObject::invokeMethod(this, [this, &locks, pause] {
            QTimer::singleShot(pause, this, [this, &locks] { start(locks); });
        });
    });
}

void ImagingSerialsCache::fetchImagingSerials()
{
    // An exception has to end here, or start would never get to schedule the next run.
    try {
        refresh();
    } catch (const std::exception& error) {
        logMessage(kLogFatal, "Unable to refresh imaging serial cache; reason = %1", error.what());
    }
}

void ImagingSerialsCache::refresh()
{
    const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
    ZT::DatabaseTransaction transaction(QStringLiteral("Admin DB: process serials"), connection);
    if (!connection->advisoryTransactionLock(kCycleLock, ZT::DatabaseConnection::TryLock |
                                                             ZT::DatabaseConnection::SharedLock))
        return;
    ImagingInformationById clients = imagingInventoryData(connection, {});
    // Taken before anything is written: if forgetWrittenSerials is called during this run, the
    // flag is set again and holds for the next one.
    const bool isOutdated = m_isWrittenOutdated.exchange(false);
    // When writing or committing throws, this puts the flag back, so that the full comparison
    // isn't lost.
    auto keepOutdated =
        qScopeGuard([&] { m_isWrittenOutdated = m_isWrittenOutdated || isOutdated; });
    const std::map<ucgid_t, QString> serials =
        changedSerials(isOutdated ? ImagingInformationById() : *m_clients.get(), clients);
    const std::vector<ucgid_t> written = dbUpdateSerials(connection, serials);
    transaction.commit();
    keepOutdated.dismiss();
    m_clients.set(std::move(clients)); // only now: what wasn't written counts as changed next time

    if (written.empty())
        return;
    gpb_server::ChangePacket packet;
    packet.set_change_type(gpb_server::ZTS_CHANGE_USER);
    for (const ucgid_t id : written) {
        gpb_server::UserClientGroupCloneData& item = *packet.add_ucg_data();
        item.set_id(id);
        item.set_serialormac(serials.at(id).toStdString());
    }
    ChangeDataManager::instance().addChangeDataPacket(std::move(packet));
    ChangeDataManager::instance().flush();
}

ImagingInformation ImagingSerialsCache::serialInfo(ucgid_t id) const
{
    const auto clients = m_clients.get();
    const auto client = clients->find(id);
    return client == clients->end() ? ImagingInformation() : client->second;
}
