// All that one pass reads from the database, so that it can go on without it.
#pragma once

#include "admindb/directories/directory_extract.h"
#include "admindb/groups/identities.h"
#include "smartgroups/rules/expression.h"

class UserCache;

namespace ZT {

struct SmartFilterMembershipData {
    enum Scope {
        Published,     // groups and clients as of the last model update: what devices are told
        PublishedFast, // of these groups those that are marked for fast evaluation
        Administered,  // as they are in the consoles' tree
    };

    struct Group {
        quint32 filterId = 0;
        RulePtr rule; // null when the definition can't be read: it has no members
        bool isFast = false;
    };

    // Reads only what the groups need. Those that ask for directory users are left out as long as
    // the user names haven't been loaded: they would lose their members.
    // For what is published no transaction may be open; otherwise the caller keeps model updates
    // out.
    static SmartFilterMembershipData getTheData(const DatabaseConnectionPtr& connection,
                                                Scope scope, const UserCache& userNames);

    bool isFastOnly = false;
    std::map<ucgid_t, Group> groups;
    std::vector<PerUserExpressionData> perUser; // by ascending id; without directory entries yet
    std::unordered_map<ucgid_t, DB_UserIdentity::List> identities;
    std::vector<LDAPExtractInformation> directory;
};

} // namespace ZT
