// What the data layer on filesets does for callers other than the consoles' handlers.
#include "admindb/content/filesets.h"

#include "admindb/content/content_changes.h"
#include "admindb/content/content_removal.h"
#include "admindb/content/content_tree.h"
#include "admindb/content/dependencies.h"
#include "admindb/content/fileset_changes.h"
#include "admindb/content/fileset_tree.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/uploads.h"
#include "filesets/store/work_copies.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "runtime/paths.h"
#include "support/database.h"
#include "support/filesets.h"
#include "support/own_folders.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class Filesets : public testing::Test {
protected:
    // Must stay declared before connection, which is initialised from it and has to be destroyed
    // before it.
    TestDatabase database;
    const ZT::DatabaseConnectionPtr connection = database.connection();
};

} // namespace

TEST_F(Filesets, ReadsCompleteOnesWithThePriorityOfTheColumn)
{
    const quint32 app = makeFileset(database, "App", 99, ItemType::MacOsMdmUpdateFileset);
    const quint32 later = makeRevision(database, app);
    const quint32 partial = makeFileset(database, "Half");
    // The later revision gets priority -3 in the column but 9 in its XML, and the column wins
    // below. Its size doesn't fit into 32 bits. The partial fileset must not be read at all.
    database.run(fillText("UPDATE admin.fileset SET partial_flag = 1 WHERE id = %1;"
                          "UPDATE admin.fileset_revision SET priority = -3, size = 5000000000, "
                          "properties_xml = '<plist><dict><key>priority</key><integer>9</integer>"
                          "<key>color</key><string>red</string></dict></plist>' WHERE id = %2",
                          partial, later));
    const auto all = dbFilesetsGetAllItems(connection);
    ASSERT_EQ(all.size(), 1u);
    const DB_Fileset& fileset = all.at(app);
    EXPECT_EQ(fileset.defaultRevision()->id, app);
    EXPECT_EQ(fileset.revisions.at(1).size, 5000000000);
    EXPECT_EQ(fileset.revisions.at(1).properties.values,
              (QVariantMap{{"priority", -3}, {"color", "red"}}));
    EXPECT_EQ(dbFilesetReturnProperties(connection, 5).values, (QVariantMap{{"priority", 0}}));
    EXPECT_EQ(dbGetMacOSUpdateFilesets(connection), IDSet{app});
}

TEST_F(Filesets, WalksEndAlsoInCycles)
{
    const quint32 top = makeFilesetGroup(database, "top");
    const quint32 inner = makeFilesetGroup(database, "inner", top);
    const quint32 first = makeFileset(database, "first", inner);
    const quint32 second = makeFileset(database, "second", top);
    makeFileset(database, "outside");
    EXPECT_THAT(dbFilesetsBelowGroup(connection, inner), ElementsAre(first));
    EXPECT_THAT(dbFilesetsBelowGroup(connection, kTopFilesetGroup), IsEmpty());

    // In the replica role PostgreSQL fires no ordinary triggers and checks no foreign keys, so
    // loops can be written: top goes into inner, which is itself in top, and folders 300 and 301
    // become each other's parent.
    database.run(fillText("SET session_replication_role = replica;"
                          "UPDATE admin.fileset_clone_group SET parent_id = %1 WHERE id = %2;"
                          "INSERT INTO admin.folder (id, parent_id, name) "
                          "VALUES (300, 301, 'a'), (301, 300, 'b')",
                          inner, top));
    // From inner the walk finds first, goes on to top, finds second there, and has to stop when it
    // meets inner again.
    EXPECT_THAT(dbFilesetsBelowGroup(connection, inner), ElementsAre(first, second));
    EXPECT_EQ(dbFoldersGetTree(connection, {300}).size(), 2u);
    FolderMap above;
    dbFilesGetFoldersRecursive(connection, above, {300});
    EXPECT_EQ(above.size(), 2u);
}

TEST_F(Filesets, ResolvesDependenciesToTheDefaultRevision)
{
    database.run(
        "INSERT INTO admin.fileset (id) VALUES (1), (2), (3), (4);"
        "INSERT INTO admin.fileset_revision (id, fileset_id, is_default) VALUES (1, 1, true), "
        "(2, 2, false), (20, 2, true), (3, 3, true), (30, 3, false), (4, 4, false);"
        "INSERT INTO admin.fileset_dependencies VALUES (1, 2, NULL, 2), (1, 3, 30, 0), (1, 4, 4, "
        "1);"
        "INSERT INTO admin.user_status (user_id, fileset_revision_id, last_status) "
        "VALUES (7, 3, 4), (7, 30, 5), (8, 20, 6)");
    using testing::FieldsAre;
    // The dependency without a revision resolves to 20, the default of fileset 2, while the named
    // 30 stays although 3 is the default there. In the last column 2 reads as true and 0 as false;
    // the row with 1 isn't listed.
    EXPECT_THAT(dbFilesetsGetAllFilesetDependencies(connection).at(1),
                ElementsAre(FieldsAre(1, 3, 30, false), FieldsAre(1, 2, 20, true)));
    // Client 7 has status 4 for revision 3 and 5 for revision 30, and 30 is the one required.
    // Fileset 2 is left out, as its revision 20 was reported by 8 and not by 7.
    const auto reported = dbFilesetsGetFilesetDependenciesWithStatus(connection, 7).at(1);
    ASSERT_EQ(reported.size(), 1u);
    EXPECT_EQ(reported[0].resolvedRevisionId, 30);
    EXPECT_EQ(reported[0].lastStatus, 5) << "that of the revision that is needed";
}

