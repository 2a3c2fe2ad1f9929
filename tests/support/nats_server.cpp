/*
 * Runs tools/nats as a child process and makes clients for it with certificates of the test CA.
 * Port and folder belong to the object and not to the process, so a stop() followed by a start()
 * brings back the same server. Both kinds of client take their address and certificates from
 * configuration(), and createStream() works through a plain connection of its own. The server has
 * to be running when a client is made, or the call throws.
 */
#include "support/nats_server.h"

#include "support/locations.h"
#include "support/wait_for.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QTcpServer>
#include <QTcpSocket>

using namespace std::chrono_literals;

NatsServer::NatsServer(std::shared_ptr<TestCa> ca, Permissions permissions)
    : m_ca(std::move(ca)), m_permissions(permissions)
{
    // The system picks a free port, which is released again for the server. It is chosen only
    // here, so configurations that were handed out stay right after a restart.
    QTcpServer probe;
    probe.listen(QHostAddress::LocalHost);
    m_port = probe.serverPort();
    probe.close();
    start();
}

NatsServer::~NatsServer()
{
    // A frozen process doesn't act on SIGTERM, so without this stop() would wait its full 5
    // seconds and then kill it.
    thaw();
    stop();
}

void NatsServer::start()
{
    QStringList arguments{m_folder.path(), m_ca->folder(), QString::number(m_port)};
    if (m_permissions == Permissions::AsInstalled)
        arguments.append("--permissions");
    m_process.start(sourcePath("tools/nats"), arguments);
    // The server counts as started when it accepts a TCP connection. No TLS handshake is tried
    // here.
    const bool answers = waitFor([this] {
        QTcpSocket socket;
        socket.connectToHost(QHostAddress::LocalHost, m_port);
        return socket.waitForConnected(100);
    });
    if (!answers)
        throw std::runtime_error("nats-server does not start");
}

void NatsServer::stop()
{
    // The server gets 5 seconds to end in order before it is killed. When it isn't running, these
    // calls do nothing, so the destructor may follow a stop() by the test.
    m_process.terminate();
    if (!m_process.waitForFinished(5000))
        m_process.kill();
    m_process.waitForFinished();
}

gpb_server::NatsConfiguration NatsServer::configuration(const QString& name) const
{
    gpb_server::NatsConfiguration c;
    c.add_servers(("tls://127.0.0.1:" + QString::number(m_port)).toStdString());
    c.set_connection_name(name.toStdString());
    c.set_ca(m_ca->read("ca_for_clients.crt").toStdString());
    c.set_expected_hostname("localhost");
    // For "server" these are the contents of server.crt and server.key, not their paths.
    c.set_client_certificate(m_ca->read(name + ".crt").toStdString());
    c.set_client_private_key(m_ca->read(name + ".key").toStdString());
    return c;
}

msg::nats::Intervals NatsServer::quickIntervals()
{
    msg::nats::Intervals intervals;
    intervals.connect = 2s;
    intervals.firstRetry = 100ms;
    intervals.longestRetry = 200ms;
    intervals.longestAfterLoss = 200ms;
    intervals.subscriptionRetry = 500ms;
    intervals.publishRetry = 200ms;
    intervals.drain = 300ms;
    intervals.consumerAckWait = 2s;
    return intervals;
}

std::unique_ptr<msg::nats::MessagingController> NatsServer::connect(const QString& name) const
{
    auto controller = std::make_unique<msg::nats::MessagingController>(nullptr, quickIntervals());
    controller->configureClientConnection(configuration(name));
    // The configuring call doesn't tell whether the connection stands, so the controller is asked
    // until it does. If it never does, the exception also destroys the controller.
    if (!waitFor([&] { return controller->isConnected(); }))
        throw std::runtime_error("no connection to nats-server");
    return controller;
}

NatsConnection NatsServer::connectPlain(const QString& name) const
{
    const auto settings = configuration(name);
    natsOptions* created = nullptr;
    natsOptions_Create(&created);
    // Owns the options from here on, also when the connection fails. The connection works with a
    // copy of them, so they may go when this method returns.
    const NatsOptions options(created);
    natsOptions_SetURL(created, settings.servers(0).c_str());
    natsOptions_SetCATrustedCertificates(created, settings.ca().c_str());
    natsOptions_SetCertificatesChain(created, settings.client_certificate().c_str(),
                                     settings.client_private_key().c_str());
    natsConnection* connection = nullptr;
    const natsStatus status = natsConnection_Connect(&connection, created);
    if (status != NATS_OK)
        throw std::runtime_error(natsStatus_GetText(status));
    return NatsConnection(connection);
}

void NatsServer::createStream(const char* stream, const char* subject) const
{
    const NatsConnection connection = connectPlain();
    jsCtx* context = nullptr;
    natsStatus status = natsConnection_JetStream(&context, connection.get(), nullptr);
    jsStreamConfig config;
    // Resets the whole struct, so it has to come before the fields are set.
    jsStreamConfig_Init(&config);
    config.Name = stream;
    // The library wants an array of subjects, and the address of the parameter serves as an array
    // of one. It stays valid until the stream is added.
    config.Subjects = &subject;
    config.SubjectsLen = 1;
    if (status == NATS_OK)
        status = js_AddStream(nullptr, context, &config, nullptr, nullptr);
    // Released before the status is checked, so that the exception doesn't leak it, and while its
    // connection still exists.
    jsCtx_Destroy(context);
    if (status != NATS_OK)
        throw std::runtime_error(natsStatus_GetText(status));
}
