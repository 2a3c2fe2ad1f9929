// The user accounts that have been seen on each desktop client. Nothing here deletes one.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <map>
#include <unordered_map>
#include <vector>

// A client has one for each short name; case counts.
struct DB_UserIdentityRecord {
    QString short_name;
    QString domain_name;
};

class DB_UserIdentity {
public:
    using List = std::vector<DB_UserIdentityRecord>;

    // Every evaluation reads them all: no client gets more, whatever it reports in its life.
    static constexpr size_t kMostOfOneClient = 10'000;

    static std::unordered_map<ucgid_t, List>
    getAllIdentities(const ZT::DatabaseConnectionPtr& connection);

    // Adds those that are new and changes the domain of the others where it differs; of a short
    // name that comes twice the first counts. What the database refuses is logged, and costs no
    // other client anything. Throws when the stored ones can't be read or the connection is lost.
    static void storeIdentities(const ZT::DatabaseConnectionPtr& connection,
                                const std::map<ucgid_t, List>& reported);
};
