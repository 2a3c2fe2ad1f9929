// Downloads from the real client server against nginx (apt-get install nginx-light), which serves
// the same file with the same certificate and ciphers and may use every core too; what downloads
// and manifests take of the server's memory; and how well a bandwidth limit is kept.
#include "admindb/settings/name_value_pair.h"
#include "bench/own_folders_main.h"
#include "bench/tls_yardsticks.h"
#include "clientserver/cache/manifests.h"
#include "filesets/store/fileset_paths.h"
#include "runtime/paths.h"
#include "support/filesets.h"
#include "support/whole_system.h"
#include "ztdevice/exchange.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <thread>

namespace {

constexpr qint64 kMiB = 1 << 20;
constexpr quint16 kOurPort = 20017;
constexpr int kMany = 100;

struct File {
    quint32 id;
    qint64 size;

    QString path() const { return filesetRevisionZtdPath(serverPaths().dataFolder, id, 'D'); }
};
constexpr File kUsual{1000, 50 * kMiB};
constexpr File kHuge{1001, 5120 * kMiB}; // sparse
// Under the limit of 1000 KB/s this one takes about five seconds.
constexpr File kShort{1002, 5000 * 1024};

double mebibytesPerSecond(int clients, quint16 port, const QByteArray& request,
                          const QByteArray& beginning, qint64 size)
{
    // Made on the first call and shared by all threads of all later calls, so loading it falls
    // into no measurement: the clock starts below.
    static SSL_CTX* const context = clientContext(certificatesPath());
    std::atomic<int> served{0};
    const auto start = Clock::now();
    std::vector<std::thread> threads;
    for (int i = 0; i < clients; ++i)
        threads.emplace_back(
            [&] { served += Client(context, port).ask(request, beginning, size); });
    for (std::thread& thread : threads)
        thread.join();
    // Checked only after every thread is joined: an exception that destroyed a joinable thread
    // would terminate the program. One failed client spoils the whole measurement.
    if (served != clients)
        throw std::runtime_error("a download is wrong or incomplete");
    // Counts the bytes of all clients together: 100 clients with 50 MiB each in 5 seconds make
    // 1,000 MiB/s.
    return double(clients) * double(size) / kMiB / secondsSince(start);
}

double fromUs(int clients, const File& file)
{
    // Our answer has a header before the file's bytes, so the expected size is that of both.
    return mebibytesPerSecond(clients, kOurPort,
                              makeRequest({"dlFI:D", fillText("id=%1", file.id)}).bytes(),
                              "ZeTodlFI", BoosterReply::kSizeVersion2 + file.size);
}

struct Server : ServerProcess {
    Server() : ServerProcess("-s")
    {
        if (!waitForLog("now listening"))
            throw std::runtime_error("the server doesn't start");
    }
    // Waits for the process to end, so that the next server finds the port free, and takes the log
    // away, so that the next one starts without the old "now listening" line.
    ~Server()
    {
        signal(SIGTERM);
        waitForEnd();
        QFile::remove(serverPaths().serverLog);
    }
};

void compareWithNginx()
{
    const Server server;
    // A peak never falls, so the order matters: idle, then one usual file, then the huge one, then
    // many at once. Equal figures after 50 MiB and after 5 GiB mean that a file's size costs no
    // memory.
    const qint64 idle = server.peakMemoryKiB();
    fromUs(1, kUsual);
    const qint64 afterUsual = server.peakMemoryKiB();
    fromUs(1, kHuge);
    const qint64 afterHuge = server.peakMemoryKiB();
    fromUs(kMany, kUsual);
    std::printf("peak memory: %.1f MiB idle, %.1f after 50 MiB, %.1f after 5 GiB (goal: the same); "
                "%.2f MiB a transfer of %d (goal: at most 4)\n",
                idle / 1024.0, afterUsual / 1024.0, afterHuge / 1024.0,
                (server.peakMemoryKiB() - idle) / 1024.0 / kMany, kMany);

    const quint16 port = freePort();
    // The root is the folder of the usual file itself, so both servers read the same bytes from
    // the same disk. The name in the request below has to match the file name of kUsual.
    const OtherServer nginx = startNginx(certificatesPath(), port, "auto",
                                         fillText("root \"%1\";", QFileInfo(kUsual.path()).path()));
    const QByteArray request = "GET /ZT1000D HTTP/1.0\r\n\r\n";
    for (const int clients : {1, kMany})
        compare(
            clients == 1 ? "one client (goal: 0.9)" : "100 at once (goal: 0.9)", "nginx", "MiB/s",
            clients == 1 ? 31 : 3, [&] { return fromUs(clients, kUsual); },
            [&] {
                return mebibytesPerSecond(clients, port, request, "HTTP/1.1 200", kUsual.size);
            });
}

void printLimitedRate(TestDatabase& database)
{
    // Stored before the server starts. The row stays in the database, so the comparison with nginx
    // has to come before this.
    database.run("INSERT INTO admin.preferences (id, bandwidth_limit) VALUES (1, 1000)");
    const Server server;
    // The speed comes in MiB/s, so 0.98 is printed as 1004.
    std::printf("under a limit of 1000 KB/s: %.0f KB/s\n", fromUs(1, kShort) * 1024);
}

void storeDuplicates(TestDatabase& database)
{
    // Only user 1000 gets a full manifest. The others merely point to it, so what is measured is
    // the cost of many references, not of many filesets.
    gpb_client::UserManifestResponse response;
    gpb_client::UserManifest& manifest = *response.add_manifests();
    manifest.set_model_number(1);
    manifest.set_user_id(1000);
    for (int i = 0; i < 50; ++i) {
        gpb_client::UserManifestFileset& entry = *manifest.add_filesets();
        entry.set_id(makeFileset(database, fillText("Fileset %1", i)));
        entry.set_revision_id(entry.id());
    }
    // Both ends count: 1001 to 101,000 are 100,000 duplicates.
    for (int id = 1001; id <= 101'000; ++id) {
        gpb_client::UserManifestDuplicate& duplicate = *response.add_duplicatemanifests();
        duplicate.set_user_id(quint64(id));
        duplicate.set_client_name("Computer " + std::to_string(id));
        duplicate.set_duplicated_user_id(1000);
    }
    DB_NameValuePair pair(userManifestResponseCacheKey());
    pair.setValue(response);
    pair.upsert(database.connection());
    // One row more than there are duplicates, since the series begins with user 1000, who owns the
    // manifest.
    database.run("INSERT INTO admin.user_clone_group (id, type) "
                 "SELECT generate_series(1000, 101000), 13");
}

void printReload(TestDatabase& database)
{
    // The temporary server lives until the end of this statement, so it has stopped before the
    // duplicates are stored. The second one starts with them in the database.
    const qint64 without = Server().peakMemoryKiB();
    storeDuplicates(database);
    const qint64 with = Server().peakMemoryKiB();

    const auto start = Clock::now();
    // This reload runs in the benchmark's own process, not in a server, and its time includes the
    // commit of the cycle.
    Cycle cycle;
    if (!ManifestCache::instance().readModel(database.connection(), cycle))
        throw std::runtime_error("the manifests can't be read");
    cycle.committed();
    const double seconds = secondsSince(start);
    // The last duplicate has no filesets of its own, so finding 50 shows that its reference leads
    // to the manifest of user 1000.
    if (ManifestCache::instance().manifests()->getUserManifest({101'000}).filesets_size() != 50)
        throw std::runtime_error("the last duplicate is wrong");
    std::printf(
        "100,000 duplicates of a manifest of 50 filesets: reloaded in %.0f ms; the server's "
        "peak is %.1f MiB higher\n",
        seconds * 1000, (with - without) / 1024.0);
}

void run()
{
    WholeSystem system;
    // Has to come first, as the paths of all files below are built from the data folder set here.
    if (!initServerPaths(defaultServerBasePath()))
        throw std::runtime_error("no data folder");
    writeFork(serverPaths().logLevelFile, "10");
    for (const File& file : {kUsual, kShort})
        writeFork(file.path(), QByteArray(file.size, 'x'));
    // Growing an empty file leaves a hole that reads as zeros, so the 5 GiB take next to no room
    // on the disk.
    writeFork(kHuge.path(), {});
    QFile::resize(kHuge.path(), kHuge.size);

    compareWithNginx();
    printLimitedRate(system.database);
    printReload(system.database);
}

} // namespace

int main(int argc, char** argv)
{
    return measureInOwnFolders(argc, argv, run);
}
