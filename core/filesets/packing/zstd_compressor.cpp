#include "filesets/packing/zstd_compressor.h"

#include "filesets/store/fileset_paths.h"
#include "runtime/paths.h"

#include <QFile>
#include <QScopeGuard>

#include <zstd.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <map>

namespace fs = std::filesystem;

namespace {

constexpr int kLevel = 3;
constexpr int kWorkers = 4;

size_t checked(size_t result)
{
    if (ZSTD_isError(result))
        throw std::runtime_error(std::string("Error during compression:") +
                                 ZSTD_getErrorName(result));
    return result;
}

[[noreturn]] void throwReadError(const fs::path& path)
{
    throw std::system_error(errno, std::generic_category(), "Cannot read " + path.string());
}

class FrameWriter {
public:
    explicit FrameWriter(AbstractZstdBufferProvider& provider) : m_provider(provider)
    {
        if (!m_context)
            throw std::bad_alloc();
        checked(ZSTD_CCtx_setParameter(m_context.get(), ZSTD_c_compressionLevel, kLevel));
        checked(ZSTD_CCtx_setParameter(m_context.get(), ZSTD_c_nbWorkers, kWorkers));
        m_output = m_provider.acquireBuffer();
    }

    // The size of the frame; nothing for a file that isn't there for us. A lack of descriptors or a
    // failing disk mustn't pass for that.
    std::optional<std::uint64_t> add(const fs::path& path)
    {
        const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
        if (file < 0 && (errno == ENOENT || errno == ENOTDIR || errno == EACCES))
            return std::nullopt;
        if (file < 0)
            throwReadError(path);
        const auto closeFile = qScopeGuard([file] { ::close(file); });
        struct stat status;
        if (fstat(file, &status) != 0)
            throwReadError(path);

        const std::uint64_t start = m_released + m_position;
        checked(ZSTD_CCtx_setPledgedSrcSize(m_context.get(), status.st_size));
        for (std::uint64_t left = status.st_size; left > 0;) {
            throwIfGoingDown(); // what compresses well asks for no buffer for a long time
            const ssize_t count = TEMP_FAILURE_RETRY(
                read(file, m_input.data(), std::min<std::uint64_t>(left, m_input.size())));
            if (count < 0)
                throwReadError(path);
            if (count == 0)
                throw std::runtime_error("File shrank while it was read: " + path.string());
            left -= count;
            feed({m_input.data(), size_t(count), 0}, left == 0);
        }
        return m_released + m_position - start;
    }

    void close()
    {
        m_output.resize(m_position);
        m_provider.releaseBuffer(m_output, false);
    }

private:
    void feed(ZSTD_inBuffer input, bool isLast)
    {
        for (bool isDone = false; !isDone;) {
            // Only when more is to come, so that the last buffer is never an empty one.
            if (m_position == m_output.size()) {
                m_released += std::exchange(m_position, 0);
                m_provider.releaseBuffer(m_output, true);
            }
            ZSTD_outBuffer output{m_output.data(), m_output.size(), m_position};
            const size_t unwritten = checked(ZSTD_compressStream2(
                m_context.get(), &output, &input, isLast ? ZSTD_e_end : ZSTD_e_continue));
            m_position = output.pos;
            isDone = isLast ? unwritten == 0 : input.pos == input.size;
        }
    }

    AbstractZstdBufferProvider& m_provider;
    const std::unique_ptr<ZSTD_CCtx, decltype(&ZSTD_freeCCtx)> m_context{ZSTD_createCCtx(),
                                                                         ZSTD_freeCCtx};
    std::vector<char> m_input = std::vector<char>(ZSTD_CStreamInSize());
    std::string m_output;
    size_t m_position = 0;        // in m_output
    std::uint64_t m_released = 0; // bytes in earlier buffers
};

void compress(AbstractZstdBufferProvider& provider, const std::vector<fs::path>& paths,
              const ZstdFilesetCompressor::Callback& callback)
{
    FrameWriter writer(provider);
    for (const fs::path& path : paths) {
        if (const std::optional<std::uint64_t> size = writer.add(path); size && callback)
            callback(path, *size);
    }
    writer.close();
}

} // namespace

void ZstdFilesetCompressor::compressPaths(Provider provider, const std::vector<fs::path>& paths,
                                          const Callback& callback)
{
    compress(*provider, paths, callback);
    provider->finish();
}

gpb_https_filesets::DataIndexEntry
ZstdFilesetCompressor::compressFiles(Provider provider, const std::vector<std::uint32_t>& fileIds,
                                     std::uint32_t dataSuffix)
{
    gpb_https_filesets::DataIndexEntry index;
    index.set_data_suffix(dataSuffix);
    std::vector<fs::path> paths;
    // An id that is listed twice has two entries, which wait here in the order of their frames.
    std::multimap<std::string, std::pair<gpb_https_filesets::FileIndexEntry*, char>> waiting;
    for (const std::uint32_t id : fileIds) {
        gpb_https_filesets::FileIndexEntry* const entry = index.add_entries();
        entry->set_file_id(id);
        for (const char kind : {'D', 'R'}) {
            paths.emplace_back(
                QFile::encodeName(filesetRevisionZtdPath(serverPaths().dataFolder, id, kind))
                    .toStdString());
            waiting.emplace(paths.back().native(), std::pair(entry, kind));
        }
    }
    compressPaths(std::move(provider), paths, [&](const fs::path& path, std::uint64_t size) {
        const auto [entry, kind] = waiting.extract(waiting.lower_bound(path.native())).mapped();
        if (kind == 'D')
            entry->set_compressed_data_size(size);
        else
            entry->set_compressed_resource_size(size);
    });
    return index;
}
