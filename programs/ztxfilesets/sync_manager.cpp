#include "ztxfilesets/sync_manager.h"

#include "filesets/store/fileset_paths.h"
#include "messaging/message.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/query.h"
#include "runtime/log.h"
#include "runtime/paths.h"

#include <QFile>
#include <QScopeGuard>
#include <QThreadPool>

#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {

constexpr int kLastAttempt = 3;
constexpr int kComparisons = 8; // at a time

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

// A slip in the bucket's name would cost somebody else all that he has.
void requireOwnBucket(const Listing& bucket)
{
    if (bucket.objects.empty() && !bucket.foreign.empty())
        throw std::runtime_error(
            fillText(
                "The bucket that S3_BUCKET_NAME names holds %1 objects, such as \"%2\", and no "
                "fileset: it seems to be somebody else's, and stays as it is. Name another "
                "one, or empty it",
                bucket.foreign.size(),
                msg::deleteControlCodes(QString::fromStdString(bucket.foreign.front())))
                .toStdString());
}

// The version that devices are told to have. A revision without a row was deleted since the last
// model update, and devices keep it until the next one: so does the bucket.
std::optional<quint32> publishedVersion(quint32 id, const PublishedVersions& published,
                                        const BucketKeys& objects)
{
    if (const auto row = published.find(id); row != published.end())
        return row->second;
    std::optional<quint32> newest;
    for (const BucketKey& key : objects) {
        if (key.kind == BucketKey::Container)
            newest = key.number;
    }
    return newest;
}

quint64 sizeOfContents(const ContainerInfo& container)
{
    quint64 size = 0;
    for (const FilesetContainerFileEntry& file : container.entries)
        size += file.dataForkSize + file.resourceForkSize;
    return size;
}

void ensureIndexFolder()
{
    fs::create_directory(indexFolder());
}

// Those of an earlier process may belong to what the bucket has held then.
void forgetIndexes()
{
    std::error_code ignored;
    for (const fs::directory_entry& file : fs::directory_iterator(indexFolder(), ignored))
        fs::remove(file.path(), ignored);
}

PublishedVersions readPublishedVersions()
{
    const auto closeDatabase = qScopeGuard([] { ZT::DatabaseMgr::releaseThreadConnection(); });
    ZT::DatabaseQuery rows(ZT::DatabaseMgr::getConnection(),
                           "SELECT id, version FROM admin.fileset_revision");
    PublishedVersions versions;
    while (rows.next())
        versions[rows.valueUInt(0)] = rows.valueUInt(1);
    return versions;
}

} // namespace

struct SyncManager::Run {
    Listing bucket;
    bool isStoreListed = false;
    int errors = 0;
    int unready = 0; // what the store has lost or damaged
    BucketKeys claimed = {};
    std::set<quint32> inStore = {};
    std::set<quint32> untouched = {}; // revisions of which all stays
    std::set<quint32> failed = {};

    bool keeps(const BucketKey& key) const
    {
        return claimed.contains(key) || untouched.contains(key.revisionId);
    }
};

quint64 stampOfStore()
{
    quint64 stamp = 0;
    if (!QFile::exists(filesetsFolderPath(serverPaths().dataFolder)))
        return stamp;
    // The folder's own date would tell only of files that were made, renamed or removed.
    for (const auto& [id, path] : scanFilesetFolders()) {
        struct stat status = {};
        stat(QFile::encodeName(path), &status);
        stamp += qHashMulti(0, id, status.st_ino, status.st_size, status.st_mtim.tv_sec,
                            status.st_mtim.tv_nsec);
    }
    return stamp;
}

SyncManager::SyncManager()
    : SyncManager(std::make_unique<S3Client>(S3Settings::fromEnvironment()), readPublishedVersions)
{}

SyncManager::SyncManager(std::unique_ptr<AbstractS3Client> client,
                         std::function<PublishedVersions()> readPublished,
                         std::chrono::milliseconds renewalPeriod)
    : m_client(std::move(client)), m_readPublished(std::move(readPublished)),
      m_statuses(*m_client, renewalPeriod)
{
    ensureIndexFolder();
    forgetIndexes();
    logMessage(kLogInfo, "Configuration initialization successful.");
}

void SyncManager::loadRevisions()
{
    const PublishedVersions published = askDatabase();
    Run run{Listing(m_client->listObjects())};
    for (const std::string& key : run.bucket.foreign)
        logMessage(kLogDebug, "Invalid extension found in bucket for file: %1", key);
    if (!run.bucket.objects.empty()) // before the first model update there is no store either
        recogniseContainers(readContainers(run, published), run);
    logMessage(kLogInfo, "SyncManager::%1: loaded %2 revisions.", __func__, m_statuses.count());
}

