// The tree of clients, groups and clones.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <map>
#include <unordered_set>

// The oldest item with exactly this name; 0 when there is none.
ucgid_t dbObjectsGetIDByName(const ZT::DatabaseConnectionPtr& connection, const QString& name);

// The names of all items.
std::unordered_set<QString> dbItemNames(const ZT::DatabaseConnectionPtr& connection);

// The items as consoles know them, without rights, management mode and connection status.
std::map<ucgid_t, gpb_server::UserClientGroupCloneData>
dbUserClientsGroupsData(const ZT::DatabaseConnectionPtr& connection,
                        const std::unordered_set<ucgid_t>& ids);
