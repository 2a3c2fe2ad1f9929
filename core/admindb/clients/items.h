// The tree of clients, groups and clones: what an item is, and how it is found.
#pragma once

#include "inventory/ZTIClient.h"
#include "runtime/db/connection.h"
#include "runtime/ids.h"
#include "runtime/names/object_types.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

// The bits of an item's `flags`.
enum ItemFlag : quint32 {
    FLAG_DIRECTORY = 0x1,            // comes from a directory server
    FLAG_AUTOMATIC_MEMBERSHIP = 0x2, // a group whose members are computed
    FLAG_ORPHANED = 0x4,             // its directory entry has disappeared
    FLAG_REMOTE_WIPE = 0x8,
    FLAG_ARCHIVED = 0x20,
    // The web application sets these.
    FLAG_NOT_CLONABLE = 0x80,
    FLAGS_OF_DEPLOYMENT = 0x200 | 0x400,
};

struct DB_UserCloneGroupItem {
    ucgid_t id = 0;
    QString name{};
    QString comment{};
    ucgid_t parent_id = 0; // 0 at the root
    int type = 0;          // ItemType
    ucgid_t original_id = 0;
    quint32 flags = 0;
    QString serial_or_mac{};
    ZTIClient::State state = ZTIClient::State::Tracked;
    ZTIClient::ManagementMode management_mode = ZTIClient::ManagementMode::Managed;
};

constexpr bool isClientType(int type)
{
    return type == ItemType::Client || type == ItemType::IosClient ||
           type == ItemType::ChromebookClient || type == ItemType::EmmClient;
}
constexpr bool isCloneType(int type)
{
    return type == ItemType::Clone || type == ItemType::GroupClone;
}

// 0, or -1 when there is no such item. A clone has the name, comment and serial of its original;
// all else is its own.
int dbObjectsGetItem(const ZT::DatabaseConnectionPtr& connection, ucgid_t id,
                     DB_UserCloneGroupItem& item);

// The same for many, with one statement. Ids that name nothing are left out.
using ItemsById = std::unordered_map<ucgid_t, DB_UserCloneGroupItem>;
ItemsById dbObjectsGetItems(const ZT::DatabaseConnectionPtr& connection,
                            const std::vector<ucgid_t>& ids);

// Appends the items of one type, with their own columns and in the order of their ids: those in
// `parent`, else the clones of `original`, else all. With `anyOfFlags` only those that have one of
// these bits. An original for a type that is no clone throws DatabaseTextException.
void dbObjectsGetAllItemsVector(const ZT::DatabaseConnectionPtr& connection, int type,
                                std::optional<ucgid_t> parent, std::optional<ucgid_t> original,
                                std::vector<DB_UserCloneGroupItem>& items, quint32 anyOfFlags = 0);

bool dbUserCloneGroupExists(const ZT::DatabaseConnectionPtr& connection, ucgid_t id);
// Whether clients can be added there: to a group that exists, or to the root.
bool dbIsGroupOrRoot(const ZT::DatabaseConnectionPtr& connection, ucgid_t id);

// How many items have one of these bits.
int dbUserCloneGroupCountRemoteWipe(const ZT::DatabaseConnectionPtr& connection);

// Whether an item has this name (kItemExists) or this serial (kSerialExists), whatever the case;
// the oldest such item decides. Else 0. Only a serial of letters and digits counts, so a MAC
// address doesn't.
int dbFindClientsByNameOrSerial(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                                const QString& serial);

// Tells about a desktop, Apple or Android client; any pointer may be null. -1 when there is no such
// item, kNotApplicable for another type: then nothing is written.
int describeObjectForAudit(const ZT::DatabaseConnectionPtr& connection, ucgid_t id,
                           gpb_server::NameComment* nameComment, ucgid_t* parentId, quint32* flags,
                           int* type);

// The items as consoles know them, without rights, management mode and connection status.
std::map<ucgid_t, gpb_server::UserClientGroupCloneData>
dbUserClientsGroupsData(const ZT::DatabaseConnectionPtr& connection,
                        const std::unordered_set<ucgid_t>& ids);
