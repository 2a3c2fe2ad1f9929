#include "peers/device_message_security.h"

#include "messaging/encoded_header.h"
#include "messaging/messaging_controller.h"
#include "runtime/log.h"
#include "runtime/names/nats_subjects.h"
#include "transport/crypto/keys.h"
#include "transport/crypto/payload_cipher.h"
#include "transport/trust/certificates.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

namespace msg::nats {

using namespace security_headers;

DeviceMessageSecurityHandler::DeviceMessageSecurityHandler(MessagingController* controller)
    : m_reader(controller->createKeyValueReader(nats_bucket::kName))
{
    const gpb_server::NatsConfiguration configuration = controller->configuration();
    setCertificate(QByteArray::fromStdString(configuration.client_certificate()),
                   QByteArray::fromStdString(configuration.client_private_key()));
    if (controller->isConnected()) {
        try {
            setServerKey(m_reader->get(nats_bucket::kRequestReplyPublicKey).value);
        } catch (const std::logic_error& error) {
            logMessage(kLogFatal, "DeviceMessageSecurityHandler::updateAESKey error: %1",
                       error.what());
        }
    }
    m_reader->watch(nats_bucket::kRequestReplyPublicKey,
                    [this](const QByteArray&, const QByteArray& pem) { setServerKey(pem); });
}

DeviceMessageSecurityHandler::~DeviceMessageSecurityHandler() = default;

void DeviceMessageSecurityHandler::setCertificate(const QByteArray& pem,
                                                  const QByteArray& privateKeyPem)
{
    if (privateKeyPem.isEmpty())
        return;
    const std::lock_guard lock(m_update);
    Keys keys = *m_keys.get();
    const qint64 oldSerial = keys.serial;
    std::shared_ptr<EVP_PKEY> key = privateKeyFromPem(privateKeyPem);
    try {
        keys.signer = std::make_shared<PrivateKeySigner>(key.get());
    } catch (const std::logic_error& error) {
        logMessage(kLogFatal, "DeviceMessageSecurityHandler::updateAESKey error: %1", error.what());
        return;
    }
    m_ownKey = std::move(key);
    const X509Ptr certificate = certificateFromPem(pem);
    keys.serial = certificate ? serialNumberToInt64(certificate.get()) : 0;
    if (keys.serial != oldSerial)
        logMessage(kLogInfo,
                   "DeviceMessageSecurityHandler::updateEncryption setup encryption with cert %1",
                   keys.serial);
    agree(keys);
    m_keys.set(keys);
}

void DeviceMessageSecurityHandler::setServerKey(const QByteArray& pem)
{
    const std::lock_guard lock(m_update);
    std::shared_ptr<EVP_PKEY> key = publicKeyFromPem(pem);
    if (!key) {
        logMessage(kLogFatal, "DeviceMessageSecurityHandler::updateAESKey error: %1",
                   "the server's public key can't be read");
        return;
    }
    m_serverKey = std::move(key);
    Keys keys = *m_keys.get();
    agree(keys);
    m_keys.set(keys);
}

// An old secret is worth nothing once one of the keys has changed: then signing is what works.
void DeviceMessageSecurityHandler::agree(Keys& keys) const
{
    if (!m_ownKey || !m_serverKey)
        return;
    QByteArray secret;
    try {
        secret = deriveSharedKey(m_ownKey.get(), m_serverKey.get());
    } catch (const std::logic_error& error) {
        logMessage(kLogFatal, "DeviceMessageSecurityHandler::updateAESKey error: %1", error.what());
    }
    if (secret != keys.secret && !secret.isEmpty())
        logMessage(kLogInfo,
                   "DeviceMessageSecurityHandler successfully generated an AES KEY (%1 bits) for "
                   "request/reply.",
                   secret.size() * 8);
    keys.secret = secret;
}

ClientMessageSecurityHandlerBase::PreparedRequest
DeviceMessageSecurityHandler::prepareClientRequest(const Message& request)
{
    const auto keys = m_keys.get();
    PreparedRequest prepared{{request.subject, request.data, nullptr, {}}, {}};
    Message& message = prepared.message;
    if (keys->secret.isEmpty()) {
        logMessage(kLogInfo, "DeviceMessageSecurityHandler: no key-value reader for encryption, "
                             "fallback to signature mode.");
        if (!keys->signer)
            throw std::logic_error("DeviceMessageSecurityHandler::prepareClientRequest: signer is "
                                   "not initialized.");
        message.natsMessage = request.natsMessage;
        message.setHeader(kSignature, signData(*keys->signer, request.data).toBase64());
    } else {
        const QByteArray requestIv = generateIv();
        prepared.context = generateIv();
        const auto [cipherText, tag] = encryptForNats(request.data, keys->secret, requestIv);
        message.data = cipherText;
        message.setHeader(kRequestIv, requestIv.toBase64());
        message.setHeader(kReplyIv, prepared.context.toBase64());
        message.setHeader(kAuthTag, tag.toBase64());
    }
    message.setHeader(kOriginSerialNumber, QByteArray::number(keys->serial));
    return prepared;
}

Message DeviceMessageSecurityHandler::decryptReply(const Message& reply, const QByteArray& context)
{
    const QByteArray errorStatus = reply.header(kErrorStatus);
    if (!errorStatus.isNull()) {
        if (errorStatus.toInt() != 1)
            throw std::logic_error("unknown error reported by the server: " +
                                   errorStatus.toStdString());
        certificateRevoked();
        throw std::logic_error(
            "[NATS] decryptReply: The client certificate is revoked. Sending a new CSR...");
    }
    if (context.isEmpty())
        return reply;
    if (reply.header(kAuthTag).isNull())
        throw std::logic_error("decryptReply failed because no auth tag was set");
    Message plain = reply;
    plain.data =
        decryptForNats(reply.data, m_keys.get()->secret, context, decoded(reply, kAuthTag));
    return plain;
}

Message DeviceMessageSecurityHandler::decryptRequest(const Message& request)
{
    if (request.header(kRequestIv).isNull() || request.header(kAuthTag).isNull())
        throw std::logic_error("decryptRequest failed because Request-IV or the auth tag is "
                               "missing from the request");
    Message plain = request;
    plain.data = decryptForNats(request.data, m_keys.get()->secret, decoded(request, kRequestIv),
                                decoded(request, kAuthTag));
    return plain;
}

Message DeviceMessageSecurityHandler::encryptReply(const Message& request,
                                                   const QByteArray& payload)
{
    if (request.header(kReplyIv).isNull())
        throw std::logic_error("encryptReply failed because Reply-IV is missing from the request");
    const auto [cipherText, tag] =
        encryptForNats(payload, m_keys.get()->secret, decoded(request, kReplyIv));
    Message reply{request.replySubject(), cipherText, nullptr, {}};
    reply.setHeader(kAuthTag, tag.toBase64());
    return reply;
}

} // namespace msg::nats
