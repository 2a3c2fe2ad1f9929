// Large filesets through a running admin server process, each request beside the bare work in the
// same run: the same bytes over a plain QSslSocket to the disk, the same rows through COPY or
// SELECT. Needs 4 GiB in the temporary folder.

#include "filesets/store/store_files.h"
#include "filesets/store/work_copies.h"
#include "runtime/db/fast_copy.h"
#include "runtime/host/files.h"
#include "support/admin_server.h"
#include "support/filesets.h"
#include "transport/frame.h"
#include "ztconsole/transfers.h"

#include <QRandomGenerator>
#include <QSslKey>
#include <QTcpServer>

#include <future>
#include <thread>

#include <fcntl.h>
#include <unistd.h>
#include <zlib.h>

using namespace gpb_server;

namespace {

// The sizes must divide evenly: a fork is 512 chunks and a chunk is 16 pieces. The loops below
// send whole chunks and pieces and have no case for a remainder.
constexpr qint64 kChunkSize = 4 << 20;
constexpr qint64 kForkSize = 2ll << 30;
constexpr qint64 kPieceSize = 256 << 10;
constexpr int kFiles = 100'000;
constexpr int kFolders = 5'000;
// The left join keeps files that have no security descriptor. The text ends in WHERE, so each user
// of it must add a condition.
constexpr char kFileColumns[] =
    "SELECT f.*, sd, r.fileset_id FROM admin.file f LEFT JOIN admin.security_descriptor ON "
    "f.id = object_id JOIN admin.fileset_revision r ON r.id = f.fileset_revision_id WHERE ";

double seconds(const std::function<void()>& work)
{
    QElapsedTimer clock;
    clock.start();
    work();
    return double(clock.nsecsElapsed()) / 1e9;
}

// Runs the work five times and keeps the shortest, so it suits only work that can be repeated
// without changing what the next round finds.
double bestOfFive(const std::function<void()>& work)
{
    double best = seconds(work);
    for (int round = 1; round < 5; ++round)
        best = std::min(best, seconds(work));
    return best;
}

// Takes seconds and prints milliseconds. 0.3 against a bare 0.1 gives 3.00 times, which just meets
// a goal of 3.
void printTimes(const char* name, double measured, double bare, int goal)
{
    std::printf("%-34s %8.1f ms   bare %8.1f ms   %.2f times (goal: at most %d)\n", name,
                measured * 1e3, bare * 1e3, measured / bare, goal);
}

// Takes the seconds for one whole fork. 4 s against a bare 3 s give 512 and 683 MiB/s, and a ratio
// of 0.75; here a higher ratio is better.
void printSpeeds(const char* name, double measured, double bare)
{
    constexpr double kMebibytes = kForkSize >> 20;
    std::printf("%-34s %8.0f MiB/s bare %8.0f MiB/s  %.2f (goal: at least 0.6)\n", name,
                kMebibytes / measured, kMebibytes / bare, bare / measured);
}

// Sends the chunk over and over to a thread that writes it into a file.
void bareTlsCopy(const QByteArray& chunk, const QString& path)
{
    // Hands the port to the sending side, which waits for it and so can't connect before the
    // listener is there.
    std::promise<quint16> port;
    std::jthread receiver([&] {
        struct Listener : QTcpServer {
            // Keeps the bare descriptor where QTcpServer would make a plain QTcpSocket of it, so
            // that the QSslSocket below can take the connection over.
            void incomingConnection(qintptr accepted) override { descriptor = accepted; }
            qintptr descriptor = -1;
        } listener;
        listener.listen(QHostAddress::LocalHost);
        port.set_value(listener.serverPort());
        listener.waitForNewConnection(30'000);
        QSslSocket socket;
        socket.setSocketDescriptor(listener.descriptor);
        socket.setLocalCertificate(serverCertificatePath());
        const QByteArray key = readFileContents(serverKeyPath());
        const QSslKey rsa(key, QSsl::Rsa);
        // The key file may hold either kind. A key read as the wrong kind is null, and then it is
        // read as an elliptic curve key.
        socket.setPrivateKey(rsa.isNull() ? QSslKey(key, QSsl::Ec) : rsa);
        socket.setPeerVerifyMode(QSslSocket::VerifyNone);
        socket.setSocketOption(QAbstractSocket::ReceiveBufferSizeSocketOption, kPieceSize);
        socket.startServerEncryption();
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly | QIODevice::Unbuffered));
        QByteArray piece(kPieceSize, 0);
        // A read may bring less than a piece, so only what came is counted. Write-out is started
        // each time the rest passes below a multiple of 4 MiB: at the first read, as 2048 MiB
        // becomes less, then below 2044, and so on.
        for (qint64 left = kForkSize; left > 0;) {
            ASSERT_TRUE(waitForAvailable(socket, 1, kIoTimeoutMs));
            const qint64 count = socket.read(piece.data(), piece.size());
            ASSERT_EQ(file.write(piece.constData(), count), count);
            // The disk works meanwhile, as it does for the server.
            if ((left - count) / kChunkSize != left / kChunkSize)
                sync_file_range(file.handle(), 0, 0, SYNC_FILE_RANGE_WRITE);
            left -= count;
        }
        // Waits until the data is on the disk, so that the bare time doesn't end with bytes still
        // in the page cache. The download is timed the same way.
        fdatasync(file.handle());
    });
    QSslSocket socket;
    socket.setPeerVerifyMode(QSslSocket::VerifyNone);
    socket.connectToHostEncrypted("127.0.0.1", port.get_future().get());
    ASSERT_TRUE(socket.waitForEncrypted());
    // The offset wraps after 16 pieces, so the 4 MiB chunk is sent 512 times from the same memory.
    for (qint64 sent = 0; sent < kForkSize; sent += kPieceSize) {
        socket.write(chunk.constData() + sent % kChunkSize, kPieceSize);
        // Waits until both the plain and the encrypted buffer are empty, so that no more than one
        // piece is queued in our memory. A wait that returns false is no failure as long as the
        // connection stands.
        while (socket.bytesToWrite() + socket.encryptedBytesToWrite() > 0)
            ASSERT_TRUE(socket.waitForBytesWritten() || socket.state() == socket.ConnectedState);
    }
    // The copy is over only when the receiver has written and synced everything, so the join
    // belongs to the measured time.
    receiver.join();
}

