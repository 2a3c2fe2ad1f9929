#include "clientserver/file_server/transfer.h"

#include "clientserver/served_requests.h"
#include "runtime/names/platforms.h"
#include "transport/booster_writer.h"

#include <QDeadlineTimer>
#include <QFile>

namespace {

constexpr quint8 kVersion1Marker = 10;
// Workers are few: each such piece of a request has to arrive in the time of one wait.
constexpr qsizetype kPieceSize = 64 << 10;

constinit Budget requestMemory(1 << 30, 1 << 20);
// As many as one device may have workers don't take all of it. Enough for a list of 233,000 files.
constexpr qint64 kMostOfDevice = 32 << 20;

} // namespace

Transfer::Transfer(const ServerWorkItemNetwork& item)
    : item(item), socket(*item.socket), peer(socket.peerAddress().toString())
{}

QByteArray Transfer::read(quint64 size, int timesInMemory)
{
    const bool isDevice = item.downloader.certificate != 0 && !item.downloader.isBooster;
    const bool isAllowed =
        size <= kMaxFrameSize && (!isDevice || qint64(size) * timesInMemory <= kMostOfDevice);
    if (isAllowed)
        m_memory = requestMemory.take(qint64(size) * timesInMemory);
    QByteArray bytes;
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
