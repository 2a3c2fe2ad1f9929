// What the system says and hears on the message bus: messages, and what a subscriber wants to
// receive.
//
//     auto subscription = msg::makeSubscription({{}, {}, nats_subjects::kAuthUserChanged});
//     connect(subscription.get(), &msg::Subscription::messageReceived, this, …);
//     controller->subscribeTo(subscription.get());
#pragma once

#include "runtime/ids.h"

#include <QByteArray>
#include <QMetaType>
#include <QObject>

#include <memory>
#include <string>
#include <unordered_map>

typedef struct __natsMsg natsMsg;

namespace msg {

using Headers = std::unordered_map<std::string, std::string>;

// Who sent a verified request, as the certificate proves that verified it.
struct Sender {
    ucgid_t id = 0;         // the client; 0 while no client has the certificate
    qint64 serial = 0;      // the certificate's serial number; 0 when nothing is proven
    QString machineId = {}; // the certificate's common name

    bool isProven() const { return serial != 0; }
};

// Copies share the library's message, which holds headers and the reply subject. Messages of a
// stream come without it: the library frees theirs when the delivery ends.
struct Message {
    QByteArray subject;
    QByteArray data;
    std::shared_ptr<natsMsg> natsMessage;
    Sender origin = {};

    QString subjectText() const { return QString::fromUtf8(subject); }
    // Null without such a header, or without the library's message.
    QByteArray header(const char* name) const;
    void setHeader(const char* name, const QByteArray& value);
    QByteArray replySubject() const;
    // What it costs to keep it, with the library's copy and its headers.
    qint64 memorySize() const;

    static Message fromNatsMsg(natsMsg* owned);           // takes the message over
    static Message fromStreamDelivery(natsMsg* borrowed); // copies subject and data
    // The held message unchanged, or a new one with subject and data.
    std::shared_ptr<natsMsg> toNatsMsg() const;
};

struct Subject {
    QByteArray stream;   // empty for a plain subscription
    QByteArray consumer; // a durable consumer of the stream; may be empty
    QByteArray subject;  // of a stream: empty means every subject
};

// Receives messages through its signal while it is registered with a controller. Its owner may move
// it to another thread and destroy it at any time; that ends the delivery.
class Subscription : public QObject {
    Q_OBJECT
public:
    explicit Subscription(Subject subject) : m_subject(std::move(subject)) {}
    ~Subscription() override;

    const Subject& subject() const { return m_subject; }
    // Set by the controller; runs first of all when this object is destroyed.
    void setUnregister(std::function<void()> unregister) { m_unregister = std::move(unregister); }

    // A direct receiver that couldn't keep a stream's message says so before it returns: the
    // message isn't acknowledged, and comes again when its consumer's time to acknowledge is over.
    void refuse() { m_isRefused = true; }
    bool takeRefusal() { return std::exchange(m_isRefused, false); }

signals:
    // Emitted on a thread of the library; receivers elsewhere get a queued copy.
    void messageReceived(const msg::Message& msg);

private:
    const Subject m_subject;
    std::function<void()> m_unregister;
    bool m_isRefused = false; // only on the delivering thread
};

std::unique_ptr<Subscription> makeSubscription(Subject subject);

QByteArray clientConsumerName(quint64 clientId);
QByteArray boosterSubjectPrefix(const QString& booster);
QByteArray boosterCertificateChangeSubject(const QString& booster);
QByteArray boosterUpgradeSubject(const QString& booster);
QByteArray clientWildcardSubject(quint64 clientId);
QByteArray adminNotificationsChangedSubject(quint32 number);

// For texts out of messages: without control characters, line breaks and tabs among them.
QString deleteControlCodes(const QString& text);

} // namespace msg

Q_DECLARE_METATYPE(msg::Message)
