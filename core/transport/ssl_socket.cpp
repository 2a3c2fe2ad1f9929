#include "transport/ssl_socket.h"

#include "runtime/log_throttle.h"
#include "runtime/metrics.h"
#include "runtime/quit_flag.h"
#include "transport/io_threads.h"
#include "transport/trust/tls_settings.h"

#include <QCoreApplication>
#include <QMetaEnum>
#include <QTimerEvent>

#include <zlib.h>

#include <atomic>
#include <thread>

namespace ZT {

namespace {

constexpr qint64 kChunkSize = 512 * 1024;
constexpr int kGoodByeMs = 1000;
// Qt holds up to four times as much: in clear, encrypted, and on the way from one to the other.
constexpr qint64 kReadBufferSize = 16 * 1024;
constinit Budget unfinishedPayloads(512 << 20, 64 << 10);
// Requests that held the thread for less than this can't have cost another peer its chance.
constexpr qint64 kNoticeableBusyMs = 250;

// Made when the first socket is, thus after the process has named its metrics.
struct SocketMetrics {
    Monitoring::Gauge active{"tcp_active_connections", "number of active connections"};
    Monitoring::Counter received{"tcp_received_bytes_total", "total bytes received"};
    Monitoring::Counter transmitted{"tcp_transmitted_bytes_total", "total bytes transsmitted"};
    Monitoring::Counter encrypted{"connection_encrypted_total",
                                  "connections that completed the TLS handshake",
                                  {{"peer_address", ""}, {"host_name", ""}}};

    static SocketMetrics& instance()
    {
        static auto* const metrics = new SocketMetrics;
        return *metrics;
    }
};

// The labels of peers stay empty and the error is a code's name: a scan can't add time series.
void countError(QAbstractSocket::SocketError error)
{
    thread_local std::map<int, Monitoring::Counter> counters;
    auto counter = counters.find(error);
    if (counter == counters.end()) {
        const char* name = QMetaEnum::fromType<QAbstractSocket::SocketError>().valueToKey(error);
        const Monitoring::Labels labels{
            {"peer_address", ""}, {"host_name", ""}, {"error", name ? name : "UnknownSocketError"}};
        counter = counters
                      .try_emplace(error, "connection_error_total",
                                   "error while creating socket connection", labels)
                      .first;
    }
    counter->second.increment();
}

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

QString addressOf(const SslSocket* socket)
{
    return QString::number(reinterpret_cast<quintptr>(socket), 16);
}

} // namespace

SocketTimes& socketTimes()
{
    static SocketTimes times;
    return times;
}

SslSocket::SslSocket(SslSocketMode mode, bool accepted, bool keepAfterTimeout,
                     ConnectionPlace place)
    : m_place(std::move(place)), m_socketId(nextSocketId())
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
    if (!m_functor || m_handling)
        return;
    const qint64 available = bytesAvailable();
    BoosterRequest request;
    if (isOpen() && peekBoosterRequest(*this, request)) {
        // What isn't a request is its handler's to refuse.
        const quint32 payload = request.isValid() ? request.payloadSize() : 0;
        if (!m_payloadShare && !makeRoomFor(request, payload))
            return closeForTimeout();
        if (available >= qint64{BoosterRequest::kSize} + payload) {
            if (unsentBytes() <= kMaxFrameSize)
                return handleRequest();
            logMessage(kLogWarn, "%1 asks on but takes no answers, closing the connection",
                       describeSocket(*this));
            return closeForTimeout();
        }
    }
    if (state() != ConnectedState || m_failed)
        return closeForTimeout();
    if (available > 0 && !std::exchange(m_requestBegun, true))
        waitForRequest(socketTimes().wholeRequest);
    // Nothing tells of what came while the read buffer was full.
    if (encryptedBytesAvailable() > 0)
        flush();
}

