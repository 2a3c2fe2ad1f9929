/*
 * Compares a batch of devices with the clients and the tree, and gives each a verdict. The
 * constructor first picks the client rows that share a machine id or a comparable serial with the
 * batch, then reads in one query the tree items of those rows, of the certificates' owners, and of
 * the reported names and serials. After that judge works on these maps: the tests run in a fixed
 * order and the first that matches decides. A device that is let in goes back into the row maps
 * through noteJoining, so the next one in the batch can conflict with it.
 */
#include "clientserver/cache/newcomer_checks.h"

#include "admindb/clients/serials.h"
#include "runtime/db/query.h"
#include "runtime/names/object_types.h"

namespace {

// Many can share one that isn't known as a filler.
constexpr size_t kMostRowsOfKey = 16;

NewcomerVerdict known(const ClientReport& newcomer)
{
    logMessage(kLogDebug, "User %1 is already in Admin DB, discard processing", newcomer.name);
    return {.kind = NewcomerVerdict::Known};
}

// "User with <same> is already in Admin DB, but with different <what>…"
void logConflict(const QString& same, const char* what, const QString& stored,
                 const QString& reported)
{
    logMessage(kLogDebug,
               "User with %1 is already in Admin DB, but with different %2 %3, new %2 is %4, "
               "new entry will be added to admin.user table for conflict detection (if this "
               "entry doesn't exist)",
               same, what, stored, reported);
}

} // namespace

// The order counts: readItems asks for the items of the rows that findRows has found. The rows are
// pointers into `clients`, so it has to outlive this object and stay unchanged meanwhile.
NewcomerChecks::NewcomerChecks(const ZT::DatabaseConnectionPtr& connection,
                               const CachedClients& clients, std::span<const Newcomer> newcomers)
    : m_clients(clients)
{
    findRows(newcomers);
    readItems(connection, newcomers);
}

// The batch lays down the keys before the clients are gone through. So the maps grow with the
// batch and not with the number of clients.
void NewcomerChecks::findRows(std::span<const Newcomer> newcomers)
{
    for (const Newcomer& newcomer : newcomers) {
        // An empty id is no key, or the device would resemble each client that has none.
        if (const QString& id = newcomer.report.machineId; !id.isEmpty())
            m_byMachineId[id];
        if (const QString serial = comparableSerial(newcomer.report.serialOrMac); !serial.isEmpty())
            m_bySerial[serial];
    }
    // Looks the key up without creating it: a client whose key no newcomer has is passed over.
    const auto add = [](Rows& rows, const QString& key, const DB_User& client) {
        if (const auto wanted = rows.find(key); wanted != rows.end())
            wanted->second.push_back(&client);
    };
    for (const ClientRecords* records : {&m_clients.records, &m_clients.waiting}) {
        for (const auto& [id, client] : *records) {
            add(m_byMachineId, client.unique_machine_id, client);
            add(m_bySerial, comparableSerial(client.serial_or_mac), client);
        }
    }
    for (Rows* all : {&m_byMachineId, &m_bySerial}) {
        for (auto& [key, rows] : *all) {
            // Of 40 rows the 16 with the lowest ids end up sorted in front and the rest is
            // dropped; of 3 rows all stay, sorted. firstIn relies on this order.
            const auto kept = rows.begin() + qptrdiff(std::min(rows.size(), kMostRowsOfKey));
            std::ranges::partial_sort(rows, kept, {}, &DB_User::id);
            rows.erase(kept, rows.end());
        }
    }
}

