// Where a compressor's output goes. A provider lends empty buffers and takes filled ones back;
// their number bounds the memory, and a slow consumer holds the compressor up.
//
// The compressor calls from one thread; a subclass may return buffers from others. Failures are
// exceptions, after which a provider is of no further use.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <string>
#include <vector>

// For every step of a transfer that could otherwise hold up the end of the process.
void throwIfGoingDown();

class AbstractZstdBufferProvider {
public:
    virtual ~AbstractZstdBufferProvider() = default;

    // Only while no buffer is lent out.
    void setMemoryConfig(std::uint64_t bufferSize, std::uint64_t bufferCount);
    // Waits for one to come back when all are lent out.
    std::string acquireBuffer();
    // The length of `buffer` is the number of its valid bytes. With `acquireNext` it is a fresh one
    // afterwards.
    virtual void releaseBuffer(std::string& buffer, bool acquireNext) = 0;
    // A hint, before the first buffer is taken.
    virtual void setExpectedInputSize(std::uint64_t /*bytes*/) {}
    // When it returns, all output has arrived.
    void finish();

protected:
    using Lock = std::unique_lock<std::mutex>;

    // `patience` is the longest wait for buffers to come back.
    explicit AbstractZstdBufferProvider(
        std::chrono::milliseconds patience = std::chrono::minutes(5))
        : m_patience(patience)
    {}

    // Called by finish when every buffer is back.
    virtual void completeOutput(Lock&) {}

    Lock lock() { return Lock(m_mutex); }
    std::string acquireBufferLocked(Lock& lock);
    void returnBuffer(Lock& lock, std::string& buffer, bool acquireNext);
    // The first one is thrown on the compressor's thread, when it next asks for something.
    void recordError(Lock& lock, const std::string& text);
    void throwRecordedError(Lock& lock);
    std::uint64_t bufferCount(Lock&) const { return m_bufferCount; }

private:
    bool allBuffersReturned() const { return m_pool.size() == m_bufferCount || !m_error.empty(); }
    template <typename Condition>
    bool waitUntil(Lock& lock, Condition condition);

    const std::chrono::milliseconds m_patience;
    std::mutex m_mutex; // guards what follows
    std::condition_variable m_changed;
    std::vector<std::string> m_pool;
    std::uint64_t m_bufferSize = 0;
    std::uint64_t m_bufferCount = 0;
    std::string m_error;
    bool m_isFinished = false;
};

class ZstdFileBufferProvider : public AbstractZstdBufferProvider {
public:
    // Replaces the file; throws std::runtime_error when it can't be opened.
    explicit ZstdFileBufferProvider(const std::filesystem::path& path);

    void releaseBuffer(std::string& buffer, bool acquireNext) override;

private:
    void completeOutput(Lock& lock) override;

    std::ofstream m_file;
};
