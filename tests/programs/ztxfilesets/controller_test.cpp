// When syncs start, and what the record says of them: a real bus, and syncs that do as they are
// told.

#include "service_bus.h"

#include "runtime/host/files.h"
#include "runtime/log.h"
#include "runtime/paths.h"
#include "runtime/quit_flag.h"
#include "startup/process_startup.h"
#include "support/object_storage.h"
#include "support/whole_system.h"
#include "ztxfilesets/application_controller.h"
#include "ztxfilesets/sync_manager.h"

using namespace std::chrono_literals;

namespace {

struct EmptyBucket : S3Client {
    EmptyBucket() : S3Client({"http://127.0.0.1:1", "key", "secret", "bucket"}) {}
    std::vector<std::string> listObjects() override
    {
        if (isAway)
            throw std::runtime_error("away");
        return {};
    }
    // Static because the bucket disappears into the SyncManager, where a test cannot reach it.
    static inline bool isAway = false;
};

// A SyncManager whose run() obeys switches. They are atomic because the test sets them while the
// controller has a sync running on another thread.
struct ScriptedSync : SyncManager {
    // The lambda keeps this, so the object must stay where it is, and the lambda may be called
    // only once the members below exist.
    ScriptedSync() : SyncManager(std::make_unique<EmptyBucket>(), [this] { return published(); }) {}
    PublishedVersions published() const
    {
        if (isDatabaseAway)
            throw std::runtime_error("no database");
        return {};
    }
    // Counts first, so a test can tell that a held run has begun, and reads the switches after the
    // wait, so they can be changed until release(). StoreNotReady doesn't count towards the three
    // failures; the runtime_error does.
    void run() override
    {
        ++runs;
        isHeld.wait(true);
        if (lacksFile || isDatabaseAway)
            throw StoreNotReady("as told");
        if (fails)
            throw std::runtime_error("as told");
    }
    void release()
    {
        // The store must come before the notification, or the woken thread would still see true
        // and go on sleeping.
        isHeld = false;
        isHeld.notify_all();
    }

    std::atomic<int> runs = 0;
    std::atomic<bool> isHeld = false;
    std::atomic<bool> fails = false;
    std::atomic<bool> lacksFile = false;
    std::atomic<bool> isDatabaseAway = false;
};

// The order of the members is their lifetime: the controller refers to the bus and the sync and
// goes before them, and the system goes last. sync outlives stop(), so runs adds up across
// restarts.
struct Service {
    Service()
    {
        initMetaTypesAndNetworkLayer(false);
        EXPECT_TRUE(initServerPaths(defaultServerBasePath()));
        setupLogging(serverPaths().filesetsLog, kLogInfo, false, "root");
        sync.emplace();
    }
    ~Service()
    {
        // A held run would otherwise sleep on while the controller is taken down.
        sync->release();
        stop();
    }
    // With a rest of zero, a notice leads to a sync even if the store is unchanged. Whoever passes
    // periods gets the defaults for those not named, this rest included.
    void start(const ControllerPeriods& periods = {.restAfterIdleNotice = 0ms})
    {
        bus.emplace(nullptr);
        controller.emplace(*bus, *sync, nullptr, periods);
    }
    void stop()
    {
        controller.reset();
        bus.reset();
    }
    static bool logs(const QByteArray& text, int count = 1)
    {
        return waitFor(
            [&] { return readFileContents(serverPaths().filesetsLog).count(text) >= count; });
    }

    WholeSystem system;
    std::optional<ScriptedSync> sync;
    std::optional<msg::nats::MessagingController> bus;
    std::optional<ApplicationController> controller;
};

} // namespace

