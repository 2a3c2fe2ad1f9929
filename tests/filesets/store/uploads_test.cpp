#include "admindb/result_codes.h"
#include "filesets/store/store_files.h"
#include "filesets/store/uploads.h"
#include "runtime/paths.h"
#include "runtime/text.h"
#include "support/database.h"
#include "support/filesets.h"
#include "support/own_folders.h"
#include "transport/ssl_socket.h"

#include <QTcpServer>

using namespace admin_result;
using namespace std::chrono_literals;

TEST(Uploads, AreAnAdministratorsUntilNothingHasComeForFiveMinutes)
{
    if (!inOwnFolders())
        return;
    ASSERT_TRUE(initServerPaths(defaultServerBasePath()));
    TestDatabase database;
    const quint32 fileset = makeFileset(database, "App");
    database.run(fillText("INSERT INTO admin.file (id, parent_id, name, fileset_revision_id) "
                          "VALUES (5000, 99, 'a', %1)",
                          fileset));
    QTcpServer console;
    ASSERT_TRUE(console.listen(QHostAddress::LocalHost));
    ZT::SslSocket socket(ZT::SslSocketMode::Usual, false, true);
    socket.connectToHost("127.0.0.1", console.serverPort());
    ASSERT_TRUE(socket.waitForConnected() && console.waitForNewConnection(5000));
    QTcpSocket& sender = *console.nextPendingConnection();

    const auto send = [&](const char* owner, quint64 position) {
        quint32 crc = 0;
        updateCrc32(crc, "abcdefgh", qint64(position + 2));
        sender.write(QByteArray("abcdefgh").mid(qsizetype(position), 2));
        sender.flush();
        return receiveDataFileUpload({owner, 5000, 'D', 8, position, 2, crc}, socket,
                                     [](const auto&) {});
    };
    EXPECT_EQ(send("anna", 0), kDone);
    expireStaleUploads(std::chrono::steady_clock::now() + 4min);
    EXPECT_EQ(send("anna", 2), kDone);
    EXPECT_EQ(send("bert", 0), kIllegalRequest);
    EXPECT_EQ(send("bert", 4), kIllegalRequest);
    EXPECT_EQ(send("anna", 4), kDone);
    expireStaleUploads(std::chrono::steady_clock::now() + 6min);
    EXPECT_EQ(workFolderNames(), QStringList());
    EXPECT_EQ(send("anna", 6), kIllegalRequest);
    EXPECT_EQ(send("bert", 0), kDone);
}
