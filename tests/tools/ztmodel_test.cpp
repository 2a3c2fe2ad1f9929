/*
 * Runs updateModel() on a database and a data folder of the test's own and checks what it leaves
 * there. Each test fills the admin tables by SQL or by helpers, runs the update and reads the
 * outcome back: files and containers from disk, tables as joined text, and manifests from the
 * response stored under a key in the database. Model holds the database and the paths that these
 * steps share.
 */
#include "admindb/settings/name_value_pair.h"
#include "filesets/formats/manifest_blob.h"
#include "filesets/store/container_reader.h"
#include "filesets/store/fileset_paths.h"
#include "runtime/host/files.h"
#include "runtime/paths.h"
#include "support/own_folders.h"
#include "support/published_content.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

namespace {

struct Model {
    Model() { EXPECT_TRUE(initServerPaths(defaultServerBasePath())); }

    // Each manifest in a line: its entries as revision@distance, or the id that it duplicates.
    QMap<quint64, QString> manifests()
    {
        // Fills `stored` as a side effect. A test that looks at `stored` directly has to call
        // manifests() first.
        DB_NameValuePair pair;
        EXPECT_TRUE(pair.getFromDB(database.connection(), userManifestResponseCacheKey()));
        EXPECT_TRUE(pair.parseValueInto(stored));
        QMap<quint64, QString> lines;
        for (const auto& manifest : stored.manifests()) {
            QStringList words;
            // Revision 1005 reached over two levels becomes "1005@2".
            for (const auto& it : manifest.filesets())
                words << fillText("%1@%2", it.revision_id(), it.distance_to_target());
            for (const auto& it : manifest.imagingfilesets())
                words << fillText("image %1", it.revision_id());
            for (const auto& it : manifest.restrictions())
                words << fillText("%1 of %2@%3", it.bundle_id(), it.fileset_revision_id(),
                                  it.distance_to_target());
            lines[manifest.user_id()] = words.join(", ");
        }
        // A client whose manifest equals another's has no manifest of its own, just a reference
        // such as "C as 3001".
        for (const auto& it : stored.duplicatemanifests())
            lines[it.user_id()] = fillText("%1 as %2", it.client_name(), it.duplicated_user_id());
        return lines;
    }

    QString list(const QString& column, const QString& from)
    {
        // Sorted by the text itself, so that expectations don't depend on the order of the rows.
        return database.read(
            fillText("SELECT string_agg(%1, ', ' ORDER BY %1) FROM %2", column, from));
    }

