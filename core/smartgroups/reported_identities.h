// The user accounts that clients have told of, until they are written. Any thread may add.
#pragma once

#include "admindb/groups/identities.h"

#include <mutex>

namespace gpb_server {
class ClientIdentitySet;
}

class ReportedIdentities {
public:
    // Replaces what the client has told before. Names that are too long, or too many, are left out.
    void addIdentitiesForClient(ucgid_t client, const gpb_server::ClientIdentitySet& identities);

    // In a transaction of its own. When that throws, they wait for the next time.
    void syncUserIdentities(const ZT::DatabaseConnectionPtr& connection);

private:
    std::mutex m_mutex;
    std::map<ucgid_t, DB_UserIdentity::List> m_waiting;
};
