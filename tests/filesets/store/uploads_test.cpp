/*
 * Sends the contents of a file over a local connection, in parts or at once, and checks which of
 * them become its work copy. Each test builds an Uploading, whose database, file row and socket
 * pair serve the real receiver. The tests then look at three places that must agree: the result
 * code, the work folder and the database. A commit that fails, a process that dies or an owner who
 * stops sending must leave no half-replaced content. Tests that can't have folders of their own
 * return at once.
 */
#include "admindb/content/filesets.h"
#include "admindb/refusal.h"
#include "admindb/result_codes.h"
#include "filesets/properties/scripts.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/replaced_fork.h"
#include "filesets/store/store_files.h"
#include "filesets/store/uploads.h"
#include "filesets/store/work_copies.h"
#include "runtime/db/database_mgr.h"
#include "runtime/host/files.h"
#include "runtime/paths.h"
#include "runtime/text.h"
#include "support/at_commit.h"
#include "support/database.h"
#include "support/filesets.h"
#include "support/own_folders.h"
#include "transport/ssl_socket.h"

#include <QTcpServer>

#include <gmock/gmock.h>

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

using namespace admin_result;
using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

// File 5000 of one revision, and a connection on which its contents come.
struct Uploading {
    Uploading()
    {
        EXPECT_TRUE(initServerPaths(defaultServerBasePath()));
        database.run(fillText("INSERT INTO admin.file (id, parent_id, name, fileset_revision_id) "
                              "VALUES (5000, 99, 'a', %1)",
                              fileset));
        EXPECT_TRUE(console.listen(QHostAddress::LocalHost));
        socket.connectToHost("127.0.0.1", console.serverPort());
        // No event loop runs here, so both ends have to be waited for before the connection can be
        // taken.
        EXPECT_TRUE(socket.waitForConnected() && console.waitForNewConnection(5000));
        sender = console.nextPendingConnection();
    }

    int send(const char* owner, const QByteArray& content, qsizetype position, qsizetype length)
    {
        quint32 crc = 0;
        // The CRC covers the content from its start to the end of this part, not the part alone:
        // for "abcdefgh" at position 2 with length 2 it is that of "abcd".
        updateCrc32(crc, content.constData(), position + length);
        sender->write(content.mid(position, length));
        // Sender and receiver share one thread, so the bytes must have left before the receiver
        // waits for them.
        sender->flush();
        return receiveDataFileUpload(
            {owner, 5000, 'D', quint64(content.size()), quint64(position), quint64(length), crc},
            socket, [](const auto&) {});
    }
    int upload(const QByteArray& content) { return send("anna", content, 0, content.size()); }

    TestDatabase database;
    // Must be declared after the database, which its initializer uses.
    const quint32 fileset = makeFileset(database, "App");
    QTcpServer console;
    ZT::SslSocket socket{ZT::SslSocketMode::Usual, false, true};
    // Belongs to the server object, which deletes it.
    QTcpSocket* sender = nullptr;
};

} // namespace

TEST(Uploads, AreAnAdministratorsUntilNothingHasComeForFiveMinutes)
{
    if (!inOwnFolders())
        return;
    Uploading uploading;
    const auto send = [&](const char* owner, qsizetype position) {
        return uploading.send(owner, "abcdefgh", position, 2);
    };
    EXPECT_EQ(send("anna", 0), kDone);
    // The time is handed in, so nobody has to sleep. Four minutes after the latest part the upload
    // still stands.
    expireStaleUploads(std::chrono::steady_clock::now() + 4min);
    EXPECT_EQ(send("anna", 2), kDone);
    // While anna's upload is open, another administrator can neither start over nor continue it.
    EXPECT_EQ(send("bert", 0), kIllegalRequest);
    EXPECT_EQ(send("bert", 4), kIllegalRequest);
    EXPECT_EQ(send("anna", 4), kDone);
    expireStaleUploads(std::chrono::steady_clock::now() + 6min);
    EXPECT_EQ(workFolderNames(), QStringList());
    // The first six bytes went with the expired upload, so a part at 6 has nothing to follow,
    // whereas anyone may begin at 0.
    EXPECT_EQ(send("anna", 6), kIllegalRequest);
    EXPECT_EQ(send("bert", 0), kDone);
}

