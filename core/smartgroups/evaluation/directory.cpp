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
    chooseAmongNamesakes();
    m_byId.reserve(m_byDn.size());
    m_byUidPart.reserve(m_byDn.size());
    m_byPrettyName.reserve(m_byDn.size());
    for (const Entry& entry : m_rows) {
        if (!isClone(entry)) {
            if (m_byDn.value(entry.dn) != &entry)
                continue;
            m_byId.insert(entry.id, &entry);
            m_byUidPart.insert(entry.uid_part.toLower(), entry.id);
            m_byPrettyName.insert(entry.pretty_name.toLower(), entry.id);
        }
        m_byParent[entry.parent_id].push_back(&entry);
        ++m_count;
    }
}

const LDAPExtractInformation* LDAPDataCache::entryOf(quint32 id) const
{
    if (const Entry* const entry = m_byId.value(id))
        return entry;
    const auto row = std::ranges::lower_bound(m_rows, id, {}, &Entry::id);
    return row != m_rows.end() && row->id == id && isClone(*row) ? &*row : nullptr;
}

void LDAPDataCache::chooseAmongNamesakes()
{
    m_byDn.reserve(qsizetype(m_rows.size()) - std::ranges::count_if(m_rows, isClone));
    for (const Entry& entry : m_rows) {
        if (isClone(entry))
            continue;
        const Entry*& chosen = m_byDn[entry.dn];
        if (!chosen) {
            chosen = &entry;
        } else if (entry.flags == Entry::kOrphan) {
            logMessage(kLogDebug, "failed insert ok, has orphan flag %1 %2", entry.dn, entry.id);
        } else if (chosen->flags == Entry::kOrphan) {
            logMessage(kLogDebug, "orphan already inserted - update for %1 %2", entry.dn, entry.id);
            chosen = &entry;
        }
    }
}

DirectoryMembers LDAPDataCache::membersOf(const DirectoryGroup& group) const
{
    const Entry* const top = m_byDn.value(group.dn);
    if (group.dn.isEmpty() || !top || top->type != gpb_server::LDAPTypeGroup)
        return {};
    DirectoryMembers members;
    QSet<quint32> copiedClones; // clones may copy each other
    std::vector<const Entry*> waiting{top};
    while (!waiting.empty()) {
        const Entry* const entry = waiting.back();
        waiting.pop_back();
        if (isClone(*entry)) {
            const Entry* const original = entryOf(entry->original_id);
            if (!original || copiedClones.contains(original->id))
                continue;
            if (isClone(*original))
                copiedClones.insert(original->id);
            waiting.push_back(original);
        } else if (entry->type == gpb_server::LDAPTypeUser ||
                   entry->type == gpb_server::LDAPTypeComputer) {
            members.insert(entry->id);
        } else if (entry->type == gpb_server::LDAPTypeGroup && !members.contains(entry->id)) {
            members.insert(entry->id);
            const auto children = m_byParent.constFind(entry->id);
            if (children != m_byParent.cend() && (group.isRecursive || entry == top))
                waiting.insert(waiting.end(), children->begin(), children->end());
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
