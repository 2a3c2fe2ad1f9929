// The bytes of a list too long to be held as a message, which takes ten times their room. Lists
// that follow each other read as one, so it is written in parts:
//
//     ListWriter writer;
//     for (const Thing& thing : things) {
//         list.Clear();
//         fill(*list.add_things(), thing);
//         writer.append(list);
//     }
#pragma once

#include <QByteArray>

namespace google::protobuf {
class MessageLite;
}

class ListWriter {
public:
    void append(const google::protobuf::MessageLite& part);
    const QByteArray& bytes() const { return m_bytes; }

private:
    QByteArray m_bytes;
};
