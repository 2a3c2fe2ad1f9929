// The advisory locks of the database, in the order in which a transaction takes them. Each is held
// until the outermost transaction ends (DatabaseConnection::advisoryTransactionLock).
//
// The web application takes the first and the third by the same keys.
#pragma once

#include "zephtor/zt_gpb/ZTDjangoRestMessages.pb.h"

#include <QtGlobal>

// 14. Whoever updates or reverts the model has it alone, for as long as that takes. Consoles'
// changes share it, and are refused meanwhile.
constexpr quint64 kModelLock = zt_rest_server::MODEL_UPDATE_RUNNING_KEY;

// Whoever saves the preferences: else one would write back what it has read before another's
// change.
constexpr char kLockPreferences[] =
    "SELECT pg_advisory_xact_lock('admin.preferences'::regclass::bigint)";

// 7. Alone: the client server's cycle, which writes what devices have reported and reads what has
// changed; an update of the model; whoever adds clients, since the cycle enrols newcomers and two
// would take the same name; and whoever schedules a wipe, of which there may be one. Shared, and
// only if it is free: what reads the whole fleet, or writes the members of smart groups.
constexpr quint64 kCycleLock = zt_rest_server::MODEL_UPDATE_SYNC_KEY;

// Whoever changes files, folders or revisions, through lockFilesetContent. An update of the model
// as well, because the end of an upload takes none of the locks above.
constexpr quint64 kContentLock = 900;

// Whoever creates, changes or deletes associations: whether one is admitted depends on the others.
constexpr quint64 kAssociationsLock = 1022;

// Whoever makes groups and clones of what the directory servers hold.
constexpr char kLockDirectoryImport[] =
    "SELECT pg_advisory_xact_lock('admin.ldap_extract'::regclass::bigint)";

// The trigger admin.pass_explicit_client_id has one more, for the sequence of the items' ids.
