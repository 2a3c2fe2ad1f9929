// What parsing a message would cost, told from its bytes in a fraction of the time: two bytes can
// become seventy, and whoever sends them chooses which.
#pragma once

#include <QByteArray>

namespace google::protobuf {
class Message;
} // namespace google::protobuf

struct MessageWeight {
    // Messages, repeated values, and fields that the type doesn't know: in the message itself, and
    // with all levels below.
    qint64 entries = 0;
    qint64 elements = 0;
    qint64 memory = 0; // in bytes; about, and rather more than less
};

// `type` is any message of the type. Counts on only while there are at most `mostElements`. Bytes
// that are no such message are counted as far as they can be read.
[[nodiscard]] MessageWeight weighMessage(const google::protobuf::Message& type,
                                         const QByteArray& bytes, qint64 mostElements);
