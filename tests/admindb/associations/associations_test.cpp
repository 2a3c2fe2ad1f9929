/*
 * Checks how associations are listed, searched and expanded, on one small set of rows that the
 * fixture writes anew for each test. The expected IDs all follow from those rows, so a changed row
 * can upset several tests.
 */
#include "admindb/associations/associations.h"

#include "support/database.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <gtest/gtest.h>

#include <ranges>

namespace {

using Ids = std::vector<quint32>;

Ids idsOf(const AssociationsById& associations)
{
    const auto ids = std::views::keys(associations);
    return {ids.begin(), ids.end()};
}

class StoredAssociations : public testing::Test {
protected:
    StoredAssociations()
    {
        // Group 300 holds fileset 311 and group 301, which in turn holds 312. Association 1 pins
        // three revisions of fileset 310, and association 2 points to group 300.
        database.run(
            "INSERT INTO admin.fileset_clone_group (id, parent_id) VALUES (300, 99), (301, 300);"
            "INSERT INTO admin.fileset (id, parent_id, sub_type) VALUES (310, 99, 17), "
            "(311, 300, 17), (312, 301, 17), (320, 99, 31), (321, 99, 32), (322, 99, 32);"
            "INSERT INTO admin.fileset_revision (id, fileset_id) VALUES (5, 310), (6, 310), (7, "
            "310);"
            "INSERT INTO admin.association (id, user_group_id, fileset_or_group_id, is_imaging, "
            "is_kiosk) VALUES (1, 10, 310, 0, 0), (2, 10, 300, 0, 1), (3, 11, 320, 1, 0), "
            "(4, 11, 321, 1, 0), (5, 12, 199, 1, 0), (6, 13, 198, 1, 0);"
            "INSERT INTO admin.association_fileset_revision VALUES (1, 5), (1, 6), (1, 7);"
            "INSERT INTO admin.subassociation VALUES (3, 322), (3, 321)");
    }

    // Must be declared before the connection, which is taken from it during initialisation.
    TestDatabase database;
    const ZT::DatabaseConnectionPtr connection = database.connection();
};

} // namespace

TEST_F(StoredAssociations, AGroupStandsForTheFilesetsBelowIt)
{
    AssociationsById plain, expanded;
    dbAssociationsGetAllItems(connection, 10, plain, false);
    dbAssociationsGetAllItems(connection, 10, expanded, true);
    EXPECT_EQ(idsOf(plain), (Ids{1, 2}));
    // Association 1 names a fileset and keeps its ID. Association 2 gives way to one entry for
    // each fileset below its group, under the fileset's ID, and these keep its kiosk flag.
    ASSERT_EQ(idsOf(expanded), (Ids{1, 311, 312}));
    EXPECT_EQ(expanded.at(312).fileset_or_group_id, 312u);
    EXPECT_TRUE(expanded.at(312).is_kiosk);
}

TEST_F(StoredAssociations, AreFoundByAnyOfTheirPinnedRevisions)
{
    EXPECT_EQ(dbAssociationsFindItemId(connection, 10, 310, 0, {5, 6}), 1u);
    // Revision 8 isn't pinned, so 5 alone doesn't make a match; nor does asking without revisions,
    // as the next line shows.
    EXPECT_EQ(dbAssociationsFindItemId(connection, 10, 310, 0, {5, 8}), 0u);
    EXPECT_EQ(dbAssociationsFindItemId(connection, 10, 310), 0u);
    EXPECT_EQ(dbAssociationsFindItemId(connection, 10, 300), 2u);
    EXPECT_EQ(dbAssociationsFindItemId(connection, 10, 300, 7), 0u);
    // An empty list of IDs selects nothing; it doesn't mean that there is no filter.
    EXPECT_TRUE(dbAssociationsGetAllItems(connection, {.ids = Ids{}}).empty());
}

TEST_F(StoredAssociations, ImagesComeWithTheirDriversAndMasters)
{
    const AssociationsById images = dbImagingAssociationsGetAll(connection, 31);
    // Association 5 points to 199, for which the fixture adds no fileset, and is still found under
    // 31.
    ASSERT_EQ(idsOf(images), (Ids{3, 5}));
    EXPECT_EQ(images.at(3).subassociations, (Ids{321, 322}));
    EXPECT_EQ(idsOf(dbImagingAssociationsGetAll(connection, 42)), Ids{6});
    EXPECT_TRUE(dbImagingAssociationsGetAll(connection, 32).empty());
    EXPECT_EQ(dbGetAllImagingAssociationsForUser(connection, {10, 11}).at(11).size(), 2u);

    gpb_server::Associations users;
    ASSERT_TRUE(dbGetAssociationsForFileset(connection, 321, &users));
    // Fileset 321 is named by association 4 itself and by 3 through its subassociation.
    EXPECT_EQ(users.associations_size(), 2);
    EXPECT_THROW((void)dbGetAssociationsForFileset(connection, 310, &users),
                 ZT::DatabaseTextException);
}
