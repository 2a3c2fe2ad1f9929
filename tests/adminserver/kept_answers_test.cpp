// What administrators were answered holds, whoever else works in the same filesets, and also when
// the database or the server fails in between.
#include "filesets/properties/scripts.h"
#include "runtime/db/transaction.h"
#include "runtime/text.h"
#include "support/at_commit.h"
#include "support/workshop.h"

#include <thread>

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

using namespace admin_result;
using namespace gpb_server;

namespace {

TEST(KeptAnswers, TellOfTheContentThatIsThere)
{
    if (!inOwnFolders(Network::Own))
        return;
    Workshop shop;
    const quint32 id = shop.create(shop.app, TestTree({"tool"}))["tool"];
    ASSERT_EQ(upload(*shop.console, id, "first"), kDone);
    // The error comes at the commit, when the upload has done all its writing. So the answer has
    // to wait for the commit, and the old content must stay.
    atCommit(shop.database, "RAISE division_by_zero");
    EXPECT_EQ(upload(*shop.console, id, "refused"), kDatabaseError);
    EXPECT_EQ(shop.download(id), "first");

    // The server is killed while the database is at the commit, which then fails or not.
    atCommit(shop.database, "PERFORM pg_advisory_xact_lock(4711)");
    const char* const waiting = "FROM pg_locks WHERE locktype = 'advisory' AND objid = 4711 AND "
                                "NOT granted";
    const auto other = ZT::DatabaseMgr::createConnection("other", false);
    QString key = shop.key;
    ServerProcess* server = &shop.server.process;
    std::unique_ptr<ServerProcess> successor;
    for (const char* content : {"lost", "second"}) {
        const bool isLost = content == QByteArray("lost");
        {
            // Another connection holds the lock, so the upload stops at its commit. The gate isn't
            // committed; its end at the close of this block frees the lock.
            const ZT::DatabaseTransaction gate("gate", other);
            other->execute("SELECT pg_advisory_xact_lock(4711)");
            // Declared after the gate, the thread is joined before the gate ends. That works
            // because the killed server makes the upload fail; with a living one, the thread would
            // wait for the lock and the gate for the thread.
            const std::jthread sending([&] {
                QByteArray bytes = content;
                QBuffer buffer(&bytes);
                buffer.open(QIODevice::ReadOnly);
                const auto console = shop.server.connect(key);
                EXPECT_FALSE(uploadFork(*console, id, kDataFork, buffer));
            });
            ASSERT_TRUE(waitFor([&] {
                return shop.database.read(fillText("SELECT count(*) %1", waiting)) == "1";
            }));
            server->signal(SIGKILL);
            server->waitForEnd();
            // Ending the database session takes its transaction with it, so "lost" is gone. Left
            // alone, the session gets the lock after the gate and finishes the commit without its
            // client, so "second" is there although the console saw the upload fail.
            if (isLost)
                shop.database.read(fillText("SELECT count(pg_terminate_backend(pid)) %1", waiting));
        }
        successor = std::make_unique<ServerProcess>("-a");
        server = successor.get();
        // The new server first ends the sessions of the one before, so the next session is opened
        // after that, and its key replaces the old one.
        ASSERT_TRUE(server->waitForLog("All previous sessions successfully terminated"));
        key = shop.server.openSessionWithAllKeys("anna");
        shop.console = shop.server.logOn(key);
        EXPECT_EQ(shop.download(id), isLost ? "first" : "second");
    }
}

TEST(KeptAnswers, HoldBesideAnotherAdministrator)
{
    if (!inOwnFolders(Network::Own))
        return;
    Workshop shop;
    ConsoleClient& anna = *shop.console;
    const auto bertsConsole = shop.server.logOn(shop.server.openSessionWithAllKeys("bert"));
    ConsoleClient& bert = *bertsConsole;
    const quint32 app = shop.app, other = makeFileset(shop.database, "Other");

    // Folders are shared by name: the second fileset takes them with it.
    const auto addFolder = [&](quint64 parent, const char* name) {
        return anna.ask(ZTS_NEW_FOLDER, {parent}, nameComment(name)).value().frame.datafield1();
    };
    const quint64 usr = addFolder(99, "usr"), tools = addFolder(usr, "tools");
    EXPECT_EQ(resultOf(bert.ask(ZTS_DELETE_FOLDER, {usr, other, other})), kDone);
    TestTree tree({"tool"});
    // The folder "tools" went with "usr", so this parent no longer exists and the batch is
    // refused.
    tree.file("tool").parent_id = quint32(tools);
    EXPECT_EQ(resultOf(anna.ask(ZTS_FILESET_BATCH_CREATE_FILES_FOLDERS, {app, 0, 0, app},
                                batchPayload(tree.records))),
              kWrongParameter);

    // Both have the properties open. The first save gives the scripts new ids.
    const Ids ids = shop.create(app, TestTree({"a", "b", "check"}));
    for (const quint32 id : ids)
        ASSERT_EQ(upload(anna, id, "exit 1"), kDone);
    const QByteArray order = propertiesWithScripts({{ScriptKind::Activation, {ids["b"], ids["a"]}},
                                                    {ScriptKind::Requirements, {ids["check"]}}});
    const auto stored = [&](ConsoleClient& console) {
        return parsePlist(console.ask(ZTS_GET_PROPERTIES_OF_FILESET, {app, app}).value().data);
    };
    EXPECT_EQ(resultOf(anna.ask(ZTS_SET_FILESET_PROPERTIES, {app, app}, order)), kDone);
    const QList<quint32> scripts = scriptsIn(stored(anna), ScriptKind::Activation);
    EXPECT_EQ(scripts.size(), 2);
    // Bert still sends the ids from before Anna's save. His order is refused, and hers stays
    // unchanged.
    EXPECT_EQ(resultOf(bert.ask(ZTS_SET_FILESET_PROPERTIES, {app, app}, order)), kItemNotFound);
    EXPECT_EQ(scriptsIn(stored(bert), ScriptKind::Activation), scripts);

    // The properties carry the text of a script too, so a new upload must show up in them as well
    // as in the file.
    const auto embedded = [&] {
        EmbeddedScriptMap map;
        getEmbeddedScripts(stored(anna), map);
        return map[ids["check"]].contents();
    };
    EXPECT_EQ(upload(bert, ids["check"], "exit 0"), kDone);
    EXPECT_EQ(embedded(), "exit 0");
    // 9 << 20 is 9,437,184 bytes, too much for a script here. The refusal must leave "exit 0" in
    // both places.
    EXPECT_EQ(upload(bert, ids["check"], QByteArray(9 << 20, 'x')), kWrongParameter);
    EXPECT_EQ(embedded(), "exit 0");
    EXPECT_EQ(shop.download(ids["check"]), "exit 0");

    // Anna has just made the second one the default, which Bert doesn't see yet.
    const quint32 second = makeRevision(shop.database, app);
    const quint32 third = makeRevision(shop.database, app, "third");
    // The first revision has the same id as its fileset, hence app twice. As it is the default,
    // the payload names the one that takes over.
    EXPECT_EQ(
        resultOf(anna.ask(ZTS_DELETE_FILESET_REVISION, {app, app},
                          fillText(R"({"previous_default_revision_id": %1})", second).toUtf8())),
        kDone);
    // The second is the default by now and Bert names no other, so it stays. The third isn't and
    // can go.
    EXPECT_EQ(resultOf(bert.ask(ZTS_DELETE_FILESET_REVISION, {app, second})), kWrongParameter);
    EXPECT_EQ(resultOf(bert.ask(ZTS_DELETE_FILESET_REVISION, {app, third})), kDone);
    // Joins id and flag without a space, as in "7true"; another revision left over would add a
    // second entry.
    EXPECT_EQ(shop.database.read(fillText("SELECT string_agg(id::text || is_default, ' ') FROM "
                                          "admin.fileset_revision WHERE fileset_id = %1",
                                          app)),
              fillText("%1true", second));
}

} // namespace
