// Turns what clients have reported about their filesets into rows, with a few statements for
// thousands of clients.
#pragma once

#include "admindb/content/filesets.h"
#include "clientserver/cache/status_merge.h"

// What the write-back has to know of the published model.
struct StatusModel {
    FilesetDependencyMap dependencies;
    IDSet macOsUpdates; // revisions
};

StatusModel readStatusModel(const ZT::DatabaseConnectionPtr& connection);

// Inside the caller's transaction. Left out are the reports of ids that are no clients, and, with a
// line in the log, what the database can't hold. Other failures throw.
void writeFilesetStatuses(const ZT::DatabaseConnectionPtr& connection, const StatusReports& reports,
                          const StatusModel& model);
