/*
 * Checks that functions which change several clients lock the rows by ascending id. In each case
 * one transaction holds row 11 while a thread runs the change on a connection of its own. Once the
 * thread is seen waiting, rows 12 and 13 must still be free. Then the holder lets go and the
 * writer commits, so the changes add up and are compared together at the end.
 */
#include "admindb/locks.h"

#include "admindb/clients/client_updates.h"
#include "admindb/clients/imaging_data.h"
#include "admindb/clients/item_changes.h"
#include "runtime/db/transaction.h"
#include "runtime/text.h"
#include "support/database.h"
#include "support/wait_for.h"

#include <gtest/gtest.h>

#include <thread>

// Who waits for the first of several rows must hold none of the others: somebody may have the first
// and want those.
TEST(Locks, WhoeverChangesSeveralClientsTakesThemInOneOrder)
{
    TestDatabase database;
    // Both tables are filled from 13 down to 11, so a change that takes rows as they lie in the
    // table would lock 13 first and be caught.
    database.run(
        "INSERT INTO admin.user_clone_group (id, type) VALUES (13, 13), (12, 13), (11, 13);"
        "INSERT INTO admin.user (ucg_id, name) SELECT id, id FROM admin.user_clone_group "
        "ORDER BY id DESC");
    const std::vector<ucgid_t> ids{13, 11, 12};
    using Connection = ZT::DatabaseConnectionPtr;
    const struct {
        const char* what;
        // Ends in a bare column name, to which the queries below append \"= 11\" or \"IN (12,
        // 13)\".
        const char* rows; // the table, and its column with the item's id
        std::function<void(const Connection&)> change;
    } cases[] = {
        {"locking", "admin.user WHERE ucg_id",
         [&](const Connection& c) { dbUsersSetClientLock(c, ids, true); }},
        {"inventory records", "admin.user WHERE ucg_id",
         [&](const Connection& c) { dbUsersClearInventoryFlag(c, ids); }},
        {"all inventory flags", "admin.user WHERE ucg_id",
         [&](const Connection& c) { dbUsersResetInventoryFlag(c); }},
        {"serials", "admin.user WHERE ucg_id",
         [&](const Connection& c) {
             dbUpdateSerials(c, {{11, "a"}, {12, "b"}, {13, "c"}});
         }},
        {"the items' serials", "admin.user_clone_group WHERE id",
         [&](const Connection& c) {
             // The serials differ from those of the previous case, so that there is again
             // something to write.
             dbUpdateSerials(c, {{11, "d"}, {12, "e"}, {13, "f"}});
         }},
        {"flags", "admin.user_clone_group WHERE id",
         [&](const Connection& c) { dbObjectsAddFlags(c, ids, 32); }},
    };
    for (const auto& [what, rows, change] : cases) {
        ZT::DatabaseTransaction holder("holder", database.connection());
        database.connection()->execute(fillText("SELECT FROM %1 = 11 FOR UPDATE", rows));
        std::thread writer([&change] {
            const Connection connection = ZT::DatabaseMgr::getConnection();
            ZT::DatabaseTransaction transaction("writer", connection);
            change(connection);
            transaction.commit();
            ZT::DatabaseMgr::releaseThreadConnection();
        });
        // Without this wait the next query might run before the writer has locked anything, and
        // would prove nothing.
        EXPECT_TRUE(waitFor([&] {
            return database.read("SELECT count(*) FROM pg_stat_activity WHERE datname = "
                                 "current_database() AND wait_event_type = 'Lock'") == "1";
        })) << what;
        // SKIP LOCKED leaves out rows that somebody holds instead of waiting for them. Had the
        // writer taken 13 before 11, the count would be 1.
        EXPECT_EQ(database.read(fillText("SELECT count(*) FROM (SELECT FROM %1 IN (12, 13) "
                                         "FOR UPDATE SKIP LOCKED) free",
                                         rows)),
                  "2")
            << what;
        // Must come before the join, as the writer can't finish while row 11 is held.
        holder.rollback();
        writer.join();
    }
    EXPECT_EQ(database.read("SELECT string_agg(concat_ws(' ', u.ucg_id, u.status, u.serial_or_mac, "
                            "i.serial_or_mac, i.flags, needs_inventory_client), ', ' ORDER BY i.id)"
                            " FROM admin.user u JOIN admin.user_clone_group i ON i.id = ucg_id"),
              "11 1 d d 32 1, 12 1 e e 32 1, 13 1 f f 32 1");
}