TEST(Uploads, ReplaceNothingUnlessTheyAreCommitted)
{
    if (!inOwnFolders())
        return;
    Uploading uploading;
    const auto latest = [] { return readFileContents(workCopyPath(5000, 'D')); };

    // The trigger fails the transaction at its commit, after the content has been received.
    atCommit(uploading.database, "RAISE division_by_zero");
    EXPECT_EQ(uploading.upload("first"), kDatabaseError);
    EXPECT_EQ(workFolderNames(), QStringList());
    uploading.database.run("DROP TRIGGER at_commit ON admin.file");
    ASSERT_EQ(uploading.upload("first"), kDone);
    for (const char* failure :
         {"RAISE division_by_zero",
          "PERFORM pg_terminate_backend(pg_backend_pid()); PERFORM pg_sleep(30)"}) {
        atCommit(uploading.database, failure);
        EXPECT_EQ(uploading.upload("second"), kDatabaseError);
        EXPECT_EQ(latest(), "first");
        // A single name means that neither the refused content nor a set-aside former copy is left
        // behind.
        EXPECT_THAT(workFolderNames(), ElementsAre("ZT5000D"));
    }
    uploading.database.run("DROP TRIGGER at_commit ON admin.file");
    EXPECT_EQ(uploading.upload("third"), kDone);
    EXPECT_EQ(latest(), "third");
    EXPECT_THAT(workFolderNames(), ElementsAre("ZT5000D"));
}

TEST(Uploads, RenewWhatIsEmbedded)
{
    if (!inOwnFolders())
        return;
    Uploading uploading;
    // One script of the fileset refers to both files, so an upload of 5000 has to renew the
    // contents embedded in the properties.
    uploading.database.run(fillText(
        "INSERT INTO admin.file (id, parent_id, name, fileset_revision_id) "
        "VALUES (5001, 99, 'b', %2); "
        "UPDATE admin.fileset_revision SET properties_xml = '%1' WHERE id = %2",
        QString::fromUtf8(propertiesWithScripts({{ScriptKind::Requirements, {5000, 5001}}})),
        uploading.fileset));
    // Reads the properties from the database again on every call.
    const auto embedded = [&] {
        EmbeddedScriptMap scripts;
        getEmbeddedScripts(
            dbFilesetReturnProperties(uploading.database.connection(), uploading.fileset), scripts);
        return scripts[5000].contents();
    };
    EXPECT_EQ(uploading.upload("exit 1"), kDone);
    EXPECT_EQ(embedded(), "exit 1");
    EXPECT_EQ(uploading.upload("exit 0"), kDone);
    EXPECT_EQ(embedded(), "exit 0");

    // 8 MiB less 6 bytes: with the 6 of "exit 2" the two files reach 8 MiB exactly, and "exit 22"
    // is one byte more.
    writeFork(workCopyPath(5001, 'D'), QByteArray((8 << 20) - 6, 'x'));
    EXPECT_EQ(uploading.upload("exit 2"), kDone);
    EXPECT_THROW((void)uploading.upload("exit 22"), Refusal) << "together too large";
    EXPECT_EQ(embedded(), "exit 2");
    // The refusal must leave the work copy as it was too, or it would differ from what is
    // embedded.
    EXPECT_EQ(readFileContents(workCopyPath(5000, 'D')), "exit 2");
}

TEST(Uploads, OfAKilledProcessCountOnceTheyAreRecorded)
{
    if (!inOwnFolders())
        return;
    Uploading uploading;
    // Does what a process does before it dies, a replaced work copy without a word to the
    // database, and then the cleaning up of the next start. Returns the names in the work folder
    // and the content that won.
    const auto startAfter = [&](const QByteArray& content) {
        const QString path = unfinishedCopyPath(workCopyPath(5000, 'D'));
        writeFork(path, content);
        EXPECT_TRUE(replaceWorkCopy(path, 5000, 'D'));
        EXPECT_FALSE(replaceWorkCopy(path, 5000, 'D')) << "the former one would be lost";
        removeLostUploads(uploading.database.connection());
        return workFolderNames().join(' ') + ' ' + readFileContents(workCopyPath(5000, 'D'));
    };
    // Nothing was recorded for the file and there was no former copy, so both halves of the text
    // are empty.
    EXPECT_EQ(startAfter("lost"), " ");
    ASSERT_EQ(uploading.upload("first"), kDone);
    EXPECT_EQ(startAfter("lost"), "ZT5000D first");
    // 3421780262 is the CRC-32 of "123456789", which has 9 bytes. Size and CRC now match the new
    // content, as if the commit had come through, so it stays.
    uploading.database.run("UPDATE admin.file SET data_fork_size = 9, crc_data_fork = 3421780262");
    EXPECT_EQ(startAfter("123456789"), "ZT5000D 123456789");

    // An update of the model came before the next start.
    const QString path = unfinishedCopyPath(workCopyPath(5000, 'D'));
    writeFork(path, "123456789");
    ASSERT_TRUE(replaceWorkCopy(path, 5000, 'D'));
    const QString published = filesetRevisionZtdPath(serverPaths().dataFolder, 5000, 'D');
    // rename() makes no folders, so the target's must exist first.
    ASSERT_TRUE(QDir().mkpath(QFileInfo(published).path()) &&
                QFile::rename(workCopyPath(5000, 'D'), published));
    removeLostUploads(uploading.database.connection());
    EXPECT_EQ(workFolderNames(), QStringList()) << "the former content is back";
}
