// The handlers of filesets, folders and files, on a real database and data folder.
#include "admindb/content/content_tree.h"
#include "admindb/content/filesets.h"
#include "admindb/content/mobile_profiles.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/work_copies.h"
#include "proto/messages.h"
#include "runtime/host/files.h"
#include "runtime/paths.h"
#include "runtime/text.h"
#include "support/admin_requests.h"
#include "support/at_commit.h"
#include "support/captured_log.h"
#include "support/database.h"
#include "support/filesets.h"
#include "support/own_folders.h"
#include "ztconsole/transfers.h"

#include <QtEndian>

#include <gmock/gmock.h>

#include <filesystem>

#include <sys/mount.h>

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

using namespace admin_result;
using namespace gpb_server;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

using Ids = QMap<QString, quint32>;
// Its fields are the fileset, the check value, the replace flag and the revision, and the payload
// has the records. The tests find the revision to write in the last field, whatever the first one
// says.
constexpr auto kBatch = ZTS_FILESET_BATCH_CREATE_FILES_FOLDERS;
// Its fields are the source folder, the target folder, the source revision, the target revision
// and a flag that lets namesakes be replaced.
constexpr auto kMerge = ZTS_MERGE_FOLDER_TO_FOLDER;

// Holds a database with two filesets and sends requests to the handlers as one administrator. The
// helpers go through the same requests as a console where they can. They use SQL directly for
// states that a request wouldn't make, such as a fork size without content or a changed permission
// level.
class Content : public testing::Test {
protected:
    // GoogleTest runs this even after a failed ASSERT has left the test, so a test that writes to
    // the tables directly must leave revisions that still add up.
    void TearDown() override { EXPECT_TRUE(revisionsAddUp(database)); }

    // For tests that touch the contents of files.
    static bool hasDataFolder()
    {
        // The paths are set up only after the test is known to run in its own folders. A test that
        // gets false returns at once and counts as passed.
        return inOwnFolders() && initServerPaths(defaultServerBasePath());
    }

    // Creates the tree in a revision and returns the ids by path. A record that was skipped or
    // replaced has the id 0, and so has a path that isn't in the map, because QMap gives a default
    // value for a missing key.
    Ids create(quint32 revisionId, const TestTree& tree, quint64 check = 0, quint64 replace = 0)
    {
        // The fileset field is app even when the revision belongs to other. The files still become
        // those of other, which the test of embedded scripts checks with its foreign file.
        const Handled done =
            admin.ask(kBatch, {app, check, replace, revisionId}, batchPayload(tree.records));
        EXPECT_EQ(done.result, kDone);
        // The answer has eight bytes for each entry that it counts, so 4 entries must come with 32
        // bytes of data.
        EXPECT_EQ(done.reply.datafield1() * 8, quint64(done.data.size()));
        // Takes the marks of modified revisions away, so that a later takeModified in the test
        // shows just what was done after this batch.
        takeModified(database);
        return tree.storedIds(done.data);
    }
    Ids create(quint32 revisionId, std::initializer_list<const char*> paths)
    {
        return create(revisionId, TestTree(QStringList(paths.begin(), paths.end())));
    }
    // Writes a fork to the data folder and its size to the row, since handlers compare the two.
    // Work copies and published ones lie in different folders, but there is one size column for
    // both, so the last call decides it: after "published" and then "latest" it is 6.
    void putFork(quint32 fileId, char fork, const QByteArray& content, bool asWorkCopy = true)
    {
        writeFork(filesetFolderPath(serverPaths().dataFolder, fileId, fork, asWorkCopy), content);
        database.run(fillText("UPDATE admin.file SET %1_fork_size = %2 WHERE id = %3",
                              fork == 'D' ? "data" : "resource", content.size(), fileId));
    }
    // Sends app as the fileset for any revision, including that of other. The answer isn't checked
    // here, so a test that relies on the new list has to look at the result or at the properties.
    Handled setProperties(quint32 revisionId, const QByteArray& list)
    {
        return admin.ask(ZTS_SET_FILESET_PROPERTIES, {app, revisionId}, list);
    }
    PropertyMap properties(quint32 revisionId)
    {
        return parsePlist(admin.ask(ZTS_GET_PROPERTIES_OF_FILESET, {app, revisionId}).data);
    }
    // Reads the scripts out of the properties that a console would get, not out of the table, so
    // it also shows whether they reach the answer.
    EmbeddedScriptMap embedded(quint32 revisionId)
    {
        EmbeddedScriptMap scripts;
        getEmbeddedScripts(properties(revisionId), scripts);
        return scripts;
    }
    FileFolderInfo file(quint32 id) { return info(ZTS_GET_FILE_INFO_MULTI, id); }
    FileFolderInfo folder(quint32 id) { return info(ZTS_GET_FOLDER_INFO_MULTI, id); }
    // Returns an empty record unless exactly one was found. Names are then empty and numbers 0, so
    // a comparison with an expected value fails instead of reading an entry that isn't there.
    FileFolderInfo info(AdminRequestType code, quint32 id)
    {
        const auto infos = admin.ask(code, {}, idList({id})).message<FileFolderInfoData>();
        return infos.info_size() == 1 ? infos.info(0) : FileFolderInfo();
    }
    // Counts the rows of descriptors. Tests use it to see that a descriptor goes with its file or
    // folder and that none is left without an owner.
    int descriptors()
    {
        return database.read("SELECT count(*) FROM admin.security_descriptor").toInt();
    }
    // Changes whenever anything of the filesets does.
    QString everything()
    {
        // Turns each row into text and joins the rows in sorted order, so the order in which the
        // database returns them makes no difference. UNION ALL keeps equal rows, so one more or
        // one less of them is seen too.
        QStringList selects;
        for (const char* table : {"file", "folder", "security_descriptor", "fileset",
                                  "fileset_revision", "fileset_dependencies"})
            selects.append(fillText("SELECT t::text FROM admin.%1 t", table));
        return database.read(fillText("SELECT string_agg(t, ',' ORDER BY t) FROM (%1) every_row",
                                      selects.join(" UNION ALL ")));
    }

    // Must stay the first member. Members are initialized in the order of their declaration, and
    // app, later and other are made in this database.
    TestDatabase database;
    AdminRequests admin;
    // The later revision has an id that is no fileset's.
    const quint32 app = makeFileset(database, "App");
    // A second revision of app. The first has the same id as its fileset, which is why many
    // requests here say app twice, once for the fileset and once for the revision.
    const quint32 later = makeRevision(database, app);
    const quint32 other = makeFileset(database, "Other");
};

// Overwrites four bytes in big-endian order and returns the result. The parameter is a copy, so
// one good payload can serve for many damaged ones. The offset must leave room for the four bytes,
// as nothing checks it.
QByteArray withWord(QByteArray bytes, qsizetype offset, quint32 word)
{
    qToBigEndian(word, bytes.data() + offset);
    return bytes;
}

} // namespace

// Sends values at the edge of their types, a name full of characters that need quoting, and
// folders in an awkward order, and expects them back from the info requests as they were sent,
// apart from the fork size.
TEST_F(Content, ABatchKeepsAttributesAndUsesTheFoldersThatExist)
{
    TestTree tree({"A/B/it's \"a\\b\"\t", "A/x"});
    DB_File& sent = tree.file("A/x");
    // Comes back as 4294967294, which is 2^32 - 2, because the answer holds the owner as an
    // unsigned number.
    sent.unix_owner_id = -2;
    sent.unix_mode = 0644;
    sent.zephtor_bits = 0x80000011;
    // Is above 2147483647, so a signed 32-bit number anywhere on the way would spoil it.
    sent.creation_date = 4000000000;
    // The size in the record isn't believed: the stored file has 0 below, as no content has
    // arrived yet.
    sent.data_fork_size = 77;
    sent.sd = "as it comes";
    tree.folder("A").sd = someAcl();
    std::ranges::reverse(tree.records.folders); // children first
    // Sends one folder twice. The answer counts it once: two files and two folders make 4 entries,
    // or 32 bytes.
    tree.records.folders.push_back(tree.records.folders.front());

    const Handled done = admin.ask(kBatch, {app, 0, 0, later}, batchPayload(tree.records));
    EXPECT_EQ(done.reply.datafield1(), 4u);
    EXPECT_EQ(done.data.size(), 32);
    EXPECT_THAT(takeModified(database), ElementsAre(later));
    EXPECT_THAT(filesOf(database, later), ElementsAre("A/B/it's \"a\\b\"\t", "A/x"));
    const Ids ids = tree.storedIds(done.data);
    const FileFolderInfo x = file(ids["A/x"]);
    EXPECT_EQ(x.unix_owner(), 4294967294u);
    EXPECT_EQ(x.zephtor_flags(), 0x80000011u);
    EXPECT_EQ(x.creation_date(), 4000000000);
    EXPECT_EQ(x.data_size(), 0);
    EXPECT_EQ(x.security_descriptor(), "as it comes");
    EXPECT_EQ(x.fileset_id(), app);
    EXPECT_EQ(x.type(), 20u);
    EXPECT_EQ(folder(ids["A"]).type(), 19u);
    EXPECT_EQ(folder(ids["A"]).security_descriptor(), someAcl().toStdString());

    // Revisions share folders. The same path in another fileset gives the same folder id, so
    // whatever changes a folder can concern several revisions, and several tests below depend on
    // that.
    EXPECT_EQ(create(other, {"A/B/y"})["A/B"], ids["A/B"]);
    EXPECT_THAT(idsIn(admin.ask(ZTS_GET_ALL_FILESET_FOLDERS, {other}).data),
                ElementsAre(99, ids["A"], ids["A/B"]));
}

