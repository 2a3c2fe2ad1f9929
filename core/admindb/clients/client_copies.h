// Duplicates, which are new clients like an existing one, and clones, which show a client or group
// in a further place.
#pragma once

#include "admindb/access/permissions.h"
#include "admindb/clients/client_context.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <unordered_map>
#include <unordered_set>

// The names of the duplicates that one request makes. Reading what is taken goes through all
// clients, so it is done once.
class DuplicateNames {
public:
    DuplicateNames(const ZT::DatabaseConnectionPtr& connection,
                   const std::vector<ucgid_t>& originals);

    // "lab.3": the name with the lowest number that no item has, no machine has reported, and no
    // earlier call has given.
    QString take(const QString& original);

private:
    std::unordered_map<QString, std::unordered_set<qint64>> m_taken; // by "lab." in lower case
};

struct DuplicationOptions {
    ZTIClient::State state = ZTIClient::State::Untracked;
    AdminIds admins{}; // what their levels block is left out
    bool withClones = false;
};

struct Duplication {
    int result = 0; // a refusal (result_codes.h): then nothing stays, and the lists are empty
    gpb_server::UserClientGroupCloneDataList items{}; // the duplicate, then its clones
    gpb_server::Associations associations{};
    BlockedClonesByReason blocked{}; // the original itself, or some of its clones
};

// The duplicate has the original's parent, comment, platform, levels and associations, and its
// flags but for a wipe and the archive. The caller holds the lock that new_clients.h names.
[[nodiscard]] Duplication duplicateUserRecord(ClientContext& context, ucgid_t original,
                                              DuplicateNames& names,
                                              const DuplicationOptions& options);

// Gives the clones that were made, with their ids; those that may not be are left out.
gpb_server::CloneItemResponse dbObjectsCloneItems(const ZT::DatabaseConnectionPtr& connection,
                                                  const gpb_server::CloneItemResponse& request);