bool SslSocket::makeRoomFor(const BoosterRequest& request, quint32 payload)
{
    if (payload <= kMaxFrameSize)
        m_payloadShare = unfinishedPayloads.take(payload);
    if (!m_payloadShare) {
        static LogThrottle throttle;
        throttle.log(kLogFatal, "Request %1 from %2 announces %3 bytes%4, closing the connection",
                     requestKindName(request.type), describeSocket(*this), payload,
                     payload <= kMaxFrameSize ? ", for which other requests leave no room" : "");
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
        m_requestBegun ? int(std::min<qint64>(lost, times.wholeRequest)) : times.firstData, this);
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
        else if (!std::exchange(m_answerTaken, false))
            abort(); // which deletes the socket
    } else {
        QSslSocket::timerEvent(event);
    }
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
    if (socket->m_handling && IOThread::current() && socket->state() == ConnectedState) {
        std::exchange(socket, nullptr)->finishAnswer();
        return;
    }
    // Elsewhere bytes that didn't leave in time are given up. A peer that took them all learns that
    // nothing is missing.
    if (socket->unsentBytes() == 0 && socket->isEncrypted()) {
        socket->disconnectFromHost();
        if (socket->state() != UnconnectedState)
            socket->waitForDisconnected(kGoodByeMs);
    }
    socket->close();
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
    if (unsentBytes() == 0) {
        for (const auto& action : std::exchange(m_whenSent, {}))
            action();
    }
}

void SslSocket::whenSent(std::function<void()> action)
{
    if (state() != ConnectedState)
        return;
    if (unsentBytes() == 0)
        return action();
    m_whenSent.push_back(std::move(action));
    connect(this, &QSslSocket::encryptedBytesWritten, this, &SslSocket::noteAnswerTaken,
            Qt::UniqueConnection);
}

// Closes when the peer has taken everything, or nothing for too long.
void SslSocket::finishAnswer()
{
    m_staleTimer.stop();
    m_answerTimer.stop();
    watchAnswer();
    connect(this, &QSslSocket::encryptedBytesWritten, this, &SslSocket::noteAnswerTaken);
    connect(this, &QSslSocket::disconnected, this, &QObject::deleteLater);
    disconnectFromHost();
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
    countError(error);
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
    SocketMetrics::instance().encrypted.increment();
    logMessage(kLogTrace, "SslSocket::handleEncrypted");
}

bool SslSocket::waitForReadyRead(int msecs)
{
    // What came while the read buffer was full, Qt would decrypt from the event loop only.
    if (encryptedBytesAvailable() > 0) {
        const qint64 before = bytesAvailable();
        flush();
        if (bytesAvailable() > before)
            return true;
    }
    for (int steps = std::max(msecs / 1000, 1); msecs == -1 || steps > 0; --steps) {
        if (QSslSocket::waitForReadyRead(1000))
            return true;
        if (state() != ConnectedState || QCoreApplication::closingDown() || isQuitRequested())
            return false;
    }
    return false;
}

bool SslSocket::waitForBytesWritten(int msecs)
{
    if (m_handling && IOThread::current()) {
        flush();
        return state() == ConnectedState;
    }
    while (unsentBytes() > 0) {
        if (!QSslSocket::waitForBytesWritten(msecs))
            return false;
    }
    return true;
}

qint64 SslSocket::readRawData(char* buffer, qint64 length)
{
    qint64 got = 0;
    while (got < length) {
        if (bytesAvailable() > 0) {
            const qint64 count = read(buffer + got, length - got);
            if (count < 0) {
                logMessage(kLogFatal, "SslSocket::readRawData(): readRawData. error in read: %1",
                           errorString());
                return -1;
            }
            got += count;
        } else if (!waitForReadyRead(kIoTimeoutMs)) {
            break;
        }
    }
    SocketMetrics::instance().received.increment(static_cast<double>(got));
    return got == 0 && length != 0 ? -1 : got;
}

