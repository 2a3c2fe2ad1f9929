#include "ztconsole/console_client.h"

#include "transport/frame.h"

#include <QSslConfiguration>

namespace {

constexpr int kConnectMs = 10'000;
constexpr int kAnswerMs = 300'000;
constexpr qsizetype kPieceSize = 256 << 10;
constexpr int kFirstDataField = 4; // of a request

// Piece by piece, or the socket would hold all of it twice more, encrypted and in clear.
bool readData(QSslSocket& socket, qsizetype size, QByteArray& data)
{
    const qint64 usualLimit = socket.readBufferSize();
    socket.setReadBufferSize(kPieceSize);
    data.resize(std::max<qsizetype>(size, 0));
    qsizetype at = 0;
    while (at < data.size()) {
        socket.flush(); // decrypts what the limit has held back
        const qint64 count = waitForAvailable(socket, 1, kAnswerMs)
                                 ? socket.read(data.data() + at, data.size() - at)
                                 : 0;
        if (count <= 0)
            break;
        at += count;
    }
    socket.setReadBufferSize(usualLimit);
    socket.flush();
    return at == data.size();
}

} // namespace

bool ConsoleClient::connectTo(const QString& host, quint16 port,
                              const QList<QSslCertificate>& authorities)
{
    QSslConfiguration tls = m_socket.sslConfiguration();
    tls.setCaCertificates(authorities);
    tls.setPeerVerifyMode(QSslSocket::VerifyPeer);
    m_socket.setSslConfiguration(tls);
    m_socket.connectToHostEncrypted(host, port);
    return m_socket.waitForEncrypted(kConnectMs);
}

gpb_server::AdminRequest ConsoleClient::makeRequest(gpb_server::AdminRequestType code,
                                                    const QList<quint64>& fields) const
{
    gpb_server::AdminRequest request;
    request.set_requesttype(code);
    if (!m_sessionKey.isEmpty())
        request.set_adminkeyvalue(m_sessionKey.toStdString());
    for (int i = 0; i < fields.size(); ++i) {
        const auto* field = request.GetDescriptor()->FindFieldByNumber(kFirstDataField + i);
        request.GetReflection()->SetUInt64(&request, field, fields[i]);
    }
    return request;
}

bool ConsoleClient::send(gpb_server::AdminRequestType code, const QList<quint64>& fields)
{
    return writeProtobufMessage(makeRequest(code, fields), m_socket);
}

std::optional<ConsoleAnswer> ConsoleClient::ask(gpb_server::AdminRequestType code,
                                                const QList<quint64>& fields,
                                                const QByteArray& data)
{
    gpb_server::AdminRequest request = makeRequest(code, fields);
    if (!data.isEmpty())
        request.set_additionalbytes(qint32(data.size()));
    return ask(request, data);
}

std::optional<ConsoleAnswer> ConsoleClient::ask(const gpb_server::AdminRequest& request,
                                                const QByteArray& data)
{
    ConsoleAnswer answer;
    if (!writeProtobufMessage(request, m_socket))
        return std::nullopt;
    // Qt would hold several copies of all that it is given at once. A server that has stopped
    // reading may have answered.
    for (qsizetype at = 0; at < data.size() && m_socket.isWritable(); at += kPieceSize) {
        m_socket.write(data.constData() + at, std::min(kPieceSize, data.size() - at));
        while (m_socket.bytesToWrite() + m_socket.encryptedBytesToWrite() > 0 &&
               m_socket.waitForBytesWritten(kAnswerMs)) {
        }
    }
    if (readFramedProtobufMessage(m_socket, answer.frame, kAnswerMs) != FrameResult::Complete ||
        !readData(m_socket, answer.frame.datasize(), answer.data))
        return std::nullopt;
    return answer;
}
