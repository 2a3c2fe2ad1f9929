/*
 * Starts the process-wide SslServer with an identity from the test CA and hands its sockets to the
 * test's handler, while TlsPeer plays the client. Both sides take their certificates from the one
 * folder behind ca(). A TlsServer has to exist before a peer connects, and its end shuts the
 * server down.
 */
#include "support/tls_server.h"

#include "transport/trust/revocation_store.h"
#include "transport/trust/server_identity.h"

#include <filesystem>
#include <stdexcept>

namespace {

class ToyFunctor : public ZT::ZtFunctorBase {
public:
    explicit ToyFunctor(TlsServer::Handler handler) : m_handler(std::move(handler)) {}

    // `data` is cast without a check, so the server must pass an SslSocket. The handler has no say
    // in the result, which is 0.
    int invoke(int, void* data) override
    {
        auto* socket = static_cast<ZT::SslSocket*>(data);
        m_handler(socket);
        return 0;
    }
    bool mayHoldMany(const QSslCertificate&) const override
    {
        // Read at the time of the call, so a test can change the static flag while the server
        // runs.
        return !TlsServer::limitsCertificates;
    }

private:
    const TlsServer::Handler m_handler;
};

} // namespace

TestCa& TlsServer::ca()
{
    // Made at the first call and then shared by the whole process, which saves running the script
    // for each server.
    static TestCa ca;
    return ca;
}

TlsServer::TlsServer(Handler handler, uint ioThreads, uint dedicatedThreads)
{
    // The CA for clients and the identity are set before init(), which isn't reached when the
    // identity is refused.
    const CertAndPKey identity(ca().certificate("server"), {}, ca().key("server"));
    replaceCaForClients({ca().certificate("ca_for_clients")});
    if (!setServerIdentity(identity) ||
        !ZT::SslServer::instance().init(ioThreads, dedicatedThreads,
                                        std::make_unique<ToyFunctor>(std::move(handler)), 0, 0))
        throw std::runtime_error("the test server can't start");
}

TlsServer::~TlsServer()
{
    ZT::SslServer::instance().shutdown();
}

void TlsServer::refreshRevocations()
{
    // The file is read at each download, so a certificate revoked through ca().run() counts from
    // the next refresh. The replacement stays in place after this call.
    setCrlDownload([](const QUrl&) { return CrlAnswer{ca().read("ca_for_clients.crl"), {}}; });
    if (!updateRevokedSerialNumbersAndCheckCA())
        throw std::runtime_error("the revocation list can't be read");
}

TlsPeer::TlsPeer(quint16 port, const QString& certificate)
{
    if (!certificate.isEmpty()) {
        m_socket.setLocalCertificate(TlsServer::ca().certificate(certificate));
        m_socket.setPrivateKey(TlsServer::ca().key(certificate));
    }
    // The server's certificate isn't checked. The connection is merely begun here; read() and
    // isCutOff() do the waiting.
    m_socket.setPeerVerifyMode(QSslSocket::VerifyNone);
    m_socket.connectToHostEncrypted("127.0.0.1", port);
}

QByteArray TlsPeer::read(qsizetype size)
{
    (void)waitFor([&] {
        // A closed connection ends the wait too, so the result may be shorter than `size` or
        // empty.
        return m_socket.bytesAvailable() >= size ||
               m_socket.state() == QAbstractSocket::UnconnectedState;
    });
    return m_socket.read(size);
}

bool TlsPeer::isCutOff(int timeoutMs)
{
    return waitFor([&] { return m_socket.state() == QAbstractSocket::UnconnectedState; },
                   timeoutMs);
}

int openSockets()
{
    int count = 0;
    for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code closedMeanwhile;
        // A descriptor closed during the walk sets the error code and counts as 0 instead of
        // throwing.
        count += file.is_socket(closedMeanwhile);
    }
    return count;
}

// The array of five takes exactly four characters and the terminator, so a code of another length
// doesn't compile.
QByteArray requestBytes(const char (&code)[5], char subType, const QByteArray& payload)
{
    BoosterRequest request;
    request.type = fourCharCode(code);
    request.subType = subType;
    request.platform = 'L';
    // payloadLength is a pointer to the member that carries the length for this kind of request.
    // It has to be filled in before the header is written below; for kinds without one the payload
    // is appended all the same.
    if (const RequestKind* kind = findRequestKind(request.type); kind && kind->payloadLength)
        request.*kind->payloadLength = static_cast<quint32>(payload.size());
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    request.writeToStream(stream);
    return bytes + payload;
}
