// The program itself, among all that it needs.

#include "service_bus.h"

#include "admindb/settings/preferences.h"
#include "runtime/db/transaction.h"
#include "support/client_server.h"
#include "support/object_storage.h"
#include "support/published_content.h"

#include <gmock/gmock.h>

using namespace gpb_https_filesets;

namespace {

const char kServing[] = "Client Req Handler Thread|INFO|root|starting client request handler.";

struct FilesetService : ServerProcess {
    FilesetService() : ServerProcess("ztxfilesets", {}, "ztxfilesets.log") {}
};

// The service is switched on by the .env file, and one device is known.
struct Installation : ClientServer {
    explicit Installation(DatabaseServer* own = nullptr) : ClientServer(own)
    {
        EXPECT_TRUE(initServerPaths(defaultServerBasePath()));
        writeStoreFile(serverPaths().dotEnvFile, "FILESET_STORAGE_SERVICE_ENABLED=True\n");
        // Set in this process's environment, so that the services started later inherit it.
        qputenv("ZTCLD_NATS_RETRY_SUBSCRIPTIONS_INTERVAL_MS", "200");
        addDevice("own", 101);
    }

    // A revocation set here stands in the database row only; the certificate itself is issued like
    // any other.
    void addDevice(const QString& name, int id, bool isRevoked = false)
    {
        issue(name, name);
        addRow(name, id, 0, isRevoked);
    }

    // What ztdevice prints; empty when it gets no answer.
    QString ask(const QString& name, const QStringList& words) const
    {
        const QString folder = system.certificates();
        return runProcess(
                   {buildPath("bin/ztdevice"),
                    QStringList{"--nats", "localhost:20022", "--identity", folder + "/" + name,
                                "--ca", folder + "/ca_for_clients.crt", "--timeout", "2"} +
                        words})
            .output;
    }

