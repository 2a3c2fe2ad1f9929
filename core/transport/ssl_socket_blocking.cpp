// The socket's blocking calls: for workers, consoles and outgoing connections, which have a thread
// of their own.
#include "transport/ssl_socket.h"

#include "runtime/log_throttle.h"
#include "runtime/quit_flag.h"
#include "transport/io_threads.h"
#include "transport/socket_monitoring.h"

#include <QCoreApplication>

#include <zlib.h>

#include <thread>

namespace ZT {

namespace {

constexpr qint64 kChunkSize = 512 * 1024;

} // namespace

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
    if (m_isAccepted && IOThread::current()) {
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
                static LogThrottle throttle;
                throttle.log(kLogFatal, "SslSocket::readRawData(): readRawData. error in read: %1",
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
        static LogThrottle throttle;
        throttle.log(kLogFatal, "SslSocket::writeRawData(). non-connected state: %1. exiting.",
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
        static LogThrottle throttle;
        throttle.log(kLogFatal,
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

} // namespace ZT
