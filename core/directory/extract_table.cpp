#include "directory/extract_table.h"

#include "directory/ldap_error.h"
#include "runtime/clock.h"
#include "runtime/db/fast_copy.h"
#include "runtime/db/read_row.h"
#include "runtime/db/row_stream.h"

#include <ldap.h>

using Type = LDAPExtractionType;

namespace {

// The indexes on names refuse more than about 2,700 bytes, and the whole extraction would fail.
constexpr qsizetype kLongestDNBytes = 2500;
constexpr qsizetype kLongestName = 800;

// "cn=alice" is called "Alice".
QString nameFromRdn(const QString& rdn)
{
    const QString value = rdn.mid(rdn.indexOf(QLatin1Char('=')) + 1);
    return value.left(1).toUpper() + value.mid(1);
}

// Below an empty base the stored names end in a comma.
QString keyOfStored(const QString& dn)
{
    DistinguishedName name(dn);
    if (!name.isValid() && dn.endsWith(QLatin1Char(',')))
        name = DistinguishedName(dn.chopped(1));
    return name.isValid() ? name.key() : dn;
}

} // namespace

const char* stringForLDAPType(Type type)
{
    constexpr const char* kNames[] = {"Group", "User",   "Computer",
                                      "Clone", "Domain", "Group Clone"};
    const size_t index = size_t(type) - 1;
    return index < std::size(kNames) ? kNames[index] : "Unknown (update stringForLDAPType)";
}

ExtractTable::ExtractTable(const ZT::DatabaseConnectionPtr& connection, qint64 serverId,
                           const QString& baseDN)
    : m_connection(connection), m_serverId(serverId), m_baseDN(baseDN), m_base(baseDN)
{
    if (!m_base.isValid())
        throw ldap_error(m_base.error(), "ldap_str2dn (search base)");
    load();
}

void ExtractTable::load()
{
    // A large directory has millions of clones: the rows aren't held here twice.
    ZT::DatabaseRowStream rows(m_connection,
                               fillText("SELECT id, parent_id, original_id, type, dn, rdn, "
                                        "uid_part, pretty_name, flags, disappeared_times_count "
                                        "FROM admin.ldap_extract_tmp WHERE server_id = %1",
                                        m_serverId));
    while (rows.next()) {
        Row stored;
        int type = 0;
        ZT::readRow(rows, stored.id, stored.parentId, stored.originalId, type, stored.dn,
                    stored.rdn, stored.uidPart, stored.prettyName, stored.flags,
                    stored.hasDisappeared);
        stored.type = Type(type);
        stored.storedPrettyName = stored.prettyName;
        Row& row = add(std::move(stored));
        if (!row.isClone())
            m_byKey.insert(keyOfStored(row.dn), &row);
    }
}

ExtractTable::Row& ExtractTable::add(Row row)
{
    if (row.id == 0)
        row.id = -++m_newRows;
    Row& added = m_rows.emplace_back(std::move(row));
    if (added.isClone())
        m_clones.insert({added.parentId, added.originalId}, &added);
    return added;
}

// A name has one row in an extraction, of the type that it was first met with.
ExtractTable::Row& ExtractTable::findOrCreate(qint64 parentId, const QString& key,
                                              const QString& dn, const QString& rdn, Type type,
                                              const QString& uidPart)
{
    Row* stored = nullptr;
    const Row* namesake = nullptr;
    for (auto [it, end] = std::as_const(m_byKey).equal_range(key); it != end; ++it) {
        Row* const row = *it;
        if (row->isSeen)
            return *row;
        namesake = row;
        // Where there are twins, the one goes on that was in the directory last.
        if (row->parentId == parentId && row->type == type &&
            (!stored ||
             std::pair(row->wasOrphan(), row->id) < std::pair(stored->wasOrphan(), stored->id)))
            stored = row;
    }
    if (!stored) {
        stored = &add(
            {.parentId = parentId, .type = type, .dn = namesake ? namesake->dn : dn, .rdn = rdn});
        m_byKey.insert(key, stored);
    }
    stored->isSeen = true;
    stored->hasNewUidPart = stored->uidPart != uidPart;
    stored->hasLostUidPart = type == Type::User && stored->hasNewUidPart && uidPart.isEmpty();
    stored->uidPart = uidPart;
    return *stored;
}

