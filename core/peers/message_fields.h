// Single fields of any message by reflection: their values as QVariant, and their names for people.
// Preferences are stored field by field this way, and records are shown as maps.
#pragma once

#include <QList>
#include <QString>
#include <QVariant>

#include <utility>

namespace google::protobuf {
class Descriptor;
class FieldDescriptor;
class Message;
} // namespace google::protobuf

// Invalid for a field that is not set, repeated or a message. An enumeration gives the name of its
// value, bytes give base64. Integers whose field name speaks of a date become a local QDateTime
// ("-" for 0), those of a "technology" its name: these values are meant for people.
QVariant protobufFieldToVariant(const google::protobuf::Message& message,
                                const google::protobuf::FieldDescriptor* field);

// The fields that are set, by name; those without such a value are left out.
QVariantMap messageToVariantMap(const google::protobuf::Message& message);

// Converts the value to the type of the field; a date becomes its seconds since 1970. Of repeated
// fields only lists of uint32 can be set. Enumerations and messages stay as they are.
void setProtobufFieldFromVariant(google::protobuf::Message& message,
                                 const google::protobuf::FieldDescriptor* field,
                                 const QVariant& value);

// The translated caption that the schema gives the field, or its name in words: "Client Name".
QString fieldDisplayName(const google::protobuf::FieldDescriptor* field);
QString fieldDisplayNameByName(const google::protobuf::Message& message, const QString& fieldName);

// Name and display name of all fields, in the order of the schema.
QList<std::pair<QString, QString>> fieldHeaderPairs(const google::protobuf::Descriptor& type,
                                                    bool includeRepeated);