TEST(Controller, RunsOneSyncAtATimeAndGivesUpAfterThreeFailures)
{
    if (!inOwnFolders(Network::Own))
        return;
    Service service;
    ServiceBus bus;
    service.start();
    ASSERT_TRUE(bus.recordBecomes(0, 0));

    service.sync->isHeld = true;
    bus.announceModelUpdate();
    ASSERT_TRUE(waitFor([&] { return service.sync->runs == 1; }));
    // Three notices during one run leave a single run to be made up: two successes are heard
    // below, not four.
    for (int i = 1; i <= 3; ++i) {
        bus.announceModelUpdate();
        EXPECT_TRUE(service.logs("Sync is already running", i));
    }
    EXPECT_EQ(bus.record(), progress(1, 1));
    service.sync->release();
    EXPECT_TRUE(bus.hears({kSucceeded, kSucceeded}));
    EXPECT_EQ(bus.record(), progress(0, 0));

    service.sync->fails = true;
    for (int attempt = 1; attempt <= 3; ++attempt) {
        bus.announceModelUpdate();
        EXPECT_TRUE(bus.recordBecomes(2, attempt));
    }
    bus.announceModelUpdate();
    EXPECT_TRUE(service.logs("failed/crashed maximum number of times; will not retry"));
    EXPECT_TRUE(bus.hears({kSucceeded, kSucceeded, kFailed, kFailed, kFailed}));
    EXPECT_EQ(service.sync->runs, 5);

    service.stop();
    EXPECT_EQ(bus.record(), progress(4, 0));
    // The record claims that the three attempts are used up, and no notice follows. The controller
    // must reset it and sync by itself, which makes the sixth run.
    bus.setRecord(progress(2, 3)); // as a crash leaves it
    service.sync->fails = false;
    service.start({.retryCheck = 50ms, .restAfterFailure = 500ms});
    EXPECT_TRUE(bus.recordBecomes(0, 0));
    EXPECT_TRUE(service.logs(R"(The last status was {"retryCount":3,"status":2}, resetting)"));
    EXPECT_EQ(service.sync->runs, 6);
}

TEST(Controller, SyncsAfterARestartWhateverHasFailedBefore)
{
    if (!inOwnFolders(Network::Own))
        return;
    Service service;
    ServiceBus bus;
    publishRevision(12, 3, {});
    service.sync->fails = true;
    service.start();
    // The start itself makes the first attempt, since a revision is published. Two notices make
    // the second and third, and the last notice meets the limit.
    for (int attempt = 1; attempt <= 3; ++attempt) {
        EXPECT_TRUE(bus.recordBecomes(2, attempt));
        bus.announceModelUpdate();
    }
    EXPECT_TRUE(service.logs("failed/crashed maximum number of times; will not retry"));
    service.stop();
    service.sync->fails = false; // somebody has corrected the keys
    service.start();
    EXPECT_TRUE(bus.hears({kFailed, kFailed, kFailed, kSucceeded}));
}

TEST(Controller, FollowsNoticesWithoutEndOnlyWhenTheStoreHasChanged)
{
    if (!inOwnFolders(Network::Own))
        return;
    Service service;
    ServiceBus bus;
    service.start(ControllerPeriods());
    ASSERT_TRUE(bus.recordBecomes(0, 0));
    bus.announceModelUpdate();
    EXPECT_TRUE(bus.hears({kSucceeded}));
    bus.announceModelUpdate();
    EXPECT_TRUE(bus.hears({kSucceeded, kSucceeded})); // whoever waits for its end
    EXPECT_TRUE(service.logs("the next sync waits"));
    // Two ends were announced for a single run, as the second notice found the store unchanged.
    EXPECT_EQ(service.sync->runs, 1);
    publishRevision(12, 3, {});
    bus.announceModelUpdate();
    EXPECT_TRUE(bus.hears({kSucceeded, kSucceeded, kSucceeded}));

    // Read before the open below, which truncates the file. The same bytes are written back, and
    // that still has to count as a change of the store.
    const QByteArray container = readFileContents(containerInStore(12));
    QFile inPlace(containerInStore(12)); // as an updater may write it, too
    ASSERT_TRUE(inPlace.open(QIODevice::WriteOnly) && inPlace.write(container) > 0);
    inPlace.close();
    bus.announceModelUpdate();
    EXPECT_TRUE(bus.hears({kSucceeded, kSucceeded, kSucceeded, kSucceeded}));
    EXPECT_EQ(service.sync->runs, 3);
}

