// Reports that a device makes as long as it likes. A few million empty entries fit into the largest
// payload, and would take seconds and hundreds of megabytes.
#pragma once

#include <QByteArray>

namespace google::protobuf {
class Message;
} // namespace google::protobuf

// Fills `report`. What is wrong with the payload, for the log; null for nothing.
[[nodiscard]] const char* parseReport(google::protobuf::Message& report, const QByteArray& payload);
