// Which client of the model a computer is. No database.
//
// A client is its item and the machine id that it has got. The first that fits is the machine's:
//   1. the client that has its machine id and goes, or went, by the name that it reports;
//   2. the client that its own certificate was issued to, if that one has its machine id. Behind a
//      booster, whose certificate says nothing about others: the only client with the machine id;
//   3. a client of that name that was entered by hand, has no machine id yet, and is meant for such
//      a machine (`isEnteredFor`), unless the certificate belongs to another client.
// A machine with another serial than the client's is none of the first two.
#pragma once

#include "admindb/clients/client_rows.h"

#include <functional>

struct MachineClaim {
    ClientReport report;
    ucgid_t certificateOwner = 0; // the client that its own certificate was issued to; 0 for none
    bool isSpokenFor = false;     // by a booster
};

// The machine id that a client without one in its record has got since; empty when it hasn't.
using NewMachineId = std::function<QString(ucgid_t)>;

// Null when it is none of them.
const DB_User* findClientOf(const CachedClients& clients, const MachineClaim& claim,
                            const NewMachineId& newMachineId);

// Whether the machine's own certificate belongs to another client than this one.
bool isAnotherClients(const CachedClients& clients, const MachineClaim& claim, ucgid_t client);
