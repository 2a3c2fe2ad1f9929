// Leftovers of the Windows client's installer.
#pragma once

#include <QString>

// Removes the installer's own helpers from its folder, so that the next installation can't pick up
// old ones.
void removeStaleMsiPrerequisites(const QString& folder);
