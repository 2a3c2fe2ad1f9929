/*
 * Creates groups and clones in admin.user_clone_group, and collects clients that the inventory
 * service has yet to learn of. Clients enter through addClient, may leave through removeClient,
 * and are handed out by takePending; PendingClients::send then accepts their certificates and
 * sends them to inventory. The context itself sends nothing, so clients still pending at its
 * destruction are dropped with a log entry.
 */
#include "admindb/clients/client_context.h"

#include "admindb/access/permissions.h"
#include "admindb/clients/accepted_requests.h"
#include "admindb/clients/client_updates.h"
#include "admindb/clients/items.h"
#include "rest/inventory_client.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/query.h"
#include "runtime/values.h"

#include <map>

namespace {

// What one request to inventory needs. A client without a device id is still sent but leaves no
// entry in idsOfMachines, so the lists can differ in length and mustn't be matched by index.
struct Records {
    QVariantList properties;
    QStringList deviceIds;
    std::vector<ucgid_t> idsOfMachines; // only those that name one
};

// By class name and iOS type.
std::map<std::pair<QString, QString>, Records> groupRecords(const PendingClients& pending)
{
    // updateOrCreateClient takes one class name and one iOS type for a whole call, hence the
    // grouping: two clients of one class and type and a third of another make two requests.
    std::map<std::pair<QString, QString>, Records> groups;
    for (const PendingClients::Client& client : pending.clients) {
        Records& records = groups[{client.className, client.iosType}];
        records.properties.append(client.record.properties());
        records.deviceIds.append(client.record.deviceId());
        if (!client.record.deviceId().isEmpty())
            records.idsOfMachines.push_back(ucgid_t(client.record.zephtorId()));
    }
    return groups;
}

// Nothing when the item may not be cloned, or not into that parent.
std::optional<int> cloneTypeOf(const ItemsById& items, ucgid_t item, ucgid_t parent)
{
    const auto original = items.find(item);
    if (original == items.end() ||
        (original->second.flags & (FLAG_NOT_CLONABLE | FLAGS_OF_DEPLOYMENT)) ||
        original->second.type == ItemType::ChromebookClient)
        return std::nullopt;
    // A parent of 0 means no group, so there is nothing to check. A group with automatic
    // membership refuses originals of type Client; a group as the original passes this check.
    if (parent != 0) {
        const auto group = items.find(parent);
        if (group == items.end() || group->second.type != ItemType::Group ||
            ((group->second.flags & FLAG_AUTOMATIC_MEMBERSHIP) &&
             original->second.type == ItemType::Client))
            return std::nullopt;
    }
    return original->second.type == ItemType::Group ? ItemType::GroupClone : ItemType::Clone;
}

} // namespace

std::vector<ucgid_t> PendingClients::ids() const
{
    std::vector<ucgid_t> ids;
    for (const Client& client : clients)
        ids.push_back(ucgid_t(client.record.zephtorId()));
    return ids;
}

// Returns the ids of clients whose request succeeded and that have a device id, in the order of
// the groups. ids() in contrast lists every pending client in the order they were added.
std::vector<ucgid_t> PendingClients::send() const
{
    std::vector<ucgid_t> created;
    QStringList accepted;
    for (const Client& client : clients) {
        if (client.acceptsCertificate)
            accepted += client.record.deviceId();
    }
    // Done once for all clients and before inventory is asked, so a failed inventory request
    // doesn't hold back the certificates.
    if (!accepted.isEmpty())
        acceptCertificateRequests(accepted);

    for (const auto& [key, records] : groupRecords(*this)) {
        logMessage(kLogTrace, "user(s) with fingerprint %1 will have its inventory_client created",
                   records.deviceIds.join(", "));
        const NetworkReply reply = InventoryClient::instance().updateOrCreateClient(
            records.properties, key.first, key.second, alreadyLocked);
        // Success and failure count for a whole group. A failed one is logged and left out of the
        // result, and the loop goes on with the next.
        if (!reply.failed()) {
            logMessage(kLogDebug, "inventory_client creation/update successful");
            created.insert(created.end(), records.idsOfMachines.begin(),
                           records.idsOfMachines.end());
            continue;
        }
        logMessage(kLogFatal,
                   "the client needs to be created in inventory, but the request to create "
                   "failed with: %1, %2",
                   reply.toString(), reply.errorNumber);
    }
    return created;
}

ClientContext::ClientContext(ZT::DatabaseConnectionPtr connection, bool alreadyLocked)
    : m_connection(std::move(connection))
{
    m_pending.alreadyLocked = alreadyLocked;
}

