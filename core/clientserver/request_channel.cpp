#include "clientserver/request_channel.h"

#include "messaging/message.h"
#include "runtime/log.h"
#include "transport/ssl_socket.h"

QByteArray TlsChannel::read(quint32 size)
{
    QByteArray bytes(std::min(size, kMaxFrameSize), Qt::Uninitialized);
    bytes.truncate(std::max<qint64>(m_socket.readRawData(bytes.data(), bytes.size()), 0));
    return bytes;
}

bool TlsChannel::write(const QByteArray& bytes)
{
    return m_socket.writeRawData(bytes.constData(), bytes.size()) == bytes.size();
}

bool TlsChannel::write(const BoosterReply& reply)
{
    return m_socket.write(reply) == reply.wireSize();
}

bool TlsChannel::write(const google::protobuf::Message& message)
{
    return writeProtobufMessage(message, m_socket);
}

void TlsChannel::whenAnswerHasLeft(std::function<void()> action)
{
    m_socket.whenTaken(std::move(action));
}

QHostAddress TlsChannel::peerAddress() const
{
    return m_socket.peerAddress();
}

RequestSender TlsChannel::sender() const
{
    if (!m_sender)
        m_sender = senderOf(m_socket.peerCertificate());
    return *m_sender;
}

void TlsChannel::startSession()
{
    m_socket.setStaleCheck(true);
    logMessage(kLogDebug,
               "ZTBServerSessionInit: persistent session established: socketId=%1 bytesWritten=%2",
               m_socket.socketId(), BoosterReply::kSizeVersion1);
}

BufferedChannel::BufferedChannel(const QByteArray& payload)
{
    m_payload.setData(payload);
    m_payload.open(QIODevice::ReadOnly);
    m_reply.open(QIODevice::WriteOnly);
}

QByteArray BufferedChannel::read(quint32 size)
{
    return m_payload.read(std::min<qint64>(size, m_payload.bytesAvailable()));
}

bool BufferedChannel::write(const QByteArray& bytes)
{
    return m_reply.write(bytes) == bytes.size();
}

bool BufferedChannel::write(const BoosterReply& reply)
{
    return writeBoosterReply(reply, m_reply) == reply.wireSize();
}

bool BufferedChannel::write(const google::protobuf::Message& message)
{
    return writeProtobufMessageNoWait(message, m_reply);
}

void BufferedChannel::whenAnswerHasLeft(std::function<void()> action)
{
    m_actions.push_back(std::move(action));
}

DetachedChannel::DetachedChannel(const QByteArray& payload, const RequestChannel& origin)
    : BufferedChannel(payload), m_peerAddress(origin.peerAddress()), m_sender(origin.sender())
{}

NatsChannel::NatsChannel(const msg::Message& message)
    : BufferedChannel(message.data), m_message(message)
{}

bool NatsChannel::readRequest(BoosterRequest& request)
{
    return m_payload.size() >= BoosterRequest::kSize && readBoosterRequest(m_payload, request) > 0;
}

void NatsChannel::replyHasLeft()
{
    for (const auto& action : takeActions())
        action();
}

RequestSender NatsChannel::sender() const
{
    return senderOf(m_message.origin);
}
