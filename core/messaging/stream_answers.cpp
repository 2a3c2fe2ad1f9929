#include "messaging/stream_answers.h"

namespace msg {

bool isWrittenByTheBus(const Message& message)
{
    return message.data.startsWith(R"({"type":"io.nats.jetstream.api.)") ||
           !message.header("Nats-Stream").isNull() || !message.header("Status").isNull();
}

} // namespace msg