// Runs one batch three times, with namesakes in the revision and inside the batch itself: skipping
// them, replacing them, and with a check value that lets them stand side by side.
TEST_F(Content, ABatchSkipsOrReplacesNamesakesOfItsOwnToo)
{
    TestTree first({"A/old"});
    first.file("A/old").sd = "list";
    const quint32 old = create(app, first)["A/old"];
    TestTree tree({"A/old", "A/new", "A/again"});
    // The name ends at its null character and so becomes "new", the same as that of A/new in this
    // batch.
    tree.file("A/again").name = QString("new") + QChar(0) + "cut";

    Ids ids = create(app, tree);
    // Without the replace flag the first one wins: A/old is there already and A/again comes after
    // A/new, so both get 0.
    EXPECT_TRUE(!ids["A/old"] && ids["A/new"] && !ids["A/again"]);
    EXPECT_EQ(file(old).name(), "old");
    ids = create(app, tree, 0, 1);
    // With the flag the last one wins: A/old gets a new id, and A/again takes the place of A/new,
    // which now gets the 0.
    EXPECT_TRUE(ids["A/old"] > old && !ids["A/new"] && ids["A/again"]);
    EXPECT_THAT(filesOf(database, app), ElementsAre("A/new", "A/old"));
    // The old file had a descriptor, which went together with the file.
    EXPECT_EQ(descriptors(), 0);
    create(app, tree, 13);
    // With a check value the names aren't compared. The three files of the batch join the two that
    // are there.
    EXPECT_EQ(filesOf(database, app).size(), 5);
}

TEST_F(Content, ABatchCreatesNoPredefinedFolderAndTakesAnyDepth)
{
    TestTree tree({"Library/x", "Top/y"});
    // Makes 150 both the id of the folder record and the parent of the file. The server has to
    // take it as the predefined folder and not make a row for it.
    tree.file("Library/x").parent_id = tree.folder("Library").id = 150;
    // A parent of 0 stands for the top, and the stored folder has 99 as its parent.
    tree.folder("Top").parent_id = 0;
    // Builds a chain of 20,000 folders from the deepest up: 30000 lies in 29999, and so on to
    // 10001, which lies in 150. The deepest has a name of 1024 characters, the longest that is
    // taken, as 1025 are refused in the test of damaged batches.
    for (quint32 id = 30000; id > 10000; --id) {
        DB_Folder& link = tree.records.folders.emplace_back();
        link.id = id;
        link.parent_id = id > 10001 ? id - 1 : 150;
        link.name = QString(id == 30000 ? 1024 : 1, 'n');
    }
    const Ids ids = create(app, tree);
    EXPECT_EQ(file(ids["Library/x"]).parent_id(), 150u);
    EXPECT_EQ(folder(ids["Top"]).parent_id(), 99u);
    // The chain has 20,000 rows, Top has one, and two were there before. Library adds none.
    EXPECT_EQ(database.read("SELECT count(*) FROM admin.folder"), "20003");

    // Without a row it is still part of the revision, and of the root.
    admin.ask(ZTS_SET_MULTI_FILE_MODE, {150, 0600, 0, 0, app});
    EXPECT_EQ(file(ids["Library/x"]).unix_mode(), 0600u);
    // Deleting the top folder for the only revision that has files here also removes the whole
    // chain and Top, which leaves the two rows from before.
    admin.ask(ZTS_DELETE_FOLDER, {99, app, app});
    EXPECT_THAT(filesOf(database, app), IsEmpty());
    EXPECT_EQ(database.read("SELECT count(*) FROM admin.folder"), "2");
}

// Damages a good payload in one place at a time. Each must be refused before anything is written,
// whether the fault lies in the header, in a length or in how the folders hang together.
TEST_F(Content, ADamagedBatchChangesNothing)
{
    const QByteArray good = batchPayload(TestTree({"A/B/x"}).records);
    // The header has 60 bytes, the file record 118 and a folder record 86, so the folders start at
    // 178 and 264. With these offsets a case can hit one word of one record; other names in the
    // tree would move them.
    constexpr int kFile = 60, kFirstFolder = kFile + 118, kLastFolder = kFirstFolder + 86;
    // The values lie just past a limit where they can. A length of 87 in the last record goes one
    // byte past the end. The name length is at 112 of 118 bytes, so after its four bytes there is
    // room for 2, and 4 is too much. For the cycle, the first folder gets the last one, 201, as
    // its parent.
    const std::pair<const char*, QByteArray> cases[] = {
        {"empty", {}},
        {"short header", good.first(59)},
        {"start tag", withWord(good, 0, 0)},
        {"end tag", withWord(good, 56, 0)},
        {"too many files", withWord(good, 24, 0xFFFFFFFF)},
        {"one more folder", withWord(good, 28, 3)},
        {"offset behind the end", withWord(good, 32, 0xFFFFFFF0)},
        {"offset in the header", withWord(good, 32, 0)},
        {"record without length", withWord(good, kFile + 4, 0)},
        {"record past the end", withWord(good, kLastFolder + 4, 87)},
        {"name past its record", withWord(good, kFile + 112, 4)},
        {"odd name", withWord(good, kFile + 112, 1)},
        {"long name", batchPayload(TestTree({QString(1025, 'n')}).records)},
        {"descriptor that wraps", withWord(good, kFile + 84, 0xFFFFFFFF)},
        {"cut", good.chopped(1)},
        {"cycle", withWord(good, kFirstFolder + 12, 201)},
        {"its own parent", withWord(good, kLastFolder + 12, 201)},
    };
    const QString before = everything();
    for (const auto& [what, payload] : cases)
        EXPECT_EQ(admin.ask(kBatch, {app, 0, 0, app}, payload).result, kInvalidFilesetContainer)
            << what;
    EXPECT_EQ(everything(), before);
    // The same payload undamaged is accepted, so the refusals above came from the changed words
    // and not from the tree or the fields.
    EXPECT_EQ(admin.ask(kBatch, {app, 0, 0, app}, good).result, kDone);
}

