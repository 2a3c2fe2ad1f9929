// How the last sync went, kept in the message bus's key/value bucket for the next start.
#pragma once

#include "messaging/key_value.h"

#include <memory>
#include <optional>

namespace msg {
class MessagingControllerBase;
}

enum class SyncProgressStatus { Idle, Running, Failed, Interrupted, Stopped };

struct SyncProgress {
    SyncProgressStatus status = SyncProgressStatus::Idle;
    int retryCount = 0; // attempts since the last success or reset

    bool hasFailed() const
    {
        return status == SyncProgressStatus::Failed || status == SyncProgressStatus::Interrupted;
    }

    QByteArray toJson() const;
    // What is no JSON object reads as Stopped.
    static SyncProgress fromJson(const QByteArray& json);
};

// For one thread, which waits for the bus. What couldn't be written is held back, and is what is
// read until it has been.
class SyncProgressRecord {
public:
    explicit SyncProgressRecord(msg::MessagingControllerBase& bus);

    // Throws std::out_of_range when there is none, std::logic_error when it can't be read.
    msg::KeyValueEntry read() const;
    // Both log a failure under the caller's name.
    void write(const SyncProgress& progress, const char* caller);
    // Also makes the bucket when nobody has yet.
    void writeWhatWasHeldBack(const char* caller);

private:
    msg::MessagingControllerBase& m_bus;
    const std::unique_ptr<msg::KeyValueReaderBase> m_reader;
    std::unique_ptr<msg::KeyValueWriterBase> m_writer; // null until there was a connection
    std::optional<msg::KeyValueEntry> m_heldBack;
};
