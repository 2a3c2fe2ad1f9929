/*
 * Asks a running file server for files, containers, lists, sizes and properties, and checks the
 * headers, bodies and counts that come back. Store publishes one fileset with a small and a large
 * file; the tests then change the database or the files on disk and ask again, often while an
 * earlier download is still under way. Requests are written as words: a kind of four letters, the
 * fork, and named parameters. The last two tests call the file map and the request counters
 * directly, without a server.
 */
#include "clientserver/file_server/file_map.h"
#include "clientserver/served_requests.h"
#include "filesets/formats/mini_xml.h"
#include "filesets/store/fileset_paths.h"
#include "rest/rest_client.h"
#include "support/downloads.h"
#include "support/message_text.h"
#include "transport/download_list.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QRandomGenerator>
#include <QRegularExpression>

namespace {

// Fills whole 32-bit words, so a size that isn't a multiple of four would leave zeros at the end.
// In random content a piece that is lost or out of place shows in a comparison.
QByteArray noise(qsizetype size)
{
    QByteArray bytes(size, 0);
    QRandomGenerator::global()->fillRange(reinterpret_cast<quint32*>(bytes.data()), size / 4);
    return bytes;
}

// A published fileset with one file of two forks, and one that no socket's buffers can hold.
struct Store : DownloadServer {
    Store()
    {
        uploadFork(database(), small, "resource", 'R');
        publish();
    }

