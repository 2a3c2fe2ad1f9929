// Keeps the bucket equal to the fileset store, and knows for every revision what devices are told:
// Success with the addresses of all its objects, or Queued while one of them is still to come.
//
// Lives on the main thread. `run` may be called on any other, but only one at a time.
#pragma once

#include "ztxfilesets/revision_objects.h"

#include <QObject>

#include "zephtor/zt_gpb/HttpsFilesets.pb.h"

class SyncManager : public QObject {
public:
    // For the bucket that the environment names. Throws std::runtime_error.
    SyncManager();
    explicit SyncManager(std::unique_ptr<AbstractS3Client> client,
                         std::chrono::milliseconds renewalPeriod = std::chrono::hours(12));

    // Takes what the bucket holds for what it should hold, until a sync knows better. Throws when
    // the bucket can't be listed.
    void loadRevisions();

    // One whole sync. A revision that fails doesn't stop the others, but is thrown at the end. With
    // the quit flag it throws as soon as it can, and deletes nothing.
    virtual void run();

    // An entry for each item, in their order; nothing when they would take more than `maxBytes`.
    // Any thread may call.
    std::optional<gpb_https_filesets::RevisionMetadataList>
    revisionMetadata(const gpb_https_filesets::RevisionMetadataRequest& request,
                     size_t maxBytes) const;

protected:
    void timerEvent(QTimerEvent* event) override;

private:
    struct Run;

    std::vector<ContainerInfo> readContainers(Run& run);
    void mirror(const ContainerInfo& container, Run& run);
    void processContainerInfo(const ContainerInfo& container, Run& run, int attempt);
    void cleanBucket(const Run& run);
    void cleanIndexFolder(Run& run);

    void learnFromBucket(const std::map<quint32, BucketKeys>& objects);
    void markQueued(const ContainerInfo& container);
    void updateRevisionMetadata(const BucketKeys& used);
    void refreshPresignedUrls();

    const std::unique_ptr<AbstractS3Client> m_client;
    const int m_renewalTimer;
    std::atomic<bool> m_isLoaded = false;
    BucketKeys m_written;       // since they got their addresses; changed only by `run`
    mutable std::mutex m_mutex; // guards the next; never held during a request to the bucket
    std::unordered_map<quint32, gpb_https_filesets::RevisionMetadata> m_revisions;
};
