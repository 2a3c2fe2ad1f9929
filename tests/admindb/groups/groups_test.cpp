/*
 * Runs the data layer for smart filters, client identities, trigger events and the directory
 * extract against a real PostgreSQL database. The tests seed rows with plain SQL, call the
 * functions through the fixture's connection, and check the result with SQL or by reading it back.
 * Where the outcome depends on what is committed, transactions are opened explicitly, in one test
 * on a second connection beside the fixture's.
 */
#include "admindb/directories/directory_extract.h"
#include "admindb/groups/identities.h"
#include "admindb/groups/smart_filter.h"
#include "admindb/groups/trigger_events.h"
#include "proto/messages.h"
#include "runtime/db/transaction.h"
#include "support/database.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QRandomGenerator>

#include <gmock/gmock.h>

namespace {

class Groups : public testing::Test {
protected:
    TestDatabase database;
    const ZT::DatabaseConnectionPtr connection = database.connection();
};

} // namespace

TEST_F(Groups, AFilterIsWrittenForItsGroup)
{
    database.run("INSERT INTO admin.user_clone_group (id, type) VALUES (7, 14)");
    DB_SmartFilter filter;
    ASSERT_EQ(filter.getFilterByUcgID(connection, 7), -1);
    // No group 8 exists, and a filter can't be stored without its group.
    filter.ucg_id = 8;
    EXPECT_THROW(filter.upsert(connection), ZT::DatabaseTextException);
    filter.ucg_id = 7;
    filter.upsert(connection);
    // Set behind the object's back: the second upsert must leave this column as it is, although
    // the object was filled before.
    database.run("UPDATE admin.smart_filter SET fast_evaluation = true");
    // The length is given because the data begins with a zero byte, at which a plain string would
    // end.
    filter.filter_data = QByteArray("\0\xff", 2);
    filter.upsert(connection);

    DB_SmartFilter read;
    ASSERT_EQ(read.getFilterByUcgID(connection, 7), 0);
    EXPECT_EQ(read.id, filter.id);
    EXPECT_EQ(read.filter_data, filter.filter_data);
    EXPECT_TRUE(read.fast_evaluation);

    // An object made with true doesn't see the filter just stored, neither to read nor to delete
    // it, so one row is left afterwards.
    DB_SmartFilter copy(true);
    EXPECT_EQ(copy.getFilterByUcgID(connection, 7), -1);
    EXPECT_EQ(copy.deleteFromDBByFilterID(connection, read.id), -1);
    EXPECT_EQ(DB_SmartFilter::getAll(connection, false).size(), 1u);
    EXPECT_EQ(read.deleteFromDB(connection), 0);
    EXPECT_TRUE(DB_SmartFilter::getAll(connection, false).empty());
}

