// A file that keeps two upgrades of the agent from running at once. It holds for five minutes from
// its birth, so that an upgrade which died doesn't keep all later ones out; one that is born more
// than five minutes in the future doesn't hold.
#pragma once

#include <QString>

// Of several processes that ask at once, one gets it. The client daemon needs none: true.
[[nodiscard]] bool acquireUpgradeLock(const QString& path);
bool isUpgradeLockStale(const QString& path); // a missing one is
void releaseUpgradeLock(const QString& path); // the client daemon leaves it alone