// Sends requests that have one thing wrong and compares all the tables after each of them. A
// handler that notices the fault late has to undo what it has done so far.
TEST_F(Content, RequestsThatAreRefusedChangeNothing)
{
    Ids ids = create(app, {"A/B/x"});
    // Both revisions have a folder A, and it is the same one, so the insert puts the same id over
    // the one that is there.
    ids.insert(create(later, {"A/y"}));
    const quint32 a = ids["A"], b = ids["A/B"], x = ids["A/B/x"], y = ids["A/y"], none = 7777;
    const QByteArray junk = "\xff\xff\xff";
    // Gives one payload where the file's parent is missing and then, with the file set right
    // again, one where the folder's parent is missing. Each therefore fails for a single reason.
    TestTree lost({"x", "New/y"});
    lost.file("x").parent_id = none;
    const QByteArray fileInMissingFolder = batchPayload(lost.records);
    lost.file("x").parent_id = 99;
    lost.folder("New").parent_id = none;
    const QByteArray folderInMissingFolder = batchPayload(lost.records);
    const QByteArray scriptWithoutFile =
        propertiesWithScripts({{ScriptKind::Activation, {x, none}}});
    const auto successor = [](quint32 id) {
        return fillText(R"({"previous_default_revision_id": %1})", id).toUtf8();
    };
    // The expected results differ on purpose, even for similar faults, because the code is part of
    // the answer. Cases with a and b as source and target try to put a folder into one that lies
    // inside it.
    const struct {
        AdminRequestType code;
        QList<quint64> fields;
        QByteArray data;
        int result;
    } cases[] = {
        {kBatch, {app, 0, 0, app}, fileInMissingFolder, kWrongParameter},
        {kBatch, {app, 0, 0, app}, folderInMissingFolder, kWrongParameter},
        {ZTS_SET_FILESET_PROPERTIES, {app, app}, scriptWithoutFile, kItemNotFound},
        {ZTS_SET_FILESET_DEPENDENCIES, {app}, junk, kInvalidParameter},
        {ZTS_COMPLETE_BATCH_FILESET, {app, x, other}, {}, kWrongParameter},
        {ZTS_COMPLETE_BATCH_FILESET, {none, x, 0}, {}, kItemNotFound},
        {ZTS_DELETE_FILESET_OBJECTS, {app, app}, junk, kIllegalRequest},
        {ZTS_WINDRIVER_IMAGING_FILESET_ROOT_FOLDER, {app}, {}, kUnexpectedError},
        {kMerge, {a, a, app, app, 1}, {}, kWrongParameter},
        {kMerge, {a, b, app, later, 1}, {}, kWrongParameter},
        {kMerge, {99, 150, app, later, 1}, {}, kWrongParameter},
        {kMerge, {b, none, app, app, 1}, {}, kWrongParameter},
        {kMerge, {b, a, app, none, 1}, {}, kDatabaseError},
        {ZTS_SET_FILESET_PROPERTIES, {app, app}, "<plist><dict><key>", kInvalidParameter},
        {ZTS_SET_FILESET_PROPERTIES, {app, app}, {}, kInvalidParameter},
        {ZTS_NEW_FOLDER, {0}, nameComment("n"), kWrongParameter},
        {ZTS_NEW_FOLDER, {a}, {}, kWrongParameter},
        {ZTS_NEW_FOLDER, {a}, junk, kInvalidParameter},
        {ZTS_DELETE_FOLDER, {a, 0, app}, {}, kItemNotFound},
        {ZTS_CHANGE_FOLDER, {a, 0}, {}, kWrongParameter},
        {ZTS_CHANGE_FOLDER, {a, a}, {}, kWrongParameter},
        {ZTS_CHANGE_FOLDER, {a, b}, {}, kWrongParameter},
        {ZTS_CHANGE_FOLDER, {141, a}, {}, kWrongParameter},
        {ZTS_CHANGE_FOLDER, {b, 99}, junk, kInvalidParameter},
        {ZTS_SET_FOLDER_ATTRIBUTES, {x}, someAcl(), kItemNotFound},
        {ZTS_SET_MULTI_FILE_MODE, {99, 0777, 0, 0, none, app}, {}, kItemNotFound},
        {ZTS_SET_MULTI_FILE_OWNERSHIP, {a, 1, 1, 0, 0, app}, {}, kItemNotFound},
        {ZTS_NEW_FILE, {none, 0, 0, 0, 0, 0, app, app}, nameComment("n"), kWrongParameter},
        {ZTS_NEW_FILE, {a, 0, 0, 0, 0, 0, app, app}, junk, kInvalidParameter},
        {ZTS_DELETE_FILE, {a}, {}, -1},
        {ZTS_CHANGE_FILE, {x}, {}, kWrongParameter},
        {ZTS_CHANGE_FILE, {x, none}, {}, kWrongParameter},
        {ZTS_CHANGE_FILE, {none, a}, {}, kWrongParameter},
        {ZTS_CHANGE_FILE, {x, a}, junk, kInvalidParameter},
        {ZTS_MOVE_FILES, {a}, junk, kWrongParameter},
        {ZTS_MOVE_FILES, {0}, keyList({x}), kWrongParameter},
        {ZTS_MOVE_FILES, {a}, keyList({x, none}), kWrongParameter},
        {ZTS_MOVE_FILES, {a}, keyList({x, y}), kWrongParameter},
        {ZTS_SET_FILE_ATTRIBUTES, {a}, "list", -1},
        {ZTS_SET_FILE_VERIFICATION, {none, 1}, {}, -1},
        {ZTS_DELETE_FILESET_REVISION, {app, 0}, {}, kIllegalRequest},
        {ZTS_DELETE_FILESET_REVISION, {app, app}, junk, kWrongParameter},
        {ZTS_DELETE_FILESET_REVISION, {app, app}, successor(other), kWrongParameter},
        {ZTS_DELETE_FILESET_REVISION, {app, app}, successor(app), kWrongParameter},
        {ZTS_DELETE_FILESET_REVISION, {app, app}, {}, kWrongParameter},
        {ZTS_DUPLICATE_FILESET, {app, app}, {}, kWrongParameter},
        {ZTS_DUPLICATE_FILESET, {none, other}, {}, kItemNotFound},
        {ZTS_DUPLICATE_FILESET, {other, later}, {}, kItemNotFound},
        {ZTS_CHECK_PROFILE_VALIDITY, {}, nameComment("com.zephtor.profile"), kWrongParameter},
        {ZTS_CHECK_PROFILE_VALIDITY, {}, {}, kWrongParameter},
        {ZTS_FIND_FILE_BY_NAME, {b, later}, nameComment("x"), kItemNotFound},
        {ZTS_FIND_FOLDER_NAME, {99}, nameComment("a"), kItemNotFound},
    };
    const QString before = everything();
    for (const auto& c : cases) {
        // The loop variable is a reference into the array, so the difference of the addresses is
        // the number of the case. Copying the element instead would make this meaningless.
        SCOPED_TRACE(fillText("case %1, code %2", &c - cases, c.code).toStdString());
        EXPECT_EQ(admin.ask(c.code, c.fields, c.data).result, c.result);
        // Stops at the first request that changed something, as the comparison would fail for the
        // following cases too and hide which one did it.
        ASSERT_EQ(everything(), before);
    }
}

// Lets the administrator change other but not app, then sends requests that name one while the
// file, folder or revision they reach belongs to the other. The permission has to be looked up for
// what is written, not for what the request claims.
TEST_F(Content, TheLevelIsThatOfTheFilesetWhichIsReallyWritten)
{
    // Folder A is in both filesets, so even a request on behalf of other would change a folder
    // that app uses.
    const Ids own = create(other, {"O/o", "A/shared"});
    const Ids ids = create(later, {"A/x"});
    const quint32 a = ids["A"], x = ids["A/x"], o = own["O/o"];
    database.run(fillText("INSERT INTO admin.admin_fileset_permissions VALUES (1, %1, 2)", app));
    FilesetDependencies dependencies;
    dependencies.mutable_filesetandrevisionid()->set_filesetid(other);
    dependencies.mutable_filesetandrevisionid()->set_revisionid(later);
    // Most cases mix other with later, which is a revision of app, or reach x through its id
    // alone. The file id with bit 32 set is x again when cut to 32 bits, and must be refused just
    // like x.
    const std::tuple<AdminRequestType, QList<quint64>, QByteArray> cases[] = {
        {ZTS_SET_FILESET_DEPENDENCIES, {other}, serializeToByteArray(dependencies)},
        {ZTS_DUPLICATE_FILESET, {other, app}, {}},
        {ZTS_COMPLETE_BATCH_FILESET, {other, x, 0}, {}},
        {ZTS_COMPLETE_BATCH_FILESET, {app, 0, 1}, {}},
        {ZTS_DELETE_FILESET_OBJECTS, {other, later}, keyList({x})},
        {kBatch, {other, 0, 0, later}, batchPayload(TestTree({"n"}).records)},
        {kMerge, {a, own["O"], later, other}, {}},
        {kMerge, {own["O"], a, other, later}, {}},
        {ZTS_SET_FILESET_PROPERTIES, {other, later}, propertiesWithScripts({})},
        {ZTS_DELETE_FOLDER, {a, other, later}, {}},
        {ZTS_CHANGE_FOLDER, {a}, nameComment("n")},
        {ZTS_CHANGE_FOLDER, {a, own["O"]}, {}},
        {ZTS_SET_FOLDER_ATTRIBUTES, {a, 1, 1, 0777}, {}},
        {ZTS_SET_MULTI_FILE_MODE, {a, 0777, 0, 0, other, other}, {}},
        {ZTS_SET_MULTI_FILE_MODE, {a, 0777, 0, 0, later, other}, {}},
        {ZTS_SET_MULTI_FILE_OWNERSHIP, {a, 1, 1, 0, later, other}, {}},
        {ZTS_SET_MULTI_FILE_VERIFICATION, {a, other, 1, later}, {}},
        {ZTS_NEW_FILE, {a, 0, 0, 0, 0, 0, other, later}, nameComment("n")},
        {ZTS_DELETE_FILE, {x + (1ull << 32)}, {}},
        {ZTS_CHANGE_FILE, {x, 0, other, other}, {}},
        {ZTS_CHANGE_FILE, {o, 0, other, later}, {}},
        {ZTS_MOVE_FILES, {a, other}, keyList({x})},
        {ZTS_MOVE_FILES, {a, later}, keyList({o})},
        {ZTS_SET_FILE_ATTRIBUTES, {x, 1}, {}},
        {ZTS_SET_FILE_VERIFICATION, {x, 1}, {}},
        {ZTS_DELETE_FILESET_REVISION, {other, later}, {}},
    };
    const QString before = everything();
    for (const auto& [code, fields, data] : cases)
        EXPECT_EQ(admin.ask(code, fields, data).result, kPermissionDenied) << code;
    // Naming a revision that may be changed deletes nothing of another.
    EXPECT_THAT(admin.ask(ZTS_DELETE_FILESET_OBJECTS, {other, other}, keyList({x})).types(),
                ElementsAre(62));
    // Clears the marks of modified revisions, which the request that was accepted may have set, so
    // that the comparison is about contents.
    takeModified(database);
    EXPECT_EQ(everything(), before);
}

TEST_F(Content, AWholeFilesetIsSetButForTheFoldersOfOthers)
{
    // Library holds files of both filesets, Own just those of other. A request for the whole of
    // other may therefore set Own, but has to leave Library as it is.
    const Ids own = create(other, {"Library/Own/o", "Library/l"});
    create(app, {"Library/Theirs/x"});
    const quint32 library = own["Library"];
    // Both levels keep app from being changed, and the result must be the same. The old row is
    // deleted first, so one level applies at a time.
    for (const quint32 level : {2, 3}) {
        database.run(fillText("DELETE FROM admin.admin_fileset_permissions;"
                              "INSERT INTO admin.admin_fileset_permissions VALUES (1, %1, %2)",
                              app, level));
        // Gives 0702 in the first round and 0703 in the second, and the owner changes too, so the
        // second round can't pass on what the first has left.
        const quint32 mode = 0700 + level;
        EXPECT_EQ(admin.ask(ZTS_SET_MULTI_FILE_MODE, {99, mode, 0, 0, other, other}).result, kDone);
        EXPECT_EQ(admin.ask(ZTS_SET_MULTI_FILE_OWNERSHIP, {99, level, 80, 0, other, other}).result,
                  kDone);
        for (const FileFolderInfo& set :
             {folder(own["Library/Own"]), file(own["Library/Own/o"]), file(own["Library/l"])}) {
            EXPECT_EQ(set.unix_mode(), mode) << set.name();
            EXPECT_EQ(set.unix_owner(), level) << set.name();
        }
        // The two numbers joined by OR are 0 only when both are 0, so this checks the mode and the
        // owner at once.
        EXPECT_EQ(folder(library).unix_mode() | folder(library).unix_owner(), 0u);
        EXPECT_THAT(takeModified(database), ElementsAre(other));
    }
}

