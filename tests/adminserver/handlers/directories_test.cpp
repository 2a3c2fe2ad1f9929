// From the extract of a directory to groups in the tree.
#include "admindb/clients/items.h"
#include "admindb/locks.h"
#include "runtime/db/transaction.h"
#include "runtime/text.h"
#include "smartgroups/rules/definition.h"
#include "support/admin_requests.h"
#include "support/admin_server.h"
#include "support/change_feed.h"
#include "support/directory_server.h"
#include "support/message_text.h"

#include <gmock/gmock.h>

#include <future>

using namespace admin_result;
using namespace gpb_server;
using testing::ElementsAre;

namespace {

// Ends with a semicolon so that import() can append more SQL and send both in one run.
const QString kNewExtract = "SELECT admin.atomic_upsert_admin_trigger_event_ldap_extract_insert();";
// Reads "1" while a new extract waits to be imported and "0" once an import has used up its event.
const QString kEventCount =
    "SELECT count(*) FROM admin.admin_trigger_event WHERE table_name = 'ldap_extract'";

// "LDAP Groups/Main/Staff 3 rule": the path, the flags, and whether it has a smart filter. A clone
// is ">" and the name of its original.
QStringList tree(TestDatabase& database)
{
    // The walk starts at items without a parent and goes down by parent_id. Items of types other
    // than 14 and 18 are left out, so an ordinary group with the same name does not show. A clone
    // stores no name, hence the coalesce with its original. COLLATE "C" sorts by bytes whatever
    // the locale of the database, which puts ">it" before "it". With no groups at all, the empty
    // text splits into an empty list.
    return database
        .read("WITH RECURSIVE named AS (SELECT i.id, i.parent_id, i.flags, "
              "  coalesce(i.name, '>' || o.name) AS name FROM admin.user_clone_group i "
              "  LEFT JOIN admin.user_clone_group o ON o.id = i.original_id WHERE i.type IN (14, "
              "18)),"
              "paths AS (SELECT id, flags, name FROM named WHERE parent_id IS NULL UNION ALL "
              "  SELECT n.id, n.flags, p.name || '/' || n.name FROM paths p "
              "  JOIN named n ON n.parent_id = p.id) "
              "SELECT string_agg(name || ' ' || flags || CASE WHEN f.id IS NULL THEN '' "
              "  ELSE ' rule' END, '|' ORDER BY name COLLATE \"C\") "
              "FROM paths LEFT JOIN admin.smart_filter f ON f.ucg_id = paths.id")
        .split('|', Qt::SkipEmptyParts);
}

// "51 Staff 3": type, name and flags.
QStringList summaries(const std::vector<ChangePacket>& packets)
{
    // Keeps the order of the packets, which some tests compare. In the expectations below, a new
    // group comes as 51 and one that was already there as 52, even if unchanged. A new clone comes
    // as 30, a changed one as 50, and an unchanged one sends nothing.
    QStringList lines;
    for (const ChangePacket& packet : packets)
        lines += fillText("%1 %2 %3", int(packet.change_type()), packet.name(), packet.user_data());
    return lines;
}

// Runs the import in the test's own process against a small extract written straight into the
// tables. A test changes the extract or the tree through import(), then compares the packets of
// the reply and the resulting tree().
class Import : public testing::Test {
protected:
    Import()
    {
        admin.session = {};
        // Entries 1 to 4 are the ones that become groups: the root, staff below it, and below
        // staff both it and a clone of it. The rest must leave no trace in the tree. Server 2 has
        // flags 0, so its root, entry 10, is left out as well.
        database.run(
            "INSERT INTO admin.ldap_server (id, display_name, flags) VALUES (1, 'Main', 1), (2, "
            "'', 0);"
            "INSERT INTO admin.ldap_extract (id, server_id, parent_id, original_id, type, dn, rdn, "
            "pretty_name, flags) VALUES "
            "(1, 1, 0, NULL, 5, 'dc=a', 'a', '', 0), (2, 1, 1, NULL, 1, 'cn=staff', 'staff', "
            "'Staff', 0),"
            "(3, 1, 2, NULL, 1, 'cn=it', 'it', '', 0), (4, 1, 2, 3, 6, 'cn=it', 'it', '', 0),"
            // A user and its clone, an orphan and its clone, a clone without parent, another
            // server.
            "(5, 1, 1, NULL, 2, 'cn=ann', 'ann', '', 0), (6, 1, 2, 5, 4, 'cn=ann', 'ann', '', 0),"
            "(7, 1, 1, NULL, 1, 'cn=old', 'old', '', 4), (8, 1, 2, 7, 6, 'cn=old', 'old', '', 0),"
            "(9, 1, 77, 3, 6, 'cn=it', 'it', '', 0), (10, 2, 0, NULL, 5, 'dc=b', 'b', '', 0)");
    }

