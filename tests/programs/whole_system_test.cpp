#include "support/whole_system.h"

#include <gtest/gtest.h>

TEST(WholeSystem, TheAdminServerFindsEverythingItNeeds)
{
    if (!inOwnFolders(Network::Own))
        return;
    WholeSystem system;
    ServerProcess admin("-a");
    EXPECT_TRUE(admin.waitForLog("Update SSL Server certificate"));
    EXPECT_TRUE(admin.waitForLog("Successfully connected to NATS"));
    system.stopMessageBus();
    EXPECT_TRUE(admin.waitForLog("Not connected. Will retry"));
    admin.signal(SIGTERM);
    EXPECT_EQ(admin.waitForEnd(), 0);
}
