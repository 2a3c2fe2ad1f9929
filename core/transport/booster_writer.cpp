#include "transport/booster_writer.h"

#include "runtime/errors.h"
#include "runtime/log.h"
#include "transport/ssl_socket.h"

#include <QtEndian>

#include <atomic>

namespace ZT {

namespace {

constexpr quint64 kFileChunkSize = 64 * 1024;
// Qt copies each piece four times on its way out: it should stay in the processor's cache, and the
// peer should work on one while the next is encrypted.
constexpr quint64 kSocketChunkSize = 64 * 1024;

std::function<void(quint64)>& fileCompletionHook()
{
    static std::function<void(quint64)> hook;
    return hook;
}

[[noreturn]] void throwIoError(const char* step, const QString& reason)
{
    throw runtimeError("I/O error during %1 step: reason=%2", step, reason);
}

quint64 writeTo(QIODevice& device, const char* data, quint64 size)
{
    const qint64 written = device.write(data, static_cast<qint64>(size));
    if (written < 0)
        throwIoError("write", device.errorString());
    return static_cast<quint64>(written);
}

quint64 regionLength(const QFile& file, quint64 startOffset, quint64 endOffset)
{
    const quint64 end = endOffset ? endOffset : static_cast<quint64>(file.size());
    return end > startOffset ? end - startOffset : 0;
}

} // namespace

BoosterWriterFromByteArray::BoosterWriterFromByteArray(QByteArray bytes)
    : BoosterWriter(static_cast<quint64>(bytes.size())), m_bytes(std::move(bytes))
{}

bool BoosterWriterFromByteArray::write(QIODevice& device, quint64 maxBytes, quint64& written)
{
    written = 0;
    if (m_position < length()) {
        written = writeTo(device, m_bytes.constData() + m_position,
                          std::min(maxBytes, length() - m_position));
        m_position += written;
    }
    return m_position < length();
}

BoosterWriterFromFile::BoosterWriterFromFile(const QString& path, quint64 startOffset,
                                             quint64 endOffset)
    : BoosterWriter(regionLength(QFile(path), startOffset, endOffset)),
      m_file(std::make_unique<QFile>(path)), m_startOffset(startOffset),
      m_endsBeforeStart(endOffset != 0 && endOffset < startOffset), m_remaining(length())
{
    logMessage(kLogDebug, "BoosterWriterFromFile::prepareFile: path=%1 startOffset=%2", path,
               startOffset);
}

BoosterWriterFromFile::~BoosterWriterFromFile()
{
    try {
        if (m_onComplete)
            m_onComplete();
    } catch (const std::exception& error) {
        logMessage(kLogWarn, "Exception from completion callback: %1", error.what());
    }
}

void BoosterWriterFromFile::setFileCompletionHook(std::function<void(quint64)> hook)
{
    fileCompletionHook() = std::move(hook);
}

void BoosterWriterFromFile::open()
{
    if (!m_file->isOpen() && !m_file->open(QIODevice::ReadOnly))
        throwIoError("file open", m_file->errorString());
    const auto size = static_cast<quint64>(m_file->size());
    if (m_endsBeforeStart || size < m_startOffset || size - m_startOffset != length())
        throwIoError("file size consistency check", m_file->errorString());
    if (!m_file->seek(static_cast<qint64>(m_startOffset)))
        throwIoError("file seek", m_file->errorString());
    m_prepared = true;
}

void BoosterWriterFromFile::fill()
{
    m_buffer.resize(static_cast<qsizetype>(std::min(m_remaining, kFileChunkSize)));
    m_bufferPosition = 0;
    const qint64 count = m_file->read(m_buffer.data(), m_buffer.size());
    if (count <= 0)
        throwIoError("file read", count < 0 ? m_file->errorString()
                                            : QStringLiteral("the file has become shorter"));
    m_buffer.truncate(count);
}

bool BoosterWriterFromFile::write(QIODevice& device, quint64 maxBytes, quint64& written)
{
    written = 0;
    if (!m_prepared)
        open();
    if (m_remaining > 0) {
        if (m_bufferPosition == static_cast<quint64>(m_buffer.size()))
            fill();
        written = writeTo(device, m_buffer.constData() + m_bufferPosition,
                          std::min(maxBytes, m_buffer.size() - m_bufferPosition));
        m_bufferPosition += written;
        m_remaining -= written;
    }
    if (m_remaining > 0)
        return true;
    if (!std::exchange(m_reported, true) && fileCompletionHook())
        fileCompletionHook()(length());
    return false;
}

quint64 BoosterContentContainer::totalLength() const
{
    quint64 total = 0;
    for (const auto& writer : m_writers)
        total += writer->length();
    return total;
}

BoosterMsg::BoosterMsg()
{
    static std::atomic<quint64> last{0};
    id = ++last;
}

BoosterRequestOut::BoosterRequestOut(const BoosterRequest& header, quint64 routing,
                                     const QByteArray& payload)
    : BoosterRequest(header), routing(routing)
{
    if (!payload.isEmpty())
        appendByteArrayWriter(*this, payload);
}

void appendByteArrayWriter(BoosterRequestOut& request, QByteArray bytes)
{
    request.append(std::make_unique<BoosterWriterFromByteArray>(std::move(bytes)));
}

std::string describeBoosterRequestMessage(const BoosterRequestMessage& message)
{
    const quint32 type = message.request.type;
    std::string code(4, '\0');
    qToBigEndian(type, code.data());
    return "msgSvcId=" + std::to_string(message.messageServiceId) +
           " socketId=" + std::to_string(message.socketId) +
           " reqId=" + std::to_string(message.id) + " reqType=" + std::to_string(type) + "(" +
           code + ")";
}

int copyDeviceToSocket(SslSocket& socket, QIODevice& device, quint64 count)
{
    QByteArray buffer(static_cast<qsizetype>(std::min(count, kSocketChunkSize)), Qt::Uninitialized);
    while (count > 0) {
        const qint64 size =
            device.read(buffer.data(), static_cast<qint64>(std::min(count, kSocketChunkSize)));
        if (size <= 0)
            return -1;
        if (socket.writeRawData(buffer.constData(), size) != size)
            return -2;
        count -= static_cast<quint64>(size);
    }
    return 0;
}

} // namespace ZT
