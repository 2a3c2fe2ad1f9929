/*
 * Runs a slapd or Samba server for a test, and the importer that reads from it. The constructor
 * starts tools/directory and returns once the server answers a search; later changes go through
 * the LDAP command line tools, with the account that record() describes. storeDirectoryServer()
 * puts such a record into the database for the importer, and extractedRows() turns the resulting
 * rows into short text to compare. ImporterProcess follows the importer by the part of the log
 * written since its start.
 */
#include "support/directory_server.h"

#include "directory/extract_table.h"
#include "runtime/db/query.h"
#include "runtime/paths.h"
#include "support/locations.h"
#include "support/wait_for.h"
#include "transport/crypto/database_key.h"

#include <QTcpServer>

#include <gtest/gtest.h>

QString ldif(const QString& name, const QString& classes, const QStringList& lines)
{
    QStringList entry{"dn: " + name + ",$BASE"};
    for (const QString& objectClass : classes.split(' '))
        entry.append("objectClass: " + objectClass);
    // For "cn=alice,ou=People" this adds "cn: alice". An RDN with an escape or several values
    // can't be turned into an attribute by replacing text, so the caller gives those lines. An
    // escaped comma is caught as well, since the cut leaves its backslash at the end.
    if (QString rdn = name.section(',', 0, 0); !rdn.contains('\\') && !rdn.contains('+'))
        entry.append(rdn.replace('=', ": "));
    // The blank line ends an LDIF entry, so results can simply be joined.
    return (entry + lines).join('\n').replace("$BASE", kDirectoryBase) + "\n\n";
}

DirectoryServer::DirectoryServer(const QString& certificates, const QString& entries, Kind kind)
    : m_kind(kind)
{
    QFile file(m_folder.filePath("entries.ldif"));
    file.open(QIODevice::WriteOnly);
    file.write(entries.toUtf8());
    file.close();

    m_process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    // Another test may take a port between its choice and its use.
    for (int attempt = 0; attempt < 3; ++attempt) {
        QStringList arguments{kind == Samba ? "samba" : "slapd", m_folder.path(), certificates};
        if (kind == Slapd) {
            // Both listen at once, so the system has to choose two different ports. They close at
            // the end of this block, which frees the ports before the server starts.
            QTcpServer plain, tls;
            plain.listen(QHostAddress::LocalHost);
            tls.listen(QHostAddress::LocalHost);
            m_port = plain.serverPort();
            m_tlsPort = tls.serverPort();
            arguments << QString::number(m_port) << QString::number(m_tlsPort) << file.fileName();
        }
        m_process.start(sourcePath("tools/directory"), arguments);
        // Searches the root entry with the server's account. The password file is read anew for
        // each try, so it may appear while the server is starting.
        const auto answers = [this] {
            QProcess client;
            client.start("ldapsearch", clientArguments() + QStringList{"-s", "base", "-b", ""});
            return client.waitForFinished() && client.exitCode() == 0;
        };
        const auto hasEnded = [this] { return m_process.state() == QProcess::NotRunning; };
        // waitForFinished(50) is the pause between tries and also lets QProcess notice an exit.
        // The wait ends when the server answers or when its process ends, so hasEnded() must be
        // asked again to tell the two apart.
        if (waitFor([&] { return m_process.waitForFinished(50) || hasEnded() || answers(); },
                    110000) &&
            !hasEnded()) {
            // Slapd got its entries as a file among its arguments; Samba takes them over LDAP,
            // once it answers.
            if (kind == Samba)
                add(entries);
            return;
        }
        // Ends a server that is running but silent, since m_process can't start another before.
        // For slapd, the next attempt chooses new ports.
        kill();
    }
    throw std::runtime_error("the directory server does not start");
}

// Waits for the end, so that nothing answers any more when this returns. A second call, as from
// the destructor after a test's own, does no harm.
void DirectoryServer::kill()
{
    m_process.kill();
    m_process.waitForFinished();
}

DB_LDAPServer DirectoryServer::record(int serverType, int protocol) const
{
    DB_LDAPServer server;
    server.host = "127.0.0.1";
    // Protocol 1 gets the TLS port, all others the plain one: record(2) of a Samba server has port
    // 389, record(2, 1) has 636.
    server.port = protocol == 1 ? m_tlsPort : m_port;
    server.base_dn = kDirectoryBase;
    server.username =
        m_kind == Samba ? "Administrator@EXAMPLE.ORG" : QString("cn=importer," + kDirectoryBase);
    QFile password(m_folder.filePath("password"));
    if (password.open(QIODevice::ReadOnly))
        server.password = password.readAll().trimmed();
    server.server_type = serverType;
    server.protocol = protocol;
    return server;
}

