#include "admindb/access/permissions.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "support/database.h"

#include <gtest/gtest.h>

// Behind the pooler the database's process outlives whoever it served, and keeps its plans. Here
// the connection stays the same, so that it is surely the same process.
TEST(InheritedLevels, AreAsFastForAFleetAfterAPilot)
{
    constexpr ucgid_t kSchool = 1;
    constexpr int kPilot = 10, kFleet = 2000;
    TestDatabase database(TestDatabase::Direct);
    database.run("INSERT INTO admin.user_clone_group (id, type) VALUES (1, 14);"
                 "INSERT INTO admin.admin_ucg_permissions VALUES (5, 1, 2);"
                 "ANALYZE admin.user_clone_group");
    const auto connection = database.connection();
    const auto addClients = [&](int count) {
        std::vector<ucgid_t> ids;
        ZT::DatabaseQuery query(
            connection, "INSERT INTO admin.user_clone_group (type, parent_id) "
                        "SELECT 13, ?::bigint FROM generate_series(1, ?::int) RETURNING id");
        query.bindValues(kSchool, count);
        while (query.next())
            ids.push_back(query.valueULongLong(0));
        dbUsersInheritParentAdminPermissions(connection, ids);
    };
    const auto scans = [&] {
        return ZT::DatabaseQuery(connection, "SELECT seq_scan FROM pg_stat_xact_user_tables "
                                             "WHERE relid = 'admin.user_clone_group'::regclass")
            .scalarInt();
    };

    ZT::DatabaseTransaction transaction("test", connection);
    addClients(kPilot);
    const int before = scans();
    addClients(kPilot);
    ASSERT_GE(scans() - before, kPilot) << "the plan for a small table, which a fleet mustn't get";
    const int ofPilot = scans();
    addClients(kFleet);
    EXPECT_LT(scans() - ofPilot, 20);
    transaction.commit();
    EXPECT_EQ(database.read("SELECT count(*) FROM admin.admin_ucg_permissions"),
              QString::number(1 + 2 * kPilot + kFleet));
}

// Checks ask the database, and lists go by what they have read: the rule is written twice.
TEST(InheritedLevels, AreThoseOfTheNearestGroupThatOpensOrHidesAll)
{
    // Three groups in each other, with no level or one from 0 to 3 each: all mixtures. The client
    // 4000 + n lies in the group 3000 + n.
    TestDatabase database;
    database.run("INSERT INTO admin.user_clone_group (id, type, parent_id) "
                 "SELECT 1000 + n, 14, NULL FROM generate_series(0, 4) n UNION ALL "
                 "SELECT 2000 + n, 14, 1000 + n / 5 FROM generate_series(0, 24) n UNION ALL "
                 "SELECT 3000 + n, 14, 2000 + n / 5 FROM generate_series(0, 124) n UNION ALL "
                 "SELECT 4000 + n, 13, 3000 + n FROM generate_series(0, 124) n;"
                 "INSERT INTO admin.admin_ucg_permissions SELECT 1, id, id % 5 - 1 "
                 "FROM admin.user_clone_group WHERE type = 14 AND id % 5 > 0");
    const auto connection = database.connection();
    const auto hidden = dbHiddenFromAdmins(connection, KeyType::Device, {1});
    for (int n = 0; n < 125; ++n) {
        int expected = AdminPermissionLevel::Full;
        for (const int level : {n / 25 - 1, n / 5 % 5 - 1, n % 5 - 1}) { // from the top down
            if (level == AdminPermissionLevel::Full || level == AdminPermissionLevel::Hidden)
                expected = level;
        }
        const quint64 client = 4000 + quint64(n);
        EXPECT_EQ(dbHighestAdminLevel(connection, {{KeyType::Device, client}}, {1}), expected) << n;
        EXPECT_EQ(hidden.contains(client), expected == AdminPermissionLevel::Hidden) << n;
    }
}
