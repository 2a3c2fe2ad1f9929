#include "filesets/packing/zstd_compressor.h"
#include "filesets/packing/zstd_extractor.h"
#include "filesets/store/fileset_paths.h"
#include "runtime/host/files.h"
#include "runtime/paths.h"
#include "support/filesets.h"
#include "support/own_folders.h"

#include <gmock/gmock.h>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

template <typename Error = std::runtime_error>
auto throws(const char* text)
{
    return testing::ThrowsMessage<Error>(testing::HasSubstr(text));
}

// Keeps what it is given, like a consumer that never gets done.
struct Hoarder : AbstractZstdBufferProvider {
    Hoarder() : AbstractZstdBufferProvider(1ms) {}
    void releaseBuffer(std::string&, bool) override {}
    void fail(const std::string& text)
    {
        Lock held = lock();
        recordError(held, text);
    }
};

QByteArray numbers(int count)
{
    QByteArray text;
    for (quint64 i = 0; i < quint64(count); ++i)
        text += QByteArray::number(i * i * i * 2654435761u);
    return text;
}

class Zstd : public testing::Test {
protected:
    fs::path file(const char* name, const QByteArray& content) const
    {
        std::ofstream(path(name)) << content.toStdString();
        return path(name);
    }
    fs::path path(const QString& name) const { return folder.filePath(name).toStdString(); }
    static auto into(const fs::path& path)
    {
        return std::make_unique<ZstdFileBufferProvider>(path);
    }

    QTemporaryDir folder;
};

} // namespace

TEST(ZstdBufferProvider, LendsNoMoreThanItHas)
{
    Hoarder provider;
    EXPECT_THAT([&] { provider.acquireBuffer(); }, throws<std::logic_error>("not initialized"));
    provider.setMemoryConfig(1024, 4);
    provider.setMemoryConfig(512, 1);
    EXPECT_EQ(provider.acquireBuffer().size(), 512u);
    EXPECT_THAT([&] { provider.setMemoryConfig(1, 1); }, throws<std::logic_error>("in progress"));
    EXPECT_THAT([&] { provider.acquireBuffer(); }, throws("buffer acquisition timeout"));
    EXPECT_THAT([&] { provider.finish(); }, throws("timeout waiting for all the buffers"));
    provider.fail("first");
    provider.fail("second");
    EXPECT_THAT([&] { provider.acquireBuffer(); }, throws("first"));
}

TEST_F(Zstd, FilesComeBackByTheirIndex)
{
    if (!inOwnFolders())
        return;
    ASSERT_TRUE(initServerPaths(defaultServerBasePath()));
    const auto store = [](quint32 id, char kind, const QByteArray& content) {
        writeFork(filesetRevisionZtdPath(serverPaths().dataFolder, id, kind), content);
    };
    const QByteArray large = numbers(200'000), zeros(3 << 20, 0);
    store(5, 'D', "left out");
    store(6, 'D', "");
    store(7, 'D', large);
    store(7, 'R', "resource");
    store(9, 'D', zeros);
    const auto index =
        ZstdFilesetCompressor::compressFiles(into(path("data")), {5, 6, 7, 8, 7, 9}, 3);
    ASSERT_EQ(index.entries_size(), 6);
    EXPECT_EQ(index.data_suffix(), 3u);
    EXPECT_EQ(index.entries(2).SerializeAsString(), index.entries(4).SerializeAsString());

    ZstdFilesetExtractor(path("data"), index).extract([&](const auto& entry) {
        return entry.file_id() == 5 ? fs::path() : path(QString::number(entry.file_id()));
    });
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files), (QStringList{"7", "9", "data"}));
    EXPECT_TRUE(readFileContents(folder.filePath("7")) == large);
    EXPECT_TRUE(readFileContents(folder.filePath("9")) == zeros);
}

TEST_F(Zstd, ADamagedObjectLeavesNoFile)
{
    ZstdFilesetCompressor::compressPaths(into(path("whole")), {file("in", numbers(1000))});
    const auto size = fs::file_size(path("whole"));
    const auto extract = [&](const fs::path& object, std::uint64_t bytes) {
        return [=, this] { ZstdExtractor(object).decompressTo(path("out"), bytes); };
    };
    EXPECT_THAT(extract(path("whole"), size + 1), throws("Decompression of files broke."));
    EXPECT_THAT(extract(path("whole"), size - 1), throws("Decompression of files broke."));
    EXPECT_THAT(extract(path("in"), 100), throws("Error during decompression:"));
    EXPECT_THAT(extract(path("none"), 1), throws("Unable to open input file"));
    EXPECT_FALSE(fs::exists(path("out")));
}

TEST_F(Zstd, NoFailurePassesForSuccess)
{
    EXPECT_THAT([&] { into(path("no/folder")); }, throws("Unable to open"));
    for (const int count : {1, 200'000}) {
        EXPECT_THAT(
            [&] {
                ZstdFilesetCompressor::compressPaths(into("/dev/full"),
                                                     {file("in", numbers(count))});
            },
            throws("Failed to write compressed data to file"));
    }

    struct Truncating : ZstdFileBufferProvider {
        Truncating(const fs::path& out, const fs::path& in) : ZstdFileBufferProvider(out), in(in)
        {
            setMemoryConfig(16, 1);
        }
        void releaseBuffer(std::string& buffer, bool acquireNext) override
        {
            fs::resize_file(in, 1);
            ZstdFileBufferProvider::releaseBuffer(buffer, acquireNext);
        }
        const fs::path in;
    };
    const fs::path in = file("in", numbers(20'000));
    EXPECT_THAT(
        [&] {
            ZstdFilesetCompressor::compressPaths(std::make_unique<Truncating>(path("out"), in),
                                                 {in});
        },
        throws("shrank"));
}
