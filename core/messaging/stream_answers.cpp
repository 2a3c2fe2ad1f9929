#include "messaging/stream_answers.h"

#include <nats/nats.h>

#include <algorithm>
#include <cstring>

namespace msg {

namespace {

// The library goes through all values of a header for each further one: a single message full of
// them would hold the thread that first reads one for a minute, and with it everybody's requests.
// It keeps them as they came, between the last of the subjects and the data.
bool isFullOfHeaders(const Message& message)
{
    constexpr qptrdiff kMostBytes = 16 << 10; // the longest signature takes 11 KiB
    constexpr qptrdiff kMostLines = 64;
    const natsMsg* const held = message.natsMessage.get();
    if (!held)
        return false;
    const char* const reply = natsMsg_GetReply(held);
    const char* const last = reply ? reply : natsMsg_GetSubject(held);
    const char* const begin = last + std::strlen(last) + 1;
    const char* const end = natsMsg_GetData(held);
    return begin < end && (end - begin > kMostBytes || std::count(begin, end, '\n') > kMostLines);
}

} // namespace

bool isWrittenByTheBus(const Message& message)
{
    return isFullOfHeaders(message) ||
           message.data.startsWith(R"({"type":"io.nats.jetstream.api.)") ||
           !message.header("Nats-Stream").isNull() || !message.header("Status").isNull();
}

} // namespace msg