TEST_F(Groups, IdentitiesAreAddedAndChangedButNeverRemoved)
{
    database.run("INSERT INTO admin.user_identity (ucg_id, short_name, domain_name, last_updated) "
                 "VALUES (1, 'alice', 'OLD', 5), (1, 'carol', 'CORP', 5), (1, 'dan', NULL, 5)");
    // PostgreSQL limits the size of an index entry but compresses long values first. Random
    // characters keep the name too long even then; a repeated letter might fit.
    QString tooLong; // for the table's key
    while (tooLong.size() < 20'000)
        tooLong += QString::number(QRandomGenerator::global()->generate64(), 36);
    const auto store = [&](const std::map<ucgid_t, DB_UserIdentity::List>& reported) {
        ZT::DatabaseTransaction transaction("test", connection);
        DB_UserIdentity::storeIdentities(connection, reported);
        transaction.commit();
        return database
            .read("SELECT string_agg(concat_ws(' ', ucg_id, short_name, domain_name, "
                  "CASE WHEN last_updated > 5 THEN 'new' END), ', ' "
                  "ORDER BY ucg_id, short_name COLLATE \"C\") FROM admin.user_identity")
            .toStdString();
    };
    // Names differ by case, so Alice is added beside alice, whose domain changes. The unreported
    // carol stays, and dan isn't touched, since an empty domain equals the stored NULL. Of the two
    // bobs the first counts.
    const std::string first = "1 Alice X new, 1 alice CORP new, 1 carol CORP, 1 dan";
    EXPECT_EQ(store({{1, {{"alice", "CORP"}, {"Alice", "X"}, {"dan", ""}}},
                     {2, {{"bob", "A"}, {"bob", "B"}}}}),
              first + ", 2 bob A new");
    EXPECT_EQ(
        store({{1, {{tooLong, ""}, {"eve", "E"}}}, {3, {{tooLong, ""}}}, {4, {{"fay", "F"}}}}),
        first + ", 1 eve E new, 2 bob A new, 4 fay F new");
}

TEST_F(Groups, OneClientCannotFillTheTableOfIdentities)
{
    // Names from 2 up to the limit leave room for exactly one more: last gets it and more is
    // refused. The existing 2 can still change, and another client has its own limit.
    database.run(QString("INSERT INTO admin.user_identity (ucg_id, short_name, last_updated) "
                         "SELECT 1, n, 5 FROM generate_series(2, %1) n")
                     .arg(DB_UserIdentity::kMostOfOneClient));
    DB_UserIdentity::storeIdentities(
        connection, {{1, {{"last", "A"}, {"more", "A"}, {"2", "A"}}}, {2, {{"other", "A"}}}});
    EXPECT_EQ(database.read("SELECT string_agg(short_name, ' ' ORDER BY short_name) "
                            "FROM admin.user_identity WHERE domain_name = 'A'"),
              "2 last other");
}

TEST_F(Groups, AnEventStaysWhileItsChangeIsNotCommitted)
{
    database.run("INSERT INTO admin.user_clone_group (id, type) VALUES (1, 13), (2, 13), (3, 24);"
                 "INSERT INTO admin.auto_enrolled_device VALUES (2), (3);"
                 "SELECT admin.atomic_upsert_admin_trigger_event_ldap_extract_insert()");
    const auto other = ZT::DatabaseMgr::createConnection("other", false);
    ZT::DatabaseTransaction renaming("renaming", other);
    // The open transaction has changed client 3 and its event, so the first take must return 2
    // without waiting, and leave 3 for after the commit.
    other->execute("UPDATE admin.user_clone_group SET name = 'new' WHERE id = 3");

    EXPECT_THAT(dbTakeTriggerEvents(connection), testing::ElementsAre(2));
    renaming.commit();
    EXPECT_TRUE(dbTriggerEventsExist(connection));
    EXPECT_THAT(dbTakeTriggerEvents(connection), testing::ElementsAre(3));
    EXPECT_FALSE(dbTriggerEventsExist(connection));

    EXPECT_TRUE(dbLdapExtractInsertEventExists(connection));
    EXPECT_FALSE(wasLDAPAuthServerExtracted(connection));
    // The first flag is the one for the insert event: with just the second set, the event remains.
    dbDeleteLdapExtractTriggerEvents(connection, false, true);
    EXPECT_TRUE(dbLdapExtractInsertEventExists(connection));
    dbDeleteLdapExtractTriggerEvents(connection, true, false);
    EXPECT_FALSE(dbAnyTriggerEventExists(connection));
}

TEST_F(Groups, ConsolesGetTheWholeExtract)
{
    database.run("INSERT INTO admin.ldap_extract (id, server_id, parent_id, original_id, dn, rdn, "
                 "uid_part, pretty_name, type, flags, last_modified_date) "
                 "VALUES (1, 2, 3, 4, 'cn=a,dc=b', 'a', 'u', 'A', 4, 20, 3000000000)");
    gpb_server::LDAPExtractResponse response;
    ASSERT_TRUE(readProtobufFromByteArray(response, DB_LDAPExtract::getAll(connection)));
    EXPECT_EQ(response.ShortDebugString(),
              "extract { id: 1 serverID: 2 parentID: 3 originalID: 4 dn: \"cn=a,dc=b\" rdn: \"a\" "
              "prettyName: \"A\" type: LDAPTypeClone flags: 20 lastModifiedDate: 3000000000 "
              "uidPart: \"u\" }");
}