void ExtractTable::mergeObject(const QString& dn, Type type, const QString& uidPart,
                               const QString& prettyName)
{
    const DistinguishedName name(dn);
    if (!name.isValid()) {
        logMessage(kLogFatal, "failure to call ldap_str2dn on %1, error: %2 (%3)", dn, name.error(),
                   ldap_err2string(name.error()));
        logMessage(kLogFatal,
                   "mergeExtractionIntoDatabaseForServer: failed to explode the DN for baseDN "
                   "'%1', fullDN '%2', partialDN '%2'",
                   m_baseDN, dn);
        return;
    }
    if (!name.endsWith(m_base)) {
        logMessage(kLogFatal,
                   "mergeExtractionIntoDatabaseForServer: unable to find the baseDN (%1) within "
                   "the fullDN (%2), so doing nothing",
                   m_baseDN, dn);
        return;
    }

    const QStringList& levels = name.levels();
    if (levels.join(QLatin1Char(',')).toUtf8().size() > kLongestDNBytes) {
        logMessage(kLogFatal, "[%1] leaving out an entry whose DN is too long: %2...", __func__,
                   dn.left(200));
        return;
    }
    Row* row = &findOrCreate(0, m_base.key(), m_baseDN, {}, Type::Domain, {});
    for (qsizetype n = levels.size() - m_base.levels().size() - 1; n >= 0; --n) {
        row = &findOrCreate(row->id, name.key(n), levels[n] + QLatin1Char(',') + row->dn, levels[n],
                            n == 0 ? type : Type::Group, n == 0 ? uidPart : QString());
    }
    const QString pretty = prettyName.isEmpty() ? nameFromRdn(levels.value(0)) : prettyName;
    if (!pretty.isEmpty())
        row->prettyName = pretty.left(kLongestName);
    m_bySpelling.insert(dn, row);
}

// Only what this extraction has seen: whoever is gone, is gone from the groups too. Otherwise a
// search that shows no users would seem to lose only them, and stay within the safety margin.
const ExtractTable::Row* ExtractTable::find(const QString& dn) const
{
    if (const Row* row = m_bySpelling.value(dn))
        return row;
    const DistinguishedName name(dn);
    if (!name.isValid())
        return nullptr;
    const auto [begin, end] = m_byKey.equal_range(name.key());
    const auto found = std::find_if(begin, end, [](const Row* row) { return row->isSeen; });
    return found == end ? nullptr : *found;
}

void ExtractTable::mergeMembers(const QString& groupDN, const QStringList& memberDNs)
{
    if (memberDNs.isEmpty())
        return;
    const Row* const group = find(groupDN);
    for (const QString& memberDN : memberDNs) {
        const Row* const member = find(memberDN);
        if (!group || !member) {
            logMessage(kLogDebug, "[%1] no data in cache for (%2) and (%3)",
                       "findExtractRecordWithServerDNParentMember", groupDN, memberDN);
            if (m_unknownMembers++ == 0)
                m_unknownMember = fillText("%1 in %2", memberDN, groupDN);
            continue;
        }
        Row* clone = m_clones.value({group->id, member->id});
        if (!clone) {
            clone = &add({.parentId = group->id,
                          .originalId = member->id,
                          .type = member->type == Type::Group ? Type::GroupClone : Type::Clone});
        }
        clone->isSeen = true;
    }
}

void ExtractTable::reportUnknownMembers() const
{
    if (m_unknownMembers > 0)
        logMessage(kLogWarn,
                   "%1 members of groups are neither a group, a user nor a computer below \"%2\"; "
                   "the first is %3",
                   m_unknownMembers, m_baseDN, m_unknownMember);
}

void ExtractTable::removeDollarFromPrettyNameForComputers()
{
    for (Row& row : m_rows) {
        if (row.isSeen && row.type == Type::Computer && row.prettyName.endsWith(QLatin1Char('$')))
            row.prettyName.chop(1);
    }
}

qint64 ExtractTable::countNewOrphans() const
{
    return std::ranges::count_if(m_rows, [](const Row& row) {
        return (!row.isSeen || row.hasLostUidPart) && !row.wasOrphan();
    });
}

void ExtractTable::reportLDAPOrphans() const
{
    if (const qint64 nameless = std::ranges::count(m_rows, true, &Row::hasLostUidPart))
        logMessage(kLogWarn, "%1 users show no account name any more, and count as gone", nameless);
    if (!isLogLevelEnabled(kLogDebug))
        return;
    QHash<qint64, QString> rdns;
    for (const Row& row : m_rows)
        rdns.insert(row.id, row.rdn);
    for (const Row& row : m_rows) {
        if (row.isSeen)
            continue;
        if (row.isClone())
            logMessage(kLogDebug, "LDAP ORPHAN (clone) id=%1, originalID=%2 (%3), parent=%4 (%5)",
                       row.id, row.originalId, rdns.value(row.originalId), row.parentId,
                       rdns.value(row.parentId));
        else
            logMessage(kLogDebug, "LDAP ORPHAN: id=%1, rdn=%2, dn=%3, parent=%4, type=%5", row.id,
                       row.rdn, row.dn, row.parentId, stringForLDAPType(row.type));
    }
}

void ExtractTable::write()
{
    updateChangedRows();
    insertNewRows();
}

