/*
 * Brings one fileset revision in the bucket into line with the store: finds out what is there
 * already and uploads the rest. checkFiles() makes a RevisionMirror for a single call. Its run()
 * asks wholeIndex() whether container, index and data belong together, and if not goes through
 * uploadFiles() and then uploadContainer(). makePlan() decides whether a delta will do or all
 * files are packed anew. The set of present objects and the RevisionMemory belong to the caller
 * and change with each step, so a later call can go on from where a failed one stopped.
 */
#include "ztxfilesets/revision_objects.h"

#include "filesets/packing/zstd_compressor.h"
#include "filesets/packing/zstd_extractor.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/store_files.h"
#include "runtime/host/files.h"
#include "runtime/log.h"
#include "runtime/paths.h"

#include <QCryptographicHash>

#include <unordered_set>

namespace fs = std::filesystem;
using gpb_https_filesets::DataIndexEntry;
using gpb_https_filesets::Index;

namespace {

using File = FilesetContainerFileEntry;
using Files = std::vector<const File*>;

// In the index folder, where the next sync removes what a crash leaves.
class ScratchFile {
public:
    // Only names the file, which its user creates. The ending keeps two scratch files of one key
    // apart: download() writes "<key>.compressed" while its caller holds "<key>.tmp".
    ScratchFile(const BucketKey& key, const char* ending)
        : path(indexFolder() / (key.text() + ending))
    {}
    // With a copy, the first of the two to go would remove the file under the other.
    ScratchFile(const ScratchFile&) = delete;
    ~ScratchFile()
    {
        // A destructor mustn't throw. A file that was never made, or that fetchIndex() or
        // uploadFiles() has renamed, is no error here.
        std::error_code ignored;
        fs::remove(path, ignored);
    }

