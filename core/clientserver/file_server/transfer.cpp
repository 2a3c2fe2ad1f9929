#include "clientserver/file_server/transfer.h"

#include "clientserver/served_requests.h"
#include "runtime/names/platforms.h"
#include "transport/booster_writer.h"
#include "transport/socket_monitoring.h"

#include <QDeadlineTimer>
#include <QFile>

namespace {

constexpr quint8 kVersion1Marker = 10;
// Workers are few: each such piece of a request has to arrive in the time of one wait.
constexpr qsizetype kPieceSize = 64 << 10;

constinit Budget requestMemory(768 << 20, 1 << 20);
// Of it, for all downloads of one device. The list of a fileset with a million files takes a third:
// whatever consoles may upload, every device can fetch.
constexpr qint64 kMostOfDevice = 160 << 20;

// Never destroyed: a worker may outlive the end of main().
PeerShares<quint64>& memoryOfDevices()
{
    static auto* const shares = new PeerShares<quint64>;
    return *shares;
}

} // namespace

Transfer::Transfer(const ServerWorkItemNetwork& item)
    : item(item), socket(*item.socket), peer(socket.peerAddress().toString())
{}

QByteArray Transfer::read(quint64 size, int timesInMemory)
{
    if (size <= kMaxFrameSize) {
        const qint64 memory = qint64(size) * timesInMemory;
        const quint64 device = item.downloader.isBooster ? 0 : item.downloader.certificate;
        if (device != 0)
            m_memoryOfDevice = memoryOfDevices().take(device, memory, kMostOfDevice);
        if (device == 0 || m_memoryOfDevice)
            m_memory = requestMemory.take(memory);
    }
    QByteArray bytes;
    if (m_memory)
        bytes.reserve(qsizetype(size)); // it would grow to twice as much
    QDeadlineTimer deadline(kIoTimeoutMs);
    while (m_memory && quint64(bytes.size()) < size && !deadline.hasExpired()) {
        const qsizetype pieces = bytes.size() / kPieceSize;
        if (socket.bytesAvailable() > 0)
            bytes += socket.read(std::min(socket.bytesAvailable(), qint64(size) - bytes.size()));
        else if (!socket.waitForReadyRead(int(deadline.remainingTime())))
            break;
        if (bytes.size() / kPieceSize > pieces)
            deadline.setRemainingTime(kIoTimeoutMs);
    }
    ZT::SocketMetrics::instance().received.increment(double(bytes.size()));
    if (quint64(bytes.size()) < size)
        socket.abort();
    return bytes;
}

BoosterReply Transfer::header() const
{
    BoosterReply header(item.priority == kVersion1Marker ? 1 : 2);
    header.type = item.requestType;
    header.flag = 1;
    header.platform = char(thisPlatformCode());
    return header;
}

bool Transfer::write(const BoosterReply& header)
{
    return socket.write(header) == header.wireSize();
}

bool Transfer::write(const QByteArray& bytes)
{
    return bytes.isEmpty() || socket.writeRawData(bytes.constData(), bytes.size()) == bytes.size();
}

Transfer::Sent Transfer::write(QFile& file, quint64 offset, quint64 size)
{
    if (offset >= size)
        return Sent::All;
    const int result =
        file.seek(qint64(offset)) ? ZT::copyDeviceToSocket(socket, file, size - offset) : -1;
    if (result != 0)
        return result == -1 ? Sent::FileFailed : Sent::PeerFailed;
    countServedRequest(size - offset);
    return Sent::All;
}
