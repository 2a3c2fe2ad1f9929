// What the admin server process counts, under "/metrics" beside the metrics of the whole system.
// Without a running exposer nothing is counted.
#pragma once

#include "messaging/message.h"
#include "runtime/db/connection.h"

// Gives the metrics their first values. Once, when the database is open.
void initAdminSystemMetrics(const ZT::DatabaseConnectionPtr& connection);

void updateDirectoryMetric(bool isServerConfigured);
void updateClientCountMetrics(const ZT::DatabaseConnectionPtr& connection);

// The web application has installed a content pack ("api.content_pack_imported").
void recordContentPackImport(const msg::Message& message);