// Level 3 on a group must hide a fileset two steps below it, though the group between has level 0
// and the fileset itself has level 1. The last permission row is that of another administrator and
// must have no influence.
TEST_F(Content, AHiddenGroupHidesAllBelowIt)
{
    setProperties(later, propertiesWithScripts({}, {{"priority", 9}}));
    const quint32 hidden = makeFilesetGroup(database, "hidden");
    const quint32 below = makeFilesetGroup(database, "below", hidden);
    const quint32 secret = makeFileset(database, "secret", below);
    makeFileset(database, "open", makeFilesetGroup(database, "shown"));
    database.run(fillText("INSERT INTO admin.admin_fileset_permissions VALUES (1, %1, 3), "
                          "(1, %2, 0), (1, %3, 1), (1, %4, 3), (1, %5, 2), (2, %5, 0)",
                          hidden, below, secret, other, app));
    // Changes the column behind the stored list, which still says 9. The answer must have the 4 of
    // the column.
    database.run(fillText("UPDATE admin.fileset_revision SET priority = 4 WHERE id = %1", later));

    const auto tree = admin.ask(ZTS_GET_ALL_FILESETS_AND_GROUPS).message<FilesetDataResponse>();
    std::vector<std::string> names;
    for (const FilesetData& item : tree.fileset_data())
        names.push_back(item.name());
    // The groups come before the filesets. This has to be an ASSERT, because the lines below read
    // the second entry, App, by its position.
    ASSERT_THAT(names, ElementsAre("shown", "App", "open"));
    EXPECT_EQ(tree.fileset_data(1).itempermissions(), 2);
    const std::string list = tree.fileset_data(1).revisions(1).propertiesxml();
    EXPECT_EQ(parsePlist(QByteArray::fromStdString(list)).values["priority"], 4);

    const auto one = admin.ask(ZTS_GET_FILESET_GROUP_INFO, {hidden, 16}).message<FilesetData>();
    EXPECT_EQ(one.itempermissions(), 3);
    // The second field says what kind of item is meant: the same id is found with 16 as a group
    // and not with 17 as a fileset.
    EXPECT_EQ(admin.ask(ZTS_GET_FILESET_GROUP_INFO, {hidden, 17}).result, -1);
    const auto properties = [&](quint32 id) {
        const auto data = admin.ask(ZTS_GET_FILESET_GROUP_INFO, {id, 17}).message<FilesetData>();
        return data.revisions(0).propertiesxml();
    };
    EXPECT_NE(properties(app), "");
    // A hidden fileset still answers when it is asked for by its id, but without its properties.
    EXPECT_EQ(properties(other), "");
}

TEST_F(Content, DependenciesAreSeenFromBothSides)
{
    FilesetDependencies wanted;
    wanted.mutable_filesetandrevisionid()->set_filesetid(other);
    wanted.mutable_filesetandrevisionid()->set_revisionid(other);
    // Makes two dependencies on app, one on the later revision and one with 0, which follows
    // whichever revision is the default.
    for (const quint32 fixed : {later, 0u}) {
        wanted.add_dependencies()->set_filesetid(app);
        wanted.mutable_dependencies()->rbegin()->set_revisionid(fixed);
    }
    const Handled done = admin.ask(ZTS_SET_FILESET_DEPENDENCIES, {other}, wanted);
    EXPECT_EQ(done.packets.at(0).payload(), wanted.SerializeAsString());
    EXPECT_TRUE(FilesetDependencies().ParseFromString(done.packets[0].previous_payload()));
    EXPECT_THAT(takeModified(database), ElementsAre(other));

    const auto needs = admin.ask(ZTS_GET_FILESET_GROUP_INFO, {other, 17}).message<FilesetData>();
    EXPECT_EQ(needs.revisions(0).dependencies(0).revisionid(), later);
    EXPECT_EQ(needs.revisions(0).dependencies(1).revisionid(), 0u);
    const auto needed = admin.ask(ZTS_GET_FILESET_GROUP_INFO, {app, 17}).message<FilesetData>();
    // Each of the two revisions has one dependent: later through the fixed dependency, and the
    // default one through the 0.
    for (const FilesetRevisionInfo& revision : needed.revisions()) {
        ASSERT_EQ(revision.dependent_size(), 1);
        EXPECT_EQ(revision.dependent(0).revisionid(), other);
    }

    // What is hidden may stay, and nothing of it may be added.
    database.run(fillText("INSERT INTO admin.admin_fileset_permissions VALUES (1, %1, 3)", app));
    EXPECT_EQ(admin.ask(ZTS_SET_FILESET_DEPENDENCIES, {other}, wanted).result, kDone);
    // Both rounds add the default revision of app, which is hidden now. In the second it is filed
    // under the visible fileset other, which must not help.
    for (const quint32 filesetId : {app, other}) {
        wanted.mutable_dependencies(1)->set_filesetid(filesetId);
        wanted.mutable_dependencies(1)->set_revisionid(app);
        EXPECT_EQ(admin.ask(ZTS_SET_FILESET_DEPENDENCIES, {other}, wanted).result,
                  kPermissionDenied);
    }
}

TEST_F(Content, ListsAnswerWithWhatTheyHaveFound)
{
    const Ids ids = create(app, {"A/one.TXT", "A/two", "A/B/three"});
    const Handled files =
        admin.ask(ZTS_GET_FILE_INFO_MULTI, {},
                  idList({ids["A/two"], ids["A/one.TXT"], ids["A/two"], 5, ids["A/B/three"]}));
    // The answer has "two" and "one.TXT". The repeated id isn't answered again, and the list ends
    // at the unknown 5, so "three" behind it is missing. The result says that something wasn't
    // found, yet the data is sent.
    EXPECT_EQ(files.result, -1);
    ASSERT_EQ(files.message<FileFolderInfoData>().info_size(), 2);
    EXPECT_EQ(files.message<FileFolderInfoData>().info(0).name(), "two");
    const Handled folders = admin.ask(ZTS_GET_FOLDER_INFO_MULTI, {}, idList({5, ids["A"]}));
    EXPECT_EQ(folders.result, -1);
    // Folders are treated differently from files: the unknown id comes first here, and the folder
    // after it is still in the answer.
    EXPECT_EQ(folders.message<FileFolderInfoData>().info_size(), 1);

    // Lists the files directly in the folder, so "three" in A/B isn't among them.
    EXPECT_THAT(idsIn(admin.ask(ZTS_LIST_ALL_FILES, {ids["A"], app}).data),
                ElementsAre(ids["A/one.TXT"], ids["A/two"]));
    EXPECT_THAT(idsIn(admin.ask(ZTS_LIST_ALL_FOLDERS, {ids["A"]}).data), ElementsAre(ids["A/B"]));
    // With 0 a part of the name isn't enough, and nothing is found. With 1 "e.txt" is found inside
    // "one.TXT", so upper and lower case are alike.
    for (const quint64 contains : {0, 1})
        EXPECT_EQ(admin.ask(ZTS_LIST_ALL_FILES_WITH_NAME, {contains}, nameComment("e.txt"))
                      .message<FileSearchDataResponse>()
                      .filesearchdata_size(),
                  int(contains));
    create(app, {"C/by\\two"});
    // Looks for Y, a backslash and t in by\two. The backslash has to count as a plain character,
    // though it is an escape in SQL patterns.
    EXPECT_EQ(admin.ask(ZTS_LIST_ALL_FILES_WITH_NAME, {1}, nameComment("Y\\t"))
                  .message<FileSearchDataResponse>()
                  .filesearchdata_size(),
              1);

    const quint32 driver = makeFileset(database, "Network", 99, ItemType::WinDriverFileset);
    // Asks for the folder in 141 that has the same name as the fileset. It is 0 as long as there
    // is none.
    const auto root = [&] {
        return idsIn(admin.ask(ZTS_WINDRIVER_IMAGING_FILESET_ROOT_FOLDER, {driver}).data);
    };
    EXPECT_THAT(root(), ElementsAre(0));
    const auto made = admin.ask(ZTS_NEW_FOLDER, {141}, nameComment("Network")).reply.datafield1();
    // Making a folder that is already there gives the id of the existing one instead of a second
    // folder.
    EXPECT_EQ(admin.ask(ZTS_NEW_FOLDER, {141}, nameComment("Network")).reply.datafield1(), made);
    EXPECT_THAT(root(), ElementsAre(made));
}

