// Brings the directories' extract into the tree of clients: domains and groups become groups, and a
// group's membership in another one a group clone. Users and computers never become items; a group
// finds its members by its smart filter.
//
// Runs in the caller's transaction. Until that ends, no other import begins and no new extract is
// published.
#pragma once

#include "admindb/clients/items.h"

#include <functional>

// An item that consoles have to be told of, as it is after the import.
struct ImportedItem {
    DB_UserCloneGroupItem item;
    bool isNew = false;
};

// The smart filter of the group that stands for a directory's.
using DirectoryGroupRule = std::function<QByteArray(const QString& dn, const QString& name)>;

// Takes the servers that have flag bit 0, below the group "LDAP Groups". The result has parents
// before their children, and originals before their clones.
//
// Every group of the extract is in it and has its filter written, also when it is as it was: that
// makes the admin server evaluate it against the new extract.
std::vector<ImportedItem> importLdapGroups(const ZT::DatabaseConnectionPtr& connection,
                                           const DirectoryGroupRule& ruleOf);
