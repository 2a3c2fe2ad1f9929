/*
 * Checks that booster writers hand a region of a file, or a byte array, to a device in limited
 * pieces. The helpers call write() on one writer until it returns false, noting each call's byte
 * count or the text of the exception that ended it. Within a test, what the writers deliver
 * collects in one shared buffer. The last test joins such writers into a request.
 */
#include "transport/booster_writer.h"

#include <QBuffer>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

class BoosterWriterTest : public testing::Test {
protected:
    BoosterWriterTest() { m_out.open(QIODevice::WriteOnly); }

    QString fileOf(const QByteArray& content)
    {
        // A second call in the same test overwrites this file. The local QFile closes on return,
        // so the content is flushed before a writer opens it.
        const QString path = m_folder.filePath("file");
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
        return path;
    }

    // How many bytes each call delivered, until the writer has none left.
    QList<quint64> deliver(ZT::BoosterWriter& writer, quint64 maxBytes)
    {
        QList<quint64> steps;
        // The last call's count is kept too, so a writer with nothing to deliver gives {0} and not
        // an empty list.
        for (bool more = true; more;) {
            quint64 written = 0;
            more = writer.write(m_out, maxBytes, written);
            steps << written;
        }
        return steps;
    }

    std::string failureOf(ZT::BoosterWriter& writer)
    {
        try {
            deliver(writer, 1'000'000);
        } catch (const std::runtime_error& error) {
            return error.what();
        }
        return {};
    }

    QTemporaryDir m_folder;
    QBuffer m_out;
};

} // namespace

TEST_F(BoosterWriterTest, delivers_a_region_in_pieces)
{
    QByteArray content(100'000, Qt::Uninitialized);
    for (qsizetype i = 0; i < content.size(); ++i)
        content[i] = static_cast<char>(i * 7 + i / 256);
    // With 0 as last argument the region runs from byte 10 to the end of the file: 100,000 - 10 =
    // 99,990 bytes. A million are allowed per call, yet the first delivers 65,536, which leaves
    // 34,454.
    ZT::BoosterWriterFromFile file(fileOf(content), 10, 0);
    EXPECT_EQ(file.length(), 99'990u);
    EXPECT_EQ(deliver(file, 1'000'000), (QList<quint64>{65'536, 34'454}));
    ZT::BoosterWriterFromByteArray bytes("abcde");
    EXPECT_EQ(deliver(bytes, 3), (QList<quint64>{3, 2}));
    ZT::BoosterWriterFromByteArray nothing({});
    EXPECT_EQ(deliver(nothing, 3), QList<quint64>{0});
    EXPECT_EQ(m_out.data(), content.sliced(10) + "abcde");
}

TEST_F(BoosterWriterTest, tells_of_a_delivered_file_once)
{
    QList<quint64> delivered;
    bool destroyed = false;
    ZT::BoosterWriterFromFile::setFileCompletionHook([&](quint64 length) { delivered << length; });
    {
        ZT::BoosterWriterFromFile file(fileOf("12345"), 0, 0);
        // The callback runs when the writer is destroyed, not when the data is through, and its
        // exception must not leave the destructor.
        file.setOnComplete([&] {
            destroyed = true;
            throw std::runtime_error("is logged");
        });
        deliver(file, 100);
        deliver(file, 100);
        EXPECT_FALSE(destroyed);
    }
    EXPECT_TRUE(destroyed);
    EXPECT_EQ(delivered, QList<quint64>{5});
    // The hook outlives the writer and refers to the local list, so it is cleared before that list
    // goes away.
    ZT::BoosterWriterFromFile::setFileCompletionHook({});
}

TEST_F(BoosterWriterTest, fails_when_the_file_is_not_what_it_was)
{
    using testing::StartsWith;
    const QString path = fileOf(QByteArray(200'000, 'x'));
    ZT::BoosterWriterFromFile shorter(path, 0, 0);
    quint64 written = 0;
    EXPECT_TRUE(shorter.write(m_out, 65'536, written));
    // Cut to what was already delivered, the file has nothing left for the next read.
    ASSERT_TRUE(QFile::resize(path, 65'536));
    EXPECT_THAT(failureOf(shorter), StartsWith("I/O error during file read step: reason="));

    ZT::BoosterWriterFromFile grown(path, 10, 1000);
    EXPECT_THAT(failureOf(grown), StartsWith("I/O error during file size consistency check step"));
    EXPECT_THAT(failureOf(grown), StartsWith("I/O error during file size")); // also a second time
    for (const quint64 start : {1000, 65'536}) {
        ZT::BoosterWriterFromFile backwards(path, start, 10);
        EXPECT_THAT(failureOf(backwards), StartsWith("I/O error during file size")) << start;
    }
    ZT::BoosterWriterFromFile missing(path + "x", 0, 0);
    EXPECT_THAT(failureOf(missing), StartsWith("I/O error during file open step"));

    // This comes last because the cases above need the buffer open.
    m_out.close();
    ZT::BoosterWriterFromByteArray bytes("abc");
    EXPECT_THAT(failureOf(bytes), StartsWith("I/O error during write step"));
}

TEST_F(BoosterWriterTest, is_part_of_a_request)
{
    BoosterRequest header;
    header.type = BR_REQUEST_DOWNLOAD_FILE_2;
    ZT::BoosterRequestOut request(header, 5, "body");
    ZT::appendByteArrayWriter(request, "more");
    EXPECT_EQ(request.totalLength(), 8u);
    EXPECT_EQ(request.type, header.type);
    EXPECT_EQ(ZT::BoosterRequestOut(header, 5, {}).id, request.id + 1);
    // The type is shown as a number and as its four bytes, highest first: 1684817481 is
    // 0x646C4649, which reads dlFI.
    EXPECT_EQ(ZT::describeBoosterRequestMessage({7, header, -1, 3}),
              "msgSvcId=-1 socketId=3 reqId=7 reqType=1684817481(dlFI)");
}
