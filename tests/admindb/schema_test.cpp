/*
 * Tests the rules that the database keeps by itself, through triggers and functions, with SQL as
 * the only way in and out. The fixture's helpers render sizes, paths and events as short strings,
 * so that one comparison covers a whole state. Each test has a database of its own and can
 * therefore use fixed ids; within a test the steps build on each other.
 */
#include "support/database.h"

#include <QProcess>

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

class Schema : public testing::Test {
protected:
    QString sizeOf(int revision)
    {
        return database.read(QString("SELECT count || ' files, ' || size || ' bytes' "
                                     "FROM admin.fileset_revision WHERE id = %1")
                                 .arg(revision));
    }
    // The path lists the ids from the outermost group down to the row itself, separated by dots.
    QString path(int id, const char* table = "user_clone_group")
    {
        return database.read(
            QString("SELECT path::text FROM admin.%1 WHERE id = %2").arg(table).arg(id));
    }
    QString events()
    {
        return database.read(
            "SELECT string_agg(concat_ws(' ', table_name, change_type, primary_key), "
            "', ' ORDER BY table_name, primary_key) FROM admin.admin_trigger_event");
    }

    TestDatabase database;
};

} // namespace

TEST_F(Schema, KeepsTheSizeOfRevisions)
{
    database.run(
        "INSERT INTO admin.fileset (id) VALUES (1);"
        "INSERT INTO admin.fileset_revision (id, fileset_id) VALUES (1, 1), (2, 1);"
        "INSERT INTO admin.file (id, parent_id, name, fileset_revision_id, data_fork_size, "
        "resource_fork_size) VALUES (11, 99, 'a', 1, 10, 1), (12, 99, 'b', 1, 5, 0), "
        "(13, 99, 'c', 2, 7, 0)");
    EXPECT_EQ(sizeOf(1), "2 files, 16 bytes");
    EXPECT_EQ(sizeOf(2), "1 files, 7 bytes");

    // File 11 now counts 100 + 1 = 101 bytes. File 12 takes its 5 bytes along, so both revisions
    // have to be adjusted: the second has 7 + 5 = 12.
    database.run("UPDATE admin.file SET data_fork_size = 100 WHERE id = 11;"
                 "UPDATE admin.file SET fileset_revision_id = 2 WHERE id = 12");
    EXPECT_EQ(sizeOf(1), "1 files, 101 bytes");
    EXPECT_EQ(sizeOf(2), "2 files, 12 bytes");

    database.run("DELETE FROM admin.file WHERE id = 13");
    EXPECT_EQ(sizeOf(2), "1 files, 5 bytes");
    // With a revision go its files, and the publisher learns which ones.
    database.run("DELETE FROM admin.fileset_revision WHERE id = 2");
    EXPECT_EQ(database.read("SELECT string_agg(id::text, ',') FROM admin.file"), "11");
    // 13 was deleted directly and 12 went with its revision; both ways have to be recorded.
    EXPECT_EQ(database.read("SELECT string_agg(file_id::text, ',' ORDER BY file_id) "
                            "FROM admin.file_id_delete_cache"),
              "12,13");
}

TEST_F(Schema, MovesWholeSubtreesOfClients)
{
    database.run("INSERT INTO admin.user_clone_group (id, type, parent_id) VALUES "
                 "(1, 14, NULL), (2, 14, 1), (3, 13, 2), (4, 14, NULL), (5, 13, 77)");
    EXPECT_EQ(path(3), "1.2.3");
    EXPECT_EQ(path(5), "5") << "a missing parent is no error";
    // The row of client 3 isn't touched, yet its path has to follow the group above it.
    database.run("UPDATE admin.user_clone_group SET parent_id = 4 WHERE id = 2");
    EXPECT_EQ(path(3), "4.2.3");
    // 2 already lies below 4, so this would close a loop.
    EXPECT_THROW(database.run("UPDATE admin.user_clone_group SET parent_id = 2 WHERE id = 4"),
                 std::runtime_error);
}

