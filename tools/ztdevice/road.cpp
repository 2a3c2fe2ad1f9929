/*
 * Carries a request to the server and returns the answer as text, either over TLS or over the
 * message bus. Both roads take the bytes from the request and leave the reading to readAnswer(),
 * one with a live socket and the other with a reply that is already complete. The TLS road
 * connects on demand and may keep its socket; the bus road connects and installs its security
 * handler in the constructor, so that its requests find both in place. Failures leave as
 * exceptions.
 */
#include "road.h"

#include "messaging/messaging_controller.h"
#include "peers/device_message_security.h"
#include "proto/messages.h"
#include "runtime/host/files.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/text.h"
#include "transport/crypto/keys.h"
#include "transport/socket_man.h"
#include "transport/trust/certificates.h"

#include <QBuffer>
#include <QCoreApplication>
#include <QFileInfo>
#include <QThread>

#include "zephtor/zt_gpb/HttpsFilesets.pb.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

namespace {

// Bounds connecting only. The wait for an answer has its own limit, `timeoutMs`.
constexpr int kConnectTimeoutMs = 10'000;

// Polls about every 10 ms, so up to some 1000 times. The condition comes first, so one that
// already holds costs no wait. processEvents() keeps Qt's events flowing meanwhile, as no event
// loop runs here.
template <typename Condition>
bool waitUntil(const Condition& condition)
{
    QElapsedTimer clock;
    clock.start();
    while (!condition()) {
        if (clock.hasExpired(kConnectTimeoutMs))
            return false;
        QCoreApplication::processEvents();
        QThread::msleep(10);
    }
    return true;
}

// A socket is kept only for a session. In "ZBSI ZBHB" the first request connects and leaves its
// socket in m_session, and the second uses it again. A request before any ZBSI gets a connection
// that closes when ask() returns.
class TlsRoad : public Road {
public:
    TlsRoad(const QString& host, quint16 port, const DeviceIdentity& identity, int timeoutMs)
        : m_host(host), m_port(port), m_identity(identity), m_timeoutMs(timeoutMs)
    {}

    QString ask(const DeviceRequest& request) override
    {
        // Must be worked out before the next line, which empties m_session.
        const bool inSession = m_session || request.header.type == BR_SESSION_INIT;
        // While the request runs the socket belongs to this function alone. If anything below
        // throws, it is destroyed and m_session stays null, so a half-read answer can't be
        // mistaken for the next one.
        auto socket = m_session ? std::move(m_session) : connectToServer();
        const QByteArray bytes = request.bytes();
        if (socket->writeRawData(bytes.constData(), bytes.size()) != bytes.size())
            throw std::runtime_error("the server has closed the connection");
        const QString answer = readAnswer(request, *socket, m_timeoutMs);
        if (inSession)
            m_session = std::move(socket);
        return answer;
    }

private:
    std::unique_ptr<ZT::SslSocket> connectToServer()
    {
        // These times are shared settings, so they are set before getSocket() starts to connect.
        ZT::socketTimes().connect = ZT::socketTimes().handshake = kConnectTimeoutMs;
        QString error;
        // No event loop would delete it.
        std::unique_ptr<ZT::SslSocket> socket(
            SocketMan::getSocket(m_host, m_port, m_identity.connectionOptions(),
                                 ZT::SslSocketMode::Usual, true, &error)
                .release());
        if (!socket)
            throw std::runtime_error(error.toStdString());
        return socket;
    }

    const QString m_host;
    const quint16 m_port;
    const DeviceIdentity m_identity;
    const int m_timeoutMs;
    std::unique_ptr<ZT::SslSocket> m_session; // null between connections
};

// Signs at most, whatever the server's key.
class PlainSecurity : public msg::ClientMessageSecurityHandlerBase {
public:
    // The signer stays empty for Proof::None, and that alone tells the two uses of this class
    // apart. The serial number is sent in both.
    PlainSecurity(const DeviceIdentity& identity, bool sign)
        : m_serial(serialNumberToInt64(QSslCertificate(identity.certificate)))
    {
        if (sign)
            m_signer.emplace(identity.key);
    }

