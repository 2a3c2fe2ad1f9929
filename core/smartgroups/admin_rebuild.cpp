/*
 * Keeps the stored clones of smart groups in step with the members that their rules find, in two
 * transactions with a pass between them. checkSmartFilterRebuild claims the start, looks for new
 * data and takes a snapshot; after the commit, endStart hands that to a new Pass.
 * mergeSmartFilterChanges later claims an outcome and writes the differences. `m_state` and
 * `m_pass` are guarded by `m_mutex`, and one start or merge at most is under way. Both functions
 * register their ending with `atEnd`, which has to report commit or rollback, or the state doesn't
 * become idle again.
 */
#include "smartgroups/admin_rebuild.h"

#include "admindb/clients/items.h"
#include "admindb/clients/user_names.h"
#include "admindb/fresh_plans.h"
#include "admindb/groups/trigger_events.h"
#include "admindb/locks.h"
#include "runtime/clock.h"
#include "runtime/db/query.h"

namespace {

constexpr char kCheck[] = "checkSmartFilterRebuild";

// The groups that still exist and have rules. Neither can be deleted until the transaction ends.
std::unordered_set<ucgid_t> holdSmartGroups(const ZT::DatabaseConnectionPtr& connection,
                                            const std::vector<ucgid_t>& groups)
{
    std::unordered_set<ucgid_t> held;
    if (groups.empty())
        return held;
    // Locking in the order of the ids keeps two transactions that hold the same groups from
    // waiting for each other in a circle. KEY SHARE still lets others update columns that aren't
    // keys.
    ZT::DatabaseQuery query(
        connection, "SELECT g.id FROM admin.user_clone_group g "
                    "JOIN admin.smart_filter f ON f.ucg_id = g.id WHERE g.id = ANY(?::bigint[]) "
                    "ORDER BY g.id FOR KEY SHARE");
    query.addBindValue(ZT::idArray(groups));
    while (query.next())
        held.insert(query.valueULongLong(0));
    return held;
}

// The full join keeps the server from comparing every member with every clone, however few of
// either it expects.
void writeClones(const ZT::DatabaseConnectionPtr& connection, ucgid_t group,
                 const std::vector<ucgid_t>& members, SmartFilterChanges& changes)
{
    checkByFreshPlans(connection, members.size());
    // A pair without a clone is created, one without a member deleted, and a complete one left
    // alone: with members 5 and 6, and clones of 6 and 7, this creates a clone of 5 and deletes
    // that of 7. Members that no longer exist drop out in the inner SELECT. New clones inherit the
    // administrators' permissions on the group; PostgreSQL runs that part although nothing reads
    // its result.
    ZT::DatabaseQuery query(connection, R"(
        WITH pairs AS (
            SELECT member.id AS member_id, clone.id AS clone_id
            FROM (SELECT id FROM admin.user_clone_group WHERE id = ANY(:members::bigint[])) member
            FULL JOIN (SELECT id, original_id FROM admin.user_clone_group
                       WHERE parent_id = :group::bigint AND type = :type::integer) clone
                ON clone.original_id = member.id),
        created AS (
            INSERT INTO admin.user_clone_group
                (parent_id, type, original_id, date_created, date_modified, flags)
            SELECT :group::bigint, :type::integer, member_id, :now::bigint, :now::bigint,
                   :flags::bigint
            FROM pairs WHERE clone_id IS NULL ORDER BY member_id
            RETURNING id, original_id),
        inherited AS (
            INSERT INTO admin.admin_ucg_permissions (admin_id, ucg_id, permissions)
            SELECT p.admin_id, created.id, p.permissions
            FROM created, admin.admin_ucg_permissions p WHERE p.ucg_id = :group::bigint),
        deleted AS (
            DELETE FROM admin.user_clone_group
            WHERE id = ANY(ARRAY(SELECT clone_id FROM pairs WHERE member_id IS NULL))
            RETURNING id)
        SELECT id, original_id FROM created UNION ALL SELECT id, NULL FROM deleted)");
    query.bindValue(":members", ZT::idArray(members));
    query.bindValue(":group", group);
    query.bindValue(":type", int(ItemType::Clone));
    query.bindValue(":now", currentTime());
    query.bindValue(":flags", quint32(FLAG_AUTOMATIC_MEMBERSHIP));
    while (query.next()) {
        // The statement returns NULL as the original of a deleted clone; a created one has its
        // member's id there.
        if (query.isNull(1))
            changes.deleted.push_back(query.valueULongLong(0));
        else
            changes.created.push_back({query.valueULongLong(0), group, query.valueULongLong(1)});
    }
}

// Those of the groups that have lost clones since they were written. A client that is deleted takes
// its own along, and may come back under its id before anybody has missed it.
std::vector<ucgid_t> groupsWithoutSomeClones(const ZT::DatabaseConnectionPtr& connection,
                                             const std::vector<ucgid_t>& groups,
                                             const EvaluationResults& results)
{
    std::vector<ucgid_t> found;
    if (groups.empty())
        return found;
    std::vector<size_t> sizes;
    // One size for each group in the same order, because unnest pairs the two arrays by position.
    for (const ucgid_t group : groups)
        sizes.push_back(results.at(group).members.size());
    // Comparing counts is enough to notice a loss: a group written with 3 members that has 2
    // clones left is found. Surplus clones aren't looked for.
    ZT::DatabaseQuery query(connection,
                            "SELECT g.id FROM unnest(?::bigint[], ?::bigint[]) g (id, members) "
                            "WHERE members > (SELECT count(*) FROM admin.user_clone_group c "
                            "  WHERE c.parent_id = g.id AND c.type = ?)");
    query.bindValues(ZT::idArray(groups), ZT::idArray(sizes), int(ItemType::Clone));
    while (query.next())
        found.push_back(query.valueULongLong(0));
    return found;
}

// Groups that are gone are taken out of `results`.
SmartFilterChanges dbObjectsSmartFilterMatchResult(const ZT::DatabaseConnectionPtr& connection,
                                                   EvaluationResults& results,
                                                   const EvaluationResults& written)
{
    logMessage(kLogDebug, "dbObjectsSmartFilterMatchResult: ENTER");
    std::vector<ucgid_t> differing, unchanged;
    for (const auto& [group, result] : results) {
        const auto old = written.find(group);
        // With another filter it has been an ordinary group meanwhile, whose clones anybody
        // changes.
        const bool differs = old == written.end() || old->second.filterId != result.filterId ||
                             old->second.members != result.members;
        (differs ? differing : unchanged).push_back(group);
    }
    // For these groups the new members equal the written ones, so their number is also the number
    // of clones to expect.
    for (const ucgid_t group : groupsWithoutSomeClones(connection, unchanged, results))
        differing.push_back(group);
    // The groups just added stand behind the others; sorting makes the writes run in ascending
    // order again.
    std::ranges::sort(differing);
    // Held before anything is written, so that no group can disappear between this check and its
    // clones.
    const std::unordered_set<ucgid_t> held = holdSmartGroups(connection, differing);
    SmartFilterChanges changes;
    for (const ucgid_t group : differing) {
        if (held.contains(group)) {
            writeClones(connection, group, results.at(group).members, changes);
        } else {
            logMessage(kLogWarn,
                       "[%1] When writing smart filter results: Smart group with id %2 does not "
                       "exist in the DB!",
                       __func__, group);
            // `results` becomes the record of what was written, so a group that wasn't must not
            // stay in it.
            results.erase(group);
        }
    }
    return changes;
}

} // namespace

