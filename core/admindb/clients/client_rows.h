// What desktop clients report about themselves: bulk reads for the caches, smart groups and
// reports.
#pragma once

#include "admindb/clients/client_report.h"
#include "inventory/ZTIClient.h"
#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <QStringList>

#include <unordered_map>
#include <unordered_set>
#include <vector>

// A client's row, or a mobile device's.
struct DB_User {
    quint32 id = 0; // of the row; 0 for none
    QString name;
    QString comment;
    QString unique_machine_id;
    QHostAddress ip_address;
    quint64 free_root_space = 0;
    quint64 last_connected = 0; // seconds since 1970
    quint32 status = 0;         // not 0: locked out
    bool new_user_flag = false; // waits for the next model update
    quint8 platform = 0;        // platform code
    ucgid_t ucg_id = 0;
    quint32 model_version = 0;
    bool needs_inventory_client = false;
    ZTIClient::State state = ZTIClient::State::Untracked;
    QString serial_or_mac;
    QString prior_name;
    ZTIClient::ManagementMode management_mode = ZTIClient::ManagementMode::Managed;

    // Of mobile devices only
    int device_type = 0;
    QString auth_username;
};

using ClientRecords = std::unordered_map<ucgid_t, DB_User>;
// Lower-case names, prior names too, to the records that bear them.
using ClientNameIndex = std::unordered_map<QString, std::vector<const DB_User*>>;

// The indexes point into the records: move them together and never copy them.
struct CachedClients {
    ClientRecords records;
    ClientNameIndex byName;
    std::unordered_multimap<QString, const DB_User*> byMachineId;

    ClientRecords waiting;            // of the next model update; in no index
    std::vector<quint32> surplusRows; // whose client has an older one

    void index(const DB_User& client); // one of the records
};

// The clients that are part of the model, for the server's cache.
CachedClients dbUsersGetUserCachedInfo(const ZT::DatabaseConnectionPtr& connection);
// Adds those that have become part of it since.
void dbAddCachedClients(const ZT::DatabaseConnectionPtr& connection,
                        const std::vector<ucgid_t>& ids, CachedClients& clients);
// Takes the client from such rows: administrators then see the machine as a conflict.
void dbReleaseSurplusRows(const ZT::DatabaseConnectionPtr& connection,
                          const CachedClients& clients);

ClientRecords dbUsersGetForCache(const ZT::DatabaseConnectionPtr& connection,
                                 bool includeNewClients);

// What clients have reported that wait for a place in the model, by name.
std::unordered_map<QString, ClientReport>
getAllNewUsersByName(const ZT::DatabaseConnectionPtr& connection);

struct ClientHardware {
    quint8 platform = 0;
    QString serial_or_mac;
};
// Every client with a serial or MAC address that isn't archived.
std::unordered_map<ucgid_t, ClientHardware>
dbUsersGetNew(const ZT::DatabaseConnectionPtr& connection);

// Mobile devices of one kind.
std::vector<DB_User> dbUsersGetAll(const ZT::DatabaseConnectionPtr& connection, quint32 mobileType);

int dbGetUserDesktopCount(const ZT::DatabaseConnectionPtr& connection,
                          const std::unordered_set<ucgid_t>& ids);

// Clients without a machine id, then those that share one: a line each, fields divided by tabs.
QStringList dbUsersIdentifierReport(const ZT::DatabaseConnectionPtr& connection);