TEST(Controller, TakesUpWhatTheLastProcessLeft)
{
    if (!inOwnFolders(Network::Own))
        return;
    Service service;
    service.sync->fails = true;
    ServiceBus bus;
    // The record 1,2 was cut off in its second attempt, so the third runs, fails and gives 2,3.
    // After 1,3 no attempt is left, and the status becomes 3 without a run. 4,0 is an orderly end,
    // and with an empty store there is nothing to do. Text that isn't JSON is treated like a fresh
    // start.
    const struct {
        QByteArray left;
        int status, retryCount, runs;
    } cases[] = {{progress(1, 2), 2, 3, 1},
                 {progress(1, 3), 3, 3, 0},
                 {progress(2, 1), 2, 2, 1},
                 {progress(4, 0), 0, 0, 0},
                 {"no JSON", 0, 0, 0}};
    for (const auto& [left, status, retryCount, runs] : cases) {
        SCOPED_TRACE(left.constData());
        bus.setRecord(left);
        service.start();
        EXPECT_TRUE(bus.recordBecomes(status, retryCount));
        service.stop();
        // Taken after stop() and set back to zero, so that the next case counts its own runs.
        EXPECT_EQ(service.sync->runs.exchange(0), runs);
    }
}

TEST(Controller, DoesNotCountAnAttemptThatTheEndHasCutOff)
{
    if (!inOwnFolders(Network::Own))
        return;
    Service service;
    ServiceBus bus;
    bus.setRecord(progress(1, 2));
    service.sync->isHeld = true;
    service.sync->fails = true;
    service.start();
    EXPECT_TRUE(bus.recordBecomes(1, 3));
    // Must come before release(), so that the run fails during the shutdown. The failure would be
    // the third if it counted; instead the record ends as 4,0.
    requestQuit();
    service.sync->release();
    service.stop();
    EXPECT_EQ(bus.record(), progress(4, 0));
}

TEST(Controller, SyncsEveryModelUpdateWhileTheStoreLacksAFile)
{
    if (!inOwnFolders(Network::Own))
        return;
    Service service;
    ServiceBus bus;
    service.start();
    ASSERT_TRUE(bus.recordBecomes(0, 0));
    service.sync->lacksFile = true;
    QByteArrayList failures;
    // Four updates are one more than the limit for counted failures. The retry count stays 0, so
    // the fourth is tried like the first. += adds one expected failure per update.
    for (int update = 0; update < 4; ++update) {
        bus.announceModelUpdate();
        EXPECT_TRUE(bus.hears(failures += kFailed));
        EXPECT_TRUE(bus.recordBecomes(2, 0));
    }
}

TEST(Controller, SyncsWhenTheDatabaseTellsWhatIsPublished)
{
    if (!inOwnFolders(Network::Own))
        return;
    Service service;
    ServiceBus bus;
    publishRevision(12, 3, {});
    service.sync->isDatabaseAway = true;
    service.start({.databaseLook = 50ms});
    EXPECT_TRUE(service.logs("The database still doesn't tell what is published"));
    EXPECT_FALSE(bus.finished.contains(kSucceeded));
    service.sync->isDatabaseAway = false;
    EXPECT_TRUE(waitFor([&] { return bus.finished.contains(kSucceeded); }));
    service.stop();

    // At the end of a model update at once.
    bus.finished.clear();
    service.start();
    ASSERT_TRUE(waitFor([&] { return bus.finished.contains(kSucceeded); }));
    service.sync->isDatabaseAway = true;
    // The runtime_error from published() has to arrive as StoreNotReady, the kind of failure that
    // uses up no attempt.
    EXPECT_THROW(service.sync->loadRevisions(), StoreNotReady);
    service.sync->isDatabaseAway = false;
    bus.finished.clear();
    bus.announce(nats_subjects::kServerUpdateModelFinished);
    EXPECT_TRUE(waitFor([&] { return bus.finished.contains(kSucceeded); }));
}