// The detector takes the inquirer out of `m_with`, which therefore has to be initialised first.
SmartFilterRebuild::SmartFilterRebuild(Surroundings surroundings)
    : m_with(std::move(surroundings)), m_detector(m_with.inquirer)
{
    // With the detector as context, the connection ends when that member is destroyed, and the
    // lambda's `this` isn't used later.
    QObject::connect(&m_with.userNames, &UserCache::firstLoaded, &m_detector,
                     [this] { markFilterDataChanged(); });
}

void SmartFilterRebuild::forgetWrittenMembership()
{
    // Sets marks only. The next merge empties the map itself, and the second mark makes the next
    // check go ahead without other news.
    m_isWrittenOutdated = true;
    m_isWanted = true;
}

bool SmartFilterRebuild::isPending() const
{
    const std::lock_guard lock(m_mutex);
    // An outcome that nobody has fetched still counts as pending, even when the pass no longer
    // runs.
    return m_state == State::Merging || (m_pass && (m_pass->isBusy() || m_pass->hasOutcome()));
}

void SmartFilterRebuild::releasePendingSmartFilterTask()
{
    std::unique_lock lock(m_mutex);
    // Final: no start or merge can be claimed from here on, and the endings of those under way
    // leave this state alone.
    m_state = State::Stopped;
    const auto pass = std::move(m_pass);
    // `pass` is declared after the lock and would be destroyed while it is still held. Unlocking
    // first lets the pass end without blocking anyone who needs the mutex.
    lock.unlock();
}

