// Where the message bus is and how this process proves itself there.

#include "messaging/messaging_controller.h"

#include "runtime/host/file_watcher.h"
#include "runtime/host/files.h"
#include "runtime/log.h"
#include "runtime/names/setting_keys.h"
#include "runtime/paths.h"
#include "runtime/settings.h"
#include "transport/crypto/keys.h"
#include "transport/trust/cert_and_pkey.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

namespace msg::nats {

// Leaves out the client certificate and private key, so the result can be given to others. The
// server list may be empty.
gpb_server::NatsConfiguration readNatsConfiguration()
{
    const auto settings = createSettings(QSettings::SystemScope, "zephtor", "ztxserver");
    settings->beginGroup("NATS");
    gpb_server::NatsConfiguration configuration;
    for (const QString& server : settings->value(setting_keys::kServers).toStringList()) {
        // An empty setting can be read as a list with one empty entry, which isn't a server.
        if (!server.isEmpty())
            configuration.add_servers(server.toStdString());
    }
    configuration.set_ca(readFileContents(caForClientsCertificatePath()).toStdString());
    // Without a name any certificate of that CA would do, and each device has one.
    const QString name = settings->value(setting_keys::kTlsHostname).toString();
    configuration.set_expected_hostname(name.isEmpty() ? "server.nats.zephtor"
                                                       : name.toStdString());
    return configuration;
}

// In the client daemon it reads and applies nothing, and the connection name is ignored.
gpb_server::NatsConfiguration loadNatsConfiguration(MessagingController& controller,
                                                    const QByteArray& connectionName)
{
    if (isClientDaemonMode())
        return controller.configuration();
    gpb_server::NatsConfiguration configuration = readNatsConfiguration();
    // The fallback is added here and not in readNatsConfiguration, whose result may go to other
    // machines: there a loopback address would mean themselves.
    if (configuration.servers().empty())
        configuration.add_servers("tls://127.0.0.1:20022");
    configuration.set_connection_name(connectionName.toStdString());
    configuration.set_client_certificate(
        readFileContents(natsServerCertificatePath()).toStdString());
    configuration.set_client_private_key(readFileContents(natsServerKeyPath()).toStdString());
    controller.configureClientConnection(configuration);
    return configuration;
}

// Can be called at any time, also when nothing has changed. The bytes that are checked are the
// ones applied; reading the files again afterwards could bring in a pair that nobody has compared.
QString updateNatsSecurity(MessagingController& controller)
{
    const QByteArray certificate = readFileContents(natsServerCertificatePath());
    const QByteArray key = readFileContents(natsServerKeyPath());
    const CertAndPKey read = CertAndPKey::fromData(certificate);
    const CertAndPKey pair(read.certificate(), read.chain(),
                           toQSslKey(privateKeyFromPem(key).get()));
    // While a pair is being renewed, one file can be new and the other old. The mismatch leaves
    // the working configuration alone, and the text tells the caller why.
    if (!pair.keyMatchesCertificate())
        return QStringLiteral("NATS key and certificate don't belong together");
    // Starts from the present configuration, so that servers, connection name and expected host
    // name stay as they are.
    gpb_server::NatsConfiguration configuration = controller.configuration();
    // Decides about the log line only. The configuration is applied either way, since the CA may
    // be what has changed.
    if (certificate.toStdString() != configuration.client_certificate() ||
        key.toStdString() != configuration.client_private_key())
        logMessage(kLogInfo, "[%1] NATS key/cert is changed", "updateNatsSecurity");
    configuration.set_ca(readFileContents(caForClientsCertificatePath()).toStdString());
    configuration.set_client_certificate(certificate.toStdString());
    configuration.set_client_private_key(key.toStdString());
    controller.configureClientConnection(configuration);
    return {};
}

void followCertificateFiles(MessagingController& controller)
{
    if (isClientDaemonMode())
        return;
    // The controller is passed as the owner, so the loaders don't outlive the reference that their
    // callbacks capture. Either file leads to the same update, which reads certificate, key and CA
    // together.
    for (const QString& path : {natsServerCertificatePath(), caForClientsCertificatePath()})
        new FileLoader(&controller, path, "updateNatsSecurity",
                       [&controller] { return updateNatsSecurity(controller); });
}

} // namespace msg::nats
