/*
 * Decides which known client a reporting computer is, going from the strongest evidence to the
 * weakest. Search collects the clients that bear or bore the reported name once, in its
 * constructor; run() looks there for the machine id, then asks the certificate, then looks for an
 * entry still without a machine. Search holds only references and lives within a single call, and
 * the record that it returns belongs to `clients`.
 */
#include "admindb/clients/client_identity.h"

#include "admindb/clients/serials.h"

namespace {

class Search {
public:
    Search(const CachedClients& clients, const MachineClaim& claim, const FirstMachines& latest)
        : m_clients(clients), m_claim(claim), m_report(claim.report), m_latest(latest)
    {
        // The list is copied before it is reordered, so the shared index stays as it is.
        const auto named = clients.byName.find(m_report.name.toLower());
        if (named != clients.byName.end())
            m_named = named->second;
        // Who bears the name now goes before who bore it.
        std::ranges::stable_partition(m_named,
                                      [&](const DB_User* client) { return bearsName(*client); });
    }

    const DB_User* run() const
    {
        // Without this check, an empty reported id would equal the empty id of a client that was
        // entered by hand.
        if (!m_report.machineId.isEmpty()) {
            for (const DB_User* client : m_named) {
                if (isSameMachine(*client))
                    return client;
            }
            if (const DB_User* client = clientOfCertificate(); client && isSameMachine(*client))
                return client;
        }
        // Clients that merely bore the name are considered only if nobody bears it now. If A is
        // called "lab" and B once was, B isn't tried even when A is not free.
        for (const DB_User* client : m_named) {
            if (bearsName(*client) == bearsName(*m_named.front()) && isFree(*client))
                return client;
        }
        return nullptr;
    }

private:
    bool bearsName(const DB_User& client) const
    {
        return client.name.compare(m_report.name, Qt::CaseInsensitive) == 0;
    }

    // The record may be older than the client's first machine, so an empty id is looked up among
    // the latest ones.
    QString machineIdOf(const DB_User& client) const
    {
        return client.unique_machine_id.isEmpty() ? m_latest.machineIdOf(client.ucg_id)
                                                  : client.unique_machine_id;
    }

    bool isSameMachine(const DB_User& client) const
    {
        return machineIdOf(client) == m_report.machineId &&
               !serialsContradict(client.serial_or_mac, m_report.serialOrMac);
    }

    // An owner with a record is final: if run() then finds another machine id there, the search by
    // id isn't tried. Two clients with the same machine id give null, as nothing tells them apart.
    const DB_User* clientOfCertificate() const
    {
        if (const DB_User* owner = recordOf(m_claim.certificateOwner))
            return owner;
        const auto [first, last] = m_clients.byMachineId.equal_range(m_report.machineId);
        if (first == last)
            return recordOf(m_latest.clientOf(m_report.machineId));
        return std::next(first) == last ? first->second : nullptr;
    }

    const DB_User* recordOf(ucgid_t client) const
    {
        const auto record = m_clients.records.find(client);
        return record == m_clients.records.end() ? nullptr : &record->second;
    }

    bool isFree(const DB_User& client) const
    {
        return isEnteredFor(client.serial_or_mac, m_report.serialOrMac) &&
               machineIdOf(client).isEmpty() &&
               !isAnotherClients(m_clients, m_claim, client.ucg_id) && !isAwaited();
    }

    // A client that comes with the next model update has taken over the name, or is this machine.
    bool isAwaited() const
    {
        return std::ranges::any_of(m_clients.waiting, [&](const auto& entry) {
            const DB_User& client = entry.second;
            return bearsName(client) || (!m_report.machineId.isEmpty() &&
                                         client.unique_machine_id == m_report.machineId);
        });
    }

    const CachedClients& m_clients;
    const MachineClaim& m_claim;
    const ClientReport& m_report;
    const FirstMachines& m_latest;
    std::vector<const DB_User*> m_named;
};

} // namespace

const DB_User* findClientOf(const CachedClients& clients, const MachineClaim& claim,
                            const FirstMachines& latest)
{
    return Search(clients, claim, latest).run();
}

// An owner without a record counts as none. For client 9, owner 7 gives true only while 7 is among
// the records, and owner 9 gives false.
bool isAnotherClients(const CachedClients& clients, const MachineClaim& claim, ucgid_t client)
{
    return claim.certificateOwner != client && clients.records.contains(claim.certificateOwner);
}
