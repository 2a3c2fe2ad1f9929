// The directory as rules see it: who is in a group, and which entries stand for a client. Once it
// is made, any number of threads may ask.
#pragma once

#include "admindb/directories/directory_extract.h"
#include "smartgroups/rules/expression.h"

#include <QHash>

namespace ZT {

class LDAPDataCache {
public:
    // The rows ascend by id. Of those with one distinguished name the first counts that is neither
    // stale nor an orphan, else the first that is no orphan, else the first. Whoever is a member by
    // another one's row is one by that which counts.
    explicit LDAPDataCache(std::vector<LDAPExtractInformation> rows);
    LDAPDataCache(const LDAPDataCache&) = delete;
    LDAPDataCache& operator=(const LDAPDataCache&) = delete;

    size_t count() const { return m_count; }

    // The group itself, and what is in it or is copied by a clone in it. Its name must be spelled
    // as it is stored. An entry may come more than once.
    std::vector<quint32> membersOf(const DirectoryGroup& group) const;

    // Both append, and ignore case. An empty name stands for nobody.
    void findUser(const QString& shortName, DirectoryEntries& entries) const;
    void findComputer(const QString& name, DirectoryEntries& entries) const;

private:
    using Entry = LDAPExtractInformation;
    // Entries by the hash of a name in lower case, ascending: half the work of a hash table that
    // holds all these names.
    struct Named {
        size_t hash;
        const Entry* entry;
    };
    using NameIndex = std::vector<Named>;

    static void find(const NameIndex& index, QString Entry::*name, const QString& wanted,
                     DirectoryEntries& entries);
    QHash<quint32, quint32> chooseAmongNamesakes();
    const Entry* cloneOf(quint32 id) const;

    const std::vector<Entry> m_rows;
    size_t m_count = 0;
    // These two without the clones, which are most of the rows and bear their original's name.
    QHash<QString, const Entry*> m_byDn;
    QHash<quint32, quint32> m_typeById;
    // What is in each entry, and for a clone what it copies: a walk needn't look at the rows.
    QHash<quint32, std::vector<quint32>> m_contents;
    NameIndex m_byUidPart;
    NameIndex m_byPrettyName;
};

} // namespace ZT
