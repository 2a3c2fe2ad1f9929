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
    m_socket.whenSent(std::move(action));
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

NatsChannel::NatsChannel(const msg::Message& message) : m_message(message)
{
    m_payload.setData(message.data);
    m_payload.open(QIODevice::ReadOnly);
    m_reply.open(QIODevice::WriteOnly);
}

bool NatsChannel::readRequest(BoosterRequest& request)
{
    return m_payload.size() >= BoosterRequest::kSize && readBoosterRequest(m_payload, request) > 0;
}

QByteArray NatsChannel::read(quint32 size)
{
    return m_payload.read(std::min<qint64>(size, m_payload.bytesAvailable()));
}

bool NatsChannel::write(const QByteArray& bytes)
{
    return m_reply.write(bytes) == bytes.size();
}

bool NatsChannel::write(const BoosterReply& reply)
{
    return writeBoosterReply(reply, m_reply) == reply.wireSize();
}

bool NatsChannel::write(const google::protobuf::Message& message)
{
    return writeProtobufMessageNoWait(message, m_reply);
}

void NatsChannel::whenAnswerHasLeft(std::function<void()> action)
{
    m_afterReply.push_back(std::move(action));
}

void NatsChannel::replyHasLeft()
{
    for (const auto& action : std::exchange(m_afterReply, {}))
        action();
}

RequestSender NatsChannel::sender() const
{
    return senderOf(m_message.origin);
}