TEST_F(Content, ListsOfMoreThanMemoryHoldsAreRefused)
{
    // Repeats one existing id two million times. The request is refused for its length alone, as
    // nothing in it is unknown.
    const QByteArray ids = idList(QList<quint32>(2'000'000, create(app, {"x"}).first()));
    EXPECT_EQ(admin.ask(ZTS_GET_FILE_INFO_MULTI, {}, ids).result, kIllegalRequest);
}

// Changes folder A for the revision later, while other has files in A/B too. Folders are shared,
// so other is marked as modified as well, but its files must keep their settings.
TEST_F(Content, FolderSettingsReachEveryRevisionAndFileSettingsOnlyTheirOwn)
{
    TestTree tree({"A/B/x", "Beside/y"});
    tree.folder("A/B").sd = someAcl();
    tree.file("A/B/x").zephtor_bits = 0x8000001A;
    const Ids ids = create(later, tree);
    const Ids others = create(other, {"A/B/o", "A/Theirs/p"});

    const Handled mode = admin.ask(ZTS_SET_MULTI_FILE_MODE, {ids["A"], 0750, 0, 0, later, app});
    ASSERT_THAT(mode.types(), ElementsAre(74, 74, 84));
    EXPECT_EQ(mode.packets[0].filesetid().objectid(), app);
    EXPECT_EQ(mode.packets[1].objectid().objectid(), other);
    EXPECT_THAT(takeModified(database), ElementsAre(later, other));
    admin.ask(ZTS_SET_MULTI_FILE_OWNERSHIP, {ids["A"], 4294967294, 20, 0, later, app});
    // Here the fileset is the second field and the revision the fourth, unlike in the two requests
    // above, where the revision comes before the fileset at the end.
    admin.ask(ZTS_SET_MULTI_FILE_VERIFICATION, {ids["A"], app, 0x21, later});

    const FileFolderInfo x = file(ids["A/B/x"]), b = folder(ids["A/B"]);
    EXPECT_TRUE(x.unix_mode() == 0750 && x.unix_owner() == 4294967294 && x.unix_group() == 20);
    EXPECT_TRUE(b.unix_mode() == 0750 && b.unix_owner() == 4294967294 && b.unix_group() == 20);
    // Verification replaces some of the flags and keeps the rest. Of 0x8000001A it drops 0x12 and
    // keeps 0x80000008, and with 0x21 that makes 0x80000029. Below, 0x1A with 1 becomes 9 in the
    // same way.
    EXPECT_EQ(x.zephtor_flags(), 0x80000029u);
    // Setting a mode and an owner takes the descriptor off the folder, and its row goes too.
    EXPECT_EQ(descriptors(), 0);
    // None of these is part of the request: one lies beside A, one is a file of other in a shared
    // folder, and one is a folder below A that later has no files in.
    for (const FileFolderInfo& untouched :
         {file(ids["Beside/y"]), file(others["A/B/o"]), folder(others["A/Theirs"])})
        EXPECT_EQ(untouched.unix_mode() | untouched.unix_owner() | untouched.zephtor_flags(), 0u);

    takeModified(database);
    EXPECT_THAT(admin.ask(ZTS_CHANGE_FOLDER, {others["A/Theirs"]}, nameComment("New", "c")).types(),
                ElementsAre(74, 82));
    admin.ask(ZTS_CHANGE_FOLDER, {others["A/Theirs"], ids["Beside"]});
    EXPECT_THAT(filesOf(database, other), ElementsAre("A/B/o", "Beside/New/p"));
    EXPECT_THAT(takeModified(database), ElementsAre(other));
    admin.ask(ZTS_SET_FOLDER_ATTRIBUTES, {ids["Beside"], 1, 2, 3, 0, 4}, someAcl());
    EXPECT_EQ(folder(ids["Beside"]).security_descriptor(), someAcl().toStdString());
    // Changing the attributes of a single folder marks no revision as modified, in contrast to the
    // requests for several files above.
    EXPECT_THAT(takeModified(database), IsEmpty());

    admin.ask(ZTS_SET_FILE_ATTRIBUTES, {others["A/B/o"], 0x1A, 1, 2, 3, 4}, "list");
    admin.ask(ZTS_SET_FILE_ATTRIBUTES, {others["A/B/o"], 0x1A, 1, 2, 3, 4});
    admin.ask(ZTS_SET_FILE_VERIFICATION, {others["A/B/o"], 1});
    EXPECT_EQ(file(others["A/B/o"]).zephtor_flags(), 9u);
    // The second request came without a descriptor, and that leaves the stored one in place.
    EXPECT_EQ(file(others["A/B/o"]).security_descriptor(), "list");
    EXPECT_THAT(takeModified(database), ElementsAre(other));

    // A whole revision is nobody else's matter.
    const Ids apart = create(app, {"Apart/z"});
    // Keeps the whole record of the top folder, to show that a request on 99 sets what is below it
    // and not the folder itself.
    const std::string root = folder(99).SerializeAsString();
    admin.ask(ZTS_SET_MULTI_FILE_MODE, {99, 0700, 0, 0, app, app});
    admin.ask(ZTS_SET_MULTI_FILE_OWNERSHIP, {99, 1, 1, 0, app, app});
    EXPECT_EQ(folder(apart["Apart"]).unix_mode(), 0700u);
    EXPECT_EQ(folder(99).SerializeAsString(), root);
    EXPECT_THAT(takeModified(database), ElementsAre(app));
}

// Deletes folders that are shared with another revision. The files of the revision go, but a
// folder stays as long as later has a file in or below it.
TEST_F(Content, ADeleteLeavesTheFoldersOfOtherRevisions)
{
    TestTree tree({"A/x", "A/Own/y", "A/Shared/z", "Top/t", "Top/In/u"});
    tree.folder("A/Own").sd = tree.file("A/Own/y").sd = someAcl();
    const Ids ids = create(app, tree);
    create(later, {"A/Shared/z"});

    // Answers how many folders went: none here, because later still uses A/Shared. For A it is 1,
    // that of A/Own, as A itself is needed to reach A/Shared.
    EXPECT_EQ(admin.ask(ZTS_DELETE_FOLDER, {ids["A/Shared"], app, app}).reply.datafield1(), 0u);
    const Handled deleted = admin.ask(ZTS_DELETE_FOLDER, {ids["A"], app, app});
    EXPECT_EQ(deleted.result, kDone);
    EXPECT_EQ(deleted.reply.datafield1(), 1u);
    EXPECT_EQ(descriptors(), 0);

    const Handled objects = admin.ask(ZTS_DELETE_FILESET_OBJECTS, {app, app},
                                      keyList({ids["Top/t"], ids["Top/In/u"]}, {ids["Top/In"]}));
    ASSERT_THAT(objects.types(), ElementsAre(82, 62));
    EXPECT_EQ(objects.packets[0].parentid().objectid(), ids["Top"]);
    EXPECT_EQ(objects.packets[0].objectid().objectid(), ids["Top/In"]);
    // Top stays though it is empty, since the request named its files and the folder In, but not
    // Top.
    EXPECT_THAT(allFolders(database), ElementsAre("A", "A/Shared", "Top"));
    EXPECT_THAT(filesOf(database, app), IsEmpty());
    EXPECT_THAT(filesOf(database, later), ElementsAre("A/Shared/z"));
    EXPECT_THAT(takeModified(database), ElementsAre(app));
    // These are the ids of z, x, y, t and u, the five files that were deleted so far.
    EXPECT_EQ(database.read("SELECT count(*) FROM admin.file_id_delete_cache"), "5");

    // Also one inside another.
    const Ids more = create(app, {"Top/In/u", "Side/v", "Side/In/w"});
    // Top/In comes before Top, which contains it, so it is already gone or about to go when Top is
    // deleted. Side has a folder that isn't named at all.
    admin.ask(ZTS_DELETE_FILESET_OBJECTS, {app, app},
              keyList({}, {more["Top/In"], more["Top"], more["Side"]}));
    EXPECT_THAT(allFolders(database), ElementsAre("A", "A/Shared"));
    EXPECT_THAT(filesOf(database, app), IsEmpty());
}

// Moves the files of one revision into a folder of another, first without permission to replace
// the clashing file and then with it.
TEST_F(Content, AMergeRefusesOrReplacesNamesakes)
{
    TestTree tree({"From/Both/clash", "From/Only/Deep/x", "From/y"});
    tree.folder("From/Only").unix_mode = 0711;
    tree.folder("From/Only").sd = someAcl();
    const Ids from = create(later, tree);
    const Ids to = create(other, {"To/Both/clash", "From/stays"});
    const QStringList folders = allFolders(database);

    // One clash stops the whole merge, so even the folders and files that have no namesake must
    // not have moved.
    EXPECT_EQ(admin.ask(kMerge, {from["From"], to["To"], later, other, 0}).result, 1);
    EXPECT_EQ(allFolders(database), folders);
    EXPECT_THAT(takeModified(database), IsEmpty());

    const Handled done = admin.ask(kMerge, {from["From"], to["To"], later, other, 1});
    ASSERT_THAT(done.types(), ElementsAre(78, 74, 74, 72));
    EXPECT_EQ(done.packets[1].filesetid().objectid(), later);
    EXPECT_EQ(done.packets[3].objectid().objectid(), to["To"]);
    EXPECT_THAT(filesOf(database, other),
                ElementsAre("From/stays", "To/Both/clash", "To/Only/Deep/x", "To/y"));
    // The file keeps its id when it moves, so what refers to it by id stays valid.
    EXPECT_EQ(file(from["From/Both/clash"]).parent_id(), to["To/Both"]);
    // From is still there because other has a file in it. From/Both and From/Only have nothing
    // left and are gone.
    EXPECT_THAT(allFolders(database),
                ElementsAre("From", "To", "To/Both", "To/Only", "To/Only/Deep"));
    const auto only = admin.ask(ZTS_FIND_FOLDER_NAME, {to["To"]}, nameComment("Only")).reply;
    EXPECT_EQ(folder(only.datafield1()).unix_mode(), 0711u);
    // Only passed its mode and descriptor on to the new folder in To. There is one descriptor and
    // not two, so the old folder's row was removed.
    EXPECT_EQ(descriptors(), 1);
    EXPECT_THAT(takeModified(database), ElementsAre(later, other));

    // The whole revision, in the folders where it is.
    EXPECT_EQ(admin.ask(kMerge, {99, 99, other, later, 0}).result, kDone);
    EXPECT_EQ(filesOf(database, later).size(), 4);
}

