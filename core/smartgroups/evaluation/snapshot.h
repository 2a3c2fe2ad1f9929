// All that one pass reads from the database.
#pragma once

#include "admindb/directories/directory_extract.h"
#include "admindb/groups/identities.h"
#include "smartgroups/rules/expression.h"

#include <unordered_set>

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
        RulePtr rule; // null: nobody is in it
        bool isFast = false;
        QByteArray definition = {}; // what the rule was read from

        bool asksForDirectory() const;
    };

    // Reads only what the groups need. A fast pass has `others` besides, and every group for which
    // the reports that it asks for anyway are enough.
    //
    // Groups that would lose or gain members for a wrong reason are left out: those with a rule
    // that can't be read, and as long as the user names haven't been loaded, those that ask for
    // directory users.
    //
    // Inside a transaction of the caller he keeps model updates out.
    static SmartFilterMembershipData getTheData(const DatabaseConnectionPtr& connection,
                                                Scope scope, const UserCache& userNames,
                                                const std::unordered_set<ucgid_t>& others = {});

    // The rest, if any group asks for it. A large directory takes a minute: neither a thread that
    // others need nor a lock should wait for this.
    void readDirectory(const DatabaseConnectionPtr& connection);
    bool asksForDirectory() const;

    bool isFastOnly = false;
    quint32 modelNumber = 0; // of the model that groups and clients were read from
    std::map<ucgid_t, Group> groups;
    std::vector<PerUserExpressionData> perUser; // by ascending id; without directory entries yet

    // Empty until they are read.
    std::unordered_map<ucgid_t, DB_UserIdentity::List> identities;
    std::vector<LDAPExtractInformation> directory;
};

} // namespace ZT
