// The client server ends in time, whatever keeps it from writing the last reports.

#include "runtime/db/transaction.h"
#include "support/reporting_fleet.h"

#include "zephtor/zt_gpb/ZTDjangoRestMessages.pb.h"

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
        ASSERT_TRUE(other->advisoryTransactionLock(zt_rest_server::MODEL_UPDATE_SYNC_KEY));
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
