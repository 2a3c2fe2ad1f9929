// From what devices have reported to the rows of the database, through the cache and its cycle.

#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "runtime/db/transaction.h"
#include "runtime/text.h"
#include "support/database.h"

#include <QUuid>

#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

namespace {

// Parsing comes first because ParseFromString clears the message: a revision or code set earlier
// would be lost.
gpb_client::FilesetStatus status(quint32 revision, int code, const char* more = "")
{
    gpb_client::FilesetStatus status;
    EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(more, &status));
    status.set_fs_revision_id(revision);
    status.set_status(code);
    return status;
}

// Takes reports along their whole way: the cache collects them, a cycle writes them in a
// transaction, and the tests read the rows. Revision ids are ten times the fileset ids, so 20 is
// the default revision of fileset 2. Fileset 4 differs by its sub_type, and client 103 has neither
// machine id nor serial number.
class Reports : public testing::Test {
protected:
    Reports()
    {
        setPrefs({});
        database.run(
            "INSERT INTO admin.user_clone_group (id, type, name, serial_or_mac) VALUES "
            "(12, 14, 'New devices', NULL), (101, 13, 'Lab-1', 'S1'), (102, 13, 'Lab-2', 'S2'), "
            "(103, 13, 'By hand', NULL);"
            "INSERT INTO admin.user (id, ucg_id, name, unique_machine_id, serial_or_mac, platform, "
            "state, new_user_flag) VALUES (901, 101, 'Lab-1', 'M1', 'S1', 'L', 0, 0), "
            "(902, 102, 'Lab-2', 'M2', 'S2', 'L', 0, 0), (903, 103, 'By hand', NULL, NULL, '', 0, "
            "0);"
            "INSERT INTO admin.fileset (id, name, sub_type) VALUES (1, 'a', 17), (2, 'b', 17), "
            "(3, 'c', 17), (4, 'update', 40);"
            "INSERT INTO admin.fileset_revision (id, fileset_id, is_default) "
            "SELECT id * 10, id, true FROM admin.fileset");
    }

    // The cycle is told of the commit only after it has happened. Without one, both objects are
    // destroyed, the cycle first: the rows are rolled back and the reports stay in the cache for
    // the next cycle.
    void sync(bool commit = true)
    {
        ZT::DatabaseTransaction transaction("test", database.connection());
        Cycle cycle = cache.syncData();
        if (!commit)
            return;
        transaction.commit();
        cycle.committed();
    }

    void report(gpb_client::FilesetStatus status, ucgid_t client = 101)
    {
        EXPECT_TRUE(cache.updateFilesetStatus(client, std::move(status)));
    }
    // This list stands for everything the client has, whereas report() adds to what is known. Of
    // two statuses for one revision the later counts.
    void reportAll(std::initializer_list<gpb_client::FilesetStatus> list, ucgid_t client = 101)
    {
        ReportedStatuses statuses;
        for (const auto& status : list)
            statuses[status.fs_revision_id()] = status;
        EXPECT_TRUE(cache.replaceFilesetStatuses(client, statuses));
    }

    // After a cycle: "revision=value" of each row of the client.
    std::string stored(const char* value = "last_status", ucgid_t client = 101)
    {
        sync();
        // The value is an SQL expression pasted into the query. A boolean cast to text reads
        // "true" but inside concat_ws "t", and the expected strings depend on that.
        return database
            .read(fillText("SELECT string_agg(fileset_revision_id || '=' || coalesce((%1)::text, "
                           "'-'), ' ' ORDER BY fileset_revision_id) FROM admin.user_status "
                           "WHERE user_id = %2",
                           value, client))
            .toStdString();
    }
    std::string scripts()
    {
        sync();
        // concat_ws drops NULL but keeps empty strings, so "3:1::0" shows that a missing path is
        // stored as an empty one.
        return database
            .read("SELECT string_agg(concat_ws(':', file_id, execution_order, script_path, "
                  "execution_date), ' ' ORDER BY file_id) FROM admin.user_status_scripts")
            .toStdString();
    }

    // Takes pairs of a revision and the fileset it needs: "(10, 2)" makes revision 10 depend on
    // fileset 2, whose default revision is 20.
    void depend(const char* revisionsAndFilesets)
    {
        database.run(
            fillText("INSERT INTO admin.fileset_dependencies (fileset_revision_id, "
                     "fileset_dependency_id, dependency_order) SELECT *, 0 FROM (VALUES %1) v",
                     revisionsAndFilesets));
    }