void SyncManager::run()
{
    logMessage(kLogInfo, "[%1] Start", __func__);
    ensureIndexFolder();
    const int updates = m_statuses.expectedUpdates(); // what comes later may not be read
    const quint64 stamp = stampOfStore();
    const PublishedVersions published = askDatabase(); // before the store is read
    Run run{Listing(m_client->listObjects())};
    logMessage(kLogInfo, "List bucket objects - done.");
    requireOwnBucket(run.bucket);
    m_client->abortMultipartUploads();
    logMessage(kLogInfo, "Abort ongoing multipart uploads - done.");

    logMessage(kLogInfo, "Identify new/changed filesets and set QUEUED status");
    std::vector<ContainerInfo> containers = readContainers(run, published);
    if (run.isStoreListed)
        m_statuses.haveRead(updates);
    logMessage(kLogInfo, "Read and parse all available fileset containers.");
    containers = recogniseContainers(std::move(containers), run);
    // The largest can take hours, and devices wait for whatever comes after it.
    std::ranges::sort(containers, {}, sizeOfContents);
    for (const ContainerInfo& container : containers)
        mirror(container, run);

    throwIfGoingDown();
    // A store that couldn't be listed isn't an empty one.
    if (run.isStoreListed) {
        cleanBucket(run);
        cleanIndexFolder(run);
    }
    // What a model update has replaced meanwhile, the next sync will find.
    const int unready = stamp == stampOfStore() ? run.unready : 0;
    if (run.errors + unready > 0) {
        const std::string text =
            fillText("The sync had %1 errors (see above).", run.errors + unready).toStdString();
        if (run.errors == 0)
            throw StoreNotReady(text);
        throw std::runtime_error(text);
    }
    logMessage(kLogInfo, "All fileset containers processed successfully.");
}

PublishedVersions SyncManager::askDatabase()
try {
    {
        const std::lock_guard lock(m_awaitedMutex);
        m_awaited.reset();
    }
    PublishedVersions published = m_readPublished();
    const std::lock_guard lock(m_awaitedMutex);
    m_awaited.emplace();
    return published;
} catch (const std::exception& error) {
    throw StoreNotReady(std::string("The database doesn't tell what is published: ") +
                        error.what());
}

bool SyncManager::awaitsDatabase() const
{
    const std::lock_guard lock(m_awaitedMutex);
    return !m_awaited || !m_awaited->empty();
}

bool SyncManager::isMorePublished()
{
    const PublishedVersions published = m_readPublished();
    const std::lock_guard lock(m_awaitedMutex);
    const auto hasChanged = [&](const auto& awaited) {
        const auto row = published.find(awaited.first);
        return row == published.end() || row->second != awaited.second;
    };
    if (m_awaited && std::ranges::none_of(*m_awaited, hasChanged))
        return false;
    m_awaited.emplace();
    return true;
}

// Those that are published. Of the others, what the bucket has is kept and given out.
std::vector<ContainerInfo> SyncManager::readContainers(Run& run, const PublishedVersions& published)
{
    std::unordered_map<quint32, QString> paths = scanFilesetFolders(&run.isStoreListed);
    if (!run.isStoreListed)
        ++run.unready;
    // A container that the store has lost is still wanted by devices.
    for (const auto& [id, version] : published) {
        const auto objects = run.bucket.objects.find(id);
        if (objects != run.bucket.objects.end() &&
            objects->second.contains({BucketKey::Container, id, version}))
            paths.try_emplace(id);
    }

    std::vector<ContainerInfo> containers;
    for (const auto& [id, path] : paths) {
        throwIfGoingDown();
        run.inStore.insert(id);
        const std::optional<quint32> version =
            publishedVersion(id, published, run.bucket.objects[id]);
        try {
            if (!path.isEmpty()) {
                ContainerInfo container = readContainer(id, path);
                if (version.value_or(container.version) == container.version) {
                    // One that was written anew may hold the same files: the comparison tells.
                    if (!m_statuses.isServed(id, container.version))
                        m_statuses.markQueued(id, container.version);
                    containers.push_back(std::move(container));
                    continue;
                }
                logMessage(kLogInfo,
                           "Revision %1 is left as it is: the store has version %2, and published "
                           "is %3",
                           id, container.version, *version);
                m_statuses.expectVersion(id, container.version);
                // Without a row the database has nothing more to tell of it.
                if (published.contains(id)) {
                    const std::lock_guard lock(m_awaitedMutex);
                    m_awaited->emplace(id, *version);
                }
            }
        } catch (const std::exception& error) {
            ++run.unready;
            logMessage(kLogWarn, "Failed to read Fileset Container for revision id %1 - %2: %3", id,
                       path, error.what());
        }
        leaveAsItIs(id, version, run);
    }
    return containers;
}

