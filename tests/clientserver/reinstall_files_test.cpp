/*
 * Checks the queue of filesets that devices must install again, and the moment when an answer
 * counts as having left. Requests enter through addReinstall, ZTServerReinstallFilesets or a bus
 * message; the tests read the waiting chains of a client and compare them with the files that are
 * saved and loaded. The queue and the server paths belong to the process, so a test that uses them
 * calls inOwnDataFolder first and saves before it ends. The TLS test uses neither.
 */
#include "clientserver/reinstall_files.h"

#include "clientserver/request_channel.h"
#include "filesets/store/fileset_paths.h"
#include "messaging/message.h"
#include "runtime/host/files.h"
#include "runtime/paths.h"
#include "support/database.h"
#include "support/own_folders.h"
#include "support/tls_server.h"

#include <gtest/gtest.h>

#include <csignal>
#include <thread>

#include <fcntl.h>

namespace {

using Chains = std::vector<ReinstallChain>;

// On false the caller has to return at once, before it touches the queue.
bool inOwnDataFolder()
{
    return inOwnFolders() && initServerPaths(defaultServerBasePath());
}

FilesetDependencyMap needs(const std::vector<std::pair<quint32, int>>& links)
{
    FilesetDependencyMap dependencies;
    for (const auto& [fileset, needed] : links)
        dependencies[fileset].append(FilesetDependencyRow{.resolvedRevisionId = needed});
    return dependencies;
}

Chains waiting(ucgid_t client = 7)
{
    return waitingReinstalls(client);
}

} // namespace

TEST(ReinstallFiles, HoldOneChainForEachFileset)
{
    if (!inOwnDataFolder())
        return;
    addReinstall(7, {20});
    addReinstall(7, {7, 8, 12});
    addReinstall(7, {20}); // asked for again
    const Chains delivered = waiting();
    // The last fileset, the one asked for, identifies a chain, and a new request moves it to the
    // end: {20} now stands behind {7, 8, 12}. Later {9, 12} replaces {7, 8, 12} and goes behind
    // {20}.
    EXPECT_EQ(delivered, (Chains{{7, 8, 12}, {20}}));
    addReinstall(7, {9, 12});
    saveReinstalls();
    const QString path = reinstallFolderPath(serverPaths().dataFolder, 7);
    const QByteArray file = readFileContents(path);
    EXPECT_EQ(file, reinstallDocument(waiting()));
    // The third field is the length of the value, 4 for "9 12". The fsID numbers run on from chain
    // to chain, and a zero byte ends the document.
    EXPECT_EQ(file.mid(file.indexOf("<begin>")), QByteArray("<begin>\n"
                                                            "<chainFsId-1><ASCII><2><20>\n"
                                                            "<fsID-1><UINT32><2><20>\n"
                                                            "<chainFsId-2><ASCII><4><9 12>\n"
                                                            "<fsID-2><UINT32><1><9>\n"
                                                            "<fsID-3><UINT32><2><12>\n"
                                                            "<end>\n") +
                                                     '\0');
    // Only chains equal to a delivered one go, so the {9, 12} that replaced {7, 8, 12} stays.
    removeDeliveredReinstalls(7, delivered);
    EXPECT_EQ(waiting(), (Chains{{9, 12}})) << "it came meanwhile";
    removeDeliveredReinstalls(7, waiting());
    saveReinstalls();
    EXPECT_FALSE(QFile::exists(path));

    {
        // The ranges don't overlap, so a lost update would show as fewer than 80. The end of the
        // block joins the threads before the count.
        std::vector<std::jthread> writers;
        for (quint32 first = 100; first <= 400; first += 100)
            writers.emplace_back([first] {
                for (quint32 fileset = first; fileset < first + 20; ++fileset)
                    addReinstall(7, {fileset});
            });
    }
    EXPECT_EQ(waiting().size(), 80u);
    saveReinstalls(); // before the process ends
}

