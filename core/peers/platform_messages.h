// Platforms in the terms of the message library.
#pragma once

#include <QString>

namespace gpb_client {
class Platform;
}
namespace gpb_installer {
enum Platform : int;
}

// The row of the platform table as a message; an empty one for a code that it doesn't hold.
gpb_client::Platform platformByCode(quint8 code);

// Which kind of device an update for mobile devices is meant for, by the name of its system.
gpb_installer::Platform softwareUpdatePlatformOfOsName(const QString& name);
