// A sync into Swift, beside `zstd | curl` over the same files in the same run; and the peak memory
// of the program. Needs 8 GiB in the temporary folder.

#include "../programs/ztxfilesets/service_bus.h"

#include "support/object_storage.h"
#include "support/whole_system.h"
#include "ztxfilesets/s3_client.h"

using namespace std::chrono_literals;

namespace {

// Compresses to about a half, and repeats nothing within zstd's window.
QByteArray content(qsizetype size, unsigned seed)
{
    QByteArray bytes = noise(size, seed);
    // Keeps the low four of eight bits, so 0xA7 becomes 0x07. With 16 possible values a byte
    // carries four bits of information, hence the half.
    for (char& byte : bytes)
        byte &= 0x0F;
    return bytes;
}

// Writes the forks and publishes a container that lists them, with ids from 1 to `count`; returns
// their paths for the yardstick.
QStringList fillStore(quint32 revision, quint32 count, qint64 size)
{
    ContainerRecords records;
    QStringList paths;
    const QByteArray large = content(32 << 20, 0);
    for (quint32 id = 1; id <= count; ++id) {
        DB_File& record = records.files.emplace_back();
        record.id = id;
        record.name = QString::number(id);
        record.data_fork_size = size;
        paths += forkInStore(id);
        QDir().mkpath(QFileInfo(paths.last()).path());
        QFile file(paths.last());
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        // Small files get content of their own, seeded by their id. Larger ones repeat the 32 MiB
        // block, so their size must be a multiple of it: 1 GiB takes 32 writes.
        while (file.pos() < size)
            EXPECT_GT(file.write(size < large.size() ? content(size, id) : large), 0);
    }
    publishContainer(revision, 1, records);
    ::sync();
    return paths;
}

void measure(const char* name, quint32 count, qint64 size, bool withYardstick)
{
    const ObjectStorage storage;
    exportSettings(storage.settings);
    ServiceBus bus;
    // Starts from a record that differs from the one awaited below, so that the wait ends only
    // when the service has really written its own.
    bus.setRecord(progress(4, 0));
    // Without a store, the service has nothing to do at its start.
    QDir(filesetsFolderPath(serverPaths().dataFolder)).removeRecursively();
    ServerProcess service("ztxfilesets", {}, "ztxfilesets.log");
    ASSERT_TRUE(bus.recordBecomes(0, 0));
    const QStringList paths = fillStore(1, count, size);

    QElapsedTimer clock;
    clock.start();
    bus.announceModelUpdate();
    ASSERT_TRUE(waitFor([&] { return !bus.finished.isEmpty(); }, 100'000));
    ASSERT_EQ(bus.finished.first(), kSucceeded);
    // Reads the clock and sets it back to zero, so the same clock then times the yardstick.
    const double ours = double(clock.restart()) / 1e3;
    const double mebibytes = double(count) * double(size) / (1 << 20);
    std::printf("%-22s %5.0f MiB/s, peak memory %lld MiB (goal: below 450)\n", name,
                mebibytes / ours, service.peakMemoryKiB() / 1024);
    if (!withYardstick)
        return;
    const std::string url = S3Connection(storage.settings).presign("PUT", "yardstick", 1h);
    // The first argument after the script becomes $0, the URL, and the paths become "$@". All
    // files go as one stream into one object.
    device::output("bash", QStringList{"-o", "pipefail", "-c",
                                       R"(zstd -3 -T4 -c "$@" | curl -fsS --noproxy '*' -T - "$0")",
                                       url.c_str()} +
                               paths);
    const double bare = double(clock.elapsed()) / 1e3;
    // Both moved the same bytes, so the ratio of speeds is the inverse ratio of times: 2.0 s
    // against our 2.5 s gives 0.80.
    std::printf("%-22s %5.0f MiB/s by zstd | curl: %.2f (goal: at least 0.9)\n", "",
                mebibytes / bare, bare / ours);
}

} // namespace

TEST(Mirror, Speed)
{
    if (!hasOwnFolders()) {
        const QTemporaryDir folder;
        // The child process inherits this, and so runs the measurements instead of starting
        // another sandbox.
        qputenv("TEST_HAS_OWN_FOLDERS", "1");
        // Without the service's log, which it echoes.
        EXPECT_EQ(QProcess::execute("bash", {"-o", "pipefail", "-c", R"("$@" | grep -v '|root|')",
                                             "-", sourcePath("tools/sandbox"), "-n", folder.path(),
                                             QCoreApplication::applicationFilePath()}),
                  0);
        return;
    }
    ASSERT_TRUE(initServerPaths(defaultServerBasePath()));
    qputenv("FILESET_STORAGE_SERVICE_ENABLED", "true");
    const WholeSystem system;
    measure("one file of 1 GiB", 1, 1ll << 30, true);
    measure("5,000 files of 100 KiB", 5000, 100 << 10, true);
    // About nine times the memory goal, so holding the whole file in memory would show in the
    // peak.
    measure("one file of 4 GiB", 1, 4ll << 30, false);
}
