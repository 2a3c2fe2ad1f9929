// The way a request came in, and its answer goes back: a TLS connection, or a message on the bus.
#pragma once

#include "clientserver/request_sender.h"
#include "transport/request.h"

#include <QBuffer>
#include <QHostAddress>

#include <optional>

namespace google::protobuf {
class Message;
class MessageLite;
} // namespace google::protobuf

namespace msg {
struct Message;
}

namespace ZT {
class SslSocket;
}

class RequestChannel {
public:
    virtual ~RequestChannel() = default;

    // What follows the request's header: fewer bytes when no more arrive.
    virtual QByteArray read(quint32 size) = 0;
    // These three give true when all has been written.
    virtual bool write(const QByteArray& bytes) = 0;
    virtual bool write(const BoosterReply& reply) = 0;
    virtual bool write(const google::protobuf::Message& message) = 0; // in a frame

    // After the last write. `action` runs once the peer has got all that was written, or the bus
    // has taken it: maybe at once, maybe after the channel's end and on any thread, maybe never.
    virtual void whenAnswerHasLeft(std::function<void()> action) = 0;

    virtual QHostAddress peerAddress() const { return {}; }
    virtual RequestSender sender() const = 0;

    // Keeps the connection open for further requests, where there is one. It gives no right.
    virtual void startSession() {}
};

// For one request.
class TlsChannel : public RequestChannel {
public:
    explicit TlsChannel(ZT::SslSocket& socket) : m_socket(socket) {}

    QByteArray read(quint32 size) override;
    bool write(const QByteArray& bytes) override;
    bool write(const BoosterReply& reply) override;
    bool write(const google::protobuf::Message& message) override;
    void whenAnswerHasLeft(std::function<void()> action) override;
    QHostAddress peerAddress() const override;
    RequestSender sender() const override;
    void startSession() override;

private:
    ZT::SslSocket& m_socket;
    mutable std::optional<RequestSender> m_sender;
};

// Has the whole payload, and collects the answer. Belongs to no thread.
class BufferedChannel : public RequestChannel {
public:
    QByteArray read(quint32 size) override;
    bool write(const QByteArray& bytes) override;
    bool write(const BoosterReply& reply) override;
    bool write(const google::protobuf::Message& message) override;
    void whenAnswerHasLeft(std::function<void()> action) override;

    const QByteArray& reply() const { return m_reply.data(); }
    std::vector<std::function<void()>> takeActions() { return std::exchange(m_actions, {}); }

protected:
    explicit BufferedChannel(const QByteArray& payload);

    QBuffer m_payload;

private:
    QBuffer m_reply;
    std::vector<std::function<void()>> m_actions;
};

// Of a TLS connection that waits for the answer.
class DetachedChannel : public BufferedChannel {
public:
    DetachedChannel(const QByteArray& payload, const RequestChannel& origin);

    QHostAddress peerAddress() const override { return m_peerAddress; }
    RequestSender sender() const override { return m_sender; }

private:
    const QHostAddress m_peerAddress;
    const RequestSender m_sender;
};

// The answer leaves as one message.
class NatsChannel : public BufferedChannel {
public:
    // `message` stays the caller's, and must outlive the channel.
    explicit NatsChannel(const msg::Message& message);

    // False when the message is too short to hold a request.
    bool readRequest(BoosterRequest& request);
    void replyHasLeft();

    RequestSender sender() const override;

private:
    const msg::Message& m_message;
};
