// One revision in the bucket: its container, an index, and the one or two data objects in which the
// index finds its files. A new version adds a delta to the data of the version before, where it
// can.
//
// A sync may be cut off at any moment, so the bucket alone must tell what is whole: data is written
// before the index that describes it, and the container last. Whatever describes a data object is
// deleted before that is replaced.
//
// Names don't tell what is in an object: another installation, or a database that was restored
// since, gives the same version to other content. The container does: it vouches for the index and
// the data beside it.
#pragma once

#include "filesets/store/container_reader.h"
#include "ztxfilesets/object_keys.h"
#include "ztxfilesets/s3_client.h"

#include <functional>

struct ContainerInfo : FilesetContainerFiles {
    QByteArray digest; // of the whole container
};

// Throws std::runtime_error.
ContainerInfo readContainer(quint32 revisionId, const QString& path);

// What a process has learnt of one revision, and neither the bucket nor the store tells at a look.
struct RevisionMemory {
    QByteArray mirrored;       // the digest of the container in the bucket
    QByteArray described;      // and of one that lists the files of the index there
    BucketKeys written;        // what may have new content, since it got its address
    std::set<quint32> damaged; // files that weren't what the container says
    bool hasSent = false;      // something since the start of the current sync
    bool hasFailed = false;    // in the sync before, although something was sent
};

// The store lacks something, or has something else than was published. To try again at once is no
// use.
class StoreNotReady : public std::runtime_error {
    using runtime_error::runtime_error;
};

BucketKey containerObjectKey(const ContainerInfo& container);
BucketKey indexObjectKey(const ContainerInfo& container);

// Holds a copy of each current index, not compressed, under the name of its object.
std::filesystem::path indexFolder();
std::filesystem::path indexFilePath(const BucketKey& index);

// The objects that the revision uses, all in the bucket. If some are missing they are uploaded, or
// nothing is given when `mayUpload` refuses. That is told whether devices can use what is there:
// the same files with a container that was published before, under the same version. `present` are
// the revision's objects in the bucket, and are kept so, also when a failure is thrown. Any thread
// may call, for one revision at a time.
[[nodiscard]] std::optional<BucketKeys>
checkFiles(const ContainerInfo& container, BucketKeys& present, RevisionMemory& memory,
           AbstractS3Client& client, int attempt,
           const std::function<bool(bool isUsable)>& mayUpload);
// The same for a version that the store doesn't have, and without uploads.
[[nodiscard]] std::optional<BucketKeys> findInBucket(quint32 revisionId, quint32 version,
                                                     BucketKeys& present, RevisionMemory& memory,
                                                     AbstractS3Client& client);