// A virtual machine pays dearly for memory that it touches for the first time: that would fall on
// whichever copy comes first.
void warmPageCache()
{
    // Unbuffered turns off only Qt's own buffer; the writes still go through the page cache. They
    // touch 4 GiB of it, room for two forks, and removing the file gives the memory back for the
    // copies to come.
    QFile file(serverPaths().transferFolder + "/warm");
    ASSERT_TRUE(file.open(QIODevice::WriteOnly | QIODevice::Unbuffered));
    const QByteArray zeros(kChunkSize, 0);
    for (qint64 size = 0; size < 2 * kForkSize; size += kChunkSize)
        file.write(zeros);
    file.remove();
}

void measureTransfers(ConsoleClient& console, AdminServer& server)
{
    TestDatabase& database = server.system.database;
    const quint32 fileset = makeFileset(database, "Large");
    const auto made = console.ask(ZTS_NEW_FILE, {kRootFolder, 0, 0, 0, 0, 0, fileset, fileset},
                                  nameComment("image"));
    const auto id = quint32(made.value().frame.datafield1());
    QByteArray chunk(kChunkSize, 0);
    // The fixed seed gives the same bytes in each run. The count is in 32-bit words, hence a
    // quarter of the size.
    QRandomGenerator(1).fillRange(reinterpret_cast<quint32*>(chunk.data()), kChunkSize / 4);
    quint32 chunkCrc = 0;
    updateCrc32(chunkCrc, chunk);

    QFile copy(serverPaths().transferFolder + "/copy");
    // Taken before the first transfer, so the growth printed at the end covers upload and download
    // together. The bare copy runs in this process and adds nothing to it.
    const qint64 peakBefore = server.process.peakMemoryKiB();
    const double up = seconds([&] {
        quint64 crc = 0;
        for (quint64 position = 0; position < kForkSize; position += kChunkSize) {
            // Each request carries the checksum of everything up to its own end. Combining gets it
            // from the previous sum and that of the chunk without reading the bytes again; from 0,
            // the sum of no data, the first step gives the chunk's own.
            crc = crc32_combine(crc, chunkCrc, kChunkSize);
            ASSERT_EQ(
                resultOf(console.ask(ZTS_SEND_FILEFORK_DATA,
                                     {id, kDataFork, kForkSize, position, kChunkSize, crc}, chunk)),
                0);
        }
    });
    const double down = seconds([&] {
        ASSERT_TRUE(copy.open(QIODevice::WriteOnly | QIODevice::Unbuffered));
        ASSERT_EQ(resultOf(downloadFork(console, id, kDataFork, copy)), 0);
        fdatasync(copy.handle());
    });
    EXPECT_EQ(copy.size(), kForkSize);
    // Both 2 GiB files go before the bare copy writes its own 2 GiB under the same name, which
    // keeps the need for disk space down.
    copy.remove();
    QFile::remove(workCopyPath(id, 'D'));
    const double bare = seconds([&] { bareTlsCopy(chunk, copy.fileName()); });
    copy.remove();
    printSpeeds("2 GiB up (88)", up, bare);
    printSpeeds("2 GiB down (89)", down, bare);
    std::printf("the server's peak has grown by %lld MiB (goal: less than 32)\n",
                (server.process.peakMemoryKiB() - peakBefore) / 1024);
}

