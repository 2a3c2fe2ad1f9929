// How much memory devices can make the client server process hold.

#include "filesets/formats/manifest_blob.h"
#include "filesets/store/fileset_paths.h"
#include "rest/rest_client.h"
#include "runtime/names/setting_keys.h"
#include "support/downloads.h"

#include <QDir>

#include <csignal>

#include <fcntl.h>

#include "zephtor/zt_gpb/KioskProtocol.pb.h"

namespace {

// Two clients, each with a certificate of its own: "device101" and "device102".
void addDevices(ClientServer& server)
{
    for (const int client : {101, 102}) {
        server.addClient(client);
        const QString name = "device" + QString::number(client);
        server.issue(name, "M" + QString::number(client));
        server.addRow(name, client);
    }
}

} // namespace

TEST(Senders, ShareOneBudgetForUnfinishedRequests)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    server.addClient(101);
    server.issue("own", "M101");
    server.issue("booster", "B", ClientServer::kBoosterName); // which may hold any number
    server.start();
    const qint64 before = peakMemoryMiB(*server.process);
    const QByteArray piece(1 << 20, 'x');
    for (int round = 1; round <= 2; ++round) {
        std::vector<std::unique_ptr<QSslSocket>> flood;
        for (int i = 0; i < 132; ++i) {
            flood.push_back(server.connect("booster", 20019));
            flood.back()->write(requestBytes("Z2BL").replace(24, 4, "\0\x40\0\0", 4));
            flood.back()->waitForBytesWritten();
        }
        ASSERT_TRUE(waitFor([&] {
            return server.process->log().count("other requests leave no room") == 4 * round;
        }));
        for (const auto& socket : flood) {
            for (int i = 0; i < 3 && socket->state() == QAbstractSocket::ConnectedState; ++i) {
                socket->write(piece);
                while (socket->bytesToWrite() + socket->encryptedBytesToWrite() > 0 &&
                       socket->waitForBytesWritten()) {
                }
            }
        }
        EXPECT_EQ(server.logOnOverTls("own", 101), 101u);
        // The allocator rounds each piece of a socket's buffer up by a quarter.
        EXPECT_LT(peakMemoryMiB(*server.process) - before, 512 * 5 / 4 + 48) << round;
        for (const auto& socket : flood)
            socket->disconnectFromHost();
        ASSERT_TRUE(waitFor([] {
            return RestClient::sendGet(QNetworkRequest(QUrl("http://127.0.0.1:21103/metrics")))
                .body.contains("tcp_active_connections{namespace=\"zephtor_server\"} 0");
        }));
    }
}

TEST(Senders, ShareOneBudgetOnTheBus)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    // The caps of the greedy one's certificates would keep it from the budget if it had only one.
    server.addClient(101);
    server.addClient(102);
    for (const auto& [name, client] : {std::pair("first", 101), {"second", 101}, {"own", 102}}) {
        server.issue(name, "M" + QString::number(client));
        server.addRow(name, client);
    }
    // A policy of the client, whose container everybody who asks has to open.
    gpb_client::UserManifestResponse model;
    gpb_client::UserManifest& manifest = *model.add_manifests();
    manifest.set_model_number(2);
    manifest.set_user_id(101);
    gpb_client::UserManifestRestriction& policy = *manifest.add_restrictions();
    policy.set_bundle_id("bundle");
    policy.set_fileset_id(7);
    policy.set_fileset_version(1);
    server.database().run(
        fillText("INSERT INTO admin.name_value_pair (name, value) VALUES ('%1', '\\x%2'), "
                 "('model_info', '\\x0802')",
                 userManifestResponseCacheKey(), serializeToByteArray(model).toHex()));
    server.start();
    const QByteArray question = requestBytes("ZTgr", 0, "\x08\x65") + QByteArray(1'000'000, 'x');
    const msg::Headers proofs[] = {server.proof("first", question),
                                   server.proof("second", question)};
    const QString folder = "/usr/local/zephtor/ztxserver/Data Folder/FILESETS";
    ASSERT_TRUE(QDir().mkpath(folder));
    std::signal(SIGIO, SIG_IGN);
    const qint64 before = peakMemoryMiB(*server.process);
    for (int round = 1; round <= 2; ++round) {
        // Like a disk that hangs: whoever opens the container waits for the end of this lease.
        QFile file(folder + "/ZT7F");
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        ASSERT_EQ(fcntl(file.handle(), F_SETLEASE, F_WRLCK), 0);
        BusPeer::Inbox inbox = server.bus.inbox();
        int refused = 0;
        const auto areRefused = [&](int count) {
            return waitFor([&] {
                while (const auto answer = inbox.next())
                    refused += answer->isEmpty();
                return refused >= count;
            });
        };
        // Each counts twice, so 33 fit. Not faster than they are refused: the library drops them.
        for (int sent = 20; sent <= 200; sent += 20) {
            for (int i = 0; i < 20; ++i)
                server.ask(question, proofs[i % 2], inbox.subject);
            ASSERT_TRUE(areRefused(sent - 33));
        }
        EXPECT_EQ(server.logOnOverTls("own", 102), 102u);
        file.remove();
        EXPECT_EQ(server.logOnOverBus("own", 102), 102u);
        EXPECT_LT(refused, 200);
        EXPECT_LT(peakMemoryMiB(*server.process) - before, 64 + 80) << round;
    }
}

