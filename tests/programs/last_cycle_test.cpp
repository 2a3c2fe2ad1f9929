// The client server ends in time, whatever keeps it from writing the last reports.

#include "admindb/locks.h"
#include "runtime/db/transaction.h"
#include "support/reporting_fleet.h"

#include <QJsonArray>

TEST(LastCycle, DoesNotWaitForAModelUpdateOrForEver)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
    const auto other = ZT::DatabaseMgr::createConnection("other", false);
    fleet.start();
    ASSERT_TRUE(fleet.cyclesUntil([] { return true; }));
    {
        ZT::DatabaseTransaction update("update", other);
        ASSERT_TRUE(other->advisoryTransactionLock(kCycleLock));
        fleet.server->signal(SIGINT);
        EXPECT_EQ(fleet.server->waitForEnd(), 0);
        EXPECT_FALSE(fleet.server->log().contains("ends without"));
    }
    fleet.start();
    ZT::DatabaseTransaction stuck("stuck", other);
    other->execute("LOCK TABLE admin.user");
    fleet.server->signal(SIGTERM);
    EXPECT_EQ(fleet.server->waitForEnd(60000), 0);
    EXPECT_TRUE(fleet.server->log().contains("ends without"));
}

TEST(LastCycle, IsLeftOutWhileTheModelIsBeingReverted)
{
    if (!inOwnFolders(Network::Own))
        return;
    Fleet fleet;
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
    EXPECT_TRUE(has(fleet.ask(kTls, "one", "ssV2 ucgId=101 fs_revision_id=10 status=4"), "ssV2"));
    fleet.server->signal(SIGTERM);
    EXPECT_EQ(fleet.server->waitForEnd(), 0);
    EXPECT_FALSE(fleet.server->log().contains("ends without"));
    EXPECT_EQ(fleet.database.read(kStatuses), "");
}
