// A real directory server for one test (tools/directory), and the program that imports from it.
//
//     DirectoryServer slapd(ca.folder(), ldif("cn=alice", "inetOrgPerson", {"sn: Archer"}));
//     const qint64 id = storeDirectoryServer(database, slapd.record(2));
//     ImporterProcess importer;
//
// Names are written without the base, "dc=example,dc=org".
#pragma once

#include "admindb/directories/directory_servers.h"
#include "support/database.h"

#include <QProcess>
#include <QTemporaryDir>

inline const QString kDirectoryBase = QStringLiteral("dc=example,dc=org");

// One entry. It gets the value of its RDN as an attribute, if that is a plain one; `classes` are
// separated by blanks; "$BASE" in `lines` stands for the base.
QString ldif(const QString& name, const QString& classes, const QStringList& lines = {});

class DirectoryServer {
public:
    enum Kind { Slapd, Samba }; // Samba needs Network::Own

    // Throws std::runtime_error when it doesn't come up, as does a change that is refused.
    DirectoryServer(const QString& certificates, const QString& entries, Kind kind = Slapd);
    ~DirectoryServer() { kill(); }

    void kill();
    void add(const QString& entries) { runClient("ldapadd", {}, entries); }
    void modify(const QString& changes) { runClient("ldapmodify", {}, changes); }
    void remove(const QString& name) { runClient("ldapdelete", {name + ',' + kDirectoryBase}); }

    // As an administrator would enter it; the numbers are those of gpb_server::LDAPServerType and
    // LDAPProtocol.
    DB_LDAPServer record(int serverType, int protocol = 0) const;
    QStringList clientArguments() const; // for ldapsearch and its like

private:
    void runClient(const QString& program, const QStringList& arguments, const QString& input = {});

    const Kind m_kind;
    QTemporaryDir m_folder;
    quint16 m_port = 389, m_tlsPort = 636;
    QProcess m_process;
};

// Gives its id. The password needs the database key.
qint64 storeDirectoryServer(TestDatabase& database, const DB_LDAPServer& server);

// The published rows of a server, or its working rows, sorted and without the base:
//
//     "User cn=alice,ou=People 'Alice Archer' alice"   type, DN, pretty name and account name
//     "Clone cn=Staff > cn=alice,ou=People"            group and member
//
// Orphans end in " (gone 2)". A row that doesn't hang below its parent is "MISPLACED".
QStringList extractedRows(TestDatabase& database, qint64 serverId,
                          const QString& table = QStringLiteral("ldap_extract"));

// `ztldap` with the fixed folders of the test (own_folders.h), and what it has logged since it
// began.
class ImporterProcess {
public:
    explicit ImporterProcess(const QStringList& arguments = {"-i", "1"});
    ~ImporterProcess();

    QByteArray log() const;
    bool waitForLog(const QByteArray& text, int timeoutMs = 60000);
    // Until a tick that begins after this call has ended.
    bool waitForTick();

    QProcess process;

private:
    const QString m_log;
    const qint64 m_logStart;
};
