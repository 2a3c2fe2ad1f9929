/*
 * Unpacks an object of zstd frames laid end to end, writing each requested stretch to a file of
 * its own. The read position of the one input stream is the shared state: decompressTo starts
 * where the call before it ended, so forks must be taken or skipped in the order they were packed.
 * extract rewinds and walks the index this way, relying on its compressed sizes to tell where a
 * fork ends.
 */
#include "filesets/packing/zstd_extractor.h"

#include <zstd.h>

#include <cstring>

namespace fs = std::filesystem;

namespace {

constexpr size_t kStreamBufferSize = 256 << 10;
constexpr char kBroken[] = "Decompression of files broke.";

void checkWritten(const std::ostream& output)
{
    if (!output)
        throw std::runtime_error(std::string("Decompression of files broke:") +
                                 std::strerror(errno));
}

// Whether a frame has ended with the last of these bytes.
bool decompressPiece(ZstdExtractorState& state, ZSTD_inBuffer input, std::ostream& file)
{
    // The library takes a frame's last byte only when it has given out all of the frame.
    size_t expected = 0;
    while (input.pos < input.size) {
        ZSTD_outBuffer output{state.outputBuffer.data(), state.outputBuffer.size(), 0};
        expected = ZSTD_decompressStream(state.stream.get(), &output, &input);
        if (ZSTD_isError(expected))
            throw DamagedObjectError(std::string("Error during decompression:") +
                                     ZSTD_getErrorName(expected));
        checkWritten(file.write(state.outputBuffer.data(), std::streamsize(output.pos)));
    }
    return expected == 0;
}

} // namespace

ZstdExtractorState::ZstdExtractorState(const fs::path& path)
    : path(path), inputBuffer(ZSTD_DStreamInSize()), outputBuffer(ZSTD_DStreamOutSize()),
      streamBuffer(kStreamBufferSize), stream(ZSTD_createDStream(), ZSTD_freeDStream)
{
    if (!stream)
        throw std::bad_alloc();
    // The buffer is handed over before open, since a file stream may ignore it afterwards.
    input.rdbuf()->pubsetbuf(streamBuffer.data(), kStreamBufferSize);
    input.open(path, std::ios::binary);
    if (!input)
        throw std::runtime_error("Unable to open input file " + path.string());
}

ZstdExtractor::ZstdExtractor(const fs::path& path)
    : m_state(std::make_unique<ZstdExtractorState>(path))
{}

void ZstdExtractor::decompressTo(const fs::path& outPath, std::uint64_t compressedBytes)
{
    ZstdExtractorState& state = *m_state;
    if (outPath.empty()) {
        // A size above this limit would turn negative in the cast below and seek backwards.
        if (compressedBytes > std::uint64_t(std::numeric_limits<std::streamoff>::max()))
            throw DamagedObjectError(kBroken);
        if (compressedBytes != 0) // every seek empties the stream's buffer
            state.input.seekg(std::streamoff(compressedBytes), std::ios::cur);
        return;
    }
    std::ofstream file(outPath, std::ios::binary | std::ios::trunc);
    if (!file)
        throw std::runtime_error("Unable to open output file");
    try {
        // An earlier call that threw may have left the context in the middle of a frame.
        ZSTD_DCtx_reset(state.stream.get(), ZSTD_reset_session_only);
        bool isFrameComplete = false;
        while (compressedBytes > 0) {
            const size_t size = std::min<std::uint64_t>(compressedBytes, state.inputBuffer.size());
            if (!state.input.read(state.inputBuffer.data(), std::streamsize(size)))
                throw DamagedObjectError(kBroken);
            isFrameComplete = decompressPiece(state, {state.inputBuffer.data(), size, 0}, file);
            compressedBytes -= size;
        }
        // A size of 0 with a real path ends here too, because no piece has completed a frame.
        if (!isFrameComplete)
            throw DamagedObjectError(kBroken);
        // Closing writes out what is still buffered, so a full disk may show only now; the check
        // is inside the try so that the file is then removed.
        file.close();
        checkWritten(file);
    } catch (const std::exception&) {
        std::error_code ignored;
        fs::remove(outPath, ignored);
        throw;
    }
}

void ZstdExtractor::decompressRest(const fs::path& outPath)
{
    decompressTo(outPath, fs::file_size(m_state->path) - m_state->input.tellg());
}

ZstdFilesetExtractor::ZstdFilesetExtractor(const fs::path& path,
                                           const gpb_https_filesets::DataIndexEntry& index)
    : ZstdExtractor(path)
{
    m_state->entry = index;
}

void ZstdFilesetExtractor::extract(const Callback& callback)
{
    if (!callback)
        return;
    // A failed read in an earlier run leaves error bits set, and the seek would then do nothing.
    m_state->input.clear();
    m_state->input.seekg(0);
    for (const gpb_https_filesets::FileIndexEntry& file : m_state->entry.entries()) {
        const fs::path path = callback(file);
        // An empty fork has no frame, and decompressTo would refuse 0 bytes for a real path.
        if (file.compressed_data_size() != 0)
            decompressTo(path, file.compressed_data_size());
        // Passing over the resource fork puts the input at the next file's data fork.
        decompressTo({}, file.compressed_resource_size());
    }
}
