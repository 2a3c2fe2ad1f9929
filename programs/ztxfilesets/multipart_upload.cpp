#include "ztxfilesets/multipart_upload.h"

#include "runtime/log.h"
#include "runtime/quit_flag.h"

#include <future>
#include <thread>

using namespace std::chrono_literals;

namespace {

constexpr std::uint64_t kMiB = 1 << 20;
constexpr std::uint64_t kMostParts = 10'000;
constexpr std::uint64_t kSmallestPart = 16 * kMiB;
constexpr std::uint64_t kMostMemory = 400 * kMiB;
constexpr int kCompletionRetries = 3;
constexpr std::chrono::minutes kLongestCompletion{15};

std::string failureText(const S3Answer& answer)
{
    return "Upload failed: " + answer.errorMessage;
}

void sleepUnlessGoingDown(std::chrono::seconds duration)
{
    const auto end = std::chrono::steady_clock::now() + duration;
    while (std::chrono::steady_clock::now() < end) {
        throwIfGoingDown();
        std::this_thread::sleep_for(50ms);
    }
}

class ZstdS3BufferProvider : public AbstractZstdBufferProvider {
public:
    ZstdS3BufferProvider(std::shared_ptr<const S3Connection> connection, const std::string& key,
                         int attempt)
        : m_connection(std::move(connection)), m_key(key), m_attempt(attempt)
    {
        ZstdS3BufferProvider::setExpectedInputSize(0);
    }
    ~ZstdS3BufferProvider() override
    {
        m_parts.clear(); // waits for their threads
        if (!isQuitRequested())
            abortUpload();
    }

    void setExpectedInputSize(std::uint64_t bytes) override
    {
        const PartLayout layout = partLayoutFor(bytes, m_attempt);
        setMemoryConfig(layout.size, layout.buffers);
    }

    void releaseBuffer(std::string& buffer, bool acquireNext) override
    {
        if (m_uploadId.empty())
            createUpload();
        Lock held = lock();
        throwRecordedError(held);
        m_parts.push_back(std::async(std::launch::async, &ZstdS3BufferProvider::uploadPart, this,
                                     m_parts.size() + 1, std::exchange(buffer, {})));
        if (acquireNext)
            buffer = acquireBufferLocked(held);
    }

private:
    void createUpload()
    {
        S3Answer answer =
            m_connection->send({.operation = "CreateMultipartUpload",
                                .method = "POST",
                                .key = m_key,
                                .query = {{"uploads", ""}},
                                .headers = {{"Content-Type", "application/x-fileset"}}});
        m_uploadId = answer.element("InitiateMultipartUploadResult")["UploadId"];
        if (answer.failed())
            throw std::runtime_error(failureText(answer));
        if (m_uploadId.empty())
            throw std::runtime_error("Upload failed: The answer has no UploadId");
    }

    // Unless it is complete, or was never begun.
    void abortUpload()
    {
        if (const std::string id = std::exchange(m_uploadId, {}); !id.empty())
            abortMultipartUpload(*m_connection, m_key, id, kLogWarn);
    }

    // On a thread of its own. Gives the part's ETag.
    std::string uploadPart(size_t number, std::string buffer)
    {
        S3Answer answer;
        try {
            answer = m_connection->send(
                {.operation = "UploadPart",
                 .method = "PUT",
                 .key = m_key,
                 .query = {{"partNumber", std::to_string(number)}, {"uploadId", m_uploadId}},
                 .body = &buffer,
                 .withCrc32 = true});
        } catch (const std::exception& error) {
            answer = {"Exception", error.what(), {}, {}};
        }
        Lock held = lock();
        if (answer.failed())
            recordError(held, failureText(answer));
        returnBuffer(held, buffer, false);
        return answer.eTag;
    }

    // Every part has returned its buffer: nobody waits for the lock.
    void completeOutput(Lock& held) override
    {
        if (m_uploadId.empty())
            return;
        std::string body =
            R"(<CompleteMultipartUpload xmlns="http://s3.amazonaws.com/doc/2006-03-01/">)";
        for (size_t i = 0; i < m_parts.size(); ++i)
            body += "<Part><ETag>" + escapeForXml(m_parts[i].get()) + "</ETag><PartNumber>" +
                    std::to_string(i + 1) + "</PartNumber></Part>";
        body += "</CompleteMultipartUpload>";
        logMessage(kLogInfo, "Completing multipart (%2 part(s) - %3 threads) upload for %1", m_key,
                   m_parts.size(), bufferCount(held));

        // Other filesets wait meanwhile.
        const auto end = std::chrono::steady_clock::now() + kLongestCompletion;
        for (int retries = 0;; ++retries) {
            S3Answer answer = m_connection->send({.operation = "CompleteMultipartUpload",
                                                  .method = "POST",
                                                  .key = m_key,
                                                  .query = {{"uploadId", m_uploadId}},
                                                  .headers = {{"Content-Type", "application/xml"}},
                                                  .body = &body,
                                                  .mayTakeLong = true});
            // The status is sent before the work is done: only the body tells how that went.
            answer.element("CompleteMultipartUploadResult");
            if (!answer.failed()) {
                m_uploadId.clear();
                return;
            }
            throwIfGoingDown();
            if (retries == kCompletionRetries || std::chrono::steady_clock::now() > end) {
                abortUpload();
                throw std::runtime_error(failureText(answer));
            }
            const std::chrono::seconds pause(1 << retries);
            logMessage(kLogInfo, "Sleeping %1, %2 retries left.", pause.count(),
                       kCompletionRetries - retries);
            sleepUnlessGoingDown(pause);
        }
    }

    const std::shared_ptr<const S3Connection> m_connection;
    const std::string m_key;
    const int m_attempt;
    std::string m_uploadId; // of the open upload; set before the first part starts
    std::vector<std::future<std::string>> m_parts;
};

} // namespace

PartLayout partLayoutFor(std::uint64_t expectedSize, int attempt)
{
    constexpr std::uint64_t kStep = kMostParts * kMiB;
    const std::uint64_t mebibytes = expectedSize / kStep + (expectedSize % kStep != 0);
    const std::uint64_t size = std::max(mebibytes * kMiB, kSmallestPart);
    return {size, std::min<std::uint64_t>(std::max(8 - 2 * attempt, 2), kMostMemory / size)};
}

std::unique_ptr<AbstractZstdBufferProvider>
makeZstdS3BufferProvider(std::shared_ptr<const S3Connection> connection, const std::string& key,
                         int attempt)
{
    return std::make_unique<ZstdS3BufferProvider>(std::move(connection), key, attempt);
}

void abortMultipartUpload(const S3Connection& connection, const std::string& key,
                          const std::string& uploadId, int levelOfFailure)
try {
    const S3Answer answer = connection.send({.operation = "AbortMultipartUpload",
                                             .method = "DELETE",
                                             .key = key,
                                             .query = {{"uploadId", uploadId}}});
    if (answer.failed())
        logMessage(levelOfFailure, "Failed to abort multipart upload for key: %1, Error: %2", key,
                   answer.errorMessage);
    else
        logMessage(kLogInfo, "Successfully aborted multipart upload for key: %1", key);
} catch (const std::exception& error) {
    logMessage(levelOfFailure, "Failed to abort multipart upload for key: %1, Error: %2", key,
               error.what());
}
