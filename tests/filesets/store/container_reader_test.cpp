/*
 * Writes one container into memory, spoils copies of it and checks what the reader makes of them.
 * The fixture builds the bytes once per test; read() stores a copy at the descriptor's path and
 * lists its files, and refusal() turns a ContainerError into its text, so that an empty text means
 * that the bytes were accepted. The last test needs no fixture and scans a real folder for
 * container names.
 */
#include "filesets/store/container_reader.h"

#include "filesets/store/fileset_paths.h"
#include "runtime/paths.h"
#include "support/filesets.h"
#include "support/own_folders.h"

#include <QBuffer>
#include <QtEndian>

namespace {

// The header takes 60 bytes and the text "properties" 10, so the first file record begins at byte
// 70.
constexpr int kFirstRecord = 60 + 10;

class ContainerReader : public testing::Test {
protected:
    ContainerReader()
    {
        TestTree tree({"App/first", "App/.ztplaceholder", "last"});
        tree.file("App/first").name = "a/b";
        tree.file("App/first").sd = "access";
        // 5 << 30 doesn't fit into 32 bits, so a size that is cut short on the way shows.
        tree.file("last").data_fork_size = 5LL << 30;
        tree.file("last").crc_resource_fork = 7;
        QBuffer buffer(&whole);
        buffer.open(QIODevice::WriteOnly);
        EXPECT_TRUE(writeFilesetContainer(buffer, {.revisionId = 12, .revisionVersion = 3},
                                          "properties", tree.records));
    }

    FilesetContainerFiles read(const QByteArray& bytes)
    {
        writeFork(container.path, bytes);
        return readFilesetContainerFiles(container);
    }
    QByteArray refusal(const QByteArray& bytes)
    {
        try {
            read(bytes);
            return {};
        } catch (const ContainerError& error) {
            return error.what();
        }
    }
    QByteArray withWord(int offset, quint32 word) const
    {
        QByteArray bytes = whole;
        qToBigEndian(word, bytes.data() + offset);
        return bytes;
    }

    QTemporaryDir folder;
    FilesetContainerDescriptor container{12, folder.filePath("ZT12F")};
    QByteArray whole;
};

TEST_F(ContainerReader, ListsTheFilesWithoutPlaceholders)
{
    const FilesetContainerFiles files = read(whole);
    EXPECT_EQ(files.version, 3u);
    ASSERT_EQ(files.entries.size(), 2u);
    EXPECT_EQ(files.entries[0].name, "a:b");
    EXPECT_EQ(files.entries[1].dataForkSize, 5ULL << 30);
    EXPECT_EQ(files.entries[1].resourceForkCrc, 7u);
    EXPECT_EQ(readFilesetContainerProperties(container), "properties");
}

TEST_F(ContainerReader, SaysWhatIsWrong)
{
    // Nothing has been written to the path yet, so this must stay before the first refusal().
    EXPECT_THROW(readFilesetContainerHeader(container), ContainerError);
    EXPECT_EQ(refusal(whole.left(59)),
              "Wrong Fileset Container, 60, header size read!\nexpected: 60 read: 59");
    EXPECT_EQ(refusal(withWord(12, 13)),
              "Wrong Fileset Container RevisionID downloaded!\nexpected: 12 downloaded: 13");
    // Each pair is a byte offset and the false word put there. A record length of 115 is one too
    // short: the length of the name at 112 ends at byte 116.
    const std::pair<int, quint32> lies[] = {
        {24, 0xFFFFFFFF},        // files
        {28, 0xFFFFFFFF},        // folders
        {32, 0xFFFFFFF0},        // where the files begin
        {32, 0},                 //
        {kFirstRecord, 0},       // its tag
        {kFirstRecord + 4, 0},   // its length
        {kFirstRecord + 4, 115}, //
        {kFirstRecord + 4, 0xFFFFFFFF},
        {kFirstRecord + 84, 0xFFFFFFFF},  // its descriptor's
        {kFirstRecord + 112, 0xFFFFFFFE}, // its name's
        {44, 0xFFFFFFFF},                 // the properties'
    };
    for (const auto& [offset, word] : lies)
        EXPECT_TRUE(refusal(withWord(offset, word)).contains("Damaged")) << offset << ": " << word;
    // The last lie, about the properties' length, is still on disk, so that entry must stay last.
    EXPECT_THROW(readFilesetContainerProperties(container), ContainerError);
}

TEST_F(ContainerReader, StandsEveryCutAndEveryAlteredByte)
{
    const qsizetype folderName = 2 * qstrlen("App"); // the last bytes, which nobody reads
    for (qsizetype i = 0; i < whole.size(); ++i) {
        // "App" takes 6 bytes in UTF-16, so a cut is accepted only if it loses at most these.
        EXPECT_EQ(refusal(whole.left(i)).isEmpty(), i >= whole.size() - folderName) << i;
        QByteArray altered = whole;
        altered[i] = char(~altered[i]);
        if (refusal(altered).isEmpty()) {
            // Three files were written; the placeholder counts as a file once its name is altered.
            EXPECT_LE(read(altered).entries.size(), 3u);
        }
    }
}

TEST(ContainerScan, FindsContainersOnly)
{
    if (!inOwnFolders())
        return;
    ASSERT_TRUE(initServerPaths(defaultServerBasePath()));
    const QString folder = filesetsFolderPath(serverPaths().dataFolder);
    QDir(folder).removeRecursively();
    bool isComplete = true;
    EXPECT_TRUE(scanFilesetFolders(&isComplete).empty());
    EXPECT_FALSE(isComplete);

    // Just ZT17F fits: "ZT20F/x" makes ZT20F a folder, and 99999999999 is beyond 32 bits.
    for (const char* name : {"ZT17F", "ZT17F.tmp", "temp-ZT18F", "ZT19C", "ZT20F/x", "ZT22F\n",
                             "ZT99999999999F", "zt23f"})
        writeFork(folder + '/' + name, "-");
    // A link counts under its own number, 21; ZT24F leads to itself and is left out.
    QFile::link("ZT17F", folder + "/ZT21F");
    QFile::link("ZT24F", folder + "/ZT24F");
    EXPECT_EQ(
        scanFilesetFolders(&isComplete),
        (std::unordered_map<quint32, QString>{{17, folder + "/ZT17F"}, {21, folder + "/ZT21F"}}));
    EXPECT_TRUE(isComplete);
}

} // namespace
