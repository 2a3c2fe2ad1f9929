/*
 * Keeps the membership table and a copy in memory in step. Readers take the current snapshot of
 * m_groups and search its sorted lists, without touching the database. A change takes two steps:
 * processSmartFilterMatches compares the results with the snapshot, writes the differences and
 * parks the new lists in m_written; committed then publishes them, once the caller's transaction
 * has ended well. If committed isn't called, the next processSmartFilterMatches finds the parked
 * lists and loads the table again first. Lookups, differences and merges all depend on member ids
 * being ascending.
 */
#include "smartgroups/membership.h"

#include "runtime/clock.h"
#include "runtime/db/cursor.h"
#include "runtime/text/text_forms.h"
#include "runtime/values.h"

#include <algorithm>
#include <bit>

namespace {

constexpr char kProcess[] = "processSmartFilterMatches";

// The filters can't be deleted until the transaction ends, and nobody is waited for.
std::unordered_set<quint32> holdFilters(const ZT::DatabaseConnectionPtr& connection,
                                        const std::vector<const EvaluationResult*>& results)
{
    std::unordered_set<quint32> held;
    if (results.empty())
        return held;
    std::vector<quint32> ids;
    for (const EvaluationResult* result : results)
        ids.push_back(result->filterId);
    // Rows that are gone and rows locked in a conflicting way are both simply missing from the
    // answer, so the caller sees either case as an id that isn't in the set.
    ZT::DatabaseQuery query(connection, "SELECT id FROM admin.smart_filter_copy "
                                        "WHERE id = ANY(?::bigint[]) FOR KEY SHARE SKIP LOCKED");
    query.addBindValue(ZT::idArray(ids));
    while (query.next())
        held.insert(query.valueUInt(0));
    return held;
}

// Both lists must be ascending, as set_difference walks them side by side. {1, 2, 5} without {2,
// 5, 9} gives {1}.
std::vector<ucgid_t> without(const std::vector<ucgid_t>& ids, const std::vector<ucgid_t>& others)
{
    std::vector<ucgid_t> rest;
    std::ranges::set_difference(ids, others, std::back_inserter(rest));
    return rest;
}

// ids and matchTimes run in parallel: unnest pairs them by position, so they must be of equal
// length. A row that is already there keeps its old time, since conflicts are ignored.
void insertMembers(const ZT::DatabaseConnectionPtr& connection, quint32 filterId, ucgid_t group,
                   const std::vector<ucgid_t>& ids, const std::vector<qint64>& matchTimes)
{
    ZT::DatabaseQuery insert(connection,
                             "INSERT INTO admin.smart_group_membership "
                             "(smart_filter_id, smart_group_ucg_id, match_datetime, member_ucg_id) "
                             "SELECT ?::integer, ?::bigint, to_timestamp(time), id "
                             "FROM unnest(?::bigint[], ?::bigint[]) m (id, time) "
                             "ON CONFLICT DO NOTHING");
    insert.bindValues(filterId, nullableIdVariant(group), ZT::idArray(ids),
                      ZT::idArray(matchTimes));
    insert.exec();
}

} // namespace

QList<SmartFilterMatch> SmartGroupCache::fetchSmartFilterMatchesByUCGID(ucgid_t client) const
{
    const auto groups = m_groups.get();
    QList<SmartFilterMatch> matches;
    for (const auto& [filterId, group] : *groups) {
        const auto& [ids, matchTimes] = *group.members;
        // lower_bound gives the first id that isn't smaller, which may be another client's, hence
        // the comparison below. The same position in matchTimes holds the time.
        const auto place = std::ranges::lower_bound(ids, client);
        if (place != ids.end() && *place == client)
            matches.append(
                {filterId, matchTimes[size_t(place - ids.begin())], group.smartGroupUcgId});
    }
    logMessage(kLogDebug,
               "Smart Filter: fetchSmartFilterMatchesByUCGID returned %1 records for ucg_id %2",
               matches.size(), client);
    return matches;
}

SmartGroupCache::MemberSnapshot SmartGroupCache::memberSnapshot(const Clients& clients) const
{
    MemberSnapshot snapshot;
    if (clients.empty())
        return snapshot;
    const auto groups = m_groups.get();
    for (const auto& [filterId, group] : *groups) {
        const std::vector<ucgid_t>& ids = group.members->ids;
        // The cheaper way is chosen for each group. With 1000 members bit_width is 10: for 10
        // clients, 100 is less than 1000 and each client is searched for; for 200 clients, 2000
        // isn't, and the members are scanned once. An empty group takes the scan, which does
        // nothing.
        const auto add = [&](ucgid_t member) { snapshot[member].push_back(group.smartGroupUcgId); };
        // Few have changed as a rule, and the main thread waits for this.
        if (clients.size() * size_t(std::bit_width(ids.size())) < ids.size()) {
            for (const ucgid_t client : clients) {
                if (std::ranges::binary_search(ids, client))
                    add(client);
            }
        } else {
            for (const ucgid_t member : ids) {
                if (clients.contains(member))
                    add(member);
            }
        }
    }
    return snapshot;
}