qint16 SslSocket::copyToDevice(QIODevice& device, qint64 length, quint32* crc)
{
    QByteArray block(std::min(length, kChunkSize), Qt::Uninitialized);
    while (length > 0) {
        const qint64 count = readRawData(block.data(), std::min(length, kChunkSize));
        if (count <= 0 || device.write(block.constData(), count) != count)
            return -1;
        if (crc)
            *crc = static_cast<quint32>(crc32_z(*crc,
                                                reinterpret_cast<const Bytef*>(block.constData()),
                                                static_cast<size_t>(count)));
        length -= count;
    }
    return 0;
}

qint64 SslSocket::writeRawData(const char* data, qint64 length)
{
    if (state() != ConnectedState) {
        logMessage(kLogFatal, "SslSocket::writeRawData(). non-connected state: %1. exiting.",
                   state());
        return -1;
    }
    using Clock = std::chrono::steady_clock;
    const double bytesPerSecond = m_bandwidthLimit * 1024.0;
    const qint64 chunkSize =
        m_bandwidthLimit > 0 ? std::min(m_bandwidthLimit * qint64{1024}, kChunkSize) : kChunkSize;
    const Clock::time_point start = Clock::now();
    qint64 written = 0;
    while (written < length && isOpen()) {
        const qint64 count =
            QSslSocket::write(data + written, std::min(chunkSize, length - written));
        if (count <= 0 || !waitForBytesWritten(kIoTimeoutMs))
            return written > 0 ? written : -1;
        written += count;
        if (m_bandwidthLimit > 0)
            std::this_thread::sleep_until(
                start + std::chrono::duration_cast<Clock::duration>(
                            std::chrono::duration<double>(written / bytesPerSecond)));
    }
    SocketMetrics::instance().transmitted.increment(static_cast<double>(written));
    return written;
}

int SslSocket::write(const BoosterRequest& request)
{
    if (isLogLevelEnabled(kLogTrace))
        logMessage(kLogTrace, "SslSocket::write(BoosterRequest&) enter: socket:%1",
                   addressOf(this));
    if (state() != ConnectedState) {
        logMessage(kLogFatal,
                   "SslSocket::write(BoosterRequest& request). incorrect state: %1. exiting.",
                   state());
        return -1;
    }
    QDataStream stream(this);
    const int size = request.writeToStream(stream);
    const bool sent = size > 0 && waitForBytesWritten(kIoTimeoutMs);
    if (isLogLevelEnabled(kLogTrace))
        logMessage(kLogTrace, "SslSocket::write(BoosterRequest&) exit: socket:%1", addressOf(this));
    return sent ? size : -1;
}

int SslSocket::write(const BoosterReply& reply)
{
    if (isLogLevelEnabled(kLogTrace))
        logMessage(kLogTrace, "SslSocket::write(BoosterReply& reply) enter: socket:%1",
                   addressOf(this));
    if (state() != ConnectedState) {
        logMessage(kLogFatal,
                   "SslSocket::write(BoosterReply&). incorrect state:%1. socket:%2 exiting.",
                   state(), addressOf(this));
        return -1;
    }
    const int size = writeBoosterReply(reply, *this);
    const bool sent = size > 0 && waitForBytesWritten(kIoTimeoutMs);
    if (isLogLevelEnabled(kLogTrace))
        logMessage(kLogTrace, "SslSocket::write(BoosterReply& reply) exit: socket:%1",
                   addressOf(this));
    return sent ? size : -1;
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
    if (identity.isEmpty())
        logMessage(kLogFatal, "The SSL server certificate chain is empty or invalid. Please check "
                              "your configuration.");
    // Left to itself, Qt's server side asks every peer for a certificate.
    if (socket.peerVerifyMode() == QSslSocket::AutoVerifyPeer)
        socket.setPeerVerifyMode(QSslSocket::VerifyNone);
    // An answer is written in pieces; its last one must not wait for the peer's acknowledgement.
    socket.setSocketOption(QAbstractSocket::LowDelayOption, 1);
    socket.setLocalCertificateChain(identity.chain);
    socket.setPrivateKey(identity.key);
    socket.startServerEncryption();
}