    TestDatabase database;
    ServerDBCache cache;
};

// Names group 12 as the place for new devices and runs a first cycle, so the cache has met the
// seeded clients before a device logs on.
class Newcomers : public Reports {
protected:
    Newcomers()
    {
        addTo(12);
        sync();
    }
    // Runs before the members of Reports are destroyed, so pending tasks can finish while cache
    // and database still exist.
    ~Newcomers() override { EXPECT_TRUE(cache.waitForTasks(std::chrono::seconds(60))); }

    static void addTo(ucgid_t group)
    {
        gpb_server::Preferences preferences;
        preferences.set_committed_auto_add_new_desktop_clients(group);
        setPrefs(preferences);
    }

    static ClientReport device(const QString& name, const QString& machineId,
                               const QString& serial = {})
    {
        return {.name = name, .machineId = machineId, .serialOrMac = serial, .platform = 'L'};
    }
    // Its id; 0 when it is refused.
    ucgid_t logOn(const ClientReport& device, const std::optional<QString>& commonName = {})
    {
        // By default the sender is the machine that the device claims to be; a test passes another
        // name to make them disagree.
        const RequestSender sender{.machineId = commonName.value_or(device.machineId)};
        const auto client = cache.registerLogon(device, "17.0", sender).client;
        return client ? client->ucg_id : 0;
    }

    // After a cycle: the rows that weren't there at first.
    std::string newRows()
    {
        sync();
        return database
            .read("SELECT string_agg(name || CASE new_user_flag WHEN 0 THEN ' enrolled' "
                  "ELSE ' waits' END, ', ' ORDER BY name) FROM admin.user WHERE id < 900")
            .toStdString();
    }
};

} // namespace

TEST_F(Reports, AFullReportRemovesOnlyWhatTheClientCouldKnow)
{
    reportAll({status(10, 3), status(40, 2), status(51, 14), status(52, 24), status(53, 299)});
    report(status(20, 2, "percentage: 30 version: 5"));
    EXPECT_EQ(stored(), "10=3 20=2 40=2 51=14 52=24 53=299") << "also of revisions that are gone";
    EXPECT_TRUE(stored("status_value || '/' || fileset_version").starts_with("10=0/0 20=30/5"));
    report(status(30, 4));
    EXPECT_EQ(stored(), "10=3 20=2 30=4 40=2 51=14 52=24 53=299");
    // Removes 10 and 30. It leaves 40, whose fileset has the other sub_type, and 51 to 53 for
    // their statuses: in GiveNoClientRowsWithoutEnd, rows of missing revisions with status 0 do
    // go.
    reportAll({status(20, 4)});
    EXPECT_EQ(stored(), "20=4 40=2 51=14 52=24 53=299");

    // "Deleted" is news of a macOS update only.
    reportAll({status(20, 6), status(30, 6), status(40, 6)});
    // For 20 the 6 changes nothing but still counts as a mention, so its row stays; 30 gets no
    // row, and 40 takes the 6.
    EXPECT_EQ(stored(), "20=4 40=6 51=14 52=24 53=299");
}

TEST_F(Reports, AWeakStatusDoesNotHideASuccess)
{
    reportAll({status(10, 7), status(20, 5)});
    sync();
    // 2049 replaces the 5 of revision 20 but not the 7 of revision 10. In both rows
    // status_from_user holds what was reported.
    reportAll({status(10, 2049), status(20, 2049)});
    EXPECT_EQ(stored("last_status || '/' || status_from_user"), "10=7/2049 20=2049/2049");
}

