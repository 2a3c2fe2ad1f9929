#include "smartgroups/evaluation/directory.h"

#include "runtime/log.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <algorithm>

namespace {

bool isClone(const ZT::LDAPExtractInformation& entry)
{
    return entry.type == gpb_server::LDAPTypeClone || entry.type == gpb_server::LDAPTypeGroupClone;
}

void find(const QMultiHash<QString, quint32>& index, const QString& name, DirectoryEntries& entries)
{
    if (name.isEmpty())
        return;
    for (auto [entry, end] = index.equal_range(name.toLower()); entry != end; ++entry)
        entries.append(*entry);
}

} // namespace

namespace ZT {

LDAPDataCache::LDAPDataCache(std::vector<LDAPExtractInformation> rows) : m_rows(std::move(rows))
{
    const std::vector<bool> isLeftOut = chooseAmongNamesakes();
    m_typeById.reserve(m_byDn.size());
    m_byUidPart.reserve(m_byDn.size());
    m_byPrettyName.reserve(m_byDn.size());
    for (size_t place = 0; place < m_rows.size(); ++place) {
        if (isLeftOut[place])
            continue;
        const Entry& entry = m_rows[place];
        if (!isClone(entry)) {
            m_typeById.insert(entry.id, entry.type);
            m_byUidPart.insert(entry.uid_part.toLower(), entry.id);
            m_byPrettyName.insert(entry.pretty_name.toLower(), entry.id);
        }
        m_contents[entry.parent_id].push_back(isClone(entry) ? entry.original_id : entry.id);
        ++m_count;
    }
}

const LDAPExtractInformation* LDAPDataCache::cloneOf(quint32 id) const
{
    const auto row = std::ranges::lower_bound(m_rows, id, {}, &Entry::id);
    return row != m_rows.end() && row->id == id && isClone(*row) ? &*row : nullptr;
}

// Gives for each row whether another one counts in its place.
std::vector<bool> LDAPDataCache::chooseAmongNamesakes()
{
    std::vector<bool> isLeftOut(m_rows.size());
    m_byDn.reserve(qsizetype(m_rows.size()) - std::ranges::count_if(m_rows, isClone));
    for (const Entry& entry : m_rows) {
        if (isClone(entry))
            continue;
        const Entry*& chosen = m_byDn[entry.dn];
        if (!chosen) {
            chosen = &entry;
            continue;
        }
        const Entry* other = &entry;
        if (entry.flags == Entry::kOrphan) {
            logMessage(kLogDebug, "failed insert ok, has orphan flag %1 %2", entry.dn, entry.id);
        } else if (chosen->flags == Entry::kOrphan) {
            logMessage(kLogDebug, "orphan already inserted - update for %1 %2", entry.dn, entry.id);
            std::swap(chosen, other);
        }
        isLeftOut[size_t(other - m_rows.data())] = true;
    }
    return isLeftOut;
}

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

void LDAPDataCache::findUser(const QString& shortName, DirectoryEntries& entries) const
{
    find(m_byUidPart, shortName, entries);
}

void LDAPDataCache::findComputer(const QString& name, DirectoryEntries& entries) const
{
    find(m_byPrettyName, name, entries);
}

} // namespace ZT
