// The sync against a real object storage.

#include "runtime/log.h"
#include "runtime/names/setting_keys.h"
#include "runtime/quit_flag.h"
#include "runtime/settings.h"
#include "support/database_keys.h"
#include "support/guarded_proxy.h"
#include "support/object_storage.h"
#include "support/own_folders.h"
#include "transport/proxy_settings.h"
#include "ztxfilesets/multipart_upload.h"
#include "ztxfilesets/sync_manager.h"

#include <QtConcurrent>

#include <gmock/gmock.h>

#include <future>

using namespace gpb_https_filesets;
using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

using Keys = std::set<std::string>;

// One Swift serves all tests, each with a bucket and folders of its own.
class Sync : public testing::Test {
protected:
    // Where hasOwnFolders() is false the storage is started and its settings are put into the
    // environment; begin() reads them from there. A process that has its folders already starts no
    // second storage.
    static void SetUpTestSuite()
    {
        if (hasOwnFolders())
            return;
        storage = std::make_unique<ObjectStorage>();
        exportSettings(storage->settings);
    }
    static void TearDownTestSuite() { storage.reset(); }

    // Each test calls this first and returns if it gets false. The manager reaches the storage
    // through the relay, which can hold, refuse and count requests, while `bucket` goes there
    // directly, so what a test puts in or looks up itself is neither counted nor held up.
    bool begin()
    {
        if (!inOwnFolders())
            return false;
        EXPECT_TRUE(initServerPaths(defaultServerBasePath()));
        setupLogging(serverPaths().filesetsLog, kLogDebug, false, "root");
        settings = S3Settings::fromEnvironment();
        settings.bucket = "bucket-" + std::to_string(QCoreApplication::applicationPid());
        bucket = std::make_unique<S3Connection>(settings);
        EXPECT_EQ(bucket->send({"CreateBucket", "PUT"}).errorName, "");
        relay = std::make_unique<Relay>(settings);
        restart();
        return true;
    }
    // The log lies in the test's own folders, so its end is printed when something has failed.
    void TearDown() override
    {
        if (HasFailure() && hasOwnFolders())
            std::fputs(log().right(8000), stderr);
    }

