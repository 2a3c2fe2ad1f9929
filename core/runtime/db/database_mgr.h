// Hands every thread a connection of its own.
//
//     auto connection = ZT::DatabaseMgr::getConnection();
//     ZT::DatabaseTransaction transaction("rename item", connection);
//     ...
//     transaction.commit();
#pragma once

#include "runtime/db/connection.h"

namespace ZT {

// The name under which this process's connections appear on the server; "admin" unless the program
// sets another.
QString databaseMgrClassName();
void setDatabaseMgrClassName(const QString& name);

class DatabaseMgr {
public:
    // The calling thread's connection, open. Made on the first call, kept until the thread ends or
    // releases it. Throws as DatabaseConnection::ensureOpen does.
    static DatabaseConnectionPtr getConnection(const QString& name = databaseMgrClassName());
    // A connection outside the thread's slot; `forThread` adds the thread's address to its name.
    static DatabaseConnectionPtr createConnection(const QString& name, bool forThread);
    // The same, and the first call in the process logs where it connects.
    static DatabaseConnectionPtr createConnectionLogged(const QString& name);
    static void ensureDbOpen(const DatabaseConnectionPtr& connection);

    // Ends the calling thread's hold on its connection. It closes when no query or transaction is
    // left that uses it.
    static void releaseThreadConnection(const QString& name = databaseMgrClassName());

    // Opens the main thread's connection, or takes the one it has, and runs the start-up statement
    // of the schema. False, with a line in the log, when a statement fails; throws when the
    // database can't be reached.
    [[nodiscard]] static bool openAdminDatabase(const QString& name);
    // 0 on success, -1 on failure.
    [[nodiscard]] static int openAdminDatabaseAtStartup();
};

} // namespace ZT

void removeDatabaseConnection(const QString& name);
int removeAdminDatabaseConnection();

// PGPORT, or the port of the pooler (of the server itself with SKIP_PGBOUNCER=1).
unsigned databasePort();