    // Raises the event, applies the changes and asks for the merge, in that order, so the import
    // already sees the changes. Without changes it imports the same extract again. The checks are
    // EXPECT because ASSERT needs a function that returns nothing.
    Handled import(const QString& changes = {})
    {
        database.run(kNewExtract + changes);
        const Handled done = admin.ask(ZTS_MERGE_AUTO_UPDATES_FROM_LDAP);
        EXPECT_EQ(done.result, kDone);
        EXPECT_EQ(database.read(kEventCount), "0");
        return done;
    }
    // The fixture inserts no ucg_id. The import fills it in, so this has a meaning after the first
    // import().
    quint64 itemOf(int entry)
    {
        return database.read(fillText("SELECT ucg_id FROM admin.ldap_extract WHERE id = %1", entry))
            .toULongLong();
    }
    // The filter is stored as bytes and must be decoded before it can be compared with
    // directoryGroupDefinition().
    QByteArray ruleOf(int entry)
    {
        return database
            .read(fillText("SELECT convert_from(filter_data, 'UTF8') FROM admin.smart_filter "
                           "WHERE ucg_id = %1",
                           itemOf(entry)))
            .toUtf8();
    }

    // Declared before admin, so it is set up first and outlives it.
    TestDatabase database;
    AdminRequests admin;
    // The root takes the display name of its server, Staff its pretty name, and it, which has
    // none, its rdn.
    const QStringList imported{"LDAP Groups 1", "LDAP Groups/Main 1",
                               "LDAP Groups/Main/Staff 3 rule", "LDAP Groups/Main/Staff/>it 3",
                               "LDAP Groups/Main/Staff/it 3 rule"};
};

TEST_F(Import, MakesGroupsAndGroupClonesOnce)
{
    // This namesake has type 13, so it is not taken as the top group: the first packet still
    // reports a new "LDAP Groups".
    const Handled first =
        import("INSERT INTO admin.user_clone_group (type, name) VALUES (13, 'LDAP Groups')");
    EXPECT_EQ(tree(database), imported);
    EXPECT_EQ(ruleOf(2), directoryGroupDefinition("cn=staff", "Staff"));
    // The order matters: parents come before children, and the clone after its original. ASSERT,
    // because back() below needs a packet.
    ASSERT_THAT(summaries(first.packets),
                ElementsAre("51 LDAP Groups 1", "51 Main 1", "51 Staff 3", "51 it 3", "30 it 3"));
    const ChangePacket& clone = first.packets.back();
    EXPECT_EQ(clone.objectid().objectid(), itemOf(4));
    EXPECT_EQ(clone.parentid().objectid(), itemOf(2));
    ASSERT_EQ(clone.ucg_data_size(), 2);
    EXPECT_EQ(clone.ucg_data(0).type(), quint32(ItemType::GroupClone));
    // Entry 4 names entry 3 as its original, and the item made for it must point to the item of
    // entry 3.
    EXPECT_EQ(clone.ucg_data(1).original_id(), itemOf(3));

    EXPECT_THAT(admin.ask(ZTS_MERGE_AUTO_UPDATES_FROM_LDAP).packets, ElementsAre()) << "no event";
    // The same extract with a new event reports the three groups again, but neither the top group
    // nor the clone.
    EXPECT_THAT(summaries(import().packets), ElementsAre("52 Main 1", "52 Staff 3", "52 it 3"));
    EXPECT_EQ(tree(database), imported);
}

TEST_F(Import, GoesOnInItsOwnGroupBesideANamesake)
{
    import("INSERT INTO admin.user_clone_group (id, type, name, flags) VALUES "
           "(20, 14, 'LDAP Groups', 0), (21, 14, 'LDAP Groups', 1)");
    // The two namesakes differ in id and flags alone. Main goes below 21, whose flags are 1 like
    // those of a top group the import makes.
    EXPECT_EQ(database.read("SELECT parent_id FROM admin.user_clone_group WHERE name = 'Main'"),
              "21");
}

TEST_F(Import, MarksWhatHasVanishedUntilItReturns)
{
    import();
    // The group had flags 3. With 128 set here and 4 added by the import it has 3 + 128 + 4 = 135.
    // The clone has no name of its own, so the UPDATE misses it and it ends at 3 + 4 = 7.
    EXPECT_THAT(summaries(import("UPDATE admin.ldap_extract SET flags = 4 WHERE id IN (3, 4);"
                                 "UPDATE admin.user_clone_group SET flags = flags | 128 "
                                 "WHERE name = 'it'")
                              .packets),
                ElementsAre("52 Main 1", "52 Staff 3", "52 it 135", "50 it 7"));
    // The import adds 16 to the 4 of a vanished entry, which makes 20. Entry 7 had its 4 from the
    // start and is marked too, though it never became a group.
    EXPECT_EQ(
        database.read("SELECT array_agg(id ORDER BY id) FROM admin.ldap_extract WHERE flags = 20"),
        "{3,4,7}");
    // Just the 4 goes away: 135 becomes 131 and 7 becomes 3. The 128 set by hand survives both
    // imports.
    EXPECT_THAT(
        summaries(import("UPDATE admin.ldap_extract SET flags = 0 WHERE id IN (3, 4)").packets),
        ElementsAre("52 Main 1", "52 Staff 3", "52 it 131", "50 it 3"));
}

TEST_F(Import, FollowsTheDirectoryAndTheAdministrators)
{
    import();
    // A new name, a lost rule, and a group that has been made an ordinary one.
    import("UPDATE admin.ldap_extract SET pretty_name = 'Crew' WHERE id = 2;"
           "UPDATE admin.ldap_server SET display_name = ''; DELETE FROM admin.smart_filter;"
           "UPDATE admin.user_clone_group SET flags = 1 WHERE name = 'it'");
    // The root falls back to its rdn once the server has no display name. Crew gets its deleted
    // rule back, while it, whose flags are now 1, keeps them and gets no rule.
    EXPECT_THAT(tree(database),
                ElementsAre("LDAP Groups 1", "LDAP Groups/a 1", "LDAP Groups/a/Crew 3 rule",
                            "LDAP Groups/a/Crew/>it 3", "LDAP Groups/a/Crew/it 1"));
    // A deleted group comes again with the levels of its parent, and its clone follows.
    const Handled again = import(
        "UPDATE admin.ldap_extract SET pretty_name = 'Team' WHERE id = 2;"
        "INSERT INTO admin.admin_ucg_permissions SELECT 7, ucg_id, 2 FROM admin.ldap_extract "
        "WHERE id = 2; DELETE FROM admin.user_clone_group WHERE name = 'it'");
    // The group is new, so 51, while the clone comes as 50, not as the 30 of a first import.
    EXPECT_THAT(summaries(again.packets), ElementsAre("52 a 1", "52 Team 3", "51 it 3", "50 it 3"));
    EXPECT_EQ(ruleOf(2), directoryGroupDefinition("cn=staff", "Team"));
    // Nobody gave permissions on the new group: the 2 was copied from its parent, entry 2.
    EXPECT_EQ(
        database.read(fillText(
            "SELECT permissions FROM admin.admin_ucg_permissions WHERE ucg_id = %1", itemOf(3))),
        "2");
}

TEST_F(Import, WaitsForTheModelAndForAnotherImport)
{
    database.run(kNewExtract);
    // A second connection, since a session does not block itself with its own locks.
    const auto other = ZT::DatabaseMgr::createConnection("other", false);
    {
        const ZT::DatabaseTransaction update("model update", other);
        // The lock lasts as long as the transaction, so the end of this block frees it for the
        // imports below.
        ASSERT_TRUE(other->advisoryTransactionLock(kModelLock));
        EXPECT_EQ(admin.ask(ZTS_MERGE_AUTO_UPDATES_FROM_LDAP).result, kModelUpdateRunning);
        // A refused import leaves the event in place, so a later request can still carry it out.
        EXPECT_EQ(database.read(kEventCount), "1");
    }
    // Both have seen the event before either goes on.
    ZT::DatabaseTransaction move("a new extract", other);
    // Without a mode this takes the strictest lock, so even reading the extract waits until the
    // commit.
    other->execute("LOCK TABLE admin.ldap_extract");
    // Builds its own request, folder and audit file, so the two threads share none of them.
    const auto ask = [] {
        ZT::AdminRequestData request;
        request.request.set_requesttype(ZTS_MERGE_AUTO_UPDATES_FROM_LDAP);
        const QTemporaryDir folder;
        ZT::AuditFileWriter auditFile(folder.path());
        request.handle(adminRequestKind(request.code()), auditFile);
        return request.reply.result();
    };
    // Without std::launch::async the calls might be put off until get(), and nobody would wait for
    // the lock.
    auto one = std::async(std::launch::async, ask), two = std::async(std::launch::async, ask);
    // Must not become an ASSERT: leaving here would destroy the futures before move, and they
    // would wait for threads that wait for the lock move still holds.
    EXPECT_TRUE(waitFor([&] {
        return database.read("SELECT count(*) FROM pg_stat_activity WHERE wait_event_type = 'Lock' "
                             "AND datname = current_database()") == "2";
    }));
    move.commit();
    EXPECT_EQ(one.get(), kDone);
    EXPECT_EQ(two.get(), kDone);
    // Two imports of one event make the groups once.
    EXPECT_EQ(tree(database), imported);
    admin.ask(ZTS_GET_ALL_USERS_AND_GROUPS); // takes their packets
}

// The whole way with real processes: a console enters a directory server in the preferences, the
// importer extracts it, and the groups reach the feed of a console.
TEST(Directory, ThatAConsoleEntersAppearsInTheTree)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    TestDatabase& database = server.system.database;
    const DirectoryServer slapd(server.system.certificates(),
                                ldif("cn=ann", "inetOrgPerson", {"sn: x"}) +
                                    ldif("cn=it", "group", {"member: cn=ann,$BASE"}) +
                                    ldif("cn=staff", "group", {"member: cn=it,$BASE"}));
    const QString key = server.openSessionWithAllKeys("anna");
    server.logOn(key);
    ChangeFeed feed(server);
    // Opens a new connection for each request, all with the same session key.
    const auto ask = [&](AdminRequestType code, const QList<quint64>& fields = {},
                         const QByteArray& data = {}) {
        return server.connect(key)->ask(code, fields, data).value();
    };
    const DB_LDAPServer entered = slapd.record(2);
    ASSERT_EQ(
        ask(ZTS_ADMIN_SET_PREFERENCES, {},
            bytesOf<Preferences>(fillText(
                "serverName: 's' ldapServer { id: 0 host: '%1' port: %2 baseDN: '%3' "
                "username: '%4' password: '%5' serverType: 2 displayName: 'Main' flags: 1 "
                "extractionInterval: 3600 }",
                entered.host, entered.port, entered.base_dn, entered.username, entered.password)))
            .result(),
        kDone);
    // Takes the packet that the new preferences cause, so that it does not count among the five
    // below.
    feed.packets(1);