TEST(ReinstallFiles, ListDependenciesFirstAndEndEveryWalk)
{
    if (!inOwnDataFolder())
        return;
    // The walk goes from 1 to 2 and 4, leaves out 1 as it is already on the path, then goes to 3
    // and again to 4. A shared dependency is thus repeated; only the loop is cut.
    ZTServerReinstallFilesets(7, 1, true, needs({{1, 2}, {1, 3}, {2, 4}, {3, 4}, {4, 1}}));
    EXPECT_EQ(waiting(), (Chains{{4, 2, 4, 3, 1}}));

    // Each level doubles the ways to the next.
    std::vector<std::pair<quint32, int>> links;
    // 95 levels make about 2^95 paths from 10. That request leaves no chain, while 11, asked for
    // without its dependencies, is queued alone.
    for (int level = 10; level < 200; level += 2)
        links.insert(links.end(), {{level, level + 2},
                                   {level, level + 3},
                                   {level + 1, level + 2},
                                   {level + 1, level + 3}});
    ZTServerReinstallFilesets(7, 10, true, needs(links));
    ZTServerReinstallFilesets(7, 11, false, needs(links));

    // One below the other, further down than a stack reaches.
    links.clear();
    // Recursing once for each of these 299,000 links could exhaust the stack. This request leaves
    // no chain either.
    for (int fileset = 1000; fileset < 300'000; ++fileset)
        links.emplace_back(fileset, fileset + 1);
    ZTServerReinstallFilesets(7, 1000, true, needs(links));
    EXPECT_EQ(waiting(), (Chains{{4, 2, 4, 3, 1}, {11}}));
    saveReinstalls(); // before the process ends
}

TEST(ReinstallFiles, TakeRequestsFromTheBus)
{
    if (!inOwnDataFolder())
        return;
    TestDatabase database;
    // Revision 120 needs fileset 7, whose default revision 70 needs fileset 5 with default
    // revision 50.
    database.run(
        "INSERT INTO admin.fileset (id) VALUES (5), (7), (12);"
        "INSERT INTO admin.fileset_revision (id, fileset_id, is_default) "
        "SELECT id * 10, id, true FROM admin.fileset;"
        "INSERT INTO admin.fileset_dependencies VALUES (120, 7, NULL, 0), (70, 5, NULL, 0);"
        "INSERT INTO admin.user_status (user_id, fileset_revision_id, last_status) "
        "VALUES (1, 70, 2), (1, 50, 99)");
    // Unusable entries are skipped without losing those after them, and 120.5 loses its fraction.
    // Client 1 wants failed dependencies only: 70 with status 2 is left out, yet the walk goes on
    // through it to 50 with status 99.
    reinstallFilesets({"", R"({"requests": [
        {"client_id": 0, "fileset_id": 120}, {"client_id": 4, "fileset_id": 1e30}, 17,
        {"client_id": 1, "fileset_id": 120, "reinstall_failed_dependencies": true,
         "reinstall_dependencies": true},
        {"client_id": 2, "fileset_id": 120, "reinstall_dependencies": true},
        {"client_id": 3, "fileset_id": 120.5}]})",
                       nullptr, 0});
    EXPECT_EQ(waiting(1), (Chains{{50, 120}}));
    EXPECT_EQ(waiting(2), (Chains{{50, 70, 120}}));
    EXPECT_EQ(waiting(3), (Chains{{120}}));
    EXPECT_TRUE(waiting(0).empty() && waiting(4).empty());
    saveReinstalls(); // before the process ends
}

TEST(ReinstallFiles, AnAnswerHasLeftOnlyWhenThePeerTakesIt)
{
    constexpr qsizetype kMoreThanBuffersHold = 48 << 20;
    // Declared before the server, so they outlive it and the callbacks that change them.
    std::atomic<int> written = 0, left = 0;
    const TlsServer server([&](ZT::SslSocket*& socket) {
        BoosterRequest request;
        readBoosterRequest(*socket, request);
        TlsChannel channel(*socket);
        EXPECT_TRUE(channel.write(QByteArray(kMoreThanBuffersHold, 'x')));
        channel.whenAnswerHasLeft([&] { ++left; });
        ++written;
        ZT::SslSocket::closeAndDeleteSocket(socket);
    });
    const int idle = openSockets();
    {
        TlsPeer impatient(server);
        // So little room at the reader keeps most of the answer on the server's side after write
        // has returned. The end of the block then drops the connection with data still unsent.
        impatient.socket().setReadBufferSize(1024);
        impatient.send(requestBytes("ZBHB"));
        ASSERT_TRUE(waitFor([&] { return written == 1; }));
    }
    ASSERT_TRUE(waitFor([&] { return openSockets() == idle; }));
    EXPECT_EQ(left, 0);

    TlsPeer patient(server);
    patient.send(requestBytes("ZBHB"));
    EXPECT_EQ(patient.read(kMoreThanBuffersHold).size(), kMoreThanBuffersHold);
    EXPECT_TRUE(waitFor([&] { return left == 1; }));
}

// A device can ask for them itself, on the thread that serves all devices.
TEST(ReinstallFiles, WaitForNoFileAndOutlastARestart)
{
    if (!inOwnDataFolder())
        return;
    const QString folder = serverPaths().dataFolder + "/REINSTALL";
    ASSERT_TRUE(QDir().mkpath(folder));
    // This client id needs more than 32 bits, and reading it back from the file name must keep it
    // whole.
    QFile stored(folder + "/ZT5000000000FR");
    ASSERT_TRUE(stored.open(QIODevice::WriteOnly));
    stored.write(reinstallDocument({{3, 4}}));
    stored.close();
    loadReinstalls();
    EXPECT_EQ(waiting(5'000'000'000), (Chains{{3, 4}}));

    // Like a disk that hangs: whoever opens the file waits for the end of this lease.
    std::signal(SIGIO, SIG_IGN);
    // On Linux, opening a leased file blocks and sends the holder SIGIO, which would end the
    // process if it weren't ignored.
    QFile slow(folder + "/ZT7FR.new");
    ASSERT_TRUE(slow.open(QIODevice::WriteOnly));
    ASSERT_EQ(fcntl(slow.handle(), F_SETLEASE, F_WRLCK), 0);
    QElapsedTimer clock;
    clock.start();
    // 1000 chains are the most that wait for one client, so 100 of these requests leave nothing
    // more in the count.
    for (quint32 fileset = 1; fileset <= 1100; ++fileset)
        addReinstall(7, {fileset});
    EXPECT_EQ(waiting().size(), 1000u);
    EXPECT_LT(clock.elapsed(), 5000);
    // Gives up the lease, so that the save after it needn't wait.
    slow.close();
    saveReinstalls();
    EXPECT_EQ(readFileContents(folder + "/ZT7FR"), reinstallDocument(waiting()));
}
