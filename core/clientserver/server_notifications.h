#pragma once

#include "runtime/singleton.h"

#include <QObject>

namespace ZT {

// The receiver of notices that belong to the client server process as a whole: they are handled on
// the main thread, for as long as the process lives.
class ServerNotifications : public QObject {
public:
    static ServerNotifications& instance() { return mainThreadSingleton<ServerNotifications>(); }
};

} // namespace ZT
