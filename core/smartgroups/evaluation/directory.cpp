/*
 * Answers which directory entries are in a group and which bear a client's names, out of tables
 * that are built once from the rows. The constructor first settles which row of each distinguished
 * name counts, then files memberships, types and names under that row's id. A group is walked from
 * id to id through these tables; a name is looked up by its hash in a sorted list. The tables
 * point into the rows, which therefore stay unchanged as long as the object lives, and lookups
 * only read, so they need no lock.
 */
#include "smartgroups/evaluation/directory.h"

#include "runtime/log.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <algorithm>

namespace {

bool isClone(const ZT::LDAPExtractInformation& entry)
{
    return entry.type == gpb_server::LDAPTypeClone || entry.type == gpb_server::LDAPTypeGroupClone;
}

// Of namesakes the one with the least counts. An orphan is the last resort: it is surely gone,
// while a server that can't be read at the moment may well be right.
int doubt(const ZT::LDAPExtractInformation& entry)
{
    // The orphan flag is tested first, so an entry that is both stale and an orphan gets 2, not 1.
    return entry.flags & ZT::LDAPExtractInformation::kOrphan ? 2 : entry.isStale ? 1 : 0;
}

} // namespace

namespace ZT {

LDAPDataCache::LDAPDataCache(std::vector<LDAPExtractInformation> rows) : m_rows(std::move(rows))
{
    // This has to come first: it fills m_byDn, whose size the lines below reserve by.
    const QHash<quint32, quint32> namesakes = chooseAmongNamesakes();
    m_typeById.reserve(m_byDn.size());
    m_byUidPart.reserve(m_byDn.size());
    m_byPrettyName.reserve(m_byDn.size());
    std::vector<quint32>* contents = nullptr;
    quint32 parent = 0; // whose contents these are: neighbours often have the same
    for (const Entry& entry : m_rows) {
        // A growing QHash moves its values, so the pointer holds only until the next insertion
        // into m_contents. The one insertion is here, and sets it anew.
        if (!contents || entry.parent_id != parent)
            contents = &m_contents[parent = entry.parent_id];
        std::vector<quint32>& place = *contents;
        if (isClone(entry)) {
            place.push_back(namesakes.value(entry.original_id, entry.original_id));
            ++m_count;
            continue;
        }
        // With rows 5 (stale, parent 2) and 9 (fresh, parent 3) of one name, namesakes holds 5 ->
        // 9. Row 5 then puts 9 into the contents of 2, and row 9 puts it into those of 3. Only row
        // 9 gets a type and names, and is counted.
        const quint32 counted = namesakes.value(entry.id, entry.id);
        if (counted == entry.id) {
            m_typeById.insert(entry.id, entry.type);
            m_byUidPart.push_back({qHash(entry.uid_part.toLower()), &entry});
            m_byPrettyName.push_back({qHash(entry.pretty_name.toLower()), &entry});
            ++m_count;
        } else if (entry.flags & Entry::kOrphan) {
            continue; // it has left this place
        }
        place.push_back(counted);
    }
    std::ranges::sort(m_byUidPart, {}, &Named::hash);
    std::ranges::sort(m_byPrettyName, {}, &Named::hash);
}

const LDAPExtractInformation* LDAPDataCache::cloneOf(quint32 id) const
{
    // The binary search relies on rows that ascend by id. For an id that is absent it stops at the
    // next higher one or at the end, hence both tests.
    const auto row = std::ranges::lower_bound(m_rows, id, {}, &Entry::id);
    return row != m_rows.end() && row->id == id && isClone(*row) ? &*row : nullptr;
}

// Gives for the id of each row that is left out the id of the one that counts in its place.
QHash<quint32, quint32> LDAPDataCache::chooseAmongNamesakes()
{
    const qsizetype named = qsizetype(m_rows.size()) - std::ranges::count_if(m_rows, isClone);
    m_byDn.reserve(named);
    for (const Entry& entry : m_rows) {
        if (isClone(entry))
            continue;
        const Entry*& chosen = m_byDn[entry.dn];
        if (!chosen) {
            chosen = &entry;
        } else if (doubt(entry) < doubt(*chosen)) {
            // The comparison is strict, so of equally doubtful rows the first stays.
            logMessage(kLogDebug, "orphan already inserted - update for %1 %2", entry.dn, entry.id);
            chosen = &entry;
        } else if (entry.flags & Entry::kOrphan) {
            logMessage(kLogDebug, "failed insert ok, has orphan flag %1 %2", entry.dn, entry.id);
        }
    }
    QHash<quint32, quint32> namesakes;
    // As many names as rows that aren't clones means that no name came twice, and the second round
    // is spared.
    if (m_byDn.size() == named)
        return namesakes;
    for (const Entry& entry : m_rows) {
        if (isClone(entry))
            continue;
        if (const Entry* const chosen = m_byDn.value(entry.dn); chosen != &entry)
            namesakes.insert(entry.id, chosen->id);
    }
    return namesakes;
}

// Walks with a stack of its own instead of recursion. Say group 1 holds user 2 and group 3, which
// holds user 4: without isRecursive the result is 1, 3, 2, with it 1, 3, 4, 2. Users aren't marked
// as visited, so one who is in two groups comes twice.
std::vector<quint32> LDAPDataCache::membersOf(const DirectoryGroup& group) const
{
    const Entry* const top = m_byDn.value(group.dn);
    if (group.dn.isEmpty() || !top || top->type != gpb_server::LDAPTypeGroup)
        return {};
    std::vector<quint32> members;
    QSet<quint32> visited; // groups may hold each other, and clones copy each other
    const auto isFirstVisit = [&](quint32 id) {
        const qsizetype before = visited.size();
        visited.insert(id);
        return visited.size() > before;
    };
    std::vector<quint32> waiting{top->id};
    while (!waiting.empty()) {
        const quint32 id = waiting.back();
        waiting.pop_back();
        const auto type = m_typeById.constFind(id);
        // Clones have no type here, so an id without one may be a clone of which another clone is
        // a copy. It is followed to its original; any other unknown id is passed over.
        if (type == m_typeById.cend()) {
            if (const Entry* const clone = cloneOf(id); clone && isFirstVisit(id))
                waiting.push_back(clone->original_id);
        } else if (*type == gpb_server::LDAPTypeUser || *type == gpb_server::LDAPTypeComputer) {
            members.push_back(id);
        } else if (*type == gpb_server::LDAPTypeGroup && isFirstVisit(id)) {
            members.push_back(id);
            const auto contents = m_contents.constFind(id);
            if (contents != m_contents.cend() && (group.isRecursive || id == top->id))
                waiting.insert(waiting.end(), contents->begin(), contents->end());
        }
    }
    return members;
}

void LDAPDataCache::find(const NameIndex& index, QString Entry::*name, const QString& wanted,
                         DirectoryEntries& entries)
{
    if (wanted.isEmpty())
        return;
    const QString lower = wanted.toLower();
    // Different names may share a hash, so the names themselves are compared as well.
    for (const Named& named : std::ranges::equal_range(index, qHash(lower), {}, &Named::hash)) {
        if ((named.entry->*name).toLower() == lower)
            entries.append(named.entry->id);
    }
}

void LDAPDataCache::findUser(const QString& shortName, DirectoryEntries& entries) const
{
    find(m_byUidPart, &Entry::uid_part, shortName, entries);
}

void LDAPDataCache::findComputer(const QString& name, DirectoryEntries& entries) const
{
    find(m_byPrettyName, &Entry::pretty_name, name, entries);
}

} // namespace ZT
