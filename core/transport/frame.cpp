#include "transport/frame.h"

#include "proto/messages.h"
#include "runtime/log_throttle.h"

#include <QBuffer>
#include <QDataStream>
#include <QElapsedTimer>
#include <QtEndian>

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/message.h>
#include <google/protobuf/util/json_util.h>

#include <limits>
#include <stdexcept>

using google::protobuf::Message;

namespace {

constexpr int kHeaderSize = 4;
constexpr qint64 kBlockSize = 512 * 1024;
constexpr size_t kMaxBodySize = std::numeric_limits<qint32>::max();

LogThrottle failures; // to write: a peer can go before its answer as often as it likes

} // namespace

bool waitForAvailable(QIODevice& device, qint64 count, int timeoutMs)
{
    while (device.bytesAvailable() < count) {
        if (timeoutMs == kDontWait || !device.waitForReadyRead(timeoutMs))
            return false;
    }
    return true;
}

FrameResult readFrameHeader(QIODevice& device, quint32& length, int timeoutMs, quint32 maxLength)
{
    char header[kHeaderSize];
    if (!waitForAvailable(device, kHeaderSize, timeoutMs) ||
        device.peek(header, kHeaderSize) != kHeaderSize)
        return FrameResult::Incomplete;
    const quint32 announced = qFromBigEndian<quint32>(header);
    if (announced > maxLength)
        return FrameResult::Refused;
    if (!waitForAvailable(device, qint64{announced} + kHeaderSize, timeoutMs))
        return FrameResult::Incomplete;
    device.skip(kHeaderSize);
    length = announced;
    return FrameResult::Complete;
}

FrameResult readFramedProtobufMessage(QIODevice& device, Message& message, int timeoutMs,
                                      quint32 maxLength)
{
    quint32 length = 0;
    const FrameResult result = readFrameHeader(device, length, timeoutMs, maxLength);
    if (result != FrameResult::Complete)
        return result;
    return readProtobufMessage(device, message, length) ? FrameResult::Complete
                                                        : FrameResult::Refused;
}

FrameResult readJsonMessage(QIODevice& device, Message& message, int timeoutMs, quint32 maxLength)
{
    quint32 length = 0;
    const FrameResult result = readFrameHeader(device, length, timeoutMs, maxLength);
    if (result != FrameResult::Complete)
        return result;
    message.Clear();
    return parseJsonIntoMessage(device.read(length), message) ? FrameResult::Complete
                                                              : FrameResult::Refused;
}

void readProtobufMessageOrThrow(QIODevice& device, Message& message)
{
    const FrameResult result = readFramedProtobufMessage(device, message, kIoTimeoutMs);
    if (result != FrameResult::Complete)
        throw std::runtime_error("Reading of protobuf msg failed: status=" +
                                 std::to_string(static_cast<int>(result)));
}

bool readProtobufMessage(QIODevice& device, Message& message, quint32 length)
{
    message.Clear();
    ZT::ZTSocketInputStream stream(device, length);
    google::protobuf::io::CodedInputStream coded(&stream);
    coded.SetTotalBytesLimit(std::numeric_limits<int>::max());
    return message.ParsePartialFromCodedStream(&coded) && coded.ConsumedEntireMessage() &&
           message.IsInitialized() && stream.ByteCount() == qint64{length};
}

bool writeProtobufMessage(const Message& message, QIODevice& device, int timeoutMs, bool quiet)
{
    return message.IsInitialized() && message.ByteSizeLong() <= kMaxBodySize && device.isOpen() &&
           writeByteArrayImpl(serializeToByteArray(message), device, timeoutMs, quiet);
}

bool writeProtobufMessageNoWait(const Message& message, QIODevice& device)
{
    return writeProtobufMessage(message, device, kDontWait);
}

QByteArray frameOf(const Message& message)
{
    QBuffer frame;
    frame.open(QIODevice::WriteOnly);
    return writeProtobufMessageNoWait(message, frame) ? frame.data() : QByteArray();
}

bool writeJsonMessageNoWait(const Message& message, QIODevice& device)
{
    google::protobuf::util::JsonPrintOptions options;
    options.add_whitespace = true;
    std::string text;
    if (!google::protobuf::util::MessageToJsonString(message, &text, options).ok()) {
        logMessage(kLogFatal, "[%1] Error converting GPB message to JSON", __func__);
        return false;
    }
    return writeByteArrayImpl(QByteArray::fromStdString(text), device, kDontWait, false);
}

bool writeByteArrayImpl(const QByteArray& bytes, QIODevice& device, int timeoutMs, bool quiet)
{
    if (!device.isOpen() || static_cast<size_t>(bytes.size()) > kMaxBodySize)
        return false;
    char header[kHeaderSize];
    qToBigEndian(static_cast<quint32>(bytes.size()), header);
    const bool headerTaken = device.write(header, kHeaderSize) == kHeaderSize;
    const qint64 written = headerTaken && !bytes.isEmpty() ? device.write(bytes) : 0;
    if (!headerTaken || written != bytes.size()) {
        if (!quiet)
            failures.log(kLogFatal, "[%1] Bytes written: %2 / %3", __func__, written, bytes.size());
        return false;
    }
    const qint64 pending = device.bytesToWrite();
    QElapsedTimer clock;
    clock.start();
    if (timeoutMs == kDontWait || pending == 0 || device.waitForBytesWritten(timeoutMs))
        return true;
    if (clock.elapsed() < timeoutMs / 2)
        logMessage(kLogDebug, "[%1] The peer has left before its answer", __func__);
    else if (!quiet)
        failures.log(
            kLogFatal,
            "[%1] Error while writing GPB message to socket (time out). Bytes written: %2/%3",
            __func__, pending - device.bytesToWrite(), pending);
    return false;
}

void writeProtobufMessageToStream(QDataStream& stream, const Message& message)
{
    const QByteArray bytes = serializeToByteArray(message);
    stream << static_cast<qint32>(bytes.size());
    const int written = stream.writeRawData(bytes.constData(), static_cast<int>(bytes.size()));
    if (written != bytes.size() || stream.status() != QDataStream::Ok) {
        logMessage(kLogFatal, "Unable to write protobuf msg to stream: bytesWritten=%1 dataSize=%2",
                   written, bytes.size());
        throw std::runtime_error("Write of protobuf msg to stream failed");
    }
}

namespace ZT {

ZTSocketInputStream::ZTSocketInputStream(QIODevice& device, quint32 limit)
    : m_device(device), m_buffer(std::min<qint64>(limit, kBlockSize), Qt::Uninitialized),
      m_limit(limit)
{}

bool ZTSocketInputStream::fill()
{
    const qint64 wanted = std::min<qint64>(m_limit - m_count, m_buffer.size());
    m_position = 0;
    m_filled = wanted > 0 ? std::max<qint64>(m_device.read(m_buffer.data(), wanted), 0) : 0;
    return m_filled > 0;
}

bool ZTSocketInputStream::Next(const void** data, int* size)
{
    if (m_position == m_filled && !fill())
        return false;
    *data = m_buffer.constData() + m_position;
    *size = static_cast<int>(m_filled - m_position);
    m_count += *size;
    m_position = m_filled;
    return true;
}

void ZTSocketInputStream::BackUp(int count)
{
    m_position -= count;
    m_count -= count;
}

bool ZTSocketInputStream::Skip(int count)
{
    while (count > 0) {
        if (m_position == m_filled && !fill())
            return false;
        const qint64 step = std::min<qint64>(count, m_filled - m_position);
        m_position += step;
        m_count += step;
        count -= static_cast<int>(step);
    }
    return true;
}

} // namespace ZT
