#include "admindb/content/folder_repair.h"

#include "admindb/content/content_changes.h"
#include "admindb/content/content_removal.h"
#include "admindb/content/content_tree.h"
#include "admindb/content/fileset_changes.h"
#include "admindb/locks.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"

bool dbFoldersFindBadFolderAndFix(const ZT::DatabaseConnectionPtr& connection)
{
    ZT::DatabaseTransaction transaction(QStringLiteral("folder repair"), connection);
    if (!connection->advisoryTransactionLock(kModelLock, ZT::DatabaseConnection::TryLock |
                                                             ZT::DatabaseConnection::SharedLock)) {
        logMessage(kLogFatal, "The folders can't be merged while the model is being updated or "
                              "reverted. Try again after that.");
        return false;
    }
    lockFilesetContent(connection);
    ZT::DatabaseQuery duplicates(
        connection,
        "SELECT id, lowest FROM (SELECT id, min(id) OVER (PARTITION BY parent_id, name) "
        "AS lowest FROM admin.folder WHERE parent_id IS NOT NULL) folders "
        "WHERE id > lowest AND id >= ? ORDER BY id DESC");
    duplicates.addBindValue(kFirstOrdinaryFolder);
    ZT::logFailure([&] { duplicates.exec(); },
                   "dbFoldersGetAllFoldersInDBForFixes: unable to fetch all folders, reason = %1");

    const DBFolderGetter folders(connection);
    while (duplicates.next()) {
        DB_Folder source, target;
        // They may have been merged with their parents by now.
        if (folders.getFolder(duplicates.valueUInt(0), source) != 0 ||
            folders.getFolder(duplicates.valueUInt(1), target) != 0)
            continue;
        dbFilesTouchAllFilesetRevisionsWithFolderTrees(connection, {source.id, target.id});
        logMessage(kLogInfo, "in parent [%1] merging: %2 : %3 to :   %4 : %5 ", source.parent_id,
                   source.name, source.id, target.name, target.id);
        dbFoldersMergeFolder(connection, source.id, target.id);
    }
    transaction.commit();
    return true;
}
