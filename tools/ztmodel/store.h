// What an update of the model does to the files in the data folder. Every step can be done again:
// the next run finishes what a killed one has left. Failures throw.
#pragma once

#include "runtime/db/connection.h"

struct Fork {
    quint32 fileId;
    char kind; // 'D' or 'R'
};

// Puts the work copies into the store, and gives each changed revision its next version and a
// container. The work copies stay; they are the result.
std::vector<Fork> publishContent(const ZT::DatabaseConnectionPtr& connection);

// After the commit, in a transaction of its own: removes those work copies that are still the
// published ones, and what is left of deleted revisions and files.
void removeLeftovers(const ZT::DatabaseConnectionPtr& connection, const std::vector<Fork>& forks);