TEST_F(Content, AMergeIntoTheParentLosesNothing)
{
    // Each target is a folder that is itself being emptied: P/A goes into P, and P/A/A into P/A.
    // The files have the same name, so P/A/A/x arrives where P/A/x was. That one must have moved
    // to P/x by then, or the replace flag would delete it.
    const Ids ids = create(app, {"P/A/x", "P/A/A/x", "P/A/A/A/x", "P/A/A/B/y"});
    EXPECT_EQ(admin.ask(kMerge, {ids["P/A"], ids["P"], app, app, 1}).result, kDone);
    EXPECT_THAT(filesOf(database, app), ElementsAre("P/A/A/x", "P/A/B/y", "P/A/x", "P/x"));
    EXPECT_THAT(allFolders(database), ElementsAre("P", "P/A", "P/A/A", "P/A/B"));
}

TEST_F(Content, ADeletedDefaultRevisionHasASuccessor)
{
    TestTree tree({"x"});
    tree.file("x").sd = "list";
    create(app, tree);
    // Names the revision that becomes the default, which is required as long as others remain.
    const QByteArray payload = fillText(R"({"previous_default_revision_id": %1})", later).toUtf8();
    EXPECT_EQ(admin.ask(ZTS_DELETE_FILESET_REVISION, {app, app}, payload).result, kDone);
    EXPECT_EQ(descriptors(), 0);
    EXPECT_EQ(database.read("SELECT count(*) FROM admin.file_id_delete_cache"), "1");

    // Tries both ways to end the partial state, 0 and the id of a revision, with a 1 between them
    // so that each has something to change.
    for (const quint64 field : {1u, 0u, 1u, later}) {
        // Clears the mark first, so the modified flag below comes from the request of this round.
        takeModified(database);
        admin.ask(ZTS_COMPLETE_BATCH_FILESET, {app, 0, field});
        const auto data = admin.ask(ZTS_GET_FILESET_GROUP_INFO, {app, 17}).message<FilesetData>();
        EXPECT_EQ(data.itemispartial(), field == 1);
        ASSERT_EQ(data.revisions_size(), 1);
        EXPECT_TRUE(data.revisions(0).is_default() && data.revisions(0).modified());
    }
}

TEST_F(Content, ARevisionStaysAsLongAsOthersRelyOnIt)
{
    const auto remove = [&] {
        // The payload isn't valid JSON. That doesn't matter here, as it is read for the default
        // revision, and this one isn't.
        return admin.ask(ZTS_DELETE_FILESET_REVISION, {app, later}, "names no successor").result;
    };
    database.run("INSERT INTO admin.user_clone_group (id, type) VALUES (3, 13)");
    // Adds an association and ties it to the later revision in one statement, because the second
    // row needs the id that the first one gets.
    const QString pinned =
        fillText("WITH a AS (INSERT INTO admin.association (user_group_id, fileset_or_group_id) "
                 "VALUES (3, %1) RETURNING id) INSERT INTO admin.association_fileset_revision "
                 "SELECT id, %2 FROM a",
                 app, later);
    const std::pair<QString, const char*> reliances[] = {
        {fillText("INSERT INTO admin.fileset_dependencies VALUES (%1, %2, %3, 0)", other, app,
                  later),
         "fileset_dependencies"},
        {pinned, "association_fileset_revision"},
    };
    for (const auto& [relyOnIt, table] : reliances) {
        database.run(relyOnIt);
        EXPECT_EQ(remove(), kWrongParameter) << table;
        // Removes the obstacle for the next round and shows at the same time that the refused
        // request had left it there.
        EXPECT_EQ(database.read(fillText("DELETE FROM admin.%1 RETURNING 1", table)), "1");
    }
    // A dependency on the default revision has another one to follow, and its own go with it.
    database.run(fillText("INSERT INTO admin.fileset_dependencies VALUES (%1, %2, NULL, 0), "
                          "(%3, %2, %3, 0)",
                          other, app, later));
    // The association of a client that is gone is in no console's list.
    database.run(pinned + "; DELETE FROM admin.user_clone_group");
    EXPECT_EQ(remove(), kDone);
    // The dependency on the default revision remains. The other row belonged to the deleted
    // revision itself.
    EXPECT_EQ(database.read("SELECT count(*) FROM admin.fileset_dependencies"), "1");
}

// The other administrator's console still shows two revisions after one was deleted. What it sends
// was right when the list was read, so the handler has to check against the present state.
TEST_F(Content, TwoAdministratorsCantDeleteARevisionEachAndLoseTheFileset)
{
    create(app, {"x"});
    const auto remove = [&](quint32 successor) {
        return admin
            .ask(ZTS_DELETE_FILESET_REVISION, {app, app},
                 fillText(R"({"previous_default_revision_id": %1})", successor).toUtf8())
            .result;
    };
    ASSERT_EQ(admin.ask(ZTS_DELETE_FILESET_REVISION, {app, later}).result, kDone);
    EXPECT_EQ(remove(later), kWrongParameter) << "somebody still sees it";
    EXPECT_EQ(filesOf(database, app).size(), 1);

    const QString group = "INSERT INTO admin.fileset_clone_group (id, name) VALUES (900, 'G');"
                          "UPDATE admin.fileset SET parent_id = 900 WHERE id = %1;";
    database.run("INSERT INTO admin.user_clone_group (id, type) VALUES (3, 13)");
    database.run(fillText(group, app));
    // An association counts whether it is with the fileset or with the group that contains it.
    // With 0 as the successor the request asks for the last revision to go.
    for (const quint32 target : {app, 900u}) {
        database.run(fillText("INSERT INTO admin.association (user_group_id, fileset_or_group_id) "
                              "VALUES (3, %1)",
                              target));
        EXPECT_EQ(remove(0), kWrongParameter) << target;
        database.run("DELETE FROM admin.association");
    }
    database.run(
        fillText("INSERT INTO admin.fileset_dependencies VALUES (%1, %2, NULL, 0)", other, app));
    EXPECT_EQ(remove(0), kWrongParameter) << "needed by another fileset";
    // Leaves an association whose group no longer exists, and that one must not hold the fileset
    // back.
    database.run("DELETE FROM admin.fileset_dependencies;"
                 "DELETE FROM admin.user_clone_group;"
                 "INSERT INTO admin.association (user_group_id, fileset_or_group_id) "
                 "VALUES (3, 900)");
    EXPECT_EQ(remove(0), kDone) << "nobody misses it";
}