void NewcomerChecks::readItems(const ZT::DatabaseConnectionPtr& connection,
                               std::span<const Newcomer> newcomers)
{
    std::unordered_set<ucgid_t> ids;
    QStringList names, serials;
    for (const Newcomer& newcomer : newcomers) {
        // The owner's item is needed too: judge and conflictWith only count an owner that is still
        // in the tree.
        ids.insert(newcomer.certificateOwner);
        names += newcomer.report.name;
        // The field can hold a MAC address instead. Just serial numbers are looked for in the
        // tree, and judge makes the same test before it uses m_itemSerials.
        if (isSerialNumber(newcomer.report.serialOrMac))
            serials += newcomer.report.serialOrMac;
    }
    for (const Rows* all : {&m_byMachineId, &m_bySerial}) {
        for (const auto& [key, rows] : *all) {
            for (const DB_User* client : rows)
                ids.insert(client->ucg_id);
        }
    }
    // False sorts before true, so clients come before other items, and within both the lower id
    // comes first. Clones are left out, so a name that only a clone has counts as free.
    ZT::DatabaseQuery items(
        connection,
        fillText("SELECT id, type, name, serial_or_mac, state FROM admin.user_clone_group "
                 "WHERE type NOT IN (%1, %2) AND (id = ANY(?::bigint[]) "
                 "OR lower(name) = ANY(ARRAY(SELECT lower(n) FROM unnest(?::text[]) n)) "
                 "OR lower(serial_or_mac) = ANY(ARRAY(SELECT lower(s) FROM unnest(?::text[]) s))) "
                 "ORDER BY type <> %3, id",
                 ItemType::Clone, ItemType::GroupClone, ItemType::Client));
    // The values go by position: ids, names, serials, as the question marks stand in the text.
    items.bindValues(ZT::idArray(ids), ZT::textArray(names), ZT::textArray(serials));
    while (items.next()) {
        const ucgid_t id = items.valueULongLong(0);
        const Item& item =
            m_items[id] = {items.valueInt(1), items.valueString(2),
                           ucgStateFromDbValue(items.valueInt(4)) == ZTIClient::State::Archived};
        // The first item of a name keeps it. If group 5 and client 9 are both called "Lab", client
        // 9 comes first by the sorting and is the one that judge compares with.
        m_itemsByName.try_emplace(item.name.toLower(), id);
        m_itemSerials.insert(items.valueString(3).toLower());
    }
}

// Null for an item that is no client, such as a group. One that is in both maps is taken from the
// published records.
const DB_User* NewcomerChecks::clientOf(ucgid_t item) const
{
    for (const ClientRecords* records : {&m_clients.records, &m_clients.waiting}) {
        if (const auto client = records->find(item); client != records->end())
            return &client->second;
    }
    return nullptr;
}

// The row's own name serves where no item was read, as for a device that noteJoining added. The
// reference points into the row or into m_items.
const QString& NewcomerChecks::nameOf(const DB_User& client) const
{
    const auto item = m_items.find(client.ucg_id);
    return item == m_items.end() ? client.name : item->second.name;
}

bool NewcomerChecks::isArchived(const DB_User& client) const
{
    const auto item = m_items.find(client.ucg_id);
    return client.state == ZTIClient::State::Archived ||
           (item != m_items.end() && item->second.isArchived);
}

const DB_User* NewcomerChecks::firstIn(const Rows& rows, const QString& key) const
{
    const auto found = rows.find(key);
    if (found == rows.end())
        return nullptr;
    // The rows of joining devices have no item yet and are recognised by the id 0. Other rows
    // without an item belong to clients that were removed from the tree, and are skipped.
    const auto client = std::ranges::find_if(found->second, [&](const DB_User* row) {
        return row->ucg_id == 0 || m_items.contains(row->ucg_id);
    });
    return client == found->second.end() ? nullptr : *client;
}

// An administrator has taken it in, and the next model update lets it in.
bool NewcomerChecks::isAwaited(const ClientReport& newcomer) const
{
    const auto rows = m_byMachineId.find(newcomer.machineId);
    return rows != m_byMachineId.end() &&
           std::ranges::any_of(rows->second, [&](const DB_User* client) {
               // The machine id alone isn't enough, since several machines can share one: a row
               // whose serial contradicts the reported one doesn't make the device awaited.
               return m_clients.waiting.contains(client->ucg_id) &&
                      m_items.contains(client->ucg_id) &&
                      !serialsContradict(client->serial_or_mac, newcomer.serialOrMac);
           });
}