// False for an unknown filter. After a load the definitions are empty, so a real one doesn't match
// until an evaluation has been committed.
bool SmartGroupCache::isFoundBy(quint32 filter, const QByteArray& definition) const
{
    const auto groups = m_groups.get();
    const auto group = groups->find(filter);
    return group != groups->end() && group->second.definition == definition;
}

void SmartGroupCache::load(const ZT::DatabaseConnectionPtr& connection)
{
    std::map<quint32, Members> stored;
    {
        // The order by member makes the ids ascending, on which the binary searches and set
        // operations rest. The rows come in chunks, so that the whole table isn't fetched at once.
        ZT::DatabaseChunkedSelect rows(
            connection,
            "SELECT smart_filter_id, member_ucg_id, extract(epoch from match_datetime)::bigint "
            "FROM admin.smart_group_membership ORDER BY smart_filter_id, member_ucg_id",
            10'000);
        while (rows.next()) {
            Members& members = stored[rows.valueUInt(0)];
            members.ids.push_back(rows.valueULongLong(1));
            members.matchTimes.push_back(rows.valueLongLong(2));
        }
    }
    Groups groups;
    for (auto& [filterId, members] : stored)
        groups[filterId].members = std::make_shared<const Members>(std::move(members));
    // Stored members whose filter has no row in smart_filter_copy are dropped here, and filters
    // without stored members get an empty list.
    m_groups.set(publishedGroups(connection, groups));
    logMessage(kLogInfo, "%1: done loading smart group membership.", "SmartGroupCache");
}

SmartGroupCache::Groups
SmartGroupCache::publishedGroups(const ZT::DatabaseConnectionPtr& connection, const Groups& known)
{
    ZT::DatabaseQuery query(connection, "SELECT id, ucg_id FROM admin.smart_filter_copy");
    Groups groups;
    while (query.next()) {
        Group& group = groups[query.valueUInt(0)];
        group.smartGroupUcgId = query.valueULongLong(1);
        // The member lists are shared by pointer and not copied, which is harmless because they
        // are const. A filter that isn't in `known` keeps the defaults: no members and no
        // definition.
        if (const auto old = known.find(query.valueUInt(0)); old != known.end()) {
            group.members = old->second.members;
            group.definition = old->second.definition;
        }
    }
    return groups;
}

void SmartGroupCache::readSmartFilterCopyUcgIds(const ZT::DatabaseConnectionPtr& connection)
{
    // This must come first, since restoreMembers takes its members from the snapshot that has just
    // been set.
    m_groups.set(publishedGroups(connection, *m_groups.get()));
    restoreMembers(connection);
}

// The stored members go with their filter's row, and an update may have made all rows anew. Devices
// would keep their groups until a restart, and then lose those whose reports are late.
void SmartGroupCache::restoreMembers(const ZT::DatabaseConnectionPtr& connection) const
{
    const auto groups = m_groups.get();
    ZT::DatabaseQuery emptied(connection,
                              "SELECT id FROM admin.smart_filter_copy f WHERE NOT EXISTS ("
                              "SELECT FROM admin.smart_group_membership "
                              "WHERE smart_filter_id = f.id)");
    while (emptied.next()) {
        const auto group = groups->find(emptied.valueUInt(0));
        // The filter may have been published after the snapshot was made, or may have no members
        // in memory either; in both cases there is nothing to put back. The others get their old
        // match times again.
        if (group == groups->end() || group->second.members->ids.empty())
            continue;
        const Members& members = *group->second.members;
        insertMembers(connection, group->first, group->second.smartGroupUcgId, members.ids,
                      members.matchTimes);
    }
}

SmartGroupCache::Clients
SmartGroupCache::processSmartFilterMatches(const ZT::DatabaseConnectionPtr& connection,
                                           const EvaluationResults& results)
{
    logMessage(kLogDebug, "Smart Filter: processing evaluation matches begin");
    // When a connection is lost during a commit, only the table knows what has become of it.
    if (!m_written.empty())
        load(connection);
    m_written.clear();
    m_definitions.clear();

    const auto groups = m_groups.get();
    const std::vector<EvaluationResult> superseded = supersededFilters(*groups, results);
    // These point into `superseded` and `results`, so neither may change until the last group is
    // written.
    std::vector<const EvaluationResult*> differing;
    for (const EvaluationResult& result : superseded)
        differing.push_back(&result);
    for (const auto& [id, result] : results) {
        const auto group = groups->find(result.filterId);
        if (group == groups->end())
            continue;
        if (group->second.members->ids != result.members)
            differing.push_back(&result);
        // Noted even when the members are the same, for then the new definition has been evaluated
        // as well. It needs no database write, only the call to committed.
        if (group->second.definition != result.definition)
            m_definitions[result.filterId] = result.definition;
    }
    // Just the filters about to be written are locked; those with equal members aren't touched.
    const std::unordered_set<quint32> writable = holdFilters(connection, differing);
    std::erase_if(differing, [&](const EvaluationResult* result) {
        if (writable.contains(result->filterId))
            return false;
        logMessage(kLogDebug,
                   "Smart Filter: skipping smart filter %1, deleted or locked in smart_filter_copy",
                   result->filterId);
        // Without this, committed would record the new definition beside the old members, and
        // isFoundBy would say that they belong together.
        m_definitions.erase(result->filterId);
        return true;
    });
    if (isLogLevelEnabled(kLogDebug)) {
        // Counts the filters that lose somebody: includes is false as soon as one old member isn't
        // among the new ones.
        const auto purged = std::ranges::count_if(differing, [&](const EvaluationResult* result) {
            return !std::ranges::includes(result->members,
                                          groups->at(result->filterId).members->ids);
        });
        if (purged > 0)
            logMessage(kLogDebug, "[%1] Number of smart groups from which to purge devices: %2",
                       kProcess, purged);
    }
    // One time for the whole run, so that all who join in it get the same match time.
    const qint64 now = currentTime();
    for (const EvaluationResult* result : differing)
        writeGroup(connection, *result, groups->at(result->filterId), now);
    logMessage(kLogDebug, "Smart Filter: processing evaluation matches end");
    return m_changed;
}

// A group may have several filters. Only one is evaluated, and the others have no members any more.
std::vector<EvaluationResult> SmartGroupCache::supersededFilters(const Groups& groups,
                                                                 const EvaluationResults& results)
{
    // Say filters 7 and 8 both belong to group 500, and the result for 500 comes from filter 8. If
    // 7 still has members, it gets an empty result here, and writeGroup then removes them all. If
    // filter 8 isn't known, 7 is left alone, since nothing could be written in its place.
    std::vector<EvaluationResult> superseded;
    for (const auto& [filterId, group] : groups) {
        const auto result = results.find(group.smartGroupUcgId);
        if (!group.members->ids.empty() && result != results.end() &&
            result->second.filterId != filterId && groups.contains(result->second.filterId))
            superseded.push_back({filterId, {}});
    }
    return superseded;
}

// Writes just the difference. With old members {1, 2, 5} and new ones {2, 5, 9}, 9 is inserted, 1
// is deleted, and both count as changed; 2 and 5 keep their rows. result.members must be
// ascending, like the stored ids.
void SmartGroupCache::writeGroup(const ZT::DatabaseConnectionPtr& connection,
                                 const EvaluationResult& result, const Group& group, qint64 now)
{
    const Members& old = *group.members;
    const std::vector<ucgid_t> joined = without(result.members, old.ids);
    const std::vector<ucgid_t> left = without(old.ids, result.members);
    if (!joined.empty())
        insertMembers(connection, result.filterId, group.smartGroupUcgId, joined,
                      std::vector<qint64>(joined.size(), now));
    if (!left.empty()) {
        ZT::DatabaseQuery remove(connection,
                                 "DELETE FROM admin.smart_group_membership "
                                 "WHERE smart_filter_id = ? AND member_ucg_id = ANY(?::bigint[])");
        remove.bindValues(result.filterId, ZT::idArray(left));
        remove.exec();
        if (isLogLevelEnabled(kLogTrace))
            logMessage(kLogTrace, "[%1] Removing matches from smart filter %2 (%3): %4", kProcess,
                       result.filterId, left.size(), joinNumbers(left, ", "));
    }
    m_changed.insert(joined.begin(), joined.end());
    m_changed.insert(left.begin(), left.end());

    Members members{result.members, {}};
    members.matchTimes.reserve(members.ids.size());
    // Both lists are ascending, so one pass is enough and `place` never goes back. If 1, 2 and 5
    // had the times 10, 20 and 30, and now is 99, then 2, 5 and 9 get 20, 30 and 99, just as the
    // table has them.
    size_t place = 0;
    for (const ucgid_t id : members.ids) {
        while (place < old.ids.size() && old.ids[place] < id)
            ++place;
        const bool stays = place < old.ids.size() && old.ids[place] == id;
        members.matchTimes.push_back(stays ? old.matchTimes[place] : now);
    }
    m_written[result.filterId] = std::make_shared<const Members>(std::move(members));
}

void SmartGroupCache::committed()
{
    // The caller must have used the clients it was given before this, or have its own copy. It
    // comes before the early return, so the set is emptied even when nothing else is pending.
    m_changed = {};
    if (m_written.empty() && m_definitions.empty())
        return;
    // The map is copied and the copy published whole, so a reader that holds the old snapshot
    // isn't disturbed. at() throws for a filter that is no longer there, so the published groups
    // mustn't be read anew between the write and this call.
    Groups groups = *m_groups.get();
    for (auto& [filterId, members] : std::exchange(m_written, {}))
        groups.at(filterId).members = std::move(members);
    for (auto& [filterId, definition] : std::exchange(m_definitions, {}))
        groups.at(filterId).definition = std::move(definition);
    m_groups.set(std::move(groups));
}