TEST_F(Reports, RowsKeepTheirDatesAndTheirAssociation)
{
    database.run("INSERT INTO admin.association (id, fileset_or_group_id) VALUES (77, 1)");
    report(status(10, 14, "trigger_association_id: 77 is_selected_by_default: true"));
    EXPECT_EQ(stored("now() - deploy_date < '10 min' AND deploy_date <= now()"), "10=true");
    EXPECT_EQ(stored("install_date"), "10=-");
    // Status 4 sets the install date. This report names no association, and the 77 and the flag of
    // the one before must survive it.
    report(status(10, 4));
    EXPECT_EQ(stored("concat_ws(',', trigger_assoc_id, revision_selected_by_default, "
                     "deploy_date < install_date)"),
              "10=77,t,t");

    // Recognisable dates show what gets rewritten: the same status again touches neither, a new
    // percentage renews status_date only, and status 14 clears the install date.
    database.run("UPDATE admin.user_status SET status_date = 1, install_date = to_timestamp(2)");
    const char* const kDates = "concat_ws(',', status_date = 1, install_date = to_timestamp(2))";
    report(status(10, 4));
    EXPECT_EQ(stored(kDates), "10=t,t");
    report(status(10, 4, "percentage: 5"));
    EXPECT_EQ(stored(kDates), "10=f,t");
    report(status(10, 14, "trigger_association_id: 78"));
    EXPECT_EQ(stored("install_date"), "10=-");
    report(status(20, 4, "trigger_association_id: 78"));
    report(status(30, 4, "trigger_association_id: 77"));
    // An unknown association is stored as NULL and even displaces the 77 that revision 10 had.
    EXPECT_EQ(stored("trigger_assoc_id"), "10=- 20=- 30=77") << "there is no association 78";
}

TEST_F(Reports, ScriptsAreCleanedAndReplaced)
{
    // File 1 is listed twice and the later entry wins. Its execution_order is its position in the
    // list, 2, so the entry that was dropped still counts.
    auto first = status(10, 4, R"(scripts { file_id: 1 script_path: "old" }
                                  scripts { file_id: 2 }
                                  scripts { file_id: 1 script_path: "a\tb\\c"
                                            execution_date: 5000000000 })");
    // Needs the explicit length, as a C string would end at the zero byte. PostgreSQL text can't
    // hold that byte, so it is removed; 0xff is not valid UTF-8 and becomes U+FFFD.
    first.mutable_scripts(1)->set_script_path(std::string("x\0y\xff", 4));
    report(first);
    EXPECT_EQ(scripts(), "1:2:a\tb\\c:5000000000 2:1:xy\uFFFD:0");
    report(status(10, 4, R"(scripts { file_id: 2 script_path: "b" } scripts { file_id: 3 })"));
    EXPECT_EQ(scripts(), "2:0:b:0 3:1::0");
    report(status(10, 4));
    EXPECT_EQ(scripts(), "");
}

TEST_F(Reports, AFailedDependencyFailsWhatNeedsIt)
{
    // 10 needs 20 and 20 needs 30, so a failure of 30 reaches 10 through 20.
    depend("(10, 2), (20, 3)");
    database.run("INSERT INTO admin.association (id, fileset_or_group_id) VALUES (77, 1)");
    reportAll({status(10, 7, "trigger_association_id: 77 scripts { file_id: 1 }"), status(20, 4)});
    reportAll({status(10, 2), status(20, 4), status(30, 8)}, 102);
    // The 8 of revision 30 turns the 4 of 20 into 136, while 10 with its 2 is left alone.
    EXPECT_EQ(stored("last_status", 102), "10=2 20=136 30=8") << "one that is busy stays so";
    report(status(30, 8));
    EXPECT_EQ(stored(), "10=136 20=136 30=8");
    // Once 30 has recovered, 10 and 20 get back the 7 and the 4 they had reported. The association
    // and the scripts must come through the 136 as well.
    report(status(30, 7));
    EXPECT_EQ(stored(), "10=7 20=4 30=7");
    EXPECT_EQ(stored("trigger_assoc_id"), "10=77 20=- 30=-");
    EXPECT_EQ(scripts(), "1:0::0");

    reportAll({status(30, 8)});
    EXPECT_EQ(stored(), "30=8") << "what the client has lost doesn't come back as failed";
}

TEST_F(Reports, FilesetsThatNeedEachOtherAreFreedAgain)
{
    // 10 and 20 need each other, and 20 also needs 30. If the 136 of one were a reason for the 136
    // of the other, neither would recover along with 30.
    depend("(10, 2), (20, 1), (20, 3)");
    reportAll({status(10, 4), status(20, 4), status(30, 8)});
    sync();
    EXPECT_TRUE(stored().ends_with("20=136 30=8"));
    report(status(30, 4));
    EXPECT_EQ(stored(), "10=4 20=4 30=4");
    EXPECT_EQ(stored("install_date IS NOT NULL"), "10=true 20=true 30=true");
}

