#include "runtime/db/database_mgr.h"

#include "runtime/db/query.h"
#include "runtime/log.h"
#include "runtime/paths.h"

#include <QMutex>
#include <QThread>

#include <libpq-fe.h>

#include <mutex>
#include <stdexcept>

namespace {

thread_local ZT::DatabaseConnectionPtr threadConnection;

struct ProcessName {
    QMutex mutex;
    QString value = QStringLiteral("admin");
};

ProcessName& processName()
{
    static ProcessName name;
    return name;
}

} // namespace

namespace ZT {

QString databaseMgrClassName()
{
    QMutexLocker lock(&processName().mutex);
    return processName().value;
}

void setDatabaseMgrClassName(const QString& name)
{
    QMutexLocker lock(&processName().mutex);
    processName().value = name;
}

// Clients' names are compared without regard to case, by the database as well.
static void warnOfForeignLocale(const DatabaseConnectionPtr& connection)
{
    DatabaseQuery query(connection, "SELECT lower('MÜLLI') = 'mülli'");
    if (query.next() && !query.valueBool(0))
        logMessage(kLogWarn, "The database's locale doesn't know all letters: names that differ "
                             "only in case can become two clients. Restore a backup into a "
                             "database that was made with the locale C.UTF-8.");
}

DatabaseConnectionPtr DatabaseMgr::getConnection(const QString& name)
{
    if (threadConnection)
        threadConnection->ensureOpen();
    else
        threadConnection = createConnection(name, true);
    return threadConnection;
}

DatabaseConnectionPtr DatabaseMgr::createConnection(const QString& name, bool forThread)
{
    const auto connection = std::make_shared<DatabaseConnection>(
        forThread ? fillText("%1-%2", name, qint64(QThread::currentThread())) : name);
    connection->ensureOpen();
    return connection;
}

DatabaseConnectionPtr DatabaseMgr::createConnectionLogged(const QString& name)
{
    static std::once_flag once;
    std::call_once(once, [] {
        logMessage(kLogInfo, "libpq version is %1, the name of the database %2", PQlibVersion(),
                   qEnvironmentVariable("PGDATABASE", QStringLiteral("mdm")));
        logMessage(kLogInfo, "Connecting to PG database mdm on port %1", databasePort());
    });
    return createConnection(name, false);
}

void DatabaseMgr::ensureDbOpen(const DatabaseConnectionPtr& connection)
{
    connection->ensureOpen();
}

void DatabaseMgr::releaseThreadConnection(const QString&)
{
    threadConnection.reset();
}

bool DatabaseMgr::openAdminDatabase(const QString& name)
{
    try {
        if (threadConnection)
            threadConnection->ensureOpen();
        else
            threadConnection = createConnectionLogged(name);
        // Ids that an earlier run of the directory extraction took are not given again.
        threadConnection->execute("SELECT admin.reset_ldap_extract_tmp_number_fountain()");
        warnOfForeignLocale(threadConnection);
        return true;
    } catch (const DatabaseSQLException& exception) {
        logMessage(kLogFatal, "database open failure: %1", exception.what());
        removeDatabaseConnection(name);
        return false;
    }
}

int DatabaseMgr::openAdminDatabaseAtStartup()
{
    return openAdminDatabase(databaseMgrClassName()) ? 0 : -1;
}

} // namespace ZT

void removeDatabaseConnection(const QString& name)
{
    ZT::DatabaseMgr::releaseThreadConnection(name);
}

int removeAdminDatabaseConnection()
{
    removeDatabaseConnection(ZT::databaseMgrClassName());
    return 0;
}

unsigned databasePort()
{
    if (qEnvironmentVariableIsSet("PGPORT"))
        return qEnvironmentVariable("PGPORT").toUInt();
    if (isClientDaemonMode())
        return 9444;
    return qgetenv("SKIP_PGBOUNCER") == "1" ? 9432 : 9433;
}