    const fs::path path;
};

// Rewinds first, because the container's reader has moved the position, and leaves the file at its
// end.
QByteArray digestOf(QFile& file)
{
    QCryptographicHash hash(QCryptographicHash::Sha256);
    if (!file.isOpen() || !file.seek(0) || !hash.addData(&file))
        throw std::runtime_error("Cannot read " + file.fileName().toStdString());
    return hash.result();
}

// The compressed object is on disk only until it is unpacked. A failure can leave `path` half
// written, so the callers pass the path of a scratch file and not a final name.
void download(const AbstractS3Client& client, const BucketKey& key, const fs::path& path)
{
    const ScratchFile compressed(key, ".compressed");
    client.getObject(key.text(), compressed.path);
    ZstdExtractor(compressed.path).decompressRest(path);
}

// The digest is that of the unpacked container, so it can be compared with the digest of the one
// in the store. All is read before the copy is removed.
ContainerInfo fetchContainer(const AbstractS3Client& client, const BucketKey& key)
{
    const ScratchFile copy(key, ".tmp");
    download(client, key, copy.path);
    return readContainer(key.revisionId, QFile::decodeName(copy.path.c_str()));
}

// Gives nothing alike for a file that is missing, can't be parsed or has no entries. What it does
// give has at least one data object, which selectFilesToPack() needs.
std::optional<Index> readIndex(const fs::path& path)
{
    Index index;
    std::ifstream file(path, std::ios::binary);
    // An empty file, as a power failure leaves it, would read as a revision without data.
    if (!file || !index.ParseFromIstream(&file) || index.entries().empty())
        return std::nullopt;
    return index;
}

Index loadIndex(const fs::path& path)
{
    if (std::optional<Index> index = readIndex(path))
        return std::move(*index);
    throw std::runtime_error("Failed to load archive index from " + path.string());
}

// The stream buffers what it gets, so a full disk may show only at the flush. That is why the
// flush is checked as well as the serializing.
void saveIndex(const Index& index, const fs::path& path)
{
    std::ofstream file(path, std::ios::binary | std::ios::trunc);
    if (!index.SerializeToOstream(&file) || !file.flush())
        throw std::runtime_error("Failed to save archive index to " + path.string() +
                                 ". Please check your disk or the disk space available.");
}

std::uint64_t sizeOf(const Files& files)
{
    std::uint64_t size = 0;
    for (const File* file : files)
        size += file->dataForkSize + file->resourceForkSize;
    return size;
}

// As the index records it. An entry that selectFilesToPack() added for an empty file has only an
// id and counts as 0.
std::uint64_t compressedSizeOf(const DataIndexEntry& object)
{
    std::uint64_t size = 0;
    for (const auto& file : object.entries())
        size += file.compressed_data_size() + file.compressed_resource_size();
    return size;
}

// Where a checksum isn't known, the date has to tell.
bool hasSameContent(const File& a, const File& b)
{
    // One rule for both forks, by pointers to members. Sizes must match, and two empty forks are
    // the same whatever their dates. A checksum of 0 counts as unknown: with 500 bytes on both
    // sides and checksums 7 and 0 the dates decide, with 7 and 9 the forks differ.
    const auto isSame = [&](quint64 File::*size, quint32 File::*crc) {
        return a.*size == b.*size &&
               (a.*size == 0 ||
                (a.*crc != 0 && b.*crc != 0 ? a.*crc == b.*crc
                                            : a.modificationDate == b.modificationDate));
    };
    return isSame(&File::dataForkSize, &File::dataForkCrc) &&
           isSame(&File::resourceForkSize, &File::resourceForkCrc);
}

// Equal digests settle it at once. Otherwise ids, sizes, checksums and dates count, but not names,
// which readContainer() clears, nor the order of the list.
bool hasSameFiles(const ContainerInfo& a, const ContainerInfo& b)
{
    // Takes a copy, so the containers keep their order. Lists of different length, as when a file
    // was added or removed, then compare as unequal.
    const auto sorted = [](std::vector<File> files) {
        std::ranges::sort(files, {}, &File::id);
        return files;
    };
    return a.digest == b.digest ||
           std::ranges::equal(sorted(a.entries), sorted(b.entries),
                              [](const File& one, const File& other) {
                                  return one.id == other.id && hasSameContent(one, other);
                              });
}

// What a version's index will be: the data objects that stay, and one more for the files to pack.
struct Plan {
    Index kept;
    // Point into the container's entries, like those in RevisionMirror::m_files.
    Files toPack;
    // The number of the data object for `toPack`. Without files to pack it isn't used.
    std::uint32_t suffix = 0;
};

// The files that the previous index doesn't know. They go into one delta with those of the
// previous delta, unless they are all empty and need no data.
Plan selectFilesToPack(const Files& files, const Index& previous)
{
    // `known` gets the ids of all data objects, `inDelta` those of the last one, unless that is
    // also the first. The first object is the base and is never taken for a delta.
    std::unordered_set<quint32> known, inDelta;
    // Never below 0, since readIndex() refuses an index without entries.
    const int last = previous.entries_size() - 1;
    for (int i = 0; i <= last; ++i) {
        for (const auto& file : previous.entries(i).entries()) {
            known.insert(file.file_id());
            if (i == last && i > 0)
                inDelta.insert(file.file_id());
        }
    }
    // One above the last data object, so the data of the previous version isn't overwritten: after
    // a base 0 and a delta 3 comes 4.
    Plan plan{previous, {}, previous.entries(last).data_suffix() + 1};
    std::ranges::copy_if(files, std::back_inserter(plan.toPack),
                         [&](const File* file) { return !known.contains(file->id); });
    // True without new files as well as with only empty ones. The exchange leaves `toPack` empty
    // while the loop runs over the old list. The ids go into the last kept object, so that the
    // next version finds them known.
    if (sizeOf(plan.toPack) == 0) {
        for (const File* file : std::exchange(plan.toPack, {}))
            plan.kept.mutable_entries(last)->add_entries()->set_file_id(file->id);
    } else if (last > 0) {
        // Merging the old delta keeps a revision at two data objects. Say base 0 has files 1 to
        // 100, delta 1 has 101, and 102 is new: `toPack` becomes 102 and 101, only the base is
        // kept, and the suffix is 2. Files that this version no longer has drop out, because the
        // search goes through its own list. None gets in twice, as the first search took only
        // unknown ids.
        std::ranges::copy_if(files, std::back_inserter(plan.toPack),
                             [&](const File* file) { return inDelta.contains(file->id); });
        plan.kept.mutable_entries()->RemoveLast();
    }
    return plan;
}

// No smaller than it will be when the files are packed.
Index largestIndex(const Plan& plan)
{
    Index index = plan.kept;
    DataIndexEntry& object = *index.add_entries();
    object.set_data_suffix(plan.suffix);
    for (const File* file : plan.toPack) {
        auto& entry = *object.add_entries();
        entry.set_file_id(file->id);
        // The real sizes are known only after compression. A number with all bits set takes the
        // most room that the field can need.
        entry.set_compressed_data_size(~0ull);
        entry.set_compressed_resource_size(~0ull);
    }
    return index;
}

class RevisionMirror {
public:
    // Keeps references, and pointers to the container's entries. The container and its list must
    // stay as they are while this object lives.
    RevisionMirror(const ContainerInfo& container, BucketKeys& present, RevisionMemory& memory,
                   AbstractS3Client& client, int attempt)
        : m_container(container), m_present(present), m_memory(memory), m_client(client),
          m_attempt(attempt)
    {
        for (const File& file : container.entries)
            m_files.push_back(&file);
    }

