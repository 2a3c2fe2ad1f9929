// The one socket class of the system: accepted device connections, console connections and
// outgoing ones.
//
// A socket is used on the thread it lives on. Its blocking calls need no event loop. An accepted
// socket with a request handler does need one: there it waits for a whole request, calls the
// handler, and removes itself when no request comes or the peer goes away.
//
// An accepted socket buffers little beyond the payload that its request has announced: what follows
// a download's header is read with readRawData, not waited for as a whole. The payloads of all
// unfinished requests share 512 MiB; one of more than 64 KiB that doesn't fit ends its connection.
#pragma once

#include "runtime/budget.h"
#include "runtime/peer_shares.h"
#include "transport/accepted_connection.h"
#include "transport/connection_place.h"
#include "transport/request.h"
#include "transport/trust/server_identity.h"

#include <QBasicTimer>
#include <QElapsedTimer>
#include <QSslSocket>

#include <mutex>
#include <optional>

namespace ZT {

// Handles the requests of accepted connections.
class ZtFunctorBase {
public:
    virtual ~ZtFunctorBase() = default;
    // `event` is kRequestWaiting and `data` the SslSocket whose whole request can be read. Runs on
    // the socket's thread. The handler closes the socket with closeAndDeleteSocket, hands it to a
    // worker, or leaves it open for the next request. The result is ignored.
    virtual int invoke(int event, void* data) = 0;

    // Whether one certificate may hold any number of connections, as a booster does.
    virtual bool mayHoldMany(const QSslCertificate&) const { return true; }
};
constexpr int kRequestWaiting = 1;

enum class SslSocketMode : qint32 {
    Usual = 0,
    DiscardAfterEnd = 1, // throws away what is left when the peer has ended its stream
};

// In milliseconds. Tests shorten them before the first socket exists.
struct SocketTimes {
    int firstData = 5'000;       // from the accepted connection to its first byte
    int pieceOfRequest = 30'000; // for each 8 KiB of a request that has begun
    int staleCheck = 60'000;     // how often a kept connection is looked at
    int staleAfter = 120'000;    // how long it may be silent
    int slowReader = 30'000;     // how long a peer may take nothing of its answer
    int freeWorker = 2'000;      // how long a download waits for one, in a place that others need
    int longestPause = 600'000;  // in accepting connections
    int connect = 30'000;        // for an outgoing connection
    int handshake = 30'000;      // and for its handshake
};
SocketTimes& socketTimes();

class SslSocket : public QSslSocket {
    Q_OBJECT

public:
    // `accepted`: the connection came in through a listener and must send a request in time.
    // `keepAfterTimeout`: the owner deletes the socket; otherwise it deletes itself after a
    // time-out.
    SslSocket(SslSocketMode mode, bool accepted, bool keepAfterTimeout, ConnectionPlace place = {});
    ~SslSocket() override;

    quint64 socketId() const { return m_socketId; }

    void setFunctor(ZtFunctorBase* functor);
    void setKeepAfterTimeout(bool keep);

    // Marks a persistent session: it stays open between requests, until it is silent for too long
    // or leaves its answers lying.
    void setStaleCheck(bool on);
    bool staleCheck() const { return m_staleCheck; }

    // After the handshake: false when the peer's certificate holds 64 connections already and
    // others need the room, as its port serves half of SslServer::maxConnections().
    [[nodiscard]] bool takeShareOfCertificate();

    // Looks for no further request, and leaves the connection open.
    void serveNoMore();
    // The same until the result is called, on any thread. It runs `answer` on the socket's thread,
    // unless the socket has gone: true keeps the connection for the next request.
    using Resume = std::function<void(std::function<bool(SslSocket& socket)> answer)>;
    Resume suspend();
    // Serves no request of this peer any more, and closes the connection.
    void refuse();

    // Ends request handling and moves the socket to `thread`, whose property it is from now on.
    void handOver(QThread* thread);

