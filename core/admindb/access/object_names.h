// What objects are called, for audit records and change packets. Each function is one statement.
#pragma once

#include "runtime/db/connection.h"
#include "runtime/names/object_key.h"

#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

// An item, fileset or fileset group. A clone has the texts of its original.
struct NamedObject {
    ObjectKey key;
    ObjectKey parent;
    std::string name;
    std::string comment;
    std::string serialOrMac = {}; // from dbNamedObject alone
};

// For keys of the types Device, Fileset and FilesetGroup.
std::optional<NamedObject> dbNamedObject(const ZT::DatabaseConnectionPtr& connection,
                                         const ObjectKey& key);

using ObjectIds = std::unordered_set<quint64>;
using ObjectNames = std::unordered_map<quint64, std::string>;

// Of items (KeyType::Device), filesets, fileset groups, files or folders; nothing for other types.
// Ids that name nothing are left out.
ObjectNames dbObjectNames(const ZT::DatabaseConnectionPtr& connection, quint32 keyType,
                          const ObjectIds& ids);

struct RevisionName {
    quint32 id = 0;
    std::string name;
    bool isDefault = false;
};
using RevisionNames = std::unordered_map<quint64, std::vector<RevisionName>>;

// The revisions of each of the filesets, in the order of their ids.
RevisionNames dbRevisionNames(const ZT::DatabaseConnectionPtr& connection,
                              const ObjectIds& filesets);

struct FileOwner {
    quint32 fileset = 0;
    quint32 revision = 0;
};
std::optional<FileOwner> dbFileOwner(const ZT::DatabaseConnectionPtr& connection, quint32 file);
