// One batch of new clients, groups and clones. The rows are written at once, in the caller's
// transaction. What the inventory and the auth service must learn of new clients is collected, and
// sent when that transaction has been committed:
//
//     ClientContext context(connection, true);
//     createClient(context, client);
//     transaction.commit();
//     context.takePending().send();
//
// A context belongs to the thread of its connection.
#pragma once

#include "inventory/ZTIClient.h"
#include "runtime/db/connection.h"
#include "runtime/ids.h"

#include <vector>

// What the services have yet to learn. A value without a connection: any thread may send it.
struct PendingClients {
    struct Client {
        ZTIClient record;
        QString className; // such as "DesktopClient"
        QString iosType;
        bool acceptsCertificate = false; // the device's waiting request is to be signed
    };
    std::vector<Client> clients;
    bool alreadyLocked = false;

    std::vector<ucgid_t> ids() const;
    // One request for the certificates and one for each class and iOS type. Waits for them. Gives
    // the clients that have their whole inventory record now. The others' failure is logged: a
    // computer's next logon then creates its record, as long as its row says that it needs one. So
    // does the first logon of one that was entered by hand: its record lacks the machine until
    // then.
    std::vector<ucgid_t> send() const;
};

class ClientContext {
public:
    // `alreadyLocked` tells the inventory service not to take the lock of model updates itself.
    ClientContext(ZT::DatabaseConnectionPtr connection, bool alreadyLocked);
    ~ClientContext(); // sends nothing
    ClientContext(const ClientContext&) = delete;
    ClientContext& operator=(const ClientContext&) = delete;

    const ZT::DatabaseConnectionPtr& connection() const { return m_connection; }

    // These give the new id. The item gets the administrators' levels of its parent; 0 is the root.
    ucgid_t newGroup(ucgid_t parent, const QString& name, const QString& comment, quint32 flags);
    // A clone for each of the wishes, in their order; 0 when the item may not be cloned, or not
    // into that parent.
    struct CloneWish {
        ucgid_t item;
        ucgid_t parent;
    };
    [[nodiscard]] std::vector<ucgid_t> newClonesOf(const std::vector<CloneWish>& wishes);
    [[nodiscard]] ucgid_t newCloneOf(ucgid_t item, ucgid_t parent)
    {
        return newClonesOf({{item, parent}}).front();
    }

    void addClient(PendingClients::Client client);
    // For a client whose rows have been rolled back, and for all of them.
    void removeClient(ucgid_t id);
    void reset() { m_pending.clients.clear(); }
    size_t pendingCount() const { return m_pending.clients.size(); }

    // For sending when the context is gone, or on another thread.
    [[nodiscard]] PendingClients takePending();

private:
    ZT::DatabaseConnectionPtr m_connection;
    PendingClients m_pending;
};
