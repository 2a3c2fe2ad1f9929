// The advisory locks of the database, in the order in which a transaction takes them, and the rows
// that come after them. All are held until the outermost transaction ends
// (DatabaseConnection::advisoryTransactionLock).
//
// The web application takes the first and the third by the same keys.
#pragma once

#include "runtime/db/connection.h"

#include "zephtor/zt_gpb/ZTDjangoRestMessages.pb.h"

#include <vector>

// 14. Whoever updates or reverts the model has it alone, for as long as that takes. Consoles'
// changes share it, and are refused meanwhile.
constexpr quint64 kModelLock = zt_rest_server::MODEL_UPDATE_RUNNING_KEY;

// Whoever saves the preferences: else one would write back what it has read before another's
// change.
constexpr char kLockPreferences[] =
    "SELECT pg_advisory_xact_lock('admin.preferences'::regclass::bigint)";

// 7. Alone: the client server's cycle, which writes what devices have reported and reads what has
// changed, and an update of the model. Shared, and only if it is free: what reads the whole fleet,
// or writes the members of smart groups. No console's request takes it, since a cycle of a large
// fleet lasts half a minute.
constexpr quint64 kCycleLock = zt_rest_server::MODEL_UPDATE_SYNC_KEY;

// Whoever adds clients: two would take the same name. A cycle as well, but only when it has
// newcomers, and at its end.
constexpr quint64 kNewClientsLock = 1023;

// Whoever schedules a wipe, of which there may be one.
constexpr quint64 kWipeLock = 1024;

// Whoever changes files, folders or revisions, through lockFilesetContent. The sandbox's update of
// the model as well (tools/ztmodel): the end of an upload takes none of the locks above.
constexpr quint64 kContentLock = 900;

// Whoever creates, changes or deletes associations: whether one is admitted depends on the others.
constexpr quint64 kAssociationsLock = 1022;

// Whoever makes groups and clones of what the directory servers hold.
constexpr char kLockDirectoryImport[] =
    "SELECT pg_advisory_xact_lock('admin.ldap_extract'::regclass::bigint)";

// The trigger admin.pass_explicit_client_id has one more, for the sequence of the items' ids.

// The rows of these items in admin.user_clone_group, and those of these clients in admin.user, in
// the order of the ids. Whoever writes to several of them locks them first: two who take them in
// different orders wait for each other, and a cycle takes those of all devices that it has heard
// of.
void lockItemRows(const ZT::DatabaseConnectionPtr& connection, const std::vector<qint64>& items);
void lockClientRows(const ZT::DatabaseConnectionPtr& connection,
                    const std::vector<qint64>& clients);