void SyncManager::leaveAsItIs(quint32 id, std::optional<quint32> version, Run& run)
{
    run.untouched.insert(id);
    if (!version || m_statuses.isServed(id, *version))
        return;
    m_statuses.markQueued(id, *version);
    try {
        RevisionMemory& memory = m_memory[id];
        if (const std::optional<BucketKeys> objects =
                findInBucket(id, *version, run.bucket.objects[id], memory, *m_client))
            m_statuses.updateRevisionMetadata(*objects, memory.written);
    } catch (const std::exception& error) {
        logMessage(kLogWarn, "Cannot find version %1 of revision %2 in the bucket: %3", *version,
                   id, error.what());
    }
}

// After a start nobody knows what the bucket's containers hold: fetching them one after the other
// would take minutes. Returns those that aren't whole, or were known before.
std::vector<ContainerInfo> SyncManager::recogniseContainers(std::vector<ContainerInfo> containers,
                                                            Run& run)
{
    std::vector<std::optional<BucketKeys>> objects(containers.size());
    const auto recognise = [&](size_t i, BucketKeys& present, RevisionMemory& memory) {
        try {
            throwIfGoingDown();
            std::optional<BucketKeys> used =
                checkFiles(containers[i], present, memory, *m_client, 0, [&](bool isUsable) {
                    if (!isUsable)
                        m_statuses.markQueued(containers[i].revisionId, containers[i].version);
                    return false;
                });
            if (used)
                m_statuses.updateRevisionMetadata(*used, memory.written);
            objects[i] = std::move(used);
        } catch (const std::exception& error) {
            // A restored database may have given other files to this version.
            m_statuses.markQueued(containers[i].revisionId, containers[i].version);
            logMessage(kLogInfo, "Cannot compare revision %1 with the bucket: %2",
                       containers[i].revisionId, error.what());
        }
    };
    {
        QThreadPool threads;
        threads.setMaxThreadCount(kComparisons);
        for (size_t i = 0; i < containers.size(); ++i) {
            BucketKeys& present = run.bucket.objects[containers[i].revisionId];
            RevisionMemory& memory = m_memory[containers[i].revisionId];
            if (memory.mirrored != containers[i].digest &&
                present.contains(containerObjectKey(containers[i])))
                threads.start([&, i] { recognise(i, present, memory); });
        }
    }
    throwIfGoingDown();
    std::vector<ContainerInfo> rest;
    for (size_t i = 0; i < containers.size(); ++i) {
        if (objects[i]) {
            run.claimed.insert(objects[i]->begin(), objects[i]->end());
        } else {
            rest.push_back(std::move(containers[i]));
        }
    }
    return rest;
}

void SyncManager::mirror(const ContainerInfo& container, Run& run)
{
    const quint32 id = container.revisionId;
    RevisionMemory& memory = m_memory[id];
    memory.hasSent = false;
    for (int attempt = 0; attempt <= kLastAttempt; ++attempt) {
        throwIfGoingDown();
        try {
            processContainerInfo(container, run, attempt);
            memory.hasFailed = false;
            return;
        } catch (const StoreNotReady& error) {
            logMessage(kLogWarn, "Revision %1 stays queued: %2", id, error.what());
            ++run.unready;
            run.untouched.insert(id);
            return;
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
    // The old data spares the next sync most of the upload. Only if that is refused as well, the
    // new data may need the room.
    if (!std::exchange(memory.hasFailed, memory.hasSent) || !memory.hasSent) {
        run.untouched.insert(id);
        return;
    }
    // What has arrived of this version stays. Only its index could tell which data is of no use.
    const BucketKeys& present = run.bucket.objects[id];
    run.claimed.insert({containerObjectKey(container), indexObjectKey(container)});
    if (present.contains(indexObjectKey(container)))
        run.claimed.insert(present.lower_bound({BucketKey::Data, id, 0}), present.end());
}

void SyncManager::processContainerInfo(const ContainerInfo& container, Run& run, int attempt)
{
    const quint32 id = container.revisionId;
    logMessage(kLogInfo, "[%1] Start. Fileset revision id: %2", __func__, id);
    const std::optional<BucketKeys> used = checkFiles(
        container, run.bucket.objects[id], m_memory[id], *m_client, attempt, [&](bool isUsable) {
            if (!isUsable)
                m_statuses.markQueued(id, container.version);
            return true;
        });
    m_statuses.updateRevisionMetadata(*used, m_memory[id].written);
    run.claimed.insert(used->begin(), used->end());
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
    // First, so that nobody is sent to an object that is gone.
    m_statuses.keepOnly(run.inStore, run.failed);
    std::erase_if(m_memory, [&](const auto& entry) { return !run.inStore.contains(entry.first); });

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
