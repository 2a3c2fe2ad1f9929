// Whether a device that isn't a client is new, or resembles a client by its name, its machine id or
// its serial. Reads only.
#pragma once

#include "admindb/clients/client_report.h"
#include "runtime/db/connection.h"

struct NewcomerVerdict {
    enum Kind { New, Known, Conflict };

    Kind kind = New;
    // Of a new one: a row without an item has its name and machine id, and can serve again.
    bool hasRowOfSameMachine = false;
    // Of a conflict: the other client, as far as is needed to find its row.
    QString storedName = {};
    QString storedMachineId = {};
    QString storedSerial = {};
};

NewcomerVerdict judgeNewcomer(const ZT::DatabaseConnectionPtr& connection,
                              const ClientReport& newcomer);
