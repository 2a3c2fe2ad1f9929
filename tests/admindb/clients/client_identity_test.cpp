/*
 * Checks how a machine that reports its name, machine ID and serial is matched to a known client,
 * and when two serials speak against each other. The first test runs a table of claims against one
 * fixed set of clients; the second compares serials alone, the rule that can overturn a match by
 * name.
 */
#include "admindb/clients/client_identity.h"

#include "admindb/clients/serials.h"

#include <gtest/gtest.h>

namespace {

DB_User client(ucgid_t id, const char* name, const char* machineId, const char* serial,
               const char* priorName = "")
{
    DB_User user;
    user.ucg_id = id;
    user.name = name;
    user.prior_name = priorName;
    user.unique_machine_id = machineId;
    user.serial_or_mac = serial;
    return user;
}

CachedClients clientsOf(const std::vector<DB_User>& users)
{
    CachedClients clients;
    // The record is stored first and then indexed through the reference that the assignment
    // returns, so the index is given the map's own copy and not the loop's variable.
    for (const DB_User& user : users)
        clients.index(clients.records[user.ucg_id] = user);
    return clients;
}

} // namespace

TEST(ClientIdentity, AMachineIsTheClientThatHasItsMachineId)
{
    const CachedClients clients = clientsOf({
        client(1, "PC-7-old", "M1", "S1", "PC-7"),
        client(2, "PC-7", "", ""), // entered by hand, as the next ones
        client(3, "Serial", "", "S3"),
        client(4, "Address", "", "00:1A:2B:3C:4D:5E"),
        client(5, "Renamed", "", "", "Before"),
        client(6, "Image", "M6", ""),
        client(7, "Copy", "M6", ""),
        client(8, "Taken", "", ""),
    });
    // A matching machine ID isn't enough: client 1 has S1, so a claim with M1 and S2 finds nobody,
    // even with its own certificate. M6 belongs to two clients and decides nothing, so that claim
    // falls back to the name and finds client 4.
    const struct {
        const char* what;
        const char* name;
        const char* machineId;
        const char* serial;
        ucgid_t owner; // of its certificate
        // The client that must be found, 0 for none.
        ucgid_t id;
    } cases[] = {
        {"by its prior name", "pc-7", "M1", "S1", 0, 1},
        {"the first of the name", "pc-7", "M2", "S2", 0, 2},
        {"renamed twice", "PC-0", "M1", "", 1, 1},
        {"renamed twice, with a new certificate or by a booster", "PC-0", "M1", "", 0, 1},
        {"another serial", "PC-7-old", "M1", "S2", 1, 0},
        {"another machine with the certificate", "PC-0", "M2", "", 1, 0},
        {"the serial", "Serial", "M2", "s3", 0, 3},
        {"no serial", "Serial", "M2", "", 0, 0},
        {"an address in place of the serial", "Serial", "M2", "00:1A:2B:3C:4D:5E", 0, 0},
        {"the address", "Address", "M2", "00-1a-2b-3c-4d-5e", 0, 4},
        {"another address", "Address", "M2", "00-1a-2b-3c-4d-5f", 0, 0},
        {"a serial in place of the address", "Address", "M2", "S2", 0, 4},
        {"another client's certificate", "Address", "M2", "", 1, 0},
        {"the certificate of a client that is gone", "Address", "M2", "", 99, 4},
        {"its certificate goes before the name", "Address", "M1", "", 1, 1},
        {"its machine id goes before the name", "Address", "M1", "", 0, 1},
        {"one of two copies", "Address", "M6", "", 0, 4},
        {"a prior name that nobody bears", "before", "M2", "", 0, 5},
        {"a client that got its machine since", "Taken", "M2", "", 0, 0},
        {"and that machine", "Taken", "M8", "", 0, 8},
        {"under another name", "Address", "M8", "", 0, 8},
        {"nothing in common", "Other", "M2", "S2", 0, 0},
    };
    // Stands in for lookups newer than the cached clients: client 8 has no machine ID in the
    // cache, but has got M8 since. So its name no longer suits M2, and M8 finds it under any name.
    const FirstMachines latest{[](ucgid_t id) { return id == 8 ? QString("M8") : QString(); },
                               [](const QString& machineId) { return machineId == "M8" ? 8 : 0; }};
    for (const auto& c : cases) {
        const MachineClaim claim{
            {.name = c.name, .machineId = c.machineId, .serialOrMac = c.serial}, c.owner};
        const DB_User* found = findClientOf(clients, claim, latest);
        EXPECT_EQ(found ? found->ucg_id : 0, c.id) << c.what;
    }
}

// Only two values of one kind can contradict: two serials or two addresses. Letter case and the
// way an address is written don't count, and an empty or filler text contradicts nothing. Where a
// value lists two addresses, one in common is enough to agree.
TEST(Serials, ContradictOnlyTheirLike)
{
    const struct {
        const char *one, *other;
        bool contradict;
    } cases[] = {
        {"S1", "S2", true},
        {"S1", "s1", false},
        {"S1", "", false},
        {"S1", "To Be Filled By O.E.M.", false},
        {"S1", "00:1A:2B:3C:4D:5E", false},
        {"001a.2b3c.4d5e", "00:1A:2B:3C:4D:5E", false},
        {"00:00:00:00:00:00:00:E0 - 00:1A:2B:3C:4D:5E", "00-1a-2b-3c-4d-5e", false},
        {"00:1A:2B:3C:4D:5F", "00:1A:2B:3C:4D:5E", true},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(serialsContradict(c.one, c.other), c.contradict) << c.one << " " << c.other;
        // Asked the other way round too, as the answer mustn't depend on which side is the stored
        // one.
        EXPECT_EQ(serialsContradict(c.other, c.one), c.contradict) << c.other << " " << c.one;
    }
}