TEST_F(Reports, WhatComesBackFromAFailedCycleIsOlder)
{
    reportAll({status(10, 2), status(20, 2)});
    reportAll({status(10, 2), status(20, 2)}, 102);
    report(status(10, 2), 103);
    report(status(20, 2), 103);
    cache.updateUserStatus(101, 5, QHostAddress("10.0.0.1"));
    cache.updateUserStatus(102, 5, QHostAddress("10.0.0.2"));
    {
        ZT::DatabaseTransaction transaction("test", database.connection());
        // This cycle holds the reports from above and ends without a commit, so the cache must
        // merge them with the newer ones below: a full report replaces the older list, a single
        // status only its own revision.
        const Cycle cycle = cache.syncData();
        report(status(20, 4));
        reportAll({status(30, 4)}, 102);
        report(status(20, 4), 103);
        cache.updateUserStatus(101, 6, {});
        cache.updateUserStatus(102, 6, QHostAddress("10.0.0.3"));
        cache.updateUserStatus(102, 7, {});
    }
    // No report mentions this row, so it goes only if the merged reports of 101 still count as a
    // full one.
    database.run("INSERT INTO admin.user_status (user_id, fileset_revision_id) VALUES (101, 30)");
    EXPECT_EQ(stored(), "10=2 20=4") << "it is still a full report";
    EXPECT_EQ(stored("last_status", 102), "30=4");
    EXPECT_EQ(stored("last_status", 103), "10=2 20=4");
    // The remainder by 256 is the last part of the address. Client 101 shows version 6 from the
    // newer check-in with the address of the older one.
    const char* const checkIns = "SELECT string_agg(model_version || '/' || ip_address % 256, ' ' "
                                 "ORDER BY id) FROM admin.user";
    EXPECT_EQ(database.read(checkIns), "6/1 7/3 0/0");
    cache.updateUserStatus(101, 8, {});
    sync();
    EXPECT_EQ(database.read(checkIns), "8/1 7/3 0/0") << "the address that is known stays";
}

TEST_F(Reports, WhatCannotBeStoredHoldsUpNothingElse)
{
    report(status(10, 3));
    sync();
    // The first three can't be stored: a negative percentage, and numbers beyond a signed 32-bit
    // integer. Revision 10 keeps its old row despite the full report, 20 and 30 get none, and 40
    // is written.
    reportAll({status(10, 4, "percentage: -1"), status(20, 4, "version: 4000000000"),
               status(30, 4, "scripts { file_id: 1 activation_state: 4000000000 }"),
               status(40, 4)});
    for (const ucgid_t nobody : {ucgid_t(7), ~ucgid_t(0)}) {
        report(status(10, 4), nobody);
        cache.updateUserStatus(nobody, -1, {});
    }
    // Now the database itself refuses one row, and client 103 must still be written in the same
    // cycle.
    database.run("ALTER TABLE admin.user_status ADD CHECK (last_status <> 13)");
    report(status(10, 13), 102);
    report(status(10, 4), 103);
    EXPECT_EQ(stored(), "10=3 40=4");
    EXPECT_EQ(
        database.read("SELECT string_agg(DISTINCT user_id::text, ' ') FROM admin.user_status"),
        "101 103");
}

TEST_F(Reports, ATroubleOfTheDatabaseCostsNoReport)
{
    database.run("CREATE FUNCTION fail() RETURNS trigger LANGUAGE plpgsql AS "
                 "$$ BEGIN RAISE deadlock_detected; END $$;"
                 "CREATE TRIGGER fail BEFORE INSERT ON admin.user_status EXECUTE FUNCTION fail()");
    // A deadlock says nothing against the report, unlike a broken constraint. So the error leaves
    // the cycle, and the report waits for the next one.
    report(status(10, 4));
    EXPECT_THROW(sync(), ZT::DatabaseSQLException);
    database.run("DROP FUNCTION fail CASCADE");
    EXPECT_EQ(stored(), "10=4");
}

