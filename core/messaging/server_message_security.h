// The server's side of proven requests: who sent one is told by the certificate that verified it.
//
//     controller->setSecurityHandler(std::make_unique<ServerMessageSecurityHandler>(controller));
//     controller->addEncryptedSubject(nats_subjects::kClientServerClientRequest);
//
// A device signs its request, or encrypts it with the secret that its key and the server's have in
// common; the answer is then encrypted as well.
#pragma once

#include "messaging/client_certificates.h"
#include "messaging/inbox_claims.h"
#include "messaging/key_value.h"
#include "messaging/message_security.h"
#include "messaging/used_vectors.h"
#include "runtime/peer_shares.h"

namespace msg::nats {

class MessagingController;

class ServerMessageSecurityHandler : public ServerMessageSecurityHandlerBase {
public:
    // Reads all certificates from the database, whose exceptions pass. The key is the controller's.
    explicit ServerMessageSecurityHandler(
        MessagingController* controller,
        std::shared_ptr<ClientCertificates> certificates = std::make_shared<ClientCertificates>());

    Message admit(const Message& request) override;
    bool postpone(const Message& admitted, std::function<void()> ready) override;
    Message verifyRequest(const Message& request) override;
    Message encryptReply(const Message& request, const QByteArray& payload) override;
    bool mayHearInClear(const Message& request) override;
    void setPrivateKey(const QByteArray& pem) override;

private:
    ClientCertificatePtr certificateOf(const Message& request, const char* failure) const;

    const std::shared_ptr<ClientCertificates> m_certificates;
    PeerShares<qint64> m_shares; // by serial number: requests that are being checked or served
    InboxClaims m_inboxes;
    UsedVectors m_vectors;
    const std::unique_ptr<Subscription> m_added;
    const std::unique_ptr<Subscription> m_revoked;
};

// Tells the devices with which key they can encrypt their requests: the public half of this one. A
// key that can't be read leaves the old one in place. Failures are logged; false for one that can
// pass. Waits for the server.
bool storePublicKeyInKVStore(KeyValueWriterBase& bucket, const QByteArray& privateKeyPem);

} // namespace msg::nats