    // There are three outcomes. With the same container in the bucket nothing is sent and
    // `mayUpload` isn't asked. With the same files but another container only that one is sent.
    // Without a whole index the data, the index and the container go up, in this order.
    std::optional<BucketKeys> run(const std::function<bool(bool isUsable)>& mayUpload)
    {
        const BucketKey containerKey = containerObjectKey(m_container);
        std::optional<Index> index = wholeIndex();
        const bool isUsable = index && m_present.contains(containerKey);
        // `mirrored` may be read only after wholeIndex(), where isDescribed() can set it.
        if (!isUsable || m_memory.mirrored != m_container.digest) {
            if (!mayUpload(isUsable))
                return std::nullopt;
            if (!index)
                index = uploadFiles();
            uploadContainer();
        }
        // An empty index, of a revision without data, adds nothing, so the container is then the
        // only key. The index key is inserted once for each data object, which a set doesn't mind.
        BucketKeys used{containerKey};
        for (const DataIndexEntry& object : index->entries())
            used.insert({indexObjectKey(m_container), dataObjectKey(object.data_suffix())});
        return used;
    }

private:
    // Data is numbered by suffix and not by version, so that one object can serve several
    // versions.
    BucketKey dataObjectKey(std::uint32_t suffix) const
    {
        return {BucketKey::Data, m_container.revisionId, suffix};
    }
    // Just the number below. After a gap in the versions nothing is found under it, and makePlan()
    // packs all files.
    BucketKey previous(BucketKey::Kind kind) const
    {
        return {kind, m_container.revisionId, m_container.version - 1};
    }

    // A copy on disk is used without asking the bucket. A download is checked under its scratch
    // name and only then renamed, so a broken one never gets the final name.
    Index fetchIndex(const BucketKey& key, const char* lineIfMissing) const
    {
        const fs::path path = indexFilePath(key);
        if (!fs::exists(path)) {
            logMessage(kLogInfo, lineIfMissing, path.string());
            const ScratchFile whole(key, ".tmp");
            download(m_client, key, whole.path);
            // wholeIndex() and makePlan() catch this type and go on without the index, while other
            // failures end the run.
            if (!readIndex(whole.path))
                throw DamagedObjectError(key.text() + " holds no index");
            fs::rename(whole.path, path);
        }
        return loadIndex(path);
    }

    // Nothing for one that is damaged.
    std::optional<ContainerInfo> containerToCompare(const BucketKey& key) const
    {
        // Serves both kinds of error that mean unusable content. All other exceptions go on to the
        // caller, so that they aren't taken for a difference, which would cause an upload.
        const auto cannotCompare = [&](const std::exception& error) {
            logMessage(kLogWarn, "Cannot compare with %1: %2", key.text(), error.what());
            return std::nullopt;
        };
        try {
            return fetchContainer(m_client, key);
        } catch (const ContainerError& error) {
            return cannotCompare(error);
        } catch (const DamagedObjectError& error) {
            return cannotCompare(error);
        }
    }