TEST_F(Reports, OfOneClientTakeLimitedRoomHoweverManyCyclesFail)
{
    sync();
    auto large = status(10, 4, "scripts { file_id: 1 }");
    large.mutable_scripts(0)->set_script_path(std::string(1 << 20, 'x'));
    for (int again = 0; again < 20; ++again)
        report(large);
    // Moves on to a new revision for each attempt, so none replaces an earlier one, and counts
    // those accepted.
    const auto takenOf = [&](int count) {
        int taken = 0;
        while (count-- > 0) {
            large.set_fs_revision_id(large.fs_revision_id() + 1);
            taken += cache.updateFilesetStatus(101, large);
        }
        return taken;
    };
    // Revision 10 already waits with 1 MiB, and 11 to 16 join it. An eighth is refused.
    EXPECT_EQ(takenOf(20), 6);
    report(large, 102);
    {
        ZT::DatabaseTransaction transaction("test", database.connection());
        const Cycle failing = cache.syncData();
        // What a running cycle has taken still counts against the client, as it may come back.
        // Only a commit frees the room.
        EXPECT_EQ(takenOf(1), 0);
    }
    EXPECT_EQ(takenOf(1), 0);
    sync();
    EXPECT_EQ(takenOf(20), 7);

    ReportedStatuses tooMuch;
    for (quint32 revision = 1; revision <= 8; ++revision)
        tooMuch[revision] = large;
    // Eight times 1 MiB is too much for one client, and the list is refused as a whole. The small
    // report after it replaces the seven that wait.
    EXPECT_FALSE(cache.replaceFilesetStatuses(101, tooMuch));
    reportAll({status(10, 3)});
    EXPECT_EQ(stored(), "10=3");
}

// The database may be away for a night, and then the whole fleet logs on.
TEST_F(Reports, OfAllClientsTakeLimitedRoom)
{
    // 64 KiB for all clients together. The fixture's sync() serves the other cache, so this one
    // needs cycles of its own.
    ServerDBCache small(64 << 10);
    const auto exchange = [&](bool commits) {
        ZT::DatabaseTransaction transaction("test", database.connection());
        Cycle cycle = small.syncData();
        if (!commits) {
            // Newer than the large status of revision 10 that the cycle holds, which therefore
            // needn't be kept when the cycle fails.
            EXPECT_TRUE(small.updateFilesetStatus(101, status(10, 3)));
            return;
        }
        transaction.commit();
        cycle.committed();
    };
    exchange(true);
    auto large = status(10, 4, "scripts { file_id: 1 }");
    large.mutable_scripts(0)->set_script_path(std::string(40 << 10, 'x'));
    // Two statuses of 40 KiB exceed 64 KiB, so 102 is refused while 101 has one waiting.
    EXPECT_TRUE(small.updateFilesetStatus(101, large));
    EXPECT_FALSE(small.updateFilesetStatus(102, large));
    EXPECT_FALSE(small.replaceFilesetStatuses(102, {{10, large}}));
    EXPECT_TRUE(small.replaceFilesetStatuses(101, {{10, large}})); // in place of the one before

    // What a newer report has replaced takes no room, however many cycles fail.
    for (int failed = 0; failed < 5; ++failed)
        exchange(false);
    // Client 101 has only a small status left, so 102 fits, and then 101 is refused until a
    // commit.
    EXPECT_TRUE(small.updateFilesetStatus(102, large));
    EXPECT_FALSE(small.updateFilesetStatus(101, large));
    exchange(true);
    EXPECT_TRUE(small.updateFilesetStatus(101, large));
}