TEST(Senders, OfQuestionsForAllImagingManifestsKeepNobodyWaiting)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    addDevices(server);
    gpb_client::UserManifestResponse model;
    for (int i = 0; i < 50'000; ++i) {
        gpb_client::UserManifest& manifest = *model.add_manifests();
        manifest.set_model_number(2);
        manifest.set_user_id(1000 + quint64(i));
        manifest.add_macaddresses("00:00:00:00:" + std::to_string(i));
        manifest.add_imagingfilesets()->set_revision_id(7);
    }
    server.database().run(
        fillText("INSERT INTO admin.name_value_pair (name, value) VALUES ('%1', '\\x%2'), "
                 "('model_info', '\\x0802')",
                 userManifestResponseCacheKey(), serializeToByteArray(model).toHex()));
    server.start();
    std::vector<std::unique_ptr<QSslSocket>> asking;
    for (int i = 0; i < 60; ++i)
        asking.push_back(server.connect("device101"));
    for (const auto& socket : asking) {
        socket->write(requestBytes("dlFI").replace(13, 1, "I"));
        socket->waitForBytesWritten();
    }
    QElapsedTimer clock;
    clock.start();
    EXPECT_EQ(server.logOnOverTls("device102", 102), 102u);
    EXPECT_LT(clock.elapsed(), 5000);
}

TEST(Readers, OfLargePropertiesTakeNoMemoryForEach)
{
    if (!inOwnFolders(Network::Own))
        return;
    DownloadServer server;
    server.issue("own", "M101");
    const quint32 revision = makeFileset(server.database(), "App");
    server.publish();
    // With a script of 48 MiB.
    QFile file(filesetsZtFolderPath(serverPaths().dataFolder, revision));
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    FilesetContainerHeader header;
    ASSERT_EQ(file.read(reinterpret_cast<char*>(&header), sizeof header), sizeof header);
    header.swapByteOrder();
    file.resize(0);
    file.seek(0);
    const QByteArray properties(48 << 20, 'x');
    ASSERT_TRUE(writeFilesetContainer(file, header, properties, {}));
    file.close();

    const qint64 before = peakMemoryMiB(*server.process);
    const QString question =
        fillText("ZSpt revision=%1:%2", revision, quint32(header.revisionVersion));
    std::vector<std::unique_ptr<QSslSocket>> readers;
    for (int i = 0; i < 16; ++i) {
        readers.push_back(server.send(question));
        readers.back()->setReadBufferSize(4096);
    }
    for (const auto& reader : readers)
        ASSERT_TRUE(waitForAvailable(*reader, 4096, 25'000));
    QElapsedTimer clock;
    clock.start();
    EXPECT_EQ(server.get("dlFI:I", "own").body.size(), 4);
    EXPECT_LT(clock.elapsed(), 2000);
    readers.front()->setReadBufferSize(0);
    EXPECT_GT(DownloadServer::restOf(*readers.front()).size(), properties.size());
    EXPECT_LT(peakMemoryMiB(*server.process) - before, 64);
}

TEST(Senders, OfQuestionsForTheKiosksPicturesKeepNobodyWaiting)
{
    if (!inOwnFolders(Network::Own))
        return;
    ClientServer server;
    addDevices(server);
    gpb_kiosk::KioskCategoryResponse categories;
    for (quint32 id = 1; id <= 10; ++id) {
        gpb_kiosk::KioskCategory& category = *categories.add_categories();
        category.set_id(id);
        category.set_parent_id(0);
        category.set_name("Pictures");
        category.set_icon_data(std::string(1'000'000, 'x'));
    }
    server.database().run(
        fillText("INSERT INTO admin.name_value_pair (name, value) VALUES ('%1', '\\x%2')",
                 setting_keys::kKioskCategoryKey, serializeToByteArray(categories).toHex()));
    server.start();
    const qint64 before = peakMemoryMiB(*server.process);
    std::vector<std::unique_ptr<QSslSocket>> asking;
    for (int i = 0; i < 60; ++i)
        asking.push_back(server.connect("device101"));
    for (const auto& socket : asking) {
        socket->setReadBufferSize(1000);
        socket->write(requestBytes("ZKCL"));
        socket->waitForBytesWritten();
    }
    QElapsedTimer clock;
    clock.start();
    EXPECT_EQ(server.logOnOverTls("device102", 102), 102u);
    EXPECT_LT(clock.elapsed(), 5000);
    EXPECT_LT(peakMemoryMiB(*server.process) - before, 300);

    // Who reads gets all of them, meanwhile.
    const auto reading = server.connect("device102");
    reading->write(requestBytes("ZKCL"));
    gpb_kiosk::KioskCategoryResponse answer;
    EXPECT_EQ(readFramedProtobufMessage(*reading, answer, kIoTimeoutMs), FrameResult::Complete);
    EXPECT_EQ(answer.categories_size(), 10);
}
