// The tree and the state of its clients in the messages that consoles get. States and management
// modes are as stored.
#pragma once

#include "admindb/access/permissions.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <functional>
#include <unordered_map>
#include <unordered_set>

// Fills the records of those ids that are desktop clients, and gives these ids.
std::unordered_set<ucgid_t> bulkDBUsersTableGetUserStatus(
    const ZT::DatabaseConnectionPtr& connection,
    const std::unordered_map<ucgid_t, gpb_server::UserStatusData*>& records);
// 0, or -1 when it is none.
int bulkDBUsersTableGetUserStatus(const ZT::DatabaseConnectionPtr& connection, ucgid_t id,
                                  gpb_server::UserStatusData* record);

// Fills the records of the items that exist; only desktop clients get `status_data`. The level is
// that of administrator 0. Serial and management mode stay as they are.
void bulkDBUserClientGroupData(
    const ZT::DatabaseConnectionPtr& connection,
    const std::unordered_map<ucgid_t, gpb_server::UserClientGroupCloneData*>& records);
void fillUcgDataForId(const ZT::DatabaseConnectionPtr& connection, ucgid_t id,
                      gpb_server::UserClientGroupCloneData* record);

// The bytes of a UserClientGroupCloneDataList with every item but those that are themselves hidden
// from the administrators. Clones have their own columns, so no name.
QByteArray dbObjectsGetAllUsersGroupsAndClones(const ZT::DatabaseConnectionPtr& connection,
                                               const AdminIds& admins, quint32* count = nullptr);

// The bytes of a UserStatusDataResponse: the desktop clients, then the mobile devices that aren't
// such a client too. `complete` adds what the database doesn't know, user names and serials, and
// leaves out those for which it gives false.
QByteArray
dbUsersGetAllClientsStatus(const ZT::DatabaseConnectionPtr& connection,
                           const std::function<bool(gpb_server::UserStatusData&)>& complete);