    // Whether the bucket's index, if it has one, is that of these very files.
    bool isDescribed() const
    {
        // Spares the download of the container once this process has compared or uploaded it.
        if (m_memory.described == m_container.digest)
            return true;
        const BucketKey key = containerObjectKey(m_container);
        if (!m_present.contains(key))
            return false; // an index alone may be anybody's
        const std::optional<ContainerInfo> there = containerToCompare(key);
        if (!there || !hasSameFiles(*there, m_container)) {
            logMessage(kLogInfo, "%1 in the bucket doesn't list the files that were published",
                       key.text());
            return false;
        }
        // The two digests differ when the container was written anew with the same files. run()
        // then sees that `mirrored` isn't the store's digest and sends the container alone.
        m_memory.described = m_container.digest;
        m_memory.mirrored = there->digest;
        return true;
    }

    // That of this version, when the bucket has it with all its data. An empty one for a revision
    // that needs none.
    std::optional<Index> wholeIndex() const
    try {
        // Nothing means that data and index must be uploaded, while an index without entries is a
        // valid answer. A damaged container is dealt with in containerToCompare(), so the handler
        // below is for a damaged index.
        if (!isDescribed())
            return std::nullopt;
        if (!m_present.contains(indexObjectKey(m_container))) {
            if (m_files.empty() && m_present.contains(containerObjectKey(m_container)))
                return Index();
            return std::nullopt;
        }
        const Index index =
            fetchIndex(indexObjectKey(m_container),
                       "Failed to find the index file on disk: %1... Downloading...");
        // Doesn't stop at the first missing object, so that each of them gets into the log.
        bool isWhole = true;
        for (const DataIndexEntry& object : index.entries()) {
            if (const BucketKey key = dataObjectKey(object.data_suffix());
                !m_present.contains(key)) {
                logMessage(kLogFatal,
                           "Data File %1 is missing from the S3 bucket. Considering the Filsets as "
                           "new.",
                           key.text());
                isWhole = false;
            }
        }
        return isWhole ? std::optional(index) : std::nullopt;
    } catch (const DamagedObjectError& error) {
        logMessage(kLogWarn, "%1 is damaged in the bucket, uploading the revision again: %2",
                   indexObjectKey(m_container).text(), error.what());
        return std::nullopt;
    }

    // Whether what stays of the previous version's data is there and is this version's content: a
    // file keeps its id when a console replaces it. The previous container tells what was packed.
    bool canKeep(const Plan& plan, const Index& previousIndex) const
    {
        const auto isThere = [this](const DataIndexEntry& object) {
            return m_present.contains(dataObjectKey(object.data_suffix()));
        };
        const BucketKey key = previous(BucketKey::Container);
        // Looked up in memory first, because the comparison below downloads a container.
        if (!m_present.contains(key) || !std::ranges::all_of(plan.kept.entries(), isThere))
            return false;
        const std::optional<ContainerInfo> container = containerToCompare(key);
        if (!container)
            return false;
        std::unordered_map<quint32, File> before;
        for (const File& file : container->entries)
            before[file.id] = file;
        // The files whose old data would go on being used: all of the previous index, less those
        // that are packed again.
        std::unordered_set<quint32> staying;
        for (const DataIndexEntry& object : previousIndex.entries()) {
            for (const auto& file : object.entries())
                staying.insert(file.file_id());
        }
        for (const File* file : plan.toPack)
            staying.erase(file->id);
        // A file that the previous container lists must have the same content still, even if it is
        // packed again. One that it doesn't list may not be among the staying ones, as nothing
        // tells what was packed for it. So file 7 with checksum 5 before and 6 now makes the plan
        // fail, while a new file 8 that is in neither passes.
        return std::ranges::all_of(m_files, [&](const File* file) {
            const auto old = before.find(file->id);
            return old == before.end() ? !staying.contains(file->id)
                                       : hasSameContent(*file, old->second);
        });
    }

    // Above all data in the bucket, whatever describes it.
    std::uint32_t freeSuffix() const
    {
        // `m_present` has the objects of this revision only. With data 0 and 3 the result is 4,
        // and without data it is 0.
        const auto last = m_present.rbegin(); // data comes behind all else
        return last != m_present.rend() && last->kind == BucketKey::Data ? last->number + 1 : 0;
    }

