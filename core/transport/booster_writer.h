// The body of an outgoing booster message: an ordered list of parts, each of which delivers its
// bytes to a device piece by piece. A failure throws std::runtime_error naming the step.
#pragma once

#include "transport/request.h"

#include <QFile>

#include <deque>
#include <functional>
#include <memory>

namespace ZT {

class SslSocket;

class BoosterWriter {
public:
    explicit BoosterWriter(quint64 length) : m_length(length) {}
    virtual ~BoosterWriter() = default;
    BoosterWriter(const BoosterWriter&) = delete;
    BoosterWriter& operator=(const BoosterWriter&) = delete;

    quint64 length() const { return m_length; }
    // Hands at most `maxBytes` to the device; `written` is what it took. True while bytes remain.
    virtual bool write(QIODevice& device, quint64 maxBytes, quint64& written) = 0;

private:
    const quint64 m_length;
};

class BoosterWriterFromByteArray : public BoosterWriter {
public:
    explicit BoosterWriterFromByteArray(QByteArray bytes);
    bool write(QIODevice& device, quint64 maxBytes, quint64& written) override;

private:
    const QByteArray m_bytes;
    quint64 m_position = 0;
};

// A region of a file, from `startOffset` to `endOffset` or, when that is 0, to the file's end. The
// file must not change its size before it is delivered.
class BoosterWriterFromFile : public BoosterWriter {
public:
    BoosterWriterFromFile(const QString& path, quint64 startOffset, quint64 endOffset);
    ~BoosterWriterFromFile() override;

    bool write(QIODevice& device, quint64 maxBytes, quint64& written) override;

    // Runs when the writer is destroyed.
    void setOnComplete(std::function<void()> onComplete) { m_onComplete = std::move(onComplete); }

    // Called once for each file that was delivered whole, with its length. Set before the first
    // writer is used.
    static void setFileCompletionHook(std::function<void(quint64)> hook);

private:
    void open();
    void fill();

    std::unique_ptr<QFile> m_file;
    const quint64 m_startOffset;
    const bool m_endsBeforeStart;
    quint64 m_remaining;
    QByteArray m_buffer;
    quint64 m_bufferPosition = 0;
    std::function<void()> m_onComplete;
    bool m_prepared = false;
    bool m_reported = false;
};

class BoosterContentContainer {
public:
    void append(std::unique_ptr<BoosterWriter> writer) { m_writers.push_back(std::move(writer)); }
    std::deque<std::unique_ptr<BoosterWriter>>& writers() { return m_writers; }
    quint64 totalLength() const;

private:
    std::deque<std::unique_ptr<BoosterWriter>> m_writers;
};

// Numbers messages from 1 on, across all threads of the process.
struct BoosterMsg {
    BoosterMsg();
    quint64 id;
};

struct BoosterMsgOut : BoosterMsg, BoosterContentContainer {};

struct BoosterRequestOut : BoosterMsgOut, BoosterRequest {
    explicit BoosterRequestOut(quint64 routing) : routing(routing) {}
    BoosterRequestOut(const BoosterRequest& header, quint64 routing, const QByteArray& payload);

    quint64 routing; // for whoever created the request
};

void appendByteArrayWriter(BoosterRequestOut& request, QByteArray bytes);

// A request message on its way in or out, as logs name it.
struct BoosterRequestMessage {
    quint64 id = 0;
    BoosterRequest request;
    qint32 messageServiceId = 0;
    quint64 socketId = 0;
};
std::string describeBoosterRequestMessage(const BoosterRequestMessage& message);

// 0, or -1 when the device has less than `count` bytes, or -2 when the socket doesn't take them.
int copyDeviceToSocket(SslSocket& socket, QIODevice& device, quint64 count);

} // namespace ZT
