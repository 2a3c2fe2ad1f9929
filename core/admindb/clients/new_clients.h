// How a client enters the tree. All of it runs in the caller's transaction, who holds
// kNewClientsLock so that two can't take the same name.
#pragma once

#include "admindb/clients/client_context.h"
#include "admindb/clients/client_report.h"
#include "runtime/names/object_types.h"

#include <span>
#include <utility>

struct NewClient {
    ucgid_t parent = 0;
    int type = ItemType::Client; // or IosClient, ChromebookClient, EmmClient
    QString name{};
    QString comment{};
    QString machineId{}; // of a mobile device: the id of its enrolment
    QString serial{};    // or the MAC address
    quint8 platform = 0;
    quint32 flags = 0;
    ZTIClient::State state = ZTIClient::State::Untracked;
};

struct CreatedClient {
    int result = 0; // why it was refused (result_codes.h): then nothing has been written
    ucgid_t id = 0;
    bool isReadopted = false; // a mobile device that had its item already
};

// Whether the name and the serial of a desktop are free: 0, kItemExists, kSerialExists,
// kNameOfNewClient or kNameOfEnrolledClient.
[[nodiscard]] int checkNewClient(const ZT::DatabaseConnectionPtr& connection,
                                 const NewClient& client);

// Writes the item and, for a desktop, links or adds the row of what it reports; queues its
// inventory record in the context. A desktop is checked first; it is refused with kItemExists, too,
// when several have reported its name. A mobile device may have its item already: device_items.h.
[[nodiscard]] CreatedClient createClient(ClientContext& context, const NewClient& client);

// Enrols computers that have rows as newcomers (newcomer_rows.h), with the names and serials that
// they have reported: the caller has seen that nothing in the tree has them. Notes their ids; one
// whose row is gone gets none.
void enrolComputers(ClientContext& context, ucgid_t parent, ZTIClient::State state,
                    std::span<ClientLogon* const> computers);

// The row of a desktop that has never logged on; `platform` may be 0.
void dbUsersAddNewUserWithUCGID(const ZT::DatabaseConnectionPtr& connection, const QString& name,
                                const QString& serial, ucgid_t id, quint8 platform);

// Notes devices that were enrolled without an administrator, each with its group. The admin server
// then shows them to the consoles.
void dbAutoEnrollCreate(const ZT::DatabaseConnectionPtr& connection,
                        const std::vector<std::pair<ucgid_t, ucgid_t>>& devicesAndGroups);

// The state that the preferences give new devices; Untracked when they say nothing.
ZTIClient::State dbDefaultClientState(const ZT::DatabaseConnectionPtr& connection);
