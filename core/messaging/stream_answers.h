#pragma once

#include "messaging/message.h"

namespace msg {

// Whether it is what a stream of the bus has answered or forwarded, and no process's own word. Any
// device can have that said to any subject.
bool isWrittenByTheBus(const Message& message);

} // namespace msg
