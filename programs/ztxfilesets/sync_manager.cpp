#include "ztxfilesets/sync_manager.h"

#include "messaging/message.h"
#include "runtime/log.h"

#include <QTimerEvent>

namespace fs = std::filesystem;
using gpb_https_filesets::RevisionMetadata;

namespace {

constexpr int kLastAttempt = 3;

struct Listing {
    explicit Listing(const std::vector<std::string>& keys)
    {
        for (const std::string& text : keys) {
            if (const std::optional<BucketKey> key = parseObjectKey(text))
                objects[key->revisionId].insert(*key);
            else
                foreign.push_back(text);
        }
    }

    std::map<quint32, BucketKeys> objects; // by revision
    std::vector<std::string> foreign;
};

void ensureIndexFolder()
{
    fs::create_directory(indexFolder());
}

// The highest container, the index of its version, and all data. Nothing without a container.
BucketKeys newestVersionIn(BucketKeys objects)
{
    std::optional<quint32> version;
    for (const BucketKey& key : objects) {
        if (key.kind == BucketKey::Container)
            version = key.number;
    }
    std::erase_if(objects, [&](const BucketKey& key) {
        return !version || (key.kind != BucketKey::Data && key.number != version);
    });
    return objects;
}

} // namespace

struct SyncManager::Run {
    Listing bucket;
    bool isStoreListed = false;
    int errors = 0;
    BucketKeys claimed = {};
    std::set<quint32> inStore = {};
    std::set<quint32> untouched = {}; // revisions of which all stays, since nobody knows better
    std::set<quint32> failed = {};

    bool keeps(const BucketKey& key) const
    {
        return claimed.contains(key) || untouched.contains(key.revisionId);
    }
};

SyncManager::SyncManager() : SyncManager(std::make_unique<S3Client>(S3Settings::fromEnvironment()))
{}

SyncManager::SyncManager(std::unique_ptr<AbstractS3Client> client,
                         std::chrono::milliseconds renewalPeriod)
    : m_client(std::move(client)), m_renewalTimer(startTimer(renewalPeriod, Qt::CoarseTimer))
{
    ensureIndexFolder();
    logMessage(kLogInfo, "Configuration initialization successful.");
}

void SyncManager::loadRevisions()
{
    const Listing bucket(m_client->listObjects());
    for (const std::string& key : bucket.foreign)
        logMessage(kLogDebug, "Invalid extension found in bucket for file: %1", key);
    learnFromBucket(bucket.objects);
    const std::lock_guard lock(m_mutex);
    logMessage(kLogInfo, "SyncManager::%1: loaded %2 revisions.", __func__, m_revisions.size());
}

void SyncManager::run()
{
    logMessage(kLogInfo, "[%1] Start", __func__);
    ensureIndexFolder();
    m_client->abortMultipartUploads();
    logMessage(kLogInfo, "Abort ongoing multipart uploads - done.");
    Run run{Listing(m_client->listObjects())};
    logMessage(kLogInfo, "List bucket objects - done.");
    if (!m_isLoaded)
        learnFromBucket(run.bucket.objects);

    logMessage(kLogInfo, "Identify new/changed filesets and set QUEUED status");
    const std::vector<ContainerInfo> containers = readContainers(run);
    logMessage(kLogInfo, "Read and parse all available fileset containers.");
    for (const ContainerInfo& container : containers)
        mirror(container, run);

    throwIfGoingDown();
    // A store that couldn't be listed isn't an empty one.
    if (run.isStoreListed) {
        cleanBucket(run);
        cleanIndexFolder(run);
    }
    if (run.errors > 0)
        throw std::runtime_error(
            fillText("The sync had %1 errors (see above).", run.errors).toStdString());
    logMessage(kLogInfo, "All fileset containers processed successfully.");
}

