// The device's side of proven requests: it signs them until it knows the server's public key, and
// encrypts them from then on.
#pragma once

#include "messaging/key_value.h"
#include "messaging/message_security.h"
#include "runtime/snapshot.h"
#include "transport/crypto/openssl.h"
#include "transport/crypto/signatures.h"

namespace msg::nats {

class MessagingController;

class DeviceMessageSecurityHandler : public ClientMessageSecurityHandlerBase {
public:
    // With the key and certificate of the controller's configuration, and the server's key: where
    // there is a connection it waits for that. From now on it follows the server's key.
    explicit DeviceMessageSecurityHandler(MessagingController* controller);
    ~DeviceMessageSecurityHandler() override;

    PreparedRequest prepareClientRequest(const Message& request) override;
    Message decryptRequest(const Message& request) override;
    Message encryptReply(const Message& request, const QByteArray& payload) override;
    Message decryptReply(const Message& reply, const QByteArray& context) override;
    void setCertificate(const QByteArray& pem, const QByteArray& privateKeyPem) override;

protected:
    // The server refuses this device's certificate; the failed request throws afterwards.
    virtual void certificateRevoked() {}

private:
    struct Keys {
        std::shared_ptr<const PrivateKeySigner> signer; // null without a usable key
        qint64 serial = 0;
        QByteArray secret; // shared with the server; empty: requests are signed
    };

    void setServerKey(const QByteArray& pem);
    void agree(Keys& keys) const;

    std::mutex m_update; // guards the two keys that follow
    std::shared_ptr<EVP_PKEY> m_ownKey;
    std::shared_ptr<EVP_PKEY> m_serverKey;
    Snapshot<Keys> m_keys;
    const std::unique_ptr<KeyValueReaderBase> m_reader; // last: its callbacks use the others
};

} // namespace msg::nats