    // Fifty consoles stay connected during the import. The answered request proves that each
    // connection is up before the importer starts.
    std::vector<std::unique_ptr<ConsoleClient>> idle;
    for (int i = 0; i < 50; ++i) {
        idle.push_back(server.connect(key));
        ASSERT_EQ(resultOf(idle.back()->ask(ZTS_ADMIN_SERVER_STATUS)), kDone);
    }
    const ImporterProcess importer;
    EXPECT_THAT(summaries(feed.packets(5)),
                testing::UnorderedElementsAre("51 LDAP Groups 1", "51 Main 1", "51 staff 3",
                                              "51 it 3", "30 it 3"));
    idle.clear();
    // Here it lies directly below Main and its membership in staff shows as a clone, unlike in the
    // fixture, where the group itself lies below Staff.
    const QStringList expected{"LDAP Groups 1", "LDAP Groups/Main 1", "LDAP Groups/Main/it 3 rule",
                               "LDAP Groups/Main/staff 3 rule", "LDAP Groups/Main/staff/>it 3"};
    EXPECT_EQ(tree(database), expected);
    EXPECT_EQ(
        messageIn<LDAPExtractResponse>(ask(ZTS_ADMIN_GET_LDAP_EXTRACT_RECORDS).data).extract_size(),
        database.read("SELECT count(*) FROM admin.ldap_extract").toInt());

