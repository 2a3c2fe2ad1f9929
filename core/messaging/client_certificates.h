// The certificates with which devices prove who they are, each with its client: a copy of the
// database's table in memory, read whole at the start and row by row afterwards.
//
// Any thread may call, and none waits for the database: rows are read by one thread with one
// connection. A known certificate costs a look-up under a shared lock.
#pragma once

#include "messaging/message.h"
#include "runtime/budget.h"
#include "transport/crypto/openssl.h"
#include "transport/crypto/signatures.h"

#include <QHash>
#include <QSet>

#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <shared_mutex>

namespace msg {

struct ClientCertificate {
    using Clock = std::chrono::steady_clock;

    Sender owner;
    std::shared_ptr<EVP_PKEY> publicKey;
    std::shared_ptr<const PrivateKeySignatureVerifier> verifier; // null for a key that can't sign
    QByteArray sharedSecret; // agreed with the server's key; empty when the keys don't fit together
    Clock::time_point readAgainAt = Clock::time_point::max(); // it stays valid meanwhile
    bool isDoubtful = false; // said to be revoked: not valid until its row has been read again
};

using ClientCertificatePtr = std::shared_ptr<const ClientCertificate>;

// Always held by a std::shared_ptr: a query can outlast whoever asked for it.
class ClientCertificates : public std::enable_shared_from_this<ClientCertificates> {
public:
    // Database exceptions pass.
    explicit ClientCertificates(const QByteArray& serverKeyPem);

    // Null for a certificate that isn't known to be valid.
    ClientCertificatePtr find(qint64 serial);
    // Whether the database may know better. What it didn't have is looked for again after a minute.
    bool needsLookUp(qint64 serial);
    // Calls `done` on the reading thread when the row has been read, or couldn't be. False when the
    // short queue has no room for one more caller that keeps `bytes` of memory meanwhile.
    [[nodiscard]] bool lookUp(qint64 serial, qint64 bytes, std::function<void()> done);
    // For notices. They only say where to look: anybody on the message bus can send them.
    void onAdded(qint64 serial);
    void onRevoked(qint64 serial);

    // Agrees on new secrets with everybody when the key has changed. A key that can't be read
    // changes nothing.
    void setServerKey(const QByteArray& pem);

private:
    using Items = QHash<qint64, ClientCertificatePtr>;

    struct Waiting {
        qint64 serial;
        Budget::Share place = {};
        Budget::Share bytes = {};
        std::function<void()> done = {}; // null when nobody waits for the row
    };

    void readSoon(qint64 serial) { enqueue({serial}); }
    void enqueue(Waiting waiting);
    void runReader();
    void readRows(const QSet<qint64>& serials, const std::vector<Waiting>& waiting);

    Budget m_places{256};
    Budget m_bytes{16 << 20, 16 << 10};

    std::mutex m_queueMutex; // guards the next three
    QSet<qint64> m_wanted;
    std::vector<Waiting> m_waiting;
    bool m_hasReader = false;
    std::condition_variable m_wakeReader;

    std::shared_mutex m_mutex; // guards what follows; never held during a query or a key agreement
    QByteArray m_serverKeyPem;
    std::shared_ptr<EVP_PKEY> m_serverKey;
    Items m_items;
    QHash<qint64, ClientCertificate::Clock::time_point> m_unknown; // until when
};

} // namespace msg
