// The user accounts that clients have told of, until they are written. Any thread may add.
#pragma once

#include "admindb/groups/identities.h"
#include "runtime/budget.h"

#include <mutex>

namespace gpb_server {
class ClientIdentitySet;
}

class ReportedIdentities {
public:
    // In bytes: what the sets of all clients may hold together, those of the usual size aside.
    explicit ReportedIdentities(qint64 room = 256 << 20) : m_room(room, kUsualSize) {}

    // Replaces what the client has told before. Names that are too long, or too many, are left out,
    // and so is a set for which there is no room.
    void addIdentitiesForClient(ucgid_t client, const gpb_server::ClientIdentitySet& identities);

    // In a transaction of its own. When that throws, they wait for the next time.
    void syncUserIdentities(const ZT::DatabaseConnectionPtr& connection);

private:
    static constexpr qint64 kUsualSize = 8 << 10;

    Budget m_room;
    std::mutex m_mutex;
    std::map<ucgid_t, DB_UserIdentity::List> m_waiting;
    std::map<ucgid_t, Budget::Share> m_shares; // of each that waits
};
