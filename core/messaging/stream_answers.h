#pragma once

#include "messaging/message.h"

namespace msg {

// Whether it is what a stream of the bus has answered or forwarded, and no process's own word. Any
// device can have that said to any subject. So is a message full of headers, for which the others
// would wait if anybody read one of them: ask here first.
bool isWrittenByTheBus(const Message& message);

} // namespace msg
