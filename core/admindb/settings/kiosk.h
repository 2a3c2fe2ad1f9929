// What the kiosk on the clients shows beside its filesets.
#pragma once

#include "runtime/db/connection.h"

#include "zephtor/zt_gpb/KioskProtocol.pb.h"
#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

// The categories that an administrator has set up, or eight default ones. Uses the thread's
// connection.
gpb_kiosk::KioskCategoryResponse loadKioskCategories();
// False, after a line in the log, for a list that is no tree.
[[nodiscard]] bool storeKioskCategories(const ZT::DatabaseConnectionPtr& connection,
                                        const gpb_kiosk::KioskCategoryResponse& categories);

// How many clients have each revision installed from the kiosk.
gpb_client::KioskFilesetInfoList
dbUsersStatusGetKioskDownloadCounts(const ZT::DatabaseConnectionPtr& connection);
