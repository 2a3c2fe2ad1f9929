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
