/*
 * Checks the paths under which contents are stored, the CRCs over them and the helpers that read
 * and write whole files. Expected CRCs come straight from zlib, and files live in a temporary
 * folder that the fixture removes. Failures are provoked with missing folders, a file that shrinks
 * while it is read, and a device that is always full.
 */
#include "filesets/store/store_files.h"

#include "filesets/store/fileset_paths.h"
#include "runtime/host/files.h"

#include <QBuffer>
#include <QDir>
#include <QRandomGenerator>
#include <QTemporaryDir>

#include <gtest/gtest.h>
#include <zlib.h>

namespace {

quint32 zlibCrc(const QByteArray& bytes)
{
    return crc32(0, reinterpret_cast<const Bytef*>(bytes.constData()), bytes.size());
}

class StoreFiles : public testing::Test {
protected:
    // Cuts off what an existing file of that name held. The file is closed on return, so the bytes
    // can be read by then.
    QString write(const QString& name, const QByteArray& bytes) const
    {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
        return file.fileName();
    }

    // Opens, and refuses what is flushed.
    QString onFullDisk(const QString& name) const
    {
        // On Linux, writes to /dev/full fail with ENOSPC; the link gives that device a name within
        // the folder.
        EXPECT_TRUE(QFile::link("/dev/full", folder.filePath(name)));
        return folder.filePath(name);
    }

