/*
 * Keeps accepted device ids in a JSON file until the auth service has taken them. An id is written
 * first, then sent, and is removed when the service's callback runs; what is left over is sent
 * again by acceptRemainingCertificateRequests, unless its client is gone. All changes go through
 * changeFile.
 */
#include "admindb/clients/accepted_requests.h"

#include "rest/clients.h"
#include "runtime/db/query.h"
#include "runtime/host/files.h"
#include "runtime/log.h"
#include "runtime/paths.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QSaveFile>
#include <QThreadPool>

#include <mutex>

namespace {

// In a folder where only root may write.
QString filePath()
{
    return serverPaths().databaseFolder + QStringLiteral("/accepted_requests.json");
}

QStringList readFile()
{
    // Content that isn't a JSON array gives an empty list.
    return QJsonDocument::fromJson(readFileContents(filePath())).toVariant().toStringList();
}

void changeFile(const std::function<void(QStringList& deviceIds)>& change)
{
    static std::mutex mutex;
    // The lock spans reading, changing and writing; otherwise two threads could start from the
    // same list and one would lose its ids.
    const std::lock_guard lock(mutex);
    const QStringList before = readFile();
    QStringList after = before;
    change(after);
    if (after == before)
        return;
    // QSaveFile replaces the old file on commit, so readFile, which takes no lock, sees either the
    // old list or the new one. The permissions are narrowed before the ids are written.
    QSaveFile file(filePath());
    if (!file.open(QIODevice::WriteOnly) ||
        !file.setPermissions(QFile::ReadOwner | QFile::WriteOwner) ||
        file.write(QJsonDocument(QJsonArray::fromStringList(after)).toJson()) < 0 || !file.commit())
        logMessage(kLogFatal, "Can't write %1: %2", file.fileName(), file.errorString());
}

void remove(const QStringList& deviceIds)
{
    changeFile([&](QStringList& waiting) {
        // Takes out one entry per id: a device that was accepted twice waits twice, and the first
        // answer leaves the second entry in place.
        for (const QString& id : deviceIds)
            waiting.removeOne(id);
    });
}

void accept(const QStringList& deviceIds)
{
    AuthRestClient::instance().acceptCertificateSigningRequests(deviceIds, [deviceIds] {
        // The file work goes to the pool, away from the thread that runs the callback. The ids are
        // captured by copy, since both lambdas outlive this call.
        QThreadPool::globalInstance()->start([deviceIds] { remove(deviceIds); });
    });
}

} // namespace

void acceptCertificateRequests(const QStringList& deviceIds)
{
    changeFile([&](QStringList& waiting) { waiting += deviceIds; });
    accept(deviceIds);
}

void acceptRemainingCertificateRequests(const ZT::DatabaseConnectionPtr& connection)
{
    QStringList ofClients, ofOthers;
    for (const QString& id : readFile()) {
        ZT::DatabaseQuery isClient(
            connection, "SELECT EXISTS (SELECT FROM admin.user u JOIN admin.user_clone_group i "
                        "ON i.id = u.ucg_id WHERE u.unique_machine_id = ?)");
        isClient.bindValues(id);
        (isClient.scalarBool() ? ofClients : ofOthers) += id;
    }
    remove(ofOthers);
    if (ofClients.isEmpty())
        return;
    logMessage(kLogInfo, "The auth service is told again that these were accepted: %1",
               ofClients.join(QStringLiteral(", ")));
    accept(ofClients);
}
