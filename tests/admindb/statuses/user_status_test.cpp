/*
 * Writes status rows for devices and reads them back through DB_UserStatus, StatusBatch and the
 * free query functions, against a TestDatabase. The fixture's helpers stay with user 7 and
 * revision 50, so a test varies just the status, the percentage and the flags. Where the point is
 * what a query picks out, SQL puts in the rows, along with neighbours that must be left alone.
 */
#include "admindb/statuses/user_status.h"

#include "admindb/statuses/status_batch.h"
#include "runtime/db/transaction.h"
#include "support/database.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <gtest/gtest.h>

namespace {

class UserStatus : public testing::Test {
protected:
    // Passes the status twice, as newItem takes two of them. A positive result means that a row
    // was written, -1 that none was.
    qint64 write(int status, int percentage = 0, bool checkIfExists = true, bool keep = false)
    {
        return rows.newItem(7, 50, true, status, status, percentage, 1, 0, checkIfExists, keep, 0);
    }
    // Empty when getItem finds no row. Tests that use -> on the result need a row to be there.
    std::optional<UserStatusRecord> stored()
    {
        UserStatusRecord record;
        return rows.getItem(7, 50, record) == 0 ? std::optional(record) : std::nullopt;
    }

    // Has to stay ahead of rows, which takes its connection while the members are initialised in
    // this order.
    TestDatabase database;
    DB_UserStatus rows{database.connection()};
};

} // namespace

TEST_F(UserStatus, ReadsStatusesWithTheKindOfTheirFileset)
{
    database.run(
        "INSERT INTO admin.fileset (id, name, sub_type) VALUES (5, 'Update', 40);"
        "INSERT INTO admin.fileset_revision (id, fileset_id, name) VALUES (50, 5, 'r');"
        "INSERT INTO admin.user_status (user_id, fileset_revision_id, last_status, "
        "status_value) VALUES (7, 50, 2, 30), (7, 51, 4, NULL), (7, 0, 4, 0), (8, 50, 4, 0)");
    const auto statuses = getAllFilesetsWithoutScripts(database.connection(), {7, 9}, true);
    // Device 9 was asked for but has no row, and 8 has one but wasn't asked for. The row of 7 with
    // revision 0 is left out too.
    ASSERT_EQ(statuses.size(), 1u);
    const StatusesByRevision& client = statuses.at(7);
    ASSERT_EQ(client.size(), 2u);
    // The field fileset_id carries the revision, 50, and not the fileset, 5.
    EXPECT_EQ(client.at(50).fileset_info().ShortDebugString(), "fileset_id: 50 fs_type: OS_UPDATE");
    EXPECT_EQ(client.at(50).status(), 2);
    EXPECT_EQ(client.at(50).percentage(), 30);
    EXPECT_FALSE(client.at(51).fileset_info().has_fs_type()) << "its revision is gone";
    EXPECT_FALSE(client.at(51).has_percentage());
}

TEST_F(UserStatus, KeepsTheDatesOfARow)
{
    ASSERT_GT(write(kStatusFilesetAssociated), 0);
    EXPECT_TRUE(stored()->deploy_date.isValid());
    EXPECT_FALSE(stored()->install_date.isValid());
    write(kStatusFilesetActive);
    EXPECT_TRUE(stored()->install_date.isValid());

    // Dates in the far past show whether a later write touches them.
    database.run("UPDATE admin.user_status SET status_date = 1, install_date = to_timestamp(2)");
    write(kStatusFilesetActive);
    EXPECT_EQ(stored()->status_date, 1) << "nothing new";
    // A new percentage moves status_date on, but install_date stays at the first installation.
    write(kStatusFilesetActive, 50);
    EXPECT_GT(stored()->status_date, 1);
    EXPECT_EQ(stored()->install_date.toSecsSinceEpoch(), 2);
    EXPECT_TRUE(stored()->deploy_date.isValid());
    write(kStatusFilesetAssociated);
    EXPECT_FALSE(stored()->install_date.isValid());
}

