// One server's rows of admin.ldap_extract_tmp while that server is being read: a tree with a row
// for the search base, for each level below it and for each object, and a clone under a group for
// each of its members.
//
// The rows are loaded once and merged in memory; nothing reaches the database before `write`. A row
// that the extraction doesn't come across is an orphan. Failed statements throw.
//
// An object has its row by its parent, its type and its name, whatever the spelling. What is stored
// keeps the spelling in which the name was first met, since smart filters hold it.
#pragma once

#include "directory/distinguished_name.h"
#include "runtime/db/connection.h"

#include <QHash>

#include <algorithm>
#include <deque>

// The numbers of gpb_server::LDAPExtractType. Levels between the base and an object are groups.
enum class LDAPExtractionType { Group = 1, User, Computer, Clone, Domain, GroupClone };
const char* stringForLDAPType(LDAPExtractionType type);

// The column `flags`.
constexpr int kExtractOrphaned = 0x4;
constexpr int kExtractOrphanProcessed = 0x10; // in admin.ldap_extract, by the admin server

class ExtractTable {
public:
    // Throws `ldap_error` for a base that is no DN.
    ExtractTable(const ZT::DatabaseConnectionPtr& connection, qint64 serverId,
                 const QString& baseDN);

    // An object that the server has shown. Without a pretty name it is called after its RDN. One
    // that doesn't lie below the base is left out, with a line in the log, and so is one whose DN
    // is longer than the database takes.
    void mergeObject(const QString& dn, LDAPExtractionType type, const QString& uidPart,
                     const QString& prettyName);
    // After all objects. Names that the extraction hasn't come across make no clone.
    void mergeMembers(const QString& groupDN, const QStringList& memberDNs);
    bool hasRow(const QString& dn) { return find(dn) != nullptr; }
    void removeDollarFromPrettyNameForComputers();

    bool isEmpty() const { return m_rows.empty(); }
    // What the safety margin compares. An orphan of an earlier extraction counts in neither: it
    // can't vanish again. A user whose account name is hidden counts as gone.
    qint64 countExtractRecords() const
    {
        return std::ranges::count(m_rows, false, &Row::wasOrphan);
    }
    qint64 countNewOrphans() const;
    // To the log: how many members had no row, and at DEBUG each orphan.
    void reportLDAPOrphans() const;
    void reportUnknownMembers() const;

    // These two run once, in the caller's transaction. A row that is as it was isn't written.
    void write();
    void updateDisappearedCounts();

private:
    struct Row {
        qint64 id = 0; // below 0: not stored yet; -1 is the first such row
        qint64 parentId = 0;
        qint64 originalId = 0; // of clones, which have none of the texts
        LDAPExtractionType type = LDAPExtractionType::Group;
        QString dn = {}, rdn = {}, uidPart = {};
        QString prettyName = {}, storedPrettyName = {};
        int flags = 0;               // as stored
        bool hasDisappeared = false; // its counter isn't 0
        bool hasNewUidPart = false;
        bool hasLostUidPart = false;
        bool isSeen = false;

        bool isClone() const { return originalId != 0; }
        bool wasOrphan() const { return flags & kExtractOrphaned; }
    };

    void load();
    Row& add(Row row);
    Row& findOrCreate(qint64 parentId, const QString& key, const QString& dn, const QString& rdn,
                      LDAPExtractionType type, const QString& uidPart);
    const Row* find(const QString& dn) const;
    void insertNewRows();
    void updateChangedRows();

    const ZT::DatabaseConnectionPtr m_connection;
    const qint64 m_serverId;
    const QString m_baseDN;
    const DistinguishedName m_base;

    std::deque<Row> m_rows; // they never move
    qint64 m_newRows = 0;
    QMultiHash<QString, Row*> m_byKey;               // of its name; all but the clones
    QHash<std::pair<qint64, qint64>, Row*> m_clones; // by group and member
    QHash<QString, const Row*> m_bySpelling; // members are mostly spelled like their entries
    qint64 m_unknownMembers = 0;
    QString m_unknownMember; // the first of them, and its group
};

// Of the working table.
void deleteAllLDAPOrphans(const ZT::DatabaseConnectionPtr& connection, qint64 serverId);
