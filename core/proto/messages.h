// What is done with messages of every kind: bytes, JSON text, and the protobuf library's own
// reports.
//
// A message is a plain value: one thread at a time, also for reading its size or its bytes. Threads
// exchange copies.
#pragma once

#include <QByteArray>
#include <QString>

namespace google::protobuf {
class Message;
class MessageLite;
} // namespace google::protobuf

// The encoded message, empty when nothing is set. Missing required fields are simply not there:
// whoever sends a message that the peer must accept tests IsInitialized() first.
QByteArray serializeToByteArray(const google::protobuf::MessageLite& message);

// Replace the content of `message`. False when the bytes are malformed or a required field is
// missing; the message then holds what could be read. Nothing is logged.
[[nodiscard]] bool readProtobufFromByteArray(google::protobuf::MessageLite& message,
                                             const QByteArray& bytes);
[[nodiscard]] bool readProtobufFromRawData(google::protobuf::MessageLite& message, const void* data,
                                           qsizetype size);

// Indented JSON of the fields that are set: their names as in the schema, enumerations by name,
// bytes as base64. A 64-bit integer is a number when a double holds it exactly, else a string.
QByteArray protobufToJson(const google::protobuf::Message& message);

// Adds what the text names to the message; fields that its type doesn't know are skipped.
bool parseJsonIntoMessage(const QByteArray& json, google::protobuf::Message& message);

// Null when the message's type has no field with that number.
QString protobufFieldName(const google::protobuf::Message& message, int number);

// Sends what the protobuf library reports to our log instead of standard error. Once a process.
void logProtobufReports();