    QString pathOf(quint32 file) const { return filesetRevisionZtdPath(data, file, 'D'); }
    // Asks, and waits until the answer has begun; reads no more of it.
    std::unique_ptr<QSslSocket> begin(const QString& words)
    {
        auto socket = send(words);
        // With so small a buffer the client stops taking data, and the server is left with an
        // answer that it can't finish yet.
        socket->setReadBufferSize(4096);
        EXPECT_TRUE(waitForAvailable(*socket, BoosterReply::kSizeVersion2, 25'000));
        return socket;
    }
    static QByteArray finish(QSslSocket& socket)
    {
        // Zero lifts the limit, so the rest can flow in. The header is still in front of it and is
        // cut off.
        socket.setReadBufferSize(0);
        return restOf(socket).mid(BoosterReply::kSizeVersion2);
    }

    const QString& data = serverPaths().dataFolder;
    const QByteArray largeContent = noise(24 << 20);
    // Members are initialised in the order they are declared: the fileset before the files that go
    // into it, and largeContent before its upload. The constructor's body, which adds the second
    // fork and publishes, comes last.
    const quint32 revision = makeFileset(database(), "App");
    const quint32 small = uploadFile(database(), revision, "123456789", "small");
    const quint32 large = uploadFile(database(), revision, largeContent, "large");
};

// This is the CRC-32 of "123456789", the algorithm's usual check value; one request below gives it
// in decimal, as 3421780262.
constexpr quint32 kCrcOfSmall = 0xCBF43926;

TEST(FileServer, SendsOneFileOrTellsItsSize)
{
    if (!inOwnFolders(Network::Own))
        return;
    Store store;
    const QByteArray container = readFileContents(filesetsZtFolderPath(store.data, store.revision));
    const quint64 containerSize = quint64(container.size());
    // The size is that of the whole fork, even if less is sent: offset=7 gives 9 and "89", an
    // offset past the end gives 9 and nothing. A matching crc spares the body as well, while crc=1
    // brings all of it. A download of the container ignores the version, but the question for its
    // size doesn't: version 2 isn't there yet and yields -1.
    const struct {
        const char* request; // %1 is the small file, %2 the revision
        qint16 status;
        char letter;
        quint64 size;
        QByteArray body;
    } cases[] = {
        {"dlFI:D id=%1", 0, 'L', 9, "123456789"},
        {"dlFi:D id=%1", 0, 'L', 9, "123456789"},
        {"dlFI:R id=%1", 0, 'L', 8, "resource"},
        {"dlFI:D id=%1 offset=7", 0, 'L', 9, "89"},
        {"dlFI:D id=%1 offset=10", 0, 'L', 9, ""},
        {"dlFI:D id=%1 offset=18446744073709551615", 0, 'L', 9, ""},
        {"dlFI:D id=%1 crc=3421780262", 0, 'L', 9, ""},
        {"dlFI:D id=%1 crc=1", 0, 'L', 9, "123456789"},
        {"dlFI:F id=%2 version=77", 0, 'L', containerSize, container},
        {"dlFI:D id=5", -1, 'L', 0, ""},
        {"dlFi:F id=5", -1, 'L', 0, ""},
        {"gFIN:R id=%1", 0, 'L', 8, ""},
        {"gFIn:F id=%2 version=1", 0, 'L', containerSize, ""},
        {"gFIn:F id=%2 version=2", -1, 'F', 0, ""},
        {"gFIn:M id=%1", -1, 'M', 0, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.request);
        const Download got = store.get(QString(c.request)
                                           .replace("%1", toText(store.small))
                                           .replace("%2", toText(store.revision)));
        ASSERT_TRUE(got.header);
        EXPECT_EQ(got.header->status, c.status);
        // The letter is 'L' except where the size of something missing is asked for; there it is
        // the fork from the request.
        EXPECT_EQ(got.header->platform, c.letter);
        EXPECT_EQ(got.header->size(), c.size);
        EXPECT_EQ(got.body, c.body);
    }
    EXPECT_EQ(store.get(fillText("dlFI:D id=%1", store.small)).header->crc, kCrcOfSmall);
    // A fork that the server doesn't know gets no header at all, unlike a missing file, which gets
    // status -1.
    EXPECT_FALSE(store.get(fillText("dlFI:P id=%1", store.small)).header);
    // For what is missing, the fields of the size carry the id and the version that were asked
    // for.
    const BoosterReply unknown = store.get("gFIN:F id=5 version=6").header.value();
    EXPECT_EQ(std::pair(unknown.sizeHigh, unknown.word24), std::pair(5u, 6u));

    // Writing 7 bytes at 5 GiB - 7 makes a file of 5 GiB that takes hardly any room on disk.
    // Resumed at 5 GiB - 9, it yields two zeros from the gap and then the text. Its size doesn't
    // fit into 32 bits, so both halves in the header count.
    QFile sparse(store.pathOf(store.small + 50));
    ASSERT_TRUE(sparse.open(QIODevice::WriteOnly) && sparse.seek((5LL << 30) - 7));
    sparse.write("the end");
    sparse.close();
    const Download resumed =
        store.get(fillText("dlFI:D id=%1 offset=%2", store.small + 50, (5LL << 30) - 9));
    EXPECT_EQ(resumed.header->size(), 5ULL << 30);
    EXPECT_EQ(resumed.body, QByteArray("\0\0the end", 9));
    EXPECT_EQ(store.get(fillText("gFIN:D id=%1", store.small + 50)).header->size(), 5ULL << 30);
}

TEST(FileServer, CountsDownloadsApartFromOtherRequests)
{
    if (!inOwnFolders(Network::Own))
        return;
    Store store;
    const auto served = [&] {
        quint64 count = 0;
        EXPECT_EQ(MiniXML::getUInt64(store.get("ZTBg").body, "numFilesServed", count),
                  MiniXML::Found);
        return count;
    };
    const auto countsManifests = [] {
        return RestClient::sendGet(QNetworkRequest(QUrl("http://127.0.0.1:21103/metrics")))
            .body.contains("type=\"BR_REQUEST_DOWNLOAD_FILE_2\"");
    };
    EXPECT_EQ(store.get(fillText("dlFI:D id=%1", store.small)).body, "123456789");
    EXPECT_EQ(served(), 1u);
    EXPECT_FALSE(countsManifests());
    // The imaging manifests leave the number of files at 1. They show up in the metrics under a
    // type of their own, which is waited for, as it may appear after the answer.
    EXPECT_TRUE(store.get("dlFI:I").header); // by a worker, too
    EXPECT_EQ(served(), 1u);
    EXPECT_TRUE(waitFor(countsManifests));
}

TEST(FileServer, SendsListsAndProperties)
{
    if (!inOwnFolders(Network::Own))
        return;
    Store store;
    // An entry as a booster writes it: the gaps hold anything.
    const QByteArray entry = QByteArray::fromHex(
        fillText("ffffffff %1 00000000 44 ffffffffffffffffffffff 0000000000000002 ffffffff "
                 "0000000000000009 ffffffff",
                 QString::number(store.small, 16).rightJustified(8, '0'))
            .toLatin1());
    const auto socket = store.send("dLAF param1=2000"); // more than the socket holds unread
    socket->write(entry.repeated(2000));
    // Each entry names fork 0x44, which is 'D', offset 2 and size 9, so it contributes the seven
    // bytes from the third on.
    EXPECT_EQ(Store::finish(*socket), QByteArray("3456789").repeated(2000));
    const QByteArray metrics =
        RestClient::sendGet(QNetworkRequest(QUrl("http://127.0.0.1:21103/metrics"))).body;
    const QRegularExpression received("\ntcp_received_bytes_total\\S* (\\d+)");
    // An entry has 48 bytes, so the list alone makes 96000. What follows a request has to be
    // counted as received too.
    EXPECT_GE(received.match(metrics).captured(1).toInt(), 2000 * entry.size());

    // File 5 doesn't exist, but with a size of 0 it adds nothing and doesn't fail the list.
    const QString whole = fillText("dLAF file=%1:R:8 file=5:D:0 file=%2:D:%3 file=%1:D:9",
                                   store.small, store.large, store.largeContent.size());
    EXPECT_TRUE(store.get(whole).body == "resource" + store.largeContent + "123456789");
    EXPECT_EQ(store.get("dLAF").header->status, 0);

    // The second entry asks for version 2 of a container that is at version 1, and the third gives
    // 7 as the size of a fork of 8 bytes. Without list_missing the header names just the first of
    // these, and nothing is sent, not even the sound entry.
    const QString broken =
        fillText("dLAF file=%1:D:9 file=%2:F:1:2 file=%1:R:7", store.small, store.revision);
    const Download first = store.get(broken);
    EXPECT_EQ(std::tuple(first.header->status, first.header->platform, first.header->sizeHigh,
                         first.header->word24, first.body.size()),
              std::tuple(-1, 'F', store.revision, 2u, 0));
    const Download all = store.get(broken + " list_missing=1");
    EXPECT_EQ(std::tuple(all.header->status, all.header->platform, all.header->size()),
              std::tuple(-1, 'L', 22u));
    // A count in four bytes, then id, version and fork of each, nine bytes: 4 + 2 * 9 = 22.
    QByteArray list;
    QDataStream(&list, QIODevice::WriteOnly)
        << 2 << store.revision << 2 << qint8('F') << store.small << 0 << qint8('R');
    EXPECT_EQ(all.body, list);

    const Download properties = store.get(
        fillText("ZSpt revision=%1:2 revision=%1:1 revision=5:1 revision=%1:1", store.revision));
    EXPECT_EQ(properties.header->size(), quint64(properties.body.size()));
    QStringList lines;
    const auto answer = messageIn<gpb_server::FilesetPropertiesList>(properties.body);
    for (const auto& it : answer.fs_property())
        lines << fillText("%1/%2 %3 %4", it.id(), it.version(), it.found(),
                          parsePlist(it.plist_data().c_str()).values["name"].toString());
    // The pair that was asked for twice comes once, and the order isn't that of the request. What
    // is missing is listed too, with found false and no name.
    EXPECT_EQ(lines.join(','), fillText("5/1 false ,%1/1 true App,%1/2 false ", store.revision));

    // Times 48 in 32 bits, the first is 0.
    for (const char* absurd : {"dLAF param1=268435456", "ZSpt param1=67108865"})
        EXPECT_FALSE(store.get(absurd).header) << absurd;
}

// As many as a console can upload into one fileset.
TEST(FileServer, ADeviceCanAskForAMillionFilesAtOnce)
{
    if (!inOwnFolders(Network::Own))
        return;
    Store store;
    store.issue("own", "M101");
    const auto socket = store.send("dLAF param1=1000000", "own");
    socket->write(downloadListEntry({}).repeated(1'000'000)); // all empty
    const Download answer = Store::split("dLAF", Store::restOf(*socket));
    ASSERT_TRUE(answer.header);
    EXPECT_EQ(answer.header->status, 0);

    // It can't take all the room that there is for such lists.
    std::vector<std::unique_ptr<QSslSocket>> greedy;
    // At 48 bytes an entry, each announces 62.4 million bytes and sends none of them. Two are let
    // in and one is turned away.
    for (int i = 0; i < 3; ++i)
        greedy.push_back(store.send("dLAF param1=1300000", "own"));
    EXPECT_TRUE(waitFor([&] {
        return std::ranges::count(greedy, QAbstractSocket::UnconnectedState, &QSslSocket::state) ==
               1;
    }));

    // Others can, however many have begun and are slow.
    std::vector<std::unique_ptr<QSslSocket>> slow;
    for (int i = 0; i < 10; ++i)
        slow.push_back(store.send("dLAF param1=1000000"));
    // Here success is that nothing happens, so this takes the full three seconds.
    EXPECT_FALSE(waitFor(
        [&] {
            return std::ranges::count(slow, QAbstractSocket::UnconnectedState, &QSslSocket::state) >
                   0;
        },
        3000));
}

TEST(FileServer, ADownloadEndsWithTheBytesItBeganWith)
{
    if (!inOwnFolders(Network::Own))
        return;
    Store store;
    const QString smallInfo = fillText("gFIN:D id=%1", store.small);
    // Asked before the change as well, so that a remembered size of 9 would show at the end.
    EXPECT_EQ(store.get(smallInfo).header->size(), 9u);
    const auto single = store.begin(fillText("dlFI:D id=%1", store.large));
    const auto list = store.begin(fillText("dLAF file=%1:D:%2 file=%3:D:9 file=%3:R:8", store.large,
                                           store.largeContent.size(), store.small));
    uploadFork(store.database(), store.large, "now short");
    uploadFork(store.database(), store.small, "now longer");
    store.publish();

    EXPECT_TRUE(Store::finish(*single) == store.largeContent);
    // The list stops where an entry no longer fits: the small file now has 10 bytes instead of 9.
    // The fork after it hasn't changed, but isn't sent either.
    EXPECT_TRUE(Store::finish(*list) == store.largeContent); // and no byte of a wrong file
    // The crc is that of the former content, so it must not spare the body any more.
    EXPECT_EQ(store.get(fillText("dlFI:D id=%1 crc=%2", store.small, kCrcOfSmall)).body,
              "now longer");
    EXPECT_EQ(store.get(smallInfo).header->size(), 10u);
}

// As after an update that has built its containers and then failed.
TEST(FileServer, AContainerThatIsNewerThanTheManifestsIsThereForAllRequests)
{
    if (!inOwnFolders(Network::Own))
        return;
    Store store;
    uploadFork(store.database(), store.small, "another");
    store.publish();
    const QByteArray container = readFileContents(filesetsZtFolderPath(store.data, store.revision));
    const QString info = fillText("gFIN:F id=%1 version=", store.revision);
    // The container on disk is at version 2 and answers for version 1 too, while version 3 is
    // still unknown.
    for (const char* version : {"1", "2"})
        EXPECT_EQ(store.get(info + version).header->size(), quint64(container.size())) << version;
    EXPECT_EQ(store.get(info + "3").header->status, -1);
    EXPECT_EQ(store.get(fillText("dLAF file=%1:F:%2:1", store.revision, container.size())).body,
              container);
    const auto properties = messageIn<gpb_server::FilesetPropertiesList>(
        store.get(fillText("ZSpt revision=%1:1", store.revision)).body);
    EXPECT_TRUE(properties.fs_property(0).found());
}

TEST(FileServer, AFileThatIsRestoredIsThereAgain)
{
    if (!inOwnFolders(Network::Own))
        return;
    Store store;
    const QString list = fillText("dLAF file=%1:D:9", store.small);
    const QString info = fillText("gFIN:D id=%1", store.small);
    EXPECT_EQ(store.get(list).body, "123456789");
    writeFork(store.pathOf(store.small), "123");
    store.get(list); // finds out while it sends
    EXPECT_EQ(store.get(list).header->status, -1);
    // The question for the size is answered from the disk at once, with 3 and later 9. After that
    // the list works again, so its failure isn't held against the file for good.
    EXPECT_EQ(store.get(info).header->size(), 3u);
    writeFork(store.pathOf(store.small), "123456789");
    EXPECT_EQ(store.get(info).header->size(), 9u);
    EXPECT_EQ(store.get(list).body, "123456789");
}

TEST(FileServer, TroubleHarmsOnlyItsOwnRequest)
{
    if (!inOwnFolders(Network::Own))
        return;
    Store store;
    const QString large = fillText("dlFI:D id=%1", store.large);
    // This one and the next stay open to the end of the test, so that the server has both a stuck
    // download and an unfinished list when it is told to stop.
    const auto stalled = store.begin(large);
    const auto silent = store.send("dLAF param1=3");
    store.begin(large)->abort();

    // A peer that talks on, and is slow to take the end.
    const auto talker = store.begin(large);
    // When a TCP connection is closed with input unread, the other side may be reset and lose what
    // was still on its way. So the whole content has to arrive in spite of these bytes.
    talker->write(QByteArray(100'000, '?'));
    talker->setReadBufferSize(256 << 10);
    QByteArray got;
    const auto isOver = [&] {
        got += talker->readAll();
        // Both are needed: after the disconnection there may still be data in the buffer.
        return talker->state() == QAbstractSocket::UnconnectedState && talker->atEnd();
    };
    EXPECT_TRUE(waitFor(isOver, 60'000));
    EXPECT_TRUE(got.mid(BoosterReply::kSizeVersion2) == store.largeContent) << got.size();

    // Folders stand where the file and the container belong: the paths exist, but there is nothing
    // to send.
    ASSERT_TRUE(QDir().mkpath(store.pathOf(7)) &&
                QDir().mkpath(filesetsZtFolderPath(store.data, 7)));
    EXPECT_FALSE(store.get("dlFI:D id=7").header);
    EXPECT_EQ(store.get("gFIN:D id=7").header->status, -1);
    EXPECT_EQ(store.get("dLAF file=7:F:4096").header->status, -1);
    QFile::resize(filesetsZtFolderPath(store.data, store.revision), 70);
    const auto properties = messageIn<gpb_server::FilesetPropertiesList>(
        store.get(fillText("ZSpt revision=7:1 revision=%1:1", store.revision)).body);
    EXPECT_FALSE(properties.fs_property(0).found() || properties.fs_property(1).found());
    EXPECT_TRUE(store.process->waitForLog("Failed to read FS container"));

    EXPECT_EQ(store.get(fillText("dlFI:D id=%1", store.small)).body, "123456789");
    store.process->signal(SIGTERM);
    EXPECT_EQ(store.process->waitForEnd(), 0);
    EXPECT_FALSE(store.process->log().contains("did not finish in time"));
}

TEST(FileServer, KeepsToTheBandwidthLimit)
{
    if (!inOwnFolders(Network::Own))
        return;
    DownloadServer server;
    server.database().run("INSERT INTO admin.preferences (id, bandwidth_limit) VALUES (1, 100)");
    const quint32 file =
        uploadFile(server.database(), makeFileset(server.database(), "App"), noise(201 << 10));
    server.publish();
    QElapsedTimer clock;
    clock.start();
    EXPECT_EQ(server.get(fillText("dlFI:D id=%1", file)).body.size(), 201 << 10);
    // At 100 KiB a second, 201 KiB take 2.01 seconds.
    EXPECT_GE(clock.elapsed(), 2000);
}

TEST(FileMap, TheWorkerTellsFilesFromWhatIsMissing)
{
    const QTemporaryDir data;
    writeFork(filesetRevisionZtdPath(data.path(), 5, 'D'), "abc");
    // A folder in place of the fork has to count as missing.
    QDir().mkpath(filesetRevisionZtdPath(data.path(), 5, 'R'));
    ServerFileMapWorker::enqueueFileCheck(5, 'D', data.path());
    ServerFileMapWorker::enqueueFileCheck(5, 'R', data.path());
    EXPECT_TRUE(waitFor([] { return knownFileSize(5, 'D') && isKnownMissingFile(5, 'R'); }));
    // A size that is already known isn't replaced by this call; only clearing the map makes room
    // for another.
    recordKnownFileSize(5, 'D', 4);
    EXPECT_EQ(knownFileSize(5, 'D'), 3u);
    clearFileMap();
    EXPECT_FALSE(knownFileSize(5, 'D') || isKnownMissingFile(5, 'R'));
}

TEST(ServedRequests, CountsWholeKilobytesOfEach)
{
    // Each is rounded down by itself: 0 + 1 = 1, whereas the sum of 3070 bytes would give 2. The
    // counters belong to the process, so nothing may have been counted before.
    countServedRequest(1023);
    countServedRequest(2047);
    EXPECT_EQ(servedRequests().count, 2u);
    EXPECT_EQ(servedRequests().kilobytes, 1u);
}

} // namespace
