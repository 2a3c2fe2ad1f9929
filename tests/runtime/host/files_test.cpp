/*
 * Tests the file helpers, that is reading, hashing, moving, deleting and masking, on real
 * temporary folders, and the storage helpers mostly on mount tables made up for the purpose. Moves
 * are tried within one file system and across two, because a rename can't cross that border.
 * Failures matter as much as successes: a refused move must keep its source, and a deletion must
 * not follow links.
 */
#include "runtime/host/files.h"
#include "runtime/host/storage.h"

#include <QDir>
#include <QFileInfo>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

void write(const QString& path, const QByteArray& content)
{
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly)) << path.toStdString();
    file.write(content);
}

// Two paths with the same number lie on one file system. A path that can't be read gives 0.
quint64 deviceOf(const QString& path)
{
    struct stat status = {};
    stat(QFile::encodeName(path).constData(), &status);
    return status.st_dev;
}

TEST(Files, MissingIsNotEmpty)
{
    const QTemporaryDir folder;
    // Starts as true, so the check below proves that the call itself wrote false.
    bool exists = true;
    EXPECT_EQ(readFileContents(folder.filePath("none"), &exists), QByteArray());
    EXPECT_FALSE(exists);
    write(folder.filePath("empty"), {});
    EXPECT_EQ(readFileContents(folder.filePath("empty"), &exists), QByteArray());
    EXPECT_TRUE(exists);
    // The well-known MD5 of no bytes at all. A missing file gives a null string instead, which
    // keeps the two apart.
    EXPECT_EQ(fileMd5Hex(folder.filePath("empty")), "d41d8cd98f00b204e9800998ecf8427e");
    EXPECT_TRUE(fileMd5Hex(folder.filePath("none")).isNull());
}

TEST(Files, MoveReplacesTheTarget)
{
    const QTemporaryDir here;
    const QTemporaryDir there(QStringLiteral("/dev/shm/files_test"));
    // Without a second file system the slower way of moving would not be exercised, so the test is
    // skipped rather than passed.
    if (!there.isValid() || deviceOf(here.path()) == deviceOf(there.path()))
        GTEST_SKIP() << "one file system only";
    // The first round stays on one file system, the second crosses to the other. The source is
    // written anew each time because the move has taken it away.
    for (const QTemporaryDir* target : {&here, &there}) {
        const QString from = here.filePath("from");
        const QString to = target->filePath("to");
        write(from, "new");
        chmod(QFile::encodeName(from).constData(), 0640);
        write(to, "old");
        ASSERT_TRUE(moveFile(from, to));
        EXPECT_FALSE(QFile::exists(from));
        EXPECT_EQ(readFileContents(to), "new");
        struct stat status = {};
        stat(QFile::encodeName(to).constData(), &status);
        // Content and permission bits both come from the source; the old target contributes
        // neither.
        EXPECT_EQ(status.st_mode & 07777, 0640U);
        // Hidden files are listed too, so a temporary copy left beside the target would be
        // noticed.
        EXPECT_EQ(QDir(target->path()).entryList(QDir::Files | QDir::Hidden), QStringList("to"));
    }
}

TEST(Files, FailedMoveLosesNothing)
{
    const QTemporaryDir here;
    const QTemporaryDir there(QStringLiteral("/dev/shm/files_test"));
    if (!there.isValid() || deviceOf(here.path()) == deviceOf(there.path()))
        GTEST_SKIP() << "one file system only";
    write(here.filePath("from"), "new");
    ASSERT_TRUE(QDir(there.path()).mkpath("to/full")); // a folder can't be replaced by a file
    EXPECT_FALSE(moveFile(here.filePath("from"), there.filePath("to")));
    EXPECT_EQ(readFileContents(here.filePath("from")), "new");
    EXPECT_TRUE(QFileInfo(there.filePath("to/full")).isDir());
    // Only the folder "to" may be there, so what was copied before the failure has been cleared
    // away again.
    EXPECT_EQ(QDir(there.path()).entryList(QDir::AllEntries | QDir::NoDotAndDotDot).size(), 1);
}

