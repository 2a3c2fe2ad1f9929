// The certificates with which devices prove who they are, each with its client: a copy of the
// database's table in memory, read whole at the start and row by row afterwards.
//
// Any thread may call. A known certificate costs one look-up under a shared lock.
#pragma once

#include "messaging/message.h"
#include "transport/crypto/openssl.h"
#include "transport/crypto/signatures.h"

#include <QHash>

#include <atomic>
#include <chrono>
#include <memory>
#include <shared_mutex>

namespace msg {

struct ClientCertificate {
    using Clock = std::chrono::steady_clock;

    Sender owner;
    std::shared_ptr<EVP_PKEY> publicKey;
    std::shared_ptr<const PrivateKeySignatureVerifier> verifier; // null for a key that can't sign
    QByteArray sharedSecret; // agreed with the server's key; empty when the keys don't fit together
    Clock::time_point validUntil = Clock::time_point::max(); // then its row is read again
};

using ClientCertificatePtr = std::shared_ptr<const ClientCertificate>;

// Always held by a std::shared_ptr: a query can outlast whoever asked for it.
class ClientCertificates : public std::enable_shared_from_this<ClientCertificates> {
public:
    // Database exceptions pass.
    explicit ClientCertificates(const QByteArray& serverKeyPem);

    // Null for a certificate that isn't valid. What the database didn't know is looked for again
    // after a minute. Those whose certificates are known stand in the same queue, so this waits for
    // a query for two seconds at most, and not at all while another one is overdue or when a
    // thousand strangers have come within a minute. Then only a notice brings a new certificate.
    ClientCertificatePtr find(qint64 serial);
    // For notices. They only say where to look: anybody on the message bus can send them.
    void onAdded(qint64 serial);
    void onRevoked(qint64 serial);

    // Agrees on new secrets with everybody when the key has changed. A key that can't be read
    // changes nothing.
    void setServerKey(const QByteArray& pem);

private:
    using Items = QHash<qint64, ClientCertificatePtr>;

    bool mayAskForStrangers();
    ClientCertificatePtr readSoon(qint64 serial);
    ClientCertificatePtr readRow(qint64 serial, bool rememberMissing);

    std::atomic<int> m_overdue{0}; // queries that nobody waits for any more

    std::shared_mutex m_mutex; // guards what follows; never held during a query or a key agreement
    QByteArray m_serverKeyPem;
    std::shared_ptr<EVP_PKEY> m_serverKey;
    Items m_items;
    QHash<qint64, ClientCertificate::Clock::time_point> m_unknown; // until when
    quint64 m_changes = 0; // of what the rows say, as far as we were told
};

} // namespace msg
