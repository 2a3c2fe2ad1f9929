// Filesets that a client is to install again wait in a file of the data folder, one for each
// client, until a tickle or a status report takes them along. Every "fileset" here is the id of a
// revision. Any thread may call.
#pragma once

#include "admindb/content/dependencies.h"
#include "runtime/ids.h"

#include <QByteArray>

#include <vector>

namespace msg {
struct Message;
}

// In the order of installation: the dependencies, then the fileset that was asked for. Never empty.
using ReinstallChain = std::vector<quint32>;

struct PendingReinstalls {
    QByteArray file; // as older clients get it; empty when there is none
    std::vector<ReinstallChain> chains;
};

PendingReinstalls readReinstallList(ucgid_t client);

// Takes the place of a waiting chain for the same fileset. What can't be stored is logged.
void writeReinstallFile(ucgid_t client, const ReinstallChain& chain);

// What has been asked for since these were read stays.
void removeDeliveredReinstalls(ucgid_t client, const std::vector<ReinstallChain>& delivered);

// The fileset alone, or after all that it depends on.
void ZTServerReinstallFilesets(ucgid_t client, quint32 fileset, bool withDependencies,
                               const FilesetDependencyMap& dependencies);

// What the web application asks for on the bus. Reads dependencies on this thread's connection.
void reinstallFilesets(const msg::Message& message);