    // `length` bytes; fewer when the peer stops sending for 30 s; -1 when there is none or an
    // error.
    qint64 readRawData(char* buffer, qint64 length);
    // Returns when the bytes have left: their number, fewer after an error, -1 for none.
    virtual qint64 writeRawData(const char* data, qint64 length);
    // KiB per second for writeRawData; 0 is no limit.
    void setBandwidthLimit(int kibPerSecond) { m_bandwidthLimit = kibPerSecond; }

    // The header's size, or -1.
    int write(const BoosterRequest& request);
    virtual int write(const BoosterReply& reply);
    using QSslSocket::write;

    // 0, or a negative number when the socket or the device fails. Adds the bytes to `crc`.
    qint16 copyToDevice(QIODevice& device, qint64 length, quint32* crc = nullptr);

    // Waits in steps of a second, so that a process that is asked to quit isn't held up. -1 waits
    // as long as the connection lasts.
    bool waitForReadyRead(int msecs) override;
    // Until nothing is left, neither plain nor encrypted. A request handler on an IO thread doesn't
    // wait: a slow reader would hold up all the others. The event loop sends what is left.
    bool waitForBytesWritten(int msecs) override;

    // Runs `action` once the peer has got all that has been written: at once, later on any thread,
    // or never when the connection ends first. It must not throw.
    void whenTaken(std::function<void()> action);

    // Says good-bye to the peer, forgets all receivers and leaves `socket` null. What has been
    // answered still reaches a slow reader, whatever else the peer sends (see farewell.h).
    static void closeAndDeleteSocket(SslSocket*& socket);

signals:
    void connectionTimeout();

protected:
    void timerEvent(QTimerEvent* event) override;
    qint64 writeData(const char* data, qint64 length) override;

private:
    void look();
    void handleReadyRead();
    bool makeRoomFor(const BoosterRequest& request, quint32 payload);
    void handleRequest();
    void waitForRequest(int msecs);
    void closeForTimeout();
    qint64 unsentBytes() const { return bytesToWrite() + encryptedBytesToWrite(); }
    void extendOrEndRequest();
    void watchAnswer();
    void noteAnswerTaken();
    void tellWhatIsTaken();
    void finishAnswer();
    void keepConnection();
    void leaveConnection();
    void handleSocketError(QAbstractSocket::SocketError error);
    void closeSocketAfterError();
    void handleEncrypted();
    void removeDataOnChannelFinished();

    ConnectionPlace m_place;
    PeerShares<QByteArray>::Share m_shareOfCertificate;
    const quint64 m_socketId;
    const bool m_isAccepted;
    int m_bandwidthLimit = 0;

    ZtFunctorBase* m_functor = nullptr;
    struct Link {
        std::mutex mutex;
        SslSocket* socket;
    };
    std::shared_ptr<Link> m_link; // since it was suspended first
    bool m_lookPosted = false;
    bool m_handling = false;
    bool m_failed = false;
    bool* m_gone = nullptr; // while a request is handled: set when the socket isn't ours any more

    struct PayloadShare {
        Budget::Share ofAll;
        PeerShares<QByteArray>::Share ofCertificate; // where that has a limit
    };
    PayloadShare m_payloadShare; // from a request's header until it has been handled
    QBasicTimer m_requestTimer;
    bool m_requestBegun = false;
    qint64 m_nextPiece = 0;  // how much of the request must be there for more time
    qint64 m_busyBefore = 0; // the thread's busy time when the timer started
    bool m_extended = false;

    QBasicTimer m_answerTimer;
    bool m_answerTaken = false; // some of it, since the timer last fired
    std::vector<std::function<void()>> m_whenTaken;
    QBasicTimer m_takenTimer;
    bool m_peerTalks = false;
    std::optional<AcceptedConnection> m_farewell; // a duplicate, while the good-bye is on its way

    bool m_staleCheck = false;
    QBasicTimer m_staleTimer;
    QElapsedTimer m_lastActivity;
};

// "local:port <-> peer:port"
QString describeSocket(const QAbstractSocket& socket);

} // namespace ZT

// Begins the server's side of the handshake by default with the certificate and key of this moment.
// The peer is asked for a certificate only where the socket's verify mode says so.
void startServerEncryption(QSslSocket& socket, const ServerIdentity& identity = *serverIdentity());
