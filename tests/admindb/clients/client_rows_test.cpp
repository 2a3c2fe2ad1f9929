/*
 * Checks how rows of admin.user are read into memory, freed of duplicates and updated from logons.
 * The fixture's constructor inserts four rows for each test; a test changes them further by SQL,
 * calls the functions and compares what they return or what the table then holds. Many expected
 * values rest on gaps in those rows, such as a missing ucg_id or an empty platform, so a change to
 * the four rows reaches several tests.
 */
#include "admindb/clients/client_rows.h"

#include "admindb/clients/client_updates.h"
#include "support/database.h"

#include <gtest/gtest.h>

namespace {

class ClientRows : public testing::Test {
protected:
    ClientRows()
    {
        database.run(
            "INSERT INTO admin.user (id, ucg_id, name, prior_name, unique_machine_id, "
            "serial_or_mac, "
            "platform, ip_address, state, management_mode, new_user_flag, needs_inventory_client) "
            "VALUES (1, 101, 'Lab-2', 'LAB-1', 'M1', 'S1', 'x', 3232235777, 0, 1, 0, 1),"
            "       (2, 102, 'Lab-1', 'lab-1', 'M2', NULL, 'W', 0, 1, 0, 0, 0),"
            "       (3, 103, 'Spare', NULL, NULL, 'S3', '', 0, 3, 0, 0, 0),"
            "       (4, NULL, 'New', NULL, 'M4', 'S4', 'L', 0, 3, 0, 1, 0)");
    }

    TestDatabase database;
};

} // namespace

TEST_F(ClientRows, AreCachedByIdAndByEveryNameTheyHad)
{
    const CachedClients clients = dbUsersGetUserCachedInfo(database.connection());
    // Records are keyed by ucg_id, so row 4 is left out.
    ASSERT_EQ(clients.records.size(), 3u);
    const DB_User& lab = clients.records.at(101);
    EXPECT_EQ(lab.id, 1u);
    EXPECT_EQ(lab.name, "Lab-2");
    EXPECT_EQ(lab.ip_address, QHostAddress("192.168.1.1"));
    EXPECT_EQ(lab.platform, 'x');
    EXPECT_EQ(lab.state, ZTIClient::State::Tracked);
    EXPECT_EQ(lab.management_mode, ZTIClient::ManagementMode::InventoryOnly);
    EXPECT_TRUE(lab.needs_inventory_client);
    EXPECT_EQ(clients.records.at(102).state, ZTIClient::State::Archived);
    EXPECT_EQ(clients.records.at(103).platform, 0);
    // The keys are in lower case and take in prior names. "lab-1" finds 101 by its prior name and
    // 102 by its current one; 102 had the same name before in another case, yet counts once.
    EXPECT_EQ(clients.byName.at("lab-2").size(), 1u);
    EXPECT_EQ(clients.byName.at("lab-1").size(), 2u);

    EXPECT_EQ(getAllNewUsersByName(database.connection()).at("New").serialOrMac, "S4");
    // The flag brings in row 4, which the cache above leaves out.
    EXPECT_EQ(dbUsersGetForCache(database.connection(), true).size(), 4u);
    const auto hardware = dbUsersGetNew(database.connection());
    EXPECT_EQ(hardware.size(), 2u) << "neither archived nor without a serial";
    EXPECT_EQ(hardware.at(101).platform, 'x');
}

TEST_F(ClientRows, TheOldestOfSeveralKeepsTheClient)
{
    // PostgreSQL writes an updated row as a new version, so an unsorted read tends to meet row 1
    // after row 7, but row 3 still before row 8. Keeping the first row read would fail for 101,
    // keeping the last one for 103; the lowest id has to decide.
    database.run(
        "INSERT INTO admin.user (id, ucg_id, name, unique_machine_id, new_user_flag) VALUES "
        "(7, 101, 'Newer', 'M7', 1), (8, 103, 'Newer too', 'M8', 0);"
        "UPDATE admin.user SET comment = 'is read last' WHERE id = 1");
    const CachedClients clients = dbUsersGetUserCachedInfo(database.connection());
    EXPECT_EQ(clients.records.at(101).id, 1u);
    EXPECT_EQ(clients.records.at(103).id, 3u);
    dbReleaseSurplusRows(database.connection(), clients);
    // Rows 7 and 8 lose their ucg_id and count as new again, 8 although its flag was 0. Row 4 was
    // like that from the start.
    EXPECT_EQ(database.read("SELECT string_agg(id::text, ' ' ORDER BY id) FROM admin.user "
                            "WHERE ucg_id IS NULL AND new_user_flag = 1"),
              "4 7 8");
}

