// Works out who gets what: a manifest for every desktop client and every smart group, and the two
// for devices that have none of their own. The content has been published before.
#pragma once

#include "runtime/db/connection.h"

namespace gpb_client {
class UserManifestResponse;
}

gpb_client::UserManifestResponse makeManifests(const ZT::DatabaseConnectionPtr& connection,
                                               qint32 modelNumber);
