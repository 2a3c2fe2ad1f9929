// Keeps the bucket equal to what the last successful model update has published. What devices are
// told meanwhile is up to RevisionStatuses.
//
// The database says which version is published. An update that has failed, or isn't committed yet,
// leaves other containers in the store: a revision stays as it is until the two agree.
//
// Made on the main thread. `run` may be called on any other, but only one at a time.
#pragma once

#include "ztxfilesets/revision_objects.h"
#include "ztxfilesets/revision_statuses.h"

using PublishedVersions = std::unordered_map<quint32, quint32>; // by revision

// Another number once a model update has replaced containers, or written over them; 0 without a
// store.
quint64 stampOfStore();

class SyncManager {
public:
    // For the bucket that the environment names, and the server's database. Throws
    // std::runtime_error.
    SyncManager();
    // `readPublished` is called on any thread, may wait, and throws when it can't tell.
    SyncManager(std::unique_ptr<AbstractS3Client> client,
                std::function<PublishedVersions()> readPublished,
                std::chrono::milliseconds renewalPeriod = std::chrono::hours(12));
    virtual ~SyncManager() = default;

    // Finds out what the bucket holds already. Throws when the database can't be read or the bucket
    // can't be listed.
    void loadRevisions();

    // One whole sync. A revision that fails doesn't stop the others, but is thrown at the end; as
    // StoreNotReady if the bucket has done all that it was asked for. With the quit flag it throws
    // as soon as it can, and deletes nothing.
    virtual void run();

    // Whether revisions were left as they are because of the database.
    bool awaitsDatabase() const;
    // Whether it says something else of them now, which is told once. Waits for the database; any
    // thread may call.
    bool isMorePublished();

    // See RevisionStatuses. Any thread may call.
    void expectMore() { m_statuses.expectMore(); }
    std::optional<gpb_https_filesets::RevisionMetadataList>
    revisionMetadata(const gpb_https_filesets::RevisionMetadataRequest& request,
                     size_t maxBytes) const
    {
        return m_statuses.revisionMetadata(request, maxBytes);
    }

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

    const std::unique_ptr<AbstractS3Client> m_client;
    const std::function<PublishedVersions()> m_readPublished;
    RevisionStatuses m_statuses;
    std::map<quint32, RevisionMemory> m_memory; // by revision
    mutable std::mutex m_awaitedMutex;
    // What the database said of the revisions that were left as they are; nothing if it couldn't be
    // asked.
    std::optional<PublishedVersions> m_awaited;
};