TEST_F(Reports, OfUnknownIdsShareTheRoomOfOneClient)
{
    sync();
    const std::function<void(ucgid_t)> floods[] = {
        [&](ucgid_t id) { (void)cache.updateFilesetStatus(id, status(10, 4)); },
        [&](ucgid_t id) { (void)cache.replaceFilesetStatuses(id, {}); },
        [&](ucgid_t id) { cache.updateUserStatus(id, 1, {}); },
    };
    for (const auto& flood : floods) {
        report(status(10, 4), 7);
        // These 99,000 ids fill the shared room, so 8 is refused while the known client 101 still
        // gets in. The cycle in stored() empties the room, and the next round can begin with a
        // report for 7.
        for (ucgid_t id = 1000; id < 100'000; ++id)
            flood(id);
        EXPECT_FALSE(cache.updateFilesetStatus(8, status(10, 4)));
        report(status(10, 4));
        EXPECT_EQ(stored(), "10=4");
    }
}

TEST_F(Reports, GiveNoClientRowsWithoutEnd)
{
    // Fills client 101 up to its limit. Revision 10 is among the rows and can be updated, but
    // 1,000,000 would be a new one and is left out.
    database.run(fillText("INSERT INTO admin.user_status (user_id, fileset_revision_id) "
                          "SELECT 101, generate_series(1, %1)",
                          kMostStatusesOfClient));
    report(status(10, 4));
    report(status(1'000'000, 4));
    sync();
    EXPECT_EQ(database.read("SELECT string_agg(fileset_revision_id::text, ' ') FROM "
                            "admin.user_status WHERE last_status = 4"),
              "10");
    // A full report removes rows too, which makes room for the new revision.
    reportAll({status(1'000'000, 4)});
    EXPECT_EQ(stored(), "40=0 1000000=4");
}

TEST_F(Newcomers, OneMachineWaitsUnderAFewNamesOnly)
{
    setPrefs({});
    for (int name = 0; name < 100; ++name)
        logOn(device(fillText("Name %1", name), "M9"));
    logOn(device(QString(1000, u'x'), "M7")); // no index takes such a name
    logOn(device("Other", "M8"));
    const QString rows = QString::fromStdString(newRows());
    // Without a group to join, newcomers wait, and of the 100 names of M9 only eight do. The limit
    // doesn't touch M8.
    EXPECT_EQ(rows.count("Name"), 8);
    EXPECT_FALSE(rows.contains("xxx"));
    EXPECT_TRUE(rows.contains("Other waits"));
    // The eight names from the earlier cycle don't shut M9 out: a new name still gets a row, which
    // sorts first.
    logOn(device("Later", "M9"));
    EXPECT_TRUE(newRows().starts_with("Later waits"));
}

TEST_F(Newcomers, ComeThroughBoostersInLimitedNumbers)
{
    setPrefs({});
    // No cycle runs in between, so 700 newcomers are pending at once. Of the 600 whose sender
    // speaks for others, 500 are kept. Each has its own machine id, so the limit for one machine
    // plays no part.
    for (int number = 0; number < 700; ++number) {
        const bool isDirect = number < 100; // these take nobody's room
        const QString machine = fillText("N%1", number);
        const auto newcomer = device(fillText(isDirect ? "Direct %1" : "Name %1", number), machine);
        EXPECT_FALSE(cache
                         .registerLogon(newcomer, "17.0",
                                        {.machineId = machine, .speaksForOthers = !isDirect})
                         .client);
    }
    logOn(device("Other", "M9"));
    const QString rows = QString::fromStdString(newRows());
    EXPECT_EQ(rows.count("Name"), 500);
    EXPECT_EQ(rows.count("Direct"), 100);
    EXPECT_TRUE(rows.contains("Other waits"));
}

TEST_F(Newcomers, AreComparedWithTheClients)
{
    database.run("INSERT INTO admin.user_clone_group (id, type, name) VALUES (104, 13, 'Boxed');"
                 "INSERT INTO admin.user (id, ucg_id, name, serial_or_mac, new_user_flag) "
                 "VALUES (904, 104, 'Boxed', 'S4', 0)");
    // A plain match adds no row, a match with a contradiction waits, and a device without any
    // match is enrolled. Lab-1 with M1 and S9 contradicts S1 and waits; Other with M1 and no
    // serial is a renamed client. The enrolled case comes last because it leaves a group named
    // Other, while the loop deletes only from admin.user.
    const struct {
        const char* what;
        ClientReport device;
        const char* rows;
    } cases[] = {
        {"another serial", device("Lab-1", "M1", "S9"), "Lab-1 waits"},
        {"the client itself", device("Lab-1", "M1", "S1"), ""},
        {"another machine id", device("Lab-1", "M9"), "Lab-1 waits"},
        {"the client itself, renamed", device("Other", "M1"), ""},
        {"its machine id with another serial", device("Other", "M1", "S9"), "Other waits"},
        {"another name for the serial", device("Other", "M9", "S1"), "Other waits"},
        {"name and serial of a client", device("Boxed", "M9", "S4"), ""},
        {"another serial for the name", device("Boxed", "M9", "S9"), "Boxed waits"},
        {"the name of a group", device("New devices", "M9"), "New devices waits"},
        {"nothing in common", device("Other", "M9", "S9"), "Other enrolled"},
    };
    for (const auto& c : cases) {
        database.run("DELETE FROM admin.user WHERE id < 900");
        // The second attempt meets the outcome of the first and must not change it.
        for (int attempt = 0; attempt < 2; ++attempt) {
            cache.addNewClient(c.device);
            EXPECT_EQ(newRows(), c.rows) << c.what;
        }
        // The four clients stay enrolled and none takes over M9, not even Boxed, which has no
        // machine id. IS DISTINCT FROM counts such NULLs too.
        EXPECT_EQ(database.read("SELECT count(*) FROM admin.user WHERE id > 900 AND "
                                "new_user_flag = 0 AND unique_machine_id IS DISTINCT FROM 'M9'"),
                  "4")
            << c.what;
    }
    EXPECT_EQ(database.read("SELECT string_agg(i.name || ' in ' || e.parent_ucg_id, ',') FROM "
                            "admin.auto_enrolled_device e JOIN admin.user_clone_group i "
                            "ON i.id = e.ucg_id AND i.parent_id = 12"),
              "Other in 12");
}

TEST_F(Newcomers, GetAnIdOnlyFromACommittedCycle)
{
    QStringList told;
    QObject::connect(&cache, &ServerDBCache::newAutoUserCreated,
                     [&](const QString& machineId) { told += machineId; });
    EXPECT_EQ(logOn(device("Other", "M9")), 0u);
    // The cycle is rolled back, so nobody may be told of the device or get an id for it.
    sync(false);
    EXPECT_TRUE(told.isEmpty());
    EXPECT_FALSE(cache.registerLogon(device("Other", "M9"), "17.0", {}).client);
    EXPECT_EQ(newRows(), "Other enrolled");
    EXPECT_EQ(told, QStringList{"M9"});
    EXPECT_EQ(QString::number(logOn(device("Other", "M9"))),
              database.read("SELECT id FROM admin.user_clone_group WHERE name = 'Other'"));
}

TEST_F(Newcomers, WaitWhenThereIsNoPlaceForThem)
{
    setPrefs({});
    logOn(device("Other", "M9"));
    EXPECT_EQ(newRows(), "Other waits");
    // There is no group 13, so the device goes on waiting. With group 12 its next logon turns the
    // same row into an enrolled one.
    addTo(13);
    logOn(device("Other", "M9"));
    EXPECT_EQ(newRows(), "Other waits") << "the group is gone";
    addTo(12);
    logOn(device("Other", "M9"));
    EXPECT_EQ(newRows(), "Other enrolled");
}

TEST_F(Newcomers, MustBeTheMachineThatTheyClaimToBe)
{
    logOn(device("Other", "M9"), "M8");
    logOn(device("Lab-1", "M9"), "M8");
    // An empty machine id is refused even though sender and device agree on it.
    logOn(device("Nameless machine", ""));
    EXPECT_EQ(newRows(), "");
}

TEST_F(Newcomers, OneThatTheDatabaseRefusesHoldsUpNoOther)
{
    QString tooLongForItsIndex; // and it can't be compressed
    // Makes 16,000 random hex digits. This name gets no row, while Other is enrolled in the same
    // cycle.
    for (int i = 0; i < 500; ++i)
        tooLongForItsIndex += QUuid::createUuid().toString(QUuid::Id128);
    logOn(device(tooLongForItsIndex, "M8"));
    logOn(device("Other", "M9"));
    EXPECT_EQ(newRows(), "Other enrolled");
}

TEST_F(Newcomers, TheFirstLogonOwnsAClientThatWasAddedByHand)
{
    // Client 103 has no machine id yet, so the logon gets its id without another cycle and binds
    // it to M3. The binding outlasts a failed cycle and turns M4 away.
    EXPECT_EQ(logOn(device("By hand", "M3")), 103u);
    EXPECT_EQ(cache.machineIdOf(103), "M3");
    sync(false);
    EXPECT_EQ(logOn(device("By hand", "M4")), 0u);
    sync();
    EXPECT_EQ(cache.machineIdOf(103), "M3");
}

namespace {

class Upgrades : public testing::Test {
protected:
    Upgrades()
    {
        // scheduled_for_upgrade picks one of the three versions by number: 1 gives 17.1 and 3
        // gives 18.0.
        for (ucgid_t id = 1; id <= 4; ++id)
            clients[id] = {1, {"17.1", "a", "3"}, {"17.2", "b", ""}, {"18.0", "c", ""}, 1};
    }

    // The version that the client is told to install.
    std::string offer(ucgid_t id)
    {
        gpb_client::TickleResponse answer;
        // The first 2 is the size of a batch, the second the number of failures at which offers
        // stop.
        batches.offerUpgrade(id, clients.at(id), 2, 2, now, answer);
        EXPECT_EQ(answer.scheduled_for_upgrade(), answer.has_available_client_version());
        return answer.available_client_version();
    }
    void check() { batches.checkClientUpgradePause(clients, 2, now); }

    UpgradeBatches batches;
    ClientUpgrades clients;
    UpgradeBatches::Time now;
};

} // namespace

TEST_F(Upgrades, EachStatusDecidesOnOfferSlotAndFailure)
{
    const struct {
        int status, failureCount;
        bool isOffered, keepsSlot, isFailure;
    } cases[] = {
        {0, 0, true, false, false}, {1, 9, true, true, false},   {3, 0, true, true, false},
        {4, 0, true, false, false}, {5, 2, true, false, false},  {5, 3, true, false, true},
        {6, 0, false, false, true}, {7, 0, false, false, true},  {8, 2, true, true, false},
        {8, 3, true, true, true},   {9, 0, false, false, false}, {77, 0, true, true, false},
    };
    for (const auto& c : cases) {
        UpgradeBatches fresh;
        const auto isOffered = [&](const ClientUpgradeInfo& info, ucgid_t id, int size, int limit) {
            gpb_client::TickleResponse answer;
            fresh.offerUpgrade(id, info, size, limit, now, answer);
            return answer.scheduled_for_upgrade();
        };
        // Takes the only slot for id 1 with the data of a client in good order, so the next offer
        // to id 1 depends on its status and not on a free slot.
        ASSERT_TRUE(isOffered(clients[2], 1, 1, 9));
        clients[1].upgrade_status = c.status;
        clients[1].upgrade_failure_count = c.failureCount;
        EXPECT_EQ(isOffered(clients[1], 1, 1, 9), c.isOffered) << c.status;
        // Frees slots and counts failures by status. Id 2 then gets the single slot only if id 1
        // has lost it; id 3 has nine slots but a limit of one failure, so only a counted failure
        // refuses it. Status 5 with 2 failures frees the slot without counting; with 3 it counts
        // as well.
        fresh.checkClientUpgradePause(clients, 9, now);
        EXPECT_EQ(isOffered(clients[2], 2, 1, 9), !c.keepsSlot) << c.status;
        EXPECT_EQ(isOffered(clients[3], 3, 9, 1), !c.isFailure) << c.status;
    }
}

TEST_F(Upgrades, ASlotLastsUntilItsTimeIsUp)
{
    EXPECT_EQ(offer(1), "17.1");
    EXPECT_EQ(offer(2), "17.1");
    EXPECT_EQ(offer(3), "");
    clients[4].scheduled_for_upgrade = 3;
    EXPECT_EQ(offer(4), "18.0") << "each version has its batch";

    now += std::chrono::seconds(4499);
    EXPECT_EQ(offer(1), "17.1");
    // Being scheduled for another version doesn't free the slot of 17.1 early; it lasts for 4500
    // seconds.
    clients[2].scheduled_for_upgrade = 2;
    check();
    EXPECT_EQ(offer(3), "");
    now += std::chrono::seconds(1);
    check();
    EXPECT_EQ(offer(3), "17.1");
    clients[2].scheduled_for_upgrade = 1;
    // Both slots have run out, and client 3 took one. Had the request at 4499 seconds renewed the
    // slot of client 1, none would be left for client 2.
    EXPECT_EQ(offer(2), "17.1") << "asking again hasn't renewed the first client's time";

    // An archived client gets no offer, and the check frees its slot, which client 1 then takes.
    clients[2].archived = true;
    EXPECT_EQ(offer(2), "");
    check();
    EXPECT_EQ(offer(1), "17.1");
}