NewcomerVerdict NewcomerChecks::judge(const Newcomer& newcomer) const
{
    const ClientReport& report = newcomer.report;
    if (newcomer.hasForeignCertificate) {
        // Such a device never gets as far as the comparisons below. If the owner is no client any
        // more, or its item is gone, there is nothing to conflict with, and it is passed over as
        // known.
        const DB_User* const owner = clientOf(newcomer.certificateOwner);
        return owner && m_items.contains(owner->ucg_id) ? conflictWith(newcomer, *owner)
                                                        : known(report);
    }
    if (findClientOf(m_clients, newcomer) || isAwaited(report))
        return known(report);

    const auto namesake = m_itemsByName.find(report.name.toLower());
    // A name can also belong to something that is no client, such as a group. Then there is nobody
    // to compare with and the tests go on, but the name stays taken and canJoin becomes false.
    const bool isNameFree = namesake == m_itemsByName.end();
    if (const DB_User* client = isNameFree ? nullptr : clientOf(namesake->second))
        return compareWithNamesake(newcomer, *client);
    // Reached only when no client has the name, so a match here is a client that is called
    // otherwise.
    if (const DB_User* client = firstIn(m_byMachineId, report.machineId)) {
        logConflict("fingerprint " + report.machineId, "name", nameOf(*client), report.name);
        return conflictWith(newcomer, *client);
    }
    if (const DB_User* client = firstIn(m_bySerial, comparableSerial(report.serialOrMac))) {
        logConflict("serial " + report.serialOrMac, "name", nameOf(*client), report.name);
        return conflictWith(newcomer, *client);
    }
    // A device without a proper serial number has nothing that could be taken, so this doesn't
    // keep it out.
    const bool isSerialFree = !isSerialNumber(report.serialOrMac) ||
                              !m_itemSerials.contains(report.serialOrMac.toLower());
    return {.canJoin = isNameFree && isSerialFree};
}

// The machine id is compared before the serial, and the serial only matters when the ids are
// equal. Known is the answer when nothing contradicts; whatever else happens ends in conflictWith.
NewcomerVerdict NewcomerChecks::compareWithNamesake(const Newcomer& newcomer,
                                                    const DB_User& client) const
{
    // The names are bound by position and have to follow the order of the fields in ClientReport.
    const auto& [name, machineId, serial, address, space, time, platform] = newcomer.report;
    if (client.unique_machine_id.isEmpty()) {
        // Entered by hand: the next model update lets the machine in that it is for.
        if (!isEnteredFor(client.serial_or_mac, serial))
            logConflict("name " + name, "serial", client.serial_or_mac, serial);
        else if (!isAnotherClients(m_clients, newcomer, client.ucg_id))
            return known(newcomer.report);
    } else if (client.unique_machine_id != machineId) {
        logConflict("name " + name, "fingerprint", client.unique_machine_id, machineId);
    } else if (serialsContradict(client.serial_or_mac, serial)) {
        logConflict(fillText("fingerprint %1 and name %2", machineId, name), "serial number",
                    client.serial_or_mac, serial);
    } else {
        return known(newcomer.report);
    }
    // One case comes here without a log line: name and serial fit the entry made by hand, but the
    // machine already counts as another client's.
    return conflictWith(newcomer, client);
}

NewcomerVerdict NewcomerChecks::conflictWith(const Newcomer& newcomer, const DB_User& client) const
{
    // Both must hold: the machine belongs to a client other than this one, and the owner of its
    // certificate is still in the tree.
    const bool isThirdClient = isAnotherClients(m_clients, newcomer, client.ucg_id) &&
                               m_items.contains(newcomer.certificateOwner);
    const auto isReported = [&](const QString& name) {
        return name.compare(newcomer.report.name, Qt::CaseInsensitive) == 0;
    };
    // The name in the tree, the row's name and the prior name can differ, and each of them counts.
    // Case doesn't: "lab-7" matches "Lab-7".
    const bool isArchivedNamesake =
        isArchived(client) &&
        (isReported(nameOf(client)) || isReported(client.name) || isReported(client.prior_name));
    // The lookup goes by item id, the answer is the row's id. A client that is still waiting for a
    // model update gives 0.
    return {.kind = NewcomerVerdict::Conflict,
            .otherRow = m_clients.records.contains(client.ucg_id) ? client.id : 0,
            .mayReplaceOther = !isThirdClient && !isArchivedNamesake};
}

void NewcomerChecks::noteJoining(const ClientReport& newcomer)
{
    // The row maps keep the address of this element. A deque leaves its elements where they are
    // when it grows at the end; a vector would move them.
    DB_User& client = m_joining.emplace_back();
    client.name = newcomer.name;
    if (!newcomer.machineId.isEmpty())
        m_byMachineId[newcomer.machineId].push_back(&client);
    if (const QString serial = comparableSerial(newcomer.serialOrMac); !serial.isEmpty())
        m_bySerial[serial].push_back(&client);
}
