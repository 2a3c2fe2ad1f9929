/*
 * Gives tests real PostgreSQL databases through the script tools/postgres. A DatabaseServer
 * borrows a server from the script and keeps its folder; a TestDatabase copies the server's
 * template into a database of its own, points the PG* variables to it and drops it at the end. The
 * fixture's own statements go through runAsOwner(), straight to port 9432, so they depend neither
 * on the road under test nor on the thread's connection.
 */
#include "support/database.h"

#include "runtime/text.h"
#include "support/locations.h"

#include <QCoreApplication>
#include <QProcess>

#include <libpq-fe.h>

#include <atomic>
#include <stdexcept>

namespace {

// Gives what the script printed, without the line end. A script that can't be started, takes over
// 60 seconds or ends with another code than 0 throws.
QString postgresTool(const QStringList& arguments)
{
    QProcess tool;
    tool.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    tool.start(sourcePath("tools/postgres"), arguments);
    if (!tool.waitForFinished(60000) || tool.exitCode() != 0)
        throw std::runtime_error("tools/postgres " + arguments.join(' ').toStdString() + " failed");
    return QString::fromUtf8(tool.readAllStandardOutput()).trimmed();
}

QString lend(const QString& notes)
{
    return postgresTool({"lend", notes, QString::number(QCoreApplication::applicationPid())});
}

// One statement on a connection of its own, as the server's owner.
QString runAsOwner(const DatabaseServer& server, const QString& database, const QString& sql)
{
    // libpq takes a host that begins with a slash as the folder of a Unix socket. The application
    // name is what connectionCount() and killConnections() leave out.
    const QString target =
        fillText("host=%1 port=9432 user=postgres dbname=%2 application_name=tests",
                 server.folder(), database);
    // A failed connection needs no check here: PQexec() then gives no result, whose status is a
    // fatal error, and the throw below reports it.
    const std::unique_ptr<PGconn, decltype(&PQfinish)> connection(PQconnectdb(target.toUtf8()),
                                                                  PQfinish);
    PQsetNoticeProcessor(
        connection.get(), [](void*, const char*) {}, nullptr);
    const ZT::DatabaseResult result(PQexec(connection.get(), sql.toUtf8()));
    const auto status = PQresultStatus(result.get());
    if (status != PGRES_COMMAND_OK && status != PGRES_TUPLES_OK)
        throw std::runtime_error(PQerrorMessage(connection.get()) + sql.toStdString());
    // A NULL in the first column reads as empty, like a missing row.
    return PQntuples(result.get()) > 0 ? QString::fromUtf8(PQgetvalue(result.get(), 0, 0))
                                       : QString();
}

} // namespace

DatabaseServer& DatabaseServer::shared()
{
    static DatabaseServer server(buildPath("tests"));
    return server;
}

DatabaseServer::DatabaseServer(const QString& notes) : m_folder(lend(notes)) {}

// The notes folder must exist before lend() uses its path, so m_ownNotes has to stay declared
// before m_folder.
DatabaseServer::DatabaseServer()
    : m_ownNotes(std::make_unique<QTemporaryDir>()), m_folder(lend(m_ownNotes->path()))
{}

void DatabaseServer::control(const char* arguments)
{
    // Takes exactly two words, as the folder goes between them: "stop server" becomes `stop
    // <folder> server`.
    const QStringList words = QString(arguments).split(' ');
    postgresTool({words[0], m_folder, words[1]});
}

const QString& DatabaseServer::schemaTemplate()
{
    if (m_template.isEmpty())
        m_template = postgresTool({"template", m_folder});
    return m_template;
}

TestDatabase::TestDatabase(Road road, DatabaseServer& server) : m_server(server)
{
    static std::atomic<int> count;
    // The process id keeps test programs that share a server apart, the count the databases of one
    // program: test_4711_1, then test_4711_2.
    m_name = fillText("test_%1_%2", QCoreApplication::applicationPid(), ++count);
    runAsOwner(
        server, "postgres",
        fillText("CREATE DATABASE %1 OWNER django TEMPLATE %2", m_name, server.schemaTemplate()));
    qputenv("PGHOST", server.folder().toUtf8());
    qputenv("PGPORT", QByteArray::number(road));
    qputenv("PGDATABASE", m_name.toUtf8());
    // The thread may still hold a connection to an earlier database; the next one it asks for
    // follows the variables set above.
    ZT::DatabaseMgr::releaseThreadConnection();
}

TestDatabase::~TestDatabase()
{
    // This thread gives up its connection first; FORCE then ends those that others still hold.
    ZT::DatabaseMgr::releaseThreadConnection();
    try {
        runAsOwner(m_server, "postgres", fillText("DROP DATABASE %1 WITH (FORCE)", m_name));
    } catch (const std::runtime_error&) {
        // The test has left its server stopped.
    }
}

void TestDatabase::run(const QString& sql)
{
    runAsOwner(m_server, m_name, sql);
}

QString TestDatabase::read(const QString& sql)
{
    return runAsOwner(m_server, m_name, sql);
}

int TestDatabase::connectionCount()
{
    return read("SELECT count(*) FROM pg_stat_activity WHERE datname = current_database() AND "
                "application_name <> 'tests'")
        .toInt();
}

void TestDatabase::killConnections()
{
    // Waits up to 5 seconds for each connection to end, so that a test normally finds them gone
    // afterwards.
    run("SELECT pg_terminate_backend(pid, 5000) FROM pg_stat_activity WHERE "
        "datname = current_database() AND application_name <> 'tests'");
}
