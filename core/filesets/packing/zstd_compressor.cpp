/*
 * Compresses files one after another into a single run of zstd frames, one for each file with
 * content, and hands the output to a buffer provider. compress drives a FrameWriter along the
 * paths: add reads a file, feed pushes its bytes through zstd into the current buffer, and close
 * gives up the last buffer before finish waits for the output. The two public methods differ in
 * what they do with a frame's size and CRC: one reports sizes to a callback, the other fills an
 * index.
 */
#include "filesets/packing/zstd_compressor.h"

#include "filesets/store/fileset_paths.h"
#include "filesets/store/store_files.h"
#include "runtime/paths.h"

#include <QFile>
#include <QScopeGuard>

#include <zstd.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

constexpr int kLevel = 3;
constexpr int kWorkers = 4;

// zstd returns errors in the same size_t as its results, so a value is usable only after this
// check.
size_t checked(size_t result)
{
    if (ZSTD_isError(result))
        throw std::runtime_error(std::string("Error during compression:") +
                                 ZSTD_getErrorName(result));
    return result;
}

// To be called right after the failing system call, since a later one may overwrite errno.
[[noreturn]] void throwReadError(const fs::path& path)
{
    throw std::system_error(errno, std::generic_category(), "Cannot read " + path.string());
}

struct Frame {
    // Compressed bytes; 0 for an empty file, which gets no frame at all.
    std::uint64_t size = 0;
    std::uint32_t crc = 0; // of the file's content
};

class FrameWriter {
public:
    explicit FrameWriter(AbstractZstdBufferProvider& provider) : m_provider(provider)
    {
        if (!m_context)
            throw std::bad_alloc();
        checked(ZSTD_CCtx_setParameter(m_context.get(), ZSTD_c_compressionLevel, kLevel));
        // A libzstd built without threads refuses this parameter, which ends in an exception. Both
        // parameters hold for all later frames of the context.
        checked(ZSTD_CCtx_setParameter(m_context.get(), ZSTD_c_nbWorkers, kWorkers));
        m_output = m_provider.acquireBuffer();
    }

    // Nothing for a file that isn't there for us. A lack of descriptors or a failing disk mustn't
    // pass for that.
    std::optional<Frame> add(const fs::path& path)
    {
        const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
        if (file < 0 && (errno == ENOENT || errno == ENOTDIR || errno == EACCES))
            return std::nullopt;
        if (file < 0)
            throwReadError(path);
        // The :: is needed, as the member close would be found first.
        const auto closeFile = qScopeGuard([file] { ::close(file); });
        struct stat status;
        if (fstat(file, &status) != 0)
            throwReadError(path);

        Frame frame;
        // Frames share buffers, so sizes come from the position in the whole output. With buffers
        // of 100 bytes and a start at 70, a frame that ends 20 bytes into the second buffer has
        // 100 + 20 - 70 = 50.
        const std::uint64_t start = m_released + m_position;
        // A pledge holds for one frame only, so each file sets its own. zstd reports an error when
        // the bytes fed don't add up to it.
        checked(ZSTD_CCtx_setPledgedSrcSize(m_context.get(), status.st_size));
        for (std::uint64_t left = status.st_size; left > 0;) {
            throwIfGoingDown(); // what compresses well asks for no buffer for a long time
            // Reads stop at the size that fstat gave, so bytes appended meanwhile are left out and
            // the pledge is kept. A short read just takes another round.
            const ssize_t count = TEMP_FAILURE_RETRY(
                read(file, m_input.data(), std::min<std::uint64_t>(left, m_input.size())));
            if (count < 0)
                throwReadError(path);
            if (count == 0)
                throw std::runtime_error("File shrank while it was read: " + path.string());
            left -= count;
            updateCrc32(frame.crc, m_input.data(), count);
            feed({m_input.data(), size_t(count), 0}, left == 0);
        }
        frame.size = m_released + m_position - start;
        return frame;
    }

    void close()
    {
        // The provider takes the length as the number of valid bytes, so the unused tail is cut
        // off.
        m_output.resize(m_position);
        m_provider.releaseBuffer(m_output, false);
    }

private:
    void feed(ZSTD_inBuffer input, bool isLast)
    {
        // One call may fill the buffer before it is through. Within a file the loop ends when all
        // input is taken, as m_input is overwritten by the next read; at the end of a file it goes
        // on until zstd has nothing left to write, which completes the frame.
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

// `onPacked` is told each path's place in the list.
void compress(AbstractZstdBufferProvider& provider, const std::vector<fs::path>& paths,
              const std::function<void(size_t, const std::optional<Frame>&)>& onPacked)
{
    FrameWriter writer(provider);
    // The call comes for absent files too. A frame's last bytes may still sit in the writer's
    // buffer by then; only finish tells that the output has arrived.
    for (size_t i = 0; i < paths.size(); ++i)
        onPacked(i, writer.add(paths[i]));
    // finish waits for every buffer, so the writer has to give up its own first.
    writer.close();
    provider.finish();
}

} // namespace

void ZstdFilesetCompressor::compressPaths(Provider provider, const std::vector<fs::path>& paths,
                                          const Callback& callback)
{
    compress(*provider, paths, [&](size_t i, const std::optional<Frame>& frame) {
        // Absent files are passed over, while an empty one is reported with size 0.
        if (frame && callback)
            callback(paths[i], frame->size);
    });
}

gpb_https_filesets::DataIndexEntry
ZstdFilesetCompressor::compressFiles(Provider provider, const std::vector<std::uint32_t>& fileIds,
                                     std::uint32_t dataSuffix, const ForkCheck& check,
                                     const ForkFilter& isWanted)
{
    gpb_https_filesets::DataIndexEntry index;
    index.set_data_suffix(dataSuffix);
    std::vector<fs::path> paths; // two for each entry
    for (std::size_t i = 0; i < fileIds.size(); ++i) {
        index.add_entries()->set_file_id(fileIds[i]);
        // Both kinds take a place even when unwanted, which lets the callback work from the place
        // alone: 5 is entry 2, kind 'R'.
        for (const char kind : {'D', 'R'}) {
            fs::path& path = paths.emplace_back(); // an empty one can't be opened
            if (!isWanted || isWanted(i, kind))
                path = QFile::encodeName(
                           filesetRevisionZtdPath(serverPaths().dataFolder, fileIds[i], kind))
                           .toStdString();
        }
    }
    compress(*provider, paths, [&](size_t i, const std::optional<Frame>& frame) {
        const bool isData = i % 2 == 0;
        gpb_https_filesets::FileIndexEntry& entry = *index.mutable_entries(int(i / 2));
        // Absent, unwanted and empty files all get size 0 here. Only check can tell the empty one,
        // by a CRC of 0 where the others have none.
        if (isData)
            entry.set_compressed_data_size(frame.value_or(Frame()).size);
        else
            entry.set_compressed_resource_size(frame.value_or(Frame()).size);
        if (check)
            check(i / 2, isData ? 'D' : 'R', frame ? std::optional(frame->crc) : std::nullopt);
    });
    return index;
}
