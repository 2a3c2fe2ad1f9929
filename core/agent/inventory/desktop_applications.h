// The graphical applications of this machine, as the menus of the system and of each regular user
// show them, with version, vendor and size where dpkg knows their package.
#pragma once

#include "inventory/ZTIApplication.h"

#include <vector>

class QFutureWatcherBase;

// In the order of their ids, each once. Runs on the caller's thread; when the watcher reports a
// cancel, it returns what it has found so far, unmerged. Of a user's folder, 32 MiB are read.
std::vector<ZTIApplication> scanDesktopApplications(const QFutureWatcherBase* cancel = nullptr);

// "source" holds names joined with "+", each once.
void addApplicationSource(ZTIApplication& application, const QString& name);