ClientContext::~ClientContext()
{
    // groupRecords copies the properties of every client, so it isn't run when the log level would
    // discard the message.
    if (m_pending.clients.empty() || !isLogLevelEnabled(kLogDebug))
        return;
    logMessage(kLogDebug, "[%1] Destructed with unflushed data.  Unflushed types: %2", __func__,
               groupRecords(m_pending).size());
    for (const PendingClients::Client& client : m_pending.clients)
        logMessage(kLogTrace, "    Ignoring (ucg_id, client_name) = (%1, %2)",
                   client.record.zephtorId(), client.record.zephtorClientName());
}

ucgid_t ClientContext::newGroup(ucgid_t parent, const QString& name, const QString& comment,
                                quint32 flags)
{
    const qint64 now = QDateTime::currentSecsSinceEpoch();
    ZT::DatabaseQuery query(m_connection,
                            "INSERT INTO admin.user_clone_group (type, name, comment, parent_id, "
                            "date_created, date_modified, flags) "
                            "VALUES (?, ?, ?, ?, ?, ?, ?) RETURNING id");
    query.bindValues(int(ItemType::Group), name, comment, nullableIdVariant(parent), now, now,
                     flags);
    const ucgid_t id = query.scalarULongLong();
    // Has to follow the INSERT, as the permissions are stored for the id that it returned.
    dbUserInheritParentAdminPermissions(m_connection, id, parent);
    return id;
}

// The result has one id for each wish, at the same index, and 0 where the wish was refused. If the
// second of three is refused, places is 0, 2 and the result may be 101, 0, 102.
std::vector<ucgid_t> ClientContext::newClonesOf(const std::vector<CloneWish>& wishes)
{
    std::vector<ucgid_t> named;
    // Originals and parents are looked up together, in one call for all wishes. A parent of 0 is
    // in the list too, but cloneTypeOf doesn't look that one up.
    for (const CloneWish& wish : wishes)
        named.insert(named.end(), {wish.item, wish.parent});
    const ItemsById items = dbObjectsGetItems(m_connection, named);

    std::vector<ucgid_t> ids(wishes.size());
    std::vector<size_t> places; // of those that are granted
    std::vector<ucgid_t> originals, parents;
    std::vector<int> types;
    for (size_t place = 0; place < wishes.size(); ++place) {
        const auto& [item, parent] = wishes[place];
        const std::optional<int> type = cloneTypeOf(items, item, parent);
        if (!type)
            continue;
        // These four lists grow together: index n in each describes the same granted wish, which
        // the unnest below depends on.
        places.push_back(place);
        originals.push_back(item);
        parents.push_back(parent);
        types.push_back(*type);
    }
    // Also ensures that originals.front() in the log arguments has an element to refer to.
    if (places.empty())
        return ids;

    const auto write = [&] {
        const qint64 now = QDateTime::currentSecsSinceEpoch();
        // The ids are drawn in the order of the rows.
        ZT::DatabaseQuery query(
            m_connection,
            "WITH clones AS (INSERT INTO admin.user_clone_group (type, parent_id, original_id, "
            "  date_created, date_modified) SELECT type, nullif(parent, 0), original, ?, ? "
            "  FROM unnest(?::int[], ?::bigint[], ?::bigint[]) WITH ORDINALITY "
            "  AS c(type, parent, original, place) ORDER BY place RETURNING id) "
            "SELECT id FROM clones ORDER BY id");
        // The order is that of the placeholders: both dates, then types, parents and originals.
        query.bindValues(now, now, ZT::idArray(types), ZT::idArray(parents),
                         ZT::idArray(originals));
        std::vector<ucgid_t> made;
        // The ids come back ascending and places is ascending as well, so the nth id belongs to
        // the nth granted wish. `made` holds them without the gaps that `ids` has for refused
        // wishes.
        for (const size_t place : places)
            made.push_back(ids[place] = query.nextULongLong());
        dbUsersInheritParentAdminPermissions(m_connection, made);
    };
    ZT::logFailure(write, "%1: unable to insert %2 clones, the first of %3, reason = %4", __func__,
                   places.size(), originals.front());
    return ids;
}

void ClientContext::addClient(PendingClients::Client client)
{
    m_pending.clients.push_back(std::move(client));
}

void ClientContext::removeClient(ucgid_t id)
{
    // Removes every entry with this id, so a client that was added twice is gone after one call;
    // an unknown id changes nothing.
    std::erase_if(m_pending.clients, [&](const PendingClients::Client& client) {
        return ucgid_t(client.record.zephtorId()) == id;
    });
}

PendingClients ClientContext::takePending()
{
    // The exchange leaves an empty list behind, so the destructor has nothing to report and a
    // second call gets no client twice. The lock flag stays, for clients added later.
    return {std::exchange(m_pending.clients, {}), m_pending.alreadyLocked};
}
