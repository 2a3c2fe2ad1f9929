// The process's one access to the message bus. Any thread may call everything but the constructor
// and destructor; nothing here waits for the server, except where said.
#pragma once

#include "messaging/key_value.h"
#include "messaging/message.h"
#include "messaging/message_security.h"

#include <QObject>

#include <nats/nats.h>

#include <chrono>
#include <functional>

namespace gpb_server {
class NatsConfiguration;
}

namespace msg {

class MessagingControllerBase : public QObject {
public:
    explicit MessagingControllerBase(QObject* parent);

    // Sends an event; failures are logged. Messages keep their order.
    virtual void publish(const Message& message) = 0;

    // A device's question to a server, answered or std::logic_error. Waits for the answer.
    virtual Message request(const Message& message, qint64 timeoutMs,
                            const Headers& headers = {}) = 0;

    // Answers a received request through the security handler. Throws std::logic_error.
    virtual void reply(const Message& request, const QByteArray& payload,
                       const Headers& headers = {}) = 0;
    virtual void replyError(const Message& request, quint32 code, const std::string& text,
                            const QByteArray& payload = {}, const Headers& headers = {}) = 0;
    // Tells the sender that nobody serves its request ("Status" 503), so that it needn't wait.
    virtual void replyUnavailable(const Message& request) = 0;

    virtual bool isConnected() const = 0;
    virtual std::string connectedServer() const = 0; // empty without a connection
    virtual std::string getLocalIP() const = 0;
    // Calls back in the receiver's context with every change.
    virtual void connectStatusChanged(QObject* receiver,
                                      std::function<void(natsConnStatus)> changed) = 0;

    // Readers and writers may outlive the controller. A reader needs neither a connection nor the
    // bucket until it is asked for a value, and a watch begins as soon as both are there. A writer
    // creates the bucket at once and throws std::logic_error when it can't: make it on `connected`.
    virtual std::unique_ptr<KeyValueReaderBase> createKeyValueReader(const QString& bucket) = 0;
    virtual std::unique_ptr<KeyValueWriterBase> createKeyValueWriter(const QString& bucket) = 0;

    // Connect the subscription's signal first. It stays the caller's; its end ends the delivery. A
    // stream is subscribed to in the background.
    virtual void subscribeTo(Subscription* subscription) = 0;
    // Messages whose subject matches are delivered only after the security handler has verified or
    // decrypted them. Without this call any sender passes for any device.
    virtual void addEncryptedSubject(const QByteArray& pattern) = 0;
};

namespace nats {

struct Intervals;

class MessagingController : public MessagingControllerBase {
    Q_OBJECT
public:
    explicit MessagingController(QObject* parent);
    MessagingController(QObject* parent, const Intervals& intervals);
    ~MessagingController() override;

    void configureClientConnection(const gpb_server::NatsConfiguration& configuration);
    gpb_server::NatsConfiguration configuration() const;

    void setSecurityHandler(std::unique_ptr<ServerMessageSecurityHandlerBase> handler);
    void setSecurityHandler(std::unique_ptr<ClientMessageSecurityHandlerBase> handler);

    // Devices encrypt to a key that has to be published first: until `publish` gives true for a
    // renewed one, requests are opened with the one before, and it is asked again. On a thread of
    // the controller's, which may wait for the server. To be set before the configuration.
    void setKeyPublisher(std::function<bool(const QByteArray& privateKeyPem)> publish);

    void publish(const Message& message) override;
    Message request(const Message& message, qint64 timeoutMs, const Headers& headers = {}) override;
    void reply(const Message& request, const QByteArray& payload,
               const Headers& headers = {}) override;
    void replyError(const Message& request, quint32 code, const std::string& text,
                    const QByteArray& payload = {}, const Headers& headers = {}) override;
    void replyUnavailable(const Message& request) override;
    bool isConnected() const override;
    std::string connectedServer() const override;
    std::string getLocalIP() const override;
    qint64 maxPayload() const; // of a message, as the server says; 1 MiB without a connection
    void connectStatusChanged(QObject* receiver,
                              std::function<void(natsConnStatus)> changed) override;
    std::unique_ptr<KeyValueReaderBase> createKeyValueReader(const QString& bucket) override;
    std::unique_ptr<KeyValueWriterBase> createKeyValueWriter(const QString& bucket) override;
    // See bucket_guard.h.
    std::unique_ptr<KeyValueWriterBase> guardBucket(const QString& bucket, const QByteArray& keys);
    // Removes from a stream what the bus has answered to devices and stored there for them, as long
    // as the result is kept.
    std::shared_ptr<void> guardStream(const QByteArray& stream);
    void subscribeTo(Subscription* subscription) override;
    void addEncryptedSubject(const QByteArray& pattern) override;

signals:
    // Emitted on a thread of the controller's: receivers with a context get them queued.
    void statusChanged(natsConnStatus st);
    void connected(); // every subscription is in place again

private:
    struct Private;
    const std::unique_ptr<Private> d;
};

// Makes a subscription whose messages `handler` receives on the thread of `context`, which owns it.
// With Qt::DirectConnection it receives them on the library's thread, whatever that of `context` is
// waiting for.
//
// Any device can have the bus send empty notices. Otherwise than directly, the handler therefore
// gets one for several that come quickly, and after the first twenty one in each `restAfterEmpty`.
Subscription* subscribe(MessagingControllerBase& controller, const Subject& subject,
                        QObject* context, std::function<void(const Message&)> handler,
                        Qt::ConnectionType type = Qt::AutoConnection,
                        std::chrono::milliseconds restAfterEmpty = std::chrono::seconds(30));

// What everybody may know of the bus: the servers that the settings name, their CA and the name in
// their certificate.
gpb_server::NatsConfiguration readNatsConfiguration();

// Reads the server list from the settings and the certificates from their files, applies them and
// returns them. The client daemon configures itself and keeps what it has.
gpb_server::NatsConfiguration loadNatsConfiguration(MessagingController& controller,
                                                    const QByteArray& connectionName);

// Takes over the certificate, key and CA as their files have them now; the connection and the
// security handler follow. Returns what stood in the way: a pair that doesn't belong together
// changes nothing.
QString updateNatsSecurity(MessagingController& controller);
// Does so whenever a file changes, as long as the controller lives.
void followCertificateFiles(MessagingController& controller);

} // namespace nats

} // namespace msg