    Plan makePlan() const
    try {
        // Without a previous index there is nothing to add to: all files go into object 0. If the
        // bucket has an object of that name, withdrawDescriptions() deals with what describes it.
        if (!m_present.contains(previous(BucketKey::Index)))
            return {{}, m_files, 0};
        const Index index =
            fetchIndex(previous(BucketKey::Index),
                       "Failed to check for the previous index file on disk: %1... Downloading...");
        logMessage(kLogInfo,
                   "Older version detected for fileset %1; processing incremental update.",
                   m_container.revisionId);
        Plan plan = selectFilesToPack(m_files, index);
        // Compares the unpacked size of the delta with half the packed size of the base: for a
        // base of 1000 MB a delta of 499 MB will do, one of 500 MB won't. No files to pack is a
        // case of its own, since 0 < 0 fails where the base has only empty files.
        const bool isSmall =
            plan.toPack.empty() || sizeOf(plan.toPack) < compressedSizeOf(index.entries(0)) / 2;
        if (isSmall && canKeep(plan, index))
            return plan;
        // Packs everything, but under the suffix after the previous version's last, whose data so
        // stays intact.
        return {{}, m_files, plan.suffix};
    } catch (const DamagedObjectError& error) {
        logMessage(kLogWarn, "%1 is damaged in the bucket, packing all files: %2",
                   previous(BucketKey::Index).text(), error.what());
        // The suffixes in a damaged index can't be known, so the bucket's own list must give a
        // free one.
        return {{}, m_files, freeSuffix()};
    }

    // `crc` is that of the fork in the store, if there is one.
    void requireFork(const File& file, char kind, std::optional<quint32> crc)
    {
        // The order of the checks matters: missing data fails even when no checksum is known, and
        // an unknown checksum (0) accepts whatever data is there.
        const auto [size, expected] = kind == 'D'
                                          ? std::pair(file.dataForkSize, file.dataForkCrc)
                                          : std::pair(file.resourceForkSize, file.resourceForkCrc);
        if (size > 0 && !crc)
            throw StoreNotReady(
                fillText("the data of file %1 is missing in the store", file.id).toStdString());
        if (size == 0 || expected == 0 || crc == expected)
            return;
        // Makes the next requireFiles() read this file in full, before anything is sent. Without
        // it the mismatch would show again only in the middle of an upload.
        m_memory.damaged.insert(file.id);
        throw StoreNotReady(
            fillText("the data of file %1 in the store isn't what was published", file.id)
                .toStdString());
    }

    // Before anything is sent. All is read only of what was found damaged before.
    void requireFiles(const Files& files)
    {
        for (const File* file : files) {
            // Forgotten first. requireFork() enters the file again if its checksum is still wrong,
            // so a repaired file is read in full only once.
            const bool wasDamaged = m_memory.damaged.erase(file->id) > 0;
            for (const char kind : {'D', 'R'}) {
                const QString path =
                    filesetRevisionZtdPath(serverPaths().dataFolder, file->id, kind);
                // For the others it is enough here that they can be read. Their checksums are
                // compared during compression, which reads them anyway.
                if (wasDamaged)
                    requireFork(*file, kind, tryCrc32OfFile(path));
                else if ((kind == 'D' ? file->dataForkSize : file->resourceForkSize) > 0 &&
                         !isReadablePath(path))
                    requireFork(*file, kind, std::nullopt);
            }
        }
    }

