// One revision in the bucket: its container, an index, and the one or two data objects in which the
// index finds its files. A new version adds a delta to the data of the version before, where it
// can.
//
// A sync may be cut off at any moment, so the bucket alone must tell what is whole: data is written
// before the index that describes it, and the container last. Whatever describes a data object is
// deleted before that is replaced.
#pragma once

#include "filesets/store/container_reader.h"
#include "ztxfilesets/object_keys.h"
#include "ztxfilesets/s3_client.h"

#include <functional>

using ContainerInfo = FilesetContainerFiles;

BucketKey containerObjectKey(const ContainerInfo& container);
BucketKey indexObjectKey(const ContainerInfo& container);

// Holds a copy of each current index, not compressed, under the name of its object.
std::filesystem::path indexFolder();
std::filesystem::path indexFilePath(const BucketKey& index);

// Uploads what the bucket lacks, after a call of `beforeUpload`. `present` are the revision's
// objects in the bucket, and are kept so, also when a failure is thrown. What may have new content
// is added to `written`.
//
// Gives the objects that the revision uses; nothing when the store isn't ready, so that the
// revision has to wait for a later sync.
[[nodiscard]] std::optional<BucketKeys> checkFiles(const ContainerInfo& container,
                                                   BucketKeys& present, BucketKeys& written,
                                                   AbstractS3Client& client, int attempt,
                                                   const std::function<void()>& beforeUpload);
