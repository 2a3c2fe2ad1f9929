/*
 * Fetches the serial of one Mac and looks at where it ends up: in the two database rows of the
 * client, in the cache itself and in the change packet for consoles. The first test drives the
 * cache by hand, and its steps build on each other. The second lets a running server do the
 * fetching.
 */
#include "adminserver/imaging_serials.h"

#include "support/admin_server.h"
#include "support/change_feed.h"
#include "support/smart_groups.h"

namespace {

const QString kMac =
    desktopClient(1001, "Mac") +
    "INSERT INTO generic_operatingsystem VALUES (1, 'OSX');"
    "INSERT INTO generic_genericclient (id, zephtor_id, serial_number, operating_system_id) "
    "VALUES (1, 1001, 'C02X', 1);"
    "INSERT INTO generic_genericdesktopclient (genericclient_ptr_id) VALUES (1);";
// concat() takes NULL as empty text, so a client without serials reads "/".
const QString kSerials = "SELECT concat(i.serial_or_mac, '/', u.serial_or_mac) "
                         "FROM admin.user_clone_group i JOIN admin.user u ON u.ucg_id = i.id";

TEST(ImagingSerials, ASerialThatCouldNotBeWrittenIsTriedAgain)
{
    TestDatabase database;
    ImagingSerialsCache cache;
    // The check refuses just the row in admin.user, yet the group's row must stay empty too: both
    // are written or neither.
    database.run(kMac + "ALTER TABLE admin.user ADD CONSTRAINT no CHECK (serial_or_mac IS NULL)");
    cache.fetchImagingSerials();
    EXPECT_EQ(database.read(kSerials), "/");
    database.run("ALTER TABLE admin.user DROP CONSTRAINT no");
    cache.fetchImagingSerials();
    EXPECT_EQ(database.read(kSerials), "C02X/C02X");
    EXPECT_EQ(cache.serialInfo(1001).serial, "C02X");

    database.run("UPDATE admin.user_clone_group SET serial_or_mac = 'before the revert'");
    // The row was changed behind the cache's back, so it has to forget what it wrote before it
    // puts "C02X" back.
    cache.forgetWrittenSerials();
    cache.fetchImagingSerials();
    EXPECT_EQ(database.read(kSerials), "C02X/C02X");

    database.run("UPDATE generic_genericclient SET deleted_from_admin = true");
    cache.fetchImagingSerials();
    EXPECT_EQ(cache.serialInfo(1001), ImagingInformation());
}

TEST(ImagingSerials, ReachTheConsoles)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    ChangeFeed feed(server);
    server.system.database.run(kMac);
    std::vector<gpb_server::ChangePacket> packets = feed.packets(1);
    if (packets.empty()) // the wait is hardly longer than the time between two runs
        packets = feed.packets(1);
    ASSERT_EQ(packets.size(), 1u);
    EXPECT_EQ(packets[0].change_type(), gpb_server::ZTS_CHANGE_USER);
    ASSERT_EQ(packets[0].ucg_data_size(), 1);
    EXPECT_EQ(packets[0].ucg_data(0).id(), 1001u);
    EXPECT_EQ(packets[0].ucg_data(0).serialormac(), "C02X");
}

} // namespace
