// Messages written as text, for tests that read like what travels:
//
//     console->ask(code, {}, bytesOf<IDList>("ids: 3 ids: 4"));
#pragma once

#include <QByteArray>
#include <QString>

#include <google/protobuf/text_format.h>

#include <stdexcept>

// The caller names the message type, as it can't be deduced from the text. A misspelt field throws
// instead of being left out.
template <typename Message>
QByteArray bytesOf(const QString& text)
{
    Message message;
    if (!google::protobuf::TextFormat::ParseFromString(text.toStdString(), &message))
        throw std::runtime_error("no " + message.GetTypeName() + ": " + text.toStdString());
    return QByteArray::fromStdString(message.SerializeAsString());
}

template <typename Message>
Message messageIn(const QByteArray& bytes)
{
    Message message;
    // Empty bytes are no error for a type without required fields: they give a message with every
    // field at its default.
    if (!message.ParseFromArray(bytes.constData(), int(bytes.size())))
        throw std::runtime_error("the bytes are no " + message.GetTypeName());
    return message;
}
