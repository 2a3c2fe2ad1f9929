/*
 * Weighs a serialized report against two limits before it is parsed, so that an oversized one is
 * turned away before parsing builds its objects.
 */
#include "clientserver/handlers/report.h"

#include "proto/message_weight.h"
#include "proto/messages.h"

#include <google/protobuf/message.h>

namespace {

constexpr qint64 kMostEntries = 20'000;
constexpr qint64 kMostElements = 100'000; // with what the entries hold

} // namespace

const char* parseReport(google::protobuf::Message& report, const QByteArray& payload)
{
    const MessageWeight weight = weighMessage(report, payload, kMostElements);
    // Exactly 20,000 entries still pass, 20,001 don't.
    if (weight.entries > kMostEntries || weight.elements > kMostElements)
        return "it has too many entries";
    return readProtobufFromByteArray(report, payload) ? nullptr : "could not parse message";
}