    // Deletes the containers and indexes that may speak of data that is about to be replaced. The
    // previous index names no suffix as high as the next one. False when the bucket keeps some.
    bool withdrawDescriptions()
    {
        std::set<std::string> kept;
        // Found out before the loop, which takes keys out of `m_present`.
        const bool hasPrevious = m_present.contains(previous(BucketKey::Index));
        // Containers go first. If the process ends between the two rounds only indexes are left,
        // and isDescribed() accepts none without its container.
        for (const auto kind : {BucketKey::Container, BucketKey::Index}) {
            const auto isStale = [&](const BucketKey& key) {
                return key.kind == kind && !(hasPrevious && key == previous(kind));
            };
            std::vector<std::string> stale;
            for (const BucketKey& key : m_present) {
                if (isStale(key))
                    stale.push_back(key.text());
            }
            if (!stale.empty())
                kept.merge(m_client.deleteObjects(stale));
            // What the client reports as not deleted stays in `m_present`, which must go on
            // matching the bucket.
            std::erase_if(m_present, [&](const BucketKey& key) {
                return isStale(key) && !kept.contains(key.text());
            });
        }
        // fetchIndex() prefers the copy on disk, and would otherwise give the old index for the
        // new data.
        fs::remove(indexFilePath(indexObjectKey(m_container)));
        return kept.empty();
    }

    std::unique_ptr<AbstractZstdBufferProvider> startUpload(const BucketKey& key)
    {
        // Noted before sending, because an upload that fails may have replaced the object all the
        // same. updateRevisionMetadata() then makes a new address for it.
        m_memory.written.insert(key);
        m_memory.hasSent = true;
        return m_client.createUploadBufferProvider(key.text(), m_attempt);
    }

    DataIndexEntry compressDataFiles(const Files& files, std::uint32_t suffix)
    {
        // In the order of `files`, as the callbacks below get a position in this list and look up
        // the file by it.
        std::vector<std::uint32_t> ids;
        for (const File* file : files)
            ids.push_back(file->id);
        // Also the base of the size announced to the provider: 2 files with 2560 bytes give 2560 +
        // 10 + 256 = 2826.
        const std::uint64_t size = sizeOf(files);
        logMessage(kLogInfo, "[%1] Start. Number of files: %2, Size: %3", __func__, ids.size(),
                   size);
        auto provider = startUpload(dataObjectKey(suffix));
        // What doesn't compress grows a little, and each frame has a head.
        provider->setExpectedInputSize(size + size / 256 + 128 * ids.size());
        // The first callback compares each checksum with the container's, and ends the upload by
        // throwing. The second leaves out data forks that the container gives as empty.
        DataIndexEntry object = ZstdFilesetCompressor::compressFiles(
            std::move(provider), ids, suffix,
            [&](size_t i, char kind, auto crc) { requireFork(*files[i], kind, crc); },
            // The store may have a draft for a file that is published empty.
            [&](size_t i, char kind) { return kind != 'D' || files[i]->dataForkSize > 0; });
        // Only now, since an exception above means that the object can't be counted on.
        m_present.insert(dataObjectKey(suffix));
        logMessage(kLogInfo, "[%1] End", __func__);
        return object;
    }

    void upload(const BucketKey& key, const fs::path& path)
    {
        // The compressor would make an empty object of it.
        if (!std::ifstream(path))
            throw std::runtime_error("Cannot read " + path.string());
        ZstdFilesetCompressor::compressPaths(startUpload(key), {path});
        m_present.insert(key);
    }

    Index uploadFiles()
    {
        // Planning and checking come before the first deletion, so a file that the store lacks
        // leaves the bucket as it was.
        Plan plan = makePlan();
        requireFiles(plan.toPack);
        const BucketKey key = indexObjectKey(m_container);
        const ScratchFile unsent(key, ".tmp");
        saveIndex(largestIndex(plan), unsent.path); // a full disk shows before anything is sent
        // What still stands mustn't speak of other data, nor the memory when an answer gets lost.
        m_memory.described.clear();
        // Descriptions that couldn't be deleted may name the planned suffix. With suffix 2 planned
        // and data up to 5 in the bucket, 6 is taken, and what they speak of stays unchanged.
        if (!withdrawDescriptions())
            plan.suffix = std::max(plan.suffix, freeSuffix());
        Index& index = plan.kept;
        // The new object must come last, because selectFilesToPack() takes the first for the base
        // and the last for the delta.
        if (!plan.toPack.empty())
            *index.add_entries() = compressDataFiles(plan.toPack, plan.suffix);
        // Stays empty for a revision without files, which gets no index object. Otherwise the
        // local copy gets its name only after the upload, so it never runs ahead of the bucket.
        if (!index.entries().empty()) {
            saveIndex(index, unsent.path);
            upload(key, unsent.path);
            fs::rename(unsent.path, indexFilePath(key));
        }
        // Holds before the container is there. If that upload fails, the next call finds the index
        // whole and sends only the container.
        m_memory.described = m_container.digest;
        // `index` is a reference into `plan`, so without the move the whole index would be copied.
        return std::move(index);
    }

