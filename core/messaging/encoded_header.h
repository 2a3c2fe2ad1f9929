#pragma once

#include "messaging/message.h"

namespace msg::nats {

// The bytes of a header that travels in Base64; empty without it.
inline QByteArray decoded(const Message& message, const char* header)
{
    return QByteArray::fromBase64(message.header(header));
}

} // namespace msg::nats
