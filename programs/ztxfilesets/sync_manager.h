// Keeps the bucket equal to what the last successful model update has published, and knows for
// every revision what devices are told: Success with the addresses of all its objects, or Queued
// while one of them is still to come.
//
// The database says which version is published. An update that has failed, or isn't committed yet,
// leaves other containers in the store: a revision stays as it is until the two agree.
//
// Lives on the main thread. `run` may be called on any other, but only one at a time.
#pragma once

#include "ztxfilesets/revision_objects.h"

#include <QObject>

#include "zephtor/zt_gpb/HttpsFilesets.pb.h"

using PublishedVersions = std::unordered_map<quint32, quint32>; // by revision

// Another number once a model update has replaced containers, or written over them; 0 without a
// store.
quint64 stampOfStore();

class SyncManager : public QObject {
public:
    // For the bucket that the environment names, and the server's database. Throws
    // std::runtime_error.
    SyncManager();
    // `readPublished` is called on any thread, may wait, and throws when it can't tell.
    SyncManager(std::unique_ptr<AbstractS3Client> client,
                std::function<PublishedVersions()> readPublished,
                std::chrono::milliseconds renewalPeriod = std::chrono::hours(12));

    // Finds out what the bucket holds already. Throws when the database can't be read or the bucket
    // can't be listed.
    void loadRevisions();

    // One whole sync. A revision that fails doesn't stop the others, but is thrown at the end; as
    // StoreNotReady if the bucket has done all that it was asked for. With the quit flag it throws
    // as soon as it can, and deletes nothing.
    virtual void run();

    // Says that more may have been published. The sync that runs has read the store, and may take
    // hours yet. Any thread may call.
    void expectMore() { ++m_updates; }

    // Whether revisions were left as they are because of the database.
    bool awaitsDatabase() const;
    // Whether it says something else of them now, which is told once. Waits for the database; any
    // thread may call.
    bool isMorePublished();

    // An entry for each item, in their order; nothing when they would take more than `maxBytes`.
    // What isn't known yet is Queued until a sync has read the store: at first, and whenever more
    // is expected.
    // Any thread may call.
    std::optional<gpb_https_filesets::RevisionMetadataList>
    revisionMetadata(const gpb_https_filesets::RevisionMetadataRequest& request,
                     size_t maxBytes) const;

protected:
    void timerEvent(QTimerEvent* event) override;

private:
    struct Run;

    PublishedVersions askDatabase();
    std::vector<ContainerInfo> readContainers(Run& run, const PublishedVersions& published);
    void leaveAsItIs(quint32 revisionId, std::optional<quint32> version, Run& run);
    std::vector<ContainerInfo> recogniseContainers(std::vector<ContainerInfo> containers, Run& run);
    void mirror(const ContainerInfo& container, Run& run);
    void processContainerInfo(const ContainerInfo& container, Run& run, int attempt);
    void cleanBucket(const Run& run);
    void cleanIndexFolder(Run& run);

    bool isServed(quint32 revisionId, quint32 version) const;
    void markQueued(quint32 revisionId, quint32 version);
    void updateRevisionMetadata(const BucketKeys& used, RevisionMemory& memory);
    void refreshPresignedUrls();

    const std::unique_ptr<AbstractS3Client> m_client;
    const std::function<PublishedVersions()> m_readPublished;
    const int m_renewalTimer;
    std::map<quint32, RevisionMemory> m_memory; // by revision
    std::atomic<int> m_updates = 1;             // of the store; the start counts as one
    std::atomic<int> m_updatesRead = 0;         // by a sync
    mutable std::mutex m_mutex; // guards what follows; never held during a request to the bucket
    std::unordered_map<quint32, gpb_https_filesets::RevisionMetadata> m_revisions;
    // What the store had of revisions that were left as they are. When that is published, devices
    // ask for it before the next sync.
    std::unordered_map<quint32, quint32> m_nextVersions;
    // What the database said of the revisions that were left as they are; nothing if it couldn't be
    // asked.
    std::optional<PublishedVersions> m_awaited;
};