    // A further extraction, which the console asks for, makes no second copy.
    ASSERT_EQ(ask(ZTS_ADMIN_SCHEDULE_LDAP_EXTRACT, {1}).result(), kDone);
    EXPECT_TRUE(
        server.auditTrail().contains("LDAP extraction scheduled for server 'Main' (ID: 1)"));
    // The packet without a name leaves two spaces in "6  0". There is no 51 or 30, so nothing was
    // made anew.
    EXPECT_THAT(summaries(feed.packets(4)),
                testing::UnorderedElementsAre("6  0", "52 Main 1", "52 staff 3", "52 it 3"));
    EXPECT_EQ(tree(database), expected);
}

// Covers both directions: requests from a console that mark servers for extraction, and events in
// the database that the running server picks up without being asked.
TEST(Directory, ExtractionsAreAskedForAndHeardOf)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    TestDatabase& database = server.system.database;
    const auto console = server.logOn(server.openSessionWithAllKeys("anna"));
    database.run("INSERT INTO admin.ldap_server (id, host) VALUES (1, 'one'), (2, 'two')");
    const QString asked =
        "SELECT array_agg(id ORDER BY id) FROM admin.ldap_server WHERE manual_sync";
    EXPECT_EQ(resultOf(console->ask(ZTS_ADMIN_SCHEDULE_LDAP_EXTRACT, {2})), kDone);
    EXPECT_EQ(database.read(asked), "{2}");
    EXPECT_FALSE(server.auditTrail().contains("for all servers"));
    // An id of 0 means all servers, so server 1 joins server 2, which was marked before.
    EXPECT_EQ(resultOf(console->ask(ZTS_ADMIN_SCHEDULE_LDAP_EXTRACT, {0})), kDone);
    EXPECT_EQ(database.read(asked), "{1,2}");
    EXPECT_TRUE(server.auditTrail().contains("LDAP extraction scheduled for all servers"));

    // Two events of different kinds at once. The server must pass the second on to the companion
    // and use up both.
    database.run(kNewExtract + "INSERT INTO admin.admin_trigger_event "
                               "VALUES ('ldap_extract', 'auth_extracted', 2017)");
    EXPECT_TRUE(waitFor([&] {
        return !server.system.companion->requests("POST */schedule_ldap_extract/").isEmpty();
    }));
    EXPECT_EQ(database.read(kEventCount), "0");
    EXPECT_THAT(tree(database), ElementsAre()) << "no server has flag bit 0";
}

} // namespace