// Sets a list of scripts whose ids don't follow its order. Files of the fileset get new ids until
// they do, which means new rows and copies of their content, and all of that has to be undone when
// one of them fails.
TEST_F(Content, ScriptsAreEmbeddedAndGetIdsInTheirOrder)
{
    if (!hasDataFolder())
        return;
    TestTree tree(
        {"Scripts/a", "Scripts/b", "Scripts/c", "Scripts/d", "Scripts/check", "Scripts/empty"});
    tree.file("Scripts/d").sd = "list";
    const Ids ids = create(later, tree);
    const quint32 foreign = create(other, {"foreign"})["foreign"];
    const quint32 a = ids["Scripts/a"], b = ids["Scripts/b"], d = ids["Scripts/d"];
    const quint32 check = ids["Scripts/check"];
    // The data fork of d is published and its resource fork is a work copy, so the copy under the
    // new id has to look for each fork where it lies.
    putFork(d, 'D', "data of d", false);
    putFork(d, 'R', "resource of d");
    putFork(check, 'D', "published", false);
    putFork(check, 'D', "latest");
    putFork(check, 'R', "icon");

    // Without its content the second can't get a new id, and the copies of the first go again.
    database.run(fillText("UPDATE admin.file SET data_fork_size = 9 WHERE id = %1", b));
    // Remembers the folders before the attempt that fails, to find any copies it might leave
    // behind.
    const QStringList workCopies = workFolderNames();
    const QByteArray list =
        propertiesWithScripts({{ScriptKind::Activation, {a, d, foreign, b, ids["Scripts/empty"]}},
                               {ScriptKind::Requirements, {check}}});
    EXPECT_EQ(setProperties(later, list).result, kUnexpectedError);
    EXPECT_EQ(workFolderNames(), workCopies);
    EXPECT_EQ(file(d).name(), "d");

    putFork(b, 'D', "data of b");
    const Handled done = setProperties(later, list);
    ASSERT_EQ(done.result, kDone);
    const QList<quint32> order = scriptsIn(properties(later), ScriptKind::Activation);
    ASSERT_EQ(order.size(), 5);
    // The first keeps its id, and so does the foreign one, as it belongs to another fileset. The
    // three others get new ids, each above the one before, so sorting by id gives the order of the
    // list.
    EXPECT_TRUE(order[0] == a && order[1] > foreign && order[2] == foreign && order[3] > order[1] &&
                order[4] > order[3]);
    EXPECT_EQ(file(foreign).fileset_id(), other);
    EXPECT_EQ(file(order[1]).security_descriptor(), "list");
    EXPECT_EQ(readFileContents(workCopyPath(order[1], 'D')), "data of d");
    EXPECT_EQ(readFileContents(workCopyPath(order[1], 'R')), "resource of d");
    // Both paths lead to the same file on disk, so a work copy is linked under its new id and its
    // content isn't written again.
    EXPECT_TRUE(std::filesystem::equivalent(workCopyPath(order[1], 'R').toStdString(),
                                            workCopyPath(d, 'R').toStdString()));
    EXPECT_EQ(readFileContents(workCopyPath(order[3], 'D')), "data of b");
    // There are still six files, so the rows with new ids took the place of the old ones.
    EXPECT_EQ(filesOf(database, later).size(), 6);
    EXPECT_EQ(descriptors(), 1);
    EXPECT_EQ(embedded(later)[check].path(), "/Scripts/check");
    // Where there are both, the work copy is embedded and not the published one.
    EXPECT_EQ(embedded(later)[check].contents(), "latest");
    // Whoever still has the ids from before would take the scripts out.
    EXPECT_EQ(setProperties(later, list).result, kItemNotFound);
    EXPECT_EQ(scriptsIn(properties(later), ScriptKind::Activation), order);
    // The answer carries the list with the new ids. A console needs them, because the ids it sent
    // are no longer valid.
    EXPECT_EQ(scriptsIn(parsePlist(QByteArray::fromStdString(done.packets.at(0).payload())),
                        ScriptKind::Activation),
              order);
}

// Embeds a script, then puts something unreadable in its place. The properties must keep the
// content that was embedded before, not a shortened or empty one.
TEST_F(Content, AScriptThatCantBeReadWholeKeepsItsRevisionAsItWas)
{
    if (!hasDataFolder())
        return;
    const quint32 check = create(later, {"check"})["check"];
    const QByteArray list = propertiesWithScripts({{ScriptKind::Requirements, {check}}});
    putFork(check, 'D', "exit 1");
    EXPECT_EQ(setProperties(later, list).result, kDone);

    // The kernel promises 4096 bytes of the first, and gives fewer; the second can't be opened.
    for (const char* unreadable : {"/sys/devices/system/cpu/online", "/sys"}) {
        // The file has to go first, since QFile::link doesn't overwrite an existing one.
        ASSERT_TRUE(QFile::remove(workCopyPath(check, 'D')));
        ASSERT_TRUE(QFile::link(unreadable, workCopyPath(check, 'D')));
        EXPECT_EQ(setProperties(later, list).result, kUnexpectedError);
        EXPECT_EQ(embedded(later)[check].contents(), "exit 1");
    }
}

// Finds the limit for all embedded scripts together: 5 MiB and 3 MiB are accepted, and one byte
// more is refused.
TEST_F(Content, WhatIsTooLargeToBeEmbeddedIsRefusedUnlessItWasThere)
{
    if (!hasDataFolder())
        return;
    const Ids ids = create(later, {"check", "more"});
    const QByteArray list = propertiesWithScripts(
        {{ScriptKind::Requirements, {ids["check"]}}, {ScriptKind::Preflight, {ids["more"]}}});
    putFork(ids["check"], 'D', QByteArray(5 << 20, 'a'));
    putFork(ids["more"], 'D', QByteArray(3 << 20, 'b'));
    EXPECT_EQ(setProperties(later, list).result, kDone);
    putFork(ids["more"], 'D', QByteArray((3 << 20) + 1, 'b'));
    EXPECT_EQ(setProperties(later, list).result, kWrongParameter);
    EXPECT_EQ(embedded(later)[ids["more"]].contents().size(), 3u << 20);

    // Reads the stored list directly, adds the oversized script to it and writes it back, which a
    // request would not allow. The same content is then accepted, because it was embedded already.
    const QByteArray stored = database
                                  .read("SELECT properties_xml FROM admin.fileset_revision "
                                        "WHERE id = " +
                                        QString::number(later))
                                  .toUtf8();
    PropertyMap old = parsePlist(stored);
    EmbeddedScriptMap scripts = embedded(later);
    scripts[ids["more"]].set_contents(std::string((3 << 20) + 1, 'b'));
    setEmbeddedScripts(old, scripts);
    database.run(fillText("UPDATE admin.fileset_revision SET properties_xml = '%1' WHERE id = %2",
                          QString::fromUtf8(variantToPlistXml(old)), later));
    EXPECT_EQ(setProperties(later, list).result, kDone);
}

// Makes 28 revisions with 80,000,000 bytes each, or 2,240,000,000 in all, which is above 2^31 - 1.
// The request has to fail with an error before the rows are loaded.
TEST_F(Content, FilesetsThatNoAnswerCanHoldAreRefusedBeforeTheyAreRead)
{
    database.run(fillText(
        "UPDATE admin.fileset_revision SET properties_xml = repeat('x', 80000000) WHERE id = %1;"
        "INSERT INTO admin.fileset_revision (fileset_id, name, properties_xml) SELECT %1, 'copy', "
        "properties_xml FROM admin.fileset_revision, generate_series(1, 27) WHERE id = %1",
        app));
    // Must exist before the request, as it is to catch what the handler logs.
    const CapturedLog log;
    EXPECT_EQ(admin.ask(ZTS_GET_ALL_FILESETS_AND_GROUPS).result, kDatabaseError);
    EXPECT_THAT(log.text().toStdString(), HasSubstr("(80000000 bytes)"));
    // Removes the copies before TearDown looks at the revisions.
    database.run("DELETE FROM admin.fileset_revision WHERE name = 'copy'");
}

// Moves, renames and deletes files that are scripts. The lists and the embedded paths must follow
// each step, in the revision that loses the file and in the one that gets it.
TEST_F(Content, ScriptsFollowTheirFiles)
{
    if (!hasDataFolder())
        return;
    const Ids ids = create(later, {"A/check", "A/run", "B/plain"});
    const quint32 check = ids["A/check"], run = ids["A/run"];
    putFork(check, 'D', "exit 0");
    setProperties(later, propertiesWithScripts(
                             {{ScriptKind::Preflight, {check}}, {ScriptKind::Activation, {run}}}));
    // From here on the properties are the one place that has the content, so each change of a path
    // must carry it over instead of reading it again.
    ASSERT_TRUE(QFile::remove(workCopyPath(check, 'D'))) << "the properties have the last copy";

    EXPECT_THAT(admin.ask(ZTS_CHANGE_FILE, {check, ids["B"], app, later}).types(),
                ElementsAre(74, 96));
    EXPECT_THAT(scriptsIn(properties(later), ScriptKind::Preflight), ElementsAre(check));
    EXPECT_EQ(embedded(later)[check].path(), "/B/check");
    EXPECT_EQ(admin.ask(ZTS_CHANGE_FILE, {check}, nameComment("renamed")).result, kDone);
    EXPECT_EQ(embedded(later)[check].path(), "/B/renamed");
    admin.ask(ZTS_MOVE_FILES, {99, later}, keyList({check}));
    EXPECT_EQ(embedded(later)[check].path(), "/renamed");
    admin.ask(ZTS_MOVE_FILES, {ids["B"], later}, keyList({check}));
    EXPECT_EQ(admin.ask(ZTS_CHANGE_FOLDER, {ids["B"]}, nameComment("C")).result, kDone);
    EXPECT_EQ(embedded(later)[check].path(), "/C/renamed");
    EXPECT_EQ(admin.ask(ZTS_CHANGE_FOLDER, {ids["B"], ids["A"]}).result, kDone);
    EXPECT_EQ(embedded(later)[check].path(), "/A/C/renamed");
    EXPECT_EQ(admin.ask(ZTS_CHANGE_FOLDER, {ids["B"], kRootFolder}).result, kDone);
    EXPECT_EQ(embedded(later)[check].path(), "/C/renamed");
    EXPECT_EQ(embedded(later)[check].contents(), "exit 0");
    putFork(check, 'D', "exit 0");

    const Handled moved = admin.ask(ZTS_CHANGE_FILE, {check, 0, other, other});
    // The last two packets are for the two lists that changed, that of the old revision and that
    // of the new one. A plain file, moved further down, gets just the first two.
    ASSERT_THAT(moved.types(), ElementsAre(90, 87, 74, 74));
    EXPECT_EQ(moved.packets[0].filesetid().objectid(), app);
    EXPECT_EQ(moved.records.size(), 2);
    EXPECT_TRUE(embedded(later).isEmpty());
    EXPECT_EQ(embedded(other)[check].contents(), "exit 0");

    takeModified(database);
    const Handled plain = admin.ask(ZTS_MOVE_FILES, {99, other}, keyList({ids["B/plain"]}));
    ASSERT_THAT(plain.types(), ElementsAre(90, 87));
    EXPECT_EQ(plain.packets[0].filesetid().objectid(), later);
    EXPECT_THAT(takeModified(database), ElementsAre(later, other));
    EXPECT_THAT(admin.ask(ZTS_MOVE_FILES, {99, other}, keyList({run})).types(),
                ElementsAre(90, 87, 74, 74));
    EXPECT_THAT(scriptsIn(properties(other), ScriptKind::Activation), ElementsAre(run));

    admin.ask(ZTS_DELETE_FILE, {run});
    admin.ask(ZTS_DELETE_FOLDER, {ids["B"], other, other});
    EXPECT_THAT(scriptsIn(properties(other), ScriptKind::Activation), IsEmpty());
    // The script check lay in the deleted folder, so a script is taken off its list even when its
    // folder is what gets deleted.
    EXPECT_THAT(scriptsIn(properties(other), ScriptKind::Preflight), IsEmpty());
    EXPECT_THAT(filesOf(database, other), ElementsAre("plain"));
}