    // The one that the store has by now. It may have been written anew while the data was sent, and
    // does as well when it lists the same files.
    void uploadContainer()
    try {
        FilesetContainerDescriptor descriptor{m_container.revisionId, m_container.path};
        // Must stay open until the upload is done, which reads it by its descriptor.
        const std::unique_ptr<QFile> file = readFilesetContainerHeader(descriptor);
        // Braces fix the order: first the list is read, then digestOf() rewinds the same file and
        // reads all of it.
        const ContainerInfo current{readFilesetContainerFiles(descriptor, *file), digestOf(*file)};
        if (current.version != m_container.version || !hasSameFiles(current, m_container))
            throw StoreNotReady(
                fillText("version %1 has been replaced", m_container.version).toStdString());
        // The very file that was read, whatever takes its name now.
        upload(containerObjectKey(current), "/proc/self/fd/" + std::to_string(file->handle()));
        // Both get the digest of what was sent, which may be newer than `m_container`. A later
        // call with that container then finds nothing to do.
        m_memory.described = m_memory.mirrored = current.digest;
    } catch (const ContainerError& error) { // it is gone, or half written
        throw StoreNotReady(error.what());
    }

    const ContainerInfo& m_container;
    BucketKeys& m_present;
    RevisionMemory& m_memory;
    AbstractS3Client& m_client;
    const int m_attempt;
    Files m_files;
};

} // namespace

// List and digest come from one open file, so they belong together even if another file takes the
// path meanwhile.
ContainerInfo readContainer(quint32 revisionId, const QString& path)
{
    FilesetContainerDescriptor descriptor{revisionId, path};
    const std::unique_ptr<QFile> file = readFilesetContainerHeader(descriptor);
    ContainerInfo container{readFilesetContainerFiles(descriptor, *file), digestOf(*file)};
    for (File& entry : container.entries)
        entry.name.clear(); // those of a whole store would be most of the memory
    return container;
}

BucketKey containerObjectKey(const ContainerInfo& container)
{
    return {BucketKey::Container, container.revisionId, container.version};
}

BucketKey indexObjectKey(const ContainerInfo& container)
{
    return {BucketKey::Index, container.revisionId, container.version};
}

fs::path indexFolder()
{
    return QFile::encodeName(filesetsIndexPath(serverPaths().dataFolder)).toStdString();
}

fs::path indexFilePath(const BucketKey& index)
{
    return indexFolder() / index.text();
}

// The mirror ends with the call. What lasts is in `present` and `memory`, which must be those of
// this revision.
std::optional<BucketKeys> checkFiles(const ContainerInfo& container, BucketKeys& present,
                                     RevisionMemory& memory, AbstractS3Client& client, int attempt,
                                     const std::function<bool(bool isUsable)>& mayUpload)
{
    logMessage(kLogInfo, "[%1] Start. Fileset revision id: %2", __func__, container.revisionId);
    return RevisionMirror(container, present, memory, client, attempt).run(mayUpload);
}

std::optional<BucketKeys> findInBucket(quint32 revisionId, quint32 version, BucketKeys& present,
                                       RevisionMemory& memory, AbstractS3Client& client)
{
    const BucketKey key{BucketKey::Container, revisionId, version};
    if (!present.contains(key))
        return std::nullopt;
    const ContainerInfo container = fetchContainer(client, key);
    // The name of an object doesn't prove its version, so the container itself is asked.
    if (container.version != version)
        return std::nullopt;
    // The container is the bucket's own, so it needs no comparison, and isDescribed() doesn't
    // fetch it again. Only a missing or damaged index or missing data can still give nothing, as
    // the callback refuses all uploads.
    memory.described = memory.mirrored = container.digest;
    return checkFiles(container, present, memory, client, 0, [](bool) { return false; });
}
