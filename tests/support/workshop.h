// A running admin server on which administrators build a fileset.
#pragma once

#include "support/admin_server.h"
#include "support/filesets.h"
#include "ztconsole/transfers.h"

#include <QBuffer>

using Ids = QMap<QString, quint32>;

// Returns the result code instead of checking it, so that tests can expect refusals too. The
// content is a copy because QBuffer needs an array that it may change.
inline int upload(ConsoleClient& console, quint32 fileId, QByteArray content,
                  ForkKind kind = kDataFork)
{
    QBuffer buffer(&content);
    buffer.open(QIODevice::ReadOnly);
    return resultOf(uploadFork(console, fileId, kind, buffer, 300'000));
}

struct Workshop {
    Workshop() { EXPECT_TRUE(initServerPaths(defaultServerBasePath())); }

    Ids create(quint32 revisionId, const TestTree& tree)
    {
        const auto answer = console->ask(gpb_server::ZTS_FILESET_BATCH_CREATE_FILES_FOLDERS,
                                         {app, 0, 0, revisionId}, batchPayload(tree.records));
        EXPECT_EQ(resultOf(answer), admin_result::kDone);
        return tree.storedIds(answer.value().data);
    }
    QByteArray download(quint32 id, quint64 kind = kDataFork)
    {
        QBuffer content;
        content.open(QIODevice::WriteOnly);
        // Any result but kDone reads as "refused", which keeps a failed download apart from an
        // empty fork.
        return resultOf(downloadFork(*console, id, kind, content)) == admin_result::kDone
                   ? content.data()
                   : "refused";
    }

    // The order of these members matters: the session key comes from the running server, the
    // console logs on with that key, and the fileset goes into the server's database. All this
    // happens before the constructor's body runs.
    AdminServer server;
    TestDatabase& database = server.system.database;
    const QString key = server.openSessionWithAllKeys("anna");
    std::unique_ptr<ConsoleClient> console = server.logOn(key);
    const quint32 app = makeFileset(database, "App");
};
