// What devices are told of each revision: Success with the addresses of all its objects, Queued
// while one of them is still to come, or NotFound.
//
// The sync says what it finds; what it said last of a revision holds until it says something else.
// Lives on the main thread, where it renews the addresses before they end. Any thread may call.
#pragma once

#include "ztxfilesets/object_keys.h"
#include "ztxfilesets/s3_client.h"

#include <QObject>

#include <mutex>

#include "zephtor/zt_gpb/HttpsFilesets.pb.h"

class RevisionStatuses : public QObject {
public:
    RevisionStatuses(AbstractS3Client& client, std::chrono::milliseconds renewalPeriod);

    // An entry for each item, in their order; nothing when they would take more than `maxBytes`.
    // What isn't known yet is Queued until a sync has read the store: at first, and whenever more
    // is expected.
    std::optional<gpb_https_filesets::RevisionMetadataList>
    revisionMetadata(const gpb_https_filesets::RevisionMetadataRequest& request,
                     size_t maxBytes) const;

    // Says that more may have been published. The sync that runs has read the store, and may take
    // hours yet.
    void expectMore();
    // A sync asks how often that was said before it reads the store, and gives the number back once
    // it has.
    int expectedUpdates() const;
    void haveRead(int updates);
    // The store has this version, and it isn't published yet. When it is, devices ask for it before
    // the next sync.
    void expectVersion(quint32 revisionId, quint32 version);

    bool isServed(quint32 revisionId, quint32 version) const;
    void markQueued(quint32 revisionId, quint32 version);
    // `used` are all objects of one version, its container among them. What is in `written` may
    // have new content since it got its address, and is removed there.
    void updateRevisionMetadata(const BucketKeys& used, BucketKeys& written);
    // Before objects are deleted: forgets all revisions but these, and the addresses of those that
    // `failed` and are Queued.
    void keepOnly(const std::set<quint32>& revisions, const std::set<quint32>& failed);
    size_t count() const;

protected:
    void timerEvent(QTimerEvent* event) override;

private:
    void refreshPresignedUrls();

    AbstractS3Client& m_client;
    const int m_renewalTimer;
    mutable std::mutex m_mutex; // guards what follows; never held during a request to the bucket
    std::unordered_map<quint32, gpb_https_filesets::RevisionMetadata> m_revisions;
    std::unordered_map<quint32, quint32> m_nextVersions; // see expectVersion()
    int m_updates = 1;                                   // of the store; the start counts as one
    int m_updatesRead = 0;                               // by a sync
};