    // Works on a copy, as headers are added. The signature covers the data and not the headers,
    // and travels as Base64 text. The context is left empty because decryptReply() here ignores
    // it.
    PreparedRequest prepareClientRequest(const msg::Message& request) override
    {
        using namespace msg::security_headers;
        msg::Message message = request;
        message.setHeader(kOriginSerialNumber, QByteArray::number(m_serial));
        if (m_signer)
            message.setHeader(kSignature, signData(*m_signer, request.data).toBase64());
        return {message, {}};
    }
    // Nothing was encrypted, so the reply is passed on as it came, unless its error header reports
    // a revoked certificate.
    msg::Message decryptReply(const msg::Message& reply, const QByteArray&) override
    {
        if (reply.header(msg::security_headers::kErrorStatus) == "1")
            throw std::logic_error("the server says that the certificate was revoked");
        return reply;
    }
    // These two belong to the side that answers requests, and this road only asks.
    msg::Message decryptRequest(const msg::Message& request) override { return request; }
    msg::Message encryptReply(const msg::Message&, const QByteArray&) override { return {}; }

private:
    const qint64 m_serial;
    std::optional<PrivateKeySigner> m_signer;
};

// Once the constructor is through, the bus is connected and the handler for the chosen proof is
// set. If either wait runs out it throws, and no road exists.
class NatsRoad : public Road {
public:
    NatsRoad(const QString& host, quint16 port, const DeviceIdentity& identity, Proof proof,
             int timeoutMs)
        : m_timeoutMs(timeoutMs)
    {
        gpb_server::NatsConfiguration configuration;
        configuration.add_servers(QString("tls://%1:%2").arg(host).arg(port).toStdString());
        configuration.set_connection_name("ztdevice");
        configuration.set_ca(identity.ca.toStdString());
        configuration.set_expected_hostname("client.nats.zephtor");
        configuration.set_client_certificate(identity.certificate.toStdString());
        configuration.set_client_private_key(identity.key.toStdString());
        m_controller.configureClientConnection(configuration);
        if (!waitUntil([&] { return m_controller.isConnected(); }))
            throw std::runtime_error("no connection to the message bus");
        if (proof != Proof::Encrypted) {
            m_controller.setSecurityHandler(
                std::make_unique<PlainSecurity>(identity, proof == Proof::Signed));
            return;
        }
        // Made after the connection is up, since it works through the same controller.
        auto security = std::make_unique<msg::nats::DeviceMessageSecurityHandler>(&m_controller);
        // It signs until it has found the server's key.
        const msg::Message probe{nats_subjects::kClientServerClientRequest, "probe", nullptr, {}};
        // `probe` is only prepared, not sent. A context that isn't empty shows that the handler
        // has begun to encrypt; until then the loop asks again.
        if (!waitUntil([&] { return !security->prepareClientRequest(probe).context.isEmpty(); }))
            throw std::runtime_error("the server has published no key to encrypt with");
        m_controller.setSecurityHandler(std::move(security));
    }

    QString ask(const DeviceRequest& request) override
    {
        msg::Message reply = m_controller.request(
            {nats_subjects::kClientServerClientRequest, request.bytes(), nullptr, {}}, m_timeoutMs);
        // The buffer reads straight from `reply`, which therefore has to outlive it. All the data
        // is there already, hence kDontWait.
        QBuffer answer(&reply.data);
        answer.open(QIODevice::ReadOnly);
        return readAnswer(request, answer, kDontWait);
    }

    QString askForRevisions(const QStringList& revisions) override
    {
        gpb_https_filesets::RevisionMetadataRequest request;
        // "1001:3" asks for revision 1001 in version 3. A part that is missing or not a number is
        // sent as 0.
        for (const QString& revision : revisions) {
            auto* const item = request.add_items();
            item->set_revision_id(revision.section(':', 0, 0).toUInt());
            item->set_version(revision.section(':', 1).toUInt());
        }
        const msg::Message reply =
            m_controller.request({nats_subjects::kClientServerHttpsFilesetsMetadata,
                                  serializeToByteArray(request),
                                  nullptr,
                                  {}},
                                 m_timeoutMs);
        gpb_https_filesets::RevisionMetadataList answer;
        if (!readProtobufFromByteArray(answer, reply.data))
            throw std::runtime_error("the answer can't be read");
        QStringList lines;
        for (const auto& item : answer.items()) {
            lines += fillText("revision %1 version %2: %3", item.revision_id(),
                              item.fileset_version(), Status_Name(item.status()));
            if (!item.fileset_container_url().empty())
                lines += fillText("container %1", item.fileset_container_url());
            if (!item.index_url().empty())
                lines += fillText("index %1", item.index_url());
            // A protobuf map has no fixed order; the copy into std::map sorts the lines by suffix,
            // so that equal answers print alike.
            for (const auto& [suffix, url] :
                 std::map(item.data_url().begin(), item.data_url().end()))
                lines += fillText("data%1 %2", suffix, url);
        }
        return lines.join('\n');
    }

private:
    const int m_timeoutMs;
    msg::nats::MessagingController m_controller{nullptr};
};

} // namespace

// "peer/device" reads peer/device.crt, peer/device.key and peer/ca.crt. A bare "device" has the
// path ".", so the CA is looked for in the current folder. An empty file counts as missing.
DeviceIdentity DeviceIdentity::read(const QString& name, const QString& caPath)
{
    DeviceIdentity identity{
        readFileContents(name + ".crt"), readFileContents(name + ".key"),
        readFileContents(caPath.isEmpty() ? QFileInfo(name).path() + "/ca.crt" : caPath)};
    if (identity.certificate.isEmpty() || identity.key.isEmpty() || identity.ca.isEmpty())
        throw std::runtime_error("the certificate, its key or the CA's certificate is missing");
    return identity;
}

// fromData() takes all certificates in the PEM text, so the device's file may hold a chain and the
// CA's file several issuers.
ConnectionOptions DeviceIdentity::connectionOptions() const
{
    ConnectionOptions options(true, verifyServerCertificate);
    options.sslConfiguration.setCaCertificates(QSslCertificate::fromData(ca));
    options.sslConfiguration.setLocalCertificateChain(QSslCertificate::fromData(certificate));
    // The parsed key is a temporary that lives to the end of this statement, so toQSslKey() may
    // use its raw pointer.
    options.sslConfiguration.setPrivateKey(toQSslKey(privateKeyFromPem(key).get()));
    return options;
}

std::unique_ptr<Road> tlsRoad(const QString& host, quint16 port, const DeviceIdentity& identity,
                              int timeoutMs)
{
    return std::make_unique<TlsRoad>(host, port, identity, timeoutMs);
}

std::unique_ptr<Road> natsRoad(const QString& host, quint16 port, const DeviceIdentity& identity,
                               Proof proof, int timeoutMs)
{
    return std::make_unique<NatsRoad>(host, port, identity, proof, timeoutMs);
}
