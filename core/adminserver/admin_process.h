// The admin server process: what `ztxserver -a` runs once the program has started.
#pragma once

class ZTServerApplication;

namespace msg::nats {
class MessagingController;
}

// False when the process can't serve; the program then ends.
[[nodiscard]] bool adminProcessMain(ZTServerApplication& application,
                                    msg::nats::MessagingController& controller);

// Ends the process in order: all sessions, all threads, then the event loop.
void adminProcessQuit();
