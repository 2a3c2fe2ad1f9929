// The client server ends in time, whatever keeps it from writing the last reports.

#include "admindb/locks.h"
#include "runtime/db/transaction.h"
#include "support/client_server.h"
#include "support/reporting_fleet.h"

#include <QJsonArray>

TEST(LastCycle, WaitsForALockedTableButForNoModelUpdate)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    const auto other = ZT::DatabaseMgr::createConnection("other", false);
    fleet.start();
    ASSERT_TRUE(fleet.cyclesUntil([] { return true; }));
    {
        // An advisory transaction lock is held until its transaction ends, so the server has to
        // end with 0 while kCycleLock is still taken by somebody else.
        ZT::DatabaseTransaction update("update", other);
        ASSERT_TRUE(other->advisoryTransactionLock(kCycleLock));
        fleet.server->signal(SIGINT);
        EXPECT_EQ(fleet.server->waitForEnd(), 0);
        EXPECT_FALSE(fleet.server->log().contains("ends without"));
    }
    fleet.start();
    EXPECT_TRUE(has(fleet.ask(kTls, "one", "ssV2 ucgId=101 fs_revision_id=10 status=4"), "ssV2"));
    {
        ZT::DatabaseTransaction stuck("stuck", other);
        // LOCK TABLE without a mode takes ACCESS EXCLUSIVE, which keeps out even plain reads until
        // the transaction ends with this block.
        other->execute("LOCK TABLE admin.user");
        fleet.server->signal(SIGTERM);
        // -1000 stands for a process that hasn't ended in the given time. Once the block has let
        // go of the table, the next wait gets the real exit code, and the status is stored:
        // 101/10=4 is device, revision and status.
        EXPECT_EQ(fleet.server->waitForEnd(32'000), -1000); // it goes on trying
    }
    EXPECT_EQ(fleet.server->waitForEnd(), 0);
    EXPECT_EQ(fleet.database.read(kStatuses), "101/10=4");
}

// As the admin server does it now and then.
TEST(LastCycle, OutwaitsWhoReadsTheWholeFleet)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    const auto other = ZT::DatabaseMgr::createConnection("other", false);
    fleet.start();
    ASSERT_TRUE(fleet.cyclesUntil([] { return true; }));
    {
        ZT::DatabaseTransaction query("query", other);
        // Unlike in the test above, the lock is a shared one and a report is sent while it is
        // held. Here the server may not end before the lock is gone, or the report would be lost.
        ASSERT_TRUE(other->advisoryTransactionLock(kCycleLock, ZT::DatabaseConnection::SharedLock));
        EXPECT_TRUE(
            has(fleet.ask(kTls, "one", "ssV2 ucgId=101 fs_revision_id=10 status=4"), "ssV2"));
        fleet.server->signal(SIGTERM);
        EXPECT_EQ(fleet.server->waitForEnd(8'000), -1000);
    }
    EXPECT_EQ(fleet.server->waitForEnd(), 0);
    EXPECT_EQ(fleet.database.read(kStatuses), "101/10=4");
}

// Of a fleet that comes back just then.
TEST(LastCycle, WritesEveryReportThatWasAnswered)
{
    if (!inOwnFolders(Network::Own))
        return;
    constexpr ucgid_t kDevices = 80;
    ClientServer server;
    server.issue("booster", "booster", ClientServer::kBoosterName);
    for (ucgid_t id = 1; id <= kDevices; ++id)
        server.addClient(int(id));
    server.start();
    gpb_client::FilesetStatusList list;
    list.add_filesetstatus()->set_fs_revision_id(10);
    // Protobuf messages written one after another parse as one message whose repeated fields are
    // joined. So the 19,000 copies, put behind a list with nothing but the ucgid, become one long
    // valid list for that device.
    const QByteArray sameStatusOverAndOver = serializeToByteArray(list).repeated(19'000);

    std::vector<std::unique_ptr<QSslSocket>> devices;
    for (ucgid_t id = 1; id <= kDevices; ++id) {
        list.Clear();
        list.set_ucgid(id);
        devices.push_back(server.connect("booster"));
        // The last byte is held back, so no request is complete while the 80 connections are being
        // set up. The loop below sends the 80 missing bytes in quick succession, and the server
        // gets all the work at nearly the same time.
        devices.back()->write(
            requestBytes("fsV2", 0, serializeToByteArray(list) + sameStatusOverAndOver).chopped(1));
        ASSERT_TRUE(waitFor([&] { return devices.back()->encryptedBytesToWrite() == 0; }));
    }
    for (const auto& device : devices) {
        device->write(sameStatusOverAndOver.last(1));
        device->flush();
    }
    const auto answered = [&] {
        return std::ranges::count_if(devices,
                                     [](const auto& d) { return d->bytesAvailable() > 0; });
    };
    ASSERT_TRUE(waitFor([&] { return answered() > 0; }));
    // The signal goes out at the first answer, when other requests are probably still being worked
    // on.
    server.process->signal(SIGTERM);
    // Only when the server has closed each connection is the number of answered devices final.
    // What has arrived can still be counted, as a closed socket keeps its unread bytes.
    EXPECT_TRUE(waitFor([&] {
        return std::ranges::all_of(
            devices, [](const auto& d) { return d->state() == QSslSocket::UnconnectedState; });
    }));
    EXPECT_EQ(server.process->waitForEnd(), 0);
    // There may be more rows than answers, as a report can be written whose answer didn't get out.
    // Fewer rows would mean that a device was told its report had arrived and it was lost.
    EXPECT_GE(server.database().read("SELECT count(*) FROM admin.user_status").toInt(), answered());
}

// The web application says that it reverts the model, and the server knows.
static void startInARevert(Fleet& fleet)
{
    fleet.start();
    ASSERT_TRUE(fleet.cyclesUntil([] { return true; }));
    const char* const kLocks = "GET restrictions/operations/user_operations/";
    const QJsonObject lock{{"resource", "model_revert"}, {"owner", QJsonObject{{"user_id", 7}}}};
    fleet.companion->change(kLocks, {{"json", QJsonArray{lock}}});
    // One read at a time: the second from now brings the lock, and has ended when the third begins.
    for (int i = 0; i < 3; ++i) {
        const auto reads = fleet.companion->requests(kLocks).size();
        fleet.publish(nats_subjects::kRestrictionsOperationStarted, "{}");
        ASSERT_TRUE(waitFor([&] { return fleet.companion->requests(kLocks).size() > reads; }));
    }
}

// The exit code is 0 whether or not the report gets written, so each caller has to look at
// kStatuses itself.
static void reportAndEnd(Fleet& fleet)
{
    EXPECT_TRUE(has(fleet.ask(kTls, "one", "ssV2 ucgId=101 fs_revision_id=10 status=4"), "ssV2"));
    fleet.server->signal(SIGTERM);
    EXPECT_EQ(fleet.server->waitForEnd(), 0);
}

TEST(LastCycle, IsTriedAgainAfterADeadlock)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    startInARevert(fleet);
    // With nobody to answer, the next read of the locks fails. The report is expected in the
    // database afterwards, so a revert the server knew of before the failed read may not hold the
    // last cycle back.
    fleet.companion->stop(); // in the middle of it
    fleet.publish(nats_subjects::kRestrictionsOperationStarted, "{}");
    ASSERT_TRUE(fleet.server->waitForLog("Could not read the locks"));
    // A sequence isn't set back by a rollback. The first insert draws 1 and fails as a deadlock
    // would, and the next try draws 2 and passes. A counter in a table would be rolled back with
    // the insert, and each try would fail.
    fleet.database.run(
        "CREATE SEQUENCE tries; GRANT ALL ON tries TO PUBLIC; "
        "CREATE FUNCTION fail_once() RETURNS trigger LANGUAGE plpgsql AS "
        "$$ BEGIN IF nextval('tries') = 1 THEN RAISE deadlock_detected; END IF; RETURN NEW; END $$;"
        "CREATE TRIGGER fail_once BEFORE INSERT ON admin.user_status "
        "FOR EACH ROW EXECUTE FUNCTION fail_once()");
    reportAndEnd(fleet);
    EXPECT_EQ(fleet.database.read(kStatuses), "101/10=4");
}

TEST(LastCycle, IsLeftOutWhileTheModelIsBeingReverted)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    startInARevert(fleet);
    reportAndEnd(fleet);
    EXPECT_FALSE(fleet.server->log().contains("ends without"));
    // The device got its answer and yet there is no row: nothing is written while the revert is
    // on.
    EXPECT_EQ(fleet.database.read(kStatuses), "");
}
