/*
 * Lends a fixed set of buffers to a compressor and takes them back filled, with a file as one
 * destination. The pool, the recorded error and the finished flag sit behind one mutex, and
 * functions that take a Lock expect it to be held already. setMemoryConfig comes first, then
 * acquiring and releasing, then finish, once. An error noted by recordError waits until
 * acquireBufferLocked or finish throws it.
 */
#include "filesets/packing/zstd_buffer_provider.h"

#include "runtime/quit_flag.h"

#include <zstd.h>

#include <utility>

namespace {

// Nobody wakes a waiter when a signal handler sets the quit flag.
constexpr std::chrono::milliseconds kQuitCheck{100};

constexpr char kWriteFailed[] =
    "ZstdFileBufferProvider::releaseBuffer: Failed to write compressed data to file";

} // namespace

void throwIfGoingDown()
{
    if (isQuitRequested())
        throw std::runtime_error("S3 sync in progress, but application is going down");
}

template <typename Condition>
bool AbstractZstdBufferProvider::waitUntil(Lock& lock, Condition condition)
{
    // The wait is cut into slices of kQuitCheck, and the deadline is looked at only between them:
    // a patience of 250 ms gives up after about 300.
    const auto deadline = std::chrono::steady_clock::now() + m_patience;
    while (!m_changed.wait_for(lock, kQuitCheck, condition)) {
        throwIfGoingDown();
        if (std::chrono::steady_clock::now() >= deadline)
            return false;
    }
    return true;
}

void AbstractZstdBufferProvider::setMemoryConfig(std::uint64_t bufferSize,
                                                 std::uint64_t bufferCount)
{
    const Lock held = lock();
    // A full pool means that nothing is lent out. Before the first call both numbers are 0, so the
    // check passes.
    if (m_pool.size() != m_bufferCount)
        throw std::logic_error("AbstractZstdBufferProvider::setMemoryConfig: cannot set another "
                               "config while the compression is in progress.");
    m_pool.resize(bufferCount);
    m_bufferSize = bufferSize;
    m_bufferCount = bufferCount;
}

std::string AbstractZstdBufferProvider::acquireBuffer()
{
    Lock held = lock();
    return acquireBufferLocked(held);
}

std::string AbstractZstdBufferProvider::acquireBufferLocked(Lock& lock)
{
    throwIfGoingDown();
    if (m_bufferSize == 0 || m_bufferCount == 0)
        throw std::logic_error(
            "AbstractZstdBufferProvider memory configuration was not initialized");
    if (!waitUntil(lock, [this] { return !m_pool.empty() || !m_error.empty(); }))
        throw std::runtime_error("AbstractZstdBufferProvider buffer acquisition timeout");
    // An error ends the wait too, perhaps with an empty pool, so it must be thrown before back()
    // is touched.
    throwRecordedError(lock);
    std::string buffer = std::move(m_pool.back());
    m_pool.pop_back();
    // Buffers may come back shorter or empty; here they regain their full length.
    buffer.resize(m_bufferSize);
    return buffer;
}

void AbstractZstdBufferProvider::returnBuffer(Lock& lock, std::string& buffer, bool acquireNext)
{
    // The buffer goes in before the next one is taken, or a pool of one would wait for itself.
    m_pool.push_back(std::exchange(buffer, {}));
    if (acquireNext)
        buffer = acquireBufferLocked(lock);
    m_changed.notify_one();
}

void AbstractZstdBufferProvider::recordError(Lock&, const std::string& text)
{
    if (m_error.empty())
        m_error = text;
    m_changed.notify_one();
}

void AbstractZstdBufferProvider::throwRecordedError(Lock&)
{
    if (!m_error.empty())
        throw std::runtime_error(std::exchange(m_error, {}));
}

void AbstractZstdBufferProvider::finish()
{
    Lock held = lock();
    if (m_isFinished)
        throw std::logic_error("AbstractZstdBufferProvider is already finished");
    if (!waitUntil(held, [this] { return allBuffersReturned(); }))
        throw std::runtime_error("AbstractZstdBufferProvider::finish: timeout waiting for all the "
                                 "buffers to get flushed");
    // completeOutput runs only when no earlier error is pending. It reports its own through
    // recordError, hence the second look after it.
    throwRecordedError(held);
    completeOutput(held);
    throwRecordedError(held);
    m_isFinished = true;
}

ZstdFileBufferProvider::ZstdFileBufferProvider(const std::filesystem::path& path)
    : m_file(path, std::ios::binary | std::ios::trunc)
{
    if (!m_file)
        throw std::runtime_error("ZstdFileBufferProvider: Unable to open " + path.string());
    // One buffer is enough, as releaseBuffer writes it out before giving it back.
    setMemoryConfig(ZSTD_CStreamOutSize(), 1);
}

void ZstdFileBufferProvider::releaseBuffer(std::string& buffer, bool acquireNext)
{
    Lock held = lock();
    // The error is thrown by returnBuffer when a next buffer is wanted, otherwise by finish.
    if (!m_file.write(buffer.data(), std::streamsize(buffer.size())))
        recordError(held, kWriteFailed);
    returnBuffer(held, buffer, acquireNext);
}

void ZstdFileBufferProvider::completeOutput(Lock& lock)
{
    // The stream may hold bytes back in its own buffer, so a full disk can show as late as here.
    if (!m_file.flush())
        recordError(lock, kWriteFailed);
}
