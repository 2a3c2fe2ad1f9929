/*
 * Keeps what devices are told about each revision: its version, its status and the presigned
 * addresses of its objects. An entry is usually queued by markQueued(), filled by
 * updateRevisionMetadata() once the objects are in the bucket, and removed by keepOnly(). A timer
 * renews the addresses in between. One mutex guards the maps and the counters, and is released
 * while addresses are signed, so any code that takes it again must look its entry up anew.
 */
#include "ztxfilesets/revision_statuses.h"

#include "runtime/log.h"

#include <QTimerEvent>

using gpb_https_filesets::RevisionMetadata;

// The timer runs in the event loop of this object's thread. The client is kept by reference and
// must live longer.
RevisionStatuses::RevisionStatuses(AbstractS3Client& client,
                                   std::chrono::milliseconds renewalPeriod)
    : m_client(client), m_renewalTimer(startTimer(renewalPeriod, Qt::CoarseTimer))
{}

std::optional<gpb_https_filesets::RevisionMetadataList>
RevisionStatuses::revisionMetadata(const gpb_https_filesets::RevisionMetadataRequest& request,
                                   size_t maxBytes) const
{
    gpb_https_filesets::RevisionMetadataList answer;
    size_t bytes = 0;
    const std::lock_guard lock(m_mutex);
    for (const auto& item : request.items()) {
        RevisionMetadata& entry = *answer.add_items();
        const auto known = m_revisions.find(item.revision_id());
        // 0 stands in for an unknown revision. The condition below asks for `known` too, so a
        // request for version 0 doesn't match by accident.
        const quint32 version = known == m_revisions.end() ? 0 : known->second.fileset_version();
        if (known != m_revisions.end() && version == item.version()) {
            entry = known->second;
        } else {
            const auto next = m_nextVersions.find(item.revision_id());
            const bool isNext = next != m_nextVersions.end() && next->second == item.version();
            // A version is expected when it was announced by name, or when some update hasn't been
            // read yet and may bring it. With version 4 known and update 3 still unread, a request
            // for 5 gets Queued and one for 3 gets NotFound.
            const bool isExpected = isNext || m_updatesRead < m_updates;
            const bool isNewer = known == m_revisions.end() || version < item.version();
            entry.set_status(isExpected && isNewer ? gpb_https_filesets::Queued
                                                   : gpb_https_filesets::NotFound);
            entry.set_revision_id(item.revision_id());
            entry.set_fileset_version(item.version());
        }
        // Counted after each item, so a request that is too long stops early. The answer is given
        // in full or not at all.
        bytes += entry.ByteSizeLong() + 2; // with its tag and its length, at least
        if (bytes > maxBytes)
            return std::nullopt;
    }
    return answer;
}

void RevisionStatuses::expectMore()
{
    const std::lock_guard lock(m_mutex);
    ++m_updates;
}

int RevisionStatuses::expectedUpdates() const
{
    const std::lock_guard lock(m_mutex);
    return m_updates;
}

// Takes a number instead of catching up by itself, so that an update announced during the reading
// stays open: if 3 were expected at the start and a fourth came since, haveRead(3) leaves 3 < 4.
void RevisionStatuses::haveRead(int updates)
{
    const std::lock_guard lock(m_mutex);
    m_updatesRead = updates;
}

void RevisionStatuses::expectVersion(quint32 revisionId, quint32 version)
{
    const std::lock_guard lock(m_mutex);
    m_nextVersions[revisionId] = version;
}

bool RevisionStatuses::isServed(quint32 revisionId, quint32 version) const
{
    const std::lock_guard lock(m_mutex);
    const auto known = m_revisions.find(revisionId);
    return known != m_revisions.end() && known->second.fileset_version() == version &&
           known->second.status() == gpb_https_filesets::Success;
}

// The addresses of the version before stay in the entry, where updateRevisionMetadata() finds
// those that it can keep.
void RevisionStatuses::markQueued(quint32 revisionId, quint32 version)
{
    const std::lock_guard lock(m_mutex);
    RevisionMetadata& entry = m_revisions[revisionId];
    entry.set_status(gpb_https_filesets::Queued);
    entry.set_revision_id(revisionId);
    entry.set_fileset_version(version);
}

