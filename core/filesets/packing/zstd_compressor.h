// Packs files into one zstd stream: a frame for each, in their order, without anything between
// them. A file that is empty, missing or closed to us has no frame.
//
// The provider is finished when a call returns. Failures are std::runtime_error or the provider's;
// a file that shrinks while it is read is one.
#pragma once

#include "filesets/packing/zstd_buffer_provider.h"

#include "zephtor/zt_gpb/HttpsFilesets.pb.h"

#include <functional>
#include <memory>
#include <optional>

class ZstdFilesetCompressor {
public:
    using Provider = std::unique_ptr<AbstractZstdBufferProvider>;
    // Called for each file that could be opened.
    using Callback = std::function<void(const std::filesystem::path&, std::uint64_t frameSize)>;
    // Called for each fork, with the file's place in the list and the CRC-32 of what was packed;
    // without one when there was nothing to open. If it throws, the provider isn't finished.
    using ForkCheck =
        std::function<void(std::size_t file, char kind, std::optional<std::uint32_t> crc)>;

    // Whether a fork is to be packed: one that isn't counts as empty.
    using ForkFilter = std::function<bool(std::size_t file, char kind)>;

    // The data fork and then the resource fork of each file of the store. The result tells a reader
    // where they lie.
    static gpb_https_filesets::DataIndexEntry
    compressFiles(Provider provider, const std::vector<std::uint32_t>& fileIds,
                  std::uint32_t dataSuffix, const ForkCheck& check = {},
                  const ForkFilter& isWanted = {});
    static void compressPaths(Provider provider, const std::vector<std::filesystem::path>& paths,
                              const Callback& callback = {});
};