TEST_F(ClientRows, CountDesktopsAndNameThoseWithoutIdentity)
{
    // Row 4 now shares machine id M1 with row 1. The report therefore has three lines: 103, which
    // has no machine id, and both holders of M1.
    database.run("UPDATE admin.user SET unique_machine_id = 'M1' WHERE id = 4;"
                 "UPDATE admin.user SET new_user_flag = 0 WHERE id = 4");
    const auto connection = database.connection();
    EXPECT_EQ(dbGetUserDesktopCount(connection, {101, 102, 103}), 2);
    EXPECT_EQ(dbGetUserDesktopCount(connection, {}), 0);
    const QStringList report = dbUsersIdentifierReport(connection);
    ASSERT_EQ(report.size(), 3);
    EXPECT_TRUE(report[0].startsWith("103\tSpare\t")) << report[0].toStdString();
    EXPECT_TRUE(report[1].endsWith("\tM1") && report[2].endsWith("\tM1"));
    EXPECT_EQ(report.filter("\tNew\t").value(0).section('\t', 0, 0), "0") << "has no item";
}

TEST_F(ClientRows, TakeWhatALogonReports)
{
    const auto connection = database.connection();
    // concat_ws skips NULL but keeps empty strings, which is why row 3 with its empty platform
    // shows two spaces in a row.
    const auto row = [&](int id) {
        return database.read(QString("SELECT concat_ws(' ', ucg_id, ip_address, platform, "
                                     "free_root_space, new_user_flag, unique_machine_id IS NULL, "
                                     "last_connected > 1700000000) FROM admin.user WHERE id = %1")
                                 .arg(id));
    };
    // The third logon names row 3 for client 999 while the row belongs to 103, so it must change
    // nothing. ~0ull doesn't fit a signed 64-bit column and is stored as the largest value that
    // does, 2^63 - 1.
    const ClientLogon logons[] = {
        {101,
         1,
         {.machineId = "M1",
          .address = QHostAddress("::1"),
          .freeRootSpace = ~0ull,
          .platform = 'L'}},
        {102, 2, {.machineId = "M2", .freeRootSpace = 5}},
        {999, 3, {.machineId = "M3", .platform = 'L'}},
    };
    dbUsersUpdateLogons(connection, std::array{&logons[0], &logons[1], &logons[2]});
    EXPECT_EQ(row(1), "101 3232235777 L 9223372036854775807 0 f t")
        << "an unknown address replaces none";
    EXPECT_EQ(row(2), "102 0 W 0 0 f f") << "a report without a platform counts for nothing";
    EXPECT_EQ(row(3), "103 0  0 0 t f") << "another client's by now";

    dbUsersTableUpdateClientModelNumber(connection,
                                        std::array{ClientCheckIn{102, 0xffffffff, 0x0a000002}});
    EXPECT_EQ(database.read("SELECT model_version FROM admin.user WHERE id = 2"), "4294967295");
}

TEST_F(ClientRows, TellTheWebApplicationWhoWasHere)
{
    // 101 lies exactly on the limit of 1000 and counts, 102 is one second short of it, and 999 has
    // no row in admin.user.
    database.run("INSERT INTO public.generic_genericclient (zephtor_id) VALUES (101), (102), (999);"
                 "UPDATE admin.user SET last_connected = 1000 WHERE id = 1;"
                 "UPDATE admin.user SET last_connected = 999 WHERE id = 2");
    dbGenericClientUpdateLastConnectedToZtxServer(database.connection(), 1000);
    // For a row without a date the || gives NULL, which string_agg skips, so the text lists just
    // the rows that have been written.
    EXPECT_EQ(database.read("SELECT string_agg(zephtor_id || ' ' || "
                            "extract(epoch from last_connected_to_ztxserver)::int, ',') "
                            "FROM public.generic_genericclient"),
              "101 1000");

    // ctid is where PostgreSQL keeps the current version of a row. An UPDATE moves it even if the
    // values stay the same, so equal ctids show that the second call wrote nothing.
    const auto versions = [&] {
        return database.read(
            "SELECT string_agg(ctid::text, ',') FROM public.generic_genericclient");
    };
    const QString before = versions();
    dbGenericClientUpdateLastConnectedToZtxServer(database.connection(), 1000);
    EXPECT_EQ(versions(), before);
}