    TestDatabase database;
    // A reference, because it is bound before the constructor's body calls initServerPaths(); a
    // copy would keep what the folder was before that.
    const QString& data = serverPaths().dataFolder;
    gpb_client::UserManifestResponse stored;
};

TEST(ModelUpdate, PublishesContentAndRemovesWhatWasDeleted)
{
    if (!inOwnFolders())
        return;
    Model model;
    TestDatabase& database = model.database;
    EXPECT_EQ(updateModel(), 1);
    EXPECT_TRUE(QFileInfo(filesetsFolderPath(model.data)).isDir());

    const quint32 app = makeFileset(database, "App");
    const quint32 other = makeFileset(database, "Other");
    const quint32 file = uploadFile(database, app, "123456789");
    uploadFork(database, file, "resource", 'R');
    // The suffix marks a work copy that isn't complete. Updates have to leave it alone: its name
    // is what remains in the work folder here and after the later runs.
    writeFork(workCopyPath(file, 'D') + ".77", "an upload that goes on");
    const auto versions = [&] {
        return model.list("version || '/' || modified_flag", "admin.fileset_revision");
    };
    EXPECT_EQ(updateModel(), 2);
    // Version 1 and no longer modified, for both filesets: an empty one is published too.
    EXPECT_EQ(versions(), "1/0, 1/0");
    EXPECT_EQ(readFileContents(filesetRevisionZtdPath(model.data, file, 'R')), "resource");
    // The CRC-32 of the nine characters "123456789", whose count is the fork size expected below.
    EXPECT_EQ(getCRCFromCRCFileForFileID(file, 'D', model.data), 0xCBF43926);
    EXPECT_EQ(workFolderNames(), QStringList{fillText("ZT%1D.77", file)});
    FilesetContainerDescriptor container{app, filesetsZtFolderPath(model.data, app)};
    EXPECT_EQ(readFilesetContainerFiles(container).entries.at(0).dataForkSize, 9u);
    // The container has a checksum file like a fork's, under the fileset's id and the letter F.
    EXPECT_EQ(getCRCFromCRCFileForFileID(app, 'F', model.data), crc32OfFile(container.path));

    // Nothing has changed since the last run, so no version may rise.
    updateModel();
    EXPECT_EQ(versions(), "1/0, 1/0");

    // A run that fails after it has moved files keeps the work copies for the next one.
    // The container that it has made for a revision without one doesn't count.
    uploadFork(database, file, "changed");
    FilesetContainerDescriptor lost{other, filesetsZtFolderPath(model.data, other)};
    ASSERT_TRUE(QFile::remove(lost.path));
    // Without this table the update throws. The name is given back before the next run.
    database.run("ALTER TABLE admin.smart_filter_copy RENAME TO away");
    EXPECT_THROW(updateModel(), std::runtime_error);
    database.run("ALTER TABLE admin.away RENAME TO smart_filter_copy");
    // This is the fourth run that goes through, the one that threw not included.
    EXPECT_EQ(updateModel(), 4);
    // App rises for its changed file, Other for its lost container. Both reach 2 and not 3, so the
    // failed run has used up no version.
    EXPECT_EQ(versions(), "2/0, 2/0");
    EXPECT_EQ(readFilesetContainerFiles(lost).version, 2u);
    EXPECT_EQ(readFilesetContainerFiles(container).version, 2u);
    EXPECT_EQ(readFileContents(filesetRevisionZtdPath(model.data, file, 'D')), "changed");
    EXPECT_EQ(workFolderNames().size(), 1);

    database.run(fillText("DELETE FROM admin.fileset WHERE id = %1", app));
    updateModel();
    // The two files of Other are left; those of App have gone, and the folder of its fork is
    // empty.
    EXPECT_EQ(QDir(filesetsFolderPath(model.data)).entryList(QDir::Files).join(' '),
              fillText("ZT%1C ZT%1F", other));
    EXPECT_TRUE(QFileInfo(filesetRevisionZtdPath(model.data, file, 'D')).dir().isEmpty());
    EXPECT_EQ(database.read("SELECT count(*) FROM admin.file_id_delete_cache"), "0");
}

TEST(ModelUpdate, PublishesClientsRulesAndSettings)
{
    if (!inOwnFolders())
        return;
    Model model;
    // Most tables get a row that has to stay beside one whose group doesn't exist: 1009, 1008 and
    // 1007 are in no row of user_clone_group. Names and filters also differ between the edited and
    // the published side, to show which one wins.
    model.database.run(R"(
        INSERT INTO admin.user_clone_group (id, type, name, state)
            VALUES (1001, 13, 'LAB', 2), (1002, 24, 'Phone', 0), (1003, 14, 'Smart', 0);
        INSERT INTO admin.user (ucg_id, name) VALUES (1001, 'Lab'), (1009, 'Gone'), (NULL, 'New');
        INSERT INTO admin.mobile_client_info VALUES (1002, 'UDID');
        INSERT INTO admin.mobile_user (ucg_id, type) VALUES (1008, 24);
        INSERT INTO admin.smart_filter VALUES (1, 1003, 'new', true);
        INSERT INTO admin.smart_filter_copy VALUES (1, 1003, 'old', false), (2, 1007, '', false);
        INSERT INTO admin.smart_group_membership VALUES (1, 1003, 1001), (2, 1007, 1001);
        INSERT INTO admin.preferences (id, auto_add_new_clients) VALUES (1, 1003);
        INSERT INTO public.ios_preferences VALUES ('auto_conflict_resolution_type', '2'),
            ('committed_auto_add_new_mobile_clients', '5'))");
    updateModel();
    // concat_ws() skips NULL, so New, which has no prior name, shows three parts. Lab takes the
    // name LAB from its group and keeps the old one as prior name. Gone is removed.
    EXPECT_EQ(model.list("concat_ws('/', name, prior_name, new_user_flag, state)", "admin.user"),
              "LAB/Lab/0/2, New/1/3");
    EXPECT_EQ(model.list("concat_ws('/', ucg_id, name, unique_machine_id)", "admin.mobile_user"),
              "1002/Phone/UDID");
    // Filter 1 has its new data in the copy; filter 2 belonged to the missing group 1007 and is
    // dropped, as is its membership below.
    EXPECT_EQ(model.list("id || encode(filter_data, 'escape')", "admin.smart_filter_copy"), "1new");
    EXPECT_EQ(model.list("smart_filter_id::text", "admin.smart_group_membership"), "1");
    // Two settings get committed copies. The committed one for mobile clients has no setting
    // behind it and disappears.
    EXPECT_EQ(model.list("key || '=' || value", "ios_preferences WHERE key LIKE 'committed%'"),
              "committed_auto_add_new_desktop_clients=1003, "
              "committed_auto_conflict_resolution_type=2");
}

TEST(ModelUpdate, WorksOutWhoGetsWhat)
{
    if (!inOwnFolders())
        return;
    Model model;
    TestDatabase& database = model.database;
    // A, B and C are in Room, which is in School; D is in no group. The rows of type 15 put A into
    // Art and Smart as well, through original_id.
    database.run(R"(
        INSERT INTO admin.user_clone_group (id, type, name, parent_id, original_id, flags) VALUES
            (2000, 14, 'School', NULL, NULL, 0), (2001, 14, 'Room', 2000, NULL, 0),
            (2002, 14, 'Art', NULL, NULL, 0), (2003, 14, 'Smart', NULL, NULL, 2),
            (3000, 13, 'A', 2001, NULL, 0), (3001, 13, 'B', 2001, NULL, 0),
            (3002, 13, 'C', 2001, NULL, 0), (3003, 13, 'D', NULL, NULL, 0),
            (4000, 15, NULL, 2002, 3000, 0), (4001, 15, NULL, 2003, 3000, 0);
        INSERT INTO admin.preferences (id, auto_add_new_clients) VALUES (1, 2002))");
    const quint32 suite = makeFilesetGroup(database, "Suite");
    const quint32 text = makeFileset(database, "Text", suite);
    const quint32 sums = makeFileset(database, "Sums", suite);
    const quint32 beta = makeRevision(database, sums);
    const quint32 paint = makeFileset(database, "Paint");
    const quint32 image = makeFileset(database, "Image");
    const quint32 policy = makeFileset(database, "Policy");
    // "one" stands twice in the policy but may appear once in the manifest.
    uploadFile(database, policy, policyFile({"one", "two", "one"}));
    uploadFile(database, paint, "no policy");
    associate(database, 2002, paint,
              "is_kiosk = 1, activate_date_time = 77, license_assignment = 2");
    associate(database, 2000, suite);
    // A direct association of A with Sums, which the SQL below ties to the revision beta.
    const quint32 pinned = associate(database, 3000, sums);
    associate(database, 2003, policy);
    associate(database, 3000, image, "is_imaging = 1");
    // No fileset is made here with the id 199, so D's manifest has to stay empty.
    associate(database, 3003, 199, "is_imaging = 1");
    // The dependencies form a circle: Paint needs Text, Text needs Sums in revision beta, and beta
    // needs Paint.
    database.run(fillText("INSERT INTO admin.association_fileset_revision VALUES (%1, %2); "
                          "INSERT INTO admin.fileset_dependencies VALUES (%3, %4, NULL, 0), "
                          "(%4, %5, %2, 0), (%2, %3, NULL, 0)",
                          pinned, beta, paint, text, sums));
    updateModel();

    // A gets Text from School, two levels up, and Paint from Art, one level up. Sums would come
    // from School too, but A's own association at distance 0 wins with beta. B has Text and Sums
    // at distance 2, and C the same, so C refers to B. Manifest 101 holds what Art gives, the
    // group named in auto_add_new_clients.
    EXPECT_EQ(model.manifests(),
              (QMap<quint64, QString>{
                  {0, ""},
                  {101, fillText("%1@1", paint)},
                  {2003, fillText("one of %1@1, two of %1@1", policy)},
                  {3000, fillText("%1@1, %2@2, %3@0, image %4", paint, text, beta, image)},
                  {3001, fillText("%1@2, %2@2", text, sums)},
                  {3002, "C as 3001"},
                  {3003, "D as 0"}}));
    // The first entry of the second manifest is Paint, with the three options that its association
    // has set.
    const gpb_client::UserManifestFileset& entry = model.stored.manifests(1).filesets(0);
    EXPECT_TRUE(entry.kiosk());
    EXPECT_EQ(entry.activate_time(), 77);
    EXPECT_EQ(entry.license_assignment(), gpb_server::kAssignLicenseToDevice);
    ASSERT_EQ(entry.dependencies_size(), 2); // though they form a circle
    // Beta is reached through Text, and Paint isn't listed as its own dependency. The row for beta
    // names a revision, so that one isn't the default choice.
    EXPECT_EQ(entry.dependencies(0).fileset_revision_id(), beta);
    EXPECT_FALSE(entry.dependencies(0).revision_selected_by_default());
    EXPECT_EQ(entry.dependencies(1).fileset_revision_id(), text);
    EXPECT_EQ(entry.dependencies(1).version(), 1u);
}

} // namespace
