// Which client of the model a computer is. No database.
//
// A client is its item and the machine id that it has got. The first that fits is the machine's:
//   1. the client that has its machine id and goes, or went, by the name that it reports;
//   2. the client that its own certificate was issued to, if that one has its machine id. Where no
//      certificate tells a client, as behind a booster: the only one with the machine id;
//   3. a client of that name that was entered by hand, has no machine id yet, and is meant for such
//      a machine (`isEnteredFor`), unless the certificate belongs to another client.
// A machine with another serial than the client's is none of the first two.
#pragma once

#include "admindb/clients/client_rows.h"

#include <functional>

struct MachineClaim {
    ClientReport report;
    ucgid_t certificateOwner = 0; // the client that its own certificate was issued to; 0 for none
};

// Which clients have got their first machine since the records were read.
struct FirstMachines {
    std::function<QString(ucgid_t client)> machineIdOf = [](ucgid_t) { return QString(); };
    std::function<ucgid_t(const QString& machineId)> clientOf = [](const QString&) { return 0; };
};

// Null when it is none of them.
const DB_User* findClientOf(const CachedClients& clients, const MachineClaim& claim,
                            const FirstMachines& latest = {});

// Whether the machine's own certificate belongs to another client than this one.
bool isAnotherClients(const CachedClients& clients, const MachineClaim& claim, ucgid_t client);
