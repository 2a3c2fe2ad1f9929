// Filesets that a client is to install again wait in memory until a tickle or a status report takes
// them along, and in a file of the data folder for each client, which outlasts a restart. Nobody
// but loadReinstalls and saveReinstalls waits for a file. Every "fileset" here is the id of a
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

// What waits in files from earlier; before anything else here.
void loadReinstalls();
// Returns once all changes up to now are in the files.
void saveReinstalls();

std::vector<ReinstallChain> waitingReinstalls(ucgid_t client);
// As it is in the file, and as older clients get it; nothing for none.
QByteArray reinstallDocument(const std::vector<ReinstallChain>& chains);

// Takes the place of a waiting chain for the same fileset. A chain that finds no room is logged.
void addReinstall(ucgid_t client, const ReinstallChain& chain);

// What has been asked for since these were read stays.
void removeDeliveredReinstalls(ucgid_t client, const std::vector<ReinstallChain>& delivered);

// The fileset alone, or after all that it depends on.
void ZTServerReinstallFilesets(ucgid_t client, quint32 fileset, bool withDependencies,
                               const FilesetDependencyMap& dependencies);

// What the web application asks for on the bus. Reads dependencies on this thread's connection.
void reinstallFilesets(const msg::Message& message);
