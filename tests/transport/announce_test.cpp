/*
 * Registers a service before any daemon runs and browses for it: it has to appear once the daemon
 * starts, return after a restart, and vanish with the registering object.
 */
#include "transport/announce.h"

#include "support/dns_sd_daemon.h"
#include "support/wait_for.h"

#include <gtest/gtest.h>

TEST(Announce, lasts_as_long_as_the_object)
{
    const auto isAnnounced = [] {
        return DnsSdDaemon::browse("_ztsrv-s._tcp").contains(";20015;");
    };
    DnsSdDaemon daemon;
    {
        BonjourServiceRegister announcement;
        announcement.registerService("_ztsrv-s._tcp", 20015); // goes on without a daemon
        daemon.start();
        EXPECT_TRUE(waitFor(isAnnounced));
        daemon.restart();
        EXPECT_TRUE(waitFor(isAnnounced));
    }
    // The daemon still runs here, so the end of the object is what withdrew the service.
    EXPECT_TRUE(waitFor([&] { return !isAnnounced(); }));
}