void measureFiles(ConsoleClient& console, AdminServer& server)
{
    TestDatabase& database = server.system.database;
    const ZT::DatabaseConnectionPtr connection = database.connection();
    QStringList paths;
    // 4,950 is a multiple of 50, so a folder number always falls into the same group: files 1 and
    // 4951 both land in group 1/folder 1. That makes 50 groups and 4,950 folders, 5,000 in all.
    for (int i = 0; i < kFiles; ++i)
        paths.append(fillText("group %1/folder %2/file %3.dat", i % 50, i % (kFolders - 50), i));
    const TestTree tree(paths);

    const quint32 plain = makeFileset(database, "Plain");
    // Moves the yardstick's rows far above the ids they have in the tree. Ids and parents are
    // shifted by the same amount, so the links between them hold.
    constexpr quint32 kOwnIds = 100'000'000;
    ZT::CopyRows folders, files;
    for (const DB_Folder& folder : tree.records.folders)
        folders.add(kOwnIds + folder.id, kOwnIds + folder.parent_id, folder.name);
    for (const DB_File& file : tree.records.files)
        files.add(kOwnIds + file.id, kOwnIds + file.parent_id, file.name, plain);
    // Folders go in before the files that name them as parents. The rows were collected
    // beforehand, so their making isn't timed.
    const double copy = seconds([&] {
        databaseFastCopy(connection, "admin.folder (id, parent_id, name)", {folders.text()});
        databaseFastCopy(connection, "admin.file (id, parent_id, name, fileset_revision_id)",
                         {files.text()});
    });

    // A fileset of its own, so that the yardstick's files, which belong to the other one, don't
    // enter the count below.
    const quint32 many = makeFileset(database, "Many");
    const QByteArray payload = batchPayload(tree.records);
    QByteArray pairs;
    // The three calls build on one another: the first creates everything, the second finds it all
    // there and skips it, the third replaces it. Each overwrites the pairs, so those of the last
    // answer remain.
    const auto create = [&](quint64 replace) {
        return seconds([&] {
            const auto answer = console.ask(ZTS_FILESET_BATCH_CREATE_FILES_FOLDERS,
                                            {many, 0, replace, many}, payload);
            ASSERT_EQ(resultOf(answer), 0);
            pairs = answer->data;
        });
    };
    printTimes("100,000 new files (71)", create(0), copy, 3);
    printTimes("all there, skipped (71)", create(0), copy, 3);
    printTimes("all there, replaced (71)", create(1), copy, 3);
    // Still 100,000 after three batches: neither skipping nor replacing may leave a file twice.
    EXPECT_EQ(filesOf(database, many).size(), kFiles);
    // Gives the planner fresh statistics after so many new rows, for the server's queries and the
    // bare ones alike.
    database.run("ANALYZE");

    // Maps the ids sent in the payload to those in the database. The requests below need the
    // latter; an id missing here would turn into 0.
    const QMap<quint32, quint32> stored = idPairsIn(pairs);
    QList<quint32> fileIds;
    for (size_t i = 0; i < 10'000; ++i)
        fileIds.append(stored[tree.records.files[i].id]);
    const QByteArray list = idList(fileIds);
    const QString selectListed = kFileColumns + fillText("f.id = ANY('%1')", ZT::idArray(fileIds));
    printTimes("10,000 files' rows (100)", bestOfFive([&] {
                   ASSERT_EQ(resultOf(console.ask(ZTS_GET_FILE_INFO_MULTI, {}, list)), 0);
               }),
               bestOfFive([&] { connection->execute(selectListed); }), 4);
    printTimes("container of 100,000 files (89)", bestOfFive([&] {
                   // The null device takes the bytes without any disk work, as the bare SELECT has
                   // none either.
                   QFile container("/dev/null");
                   container.open(QIODevice::WriteOnly);
                   ASSERT_EQ(resultOf(downloadFork(console, many, kContainer, container)), 0);
               }),
               bestOfFive([&] { connection->execute(kFileColumns + fillText("r.id = %1", many)); }),
               4);
}

void measureTree(ConsoleClient& console, AdminServer& server)
{
    TestDatabase& database = server.system.database;
    // One statement makes 5,000 filesets and feeds their new ids to the revisions, so each
    // revision has the same id as its fileset. Every one carries scripts in its properties.
    database.run(fillText(
        "WITH made AS (INSERT INTO admin.fileset (name) SELECT 'Fileset ' || generate_series(1, "
        "5000) RETURNING id) INSERT INTO admin.fileset_revision (id, fileset_id, name, is_default, "
        "properties_xml) SELECT id, id, 'first', true, '%1' FROM made; ANALYZE",
        propertiesWithScripts({{ScriptKind::Activation, {1, 2}}})));
    const ZT::DatabaseConnectionPtr connection = database.connection();
    printTimes("5,000 filesets (57)", bestOfFive([&] {
                   ASSERT_EQ(resultOf(console.ask(ZTS_GET_ALL_FILESETS_AND_GROUPS)), 0);
               }),
               bestOfFive([&] {
                   // Reads the plain rows of both tables without joining them, the least that any
                   // answer with all filesets must do.
                   connection->execute(
                       "SELECT * FROM admin.fileset; SELECT * FROM admin.fileset_revision");
               }),
               4);
}

} // namespace

TEST(Filesets, Benchmark)
{
    // The outer run only starts this program again in the sandbox, where the variable is
    // inherited, and returns without measuring. A failure inside comes back as an exit code other
    // than 0.
    if (!hasOwnFolders()) {
        const QTemporaryDir folder;
        qputenv("TEST_HAS_OWN_FOLDERS", "1");
        EXPECT_EQ(QProcess::execute(sourcePath("tools/sandbox"),
                                    {"-n", folder.path(), QCoreApplication::applicationFilePath()}),
                  0);
        return;
    }
    AdminServer server;
    // The benchmark looks into the transfer folder and at work copies itself, so this process
    // needs the paths as well as the server's.
    ASSERT_TRUE(initServerPaths(defaultServerBasePath()));
    // Has to run before the first measurement, or the upload alone would pay for the untouched
    // memory.
    warmPageCache();
    const QString key = server.openSessionWithAllKeys("anna");
    // A connection for each: one that waits for a yardstick may be closed as idle.
    for (const auto measure : {measureTransfers, measureFiles, measureTree})
        measure(*server.logOn(key), server);
}
