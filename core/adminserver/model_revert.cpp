/*
 * Has the web application revert the model and then brings the admin server's own state in line.
 * revertModel leaves a note before it asks; followUpModelRevert removes undone uploads, makes both
 * caches forget what they wrote, and deletes the note last, so a failure on the way leaves it for
 * another try.
 */
#include "adminserver/model_revert.h"

#include "admindb/locks.h"
#include "adminserver/imaging_serials.h"
#include "adminserver/smart_groups.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/uploads.h"
#include "filesets/store/work_copies.h"
#include "rest/clients.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/transaction.h"
#include "runtime/log.h"
#include "runtime/paths.h"
#include "smartgroups/admin_rebuild.h"

#include <QFile>
#include <QScopeGuard>

#include <atomic>
#include <mutex>

namespace {

std::atomic<int> revertsUnderWay{0}; // of this process

QString notePath()
{
    return adminWorkFolderPath(serverPaths().dataFolder) + "/reverted";
}

} // namespace

NetworkReply revertModel(bool force)
{
    // The counter has to be down again before the follow-up below, which would otherwise find this
    // revert still under way and do nothing. That is why the guard lives in a lambda.
    const NetworkReply reply = [force] {
        // Raised before the note is written, so that a follow-up on another thread doesn't delete
        // the note of a revert that has just begun.
        ++revertsUnderWay;
        const auto end = qScopeGuard([] { --revertsUnderWay; });
        noteModelRevert();
        return SchemaRestClient::instance().revertSchema(force);
    }();
    // After a failure too, but not before that is answered: when the connection breaks, the web
    // application goes on.
    if (!reply.failed())
        followUpModelRevert();
    return reply;
}

void noteModelRevert()
{
    if (!makeAdminWorkFolder() || !QFile(notePath()).open(QIODevice::WriteOnly))
        logMessage(kLogFatal, "%1 can't be written, uploads that a revert undoes may stay",
                   notePath());
}

void followUpModelRevert()
try {
    static std::mutex mutex;
    // Whoever finds another follow-up at work leaves at once instead of waiting.
    const std::unique_lock onlyOne(mutex, std::try_to_lock);
    if (!onlyOne || revertsUnderWay > 0 || !QFile::exists(notePath()))
        return;
    const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
    ZT::DatabaseTransaction transaction(QStringLiteral("ADM, reverted model"), connection);
    // Shared with all changes; whoever reverts or updates the model has it alone.
    if (!connection->advisoryTransactionLock(kModelLock, ZT::DatabaseConnection::TryLock |
                                                             ZT::DatabaseConnection::SharedLock))
        return;
    removeUndoneUploads(connection);
    transaction.commit();
    smartFilterRebuild().forgetWrittenMembership();
    ImagingSerialsCache::instance().forgetWrittenSerials();
    // A revert that has begun in the meantime needs the note for its own follow-up.
    if (revertsUnderWay == 0)
        QFile::remove(notePath());
} catch (const std::exception& error) {
    logMessage(kLogFatal, "The revert of the model can't be followed up yet: %1", error.what());
}
