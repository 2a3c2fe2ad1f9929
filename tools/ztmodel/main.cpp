// Stands in for the web application: changes clients as administrators do there, and updates the
// model, which publishes to devices what has been changed. It finds database, data folder and
// message bus as the servers do.

#include "clients.h"
#include "manifests.h"
#include "store.h"
#include "tables.h"

#include "admindb/content/content_changes.h"
#include "admindb/locks.h"
#include "admindb/settings/model_info.h"
#include "admindb/settings/name_value_pair.h"
#include "filesets/formats/manifest_blob.h"
#include "messaging/messaging_controller.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/transaction.h"
#include "runtime/log.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/paths.h"
#include "runtime/process/process_guard.h"
#include "startup/process_startup.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QCoreApplication>
#include <QThread>

#include <cstdio>

namespace {

// Upper limit for the whole wait, not for each attempt.
constexpr int kBusWaitMs = 5000;
constexpr char kUsage[] = "usage: ztmodel update\n"
                          "       ztmodel rename CLIENT NAME\n"
                          "       ztmodel move CLIENT GROUP\n"
                          "       ztmodel delete CLIENT\n";

// Without the bus the update goes on: the client server notices a new number by itself.
void connectToBus(msg::nats::MessagingController& bus)
{
    // An empty client certificate in the configuration means that there is nothing to wait for.
    // Otherwise the connection is polled every 5 ms until it is up or the time has run out, and
    // the caller isn't told which.
    if (msg::nats::loadNatsConfiguration(bus, "Zephtor Model Update").client_certificate().empty())
        return;
    for (const QDeadlineTimer end(kBusWaitMs); !bus.isConnected() && !end.hasExpired();)
        QThread::msleep(5);
}

// Writes the message under `name`, replacing a value that is already there.
void store(const ZT::DatabaseConnectionPtr& connection, const QString& name,
           const google::protobuf::MessageLite& value)
{
    DB_NameValuePair pair(name);
    pair.setValue(value);
    pair.upsert(connection);
}

// Content, tables, manifests and the new number are written in one transaction, so that readers
// see them change together at commit(). Returns the new model number.
qint32 updateModel()
{
    const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
    ZT::DatabaseTransaction transaction(QStringLiteral("update the model"), connection);
    // Held until the transaction ends, so a second update waits here until this one is through.
    connection->advisoryTransactionLock(kModelLock);
    connection->advisoryTransactionLock(kCycleLock);
    lockFilesetContent(connection); // uploads take neither of the two
    gpb_server::ModelInfo model;
    // Read with the locks held, so that two runs can't arrive at the same number: a stored 41
    // makes this model 42.
    model.set_model_number(loadModelInfo() + 1);

    const std::vector<Fork> forks = publishContent(connection);
    publishTables(connection);
    // The manifests carry the new number, which is why it is settled before they are made.
    store(connection, userManifestResponseCacheKey(),
          makeManifests(connection, model.model_number()));
    store(connection, QStringLiteral("model_info"), model);
    transaction.commit();

    // Waits for the commit: if that fails, the old model still stands and nothing it refers to has
    // been removed.
    removeLeftovers(connection, forks);
    return model.model_number();
}

// False when these words are no such change.
bool changeClient(const QStringList& words)
{
    const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
    const ucgid_t id = words.value(1).toULongLong();
    if (words.size() == 3 && words[0] == "rename")
        renameClient(connection, id, words[2]);
    else if (words.size() == 3 && words[0] == "move")
        moveClient(connection, id, words[2].toULongLong());
    else if (words.size() == 2 && words[0] == "delete")
        deleteClient(connection, id);
    else
        return false;
    return true;
}

} // namespace

int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    const QStringList words = application.arguments().mid(1);
    if (words.isEmpty()) {
        std::fputs(kUsage, stderr);
        return 1;
    }
    // New files can be written by their owner only: a mode of 0666 becomes 0644.
    setUmask(022);
    // A write to a closed connection then fails with an error instead of ending the process.
    ignoreSigPipe();
    initMetaTypesAndNetworkLayer(true);
    // The log's folder comes from these paths, so they are set up before logging.
    if (!initServerPaths(defaultServerBasePath()))
        return 1;
    setupLogging(logFolderPath() + "/ztmodel.log", kLogInfo, false, "MDL");
    ZT::setDatabaseMgrClassName(QStringLiteral("model"));

    // Changes of clients end here, without touching the bus or the model. "update" with more words
    // lands here too and gets the usage text.
    if (words != QStringList{"update"}) {
        try {
            if (changeClient(words))
                return 0;
            std::fputs(kUsage, stderr);
        } catch (const std::exception& error) {
            std::fprintf(stderr, "ztmodel: %s\n", error.what());
        }
        return 1;
    }

    msg::nats::MessagingController bus(nullptr);
    connectToBus(bus);
    const auto announce = [&](const char* subject) { bus.publish({subject, {}, {}}); };
    announce(nats_subjects::kServerUpdateModelStarted);
    int exitCode = 0;
    try {
        std::printf("%d\n", updateModel());
        // Sent only after updateModel() has returned, so listeners find the new model committed.
        announce(nats_subjects::kServerUpdateModelFinishedFilesetsBuild);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "ztmodel: %s\n", error.what());
        exitCode = 1;
    }
    // Sent after a failure as well, so that each start announced above is followed by an end.
    announce(nats_subjects::kServerUpdateModelFinished);
    return exitCode;
}
