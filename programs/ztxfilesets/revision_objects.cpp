#include "ztxfilesets/revision_objects.h"

#include "filesets/packing/zstd_compressor.h"
#include "filesets/packing/zstd_extractor.h"
#include "filesets/store/fileset_paths.h"
#include "runtime/host/files.h"
#include "runtime/log.h"
#include "runtime/paths.h"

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
    ScratchFile(const BucketKey& key, const char* ending)
        : path(indexFolder() / (key.text() + ending))
    {}
    ScratchFile(const ScratchFile&) = delete;
    ~ScratchFile()
    {
        std::error_code ignored;
        fs::remove(path, ignored);
    }

    const fs::path path;
};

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

std::uint64_t compressedSizeOf(const DataIndexEntry& object)
{
    std::uint64_t size = 0;
    for (const auto& file : object.entries())
        size += file.compressed_data_size() + file.compressed_resource_size();
    return size;
}

bool hasSameContent(const File& a, const File& b)
{
    return a.dataForkSize == b.dataForkSize && a.resourceForkSize == b.resourceForkSize &&
           a.dataForkCrc == b.dataForkCrc && a.resourceForkCrc == b.resourceForkCrc;
}

// What a version's index will be: the data objects that stay, and one more for the files to pack.
struct Plan {
    Index kept;
    Files toPack;
    std::uint32_t suffix = 0;
};

// The files that the previous index doesn't know. They go into one delta with those of the
// previous delta, unless they are all empty and need no data.
Plan selectFilesToPack(const Files& files, const Index& previous)
{
    std::unordered_set<quint32> known, inDelta;
    const int last = previous.entries_size() - 1;
    for (int i = 0; i <= last; ++i) {
        for (const auto& file : previous.entries(i).entries()) {
            known.insert(file.file_id());
            if (i == last && i > 0)
                inDelta.insert(file.file_id());
        }
    }
    Plan plan{previous, {}, previous.entries(last).data_suffix() + 1};
    std::ranges::copy_if(files, std::back_inserter(plan.toPack),
                         [&](const File* file) { return !known.contains(file->id); });
    if (sizeOf(plan.toPack) == 0) {
        for (const File* file : std::exchange(plan.toPack, {}))
            plan.kept.mutable_entries(last)->add_entries()->set_file_id(file->id);
    } else if (last > 0) {
        std::ranges::copy_if(files, std::back_inserter(plan.toPack),
                             [&](const File* file) { return inDelta.contains(file->id); });
        plan.kept.mutable_entries()->RemoveLast();
    }
    return plan;
}

class RevisionMirror {
public:
    RevisionMirror(const ContainerInfo& container, BucketKeys& present, BucketKeys& written,
                   AbstractS3Client& client, int attempt)
        : m_container(container), m_present(present), m_written(written), m_client(client),
          m_attempt(attempt)
    {
        for (const File& file : container.entries)
            m_files.push_back(&file);
    }

    std::optional<BucketKeys> run(const std::function<void()>& beforeUpload)
    {
        const BucketKey containerKey = containerObjectKey(m_container);
        std::optional<Index> index = wholeIndex();
        if (!index || !m_present.contains(containerKey)) {
            beforeUpload();
            if (!index)
                index = uploadFiles();
            if (!index || !uploadContainer())
                return std::nullopt;
        }
        BucketKeys used{containerKey};
        for (const DataIndexEntry& object : index->entries())
            used.insert({indexObjectKey(m_container), dataObjectKey(object.data_suffix())});
        return used;
    }

private:
    BucketKey dataObjectKey(std::uint32_t suffix) const
    {
        return {BucketKey::Data, m_container.revisionId, suffix};
    }
    BucketKey previous(BucketKey::Kind kind) const
    {
        return {kind, m_container.revisionId, m_container.version - 1};
    }

    void download(const BucketKey& key, const fs::path& path) const
    {
        const ScratchFile compressed(key, ".compressed");
        m_client.getObject(key.text(), compressed.path);
        ZstdExtractor(compressed.path).decompressRest(path);
    }

    Index fetchIndex(const BucketKey& key, const char* lineIfMissing) const
    {
        const fs::path path = indexFilePath(key);
        if (!fs::exists(path)) {
            logMessage(kLogInfo, lineIfMissing, path.string());
            const ScratchFile whole(key, ".tmp");
            download(key, whole.path);
            if (!readIndex(whole.path))
                throw DamagedObjectError(key.text() + " holds no index");
            fs::rename(whole.path, path);
        }
        return loadIndex(path);
    }

    // That of this version, when the bucket has it with all its data. An empty one for a revision
    // that needs none.
    std::optional<Index> wholeIndex() const
    try {
        if (!m_present.contains(indexObjectKey(m_container))) {
            if (m_files.empty() && m_present.contains(containerObjectKey(m_container)))
                return Index();
            return std::nullopt;
        }
        const Index index =
            fetchIndex(indexObjectKey(m_container),
                       "Failed to find the index file on disk: %1... Downloading...");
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
        if (!m_present.contains(key) || !std::ranges::all_of(plan.kept.entries(), isThere))
            return false;
        const ScratchFile copy(key, ".tmp");
        const auto cannotCompare = [&](const std::exception& error) {
            logMessage(kLogWarn, "Cannot compare with %1: %2", key.text(), error.what());
            return false;
        };
        std::unordered_map<quint32, File> before;
        try {
            download(key, copy.path);
            FilesetContainerDescriptor descriptor{key.revisionId,
                                                  QFile::decodeName(copy.path.c_str())};
            for (File& file : readFilesetContainerFiles(descriptor).entries)
                before[file.id] = std::move(file);
        } catch (const ContainerError& error) {
            return cannotCompare(error);
        } catch (const DamagedObjectError& error) {
            return cannotCompare(error);
        }
        std::unordered_set<quint32> staying;
        for (const DataIndexEntry& object : previousIndex.entries()) {
            for (const auto& file : object.entries())
                staying.insert(file.file_id());
        }
        for (const File* file : plan.toPack)
            staying.erase(file->id);
        return std::ranges::all_of(m_files, [&](const File* file) {
            const auto old = before.find(file->id);
            return old == before.end() ? !staying.contains(file->id)
                                       : hasSameContent(*file, old->second);
        });
    }

