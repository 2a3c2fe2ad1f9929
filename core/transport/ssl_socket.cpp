#include "transport/ssl_socket.h"

#include "runtime/log_throttle.h"
#include "runtime/quit_flag.h"
#include "transport/farewell.h"
#include "transport/io_threads.h"
#include "transport/socket_monitoring.h"
#include "transport/ssl_server.h"
#include "transport/trust/tls_settings.h"

#include <QCoreApplication>
#include <QTimerEvent>

#include <atomic>
#include <limits>

#include <fcntl.h>

namespace ZT {

namespace {

constexpr int kGoodByeMs = 1000;
// Qt holds up to four times as much: in clear, encrypted, and on the way from one to the other.
constexpr qint64 kReadBufferSize = 16 * 1024;
constexpr qint64 kSmallPayload = 64 * 1024;
constinit Budget unfinishedPayloads(512 << 20, kSmallPayload);
constexpr qint64 kPayloadsPerCertificate = 32 << 20; // nobody fills it for the others
// Who asks on without reading gets the next answer when less than this is left of the others.
constexpr qint64 kUnsentWhileAsking = 256 * 1024;
// Whoever sends so much of a request has the whole time again for the rest: a report of a megabyte
// takes minutes on a slow line, and on one that many share.
constexpr qint64 kPieceOfRequest = 8 * 1024;
constexpr int kConnectionsPerCertificate = 64;
constexpr int kConfirmationMs = 20;
// Requests that held the thread for less than this can't have cost another peer its chance.
constexpr qint64 kNoticeableBusyMs = 250;

quint64 nextSocketId()
{
    static std::atomic<quint64> last{0};
    return ++last;
}

// Waits for data end when the application does.
void connectQuitHook()
{
    static std::atomic<bool> connected{false};
    if (const auto* application = QCoreApplication::instance();
        application && !connected.exchange(true))
        QObject::connect(application, &QCoreApplication::aboutToQuit, &requestQuit);
}

} // namespace

SocketTimes& socketTimes()
{
    static SocketTimes times;
    return times;
}

SslSocket::SslSocket(SslSocketMode mode, bool accepted, bool keepAfterTimeout,
                     ConnectionPlace place)
    : m_place(std::move(place)), m_socketId(nextSocketId()), m_isAccepted(accepted)
{
    SocketMetrics::instance().active.increment();
    connectQuitHook();
    applyTlsCipherList(*this);
    connect(this, &QSslSocket::errorOccurred, this, &SslSocket::handleSocketError);
    connect(this, &QSslSocket::encrypted, this, &SslSocket::handleEncrypted);
    connect(this, &QSslSocket::readyRead, this, [this] {
        m_lastActivity.start();
        look();
    });
    if (isLogLevelEnabled(kLogTrace)) {
        connect(this, &QSslSocket::connected, this,
                [] { logMessage(kLogTrace, "SslSocket::handleConnected"); });
        connect(this, &QSslSocket::modeChanged, this, [](SslMode newMode) {
            logMessage(kLogTrace, "SslSocket::handleSslModeChanged: %1", newMode);
        });
    }
    if (mode == SslSocketMode::DiscardAfterEnd)
        connect(this, &QSslSocket::readChannelFinished, this,
                &SslSocket::removeDataOnChannelFinished, Qt::QueuedConnection);
    if (!keepAfterTimeout)
        setKeepAfterTimeout(false);
    if (accepted) {
        setReadBufferSize(kReadBufferSize);
        connect(this, &QSslSocket::disconnected, this, &SslSocket::look);
        connect(this, &QSslSocket::encryptedBytesWritten, this, &SslSocket::noteAnswerTaken);
        waitForRequest(socketTimes().firstData);
    }
}

SslSocket::~SslSocket()
{
    if (m_link) {
        const std::lock_guard lock(m_link->mutex);
        m_link->socket = nullptr;
    }
    if (m_gone)
        *m_gone = true;
    disconnect(this, nullptr, this, nullptr); // the base class may still tell of its end
    SocketMetrics::instance().active.decrement();
    if (isLogLevelEnabled(kLogTrace))
        logMessage(kLogTrace, "[%1] Socket: %2 descriptor: %3. m_nSocketCount: %4", "~SslSocket",
                   addressOf(this), socketDescriptor(), ConnectionPlace::taken() - 1);
}

void SslSocket::setFunctor(ZtFunctorBase* functor)
{
    m_functor = functor;
    look();
}

void SslSocket::setKeepAfterTimeout(bool keep)
{
    if (keep)
        disconnect(this, &SslSocket::connectionTimeout, this, &QObject::deleteLater);
    else
        connect(this, &SslSocket::connectionTimeout, this, &QObject::deleteLater,
                Qt::UniqueConnection);
}

void SslSocket::setStaleCheck(bool on)
{
    m_staleCheck = on;
    m_lastActivity.start();
    if (on)
        m_staleTimer.start(socketTimes().staleCheck, this);
}

bool SslSocket::takeShareOfCertificate()
{
    const QSslCertificate certificate = peerCertificate();
    if (!m_functor || m_functor->mayHoldMany(certificate))
        return true;
    static auto* const connections = new PeerShares<QByteArray>;
    const bool isHalfFree = m_place.servedAtPort() <= SslServer::instance().maxConnections() / 2;
    m_shareOfCertificate = connections->take(certificate.digest(QCryptographicHash::Sha256), 1,
                                             isHalfFree ? std::numeric_limits<qint64>::max()
                                                        : kConnectionsPerCertificate);
    if (!m_shareOfCertificate) {
        static LogThrottle throttle;
        throttle.log(kLogWarn,
                     "The certificate 0x%1 holds %2 connections or more, closing another from %3",
                     certificate.serialNumber().replace(":", ""), kConnectionsPerCertificate,
                     peerAddress().toString());
    }
    return bool(m_shareOfCertificate);
}

void SslSocket::serveNoMore()
{
    m_functor = nullptr;
    m_requestTimer.stop();
    m_staleTimer.stop();
}

SslSocket::Resume SslSocket::suspend()
{
    if (!m_link)
        m_link.reset(new Link{{}, this});
    ZtFunctorBase* const functor = m_functor;
    serveNoMore();
    return [link = m_link, functor](std::function<bool(SslSocket&)> answer) {
        const std::lock_guard lock(link->mutex);
        SslSocket* socket = link->socket;
        if (!socket)
            return;
        auto resume = [socket, functor, answer = std::move(answer)]() mutable {
            if (!answer(*socket))
                return closeAndDeleteSocket(socket);
            socket->m_payloadShare = {};
            socket->setStaleCheck(socket->m_staleCheck);
            if (socket->unsentBytes() > 0)
                socket->watchAnswer();
            socket->setFunctor(functor); // which looks at the next request
        };
        QMetaObject::invokeMethod(socket, std::move(resume), Qt::QueuedConnection);
    };
}

void SslSocket::refuse()
{
    m_functor = nullptr;
    QMetaObject::invokeMethod(this, &SslSocket::closeForTimeout, Qt::QueuedConnection);
}

void SslSocket::handOver(QThread* thread)
{
    m_functor = nullptr;
    m_handling = false;
    m_requestTimer.stop();
    m_staleTimer.stop();
    m_answerTimer.stop();
    m_takenTimer.stop();
    if (bool* gone = std::exchange(m_gone, nullptr))
        *gone = true;
    // The owner listens to the handshake. It may go while the other thread deletes this socket.
    if (QObject* const owner = parent())
        disconnect(this, nullptr, owner, nullptr);
    setParent(nullptr);
    moveToThread(thread);
}

// Asks for a look at what has come, once the event loop runs: never inside the signal that told of
// it, nor while a handler reads.
void SslSocket::look()
{
    if (m_functor && !std::exchange(m_lookPosted, true))
        QMetaObject::invokeMethod(this, &SslSocket::handleReadyRead, Qt::QueuedConnection);
}

void SslSocket::handleReadyRead()
{
    m_lookPosted = false;
    // A thread that is to end leaves what waits: the device will ask again.
    if (!m_functor || m_handling || QThread::currentThread()->isInterruptionRequested())
        return;
    const qint64 available = bytesAvailable();
    BoosterRequest request;
    if (isOpen() && peekBoosterRequest(*this, request)) {
        if (state() == ConnectedState && !m_failed && unsentBytes() > kUnsentWhileAsking) {
            m_requestTimer.stop();
            m_requestBegun = false;
            return; // until some has been taken
        }
        // What isn't a request is its handler's to refuse.
        const quint32 payload = request.isValid() ? request.payloadSize() : 0;
        if (!m_payloadShare.ofAll && !makeRoomFor(request, payload)) {
            SslSocket* self = this;
            return closeAndDeleteSocket(self);
        }
        if (available >= qint64{BoosterRequest::kSize} + payload)
            return handleRequest();
    }
    if (state() != ConnectedState || m_failed)
        return closeForTimeout();
    if (available > 0 && (!std::exchange(m_requestBegun, true) || available >= m_nextPiece)) {
        m_nextPiece = available + kPieceOfRequest;
        waitForRequest(socketTimes().pieceOfRequest);
    }
    // Nothing tells of what came while the read buffer was full.
    if (encryptedBytesAvailable() > 0)
        flush();
}

bool SslSocket::makeRoomFor(const BoosterRequest& request, quint32 payload)
{
    const bool isLimited = m_shareOfCertificate && payload > kSmallPayload;
    if (isLimited) {
        static auto* const payloads = new PeerShares<QByteArray>;
        m_payloadShare.ofCertificate = payloads->take(
            peerCertificate().digest(QCryptographicHash::Sha256), payload, kPayloadsPerCertificate);
    }
    if (payload <= kMaxRequestPayload && (!isLimited || m_payloadShare.ofCertificate))
        m_payloadShare.ofAll = unfinishedPayloads.take(payload);
    if (!m_payloadShare.ofAll) {
        static LogThrottle throttle;
        throttle.log(kLogFatal, "Request %1 from %2 announces %3 bytes%4, closing the connection",
                     requestKindName(request.type), describeSocket(*this), payload,
                     payload <= kMaxRequestPayload ? ", for which other requests leave no room"
                                                   : "");
        return false;
    }
    // For decrypted bytes only: QSslSocket's own function would allow as many encrypted ones.
    QAbstractSocket::setReadBufferSize(
        std::max(kReadBufferSize, qint64{BoosterRequest::kSize} + payload));
    return true;
}

void SslSocket::handleRequest()
{
    m_requestTimer.stop();
    m_requestBegun = false;
    m_handling = true;
    QAbstractSocket::setReadBufferSize(kReadBufferSize);
    bool gone = false;
    m_gone = &gone;
    IOThread* const thread = IOThread::current();
    QElapsedTimer clock;
    clock.start();
    if (thread)
        thread->setBusy(true);
    try {
        m_functor->invoke(kRequestWaiting, this);
    } catch (const std::exception& error) {
        logMessage(kLogFatal, "Exception while handling a request: %1", error.what());
        if (!gone)
            refuse();
    } catch (...) {
        logMessage(kLogFatal, "Unknown exception while handling a request");
        if (!gone)
            refuse();
    }
    if (thread) {
        thread->setBusy(false);
        thread->addBusyTime(clock.elapsed());
    }
    if (gone)
        return;
    m_gone = nullptr;
    m_handling = false;
    if (m_functor) // a socket that is closing may hold the payload still
        m_payloadShare = {};
    if (unsentBytes() > 0)
        watchAnswer();
    look(); // the next request may be there already, or the peer gone
}

void SslSocket::waitForRequest(int msecs)
{
    const IOThread* thread = IOThread::current();
    m_busyBefore = thread ? thread->busyTime() : 0;
    m_extended = false;
    m_requestTimer.start(msecs, this);
}

// The peer's bytes may have waited for a thread that other requests held. Once, a new connection
// then gets its whole time again, and a request that has begun the time that it lost.
void SslSocket::extendOrEndRequest()
{
    const IOThread* thread = IOThread::current();
    const qint64 lost = thread ? thread->busyTime() - m_busyBefore : 0;
    if (lost <= kNoticeableBusyMs || std::exchange(m_extended, true))
        return closeForTimeout();
    const SocketTimes& times = socketTimes();
    m_requestTimer.start(
        m_requestBegun ? int(std::min<qint64>(lost, times.pieceOfRequest)) : times.firstData, this);
}

void SslSocket::timerEvent(QTimerEvent* event)
{
    if (event->timerId() == m_requestTimer.timerId()) {
        extendOrEndRequest();
    } else if (event->timerId() == m_staleTimer.timerId()) {
        if (!m_staleCheck)
            m_staleTimer.stop();
        else if (!m_handling && m_lastActivity.hasExpired(socketTimes().staleAfter))
            closeForTimeout();
    } else if (event->timerId() == m_answerTimer.timerId()) {
        flush(); // the peer may have made room while the thread was held
        if (state() == ConnectedState && unsentBytes() == 0)
            m_answerTimer.stop();
        else if (!std::exchange(m_answerTaken, false)) {
            m_farewell.reset();
            abort(); // which deletes the socket
        }
    } else if (event->timerId() == m_takenTimer.timerId()) {
        tellWhatIsTaken();
    } else {
        QSslSocket::timerEvent(event);
    }
}

qint64 SslSocket::writeData(const char* data, qint64 length)
{
    const IOThread* thread = IOThread::current();
    return thread && thread->isGivenUp() ? -1 : QSslSocket::writeData(data, length);
}

void SslSocket::closeForTimeout()
{
    if (isLogLevelEnabled(kLogTrace))
        logMessage(kLogTrace, "[%1] Closing stale socket %2 id=%3 descriptor %4", __func__,
                   addressOf(this), m_socketId, socketDescriptor());
    m_functor = nullptr;
    m_requestTimer.stop();
    m_staleTimer.stop();
    close();
    emit connectionTimeout();
    disconnect();
}

void SslSocket::closeAndDeleteSocket(SslSocket*& socket)
{
    if (!socket)
        return;
    if (isLogLevelEnabled(kLogTrace))
        logMessage(kLogTrace, "[%1], socket to delete: %2 descriptor %3", __func__,
                   addressOf(socket), socket->socketDescriptor());
    socket->m_functor = nullptr;
    socket->disconnect();
    if (IOThread::current() && socket->state() == ConnectedState) {
        std::exchange(socket, nullptr)->finishAnswer();
        return;
    }
    // Elsewhere bytes that didn't leave in time are given up. A peer that took them all learns that
    // nothing is missing.
    if (socket->state() == ConnectedState && socket->unsentBytes() == 0 && socket->isEncrypted()) {
        socket->keepConnection();
        socket->disconnectFromHost();
        if (socket->state() != UnconnectedState)
            socket->waitForDisconnected(kGoodByeMs);
    }
    socket->close();
    socket->leaveConnection();
    socket->deleteLater();
    socket = nullptr;
}

// Cuts the connection when the peer takes nothing of what waits for it for too long.
void SslSocket::watchAnswer()
{
    if (m_answerTimer.isActive())
        return;
    m_answerTaken = false;
    m_answerTimer.start(socketTimes().slowReader, this);
}

void SslSocket::noteAnswerTaken()
{
    m_answerTaken = true;
    m_lastActivity.start();
    if (bytesAvailable() > 0 && unsentBytes() <= kUnsentWhileAsking)
        look(); // at a request that had to wait
    tellWhatIsTaken();
}

void SslSocket::whenTaken(std::function<void()> action)
{
    if (state() != ConnectedState)
        return;
    m_whenTaken.push_back(std::move(action));
    connect(this, &QSslSocket::encryptedBytesWritten, this, &SslSocket::noteAnswerTaken,
            Qt::UniqueConnection);
    tellWhatIsTaken();
}

// Nothing tells when the peer confirms what it has got.
void SslSocket::tellWhatIsTaken()
{
    m_takenTimer.stop();
    if (m_whenTaken.empty() || unsentBytes() > 0)
        return;
    if (unconfirmedBytes(socketDescriptor()) != 0)
        return m_takenTimer.start(kConfirmationMs, this);
    for (const auto& action : std::exchange(m_whenTaken, {}))
        action();
}

// Closes when the peer has taken everything, or nothing for too long.
void SslSocket::finishAnswer()
{
    m_requestTimer.stop();
    m_staleTimer.stop();
    m_answerTimer.stop();
    watchAnswer();
    keepConnection();
    connect(this, &QSslSocket::encryptedBytesWritten, this, &SslSocket::noteAnswerTaken);
    connect(this, &QSslSocket::readyRead, this, [this] { skip(bytesAvailable()); });
    connect(this, &QSslSocket::errorOccurred, this, [this] {
        if (unsentBytes() > 0) // the peer will never have the rest
            m_farewell.reset();
    });
    connect(this, &QSslSocket::disconnected, this, [this] {
        leaveConnection();
        deleteLater();
    });
    disconnectFromHost();
}

void SslSocket::keepConnection()
{
    const int copy =
        m_isAccepted ? ::fcntl(static_cast<int>(socketDescriptor()), F_DUPFD_CLOEXEC, 0) : -1;
    if (copy >= 0)
        m_farewell.emplace(copy);
    // Who has sent more than was read, or holds a session, may send on.
    m_peerTalks = m_staleCheck || bytesAvailable() + encryptedBytesAvailable() > 0;
}

void SslSocket::leaveConnection()
{
    m_takenTimer.stop();
    m_answerTimer.stop();
    if (m_farewell)
        bidFarewell({std::move(m_place), std::move(m_shareOfCertificate), std::move(m_whenTaken),
                     m_peerTalks, std::move(*m_farewell)});
    m_farewell.reset();
}

void SslSocket::removeDataOnChannelFinished()
{
    m_requestTimer.stop();
    if (const qint64 count = bytesAvailable(); count > 0 && !m_handling) {
        readAll();
        logMessage(kLogTrace, "[%1] Removed %2 bytes from the finished channel, socketId: %3",
                   __func__, count, m_socketId);
    }
}

void SslSocket::handleSocketError(QAbstractSocket::SocketError error)
{
    if (error == SocketTimeoutError) // a step of waitForReadyRead
        return;
    if (isLogLevelEnabled(kLogDebug)) {
        if (error == RemoteHostClosedError)
            logMessage(kLogDebug, "SslSocket - QAbstractSocket::RemoteHostClosed. %1",
                       describeSocket(*this));
        else
            logMessage(kLogDebug, "SslSocket::handleSocketError(). Socket:%1. Error:%2. Adddr:%3",
                       addressOf(this), errorString(), describeSocket(*this));
    }
    SocketMetrics::countError(error);
    closeSocketAfterError();
}

// Not every error ends the connection by itself.
void SslSocket::closeSocketAfterError()
{
    if (bytesAvailable() > 0)
        return;
    m_failed = true;
    look();
}

void SslSocket::handleEncrypted()
{
    m_place.endHandshake();
    SocketMetrics::instance().encrypted.increment();
    logMessage(kLogTrace, "SslSocket::handleEncrypted");
}

QString describeSocket(const QAbstractSocket& socket)
{
    if (socket.state() != QAbstractSocket::ConnectedState)
        return QStringLiteral("Socket not connected");
    return fillText("%1:%2 <-> %3:%4", socket.localAddress().toString(), socket.localPort(),
                    socket.peerAddress().toString(), socket.peerPort());
}

} // namespace ZT

void startServerEncryption(QSslSocket& socket, const ServerIdentity& identity)
{
    if (identity.isEmpty()) {
        static LogThrottle throttle;
        throttle.log(kLogFatal, "The SSL server certificate chain is empty or invalid. Please "
                                "check your configuration.");
    }
    // Left to itself, Qt's server side asks every peer for a certificate.
    if (socket.peerVerifyMode() == QSslSocket::AutoVerifyPeer)
        socket.setPeerVerifyMode(QSslSocket::VerifyNone);
    // An answer is written in pieces; its last one must not wait for the peer's acknowledgement.
    socket.setSocketOption(QAbstractSocket::LowDelayOption, 1);
    socket.setLocalCertificateChain(identity.chain);
    socket.setPrivateKey(identity.key);
    socket.startServerEncryption();
}
