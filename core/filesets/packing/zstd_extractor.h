// Reads back what ZstdFilesetCompressor has packed. One thread at a time. Failures are
// std::runtime_error, and leave no half-written file.
#pragma once

#include "zephtor/zt_gpb/HttpsFilesets.pb.h"

#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <stdexcept>
#include <vector>

struct ZSTD_DCtx_s;

// The fault lies in the object's bytes, not with the files: another try would end the same way.
struct DamagedObjectError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

struct ZstdExtractorState {
    explicit ZstdExtractorState(const std::filesystem::path& path);

    gpb_https_filesets::DataIndexEntry entry;
    const std::filesystem::path path;
    std::vector<char> inputBuffer;
    std::vector<char> outputBuffer;
    std::vector<char> streamBuffer; // of `input`
    std::ifstream input;
    const std::unique_ptr<ZSTD_DCtx_s, size_t (*)(ZSTD_DCtx_s*)> stream;
};

class ZstdExtractor {
public:
    explicit ZstdExtractor(const std::filesystem::path& path);

    // The next bytes of the object, which must be whole frames. An empty path skips them.
    void decompressTo(const std::filesystem::path& outPath, std::uint64_t compressedBytes);
    void decompressRest(const std::filesystem::path& outPath);

    const ZstdExtractorState& state() const { return *m_state; }

protected:
    const std::unique_ptr<ZstdExtractorState> m_state;
};

class ZstdFilesetExtractor : public ZstdExtractor {
public:
    // Where a file's data fork goes; empty to leave it out.
    using Callback =
        std::function<std::filesystem::path(const gpb_https_filesets::FileIndexEntry&)>;

    ZstdFilesetExtractor(const std::filesystem::path& path,
                         const gpb_https_filesets::DataIndexEntry& index);

    // Makes no file for an empty fork, and never extracts a resource fork.
    void extract(const Callback& callback);
};