TEST(Files, RemovesATreeButNotWhatLinksPointTo)
{
    const QTemporaryDir folder;
    const QDir root(folder.path());
    ASSERT_TRUE(root.mkpath("outside") && root.mkpath("tree/sub/.hidden"));
    write(root.filePath("outside/file"), "kept");
    write(root.filePath("tree/sub/file"), "x");
    // One link leads to a folder outside the tree, the other nowhere. Both must be removed as
    // links: following the first would delete the kept file, and stumbling over the second would
    // leave the tree standing.
    ASSERT_TRUE(QFile::link(root.filePath("outside"), root.filePath("tree/link")));
    ASSERT_TRUE(QFile::link("/no/such/file", root.filePath("tree/dangling")));

    EXPECT_TRUE(removePathRecursively(root.filePath("tree"), false));
    EXPECT_FALSE(QFile::exists(root.filePath("tree")));
    EXPECT_EQ(readFileContents(root.filePath("outside/file")), "kept");

    ASSERT_TRUE(root.mkpath("tree/x_deleted") && root.mkpath("tree/y"));
    // x_deleted stays and turns the result to false, yet y is still removed, so one entry that
    // remains doesn't stop the rest.
    EXPECT_FALSE(removePathRecursively(root.filePath("tree"), false));
    EXPECT_EQ(QDir(root.filePath("tree")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot),
              QStringList("x_deleted"));
    EXPECT_FALSE(removePathRecursively(root.filePath("nothing"), false));
}

TEST(Files, ControlCharactersAreMasked)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("file");
    // Nine bytes including a zero, hence the explicit length. Tab, carriage return and line feed
    // stay, while 0x01, 0x1f and the zero each become one question mark, which leaves the length
    // unchanged.
    write(path, QByteArray("a\x01\tb\r\n\x1f\0c", 9));
    SkipInvalidCharFile file(path);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EXPECT_EQ(file.readLine(), "a?\tb\r\n");
    EXPECT_EQ(file.readAll(), "??c");
}

// Double and trailing slashes and ".." are resolved before the path is inserted, so three
// spellings give one entry. The empty path is left out.
TEST(Files, CleanPathsAreHeldOnce)
{
    QSet<QByteArray> paths;
    for (const char* path : {"", "/usr//bin/", "/usr/bin", "/usr/lib/../bin"})
        insertCleanPath(paths, path);
    EXPECT_EQ(paths, QSet<QByteArray>{"/usr/bin"});
}

TEST(Storage, LongestMountPointHoldsThePath)
{
    // /mnt is listed twice; the later mount covers the earlier one, so cifs counts.
    const QList<MountEntry> mounts = {{"/", "ext4"},
                                      {"/home", "nfs4"},
                                      {"/home/alice", "ext4"},
                                      {"/mnt", "ext4"},
                                      {"/mnt", "cifs"}};
    // A mount point matches whole path components: /home/alicea belongs to /home and not to
    // /home/alice, and /homework to the root. /home/../etc is resolved first and so leaves /home.
    const struct {
        const char* path;
        const char* mountPoint;
        bool network;
    } cases[] = {
        {"/home/alice/x", "/home/alice", false},
        {"/home/alicea", "/home", true},
        {"/homework", "/", false},
        {"/home/", "/home", true},
        {"/mnt/x", "/mnt", true},
        {"/home/../etc", "/", false},
    };
    for (const auto& [path, mountPoint, network] : cases) {
        EXPECT_EQ(findMountPointForPath(path, mounts)->mountPoint, mountPoint) << path;
        EXPECT_EQ(isNetworkFileSystemPath(path, mounts), network) << path;
    }
    EXPECT_FALSE(findMountPointForPath("/x", {}));
    // Type names are compared with their case, as the mount table writes them in small letters.
    EXPECT_FALSE(isNetworkFileSystemType("NFS"));
}

TEST(Storage, OpenFolderOnANetwork)
{
    const QTemporaryDir folder;
    const int descriptor =
        open(QFile::encodeName(folder.path()).constData(), O_DIRECTORY | O_RDONLY);
    ASSERT_GE(descriptor, 0);
    // The system knows an open folder by its resolved path, so the expected value has to be
    // canonical too.
    EXPECT_EQ(pathOfFileDescriptor(descriptor), QFileInfo(folder.path()).canonicalFilePath());
    EXPECT_TRUE(isNetworkFileSystemAt(descriptor, "x", {{"/", "nfs"}}));
    EXPECT_FALSE(isNetworkFileSystemAt(descriptor, "x", {{"/", "ext4"}}));
    // Once closed, the number no longer leads to a path. The answer then falls to the cautious
    // side, even though the table holds a local file system alone.
    close(descriptor);
    EXPECT_TRUE(isNetworkFileSystemAt(descriptor, "x", {{"/", "ext4"}})) << "unknown counts as one";
}

// A path that doesn't exist gives 0 free bytes, the same as a full disk, so the number alone
// doesn't tell the two apart.
TEST(Storage, SpaceOfAMissingPathIsNothing)
{
    EXPECT_EQ(availableDiskSpace("/no/such/path"), 0U);
    EXPECT_GT(rootDiskSpace().total, 0U);
    EXPECT_GE(rootDiskSpace().total, rootDiskSpace().available);
}

} // namespace
