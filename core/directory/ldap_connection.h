// One session with one directory server. It belongs to one thread; every failure throws
// `ldap_error`, after which the connection is of no more use. No call waits without end.
//
// It holds the server's password: never log its record. The process must ignore SIGPIPE.
#pragma once

#include "admindb/directories/directory_servers.h"
#include "directory/ldap_error.h"

#include <QDeadlineTimer>
#include <QStringList>

#include <chrono>
#include <functional>
#include <map>

struct ldap;

struct AttributeNameOrder {
    bool operator()(const QString& a, const QString& b) const
    {
        return a.compare(b, Qt::CaseInsensitive) < 0;
    }
};
// The attributes of an entry, whatever the case of their names. Empty values are left out, and so
// is an attribute that has no others.
using KeyValues = std::map<QString, QStringList, AttributeNameOrder>;

// Empty when the entry hasn't got the attribute.
QStringList allValues(const KeyValues& attributes, const QString& name);
QString firstValue(const KeyValues& attributes, const QString& name);

struct LDAPEntry {
    QString dn; // as the server spells it
    KeyValues attributes;
};

struct LDAPSearch {
    enum Scope { BaseOnly, Subtree };

    const char* name; // in the text of a failure
    QString base;
    Scope scope;
    QString filter; // outside values go through escapeFilterValue
    QStringList attributes;
    int pageSize = 0; // 0: everything in one answer
};

struct LDAPTimeouts {
    std::chrono::seconds network{30};      // for connecting, and for the TLS handshake
    std::chrono::seconds answer{120};      // for a bind, and for each page of a search
    std::chrono::seconds extraction{3600}; // for all searches together
};

class LDAPConnection {
public:
    explicit LDAPConnection(const DB_LDAPServer& server, LDAPTimeouts timeouts = {});
    ~LDAPConnection();
    LDAPConnection(const LDAPConnection&) = delete;
    LDAPConnection& operator=(const LDAPConnection&) = delete;

    // Makes the handle, without any traffic yet.
    void init();
    // Connects and binds; anonymously without a user name.
    void authenticate(const QString& userName, const QString& password);

    // The root DSE, empty when the server shows none. Its first naming context becomes the search
    // base.
    KeyValues findRootDN();
    // An entry that doesn't exist throws; one that the server keeps to itself is empty.
    KeyValues findBaseDN(const QString& dn);

    const QString& searchBase() const { return m_searchBase; }
    void setSearchBase(const QString& dn) { m_searchBase = dn; }

    // Returns only when `handler` has had all entries, and gives their number. The next page is
    // under way while it runs, so it must not search itself.
    qint64 search(const LDAPSearch& search, const std::function<void(LDAPEntry&&)>& handler);

private:
    void setUpTls();
    QString reasonForNoContact() const;
    KeyValues readEntry(const char* name, const QString& dn, const char* filter,
                        const QStringList& attributes);
    int requestPage(const LDAPSearch& search, QByteArray cookie);

    ldap* m_handle = nullptr;
    const DB_LDAPServer m_server;
    const LDAPTimeouts m_timeouts;
    const QDeadlineTimer m_deadline;
    qint64 m_entriesRead = 0;
    QString m_searchBase;
    QString m_caFile; // that the certificate is checked against
    bool m_authenticated = false;
};

QString escapeFilterValue(const QString& value);

// The CA bundle of the installation's Python; empty when there is none.
QString caCertificatePath();

// Of a gpb_server::LDAPProtocol; empty for any other number.
QString ldapConnectionTypeName(int kind);