void RevisionStatuses::updateRevisionMetadata(const BucketKeys& used, BucketKeys& written)
{
    // `used` mustn't be empty. Its first key is never data, which sorts last, and container and
    // index both have the version as their number.
    const BucketKey& container = *used.begin();
    RevisionMetadata old;
    {
        // Works on a copy, so that the lock isn't held while addresses are signed. For a new
        // revision the copy is empty.
        const std::lock_guard lock(m_mutex);
        if (const auto known = m_revisions.find(container.revisionId); known != m_revisions.end())
            old = known->second;
    }
    RevisionMetadata entry;
    entry.set_revision_id(container.revisionId);
    entry.set_fileset_version(container.number);
    for (const BucketKey& key : used) {
        // An address that devices have stays the same, for the caches between them and the bucket,
        // which would go on giving the old content of an object that has been replaced.
        const bool isWritten = written.erase(key) > 0;
        // Keeps an address only if the object wasn't rewritten, the address is for this very
        // object, and it isn't due for renewal. With a new version the container has another key,
        // so its old address fails the second test.
        const auto keptOrNew = [&](const std::string& url) {
            return !isWritten && objectKeyOfUrl(url) == key.text() &&
                           !m_client.needsPresignedUrlRenewal(url)
                       ? url
                       : m_client.generatePresignedUrl(key.text());
        };
        // For data the addresses go by suffix. Looking up an unknown suffix adds an empty address
        // to `old`, which is only a local copy.
        if (key.kind == BucketKey::Container)
            entry.set_fileset_container_url(keptOrNew(old.fileset_container_url()));
        else if (key.kind == BucketKey::Index)
            entry.set_index_url(keptOrNew(old.index_url()));
        else
            (*entry.mutable_data_url())[key.number] =
                keptOrNew((*old.mutable_data_url())[key.number]);
    }
    // An index is of use only with data and data only with an index. A revision without data has
    // neither, and is complete as well.
    entry.set_status(entry.index_url().empty() == entry.data_url().empty()
                         ? gpb_https_filesets::Success
                         : gpb_https_filesets::Queued);
    // The entry is replaced as a whole, so a device gets the old one or the new one and never a
    // mixture.
    const std::lock_guard lock(m_mutex);
    m_revisions[container.revisionId] = std::move(entry);
}

void RevisionStatuses::keepOnly(const std::set<quint32>& revisions, const std::set<quint32>& failed)
{
    const std::lock_guard lock(m_mutex);
    const auto isGone = [&](const auto& entry) { return !revisions.contains(entry.first); };
    std::erase_if(m_revisions, isGone);
    std::erase_if(m_nextVersions, isGone);
    // Only queued entries lose their addresses, and get new ones from the next update. A revision
    // that is being served stays as it is, and one that was just removed isn't found.
    for (const quint32 id : failed) {
        const auto entry = m_revisions.find(id);
        if (entry != m_revisions.end() && entry->second.status() == gpb_https_filesets::Queued) {
            entry->second.clear_fileset_container_url();
            entry->second.clear_index_url();
            entry->second.clear_data_url();
        }
    }
}

size_t RevisionStatuses::count() const
{
    const std::lock_guard lock(m_mutex);
    return m_revisions.size();
}

void RevisionStatuses::timerEvent(QTimerEvent* event)
{
    if (event->timerId() == m_renewalTimer)
        refreshPresignedUrls();
}

// Most become due at once, and signing those of a large store takes many seconds: devices are
// answered meanwhile, and the sync may write or remove an entry.
void RevisionStatuses::refreshPresignedUrls()
try {
    const auto forEachUrl = [](RevisionMetadata& entry, const auto& visit) {
        visit(*entry.mutable_fileset_container_url());
        visit(*entry.mutable_index_url());
        for (auto& [suffix, url] : *entry.mutable_data_url())
            visit(url);
    };
    // The ids are copied because the map may change whenever the lock is open, which could make an
    // iterator invalid.
    std::vector<quint32> ids;
    std::unique_lock lock(m_mutex);
    for (const auto& [id, entry] : m_revisions)
        ids.push_back(id);
    for (const quint32 id : ids) {
        const auto known = m_revisions.find(id);
        if (known == m_revisions.end())
            continue;
        RevisionMetadata copy = known->second;
        lock.unlock();
        // Each address starts as its own replacement and is renewed in place, so one that isn't
        // due maps to itself.
        std::unordered_map<std::string, std::string> renewed; // by the address before
        forEachUrl(copy, [&](const std::string& url) {
            m_client.refreshPresignedUrl(renewed.emplace(url, url).first->second);
        });
        lock.lock();
        // The entry may have been replaced or removed during the signing. Only an address equal to
        // one from before is exchanged, so one that updateRevisionMetadata() has just written
        // isn't overwritten by an older one.
        if (const auto entry = m_revisions.find(id); entry != m_revisions.end())
            forEachUrl(entry->second, [&](std::string& url) {
                if (const auto next = renewed.find(url); next != renewed.end())
                    url = next->second;
            });
    }
} catch (const std::exception& error) {
    // Nothing may be thrown into the event loop. Entries that were finished keep their new
    // addresses, and the rest wait for the next timer event.
    logMessage(kLogFatal, "Failed in %1: %2", "refreshPresignedUrls", error.what());
}