void SmartFilterRebuild::becomeIdle()
{
    const std::lock_guard lock(m_mutex);
    if (m_state != State::Stopped)
        m_state = State::Idle;
}

bool SmartFilterRebuild::claimStart(std::chrono::seconds startInterval)
{
    const auto now = m_with.clock();
    std::unique_lock lock(m_mutex);
    if (m_state != State::Idle || (m_pass && m_pass->isBusy()))
        return false;
    if (m_pass && m_pass->hasOutcome()) { // the request for the merge may have been lost
        // Let go before the callback, which may lead back into this object and lock again. The
        // start is refused meanwhile, because the waiting outcome has to be merged first.
        lock.unlock();
        m_with.completion();
        return false;
    }
    // `m_lastStart` is set only when a pass has really begun, so a check that found nothing or was
    // rolled back doesn't delay the next.
    if (m_lastStart && now - *m_lastStart < startInterval) {
        logMessage(kLogDebug,
                   "[%1] Not rebuilding smart groups as it was done less than %2 seconds ago "
                   "(smartFilterStartInterval)",
                   kCheck, startInterval.count());
        return false;
    }
    // Keeps out a second start, and a merge, until endStart has run.
    m_state = State::Starting;
    return true;
}

bool SmartFilterRebuild::hasNewData(const ZT::DatabaseConnectionPtr& connection)
{
    // Each source is asked before the test, not within it: a short-circuit would leave later marks
    // standing, and they would cause another pass for data that this one already covers.
    const bool hasEvents = dbTriggerEventsExist(connection);
    const bool isWanted = m_isWanted.exchange(false);
    const bool hasInventory = m_detector.takeChanged();
    const bool hasDevices = m_with.takeDeviceListChanged();
    const bool hasNames = m_with.userNames.takeChanged();
    if (!hasEvents && !isWanted && !hasInventory && !hasDevices && !hasNames) {
        logMessage(kLogTrace, "[%1] no new data found, skip evaluation", kCheck);
        return false;
    }
    logMessage(kLogDebug, "[%1] found new data, evaluate smart groups", kCheck);
    logMessage(kLogDebug,
               "[%1] filterDataOnServerChanged: %2, afd: %3, integratedInventoryChanged: %4, "
               "newIOSData: %5",
               kCheck, int(isWanted), int(hasEvents), int(hasInventory), int(hasDevices));
    return true;
}

std::optional<std::vector<ucgid_t>>
SmartFilterRebuild::checkSmartFilterRebuild(const ZT::DatabaseConnectionPtr& connection,
                                            std::chrono::seconds startInterval, const AtEnd& atEnd)
{
    if (!claimStart(startInterval))
        return std::nullopt;
    // Shared, because the callback runs after this function has returned and needs what is filled
    // in below.
    const auto data = std::make_shared<std::optional<ZT::SmartFilterMembershipData>>();
    // Registered right after the claim, so that the early return below, or an exception, also
    // leads out of Starting.
    atEnd([this, data](bool isCommitted) { endStart(*data, isCommitted); });

    // The lock is tried before hasNewData, which uses up the marks: without the lock they stay for
    // the next check. PostgreSQL releases it when the transaction ends.
    if (!connection->advisoryTransactionLock(kCycleLock, ZT::DatabaseConnection::TryLock |
                                                             ZT::DatabaseConnection::SharedLock) ||
        !hasNewData(connection))
        return std::nullopt;
    logMessage(kLogDebug, "Rebuilding Smart Filter Info");
    // In this order: a change that the snapshot misses still has its event.
    std::vector<ucgid_t> added = dbTakeTriggerEvents(connection);
    *data = ZT::SmartFilterMembershipData::getTheData(
        connection, ZT::SmartFilterMembershipData::Administered, m_with.userNames);
    return added;
}

