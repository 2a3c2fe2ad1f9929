/*
 * Checks several small readers of the admin database: items by id, kiosk download counts, kiosk
 * categories, the model number and directory servers. Each test stores a few rows by SQL and
 * compares the result, often as the full text of a protobuf message, so that a field set too much
 * or too little shows as well. A recurring question is what comes back when nothing, or nothing
 * readable, is stored.
 */
#include "admindb/clients/items.h"

#include "admindb/directories/directory_servers.h"
#include "admindb/settings/kiosk.h"
#include "admindb/settings/model_info.h"
#include "admindb/settings/name_value_pair.h"
#include "support/database.h"

#include <gtest/gtest.h>

namespace {

class AdminData : public testing::Test {
protected:
    TestDatabase database;
};

} // namespace

TEST_F(AdminData, FindsItemsByExactNameAndId)
{
    // 4294967295 is the largest unsigned 32-bit number and would show as negative if the flags
    // were read as signed. Item 21 has the same name as 20 and isn't asked for.
    database.run(
        "INSERT INTO admin.user_clone_group (id, type, name, parent_id, serial_or_mac, state, "
        "flags) VALUES (20, 24, 'iPad', 10, 'S1', 3, 4294967295), (21, 24, 'iPad', NULL, NULL, "
        "0, 0), (22, 15, NULL, 10, NULL, 0, 0);"
        "UPDATE admin.user_clone_group SET original_id = 20 WHERE id = 22;"
        "INSERT INTO admin.mobile_client_info VALUES (20, 'udid-1')");
    const auto connection = database.connection();
    // 99 doesn't exist and is missing from the result instead of being there as an empty item.
    const auto items = dbUserClientsGroupsData(connection, {20, 22, 99});
    ASSERT_EQ(items.size(), 2u);
    EXPECT_EQ(items.at(20).ShortDebugString(),
              "id: 20 parent_id: 10 original_id: 0 type: 24 flags: 4294967295 name: \"iPad\" "
              "comment: \"\" mobile_info { device_id: \"udid-1\" } SerialOrMAC: \"S1\" state: 3");
    EXPECT_EQ(items.at(22).original_id(), 20u);
    EXPECT_FALSE(items.at(22).has_mobile_info());
}

TEST_F(AdminData, CountsInstallationsFromTheKiosk)
{
    // Two of the five rows count, both for revision 5. Revision 6, whose one row has install type
    // 2, is left out instead of being listed with 0.
    database.run(
        "INSERT INTO admin.user_status (user_id, fileset_revision_id, install_type, "
        "last_status) VALUES (1, 5, 1, 4), (2, 5, 1, 7), (3, 5, 1, 8), (4, 5, 0, 7), (1, 6, 2, 4)");
    const auto counts = dbUsersStatusGetKioskDownloadCounts(database.connection());
    EXPECT_EQ(counts.ShortDebugString(), "info { fsid: 5 download_count: 2 }");
}

TEST_F(AdminData, OffersDefaultKioskCategoriesUntilOthersAreStored)
{
    const gpb_kiosk::KioskCategoryResponse defaults = loadKioskCategories();
    ASSERT_EQ(defaults.categories_size(), 8);
    EXPECT_EQ(defaults.categories(7).ShortDebugString(),
              "id: 1008 parent_id: 0 name: \"Documents\"");

    // Stored categories replace the defaults and aren't merged with them: one is stored, and one
    // comes back.
    gpb_kiosk::KioskCategoryResponse own;
    *own.add_categories() = defaults.categories(3);
    DB_NameValuePair pair("kiosk_category_key");
    pair.setValue(own);
    pair.upsert(database.connection());
    EXPECT_EQ(loadKioskCategories().ShortDebugString(), own.ShortDebugString());

    // A value that can't be parsed as the message counts as not stored, so the eight defaults
    // return.
    database.run("UPDATE admin.name_value_pair SET value = 'damaged'");
    EXPECT_EQ(loadKioskCategories().categories_size(), 8);
}

TEST_F(AdminData, KnowsThePublishedModel)
{
    EXPECT_EQ(loadModelInfo(), 0);
    // The bytes are a protobuf message: 08 announces field 1 as a varint, and 2a is 42.
    database.run(
        "INSERT INTO admin.name_value_pair (name, value) VALUES ('model_info', '\\x082a')");
    EXPECT_EQ(loadModelInfo(), 42);
}

TEST_F(AdminData, ReadsDirectoryServers)
{
    // Server 1 is stored without a port and without an extraction status, which read as 389 and
    // -1. Server 2 has the status 0, which must stay distinct from the -1 of a server that has
    // none.
    database.run(
        "INSERT INTO admin.ldap_server (id, host, server_type, last_extract_date) "
        "VALUES (1, 'a', 4, 1000), (2, 'b', 0, 0);"
        "UPDATE admin.ldap_server SET last_extraction_status = 0, manual_sync = true WHERE id = 2");
    const auto connection = database.connection();
    const auto servers = DB_LDAPServer::getAll(connection);
    ASSERT_EQ(servers.size(), 2u);
    EXPECT_EQ(servers[0].host, "a");
    EXPECT_EQ(servers[0].port, 389);
    EXPECT_EQ(servers[0].server_type, 4);
    EXPECT_EQ(servers[0].last_extract_date.toSecsSinceEpoch(), 1000);
    EXPECT_EQ(servers[0].last_extraction_status, -1);
    EXPECT_EQ(servers[1].last_extraction_status, 0);
    EXPECT_TRUE(servers[1].manual_sync);
    EXPECT_EQ(DB_LDAPServer::getOne(connection, 2).host, "b");
    // An unknown id gives a server with id 0, so callers have to look at the id.
    EXPECT_EQ(DB_LDAPServer::getOne(connection, 3).id, 0);
}