QStringList DirectoryServer::clientArguments() const
{
    // Only the account is taken from the record, so its type doesn't matter. The tools use the
    // plain port with a simple bind.
    const DB_LDAPServer server = record(0);
    return {"-x", "-H",           fillText("ldap://127.0.0.1:%1", m_port), "-D", server.username,
            "-w", server.password};
}

void DirectoryServer::runClient(const QString& program, const QStringList& arguments,
                                const QString& input)
{
    QProcess client;
    client.start(program, clientArguments() + arguments);
    client.write(QString(input).replace("$BASE", kDirectoryBase).toUtf8());
    // ldapadd and ldapmodify read changes up to the end of their input; left open, it would keep
    // them waiting until the timeout.
    client.closeWriteChannel();
    if (!client.waitForFinished(60000) || client.exitCode() != 0)
        throw std::runtime_error(client.readAllStandardError().toStdString());
}

qint64 storeDirectoryServer(TestDatabase& database, const DB_LDAPServer& server)
{
    ZT::DatabaseQuery insert(
        database.connection(),
        "INSERT INTO admin.ldap_server (host, port, base_dn, username, password, server_type, "
        "display_name, extraction_interval, flags, orphan_limit_pcnt, protocol, server_cert_check, "
        "keep_removed) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) RETURNING id");
    // The values must stay in the order of the columns above.
    insert.bindValues(server.host, int(server.port), server.base_dn, server.username,
                      encryptUsingDBEncryptionKey(server.password.toUtf8()), server.server_type,
                      server.display_name, server.extraction_interval, server.flags,
                      server.orphan_limit_pcnt, server.protocol, server.server_cert_check,
                      server.keep_removed);
    return insert.scalarLongLong();
}

QStringList extractedRows(TestDatabase& database, qint64 serverId, const QString& table)
{
    // p is the row's parent and o the row it is a clone of. A row without a DN is shown as "parent
    // > original", any other by DN, name and account. The last column tells whether the row is in
    // its place: it is a clone, its DN is its RDN plus the parent's DN, or it is a top row with
    // parent 0 and no RDN.
    ZT::DatabaseQuery query(database.connection(), fillText(R"(
        SELECT r.type,
            CASE WHEN r.dn IS NULL THEN concat(p.dn, ' > ', o.dn)
                 ELSE concat_ws(' ', r.dn, '''' || r.pretty_name || '''', NULLIF(r.uid_part, '')) END
            || CASE WHEN r.flags & 4 <> 0 THEN ' (gone ' || r.disappeared_times_count || ')' ELSE '' END,
            r.dn IS NULL OR r.dn = r.rdn || ',' || p.dn OR (r.parent_id = 0 AND r.rdn = '')
        FROM admin.%1 r LEFT JOIN admin.%1 p ON p.id = r.parent_id
        LEFT JOIN admin.%1 o ON o.id = r.original_id WHERE r.server_id = ?)",
                                                            table));
    query.bindValues(serverId);
    QStringList rows;
    while (query.next()) {
        const char* const type = query.valueBool(2)
                                     ? stringForLDAPType(LDAPExtractionType(query.valueInt(0)))
                                     : "MISPLACED";
        // The comma goes with the base, in any case of letters: "cn=alice,DC=example,DC=org"
        // becomes "cn=alice". The row of the base itself has no comma before it and keeps its DN.
        rows.append(fillText(
            "%1 %2", type, query.valueString(1).remove(',' + kDirectoryBase, Qt::CaseInsensitive)));
    }
    rows.sort();
    return rows;
}

// The log may hold lines of earlier importers. Its size is taken before the process starts, so
// that log() begins after them; a missing file counts as 0.
ImporterProcess::ImporterProcess(const QStringList& arguments)
    : m_log(logFolderPath() + "/ztldap.log"), m_logStart(QFileInfo(m_log).size())
{
    process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    process.start(buildPath("bin/ztldap"), arguments);
    process.waitForStarted();
}

// The importer is ended first, so that the log no longer grows when a failed test prints its last
// 20000 bytes.
ImporterProcess::~ImporterProcess()
{
    process.kill();
    process.waitForFinished();
    if (testing::Test::HasFailure())
        fprintf(stderr, "%s", log().right(20000).constData());
}

QByteArray ImporterProcess::log() const
{
    QFile file(m_log);
    return file.open(QIODevice::ReadOnly) && file.seek(m_logStart) ? file.readAll() : QByteArray();
}

bool ImporterProcess::waitForLog(const QByteArray& text, int timeoutMs)
{
    return waitFor([&] { return log().contains(text); }, timeoutMs);
}

bool ImporterProcess::waitForTick()
{
    const auto begun = [this] { return log().count("Check if some extractions are needed"); };
    // The text marks the beginning of a tick. With 3 so far, the 4th begins after this call, and
    // the 5th shows that the 4th has ended.
    const auto before = begun();
    return waitFor([&] { return begun() >= before + 2; }, 60000);
}
