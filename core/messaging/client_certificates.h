// The certificates that were issued, each with its client and, where a device can prove itself with
// it on the message bus, with its key: a copy of the database's table in memory. Both roads of the
// devices' requests ask it. It is read whole at the start and in each cycle, and row by row
// between.
//
// Certificates are named by their serial number in decimal. Several CAs may have issued one number:
// it is revoked when one of its rows is, and has a client only when they agree.
//
// Any thread may call, and none waits for the database except where said: rows are read by one
// thread with one connection. A look-up takes a shared lock.
#pragma once

#include "messaging/message.h"
#include "runtime/budget.h"
#include "runtime/db/connection.h"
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

    Sender owner;          // its number is 0 when it is too long for a message's header
    bool isDevice = false; // issued to a device, natively or by MDM
    bool isRevoked = false;

    qint64 keyRow = 0; // has the text with the key: 0 unless it is valid on the bus
    std::shared_ptr<EVP_PKEY> publicKey;
    qint64 expires = 0;                                          // in seconds since 1970
    std::shared_ptr<const PrivateKeySignatureVerifier> verifier; // null for a key that can't sign
    QByteArray sharedSecret; // agreed with the server's key; empty when the keys don't fit together

    Clock::time_point readAgainAt = Clock::time_point::max(); // it stays valid meanwhile
    bool isDoubtful = false; // said to be revoked: proves nothing until its row has been read again
};

using ClientCertificatePtr = std::shared_ptr<const ClientCertificate>;

// Always held by a std::shared_ptr: a query can outlast whoever asked for it.
class ClientCertificates : public std::enable_shared_from_this<ClientCertificates> {
public:
    // Null for a certificate that has no row.
    ClientCertificatePtr find(const QByteArray& serialNumber) const;
    // For what a message names. Null for a certificate that can't prove one.
    ClientCertificatePtr findValid(qint64 serial);

    // Reads all rows, but the keys only of those that are new. Waits for the database, whose
    // exceptions pass.
    void refresh(const ZT::DatabaseConnectionPtr& connection);
    // In the background, and once for a certificate until the next refresh.
    void readAgainSoon(const QByteArray& serialNumber);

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
    using Items = QHash<QByteArray, ClientCertificatePtr>;

    struct Waiting {
        QByteArray serial;
        Budget::Share place = {};
        Budget::Share bytes = {};
        std::function<void()> done = {}; // null when nobody waits for the row
    };

    void readSoon(const QByteArray& serial) { enqueue({serial}); }
    void enqueue(Waiting waiting);
    void runReader();
    void readRows(const QSet<QByteArray>& serials, const std::vector<Waiting>& waiting);
    // The rows of these numbers, or of all. Gives those that are new.
    std::vector<ClientCertificatePtr> readChanges(const ZT::DatabaseConnectionPtr& connection,
                                                  const QSet<QByteArray>* serials);

    Budget m_places{256};
    Budget m_bytes{16 << 20, 16 << 10};

    std::mutex m_queueMutex; // guards the next three
    QSet<QByteArray> m_wanted;
    std::vector<Waiting> m_waiting;
    bool m_hasReader = false;
    std::condition_variable m_wakeReader;

    mutable std::shared_mutex m_mutex; // guards the rest; not held for a query or a key agreement
    QByteArray m_serverKeyPem;
    std::shared_ptr<EVP_PKEY> m_serverKey;
    Items m_items;
    QHash<QByteArray, ClientCertificate::Clock::time_point> m_unknown; // until when
    QSet<QByteArray> m_readAgain;                                      // since the last refresh
};

} // namespace msg
