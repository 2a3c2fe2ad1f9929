// The commands that look into an installation or repair it, also while the servers run. They write
// to the log and give the program's exit code: 0, or 1 after a line that tells what has failed.
#pragma once

#include <QStringList>

namespace maintenance {

struct Call {
    QStringList arguments; // the whole command line
    QString value;         // what follows the command's option
};

int resetFileCrcs(const Call& call);
int repair(const Call& call);
int printAdminFilters(const Call& call);
int printServerFilters(const Call& call);
int restoreModel(const Call& call);
int resetInventory(const Call& call);
int printClientIdentifiers(const Call& call);
int printIosProperties(const Call& call);
int renewDatabaseKey(const Call& call);

} // namespace maintenance