TEST_F(Content, WhatReplacesAScriptIsRunInItsPlace)
{
    if (!hasDataFolder())
        return;
    const Ids old = create(later, {"A/check", "A/first", "A/second"});
    for (const char* name : {"A/check", "A/first", "A/second"})
        putFork(old[name], 'D', "old");
    setProperties(later, propertiesWithScripts(
                             {{ScriptKind::Requirements, {old["A/check"]}},
                              {ScriptKind::Activation, {old["A/first"], old["A/second"]}}}));

    // Uploads the tree again with the replace flag. The new first takes the old one's place in the
    // list, though its id is now higher than that of second.
    const Ids ids = create(later, TestTree({"A/check", "A/first"}), 0, 1);
    EXPECT_THAT(scriptsIn(properties(later), ScriptKind::Activation),
                ElementsAre(ids["A/first"], old["A/second"]));
    putFork(ids["A/check"], 'D', "new");
    putFork(ids["A/first"], 'D', "new");
    // The content arrives after the batch, so the end of the batch is the time to embed it and to
    // bring the ids into order again.
    EXPECT_EQ(admin.ask(ZTS_COMPLETE_BATCH_FILESET, {app, 0, later}).result, kDone);
    // Requirement scripts are embedded, while activation scripts are just listed.
    EXPECT_THAT(embedded(later).keys(), ElementsAre(ids["A/check"]));
    EXPECT_EQ(embedded(later)[ids["A/check"]].contents(), "new");
    const QList<quint32> order = scriptsIn(properties(later), ScriptKind::Activation);
    ASSERT_EQ(order.size(), 2);
    // The ids rise again, so second, which had the lower one, got a new id.
    EXPECT_TRUE(order[0] < order[1] && file(order[0]).name() == "first");
}

TEST_F(Content, ScriptsFollowAMerge)
{
    if (!hasDataFolder())
        return;
    const Ids to = create(other, {"To/check", "To/run"});
    const Ids from = create(later, {"From/check", "From/run", "From/pre", "stays"});
    putFork(from["From/check"], 'D', "new");
    putFork(from["From/pre"], 'D', "pre");
    setProperties(other, propertiesWithScripts({{ScriptKind::Requirements, {to["To/check"]}},
                                                {ScriptKind::Activation, {to["To/run"]}}}));
    setProperties(later, propertiesWithScripts(
                             {{ScriptKind::Preflight, {from["From/pre"]}},
                              {ScriptKind::Activation, {from["From/run"], from["stays"]}}}));

    ASSERT_EQ(admin.ask(kMerge, {from["From"], to["To"], later, other, 1}).result, kDone);
    EXPECT_THAT(scriptsIn(properties(later), ScriptKind::Activation), ElementsAre(from["stays"]));
    EXPECT_THAT(embedded(later).keys(), IsEmpty());
    // The merged file replaces the script of the same name and takes over its place in the list.
    EXPECT_THAT(scriptsIn(properties(other), ScriptKind::Activation),
                ElementsAre(from["From/run"]));
    // The new check was no script in its own revision. It is embedded now because the file it
    // replaced was one, and pre brings its role along.
    EXPECT_THAT(embedded(other).keys(), ElementsAre(from["From/check"], from["From/pre"]));
    EXPECT_EQ(embedded(other)[from["From/check"]].contents(), "new");

    // Without the work copy, the second merge has to take the content from the properties while it
    // changes the path.
    ASSERT_TRUE(QFile::remove(workCopyPath(from["From/pre"], 'D')));
    ASSERT_EQ(admin.ask(kMerge, {to["To"], 99, other, other, 1}).result, kDone);
    EXPECT_THAT(scriptsIn(properties(other), ScriptKind::Preflight), ElementsAre(from["From/pre"]));
    EXPECT_EQ(embedded(other)[from["From/pre"]].path(), "/pre");
    EXPECT_EQ(embedded(other)[from["From/pre"]].contents(), "pre");
}

TEST_F(Content, ADuplicateNeedsRoomForItsFilesAndAContainerForTheirRecords)
{
    if (!hasDataFolder())
        return;
    const quint32 id = create(app, {"x"})["x"];
    putFork(id, 'D', "content");
    // Lets the row claim 2^60 bytes for a file of seven. The refusal therefore comes from the
    // sizes in the rows, before anything is copied.
    database.run("UPDATE admin.file SET data_fork_size = 1::bigint << 60");
    EXPECT_EQ(admin.ask(ZTS_DUPLICATE_FILESET, {app, other}).result, kNoDiskSpace);
    EXPECT_EQ(admin.ask(ZTS_GET_FILEFORK_DATA, {app, 2}).result, kDone);
    database.run("UPDATE admin.fileset_revision SET count = count + (1::bigint << 50)");
    EXPECT_EQ(admin.ask(ZTS_GET_FILEFORK_DATA, {app, 2}).result, kNoDiskSpace);
    // Takes back exactly what was added, or the revision wouldn't add up in TearDown.
    database.run("UPDATE admin.fileset_revision SET count = count - (1::bigint << 50)");

    // The room that there was at the start is gone before the end.
    ASSERT_EQ(mount("small", serverPaths().dataFolder.toUtf8(), "tmpfs", 0, "size=170m"), 0);
    putFork(id, 'D', QByteArray(60 << 20, 'x'));
    // The row now says 1 byte for a file of 60 MiB, so what the rows say gives no reason to refuse
    // at the start.
    database.run("UPDATE admin.file SET data_fork_size = 1");
    EXPECT_EQ(admin.ask(ZTS_DUPLICATE_FILESET, {app, other}).result, kIllegalRequest);
    // The one folder left is that of the original, so the copies made before the refusal are gone.
    EXPECT_EQ(workFolderNames().size(), 1);
}

// An error at the commit means that the rows aren't there, and the copies can go. After a lost
// connection the rows may exist, and deleting the copies could leave them without content.
TEST_F(Content, CopiesStayWhenNobodyKnowsWhetherTheirRowsWereCommitted)
{
    if (!hasDataFolder())
        return;
    putFork(create(app, {"x"})["x"], 'D', "content", false);
    const auto copiesAfterCommitThatDoes = [&](const char* statement) {
        atCommit(database, statement);
        EXPECT_EQ(admin.ask(ZTS_DUPLICATE_FILESET, {app, other}).result, kDatabaseError);
        return workFolderNames().size();
    };
    EXPECT_EQ(copiesAfterCommitThatDoes("RAISE division_by_zero"), 0);
    // Ends its own connection in the middle of the commit. The sleep gives the server a point at
    // which it acts on the signal before the commit can finish.
    EXPECT_EQ(copiesAfterCommitThatDoes(
                  "PERFORM pg_terminate_backend(pg_backend_pid()); PERFORM pg_sleep(30)"),
              1);
}

TEST_F(Content, AProfileIdentifierIsTakenByWhatIsPublished)
{
    if (!hasDataFolder())
        return;
    const quint32 id = create(later, {"wifi.mobileconfig"}).first();
    const auto profile = [](const char* identifier) {
        return variantToPlistXml({{{"PayloadIdentifier", identifier}}});
    };
    // The published file and the work copy have different identifiers, so the answers show which
    // of the two is looked at.
    putFork(id, 'D', profile("org.example.old"), false);
    putFork(id, 'D', profile("org.example.new"));
    const Handled taken = admin.ask(ZTS_CHECK_PROFILE_VALIDITY, {}, nameComment("org.example.old"));
    // The answer also says where the identifier is in use: the revision comes first and the file
    // second.
    EXPECT_EQ(taken.result, 150);
    EXPECT_EQ(taken.reply.datafield1(), later);
    EXPECT_EQ(taken.reply.datafield2(), id);
    EXPECT_EQ(admin.ask(ZTS_CHECK_PROFILE_VALIDITY, {}, nameComment("org.example.new")).result, 0);
    // What is as large as this is no profile, and isn't read.
    putFork(id, 'D', profile("org.example.large") + QByteArray(16 << 20, ' '), false);
    // The identifier is in the file, so a check that read it would have found it.
    EXPECT_EQ(admin.ask(ZTS_CHECK_PROFILE_VALIDITY, {}, nameComment("org.example.large")).result,
              0);
    MobileProfile none;
    EXPECT_FALSE(dbFilesetRevisionsGetMobileProfileIDAndData(database.connection(), later, none));
}