// Also after a time when the table was small enough to be read whole.
TEST_F(Schema, FindsTheGroupsOfNewClientsByTheirIds)
{
    // ANALYZE records a table of one row, for which PostgreSQL would rather scan than use an
    // index. The hundred inserts that follow must still cause fewer than five scans. The view
    // counts within the current transaction, so the statements have to be sent together.
    EXPECT_EQ(database.read("INSERT INTO admin.user_clone_group (id, type) VALUES (1, 14);"
                            "ANALYZE admin.user_clone_group;"
                            "INSERT INTO admin.user_clone_group (type, parent_id) "
                            "SELECT 13, 1 FROM generate_series(1, 100);"
                            "SELECT seq_scan < 5 FROM pg_stat_xact_user_tables "
                            "WHERE relid = 'admin.user_clone_group'::regclass"),
              "t");
}

TEST_F(Schema, MovesFilesetsWithTheirGroup)
{
    database.run(
        "INSERT INTO admin.fileset_clone_group (id, parent_id) VALUES (1, 99), (2, 1), (3, 99);"
        "INSERT INTO admin.fileset (id, parent_id) VALUES (4, 2)");
    EXPECT_EQ(path(4, "fileset"), "99.1.2.4");
    database.run("UPDATE admin.fileset_clone_group SET parent_id = 3 WHERE id = 1");
    EXPECT_EQ(path(4, "fileset"), "99.3.1.2.4");
    EXPECT_EQ(path(2, "fileset_clone_group"), "99.3.1.2");
}

// A revert puts the rows back, and nobody promises in which order.
TEST_F(Schema, TakesContentsIntoGroupsThatComeAfterThem)
{
    // Client 4 arrives before group 3, that before 2, and that before 1. Each late group has to be
    // put into the paths of what already lies below it, through several levels.
    database.run("INSERT INTO admin.user_clone_group (id, type, parent_id) VALUES "
                 "(4, 13, 3), (3, 14, 2), (5, 13, 3), (2, 14, 1), (1, 14, NULL);"
                 "INSERT INTO admin.fileset (id, parent_id) VALUES (14, 13);"
                 "INSERT INTO admin.fileset_clone_group (id, parent_id) VALUES (13, 12);"
                 "INSERT INTO admin.fileset_clone_group (id, parent_id) VALUES (12, 99)");
    EXPECT_EQ(path(4), "1.2.3.4");
    EXPECT_EQ(path(5), "1.2.3.5");
    EXPECT_EQ(path(14, "fileset"), "99.12.13.14");
    EXPECT_EQ(path(13, "fileset_clone_group"), "99.12.13");

    // Groups that were moved into each other at the same moment keep nothing from coming back.
    database.run("INSERT INTO admin.user_clone_group (id, type, parent_id) VALUES "
                 "(21, 14, 22), (22, 14, 23), (23, 14, 21), (24, 13, 22);"
                 "INSERT INTO admin.fileset_clone_group (id, parent_id) VALUES (21, 22), (22, 21)");
    // Where the loop is cut is left open; what counts is that the insert succeeds and 24 still
    // follows its own group 22.
    EXPECT_TRUE(path(24).endsWith("22.24")) << path(24).toStdString();
}

TEST_F(Schema, NeverDrawsAnIdThatWasGivenExplicitly)
{
    const auto nextAfter = [&](const char* ids) {
        database.run(
            QString(
                "INSERT INTO admin.user_clone_group (id, type) SELECT unnest('%1'::bigint[]), 24")
                .arg(ids));
        return database.read("INSERT INTO admin.user_clone_group (type) VALUES (24) RETURNING id");
    };
    EXPECT_EQ(nextAfter("{1000}"), "1001") << "the first that the sequence would have given";
    // The highest of the given ids counts, not the last one.
    EXPECT_EQ(nextAfter("{1500, 1200}"), "1501");
}