    QTemporaryDir folder;
};

TEST_F(StoreFiles, NamesOfTheStore)
{
    // A numbered folder takes the id rounded down to hundreds: 12345 goes to 12300.ZTD and 99 to
    // 0.ZTD. A letter that a function doesn't know gives an empty path. The "%2" in one base path
    // must survive the filling in of the number.
    const std::pair<QString, const char*> names[] = {
        {filesetRevisionZtdPath("/d", 99, 'D'), "/d/0.ZTD/ZT99D"},
        {filesetRevisionZtdPath("/d", 100, 'R'), "/d/100.ZTD/ZT100R"},
        {filesetRevisionZtdPath("/d", 4294967295, 'D'), "/d/4294967200.ZTD/ZT4294967295D"},
        {filesetRevisionZtdPath("/d", 1, 'F'), ""},
        {filesetRevisionZtdTempPath("/d", 12345, 'D'), "/d/12300.ZTD/ZT12345D.tmp"},
        {filesetContainerPath("/d", 12345, 'D'), "/d/12300.ZTD/ZT12345C-D"},
        {filesetContainerPath("/d", 12345, 'R'), "/d/12300.ZTD/ZT12345C-R"},
        {filesetContainerPath("/d", 7, 'F'), "/d/FILESETS/ZT7C"},
        {filesetContainerPath("/d", 7, 'X'), "/d/FILESETS/temp-ZT7C"},
        {filesetContainerPath("/d", 7, 'Z'), ""},
        {filesetsZtFolderPath("/d", 7), "/d/FILESETS/ZT7F"},
        {filesetsTempZtFolderPath("/d", 7), "/d/FILESETS/temp-ZT7F"},
        {filesetsVersionFolderPath("/d", 7, 3), "/d/FILESETS/ZT7v3F"},
        {filesetsVersionFolderTempPath("/d", 7, 3), "/d/FILESETS/ZT7v3F.tmp"},
        {adminWorkPath("/d", 12345, 'R'), "/d/ADMINWORK/ZT12345R"},
        {adminWorkPath("/d", 12345, 'E'), ""},
        {adminWorkFolderPath("/d"), "/d/ADMINWORK"},
        {filesetsFolderPath("/d"), "/d/FILESETS"},
        {reinstallFolderPath("/d", 5000000000), "/d/REINSTALL/ZT5000000000FR"},
        {filesetFolderPath("/d%2", 250, 'D', false), "/d%2/200.ZTD/ZT250D"},
        {filesetFolderPath("/d", 250, 'D', true), "/d/ADMINWORK/ZT250D"},
        {filesetFolderPath("/d", 250, 'F', true), "/d/FILESETS/ZT250F"},
        {filesetFolderPath("/d", 250, 'X', false), ""},
        {filesetPackagePath("/t", 7), "/t/7.fileset"},
    };
    for (const auto& [built, name] : names)
        EXPECT_EQ(built.toStdString(), name);
}

TEST_F(StoreFiles, CrcsAreZlibsOverTheWhole)
{
    QByteArray bytes(200000, 0);
    // The fixed seed gives the same bytes on every run.
    QRandomGenerator(1).fillRange(reinterpret_cast<quint32*>(bytes.data()), bytes.size() / 4);
    // The CRC of an empty file is 0, which must still differ from having no CRC.
    for (const int size : {0, 1, 51199, 51200, 51201, 200000})
        EXPECT_EQ(tryCrc32OfFile(write("file", bytes.left(size))), zlibCrc(bytes.left(size)));

    QBuffer device(&bytes);
    device.open(QIODevice::ReadOnly);
    quint32 crc = 0;
    EXPECT_TRUE(updateCrc32FromDevice(device, crc, 60000));
    EXPECT_EQ(device.pos(), 60000);
    // zlib's own crc32() returns 0 for a null buffer, which would lose the sum of the first 60000
    // bytes.
    updateCrc32(crc, nullptr, 0);
    updateCrc32(crc, bytes.mid(60000));
    EXPECT_EQ(crc, zlibCrc(bytes));
}

TEST_F(StoreFiles, FailedReadIsNoCrc)
{
    EXPECT_FALSE(tryCrc32OfFile(folder.filePath("missing")));
    EXPECT_FALSE(tryCrc32OfFile(folder.path()));
    // Here 0 stands for a failure too, so a caller can't tell a missing file from an empty one.
    EXPECT_EQ(crc32OfFile(folder.filePath("missing")), 0U);

    QFile shrinking(write("file", QByteArray(200000, 'x')));
    ASSERT_TRUE(shrinking.open(QIODevice::ReadOnly));
    quint32 crc = 0;
    ASSERT_TRUE(updateCrc32FromDevice(shrinking, crc, 100000));
    // Empties the same file while it is open, so the second 100000 bytes can't be read and the sum
    // so far is dropped.
    write("file", "");
    EXPECT_FALSE(updateCrc32FromDevice(shrinking, crc, 100000));
    EXPECT_EQ(crc, 0U);
}

TEST_F(StoreFiles, SideFiles)
{
    // The folder 12300.ZTD isn't there yet, and it isn't made on the way.
    EXPECT_EQ(addCRCFileForFileID(12345, 1, 'R', folder.path()), -1);
    EXPECT_EQ(getCRCFromCRCFileForFileID(12345, 'R', folder.path()), 0U);

    QDir(folder.path()).mkdir("12300.ZTD");
    const QString path = write("12300.ZTD/ZT12345C-R", "a longer one");
    // Returns the number of bytes written. They are stored with the highest first, and nothing of
    // the longer text remains.
    EXPECT_EQ(addCRCFileForFileID(12345, 0x01020304, 'R', folder.path()), 4);
    EXPECT_EQ(readFileContents(path), "\x01\x02\x03\x04");
    EXPECT_EQ(getCRCFromCRCFileForFileID(12345, 'R', folder.path()), 0x01020304U);

    write("12300.ZTD/ZT12345C-R", "\xfe\x02");
    // With two bytes in the file, the missing low ones count as zero.
    EXPECT_EQ(getCRCFromCRCFileForFileID(12345, 'R', folder.path()), 0xfe020000U);

    onFullDisk("12300.ZTD/ZT12345C-D");
    EXPECT_EQ(addCRCFileForFileID(12345, 1, 'D', folder.path()), -1);
}

TEST_F(StoreFiles, WholeFiles)
{
    const QString path = write("file", "a longer one");
    QByteArray bytes;
    EXPECT_EQ(writeBytesToFile("abc", path), 0);
    // Empty content is refused before the file is touched: the next read still finds "abc".
    EXPECT_EQ(writeBytesToFile({}, path), -2);
    EXPECT_EQ(readWholeFile(bytes, path), 0);
    EXPECT_EQ(readWholeFile(bytes, "/dev/null"), -1);
    // Reading appends a zero byte, hence 4 bytes, and the failed read of /dev/null left them
    // alone.
    EXPECT_EQ(bytes, QByteArray("abc\0", 4));

    EXPECT_EQ(writeBytesToFile("abc", folder.filePath("no/folder")), -1);
    const QString full = onFullDisk("full");
    EXPECT_EQ(writeBytesToFile("abc", full), -3);
    // exists() follows links and /dev/full itself remains, so false means that the link was
    // removed.
    EXPECT_FALSE(QFile::exists(full));
}

} // namespace