    // Makes a manager that remembers nothing, as after a start of the service. The bucket, the
    // store and the index folder stay, and loadRevisions() has to find its way from them.
    void restart()
    {
        manager = std::make_unique<SyncManager>(std::make_unique<S3Client>(relay->settings),
                                                [this] { return readPublished(); });
        manager->loadRevisions();
    }
    // Takes the place of the database. The versions in `published` win, because try_emplace()
    // doesn't replace an entry; other revisions have the version in the header of their container.
    // With {{12, 3}} and a container of version 4, revision 12 counts as 3.
    PublishedVersions readPublished() const
    {
        PublishedVersions versions = published;
        for (const auto& [id, path] : scanFilesetFolders()) {
            FilesetContainerHeader header;
            const QByteArray bytes = readFileContents(path).first(sizeof header);
            std::memcpy(&header, bytes.constData(), sizeof header);
            // The file has the other byte order, so no number in the header can be used before
            // this.
            header.swapByteOrder();
            versions.try_emplace(id, header.revisionVersion);
        }
        return versions;
    }
    // What it throws.
    std::string sync()
    try {
        // An empty string stands for success. The type of the exception is lost, so a test that
        // cares for it calls run() itself.
        manager->run();
        return {};
    } catch (const std::exception& error) {
        return error.what();
    }
    // Runs a sync up to a request, and lets it go on after `meanwhile`.
    std::string syncHeldAt(const QString& request, const std::function<void()>& meanwhile)
    {
        // Old requests are forgotten and the rule is set before the sync starts; otherwise an
        // earlier request could end the wait, or the awaited one could slip through. `meanwhile`
        // runs here while the sync hangs in its own thread, and the rule has to go before get(),
        // which would block for ever.
        relay->forgetRequests();
        relay->setRule({{"match", request}, {"hold", true}});
        auto running = std::async(std::launch::async, [&] { return sync(); });
        EXPECT_TRUE(waitFor([&] { return !relay->requests(request).isEmpty(); }, 60'000));
        meanwhile();
        relay->removeRule();
        return running.get();
    }

    RevisionMetadata ask(quint32 revision, quint32 version) const
    {
        RevisionMetadataRequest request;
        request.add_items()->set_revision_id(revision);
        request.mutable_items(0)->set_version(version);
        const RevisionMetadata answer = manager->revisionMetadata(request, 1 << 20)->items(0);
        // The answer names the revision and version asked for whatever its status is, and each
        // test that uses ask() checks this.
        EXPECT_EQ(answer.revision_id(), revision);
        EXPECT_EQ(answer.fileset_version(), version);
        return answer;
    }
    bool gives(quint32 revision, quint32 version, const FileContents& files) const
    {
        return device::download(ask(revision, version)) == files;
    }
    // Lists with the storage's own settings, so a rule of the relay for listings doesn't reach it.
    Keys keys() const
    {
        const std::vector<std::string> listed = S3Client(settings).listObjects();
        return {listed.begin(), listed.end()};
    }
    void put(const std::string& key, std::string body = "x") const
    {
        EXPECT_EQ(
            bucket->send({.operation = "PutObject", .method = "PUT", .key = key, .body = &body})
                .errorName,
            "");
    }
    void remove(const std::string& key) const { S3Client(settings).deleteObjects({key}); }
    size_t openUploads() const
    {
        return bucket->send({"ListMultipartUploads", "GET", {}, {{"uploads", ""}}})
            .elements("Upload")
            .size();
    }
    static QStringList indexFiles() { return QDir(indexFolder().c_str()).entryList(QDir::Files); }
    static QByteArray log() { return readFileContents(serverPaths().filesetsLog); }

    static inline std::unique_ptr<ObjectStorage> storage;
    S3Settings settings;
    std::unique_ptr<S3Connection> bucket;
    std::unique_ptr<Relay> relay;
    std::unique_ptr<SyncManager> manager;
    PublishedVersions published; // where the database has another version than the store
    // The noise hardly compresses, so file 1 makes up nearly all of a data object, and the tests
    // can reckon with its 100'000 bytes. File 3 is empty.
    FileContents files{{1, noise(100'000, 1)}, {2, "two"}, {3, ""}};
};

// Names for the bucket's host on this machine, for /etc/hosts.
QString writeHosts(const QString& host)
{
    const QString path = installRootPath() + "/hosts";
    writeStoreFile(path, "127.0.0.1 " + host.toUtf8() + "\n");
    return path;
}

QString writeCertificate(const QString& host)
{
    const QString path = installRootPath() + "/s3.pem";
    // Both the key and the certificate go to the output, so one file holds what the relay needs to
    // serve TLS. The host stands in subjectAltName, where clients look for it.
    writeStoreFile(path, device::output("openssl", {"req", "-x509", "-newkey", "rsa:2048", "-nodes",
                                                    "-keyout", "-", "-subj", "/CN=" + host,
                                                    "-addext", "subjectAltName=DNS:" + host}));
    return path;
}

void trustOnly(const QString& pem)
{
    // The mount hides the authorities of the system, and the certificate copied into it is the
    // only one left.
    device::output("mount", {"-t", "tmpfs", "none", "/etc/ssl/certs"});
    QFile::copy(pem, "/etc/ssl/certs/ca-certificates.crt");
}

// Flips one flag in the header. The container's bytes change while its version and its list of
// files stay the same, as when a revision is written again without new content.
void writeContainerAnew(quint32 revision)
{
    QByteArray container = readFileContents(containerInStore(revision));
    container[offsetof(FilesetContainerHeader, isDefault)] ^= 1;
    writeStoreFile(containerInStore(revision), container);
}

void saveProxiesInConsole(std::initializer_list<quint16> ports)
{
    useDatabaseKey('k');
    gpb_server::ProxyAuthentications saved;
    for (const quint16 port : ports) {
        gpb_server::ProxyAuthentication& one = *saved.add_authentications();
        one.set_protocol(gpb_server::ProxyAuthentication::HTTPProtocol);
        one.set_hostname("127.0.0.1");
        one.set_port(port);
        one.set_username(GuardedProxy::kUser);
        one.set_password(GuardedProxy::kPassword);
    }
    const QString name = QCoreApplication::applicationName();
    // The proxies are stored under the name of ztxserver, and the test takes its own name back
    // afterwards.
    QCoreApplication::setApplicationName("ztxserver");
    EXPECT_TRUE(storeProxyConfig(saved));
    QCoreApplication::setApplicationName(name);
}

const char kOneError[] = "The sync had 1 errors (see above).";

} // namespace

TEST_F(Sync, FollowsARevisionThroughItsVersions)
{
    if (!begin())
        return;
    quint32 version = 2;
    // Publishes the next version, syncs, and expects exactly one container, one index and the data
    // objects with these numbers. The first call makes version 3: ZT12-3.container, ZT12-3.index
    // and ZT12-0.data. The version before must be gone from the bucket, from the index folder and
    // from the answers.
    const auto next = [&](const char* what, const std::vector<int>& suffixes) {
        SCOPED_TRACE(what);
        publishRevision(12, ++version, files);
        ASSERT_EQ(sync(), "");
        const std::string name = "ZT12-" + std::to_string(version);
        Keys expected{name + ".container", name + ".index"};
        for (const int suffix : suffixes)
            expected.insert("ZT12-" + std::to_string(suffix) + ".data");
        EXPECT_EQ(keys(), expected);
        EXPECT_EQ(indexFiles(), QStringList((name + ".index").c_str()));
        EXPECT_TRUE(gives(12, version, files));
        EXPECT_EQ(ask(12, version - 1).status(), NotFound);
    };
    writeStoreFile(forkInStore(1, 'R'), "a resource fork between two data forks");
    next("the first", {0});
    files[4] = "four";
    next("a delta", {0, 1});
    files[5] = "five";
    // Without a local index the sync has to learn from the bucket what the base holds. The new
    // delta replaces the one before, hence {0, 2}: it has both file 4 and file 5.
    QDir(indexFolder().c_str()).removeRecursively();
    next("a second delta, without the index folder", {0, 2});
    // 60'000 bytes of noise on a base of about 100'000 exceed half of it, so everything is packed
    // into a new base instead of a delta.
    files[6] = noise(60'000, 6);
    next("more than half the base", {3});
    // Nothing new has to be sent for a file that goes or for an empty one, so object 3 stays and
    // only the index and the container change.
    files.remove(2);
    files[7] = "";
    next("a file dropped and an empty one added", {3});
    // The base still has "two" for file 2. Other content under an id that it already holds calls
    // for a new base.
    files[2] = "TWO";
    next("back with what nobody has seen", {4});
    files[2] = "Two";
    next("other content of the same size", {5});
    files[8] = "eight";
    remove("ZT12-5.data");
    next("the base is lost", {6});
    // The version before is 10 here: the first call made 3 and seven more have followed.
    remove("ZT12-10.container");
    next("the previous container is lost", {7});
    // Leaves out version 12, so that 13 follows 11. With the version directly before it missing,
    // the data starts at number 0 again.
    ++version;
    next("a jump", {0});
    ++version;
    files[1] = "one";
    // Version 15 will put other content under the key that 13 uses, ZT12-0.data, and must get a
    // newly signed address. Signatures count in seconds, so the test waits until signing again
    // gives another address; otherwise the comparison at the end would prove nothing.
    const std::string address = ask(12, version - 1).data_url().at(0);
    const auto wouldDiffer = [&] { // from one made in this second
        return S3Client(relay->settings).generatePresignedUrl("ZT12-0.data") != address;
    };
    ASSERT_TRUE(waitFor(wouldDiffer));
    next("a jump onto the same key", {0});
    EXPECT_NE(ask(12, version).data_url().at(0), address);
}

TEST_F(Sync, UploadsOnlyWhatIsMissing)
{
    if (!begin())
        return;
    // An empty file needs an index but no data object, and a revision without files, like 13, has
    // a container only.
    const FileContents onlyEmpty{{9, ""}};
    publishRevision(12, 3, files);
    publishRevision(13, 1, {});
    publishRevision(14, 1, onlyEmpty);
    ASSERT_EQ(sync(), "");
    const std::string address = ask(12, 3).index_url();
    // 604800 seconds are seven days, the longest that such a signature may last.
    EXPECT_THAT(address, HasSubstr("X-Amz-Expires=604800"));

    relay->forgetRequests();
    ASSERT_EQ(sync(), "");
    EXPECT_EQ(relay->requests("").size(), 2); // the two listings
    // Takes away the local copy of an index and adds a leftover. The sync fetches the one and
    // deletes the other, and sends nothing: ^P stands for PUT and POST.
    QFile::remove(indexFilePath({BucketKey::Index, 12, 3}).c_str());
    writeStoreFile((indexFolder() / "ZT12-2.index.compressed").c_str(), "left over");
    ASSERT_EQ(sync(), "");
    EXPECT_THAT(relay->requests("^P"), IsEmpty());
    EXPECT_EQ(indexFiles(), (QStringList{"ZT12-3.index", "ZT14-1.index"}));
    EXPECT_EQ(ask(12, 3).index_url(), address);

    // An older container without an index, a newer index without a container, and a number with a
    // leading zero, which isn't how revision 12 is written. None of them may mislead a new start.
    put("ZT12-2.container");
    put("ZT12-4.index");
    put("ZT012-9.container");
    restart();
    EXPECT_TRUE(gives(12, 3, files));
    EXPECT_TRUE(gives(13, 1, {}));
    EXPECT_TRUE(gives(14, 1, onlyEmpty));

    for (const char* lost : {"ZT12-0.data", "ZT12-3.index", "ZT12-3.container"}) {
        remove(lost);
        ASSERT_EQ(sync(), "");
        EXPECT_TRUE(gives(12, 3, files)) << lost;
    }
    EXPECT_TRUE(log().contains("Data File ZT12-0.data is missing from the S3 bucket."));

    // A container that is gone from the store takes the revision's objects with it. Revision 13 is
    // still there and keeps its container.
    QFile::remove(containerInStore(12));
    QFile::remove(containerInStore(14));
    ASSERT_EQ(sync(), "");
    EXPECT_EQ(keys(), Keys{"ZT13-1.container"});
    EXPECT_EQ(ask(12, 3).status(), NotFound);
    EXPECT_FALSE(log().contains("X-Amz") || log().contains("tester") || log().contains("testing"));
}

TEST_F(Sync, DeletesForeignObjectsFromAllPages)
{
    if (!begin())
        return;
    // Names that nearly pass: an unknown ending, a number that no integer type holds, and
    // 4294967308, which is 2^32 + 12 and would be revision 12 if cut to 32 bits. The last has
    // characters that need care in an address and in XML.
    std::vector<std::string> foreign{"ZT7-9.tmp", "ZT99999999999999999999-1.data",
                                     "ZT4294967308-3.container", "a b+c/<ä&%41>"};
    // S3 lists and deletes at most 1000 keys at a time. 1010 of these and the three objects of
    // revision 12 make two pages, and two batches to delete.
    while (foreign.size() < 1010)
        foreign.push_back("foreign-" + std::to_string(foreign.size()));
    publishRevision(12, 3, files);
    ASSERT_EQ(sync(), "");
    QThreadPool two;
    two.setMaxThreadCount(2);
    QtConcurrent::blockingMap(&two, foreign, [&](const std::string& key) { put(key); });

    // S3 reports keys that it couldn't delete inside an answer with status 200. Each of the two
    // batches gets one such error, hence 2 keys in the log. The sync succeeds all the same,
    // because nothing that devices need is affected, and the next one tries again.
    relay->setRule(
        {{"match", "delete"},
         {"status", 200},
         {"body",
          "<DeleteResult><Error><Key>k</Key><Message>no</Message></Error></DeleteResult>"}});
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(log().contains("Batch delete failed: no (k; 2 keys in all)"));
    EXPECT_EQ(relay->requests("delete").size(), 2);
    relay->removeRule();
    relay->forgetRequests();
    ASSERT_EQ(sync(), "");
    EXPECT_EQ(relay->requests("list-type").size(), 2);
    EXPECT_EQ(relay->requests("delete").size(), 2);
    EXPECT_EQ(keys(), (Keys{"ZT12-0.data", "ZT12-3.container", "ZT12-3.index"}));
    EXPECT_TRUE(gives(12, 3, files));
}

TEST_F(Sync, LeavesABucketAloneThatIsSomebodyElses)
{
    if (!begin())
        return;
    publishRevision(12, 3, files);
    put("photos/2026.tar");
    ASSERT_FALSE(
        bucket->send({"CreateMultipartUpload", "POST", "more", {{"uploads", ""}}}).failed());
    // The bucket has objects, but none as the service names them, so it is taken for the wrong
    // one. The second attempt shows that the first has left nothing behind that would make it look
    // like the right one. Even the open upload stays.
    for (int attempt = 0; attempt < 2; ++attempt)
        EXPECT_THAT(sync(), HasSubstr("S3_BUCKET_NAME"));
    EXPECT_EQ(keys(), Keys{"photos/2026.tar"});
    EXPECT_EQ(openUploads(), 1u);

    remove("photos/2026.tar");
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(gives(12, 3, files));
}

TEST_F(Sync, DeletesNothingForAStoreThatCannotBeRead)
{
    if (!begin())
        return;
    publishRevision(12, 3, files);
    ASSERT_EQ(sync(), "");
    const Keys before = keys();
    // First the container is cut short, then the whole folder is gone. Either could look like a
    // revision that was deleted; it counts as an error instead, and the bucket, the local index
    // and the answers stay as they are.
    writeStoreFile(containerInStore(12), readFileContents(containerInStore(12)).first(60));
    EXPECT_EQ(sync(), kOneError);
    QDir(filesetsFolderPath(serverPaths().dataFolder)).removeRecursively();
    EXPECT_EQ(sync(), kOneError);
    EXPECT_EQ(keys(), before);
    EXPECT_EQ(indexFiles(), QStringList("ZT12-3.index"));
    EXPECT_EQ(ask(12, 3).status(), Success);

    // A damaged copy of the index costs one sync, and no object.
    publishRevision(12, 3, files);
    writeStoreFile(indexFilePath({BucketKey::Index, 12, 3}).c_str(), "\xff");
    EXPECT_EQ(sync(), kOneError);
    EXPECT_TRUE(gives(12, 3, files));
    EXPECT_EQ(sync(), "");
}

TEST_F(Sync, ReplacesWhatIsDamagedInTheBucket)
{
    if (!begin())
        return;
    publishRevision(12, 3, files);
    ASSERT_EQ(sync(), "");
    const std::string frameWithoutIndex = device::fetch(ask(12, 3).data_url().at(0)).toStdString();
    // Once something that can't be unpacked, and once a data object, which can be unpacked but has
    // no index in it. The local copy is removed each time, so that the sync has to read the one in
    // the bucket.
    for (const std::string& damaged : {std::string("no frame"), frameWithoutIndex}) {
        put("ZT12-3.index", damaged);
        QDir(indexFolder().c_str()).removeRecursively();
        EXPECT_EQ(sync(), "");
        EXPECT_TRUE(gives(12, 3, files));
    }

    // Now the damage is in the version before, from which the next one would take over data. Each
    // time all is packed anew under the next number, so the data goes from 0 over 1 to 2.
    put("ZT12-3.container", "no frame");
    publishRevision(12, 4, files);
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(gives(12, 4, files));

    put("ZT12-4.index", "no frame");
    QDir(indexFolder().c_str()).removeRecursively();
    publishRevision(12, 5, files);
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(gives(12, 5, files));
    EXPECT_EQ(keys(), (Keys{"ZT12-2.data", "ZT12-5.container", "ZT12-5.index"}));
}

TEST_F(Sync, ARevisionWaitsForTheStore)
{
    if (!begin())
        return;
    const auto isQueued = [&](const char* why) {
        // Calls run() itself, since the type of the exception matters here: StoreNotReady, and not
        // just any failure. Nothing may be left in the bucket, not even an open upload.
        EXPECT_THAT([&] { manager->run(); }, testing::ThrowsMessage<StoreNotReady>(kOneError));
        EXPECT_EQ(ask(12, 3).status(), Queued);
        EXPECT_TRUE(log().contains(why));
        EXPECT_THAT(keys(), IsEmpty());
        EXPECT_EQ(openUploads(), 0u);
    };
    publishRevision(12, 3, files);
    QFile::remove(forkInStore(2));
    isQueued("the data of file 2 is missing in the store");
    // The same length as "two", so only a look at the content can tell the difference.
    writeStoreFile(forkInStore(2), "t?o");
    isQueued("the data of file 2 in the store isn't what was published");
    relay->forgetRequests();
    // Any log contains the empty text, so this round checks only the rest, and that nothing is
    // sent.
    isQueued("");
    EXPECT_THAT(relay->requests("^P"), IsEmpty()); // it isn't packed again for nothing
    writeStoreFile(forkInStore(2), "two");
    // The published size of file 3 is zero, so the sync doesn't care what the store has for it.
    writeStoreFile(forkInStore(3), "a draft for what is published empty");
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(gives(12, 3, files));

    // A model update while the version before is being uploaded.
    remove("ZT12-3.index");
    files[2] = "TWO";
    // The sync is held as it begins to upload the index of version 3, and version 4 arrives in the
    // store. The index is still completed, but no container follows: version 3 is never served,
    // and the next sync goes on with version 4. This counts as no error.
    EXPECT_EQ(syncHeldAt("POST .*index.uploads", [&] { publishRevision(12, 4, files); }), "");
    EXPECT_EQ(ask(12, 3).status(), Queued);
    EXPECT_EQ(keys(), (Keys{"ZT12-0.data", "ZT12-3.index"}));
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(gives(12, 4, files));
}

TEST_F(Sync, FollowsTheDatabaseAndNotTheNumberOfAVersion)
{
    if (!begin())
        return;
    // Keeps the database at version 3 while the store moves on to 4.
    published = {{12, 3}};
    publishRevision(12, 3, files);
    ASSERT_EQ(sync(), "");
    EXPECT_FALSE(manager->awaitsDatabase());

    // By an update that isn't committed.
    publishRevision(12, 4, {{1, "draft"}});
    // The second round runs with a manager that has seen nothing of the first, and must come to
    // the same answers from the bucket and the store alone.
    for (const char* when : {"at once", "after a restart"}) {
        SCOPED_TRACE(when);
        EXPECT_EQ(sync(), "");
        EXPECT_TRUE(gives(12, 3, files));
        EXPECT_EQ(ask(12, 4).status(), Queued); // it may have been committed since
        EXPECT_EQ(ask(12, 5).status(), NotFound);
        EXPECT_TRUE(manager->awaitsDatabase());
        EXPECT_FALSE(manager->isMorePublished());
        restart();
    }
    {
        SCOPED_TRACE("a console deletes the revision");
        // For this manager the database has no revisions, though the store still has a container.
        // Its sync must leave the objects of version 3 alone, as the check after it shows.
        SyncManager other(std::make_unique<S3Client>(settings), [] { return PublishedVersions(); });
        other.run();
        EXPECT_FALSE(other.awaitsDatabase()); // it would sync every minute
    }
    EXPECT_TRUE(gives(12, 3, files));
    // From here on the version in the container's header counts, which makes the draft the
    // published version 4.
    published.clear();
    EXPECT_TRUE(manager->isMorePublished());
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(gives(12, 4, {{1, "draft"}}));

    // Somebody else's version 4, in the bucket or in the store.
    publishRevision(12, 4, files);
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(gives(12, 4, files));
    // The bucket and the store both say version 4 but have different files. After a restart only a
    // comparison of the two can tell, and until the sync has replaced the objects devices have to
    // wait.
    files[2] = "TWO";
    publishRevision(12, 4, files);
    restart();
    EXPECT_EQ(ask(12, 4).status(), Queued);
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(gives(12, 4, files));
}

TEST_F(Sync, AContainerThatIsWrittenAnewIsAllThatIsSent)
{
    if (!begin())
        return;
    publishRevision(12, 3, files);
    publishRevision(13, 3, {});
    ASSERT_EQ(sync(), "");
    const Keys before = keys();
    for (const quint32 revision : {12, 13})
        writeContainerAnew(revision);

    const auto areServed = [&] {
        EXPECT_EQ(ask(12, 3).status(), Success);
        EXPECT_EQ(ask(13, 3).status(), Success);
    };
    // The new containers are refused. Since the files are the same, the ones in the bucket will
    // do, and devices are served from them through any number of failing syncs.
    relay->setRule({{"match", "^P.*container"}, {"status", 403}});
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(sync(), "The sync had 2 errors (see above).");
        EXPECT_EQ(keys(), before);
        areServed();
    }
    EXPECT_EQ(syncHeldAt("^PUT", areServed), "");
    // Parts of an upload are PUT requests too, so two of them mean the two containers and no data
    // or index.
    EXPECT_EQ(relay->requests("^PUT").size(), 2);
    EXPECT_TRUE(gives(12, 3, files));

    // The same version with other files can't be served from the bucket. Revision 11 is sent first
    // and held, so this sees that 12 is withdrawn at the start of the sync and not only when its
    // own turn comes.
    files[2] = "TWO";
    publishRevision(12, 3, files);
    publishRevision(11, 1, {}); // goes first
    const auto waitsForItsTurn = [&] { EXPECT_EQ(ask(12, 3).status(), Queued); };
    EXPECT_EQ(syncHeldAt("^PUT .*ZT11", waitsForItsTurn), "");
    EXPECT_TRUE(gives(12, 3, files));
}

TEST_F(Sync, AContainerThatIsWrittenAnewWhileTheDataIsSentWillDo)
{
    if (!begin())
        return;
    publishRevision(12, 3, files);
    // Matches the request that completes the data's upload. At that point the sync has read the
    // container but not sent it.
    const QString dataIsSent = "POST .*data.uploadId";
    EXPECT_EQ(syncHeldAt(dataIsSent, [] { writeContainerAnew(12); }), "");
    EXPECT_TRUE(gives(12, 3, files));
    relay->forgetRequests();
    EXPECT_EQ(sync(), "");
    // The container that was sent is the new one, so the next sync finds nothing to do.
    EXPECT_EQ(relay->requests("").size(), 2); // the two listings

    publishRevision(12, 5, files);
    const QByteArray container = readFileContents(containerInStore(12));
    // The container is cut short while the data is on its way. The sync may not send it, nor serve
    // the revision, and picks it up again once the file is whole.
    const auto writeHalf = [&] { writeStoreFile(containerInStore(12), container.first(100)); };
    EXPECT_EQ(syncHeldAt(dataIsSent, writeHalf), "");
    EXPECT_EQ(ask(12, 5).status(), Queued);
    writeStoreFile(containerInStore(12), container);
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(gives(12, 5, files));
}

TEST_F(Sync, AnIndexWithoutItsContainerMayListOtherFiles)
{
    if (!begin())
        return;
    publishRevision(12, 3, files);
    ASSERT_EQ(sync(), "");
    // The index of the old files stays behind, in the bucket and as a local copy, under the very
    // name that the new one will have. With no container to compare with, it mustn't be taken for
    // the new one.
    remove("ZT12-3.container");
    files[2] = "TWO"; // under the same version, since the database was restored
    publishRevision(12, 3, files);
    restart();
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(gives(12, 3, files));
}

TEST_F(Sync, DevicesWaitWhileNobodyCanTellWhetherTheBucketHasTheSameFiles)
{
    if (!begin())
        return;
    publishRevision(12, 3, files);
    ASSERT_EQ(sync(), "");
    files[2] = "TWO"; // under the same version, since the database was restored
    publishRevision(12, 3, files);
    // To find out whether the bucket has the same files the sync has to fetch its container. As
    // long as that is refused, the old files could be served under the new version, so devices
    // wait.
    relay->setRule({{"match", "^GET .*container"}, {"status", 403}});
    EXPECT_EQ(sync(), kOneError);
    EXPECT_EQ(ask(12, 3).status(), Queued);
    relay->removeRule();
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(gives(12, 3, files));
}

TEST_F(Sync, AnIndexThatArrivedUnnoticedIsntTakenForTheOneBefore)
{
    if (!begin())
        return;
    publishRevision(12, 3, files);
    ASSERT_EQ(sync(), "");
    FileContents others = files;
    others[2] = "TWO";
    publishRevision(12, 3, others);
    // The index reaches the bucket, but the sync is told that it was refused. From then on the
    // bucket may have the index of `others` while the sync last knew of the one for `files`.
    relay->setRule({{"match", "POST .*index.uploadId"}, {"status", 403}, {"late", true}});
    EXPECT_EQ(sync(), kOneError);
    relay->removeRule();
    // The files again match what the sync had before the failure. It must still send the index,
    // because its own memory no longer says what the bucket has.
    publishRevision(12, 3, files); // a restored database has brought the first ones back
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(gives(12, 3, files));
}

TEST_F(Sync, WhatIsPublishedWhileTheStoreIsReadIsExpected)
{
    if (!begin())
        return;
    published = {{12, 3}};
    publishRevision(12, 3, files);
    ASSERT_EQ(sync(), "");
    EXPECT_EQ(ask(13, 1).status(), NotFound);

    publishRevision(12, 4, files); // not committed: the bucket is asked for the version before
    relay->setRule({{"match", "^GET .*container"}, {"status", 403}});
    restart();
    const auto publishMore = [&] {
        // Revision 13 appears after the sync has read the store, so this sync can't know it.
        // expectMore() makes devices wait for it rather than hear NotFound, until the next sync
        // has read the store again.
        publishRevision(13, 1, {});
        manager->expectMore();
    };
    EXPECT_EQ(syncHeldAt("^GET .*container", publishMore), "");
    EXPECT_EQ(ask(13, 1).status(), Queued);
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(gives(13, 1, {}));
    // Once the store has been read, an unknown revision is NotFound as before.
    EXPECT_EQ(ask(14, 1).status(), NotFound);
}

TEST_F(Sync, AFilesetThatDoesNotFitKeepsNoOtherOut)
{
    if (!begin())
        return;
    for (quint32 id = 20; id < 28; ++id)
        publishRevision(id, 1, {{100 + id, noise(1 << 20, id)}});
    publishRevision(28, 1, {{100, noise(33 << 20, 9)}});
    // 18.5 MiB have room for the eight filesets of 1 MiB each, but not for the one of 33 MiB. It
    // must neither take up the room of the others nor end the sync before they are sent.
    relay->setRule({{"match", "uploadId"}, {"quota", (18 << 20) + (1 << 19)}});
    EXPECT_EQ(sync(), kOneError);
    for (quint32 id = 20; id < 28; ++id)
        EXPECT_EQ(ask(id, 1).status(), Success) << id;
    EXPECT_EQ(ask(28, 1).status(), Queued);
}

TEST_F(Sync, ALargeFilesetLetsTheOthersGoFirst)
{
    if (!begin())
        return;
    // The large one is in the middle of the numbers, so going by number would send only 20 to 23
    // before it. At the moment when its data is held, 25 to 28 must be there as well.
    constexpr quint32 kLarge = 24;
    for (quint32 id = 20; id < 29; ++id)
        publishRevision(id, 1, {{100 + id, noise(id == kLarge ? 1000 : 10, id)}});
    const auto othersAreThere = [&] {
        for (quint32 id = 20; id < 29; ++id)
            EXPECT_EQ(ask(id, 1).status(), id == kLarge ? Queued : Success) << id;
    };
    EXPECT_EQ(syncHeldAt("ZT24-0.data", othersAreThere), "");
}

TEST_F(Sync, AFailedRevisionKeepsItsOldDataForOneMoreSync)
{
    if (!begin())
        return;
    publishRevision(12, 3, files);
    ASSERT_EQ(sync(), "");
    files[4] = "four";
    publishRevision(12, 4, files);
    FileContents many;
    for (quint32 id = 100; id < 400; ++id)
        many[id] = "x";
    publishRevision(13, 1, many);

    // The server's own disk has no room for an index, and nothing is sent.
    device::output("mount", {"-t", "tmpfs", "-o", "size=4k", "none", indexFolder().c_str()});
    relay->forgetRequests();
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(sync(), "The sync had 2 errors (see above).");
    EXPECT_THAT(relay->requests("^P"), IsEmpty());
    device::output("umount", {indexFolder().c_str()});

    // Version 4 needs a delta next to ZT12-0.data. When it can't be sent, the first failing sync
    // keeps the base, so that a later one may still build on it; the second gives it up.
    relay->setRule({{"match", "ZT12-1.data"}, {"status", 403}});
    EXPECT_EQ(sync(), kOneError);
    EXPECT_TRUE(keys().contains("ZT12-0.data"));
    EXPECT_EQ(sync(), kOneError);
    EXPECT_FALSE(keys().contains("ZT12-0.data"));
    EXPECT_TRUE(gives(13, 1, many));
}

TEST_F(Sync, NoCrashLeavesAnOldVersionWithNewData)
{
    if (!begin())
        return;
    publishRevision(12, 3, files);
    ASSERT_EQ(sync(), "");
    // Version 4 is left out, so the data gets number 0 again and replaces the data of version 3
    // under the same key. A crash after that must not leave a container or an index of version 3
    // that points to the new data.
    publishRevision(12, 5, {{9, "in the place of the old data"}});
    const auto asANewStartWouldSeeIt = [&] {
        // The new data is in place and its index is about to be completed. The objects of version
        // 3 are already gone, and the local index doesn't have its final name yet, so a new start
        // would find nothing that looks complete.
        EXPECT_EQ(ask(12, 5).status(), Queued);
        EXPECT_EQ(keys(), Keys{"ZT12-0.data"});
        EXPECT_FALSE(indexFiles().contains("ZT12-5.index"));
    };
    EXPECT_EQ(syncHeldAt("POST .*index.uploadId", asANewStartWouldSeeIt), "");
}

TEST_F(Sync, WhatCannotBeDeletedStaysWhole)
{
    if (!begin())
        return;
    const auto refuse = [&](const char* requests) {
        relay->setRule({{"match", requests},
                        {"status", 403},
                        {"body", "<Error><Code>AccessDenied</Code><Message>no</Message></Error>"}});
    };
    publishRevision(12, 3, files);
    ASSERT_EQ(sync(), "");
    refuse("delete");
    const FileContents others{{9, "where the old data was"}};
    // A jump like the one from 3 to 5 would normally reuse ZT12-0.data. Since version 3 can't be
    // deleted, its data must not be overwritten: it would still be served if the database went
    // back to 3, as happens below.
    publishRevision(12, 5, others);
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(log().contains("Batch delete failed: no (ZT12-3.container; "));
    EXPECT_TRUE(gives(12, 5, others));
    published = {{12, 3}};
    restart();
    EXPECT_TRUE(gives(12, 3, files));

    published.clear();
    publishRevision(12, 5, files);
    // The bucket now has a container of version 5 with other files that can neither be deleted nor
    // replaced. Devices have to wait until the new one can be sent.
    refuse("delete|^P.*container");
    EXPECT_EQ(sync(), kOneError);
    EXPECT_EQ(ask(12, 5).status(), Queued);
    refuse("delete");
    EXPECT_EQ(sync(), "");
    EXPECT_TRUE(gives(12, 5, files));
}

TEST_F(Sync, AFailingPartFailsItsRevisionAfterFourAttempts)
{
    if (!begin())
        return;
    // 33 MiB make three parts: two of 16 MiB and one of 1 MiB.
    const FileContents large{{9, noise(33 << 20, 9)}};
    publishRevision(11, 1, large);
    publishRevision(12, 3, files);
    relay->setRule({{"match", "partNumber=2"}, {"status", 403}});
    EXPECT_EQ(sync(), kOneError);
    // Three retries after the first attempt. Then the revision fails, its upload is aborted, and
    // the sync goes on with the others.
    for (const char* left : {"3", "2", "1"})
        EXPECT_TRUE(log().contains(QByteArray("Upload of revision 11 failed Upload failed: refused "
                                              "by the relay, retries left ") +
                                   left));
    EXPECT_TRUE(log().contains("Failed to upload fileset id 11: Upload failed: refused"));
    EXPECT_EQ(ask(11, 1).status(), Queued);
    EXPECT_TRUE(gives(12, 3, files));
    EXPECT_EQ(openUploads(), 0u);

    // Its first part arrives last.
    const auto thirdIsSent = [&] {
        EXPECT_TRUE(waitFor([&] { return !relay->requests("partNumber=3").isEmpty(); }));
    };
    EXPECT_EQ(syncHeldAt("data.partNumber=1", thirdIsSent), "");
    EXPECT_TRUE(
        log().contains("Completing multipart (3 part(s) - 8 threads) upload for ZT11-0.data"));
    EXPECT_EQ(openUploads(), 0u);
    EXPECT_TRUE(gives(11, 1, large));

    // The index is sent as one part, so the checksum of that part is the checksum of the whole
    // object. S3 expects it as four bytes with the highest first, in base64, and the relay records
    // it as the last word of the request.
    quint32 crc = 0;
    updateCrc32(crc, device::fetch(ask(11, 1).index_url()));
    crc = qToBigEndian(crc);
    EXPECT_EQ(relay->requests("index.partNumber").value(0).section(' ', -1),
              QByteArray(reinterpret_cast<char*>(&crc), 4).toBase64());
}

TEST_F(Sync, AFailingCompletionIsTriedFourTimesAndAborted)
{
    if (!begin())
        return;
    // S3 may answer a completion with status 200 and still have an error in the body, so the
    // status alone doesn't mean success. Aborting is a DELETE request and gets past this rule.
    relay->setRule({{"match", "POST .*uploadId"},
                    {"status", 200},
                    {"body", "<Error><Code>InvalidPart</Code><Message>late</Message></Error>"}});
    const auto provider = S3Client(relay->settings).createUploadBufferProvider("object", 0);
    std::string buffer = provider->acquireBuffer();
    buffer.resize(10);
    provider->releaseBuffer(buffer, false);
    EXPECT_THAT([&] { provider->finish(); },
                testing::ThrowsMessage<std::runtime_error>(HasSubstr("Upload failed: ")));
    EXPECT_EQ(relay->requests("POST .*uploadId").size(), 4);
    EXPECT_TRUE(log().contains("Sleeping 4, 1 retries left."));
    EXPECT_EQ(openUploads(), 0u);
}

TEST_F(Sync, ACompletionMayTakeLongerThanOtherRequests)
{
    if (!begin())
        return;
    relay->setRule({{"match", "POST .*uploadId|location"}, {"hold", true}});
    // Other requests give up after one second on this connection. Both kinds are held by the
    // relay, which lets the test compare them.
    const auto hasty = std::make_shared<S3Connection>(relay->settings, 1s);
    const auto provider = makeZstdS3BufferProvider(hasty, "object", 0);
    std::string buffer = provider->acquireBuffer();
    buffer.resize(10);
    provider->releaseBuffer(buffer, false);
    auto completed = std::async(std::launch::async, [&] { provider->finish(); });
    const auto completions = [&] { return relay->requests("POST .*uploadId").size(); };
    ASSERT_TRUE(waitFor([&] { return completions() > 0; }));
    auto other = std::async(std::launch::async, [&] {
        return hasty->send({"GetBucketLocation", "GET", {}, {{"location", ""}}});
    });
    // A third request for the location means that two have timed out in the meantime. The
    // completion has been waiting for longer than that and is still the only one: sending it again
    // could find the upload already completed.
    EXPECT_TRUE(waitFor([&] { return relay->requests("location").size() > 2; }, 60'000));
    relay->removeRule();
    EXPECT_NO_THROW(completed.get());
    EXPECT_EQ(completions(), 1);
    EXPECT_FALSE(other.get().failed());
}

TEST_F(Sync, AbortsTheOpenUploadsOfAllPages)
{
    if (!begin())
        return;
    for (const char* key : {"a", "b"})
        ASSERT_FALSE(
            bucket->send({"CreateMultipartUpload", "POST", key, {{"uploads", ""}}}).failed());
    // The relay answers the first page itself: empty, but with more to come after the key "0",
    // which sorts before "a" and "b". A client that stops at an empty page would leave both
    // uploads open.
    relay->setRule({{"match", "\\?uploads"},
                    {"status", 200},
                    {"body", "<ListMultipartUploadsResult><IsTruncated>true</IsTruncated>"
                             "<NextKeyMarker>0</NextKeyMarker></ListMultipartUploadsResult>"}});
    EXPECT_TRUE(S3Client(relay->settings).abortMultipartUploads());
    EXPECT_EQ(openUploads(), 0u);
}

TEST_F(Sync, TheQuitFlagEndsItWithoutRetryOrCleanup)
{
    if (!begin())
        return;
    put("ZT7-1.container"); // of no use any more
    publishRevision(12, 3, files);
    relay->setRule({{"match", "partNumber"}, {"hold", true}});
    // The part is never let go, so only the quit flag can end this sync.
    auto running = std::async(std::launch::async, [&] { return sync(); });
    EXPECT_TRUE(waitFor([&] { return !relay->requests("partNumber").isEmpty(); }));
    requestQuit();
    EXPECT_EQ(running.wait_for(20s), std::future_status::ready);
    EXPECT_THAT(running.get(), HasSubstr("going down"));
    // The one POST has opened the upload. A retry would open another, and a completion would be a
    // POST as well.
    EXPECT_EQ(relay->requests("^POST").size(), 1);
    // The unused container gives the cleanup something to do, so its absence from the log means
    // that it was left out.
    EXPECT_FALSE(log().contains("retries left") || log().contains("Cleanup"));
}

TEST_F(Sync, TellsWhatTheStorageHasRefused)
{
    if (!begin())
        return;
    using testing::StartsWith;
    using testing::ThrowsMessage;
    EXPECT_THAT(
        [&] { S3Client(settings).getObject("none", indexFolder() / "none"); },
        ThrowsMessage<std::runtime_error>(StartsWith("Error: GetObject none: NoSuchKey: ")));
    // A portal may answer with status 200 and a page of its own. Taken for a listing without keys,
    // it would make the bucket look empty.
    relay->setRule({{"match", "list-type"}, {"status", 200}, {"body", "<html>a portal</html>"}});
    EXPECT_THAT(sync(), StartsWith("Error listing object on S3 - "));
    // Changes only the settings used by keys(); the manager and its relay have copies made before.
    settings.secretKey = "wrong";
    EXPECT_THAT([&] { keys(); }, ThrowsMessage<std::runtime_error>(StartsWith(
                                     "Error listing object on S3 - The request signature")));
}

TEST_F(Sync, ReachesABucketBeforeTheHostNameIfTheSystemTrustsIt)
{
    if (!begin())
        return;
    const QString host = QString::fromStdString(settings.bucket) + ".s3.localhost";
    const QString pem = writeCertificate(host);
    device::output("mount", {"--bind", writeHosts(host), "/etc/hosts"});
    relay = std::make_unique<Relay>(settings, QStringList{pem});
    relay->settings.endpoint.replace(0, 16, "https://s3.localhost");
    const S3Connection mistrusting(relay->settings);
    // Runs aside because it keeps trying to connect. No request may get through to the relay,
    // since the certificate isn't accepted.
    auto refused = std::async(std::launch::async, [&] {
        return mistrusting.send({"GetBucketLocation", "GET", {}, {{"location", ""}}});
    });

    // The destructor of a future from std::async waits for its thread. If an assertion ends the
    // test early, this guard, being declared later, goes first and sets the flag that ends the
    // retries.
    const auto quit = qScopeGuard(requestQuit);
    trustOnly(pem);
    restart();
    publishRevision(12, 3, files);
    ASSERT_EQ(sync(), "");
    EXPECT_THAT(ask(12, 3).index_url(), testing::StartsWith("https://" + host.toStdString() + ":"));
    EXPECT_TRUE(gives(12, 3, files));

    requestQuit(); // it would go on trying for minutes
    EXPECT_EQ(refused.wait_for(20s), std::future_status::ready);
    EXPECT_TRUE(refused.get().failed());
    EXPECT_THAT(relay->requests("location"), IsEmpty());
}

TEST_F(Sync, ReachesABucketThroughTheProxyOfEverythingElse)
{
    if (!begin())
        return;
    const QString host = QString::fromStdString(settings.bucket) + ".s3.localhost";
    const QString hosts = writeHosts(host), pem = writeCertificate(host);
    trustOnly(pem);
    std::optional<GuardedProxy> proxy(std::in_place, "", hosts);
    // The environment names the proxy but no user. The name and password come from what
    // saveProxiesInConsole() has stored for the same address and port.
    const auto useProxy = [](quint16 port) {
        for (const char* name : {"http_proxy", "https_proxy"})
            qputenv(name, "http://127.0.0.1:" + QByteArray::number(port));
    };
    useProxy(proxy->port);
    qunsetenv("no_proxy");
    // Accepts connections, as any listening socket does, but never answers.
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    const quint16 silentPort = silent.serverPort();
    saveProxiesInConsole({proxy->port, silentPort});
    // At this level most is logged, which gives the check for the password below its value.
    setLogLevel(kLogTrace);
    const auto ofServer = createSettings(QSettings::SystemScope, "zephtor", "ztxserver");
    // The setting of ztxserver must count in this process too. It is removed again, so that the
    // system's proxy applies to what follows.
    ofServer->setValue(setting_keys::kUseSystemProxySettings, false);
    ofServer->sync();
    EXPECT_FALSE(useSystemProxySettings());
    ofServer->remove(setting_keys::kUseSystemProxySettings);
    ofServer->sync();
    applyNetworkProxySettings();

    quint32 version = 0;
    const auto reaches = [&](const char* scheme, const QStringList& certificate) {
        SCOPED_TRACE(scheme);
        relay = std::make_unique<Relay>(settings, certificate);
        relay->settings.endpoint.replace(0, 16, scheme + std::string("://s3.localhost"));
        restart();
        publishRevision(12, ++version, files);
        EXPECT_EQ(sync(), "");
        EXPECT_TRUE(keys().contains("ZT12-" + std::to_string(version) + ".container"));
    };
    reaches("http", {});
    reaches("https", {pem});
    EXPECT_FALSE(log().contains(GuardedProxy::kPassword));

    // Neither a silent bucket holds a sync up for ever, nor a proxy that has forgotten a request.
    const S3Connection hasty(relay->settings, 1s);
    useProxy(silentPort);
    const S3Connection forgotten(relay->settings, 1s);
    const auto fails = [](const S3Connection& connection) {
        return connection.send({"GetBucketLocation", "GET", {}, {{"location", ""}}}).failed();
    };
    relay->setRule({{"match", "location"}, {"hold", true}});
    auto held = std::async(std::launch::async, [&] { return fails(hasty); });
    auto unanswered = std::async(std::launch::async, [&] { return fails(forgotten); });
    ASSERT_TRUE(silent.waitForNewConnection(10'000));
    // Holding on to the accepted socket keeps the connection open without an answer. If it were
    // closed, the client would notice at once, and its time limit wouldn't be tested.
    const std::unique_ptr<QTcpSocket> stillOpen(silent.nextPendingConnection());
    silent.close();
    // A working proxy takes over the port of the silent one. Requests that try again now reach the
    // relay, where the rule still holds them, so both calls fail in the end; without the rule the
    // same connection works.
    const GuardedProxy next("", hosts, silentPort);
    EXPECT_TRUE(held.get());
    EXPECT_TRUE(unanswered.get());
    relay->removeRule();
    EXPECT_FALSE(fails(forgotten));

    proxy.reset();
    // Without a proxy the bucket's name has to be found on this machine, so the hosts file is
    // mounted only now. Either way of writing the exception, with or without the dot, must cover
    // the bucket's host below that domain.
    device::output("mount", {"--bind", hosts, "/etc/hosts"});
    for (const char* exception : {"s3.localhost", ".s3.localhost"}) {
        qputenv("no_proxy", exception);
        reaches("https", {pem});
    }
}

TEST_F(Sync, RenewsAddressesBeforeTheyEnd)
{
    if (!begin())
        return;
    struct ShortAtFirst : S3Client {
        using S3Client::S3Client;
        std::string generatePresignedUrl(const std::string& key) override
        {
            std::string url = S3Client::generatePresignedUrl(key);
            // The first address of each key lasts 86000 seconds, a little less than a day, so it
            // is due for renewal as soon as it is made. Later ones keep their seven days.
            if (seen.insert(key).second)
                return url.replace(url.find("=604800"), 7, "=86000");
            if (duringRenewal)
                std::exchange(duringRenewal, nullptr)();
            return url;
        }
        Keys seen;
        std::function<void()> duringRenewal;
    };
    auto client = std::make_unique<ShortAtFirst>(settings);
    std::future<RevisionMetadata> answerMeanwhile;
    bool isAnsweredMeanwhile = false;
    client->duringRenewal = [&] {
        // Asks from another thread while the renewal is still signing. An answer within ten
        // seconds shows that devices aren't held up by it.
        answerMeanwhile = std::async(std::launch::async, [&] { return ask(12, 3); });
        isAnsweredMeanwhile = answerMeanwhile.wait_for(10s) == std::future_status::ready;
    };
    manager = std::make_unique<SyncManager>(
        std::move(client), [] { return PublishedVersions(); }, 10ms);
    // The short interval given to the manager lets the renewal happen within the wait below.
    publishRevision(12, 3, files);
    ASSERT_EQ(sync(), "");
    ASSERT_THAT(ask(12, 3).index_url(), HasSubstr("=86000"));
    EXPECT_TRUE(
        waitFor([&] { return ask(12, 3).index_url().find("=86000") == std::string::npos; }));
    EXPECT_TRUE(isAnsweredMeanwhile);
    EXPECT_TRUE(gives(12, 3, files));

    S3Client signer(settings);
    const auto signedHoursAgo = [](int hours) {
        const QDateTime then = QDateTime::currentDateTimeUtc().addSecs(-3600 * hours);
        return "http://h/k?X-Amz-Expires=604800&X-Amz-Date=" +
               then.toString("yyyyMMdd'T'HHmmss'Z'").toStdString();
    };
    // An address is renewed when less than a day of its seven is left. Signed 143 hours ago it has
    // 25 hours to go and stays; at 145 hours it has 23 and is renewed. So are one signed in the
    // future, as after a change of the clock, and one that doesn't say when it ends. An empty one
    // has nothing to renew.
    EXPECT_FALSE(signer.needsPresignedUrlRenewal(signedHoursAgo(6 * 24 - 1)));
    EXPECT_TRUE(signer.needsPresignedUrlRenewal(signedHoursAgo(6 * 24 + 1)));
    EXPECT_TRUE(signer.needsPresignedUrlRenewal(signedHoursAgo(-1)));
    EXPECT_TRUE(signer.needsPresignedUrlRenewal("http://h/k"));
    EXPECT_FALSE(signer.needsPresignedUrlRenewal(""));
}

TEST(PartLayout, FitsTenThousandPartsAndTheMemory)
{
    constexpr std::uint64_t kMiB = 1 << 20;
    EXPECT_EQ(partLayoutFor(0, 0), (PartLayout{16 * kMiB, 8}));
    EXPECT_EQ(partLayoutFor(0, 3), (PartLayout{16 * kMiB, 2}));
    EXPECT_EQ(partLayoutFor(200'000'000'000, 1), (PartLayout{20 * kMiB, 6}));
    EXPECT_EQ(partLayoutFor(1'000'000'000'000, 0), (PartLayout{96 * kMiB, 4}));
    // One byte more than 10'000 parts of 400 MiB. No buffers means that an object of this size
    // can't be uploaded.
    EXPECT_EQ(partLayoutFor(4'194'304'000'001, 0).buffers, 0u);
}
