#include "adminserver/file_excerpt.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(FileExcerpt, HoldsTheBeginningOrTheEnd)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("log");
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("0123456789");
    file.close();

    const struct {
        qint64 limit;
        const char* head;
        const char* tail;
    } cases[] = {
        {4, "0123", "6789"},
        {10, "0123456789", "0123456789"},
        {1000, "0123456789", "0123456789"},
        {0, "0123456789", "0123456789"},
        {-1, "", ""},
    };
    for (const auto& [limit, head, tail] : cases) {
        EXPECT_EQ(readFileHead(path, limit).data(), head) << limit;
        EXPECT_EQ(readFileTail(path, limit).data(), tail) << limit;
    }

    // md5sum of "6789", and of nothing
    const auto hash = [](const gpb_server::PartialFileData& excerpt) {
        return QByteArray::fromStdString(excerpt.hash()).toHex();
    };
    EXPECT_EQ(hash(readFileTail(path, 4)), "46d045ff5190f6ea93739da6c0aa19bc");
    EXPECT_EQ(hash(readFileTail(folder.filePath("none"), 4)), "d41d8cd98f00b204e9800998ecf8427e");
}