TEST(Controller, MakesUpForModelUpdatesThatItMayHaveMissed)
{
    if (!inOwnFolders(Network::Own))
        return;
    Service service;
    ServiceBus bus;
    publishRevision(12, 3, {});
    // After 4,0 an empty store starts nothing, as the table above shows; here the published
    // revision makes the difference.
    bus.setRecord(progress(4, 0));
    service.start();
    EXPECT_TRUE(bus.hears({kSucceeded}));
    EXPECT_EQ(service.sync->runs, 1);

    // Notices may get lost while the bus is away, so its return has to lead to a sync without one.
    // Reconnecting can take a while, hence the minute.
    service.system.stopMessageBus();
    service.system.startMessageBus();
    EXPECT_TRUE(waitFor([&] { return service.sync->runs == 2; }, 60'000));

    service.stop();
    service.start({.retryCheck = 50ms});
    EXPECT_TRUE(waitFor([&] { return service.sync->runs == 3; }));
    ASSERT_TRUE(bus.recordBecomes(0, 0));
    // With no announcement, it is left to the check every 50 ms to find the new revision.
    publishRevision(13, 1, {}); // and the notice gets lost
    EXPECT_TRUE(waitFor([&] { return service.sync->runs > 3; }));
}

TEST(Controller, AFirstLoadThatFailedIsMadeUpForByTheTimer)
{
    if (!inOwnFolders(Network::Own))
        return;
    Service service;
    service.system.stopMessageBus();
    EmptyBucket::isAway = true;
    service.sync->fails = true;
    service.start({.retryCheck = 50ms, .restAfterFailure = 200ms});
    EXPECT_TRUE(service.logs("Failed to load initial revisions state"));
    EXPECT_TRUE(service.logs("Failed in runWithRetry: as told"));

    service.system.startMessageBus();
    // The bucket stays away, which doesn't matter to the scripted run. The next timed retry
    // succeeds.
    service.sync->fails = false;
    EXPECT_TRUE(ServiceBus().recordBecomes(0, 0));
}

TEST(Controller, AStorageThatStartsLateIsFilledAtATimedRetry)
{
    if (!inOwnFolders(Network::Own))
        return;
    Service service;
    const FileContents files{{1, "one"}};
    publishRevision(12, 3, files);
    // A real SyncManager instead of the scripted one. Nothing listens on its port until the
    // storage starts below.
    SyncManager sync(std::make_unique<S3Client>(S3Settings{"http://127.0.0.1:29000", "test:tester",
                                                           "testing", "filesets"}),
                     [] { return PublishedVersions(); });
    msg::nats::MessagingController bus(nullptr);
    const ApplicationController controller(bus, sync, nullptr,
                                           {.retryCheck = 50ms, .restAfterFailure = 200ms});
    // Without this wait the storage might be up in time for the first load, and no retry would be
    // needed.
    ASSERT_TRUE(service.logs("Failed to load initial revisions state"));

    const ObjectStorage storage({"29000"});
    ASSERT_TRUE(ServiceBus().recordBecomes(0, 0));
    EXPECT_TRUE(service.logs("resetting the counter in order to retry"));
    gpb_https_filesets::RevisionMetadataRequest request;
    request.add_items()->set_revision_id(12);
    request.mutable_items(0)->set_version(3);
    // The content of revision 12 has to come back through the metadata that devices ask for, so
    // the retry must have filled the storage and not just reset the record.
    EXPECT_TRUE(device::download(sync.revisionMetadata(request, 1 << 20)->items(0)) == files);
}