TEST_F(Filesets, LinksAnUpdateToTheRecordOfItsPlatform)
{
    // For the iOS type the name decides, with iPadOS counted as iOS. For ordinary filesets the
    // requirements decide, provided that platformCheck is among them: windows gives 1, linux gives
    // Linux, and both together give 0, as does a missing check.
    const struct {
        int type;
        QString name;
        QStringList requirements;
        QString platform;
    } cases[] = {
        {ItemType::IosUpdateFileset, "iPadOS 18", {}, "iOS"},
        {ItemType::IosUpdateFileset, "Apple TVOS 12", {}, "Apple TVOS"},
        {ItemType::IosUpdateFileset, "tvOS 18", {}, "tvOS"},
        {ItemType::IosUpdateFileset, "visionOS 2", {}, "visionOS"},
        {ItemType::MacOsMdmUpdateFileset, "by MDM", {}, "macOS"},
        {ItemType::Fileset, "KB1", {"platformCheck", "windows"}, "1"},
        {ItemType::Fileset, "libc", {"platformCheck", "linux"}, "Linux"},
        {ItemType::Fileset, "both", {"platformCheck", "linux", "windows"}, "0"},
        {ItemType::Fileset, "unchecked", {"windows"}, "0"},
    };
    for (const auto& c : cases) {
        const quint32 id = makeFileset(database, c.name, 99, c.type);
        // These eight records differ in nothing but their platform, so the link shows which
        // platform was chosen. The name keeps the cases apart.
        database.run(fillText("INSERT INTO public.generic_update (name, update_id, version, "
                              "platform) SELECT '%1', 'U', '1.0', unnest(ARRAY['0', '1', 'iOS', "
                              "'macOS', 'tvOS', 'Apple TVOS', 'visionOS', 'Linux'])",
                              c.name));
        PropertyMap properties{{{"patchInstallerName", c.name},
                                {"softwareUpdateID", "U"},
                                {"softwareUpdateVersion", "1.0"},
                                {"requirements", c.requirements}}};
        WorkCopies copies;
        dbFilesetSetProperties(connection, id, properties, copies);
        EXPECT_EQ(database.read(fillText("SELECT platform FROM public.generic_update u JOIN "
                                         "admin.fileset f ON generic_update_id = u.id "
                                         "WHERE f.id = %1 AND u.name = f.name",
                                         id)),
                  c.platform);
    }
}

TEST_F(Filesets, RepairsTwinFoldersWithoutLosingAFile)
{
    const quint32 one = makeFileset(database, "one");
    const quint32 other = makeFileset(database, "other");
    database.run(fillText(
        "INSERT INTO admin.folder (id, parent_id, name) VALUES (300, 99, 'A'), (301, 99, 'A'), "
        "(310, 300, 'both'), (311, 301, 'both'), (321, 301, 'only');"
        "INSERT INTO admin.file (parent_id, name, fileset_revision_id) VALUES (300, 'x', %1), "
        "(301, 'x', %1), (311, 'y', %2), (321, 'z', %2)",
        one, other));
    // 311 is a child of 301, so a merge would put the folder into its own subtree. The call must
    // leave all five folders alone.
    dbFoldersMergeFolder(connection, 301, 311); // below itself
    EXPECT_EQ(allFolders(database).size(), 5);
    // Five folders become three: the two named A are united, then the two named both, and only
    // comes along. Revision one keeps two files at A/x, since an equal path is no reason to drop
    // one.
    dbFoldersMergeFolder(connection, 301, 300);
    EXPECT_THAT(allFolders(database), ElementsAre("A", "A/both", "A/only"));
    EXPECT_THAT(filesOf(database, one), ElementsAre("A/x", "A/x"));
    EXPECT_THAT(filesOf(database, other), ElementsAre("A/both/y", "A/only/z"));
}

TEST_F(Filesets, PurgesLevelsOfWhatIsGone)
{
    const quint32 group = makeFilesetGroup(database, "group");
    const quint32 fileset = makeFileset(database, "fileset");
    // The permission value marks the row. Those with 1 and 2 have an existing user and object and
    // must stay; the two with 3 name object 5 and user 2, which don't exist.
    database.run(fillText("INSERT INTO public.ztauth_user (id, username) VALUES (1, 'anna');"
                          "INSERT INTO admin.admin_fileset_permissions "
                          "VALUES (1, %1, 1), (1, %2, 2), (1, 5, 3), (2, %1, 3)",
                          group, fileset));
    dbObjectsPurgeAdminPermissions(connection);
    EXPECT_EQ(database.read("SELECT string_agg(permissions::text, ' ' ORDER BY permissions) "
                            "FROM admin.admin_fileset_permissions"),
              "1 2");
}