TEST_F(UserStatus, WritesNeitherNonsenseNorWhatWasDeleted)
{
    EXPECT_EQ(write(2, -1), -1);
    EXPECT_FALSE(stored());
    EXPECT_GT(write(kStatusFilesetDeleted, 0, true, true), 0);
    // This call and the next both return -1, but the row goes only when checkIfExists is set, so
    // the result doesn't tell whether something was deleted.
    EXPECT_EQ(write(kStatusFilesetDeleted, 0, false), -1);
    EXPECT_TRUE(stored()) << "it wasn't asked to look";
    EXPECT_EQ(write(kStatusFilesetDeleted), -1);
    EXPECT_FALSE(stored());
}

TEST_F(UserStatus, ReplacesTheResultsOfScripts)
{
    const auto report = [&](std::initializer_list<quint32> files) {
        std::vector<gpb_server::FilesetScriptStatusData> scripts;
        for (const quint32 file : files)
            scripts.emplace_back().set_file_id(file);
        rows.newItemWithScripts(7, 50, true, 4, 4, 0, 1, 0, scripts, true, false, 0);
        database.run("UPDATE admin.user_status_scripts SET exit_code = NULL");
        std::vector<quint32> read;
        const auto statuses = selectUserScriptStatuses(database.connection(), 7);
        for (const auto& script : statuses.at(50).scripts()) {
            read.push_back(script.file_id());
            EXPECT_EQ(script.exit_code(), -1);
        }
        return read;
    };
    // 3 is given twice and comes back once, at its last place. The next list shows that nothing is
    // sorted: 4 stays before 2, and 1 and 3 are gone.
    EXPECT_EQ(report({3, 1, 2, 3}), (std::vector<quint32>{1, 2, 3}));
    EXPECT_EQ(report({4, 2}), (std::vector<quint32>{4, 2}));
    EXPECT_TRUE(report({}).empty());
    EXPECT_TRUE(selectUserScriptStatuses(database.connection(), 8).empty());
}

TEST_F(UserStatus, DropsOnlyWhatIsStillOnItsWay)
{
    // Of fileset 5, revisions 50 and 51 go with statuses 14 and 24, while 52 stays with 7. 60
    // belongs to another fileset and the last row to another device.
    database.run("INSERT INTO admin.fileset (id, name) VALUES (5, 'a'), (6, 'b');"
                 "INSERT INTO admin.fileset_revision (id, fileset_id, name) "
                 "VALUES (50, 5, 'r0'), (51, 5, 'r1'), (52, 5, 'r2'), (60, 6, 'r');"
                 "INSERT INTO admin.user_status (user_id, fileset_revision_id, last_status) "
                 "VALUES (7, 50, 14), (7, 51, 24), (7, 52, 7), (7, 60, 14), (8, 50, 14)");
    dbUserStatusDeleteForStatuses(database.connection(), 7, {5});
    EXPECT_EQ(database.read("SELECT string_agg(user_id || '/' || fileset_revision_id, ' ' "
                            "ORDER BY id) FROM admin.user_status"),
              "7/52 7/60 8/50");
}

TEST_F(UserStatus, ABatchTakesOverARowThatHasAppearedMeanwhile)
{
    // Revision 50 has a row before the batch runs and 51 has none, so one execute has to update
    // and to insert.
    write(kStatusFilesetAssociated);
    gpb_client::FilesetStatus reports[2];
    StatusBatch batch;
    for (quint32 revision = 50; gpb_client::FilesetStatus & report : reports) {
        report.set_fs_revision_id(revision++);
        batch.write(7, report, kStatusFilesetActive, {}, true);
    }
    ZT::DatabaseTransaction transaction("test", database.connection());
    batch.execute(database.connection());
    transaction.commit();
    EXPECT_EQ(database.read("SELECT string_agg(fileset_revision_id || '=' || last_status, ' ' "
                            "ORDER BY fileset_revision_id) FROM admin.user_status"),
              "50=4 51=4");
}
