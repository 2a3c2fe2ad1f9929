// Frames: a message's length as a 32-bit big-endian number, then that many bytes of the message.
//
// Nothing is consumed from a device before a frame is there as a whole, so a caller that doesn't
// wait may try again when more bytes have come. `timeoutMs` bounds each single wait for the peer;
// kDontWait takes what is there, or leaves what is written to the device's own buffer.
#pragma once

#include <QByteArray>
#include <QIODevice>

#include <google/protobuf/io/zero_copy_stream.h>

namespace google::protobuf {
class Message;
}

constexpr int kDontWait = 0;
constexpr int kIoTimeoutMs = 30'000;

// What a peer may announce where its own protocol step names no smaller limit.
constexpr quint32 kMaxFrameSize = 64u << 20;

enum class FrameResult {
    Incomplete = 0,
    Complete = 1,
    Refused = 2, // longer than the limit (nothing was consumed), or not a message of this type
};

// Waits until `count` bytes can be read. False when a wait ends without data.
bool waitForAvailable(QIODevice& device, qint64 count, int timeoutMs);

// On Complete the header has been consumed and `length` bytes of body can be read.
[[nodiscard]] FrameResult readFrameHeader(QIODevice& device, quint32& length, int timeoutMs,
                                          quint32 maxLength = kMaxFrameSize);
[[nodiscard]] FrameResult readFramedProtobufMessage(QIODevice& device,
                                                    google::protobuf::Message& message,
                                                    int timeoutMs,
                                                    quint32 maxLength = kMaxFrameSize);
// The same with the message as JSON text; fields that its type doesn't know are skipped.
[[nodiscard]] FrameResult readJsonMessage(QIODevice& device, google::protobuf::Message& message,
                                          int timeoutMs, quint32 maxLength = kMaxFrameSize);
// Throws std::runtime_error unless a whole message arrives.
void readProtobufMessageOrThrow(QIODevice& device, google::protobuf::Message& message);

// Exactly `length` bytes that the device already has, parsed without a copy of the whole.
[[nodiscard]] bool readProtobufMessage(QIODevice& device, google::protobuf::Message& message,
                                       quint32 length);

// False when the message lacks a required field or the device doesn't take the frame in time.
// `quiet` is for peers that may be gone already: then no failure is logged.
bool writeProtobufMessage(const google::protobuf::Message& message, QIODevice& device,
                          int timeoutMs = kIoTimeoutMs, bool quiet = false);
bool writeProtobufMessageNoWait(const google::protobuf::Message& message, QIODevice& device);
bool writeJsonMessageNoWait(const google::protobuf::Message& message, QIODevice& device);
// What the first of them would write; empty where it would give false.
QByteArray frameOf(const google::protobuf::Message& message);
// One frame with these bytes as its body.
bool writeByteArrayImpl(const QByteArray& bytes, QIODevice& device, int timeoutMs, bool quiet);

// The length in the stream's own byte order, then the message. Throws std::runtime_error when the
// stream doesn't take all of it.
void writeProtobufMessageToStream(QDataStream& stream, const google::protobuf::Message& message);

namespace ZT {

// Feeds the protobuf parser from a device, in blocks, up to a limit.
class ZTSocketInputStream : public google::protobuf::io::ZeroCopyInputStream {
public:
    ZTSocketInputStream(QIODevice& device, quint32 limit);

    bool Next(const void** data, int* size) override;
    void BackUp(int count) override;
    bool Skip(int count) override;
    int64_t ByteCount() const override { return m_count; }

private:
    bool fill();

    QIODevice& m_device;
    QByteArray m_buffer;
    qint64 m_filled = 0;   // bytes of the buffer that hold data
    qint64 m_position = 0; // the first of them that hasn't been handed out
    const qint64 m_limit;
    qint64 m_count = 0; // handed out, less what was given back
};

} // namespace ZT
