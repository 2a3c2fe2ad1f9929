// Real databases for tests.
//
//     class FolderTest : public testing::Test {
//     protected:
//         TestDatabase database; // fresh for each test, with the system's schema
//     };
//
//     TEST_F(FolderTest, RenamesAFolder)
//     {
//         database.run("INSERT INTO admin.folder (id, name) VALUES (1000, 'old')");
//         renameFolder(database.connection(), 1000, "new");
//         EXPECT_EQ(database.read("SELECT name FROM admin.folder WHERE id = 1000"), "new");
//     }
//
// The environment points to the latest TestDatabase: what asks ZT::DatabaseMgr for a connection, on
// any thread, and every program that the test starts, get it without being told.
#pragma once

#include "runtime/db/database_mgr.h"

#include <QString>
#include <QTemporaryDir>

#include <memory>

// PostgreSQL with a pooler in front. All tests of a build share one; a test that stops it, or kills
// what isn't its own, makes one for itself.
class DatabaseServer {
public:
    static DatabaseServer& shared();
    DatabaseServer();

    void stop() { control("stop server"); }
    void start() { control("start server"); }
    void stopPooler() { control("stop pooler"); }
    void startPooler() { control("start pooler"); }

    const QString& folder() const { return m_folder; } // PGHOST
    const QString& schemaTemplate(); // the database that fresh ones are copied from

private:
    explicit DatabaseServer(const QString& notes);
    void control(const char* arguments);

    std::unique_ptr<QTemporaryDir> m_ownNotes;
    QString m_folder;
    QString m_template;
};

class TestDatabase {
public:
    // Pooled is how the programs run unless told otherwise.
    enum Road { Direct = 9432, Pooled = 9433 };

    explicit TestDatabase(Road road = Pooled, DatabaseServer& server = DatabaseServer::shared());
    ~TestDatabase();
    TestDatabase(const TestDatabase&) = delete;
    TestDatabase& operator=(const TestDatabase&) = delete;

    const QString& name() const { return m_name; }
    // The calling thread's connection, as the programs get it.
    ZT::DatabaseConnectionPtr connection() const { return ZT::DatabaseMgr::getConnection(); }

    // These go past the code under test, with all rights and on a connection of their own: they see
    // only what has been committed.
    void run(const QString& sql);
    QString read(const QString& sql); // column 0 of the first row; empty without one

    // How many connections the server has open to this database, the fixture's own left out.
    int connectionCount();
    // Ends them as an administrator or a crash would.
    void killConnections();

private:
    DatabaseServer& m_server;
    QString m_name;
};
