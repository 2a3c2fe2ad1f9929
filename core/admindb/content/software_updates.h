// The link from a fileset that installs a software update to the web application's record of it.
#pragma once

#include "runtime/db/connection.h"

#include <QStringList>

struct PropertyMap;

// Not the platform letters of clients.
enum class UpdatePlatform {
    MacOs = 0,
    Windows = 1,
    Ios = 2,
    MacOsByMdm = 3,
    TvOs = 5,
    IpadOs = 6,
    VisionOs = 7,
    Linux = 8,
};

// The id of the row of `public.generic_update`; 0 when there is none.
quint32 dbSoftwareUpdate(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                         const QString& updateId, const QString& version, UpdatePlatform platform);
// The same for the update that a revision with these properties installs.
quint32 dbFilesetFindGenericUpdate(const ZT::DatabaseConnectionPtr& connection, quint32 revisionId,
                                   const PropertyMap& properties);

// macOS where nothing tells.
UpdatePlatform dbGetSoftwareUpdatePlatform(const ZT::DatabaseConnectionPtr& connection,
                                           quint32 revisionId, const QStringList& requirements,
                                           const QString& patchInstallerName);
