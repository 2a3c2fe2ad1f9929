/*
 * Wraps the library's messages in values that can be copied and kept, and builds subject and
 * consumer names. Both ways in copy subject and data, but only fromNatsMsg() also keeps the
 * library's object, from which headers and the reply subject are read. toNatsMsg() goes the other
 * way and creates that object where there is none.
 */
#include "messaging/message.h"

#include "messaging/nats_handles.h"
#include "runtime/log.h"

#include <span>

namespace msg {

constexpr qint64 kHeaderOverhead = 64; // the library's bookkeeping for one value

QByteArray Message::header(const char* name) const
{
    const char* value = nullptr;
    if (!natsMessage || natsMsgHeader_Get(natsMessage.get(), name, &value) != NATS_OK)
        return {};
    return value;
}

// Creates the library's message if there is none yet; subject and data must be set by then, as it
// gets its own copy of them. Copies of this Message that share it see the header too. The value
// ends at its first zero byte, so binary data has to be encoded.
void Message::setHeader(const char* name, const QByteArray& value)
{
    natsMessage = toNatsMsg();
    natsMsgHeader_Set(natsMessage.get(), name, value.constData());
}

QByteArray Message::replySubject() const
{
    return natsMessage ? QByteArray(natsMsg_GetReply(natsMessage.get())) : QByteArray();
}

qint64 Message::memorySize() const
{
    qint64 size = subject.size() + data.size();
    if (!natsMessage)
        return size;
    // The payload counts twice, since `data` is a copy of what the library's message holds.
    size += natsMsg_GetDataLength(natsMessage.get());
    const char** names = nullptr;
    int nameCount = 0;
    natsMsgHeader_Keys(natsMessage.get(), &names, &nameCount);
    for (const char* name : std::span(names, size_t(nameCount))) {
        const char** values = nullptr;
        int valueCount = 0;
        natsMsgHeader_Values(natsMessage.get(), name, &values, &valueCount);
        // A name of 2 bytes with a value of 5 adds 2 + 5 + 64 = 71. The name counts again for each
        // of its values.
        for (const char* value : std::span(values, size_t(valueCount)))
            size += qint64(qstrlen(name) + qstrlen(value)) + kHeaderOverhead;
        // Only the array is ours to free; the strings belong to the message.
        free(values);
    }
    free(names);
    return size;
}

Message Message::fromStreamDelivery(natsMsg* borrowed)
{
    return {natsMsg_GetSubject(borrowed),
            QByteArray(natsMsg_GetData(borrowed), natsMsg_GetDataLength(borrowed)),
            nullptr,
            {}};
}

Message Message::fromNatsMsg(natsMsg* owned)
{
    Message message = fromStreamDelivery(owned);
    // From here on the last copy of the Message destroys the library's object.
    message.natsMessage.reset(owned, natsMsg_Destroy);
    return message;
}

std::shared_ptr<natsMsg> Message::toNatsMsg() const
{
    if (natsMessage)
        return natsMessage;
    natsMsg* created = nullptr;
    natsMsg_Create(&created, subject.constData(), nullptr, data.constData(), int(data.size()));
    return {created, natsMsg_Destroy};
}

Subscription::~Subscription()
{
    // Without a controller the function is empty, and calling it would throw.
    if (m_unregister)
        m_unregister();
}

std::unique_ptr<Subscription> makeSubscription(Subject subject)
{
    return std::make_unique<Subscription>(std::move(subject));
}

QByteArray clientConsumerName(quint64 clientId)
{
    return "client_" + QByteArray::number(clientId);
}

QByteArray boosterSubjectPrefix(const QString& booster)
{
    return "booster." + booster.toUtf8();
}

QByteArray boosterCertificateChangeSubject(const QString& booster)
{
    return boosterSubjectPrefix(booster) + ".certificate_change";
}

QByteArray boosterUpgradeSubject(const QString& booster)
{
    return boosterSubjectPrefix(booster) + ".upgrade";
}

QByteArray clientWildcardSubject(quint64 clientId)
{
    // The ">" stands for one or more further words: "client.42.>" matches "client.42.a.b", but not
    // "client.42".
    return "client." + QByteArray::number(clientId) + ".>";
}

QByteArray adminNotificationsChangedSubject(quint32 number)
{
    return "admin_notifications." + QByteArray::number(number) + ".changed";
}

QString deleteControlCodes(const QString& text)
{
    QString clean = text;
    clean.removeIf([](QChar c) { return c < QChar(32) || c == QChar(127); });
    // Removal can only shorten the text, so equal sizes mean that nothing was found. The log gets
    // the cleaned text, which can't break its lines.
    if (clean.size() != text.size())
        logMessage(kLogDebug, "[%1] stripped control codes, result string: %2", __func__, clean);
    return clean;
}

} // namespace msg