void SmartFilterRebuild::endStart(std::optional<ZT::SmartFilterMembershipData>& data,
                                  bool isCommitted)
{
    // The marks that hasNewData took are used up, so a rollback has to ask for the pass again.
    if (!isCommitted)
        m_isWanted = true;
    const auto now = m_with.clock();
    // Declared before the lock and so destroyed after it.
    std::unique_ptr<Pass> replaced; // ends after the lock
    const std::lock_guard lock(m_mutex);
    if (m_state == State::Stopped)
        return;
    m_state = State::Idle;
    // Committed without data is the ordinary case of a check that found nothing to do.
    if (!isCommitted || !data)
        return;
    // Groups that the new snapshot doesn't contain are forgotten, and would count as differing if
    // they came back.
    std::erase_if(m_writtenMembership,
                  [&](const auto& entry) { return !data->groups.contains(entry.first); });
    try {
        // The new pass is constructed before the exchange, so if that throws, `m_pass` keeps the
        // old one. The wish is then noted again, and `m_lastStart` stays as it was, so the
        // interval doesn't hold up the next attempt.
        replaced = std::exchange(
            m_pass, std::make_unique<Pass>(std::move(*data), m_with.inquirer, m_with.completion));
    } catch (...) {
        m_isWanted = true;
        throw;
    }
    m_lastStart = now;
    logMessage(kLogDebug, "Smart Filter: rebuild has begun - its running in a background thread");
}

std::optional<SmartFilterRebuild::Pass::Outcome> SmartFilterRebuild::claimMerge()
{
    std::unique_ptr<Pass> ended; // after the lock
    const std::lock_guard lock(m_mutex);
    if (m_state == State::Idle && !m_pass)
        logMessage(kLogFatal,
                   "Attempted to execute smart filter changes, but the thread data has been "
                   "deleted!");
    if (m_state != State::Idle || !m_pass)
        return std::nullopt;
    // Asked in the other order, the pass could add its last outcome and finish between the two
    // calls, and would then be dropped along with it.
    const bool isFinished = m_pass->isFinished(); // before its last outcome is taken
    auto outcome = m_pass->takeOutcome();
    if (isFinished)
        ended = std::move(m_pass);
    // Without an outcome the state stays Idle, because the caller then registers no ending that
    // would reset it.
    if (outcome)
        m_state = State::Merging;
    return outcome;
}

SmartFilterChanges
SmartFilterRebuild::mergeSmartFilterChanges(const ZT::DatabaseConnectionPtr& connection,
                                            const AtEnd& atEnd)
{
    const auto outcome = std::make_shared<std::optional<Pass::Outcome>>(claimMerge());
    if (!*outcome)
        return {};
    // With the map empty, every group counts as differing and is compared with the clones in the
    // database.
    if (m_isWrittenOutdated.exchange(false))
        m_writtenMembership.clear();
    // Registered before the database is touched, so a failure there also ends the merge. The
    // callback shares the outcome, and so sees the groups that were erased from it.
    atEnd([this, outcome](bool isCommitted) {
        if (isCommitted) {
            (*outcome)->results.merge(m_writtenMembership); // what is newer stays
            m_writtenMembership = std::move((*outcome)->results);
        } else {
            m_writtenMembership.clear(); // a commit that wasn't answered may have been kept
        }
        // What failed, or may not have been kept, is to be evaluated again by the next check.
        if (!isCommitted || (*outcome)->hasFailed)
            m_isWanted = true;
        // Comes last, since the next start or merge may be claimed at once and would use the
        // written membership.
        becomeIdle();
    });

    // A reference, not a copy: removing vanished groups must show in what the callback keeps.
    EvaluationResults& results = (*outcome)->results;
    logMessage(kLogDebug,
               "Smart Filters rebuilt, merging smart filter changes (there are %1 of them)",
               results.size());
    if ((*outcome)->reportFailed)
        logMessage(kLogWarn, "Smart Filters: at least one report query failed, operating on cached "
                             "membership information");
    SmartFilterChanges changes = ZT::logFailure(
        [&] { return dbObjectsSmartFilterMatchResult(connection, results, m_writtenMembership); },
        "[%1] Error running dbObjectsSmartFilterMatchResult: %2", "executeSmartFilterChanges");
    logMessage(kLogDebug, "Smart Filters; done merging changes");
    return changes;
}