    Plan makePlan() const
    {
        if (!m_present.contains(previous(BucketKey::Index)))
            return {{}, m_files, 0};
        const Index index =
            fetchIndex(previous(BucketKey::Index),
                       "Failed to check for the previous index file on disk: %1... Downloading...");
        logMessage(kLogInfo,
                   "Older version detected for fileset %1; processing incremental update.",
                   m_container.revisionId);
        Plan plan = selectFilesToPack(m_files, index);
        const bool isSmall =
            plan.toPack.empty() || sizeOf(plan.toPack) < compressedSizeOf(index.entries(0)) / 2;
        if (isSmall && canKeep(plan, index))
            return plan;
        return {{}, m_files, plan.suffix};
    }

    bool waitsFor(const File& file) const
    {
        logMessage(kLogWarn,
                   "Revision %1 stays queued: the data of file %2 is missing in the store",
                   m_container.revisionId, file.id);
        return false;
    }

    bool hasAllData(const Files& files) const
    {
        for (const File* file : files) {
            if (file->dataForkSize > 0 &&
                !isReadablePath(filesetRevisionZtdPath(serverPaths().dataFolder, file->id, 'D')))
                return waitsFor(*file);
        }
        return true;
    }

    // A model update may have removed a file since hasAllData.
    bool hasPackedAll(const Files& files, const DataIndexEntry& object) const
    {
        for (size_t i = 0; i < files.size(); ++i) {
            if (files[i]->dataForkSize > 0 && object.entries(int(i)).compressed_data_size() == 0)
                return waitsFor(*files[i]);
        }
        return true;
    }

    // Deletes the containers and indexes that may speak of data that is about to be replaced. The
    // previous index names no suffix as high as the next one.
    void withdrawDescriptions()
    {
        const bool hasPrevious = m_present.contains(previous(BucketKey::Index));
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
                m_client.deleteObjects(stale);
            std::erase_if(m_present, isStale);
        }
        fs::remove(indexFilePath(indexObjectKey(m_container)));
    }

    std::unique_ptr<AbstractZstdBufferProvider> startUpload(const BucketKey& key)
    {
        m_written.insert(key);
        return m_client.createUploadBufferProvider(key.text(), m_attempt);
    }

    DataIndexEntry compressDataFiles(const Files& files, std::uint32_t suffix)
    {
        std::vector<std::uint32_t> ids;
        for (const File* file : files)
            ids.push_back(file->id);
        const std::uint64_t size = sizeOf(files);
        logMessage(kLogInfo, "[%1] Start. Number of files: %2, Size: %3", __func__, ids.size(),
                   size);
        auto provider = startUpload(dataObjectKey(suffix));
        // What doesn't compress grows a little, and each frame has a head.
        provider->setExpectedInputSize(size + size / 256 + 128 * ids.size());
        DataIndexEntry object =
            ZstdFilesetCompressor::compressFiles(std::move(provider), ids, suffix);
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

    std::optional<Index> uploadFiles()
    {
        Plan plan = makePlan();
        if (!hasAllData(plan.toPack))
            return std::nullopt;
        withdrawDescriptions();
        Index& index = plan.kept;
        if (!plan.toPack.empty()) {
            *index.add_entries() = compressDataFiles(plan.toPack, plan.suffix);
            if (!hasPackedAll(plan.toPack, *index.entries().rbegin()))
                return std::nullopt;
        }
        if (!index.entries().empty()) {
            const BucketKey key = indexObjectKey(m_container);
            const ScratchFile unsent(key, ".tmp");
            saveIndex(index, unsent.path);
            upload(key, unsent.path);
            fs::rename(unsent.path, indexFilePath(key));
        }
        return std::move(index);
    }

    // False when a model update has replaced or removed it since it was read.
    bool uploadContainer()
    {
        FilesetContainerDescriptor descriptor{m_container.revisionId, m_container.path};
        const std::unique_ptr<QFile> file =
            QFile::exists(m_container.path) ? readFilesetContainerHeader(descriptor) : nullptr;
        if (!file || descriptor.header.revisionVersion != m_container.version) {
            logMessage(kLogInfo, "Revision %1 stays queued: version %2 has been replaced",
                       m_container.revisionId, m_container.version);
            return false;
        }
        // The very file whose header was read, whatever takes its name now.
        upload(containerObjectKey(m_container), "/proc/self/fd/" + std::to_string(file->handle()));
        return true;
    }

    const ContainerInfo& m_container;
    BucketKeys& m_present;
    BucketKeys& m_written;
    AbstractS3Client& m_client;
    const int m_attempt;
    Files m_files;
};

} // namespace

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

std::optional<BucketKeys> checkFiles(const ContainerInfo& container, BucketKeys& present,
                                     BucketKeys& written, AbstractS3Client& client, int attempt,
                                     const std::function<void()>& beforeUpload)
{
    logMessage(kLogInfo, "[%1] Start. Fileset revision id: %2", __func__, container.revisionId);
    return RevisionMirror(container, present, written, client, attempt).run(beforeUpload);
}