void ExtractTable::insertNewRows()
{
    if (m_newRows == 0)
        return;
    ZT::DatabaseQuery draw(
        m_connection, "SELECT nextval('admin.ldap_extract_tmp_id_seq') FROM generate_series(1, ?)");
    draw.bindValues(m_newRows);
    std::vector<qint64> drawn;
    while (draw.next())
        drawn.push_back(draw.valueLongLong(0));
    const auto stored = [&](qint64 id) { return id < 0 ? drawn.at(size_t(-id - 1)) : id; };

    constexpr auto null = std::nullopt;
    const qint64 now = currentTime();
    ZT::CopyRows rows;
    for (const Row& row : m_rows) {
        if (row.id > 0)
            continue;
        const qint64 id = stored(row.id), parentId = stored(row.parentId);
        if (row.isClone()) {
            rows.add(id, m_serverId, parentId, stored(row.originalId), int(row.type), now, null,
                     null, null, null);
            logMessage(kLogTrace, "added LDAP clone id=%1, originalID=%2, parent=%3, type=%4", id,
                       stored(row.originalId), parentId, stringForLDAPType(row.type));
        } else {
            rows.add(id, m_serverId, parentId, null, int(row.type), now, row.dn, row.rdn,
                     row.uidPart, row.prettyName.isEmpty() ? null : std::optional(row.prettyName));
            logMessage(kLogTrace, "added LDAP rdn=%1, dn=%2, parent=%3, type=%4, uidPart=%5",
                       row.rdn, row.dn, parentId, stringForLDAPType(row.type), row.uidPart);
        }
    }
    databaseFastCopy(m_connection,
                     "admin.ldap_extract_tmp (id, server_id, parent_id, original_id, type, "
                     "last_modified_date, dn, rdn, uid_part, pretty_name)",
                     {rows.text()});
}

void ExtractTable::updateChangedRows()
{
    const qint64 now = currentTime();
    std::vector<qint64> ids, allFlags, dates;
    QStringList uidParts, prettyNames;
    for (const Row& row : m_rows) {
        const int flags = row.isSeen ? row.flags & ~kExtractOrphaned : row.flags | kExtractOrphaned;
        const bool isModified = flags != row.flags || row.hasNewUidPart;
        if (row.id < 0 || (!isModified && row.prettyName == row.storedPrettyName))
            continue;
        ids.push_back(row.id);
        allFlags.push_back(flags);
        dates.push_back(isModified ? now : 0);
        uidParts.append(row.uidPart);
        prettyNames.append(row.prettyName);
        logMessage(kLogTrace, "updated LDAP id=%1 (%2), rdn=%3, dn=%4, parent=%5, uidPart=%6",
                   row.id, stringForLDAPType(row.type), row.rdn, row.dn, row.parentId, row.uidPart);
    }
    if (ids.empty())
        return;
    ZT::DatabaseQuery update(
        m_connection, "UPDATE admin.ldap_extract_tmp t SET flags = c.flags, "
                      "last_modified_date = COALESCE(NULLIF(c.date, 0), t.last_modified_date), "
                      "uid_part = CASE WHEN t.original_id IS NULL THEN c.uid_part END, "
                      "pretty_name = NULLIF(c.pretty_name, '') "
                      "FROM unnest(?::bigint[], ?::integer[], ?::bigint[], ?::text[], ?::text[]) "
                      "AS c (id, flags, date, uid_part, pretty_name) WHERE t.id = c.id");
    update.bindValues(ZT::idArray(ids), ZT::idArray(allFlags), ZT::idArray(dates),
                      ZT::textArray(uidParts), ZT::textArray(prettyNames));
    update.exec();
}

void ExtractTable::updateDisappearedCounts()
{
    std::vector<qint64> gone, back;
    for (const Row& row : m_rows) {
        if (!row.isSeen)
            gone.push_back(row.id);
        else if (row.hasDisappeared)
            back.push_back(row.id);
    }
    const auto set = [&](const char* count, const std::vector<qint64>& ids) {
        if (ids.empty())
            return;
        ZT::DatabaseQuery update(
            m_connection, fillText("UPDATE admin.ldap_extract_tmp SET "
                                   "disappeared_times_count = %1 WHERE id = ANY(?::bigint[])",
                                   count));
        update.bindValues(ZT::idArray(ids));
        update.exec();
    };
    set("disappeared_times_count + 1", gone);
    set("0", back);
}

void deleteAllLDAPOrphans(const ZT::DatabaseConnectionPtr& connection, qint64 serverId)
{
    ZT::DatabaseQuery query(
        connection, "DELETE FROM admin.ldap_extract_tmp WHERE (flags & ?) <> 0 AND server_id = ?");
    query.bindValues(kExtractOrphaned, serverId);
    ZT::logFailure([&] { query.exec(); }, "deleteAllLDAPOrphans: error reason = %1");
}