TEST_F(Filesets, AFailedDeleteLeavesTheTransactionWhole)
{
    const quint32 group = makeFilesetGroup(database, "group");
    // After an error PostgreSQL refuses further statements in a transaction until a rollback. The
    // delete from a missing table must therefore contain its own error, or the valid delete and
    // the commit would be lost with it.
    ZT::DatabaseTransaction transaction("test", connection);
    EXPECT_FALSE(dbDeleteRowById(connection, "no_such_table", 1, "id"));
    EXPECT_FALSE(dbDeleteRowById(connection, "fileset_clone_group", 1, "id"));
    EXPECT_TRUE(dbDeleteRowById(connection, "fileset_clone_group", group, "id"));
    transaction.commit();
    EXPECT_EQ(database.read("SELECT count(*) FROM admin.fileset_clone_group"), "0");
}

TEST_F(Filesets, AnEscapedPatternMatchesItsOwnText)
{
    const auto matches = [&](const QString& text, const QString& wanted) {
        ZT::DatabaseQuery query(connection, "SELECT ?::text LIKE ?");
        query.bindValues(text, escapeLikePattern(wanted));
        return query.scalarBool();
    };
    // The text ends in a backslash, which PostgreSQL rejects at the end of a LIKE pattern unless
    // it is escaped.
    EXPECT_TRUE(matches(R"(it's 5% \)", R"(it's 5% \)"));
    EXPECT_FALSE(matches("500", "5%"));
}

TEST(AccessControlLists, AreReadAsFarAsTheirBytesGo)
{
    QByteArray bytes = someAcl("bert");
    EXPECT_EQ(aclToByteArray(fileAttributesFromBytes(bytes)), bytes);
    EXPECT_EQ(bytes.first(20).toHex(), "0000000400000004000000010000000100000004");
    EXPECT_TRUE(fileAttributesFromBytes(bytes.chopped(1)).entries.isEmpty());
    // Bytes 8 to 11 change from 1 to ffffffff while the data still holds one entry. The reader has
    // to stop where the bytes end, whatever this number says.
    bytes.replace(8, 4, "\xff\xff\xff\xff");
    EXPECT_EQ(fileAttributesFromBytes(bytes).entries.size(), 1);
    EXPECT_TRUE(fileAttributesFromBytes({}).isEmpty());
}

TEST(Uploads, NeedRoomForTheirRestAndTheReserve)
{
    // The rest is 100 - 40 = 60 and the reserve 100, so 160 is just enough and 159 is not.
    EXPECT_TRUE(hasSpaceForUpload(160, 100, 40, 100));
    EXPECT_FALSE(hasSpaceForUpload(159, 100, 40, 100));
    // With 500 present of 100 the rest counts as 0, not as -400. The reserve is still needed, and
    // 99 falls short of it.
    EXPECT_FALSE(hasSpaceForUpload(99, 100, 500, 100));
}

TEST(WorkFolder, KeepsOnlyWhatTheDatabaseTellsOfWhileTheStoreStays)
{
    if (!inOwnFolders())
        return;
    ASSERT_TRUE(initServerPaths(defaultServerBasePath()));
    const QString data = serverPaths().dataFolder;
    TestDatabase database;
    // 3421780262 is 0xCBF43926, the CRC-32 of the nine digits written below. So 123 has the right
    // size but a wrong sum, 124 fits, 125 expects 4 bytes instead of 9, and 126 has no row.
    database.run(
        "INSERT INTO admin.file (id, parent_id, name, data_fork_size, crc_data_fork, "
        "resource_fork_size) VALUES (123, 0, '', 9, 1, 0), (124, 0, '', 9, 3421780262, 9), "
        "(125, 0, '', 4, 0, 4)");
    for (const char* name : {"ZT123D", "ZT124D", "ZT124R", "ZT125D", "ZT126D", "ZT1234R.5678"})
        writeFork(adminWorkFolderPath(data) + '/' + name, "123456789");
    writeFork(filesetRevisionZtdPath(data, 123, 'D'), "123456789");
    EXPECT_EQ(filesetRevisionZtdCrc(123, 'D'), 0xCBF43926u);
    // Just the name with a suffix goes here; the others stay even where they don't match the
    // database.
    removeLostUploads(database.connection());
    EXPECT_THAT(workFolderNames(), ElementsAre("ZT123D", "ZT124D", "ZT124R", "ZT125D", "ZT126D"));
    ZT::DatabaseTransaction transaction("test", database.connection());
    // Now the forks are held against their rows: 123 goes for its sum, 125 for its size, 126 for
    // want of a row. The fork of 123 in the store stays, although its sum doesn't match the row
    // either.
    removeUndoneUploads(database.connection());
    EXPECT_THAT(workFolderNames(), ElementsAre("ZT124D", "ZT124R"));
    EXPECT_EQ(filesetRevisionZtdCrc(123, 'D'), 0xCBF43926u);
}
