// The tree of filesets and their groups as consoles show it: with revisions, their dependencies in
// both directions, and the level that the administrators have on each item.
#pragma once

#include "admindb/access/permissions.h"

namespace gpb_server {
class FilesetData;
}

// A serialised FilesetDataResponse: the groups, then the filesets by parent and name. What is
// hidden is left out, and so is all below a hidden group.
QByteArray dbFilesetsGetAllFilesetsAndGroups(const ZT::DatabaseConnectionPtr& connection,
                                             const AdminIds& admins);

// One item, also a hidden one. -1 when there is none.
int dbFilesetGetFilesetDataForID(const ZT::DatabaseConnectionPtr& connection, quint32 filesetId,
                                 const AdminIds& admins, gpb_server::FilesetData& data);
int dbFilesetGetFilesetGroupDataForID(const ZT::DatabaseConnectionPtr& connection, quint32 groupId,
                                      const AdminIds& admins, gpb_server::FilesetData& data);

// Deletes the levels whose fileset, group or administrator is gone.
void dbObjectsPurgeAdminPermissions(const ZT::DatabaseConnectionPtr& connection);
