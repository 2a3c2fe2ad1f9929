// All that the service does with its bucket. Any thread may call; every call waits for its end, and
// throws std::runtime_error unless it says otherwise.
#pragma once

#include "filesets/packing/zstd_buffer_provider.h"
#include "ztxfilesets/s3_connection.h"

#include <set>

class AbstractS3Client {
public:
    virtual ~AbstractS3Client() = default;

    // In their order, a thousand at a time. Logs and gives those that the service refuses to
    // delete; what went before another failure stays deleted.
    virtual std::set<std::string> deleteObjects(const std::vector<std::string>& keys) = 0;
    virtual void getObject(const std::string& key, const std::string& destination) const = 0;
    virtual std::vector<std::string> listObjects() = 0;
    // Never throws. False when the unfinished uploads couldn't be listed.
    virtual bool abortMultipartUploads() = 0;

    // Whoever has the address can fetch the object for seven days: never log it. Sends nothing.
    virtual std::string generatePresignedUrl(const std::string& key) = 0;
    // Whether it ends within a day, or isn't valid yet. Not for an empty one.
    virtual bool needsPresignedUrlRenewal(const std::string& url) = 0;
    void refreshPresignedUrl(std::string& url);

    // The object exists once the provider is finished. Later attempts use fewer buffers.
    virtual std::unique_ptr<AbstractZstdBufferProvider>
    createUploadBufferProvider(const std::string& key, int attempt) = 0;
};

std::string objectKeyOfUrl(const std::string& url);

class S3Client : public AbstractS3Client {
public:
    explicit S3Client(const S3Settings& settings);

    std::set<std::string> deleteObjects(const std::vector<std::string>& keys) override;
    void getObject(const std::string& key, const std::string& destination) const override;
    std::vector<std::string> listObjects() override;
    bool abortMultipartUploads() override;
    std::string generatePresignedUrl(const std::string& key) override;
    bool needsPresignedUrlRenewal(const std::string& url) override;
    std::unique_ptr<AbstractZstdBufferProvider> createUploadBufferProvider(const std::string& key,
                                                                           int attempt) override;

private:
    const std::shared_ptr<const S3Connection> m_connection;
};