TEST_F(Schema, RaisesEventsForTheAdminServer)
{
    database.run("INSERT INTO admin.user_clone_group (id, type, name) "
                 "VALUES (1, 13, 'a'), (2, 15, 'b'), (3, 38, 'c'), (4, 14, NULL)");
    EXPECT_EQ(events(), "user_clone_group update 1, user_clone_group update 3");
    database.run("DELETE FROM admin.admin_trigger_event;"
                 "UPDATE admin.user_clone_group SET flags = 1");
    EXPECT_EQ(events(), "");
    // Types 13 and 38 get events for their names, type 15 gets none. Enrolment turns the waiting
    // update of 3 into an insert, and the second renaming must neither add another event nor turn
    // it back.
    database.run("UPDATE admin.user_clone_group SET name = name || 'x';"
                 "INSERT INTO admin.smart_filter (id, ucg_id) VALUES (7, 1);"
                 "INSERT INTO admin.auto_enrolled_device (ucg_id) VALUES (3);"
                 "UPDATE admin.user_clone_group SET name = name || 'y'");
    EXPECT_EQ(events(),
              "smart_filter update 7, user_clone_group update 1, user_clone_group insert 3");
}

TEST_F(Schema, RaisesTheExtractionSequenceButNeverLowersIt)
{
    const auto nextAfterEntry = [&](int id) {
        database.run(QString("INSERT INTO admin.ldap_extract_tmp (id, server_id, type) "
                             "VALUES (%1, 1, 1);"
                             "SELECT admin.reset_ldap_extract_tmp_number_fountain()")
                         .arg(id));
        return database.read("SELECT nextval('admin.ldap_extract_tmp_id_seq')");
    };
    EXPECT_EQ(nextAfterEntry(1), "2");
    EXPECT_EQ(nextAfterEntry(5), "6");
    // Reading the sequence also advances it. The highest entry is still 5, and a plain reset to it
    // would give 6 a second time; the sequence goes on to 7 instead.
    EXPECT_EQ(nextAfterEntry(3), "7");
}

TEST_F(Schema, TakesTheExtractionOverWithAllItsColumns)
{
    // SELECT * copies by position, so both tables need the same columns in the same order. The
    // second row is written directly, and apart from the id it must equal the copied one, defaults
    // included.
    database.run(
        "INSERT INTO admin.ldap_extract_tmp (server_id, type, dn) VALUES (1, 5, 'dc=a');"
        "INSERT INTO admin.ldap_extract SELECT * FROM admin.ldap_extract_tmp;"
        "INSERT INTO admin.ldap_extract (id, server_id, type, dn) VALUES (2, 1, 5, 'dc=a')");
    EXPECT_EQ(database.read("SELECT count(DISTINCT to_jsonb(e) - 'id') FROM admin.ldap_extract e"),
              "1");
}

// A restore looks names up in pg_catalog alone.
TEST_F(Schema, ComesBackFromABackup)
{
    database.run("INSERT INTO admin.user_clone_group (id, type, name) VALUES (1, 14, 'group');"
                 "INSERT INTO admin.user_clone_group (id, type, name, parent_id) "
                 "VALUES (2, 13, 'client', 1);"
                 "INSERT INTO admin.fileset (id, name) VALUES (1, 'fileset')");
    QProcess restore;
    restore.setProcessChannelMode(QProcess::MergedChannels);
    // The name after \"-\" arrives as $1. With pipefail a failing pg_dump fails the script too,
    // and the trap drops the copy in either case. The sed removes the \\restrict lines, whose key
    // changes with each dump and would make the comparison fail. The exit code of diff is the
    // result.
    restore.start("bash", {"-c", R"(
        set -eo pipefail
        export PGPORT=9432 PGUSER=postgres
        dump() { pg_dump --data-only "$1" | sed '/^.\(un\)\?restrict /d'; }
        createdb -T template0 "$1_restored"
        trap 'dropdb "$1_restored"' EXIT
        pg_dump "$1" | psql -qX1 -v ON_ERROR_STOP=1 "$1_restored" >/dev/null
        diff <(dump "$1") <(dump "$1_restored"))",
                           "-", database.name()});
    EXPECT_TRUE(restore.waitForFinished(120'000) && restore.exitCode() == 0)
        << restore.readAll().constData();
}