    RevisionMetadata addressesOf(quint32 revision, quint32 version,
                                 QStringList proof = {"--signed"})
    {
        QStringList lines;
        EXPECT_TRUE(waitFor(
            [&] {
                lines = ask("own",
                            proof + QStringList{"revisions", fillText("%1:%2", revision, version)})
                            .split('\n', Qt::SkipEmptyParts);
                return !lines.isEmpty();
            },
            60'000));
        RevisionMetadata answer;
        answer.set_revision_id(revision);
        // Status_Parse() leaves the variable alone when it doesn't know the word, so an unreadable
        // first line, or none after a minute, counts as Error.
        Status status = Error;
        Status_Parse(lines.value(0).section(' ', -1).toStdString(), &status);
        answer.set_status(status);
        for (const QString& line : lines) {
            const std::string url = line.section(' ', 1).toStdString();
            if (line.startsWith("container"))
                answer.set_fileset_container_url(url);
            else if (line.startsWith("index"))
                answer.set_index_url(url);
            else if (line.startsWith("data"))
                (*answer.mutable_data_url())[line.section(' ', 0, 0).mid(4).toUInt()] = url;
        }
        return answer;
    }
};

} // namespace

// The first service is switched on by the file but lacks an endpoint, and ends by itself. For the
// second the environment says "1", which wins over the file's "true" and doesn't count as on: it
// stays idle until it is told to end.
TEST(FilesetService, NeedsItsSwitchAndItsSettings)
{
    if (!inOwnFolders(Network::Own))
        return;
    ASSERT_TRUE(initServerPaths(defaultServerBasePath()));
    writeStoreFile(serverPaths().dotEnvFile, "FILESET_STORAGE_SERVICE_ENABLED=true\n");
    exportSettings({"", "key", "secret", "bucket"});
    {
        FilesetService service;
        EXPECT_EQ(service.waitForEnd(), 255);
        EXPECT_TRUE(
            service.log().contains("FATAL|root|Environment variable not set: S3_ENDPOINT_URL"));
    }
    qputenv("FILESET_STORAGE_SERVICE_ENABLED", "1");
    FilesetService service;
    ASSERT_TRUE(service.waitForLog("HTTP Fileset service is not enabled."));
    service.signal(SIGTERM);
    EXPECT_EQ(service.waitForEnd(), 0);
    EXPECT_TRUE(service.log().contains("Received signal (15): triggering process termination."));
}

TEST(FilesetService, GivesAPublishedFilesetToDevicesAndToNobodyElse)
{
    if (!inOwnFolders(Network::Own))
        return;
    const ObjectStorage storage;
    exportSettings(storage.settings);
    Installation site;
    // Two ways to be shut out: "revoked" is marked in its database row, while "listed" has a good
    // row and stands on the revocation list of the CA.
    site.addDevice("revoked", 102, true);
    site.addDevice("listed", 103);
    site.system.runTestCa({"revoke", "listed"});
    site.start(); // publishes the key with which devices encrypt
    ServiceBus bus;
    FilesetService service;
    ASSERT_TRUE(service.waitForLog(kServing));
    // The sync at the start has to be on record before the fileset is made, so that the message
    // awaited below belongs to the model update.
    ASSERT_TRUE(bus.recordBecomes(0, 0));

    const quint32 revision = makeFileset(site.database(), "Hello");
    FileContents files;
    // A short file, one of 300'000 bytes that hardly compresses, and an empty one. Each is named
    // after its size and kept under the id that uploadFile() returns, which is also the key in
    // what a device downloads.
    for (const QByteArray& content : {QByteArray("hello"), noise(300'000, 1), QByteArray()})
        files[uploadFile(site.database(), revision, content, QString::number(content.size()))] =
            content;
    updateModel();
    ASSERT_TRUE(bus.hears({kSucceeded}));
    const quint32 version =
        site.database()
            .read(fillText("SELECT version FROM admin.fileset_revision WHERE id = %1", revision))
            .toUInt();
    // The empty list leaves out --signed, so this also covers what ztdevice does by default.
    EXPECT_TRUE(device::download(site.addressesOf(revision, version, {})) == files);
    EXPECT_EQ(site.addressesOf(revision, version + 1).status(), NotFound);

    const QString wanted = fillText("%1:%2", revision, version);
    EXPECT_EQ(site.ask("own", {"--unsigned", "revisions", wanted}), "");
    EXPECT_EQ(site.ask("revoked", {"revisions", wanted}), "");
    EXPECT_EQ(site.ask("listed", {"revisions", wanted}), "");
    // 5000 items still fit into a request, but not the addresses that would answer them; 20'000
    // items are too many for the request itself. The device hears nothing in either case, and the
    // service must survive both, as the metrics and the exit code show afterwards.
    EXPECT_EQ(site.ask("own", QStringList("revisions") + QStringList(5000, wanted)), "");
    EXPECT_TRUE(service.waitForLog("the answer is too large for the message bus"));
    EXPECT_EQ(site.ask("own", QStringList("revisions") + QStringList(20'000, "1:1")), "");
    EXPECT_TRUE(service.waitForLog("it is too large"));
    EXPECT_THAT(
        device::fetch("http://127.0.0.1:21113/metrics").toStdString(),
        testing::ContainsRegex(
            R"(http_filesets_files_count_requests\{namespace="zephtor_http_filesets"\} [2-9])"));

    service.signal(SIGTERM);
    EXPECT_EQ(service.waitForEnd(), 0);
    // A regular end leaves status 4 and no retries. CompletesASyncThatWasCutOff starts from this
    // same record.
    EXPECT_EQ(bus.record(), progress(4, 0));
    // Neither the signed part of an address nor the storage's credentials may get into the log.
    for (const char* secret : {"X-Amz", "tester", "testing"})
        EXPECT_FALSE(service.log().contains(secret));
}

// After every step a device gets what the last successful model update has published, or has to
// wait, whatever else the store and the bucket hold under the same names.
TEST(FilesetService, GivesDevicesNothingButWhatWasPublished)
{
    if (!inOwnFolders(Network::Own))
        return;
    const ObjectStorage storage;
    S3Settings otherBucket = storage.settings;
    otherBucket.bucket = "other";
    ASSERT_FALSE(S3Connection(otherBucket).send({"CreateBucket", "PUT"}).failed());
    Installation site;
    site.start();
    ServiceBus bus;
    TestDatabase& database = site.database();
    const quint32 revision = makeFileset(database, "Hello");
    const quint32 file = uploadFile(database, revision, "first");
    // What a device must get at the moment. Only a successful update or a restored database
    // changes it; failed and killed updates leave it as it was.
    QByteArray published;
    std::optional<FilesetService> service;

    // The old process has to be gone before the settings change, and the new one takes them from
    // the environment when it starts.
    const auto restart = [&](const S3Settings& bucket) {
        if (service) {
            service->signal(SIGTERM);
            EXPECT_EQ(service->waitForEnd(), 0);
        }
        exportSettings(bucket);
        service.emplace();
    };
    const auto update = [&](const QByteArray& content) {
        uploadFork(database, file, content);
        updateModel();
        published = content;
    };
    // The draft is already in the store when the missing table makes the update throw. The table
    // gets its name back at once, because later steps need it.
    const auto failToUpdate = [&] {
        uploadFork(database, file, "draft");
        database.run("ALTER TABLE admin.smart_filter_copy RENAME TO away");
        EXPECT_THROW(updateModel(), std::runtime_error);
        database.run("ALTER TABLE admin.away RENAME TO smart_filter_copy");
    };
    // LOCK TABLE takes the strongest lock, so ztmodel gets stuck on this table. pg_locks tells
    // when it waits there, and only then is it killed. The process has finished before `stuck`
    // goes out of scope and frees the table; otherwise the update could still complete.
    const auto killUpdate = [&] {
        uploadFork(database, file, "killed");
        const auto other = ZT::DatabaseMgr::createConnection("other", false);
        ZT::DatabaseTransaction stuck("stuck", other);
        other->execute("LOCK TABLE admin.smart_filter_copy");
        QProcess process;
        process.start(buildPath("bin/ztmodel"), {"update"});
        EXPECT_TRUE(waitFor([&] {
            return database.read("SELECT count(*) FROM pg_locks WHERE NOT granted AND "
                                 "relation = 'admin.smart_filter_copy'::regclass") != "0";
        }));
        process.kill();
        process.waitForFinished();
    };
    // Only the version goes back to 1. The store keeps the later content, so it no longer has what
    // the database calls published.
    const auto restoreDatabase = [&] {
        database.run("UPDATE admin.fileset_revision SET version = 1");
        published = "first";
    };

    // Each step starts from what the one before has left, so their order matters. An example is
    // the last one: the first bucket was filled before the database was set back, so a version
    // number in it may stand for "final" while the database means "other" by it.
    const struct {
        const char* name;
        std::function<void()> happens;
        bool mustWait = false;
    } history[] = {
        {"an update", [&] { restart(storage.settings), update("first"); }},
        {"an update that fails", [&] { failToUpdate(), restart(storage.settings); }},
        {"one that is killed", [&] { killUpdate(), restart(storage.settings); }},
        {"one that succeeds", [&] { update("final"); }},
        {"a damaged file, and an empty bucket",
         [&] { writeStoreFile(forkInStore(file), "f?nal"), restart(otherBucket); }, true},
        {"the file repaired",
         [&] { writeStoreFile(forkInStore(file), "final"), bus.announceModelUpdate(); }},
        {"a restored database", [&] { restoreDatabase(), restart(otherBucket); }, true},
        {"an update after that", [&] { update("other"); }},
        {"an old bucket", [&] { restart(storage.settings); }},
    };
    for (const auto& [name, happens, mustWait] : history) {
        SCOPED_TRACE(name);
        // Without this a message from an earlier step would end the wait of a step that must not
        // be served.
        bus.finished.clear();
        happens();
        const quint32 version =
            database.read("SELECT max(version) FROM admin.fileset_revision").toUInt();
        const auto isServed = [&] {
            const RevisionMetadata answer = site.addressesOf(revision, version);
            if (answer.status() != Success)
                return false;
            // Checked at every poll that finds the revision served, so even a short moment with
            // the wrong content fails the test.
            EXPECT_EQ(device::download(answer).value(file), published);
            return true;
        };
        if (mustWait) {
            // A sync that has finished, well or not, ends the wait. Looking earlier would prove
            // nothing, since no revision is served before its sync.
            EXPECT_TRUE(waitFor([&] { return isServed() || !bus.finished.isEmpty(); }, 60'000));
            EXPECT_FALSE(isServed());
        } else {
            EXPECT_TRUE(waitFor(isServed, 60'000));
        }
    }
}

TEST(FilesetService, FindsTheRevocationListWhereAdministratorsHaveMovedIt)
{
    if (!inOwnFolders(Network::Own))
        return;
    // Nothing answers at this address. Requests are handled all the same, only without any
    // revisions to give out.
    exportSettings({"http://127.0.0.1:1", "key", "secret", "bucket"});
    Installation site;
    FilesetService service;
    ASSERT_TRUE(service.waitForLog(kServing, 60'000));
    EXPECT_EQ(site.addressesOf(12, 3).status(), Queued); // nobody knows yet

    // The old companion stops before the device is revoked, so the new list can be had only from
    // the second companion, at the port saved in the preferences.
    site.system.companion->stop();
    site.system.runTestCa({"revoke", "own"});
    const Companion moved(site.system.certificates());
    const auto connection = site.database().connection();
    gpb_server::Preferences preferences = DB_Preferences::getPreferences(connection, false);
    preferences.mutable_mdm()->set_admin_ssl_port(moved.port());
    DB_Preferences::updateToDB(connection, preferences);
    ServiceBus bus;
    const auto updates = [&] { return service.log().count("CRL(s) updated"); };
    // Counted before the change is announced: the list has been loaded at the start as well, and
    // only a further update shows that the new port is used.
    const auto before = updates();
    bus.announce(nats_subjects::kServerMdmConfigChanged);
    EXPECT_TRUE(waitFor([&] { return updates() > before; }, 60'000));
    // The same device was answered with Queued above; now that its certificate is on the list it
    // gets no answer.
    EXPECT_EQ(site.ask("own", {"--signed", "revisions", "12:3"}), "");
}

TEST(FilesetService, EndsWhileTheAuthServiceIsSilent)
{
    if (!inOwnFolders(Network::Own))
        return;
    exportSettings({"http://127.0.0.1:1", "key", "secret", "bucket"});
    Installation site;
    site.system.companion->change("GET crl/*", {{"delay", 100}});
    FilesetService service;
    // The signal must arrive while the service waits for the list, so the test first sees the
    // request reach the companion.
    ASSERT_TRUE(
        waitFor([&] { return !site.system.companion->requests("GET crl/*").isEmpty(); }, 60'000));
    service.signal(SIGTERM);
    EXPECT_EQ(service.waitForEnd(), 0);
}

TEST(FilesetService, CompletesASyncThatWasCutOff)
{
    if (!inOwnFolders(Network::Own))
        return;
    const ObjectStorage storage;
    Relay relay(storage.settings);
    exportSettings(relay.settings);
    Installation site;
    ServiceBus bus;
    // The signal's number also serves as revision, file id and seed of the noise, so the second
    // round, 15 after 9, has a revision of its own to upload.
    for (const int signal : {SIGKILL, SIGTERM}) {
        SCOPED_TRACE(signal);
        const FileContents files{{signal, noise(1000, signal)}};
        publishRevision(signal, 1, files);
        relay.forgetRequests();
        // Holding the part keeps its multipart upload open, so the process ends with an unfinished
        // upload in the bucket.
        relay.setRule({{"match", "partNumber"}, {"hold", true}});
        bus.setRecord(progress(4, 0));
        {
            FilesetService service;
            ASSERT_TRUE(waitFor([&] { return !relay.requests("partNumber").isEmpty(); }));
            EXPECT_EQ(site.addressesOf(signal, 1).status(), Queued);
            service.signal(signal);
            EXPECT_EQ(service.waitForEnd(), signal == SIGKILL ? -SIGKILL : 0);
        }
        // A killed process can't tidy up, so the record still shows a sync under way, whereas
        // SIGTERM leaves the time to put back status 4. The next start has to complete the sync
        // from either.
        EXPECT_EQ(bus.record(), signal == SIGKILL ? progress(1, 1) : progress(4, 0));
        relay.removeRule();
        FilesetService service;
        EXPECT_TRUE(bus.hears({kSucceeded}));
        // hears() compares the whole list, so the next round needs an empty one.
        bus.finished.clear();
        EXPECT_TRUE(device::download(site.addressesOf(signal, 1)) == files);
        EXPECT_TRUE(service.log().contains("Successfully aborted multipart upload"));
        // Asked of the storage itself and not through the relay. A failed answer would have no
        // uploads in it either, hence the second condition.
        S3Answer open = S3Connection(storage.settings)
                            .send({"ListMultipartUploads", "GET", {}, {{"uploads", ""}}});
        EXPECT_TRUE(open.elements("Upload").empty() && !open.failed());
    }

    qputenv("S3_SECRET_KEY", "not-the-secret");
    FilesetService service;
    EXPECT_TRUE(service.waitForLog("this is very likely a problem with S3 credentials"));
    EXPECT_TRUE(waitFor([&] { return bus.record().contains(R"("status":2)"); }));
    EXPECT_FALSE(service.log().contains("not-the-secret") || service.log().contains("tester"));
}

TEST(FilesetService, HasDevicesWaitWhileItComparesTheBucket)
{
    if (!inOwnFolders(Network::Own))
        return;
    const ObjectStorage storage;
    Relay relay(storage.settings);
    exportSettings(relay.settings);
    Installation site;
    ServiceBus bus;
    const quint32 held = makeFileset(site.database(), "Held");
    const quint32 other = makeFileset(site.database(), "Other");
    // publishRevision() writes version 1 into the store, and the database has to name the same
    // version for the service to serve it.
    site.database().run("UPDATE admin.fileset_revision SET version = 1");
    for (const quint32 revision : {held, other})
        publishRevision(revision, 1, {{revision, "content"}});
    {
        FilesetService service;
        ASSERT_TRUE(bus.hears({kSucceeded}));
        service.signal(SIGTERM);
        EXPECT_EQ(service.waitForEnd(), 0);
    }

    // As long as the listing is held, the service can't know what the bucket has, and must say
    // Queued, not NotFound.
    relay.setRule({{"match", "list-type"}, {"hold", true}});
    FilesetService service;
    EXPECT_EQ(site.addressesOf(held, 1).status(), Queued);
    // This rule takes the place of the one before: the listing goes through, and only the
    // container of `held` hangs.
    relay.setRule({{"match", fillText("GET .*ZT%1-1.container", held)}, {"hold", true}});
    const auto becomesServed = [&](quint32 revision) {
        const auto isServed = [&] {
            const Status status = site.addressesOf(revision, 1).status();
            // At no poll on the way to Success may a device hear NotFound, because it would take
            // the fileset for gone.
            EXPECT_NE(status, NotFound);
            return status == Success;
        };
        return waitFor(isServed, 60'000);
    };
    EXPECT_TRUE(becomesServed(other));
    EXPECT_EQ(site.addressesOf(held, 1).status(), Queued);
    relay.removeRule();
    EXPECT_TRUE(becomesServed(held));
}

TEST(FilesetService, HasDevicesWaitForWhatIsPublishedDuringASync)
{
    if (!inOwnFolders(Network::Own))
        return;
    const ObjectStorage storage;
    Relay relay(storage.settings);
    exportSettings(relay.settings);
    Installation site;
    ServiceBus bus;
    FilesetService service;
    ASSERT_TRUE(bus.recordBecomes(0, 0));
    const auto becomes = [&](quint32 revision, Status status) {
        return waitFor([&] { return site.addressesOf(revision, 1).status() == status; }, 60'000);
    };
    // The two ways to learn of an update: the notice itself, and a lost connection to the bus that
    // comes back.
    const std::function<void()> roads[] = {[&] { bus.announceModelUpdate(); },
                                           [&] { // the notice may have got lost
                                               site.system.stopMessageBus();
                                               site.system.startMessageBus();
                                           }};
    quint32 revision = 20;
    for (const auto& learnOfUpdate : roads) {
        relay.forgetRequests();
        relay.setRule({{"match", "partNumber"}, {"hold", true}});
        publishRevision(++revision, 1, {{revision, "takes an hour"}});
        bus.announceModelUpdate();
        ASSERT_TRUE(waitFor([&] { return !relay.requests("partNumber").isEmpty(); }, 60'000));
        // The first round uploads revision 21 and asks for 22, the second uses 23 and 24. NotFound
        // shows that the service knows what is published before the new revision appears, so
        // Queued can only come from what it learns afterwards.
        EXPECT_TRUE(becomes(++revision, NotFound));

        publishRevision(revision, 1, {});
        learnOfUpdate();
        EXPECT_TRUE(becomes(revision, Queued));
        relay.removeRule();
        EXPECT_TRUE(becomes(revision, Success));
        // A revision that nobody has published is still NotFound: the service hasn't just gone
        // over to answering Queued to everything.
        EXPECT_TRUE(becomes(revision + 1, NotFound));
    }
}

TEST(FilesetService, ServesOnceTheOthersHaveStarted)
{
    if (!inOwnFolders(Network::Own))
        return;
    DatabaseServer database;
    Installation site(&database);
    const FileContents files{{1, "one"}};
    publishRevision(12, 3, files);
    // The storage starts only later, so its address is written out here. The port must be the one
    // given to ObjectStorage below.
    exportSettings({"http://127.0.0.1:29000", "test:tester", "testing", "filesets"});
    database.stopPooler();
    site.system.stopMessageBus();

    FilesetService service;
    // Both failures have to be in the log before the others start, or the test would only show an
    // ordinary start.
    ASSERT_TRUE(service.waitForLog("Failed to load initial revisions state", 60'000));
    ASSERT_TRUE(service.waitForLog("Devices can't be told from strangers yet"));
    const ObjectStorage storage({"29000"});
    database.startPooler();
    site.system.startMessageBus();
    ASSERT_TRUE(service.waitForLog("All fileset containers processed successfully.", 60'000));
    EXPECT_TRUE(device::download(site.addressesOf(12, 3)) == files);
}
