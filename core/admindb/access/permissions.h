// What each administrator may do with the items of the clients' tree (KeyType::Device), with
// filesets and with fileset groups. All functions throw when a statement fails.
#pragma once

#include "admindb/access/object_names.h"
#include "runtime/ids.h"

#include <QSet>

#include <unordered_set>

// A lower level grants more; an item without a row has Full. Any other number can be stored too.
namespace AdminPermissionLevel {
enum Value : int {
    Full = 0,
    Change = 1, // but not delete
    Read = 2,
    Hidden = 3,
};
} // namespace AdminPermissionLevel

// The administrators that a session stands for; the lowest of their levels counts.
using AdminIds = QSet<quint32>;
using LevelsById = std::unordered_map<quint64, int>;

// Sets the level on the item, with `recursive` on all below it too, and returns what it has
// written: groups before filesets, by id. Hidden is set on the item alone and takes the
// administrator's rows below it away.
std::vector<NamedObject> dbObjectsSetAdminPermissions(const ZT::DatabaseConnectionPtr& connection,
                                                      const ObjectKey& item, quint32 adminId,
                                                      int level, bool recursive);

// Gives a new item the levels that its parent has.
void dbUserInheritParentAdminPermissions(const ZT::DatabaseConnectionPtr& connection,
                                         ucgid_t newItem, ucgid_t parent);
// The same for many items with one statement. None of them is the parent of another.
void dbUsersInheritParentAdminPermissions(const ZT::DatabaseConnectionPtr& connection,
                                          const std::vector<ucgid_t>& newItems);

// What follows reads levels. Without administrators everybody's rows count.

// Rows as they are stored. Filesets and their groups share one range of ids, and come together.
int dbObjectsGetAdminItemPermissions(const ZT::DatabaseConnectionPtr& connection,
                                     const ObjectKey& item, const AdminIds& admins);
LevelsById dbObjectsGetAdminItemPermissions(const ZT::DatabaseConnectionPtr& connection,
                                            quint32 keyType, const std::vector<quint64>& ids,
                                            const AdminIds& admins);
LevelsById dbObjectsGetPermissionsMapForAdmins(const ZT::DatabaseConnectionPtr& connection,
                                               const AdminIds& admins, quint32 keyType);

// The rule for what an administrator may do, which all checks of requests ask:
//
// - A thing's own stored level decides; of several administrators the lowest.
// - Without one it has that of the nearest group above it which is stored as Full or Hidden, and
//   Full when there is none. Change and Read on a group say nothing of what it holds: who means
//   that sets them on all below it.
// - A clone has at least the level of its original, through which it reaches the client.
// - An association has that of the item it is stored with, a revision and a file that of their
//   fileset.

// The most restricting level among things of the types Device, Association, Fileset, FilesetGroup
// (whichever of the two has the id), FilesetRevision and File. What doesn't exist is Full.
int dbHighestAdminLevel(const ZT::DatabaseConnectionPtr& connection,
                        const std::vector<ObjectKey>& things, const AdminIds& admins);

// The filesets and their groups that stand above `level`.
IDSet dbFilesetsAboveLevel(const ZT::DatabaseConnectionPtr& connection, int level,
                           const AdminIds& admins);

// For lists: the clients and groups (Device), or the filesets and their groups, that are Hidden.
std::unordered_set<quint64> dbHiddenFromAdmins(const ZT::DatabaseConnectionPtr& connection,
                                               quint32 keyType, const AdminIds& admins);

enum CloneBlockReason : int {
    DirectAccessBlock = 0,      // one of the administrators has Hidden on the item
    ParentGroupAccessBlock = 1, // one has Read or more on a group above it
};
using BlockedClonesByReason = std::unordered_map<int, QSet<ucgid_t>>;

// Those of the items that may not be cloned; one can be there for both reasons.
BlockedClonesByReason dbGetBlockedClonesByPermission(const ZT::DatabaseConnectionPtr& connection,
                                                     const QSet<ucgid_t>& items,
                                                     const AdminIds& admins);