std::vector<ContainerInfo> SyncManager::readContainers(Run& run)
{
    std::vector<ContainerInfo> containers;
    for (const auto& [id, path] : scanFilesetFolders(&run.isStoreListed)) {
        throwIfGoingDown();
        run.inStore.insert(id);
        try {
            FilesetContainerDescriptor descriptor{id, path};
            ContainerInfo& container =
                containers.emplace_back(readFilesetContainerFiles(descriptor));
            for (FilesetContainerFileEntry& file : container.entries)
                file.name.clear(); // those of a whole store would be most of the memory
            if (!run.bucket.objects[id].contains(containerObjectKey(container)))
                markQueued(container);
        } catch (const std::exception& error) {
            ++run.errors;
            run.untouched.insert(id);
            logMessage(kLogWarn, "Failed to read Fileset Container for revision id %1 - %2: %3", id,
                       path, error.what());
        }
    }
    if (!run.isStoreListed)
        ++run.errors;
    return containers;
}

void SyncManager::mirror(const ContainerInfo& container, Run& run)
{
    const quint32 id = container.revisionId;
    for (int attempt = 0; attempt <= kLastAttempt; ++attempt) {
        throwIfGoingDown();
        try {
            return processContainerInfo(container, run, attempt);
        } catch (const std::exception& error) {
            throwIfGoingDown();
            if (attempt < kLastAttempt)
                logMessage(kLogInfo, "Upload of revision %1 failed %2, retries left %3", id,
                           error.what(), kLastAttempt - attempt);
            else
                logMessage(kLogWarn, "Failed to upload fileset id %1: %2", id, error.what());
        }
    }
    ++run.errors;
    run.failed.insert(id);
    // What has arrived of this version stays. Only its index could tell which data is of no use.
    const BucketKeys& present = run.bucket.objects[id];
    if (!present.contains(indexObjectKey(container)))
        return;
    run.claimed.insert({containerObjectKey(container), indexObjectKey(container)});
    run.claimed.insert(present.lower_bound({BucketKey::Data, id, 0}), present.end());
}

void SyncManager::processContainerInfo(const ContainerInfo& container, Run& run, int attempt)
{
    const quint32 id = container.revisionId;
    logMessage(kLogInfo, "[%1] Start. Fileset revision id: %2", __func__, id);
    if (const std::optional<BucketKeys> used =
            checkFiles(container, run.bucket.objects[id], m_written, *m_client, attempt,
                       [&] { markQueued(container); })) {
        updateRevisionMetadata(*used);
        run.claimed.insert(used->begin(), used->end());
    } else {
        run.untouched.insert(id);
    }
    logMessage(kLogInfo, "[%1] End, fileset revision id: %2", __func__, id);
}

void SyncManager::cleanBucket(const Run& run)
{
    logMessage(kLogInfo, "Cleanup of S3 bucket");
    BucketKeys unused;
    for (const auto& [id, objects] : run.bucket.objects) {
        std::ranges::copy_if(objects, std::inserter(unused, unused.end()),
                             [&](const BucketKey& key) { return !run.keeps(key); });
    }
    {
        // First, so that nobody is sent to an object that is gone.
        const std::lock_guard lock(m_mutex);
        std::erase_if(m_revisions,
                      [&](const auto& entry) { return !run.inStore.contains(entry.first); });
        for (const quint32 id : run.failed) {
            const auto entry = m_revisions.find(id);
            if (entry != m_revisions.end() &&
                entry->second.status() == gpb_https_filesets::Queued) {
                entry->second.clear_fileset_container_url();
                entry->second.clear_index_url();
                entry->second.clear_data_url();
            }
        }
    }

    std::vector<std::string> keys;
    for (const BucketKey& key : unused)
        keys.push_back(key.text());
    keys.insert(keys.end(), run.bucket.foreign.begin(), run.bucket.foreign.end());
    if (keys.empty())
        return;
    QStringList names;
    for (const std::string& key : keys)
        names.append(msg::deleteControlCodes(QString::fromStdString(key)));
    logMessage(kLogInfo, "S3 SyncManager removing files: %1", names.join(QLatin1String(", ")));
    m_client->deleteObjects(keys);
}

