/*
 * Checks that openFileTail hands out the last bytes of a file, ready to be read, with their size
 * and hash. A limit beyond the length gives the whole file, and a missing path or a folder gives
 * no file.
 */
#include "adminserver/file_excerpt.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(FileExcerpt, IsTheEndOfAFile)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("log");
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("0123456789");
    // Closing writes out the ten digits, which are read through another handle below.
    file.close();

    const struct {
        qint64 limit;
        const char* tail;
    } cases[] = {{4, "6789"}, {10, "0123456789"}, {1000, "0123456789"}};
    for (const auto& [limit, tail] : cases) {
        const FileExcerpt excerpt = openFileTail(path, limit);
        ASSERT_TRUE(excerpt.file) << limit;
        EXPECT_EQ(excerpt.file->read(excerpt.size), tail) << limit;
    }
    // md5sum of "6789"
    EXPECT_EQ(openFileTail(path, 4).hash.toHex(), "46d045ff5190f6ea93739da6c0aa19bc");
    EXPECT_FALSE(openFileTail(folder.filePath("none"), 4).file);
    EXPECT_FALSE(openFileTail(folder.path(), 4).file);
}
