// An object that is written while it is compressed: every buffer is one part of a multipart upload,
// sent on a thread of its own. An upload that is given up is aborted, since its parts take room in
// the bucket; one that the end of the process cuts off is left to the next sync.
#pragma once

#include "filesets/packing/zstd_buffer_provider.h"
#include "ztxfilesets/s3_connection.h"

struct PartLayout {
    std::uint64_t size;
    std::uint64_t buffers; // 0 for an object too large for the memory that an upload may take

    bool operator==(const PartLayout&) const = default;
};

// An object of that size fits into the 10,000 parts that an upload may have.
PartLayout partLayoutFor(std::uint64_t expectedSize, int attempt);

std::unique_ptr<AbstractZstdBufferProvider>
makeZstdS3BufferProvider(std::shared_ptr<const S3Connection> connection, const std::string& key,
                         int attempt);

// Only logs how it went.
void abortMultipartUpload(const S3Connection& connection, const std::string& key,
                          const std::string& uploadId, int levelOfFailure);