void SyncManager::cleanIndexFolder(Run& run)
try {
    logMessage(kLogInfo, "Local cleanup: index files");
    for (const fs::directory_entry& file : fs::directory_iterator(indexFolder())) {
        // The copy of a revision that failed may be the reason.
        const std::optional<BucketKey> key = parseObjectKey(file.path().filename());
        if (!key || key->kind != BucketKey::Index || !run.keeps(*key) ||
            run.failed.contains(key->revisionId))
            fs::remove(file.path());
    }
} catch (const std::exception& error) {
    ++run.errors;
    logMessage(kLogWarn, "Failed pruning Fileset S3 Index files: %1", error.what());
}

void SyncManager::learnFromBucket(const std::map<quint32, BucketKeys>& objects)
{
    for (const auto& [id, keys] : objects) {
        if (const BucketKeys used = newestVersionIn(keys); !used.empty())
            updateRevisionMetadata(used);
    }
    m_isLoaded = true;
}

void SyncManager::markQueued(const ContainerInfo& container)
{
    const std::lock_guard lock(m_mutex);
    RevisionMetadata& entry = m_revisions[container.revisionId];
    entry.set_status(gpb_https_filesets::Queued);
    entry.set_revision_id(container.revisionId);
    entry.set_fileset_version(container.version);
}

// `used` are all objects of one version, its container among them.
void SyncManager::updateRevisionMetadata(const BucketKeys& used)
{
    const BucketKey& container = *used.begin();
    RevisionMetadata old;
    {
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
        const bool isWritten = m_written.erase(key) > 0;
        const auto keptOrNew = [&](const std::string& url) {
            return !isWritten && objectKeyOfUrl(url) == key.text() &&
                           !m_client->needsPresignedUrlRenewal(url)
                       ? url
                       : m_client->generatePresignedUrl(key.text());
        };
        if (key.kind == BucketKey::Container)
            entry.set_fileset_container_url(keptOrNew(old.fileset_container_url()));
        else if (key.kind == BucketKey::Index)
            entry.set_index_url(keptOrNew(old.index_url()));
        else
            (*entry.mutable_data_url())[key.number] =
                keptOrNew((*old.mutable_data_url())[key.number]);
    }
    entry.set_status(entry.index_url().empty() == entry.data_url().empty()
                         ? gpb_https_filesets::Success
                         : gpb_https_filesets::Queued);
    const std::lock_guard lock(m_mutex);
    m_revisions[container.revisionId] = std::move(entry);
}

std::optional<gpb_https_filesets::RevisionMetadataList>
SyncManager::revisionMetadata(const gpb_https_filesets::RevisionMetadataRequest& request,
                              size_t maxBytes) const
{
    gpb_https_filesets::RevisionMetadataList answer;
    size_t bytes = 0;
    const std::lock_guard lock(m_mutex);
    for (const auto& item : request.items()) {
        RevisionMetadata& entry = *answer.add_items();
        const auto known = m_revisions.find(item.revision_id());
        if (known != m_revisions.end() && known->second.fileset_version() == item.version()) {
            entry = known->second;
        } else {
            entry.set_status(gpb_https_filesets::NotFound);
            entry.set_revision_id(item.revision_id());
            entry.set_fileset_version(item.version());
        }
        bytes += entry.ByteSizeLong() + 2; // with its tag and its length, at least
        if (bytes > maxBytes)
            return std::nullopt;
    }
    return answer;
}

void SyncManager::timerEvent(QTimerEvent* event)
{
    if (event->timerId() == m_renewalTimer)
        refreshPresignedUrls();
}

void SyncManager::refreshPresignedUrls()
try {
    const std::lock_guard lock(m_mutex);
    for (auto& [id, entry] : m_revisions) {
        m_client->refreshPresignedUrl(*entry.mutable_fileset_container_url());
        m_client->refreshPresignedUrl(*entry.mutable_index_url());
        for (auto& [suffix, url] : *entry.mutable_data_url())
            m_client->refreshPresignedUrl(url);
    }
} catch (const std::exception& error) {
    logMessage(kLogFatal, "Failed in %1: %2", "refreshPresignedUrls", error.what());
}
