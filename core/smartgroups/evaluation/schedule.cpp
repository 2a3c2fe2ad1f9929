/*
 * Decides when smart groups are evaluated, and brings the results into the database. At most one
 * pass exists at a time; what it has found is moved to m_found and stays there until it is written
 * or dropped. A check collects the outcome, writes it and then starts a pass if one is due, in
 * this order. Requests gather in m_reasons, and after a failure m_isHeldBack keeps checks from
 * trying again until a working run or a new request.
 */
#include "smartgroups/evaluation/schedule.h"

#include "admindb/clients/user_names.h"
#include "admindb/groups/trigger_events.h"
#include "admindb/locks.h"
#include "admindb/settings/model_info.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/transaction.h"
#include "runtime/log.h"
#include "smartgroups/reported_identities.h"
#include "smartgroups/rules/definition.h"

#include <QDeadlineTimer>
#include <QEventLoop>

namespace {

constexpr std::chrono::seconds kLongestWaitAtStart{2}; // for reports

} // namespace

SmartFilterSchedule::SmartFilterSchedule(Surroundings surroundings)
    : m_with(std::move(surroundings)), m_detector(m_with.inquirer)
{
    connect(&m_with.userNames, &UserCache::firstLoaded, this, [this] { askForNormalPass(); });
}

void SmartFilterSchedule::setEvaluationIntervals(int normalMinutes, int fastMinutes)
{
    // Only the lengths change. The time since the last start goes on counting, so a shorter
    // interval may be over at the next check.
    m_normal.length = refreshPeriod(normalMinutes);
    m_fast.length = refreshPeriod(fastMinutes);
    m_with.inquirer.setRefreshPeriod(normalMinutes);
    logMessage(kLogDebug, "Smart Filter: groups are evaluated every %1 minutes, fast ones every %2",
               m_normal.length.count(), m_fast.length.count());
}

void SmartFilterSchedule::askForNormalPass(Reason reason)
{
    // Reasons add up until a normal pass has started. A new one also lifts the hold after a
    // failure.
    m_reasons |= reason;
    m_isHeldBack = false;
}

void SmartFilterSchedule::evaluateNewModel(const ZT::DatabaseConnectionPtr& connection)
{
    // Cleared first, so that after a failure onModelUpdate doesn't find the clients of an earlier
    // attempt.
    m_movedByModel.reset();
    tries([&] {
        ZT::DatabaseTransaction transaction(QStringLiteral("Smart Filter: new model"), connection);
        auto data = ZT::SmartFilterMembershipData::getTheData(connection, Scope::Published,
                                                              m_with.userNames);
        // This evaluation gets no report results, so groups that need them are left out. So are
        // directory groups whose members the cache has found by the same definition. The normal
        // pass that onModelUpdate asks for covers them.
        std::erase_if(data.groups, [&](const auto& entry) {
            const auto& group = entry.second;
            return !inventoryQueriesOf(group.rule.get()).empty() ||
                   (group.asksForDirectory() &&
                    m_with.cache.isFoundBy(group.filterId, group.definition));
        });
        data.readDirectory(connection);
        auto changed = m_with.cache.processSmartFilterMatches(
            connection, ZT::evaluateSmartFilters(std::move(data), {}));
        // The changed clients are kept only once the commit has succeeded. The cache is told of it
        // later, in onModelUpdate.
        transaction.commit();
        m_movedByModel = std::move(changed);
    });
}

void SmartFilterSchedule::onModelUpdate()
{
    // Taken out, so that one evaluation is reported once. Without one, because it failed or never
    // ran, the refresh and the normal pass below still follow.
    if (const auto moved = std::exchange(m_movedByModel, std::nullopt)) {
        m_with.cache.committed();
        m_reports.add(*moved);
        if (!moved->empty())
            m_with.filterDataChanged();
    }
    emit m_with.inquirer._refreshAllQueries();
    askForNormalPass(ModelUpdate);
}

void SmartFilterSchedule::refreshSmartGroupQueries(const QByteArray& definition)
{
    emit m_with.inquirer._refreshSpecificQueries(
        inventoryQueriesOf(deserializeSmartGroupDefinition(definition).get()));
    // What no pass awaits, the next fast one takes away from the inquirer, answered or not.
    askForNormalPass();
}

template <typename Step>
bool SmartFilterSchedule::tries(const Step& step)
{
    try {
        step();
        return true;
    } catch (const std::exception& error) {
        logMessage(kLogInfo, "failed to evaluate smart filters because of error: %1", error.what());
        m_isHeldBack = true;
        return false;
    }
}

SmartFilterSchedule::FirstPass
SmartFilterSchedule::evaluateAtStart(const std::function<bool()>& isCancelled)
{
    // Runs the first pass while the caller waits. The cache is loaded before it starts, and what
    // has been found is written before this returns.
    const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
    m_with.cache.load(connection);
    if (!tries([&] { startSmartFilterEvaluation(connection, Scope::Published); }))
        return FirstPass::Failed;

    const QDeadlineTimer patience(kLongestWaitAtStart);
    // Computing is waited for however long it takes, reports only for 2 seconds: a pass that
    // computes for 5 is awaited to its end, one that still lacks reports after 2 goes on in the
    // background.
    const auto isOver = [&] {
        return m_pass->isFinished() || (patience.hasExpired() && !m_pass->isBusy());
    };
    QEventLoop loop;
    QTimer look;
    connect(&look, &QTimer::timeout, &loop, [&] {
        if (isOver() || isCancelled())
            loop.quit();
    });
    look.start(std::chrono::milliseconds(10));
    loop.exec();
    // Asked again, because the loop may also have been left for a cancellation. Resetting the pass
    // stops it and waits for its thread.
    if (!isOver() || isCancelled()) {
        m_pass.reset();
        return FirstPass::BrokenOff;
    }
    takeOutcome();
    // Has to be settled before writing, which empties m_found.
    const bool canServe = !m_found || !(m_found->hasFailed || m_found->isInventorySilent);
    // The first report covers all devices anyway.
    tries([&] {
        writeResults(connection, "ZTEvaluateSmartFiltersCompleted_WriteToDatabaseImmediately");
    });
    logMessage(kLogDebug, "Smart Filter: filter evaluation was completed synchronously");
    // takeOutcome has removed a finished pass, so one that is still here waits for reports.
    if (m_pass)
        logMessage(kLogInfo,
                   "Smart Filter: %1 groups keep their members until their reports have come",
                   m_pass->awaitedGroups().size());
    return canServe ? FirstPass::Done : FirstPass::Failed;
}

void SmartFilterSchedule::check(bool isWorkingRun)
{
    if (m_detector.takeChanged()) {
        logMessage(kLogDebug, "handlePeriodicChecks, inventory cache changed");
        askForNormalPass(InventoryChange);
    }
    takeOutcome();
    const bool isBusy = m_pass && m_pass->isBusy();
    // A request that comes while a pass is computing is kept in m_reasons and becomes work when
    // that is done.
    const bool hasWork = m_found || (m_reasons && !isBusy);
    // Between working runs only results or requests lead further, and not while held back.
    // Intervals that have merely elapsed wait for the next working run.
    if (!isWorkingRun && (m_isHeldBack || !hasWork))
        return;
    // Cleared before the attempts, since each of them may set it again.
    m_isHeldBack = false;

    ZT::DatabaseConnectionPtr connection;
    if (!tries([&] { connection = ZT::DatabaseMgr::getConnection(); }))
        return;
    const bool isWritten = tries([&] {
        m_reports.add(writeResults(connection, "Smart Filter: writing results"));
        if (!isWorkingRun)
            return;
        m_reports.sendSmartGroupUpdatesToMDM(connection, m_with.cache, m_with.modelNumber());
        // Waits until no results are left to write. The flag is only reset when m_found is empty,
        // so an assignment that is put off isn't lost.
        if (!m_found && std::exchange(m_areProfilesToBeAssigned, false))
            m_reports.applyProfileAutoAssignment();
    });
    // A failed write needn't keep the next pass from starting, as long as the connection is still
    // open.
    if (isWritten || connection->isOpen())
        tries([&] { startDuePass(connection); });
}

bool SmartFilterSchedule::hasElapsed(const Interval& interval) const
{
    // What has never been started is due at once.
    return !interval.lastStart || m_with.clock() - *interval.lastStart >= interval.length;
}

void SmartFilterSchedule::startDuePass(const ZT::DatabaseConnectionPtr& connection)
{
    // A normal pass serves the fast groups too, and would never start if fast ones that last as
    // long as their interval came first.
    const bool isFast = !m_reasons && !hasElapsed(m_normal);
    if ((m_pass && m_pass->isBusy()) || (isFast && !hasElapsed(m_fast)))
        return;
    logMessage(kLogDebug,
               "Smart Filter: %1, merging new identities with DB, modelUpdateOccurred: %2, "
               "inventoryCacheChanged: %3",
               "void handlePeriodicChecks()", (m_reasons & ModelUpdate) != 0,
               (m_reasons & InventoryChange) != 0);
    m_with.identities.syncUserIdentities(connection);
    logMessage(kLogDebug, "Smart Filter: queueing up the request to re-eval all smart filters");
    logMessage(kLogDebug, "Smart Filter: queueing up the request to re-eval all %1 smart filters",
               isFast ? "FAST" : "NORMAL");
    // The start is noted only after this has succeeded; if it throws, the interval remains due.
    startSmartFilterEvaluation(connection, isFast ? Scope::PublishedFast : Scope::Published);
    (isFast ? m_fast : m_normal).lastStart = m_with.clock();
    logMessage(kLogDebug, "Smart Filter: filter evaluation was kicked off in a thread");
}

// Takes the place of a pass that waits for reports, and evaluates the groups that it awaits.
void SmartFilterSchedule::startSmartFilterEvaluation(const ZT::DatabaseConnectionPtr& connection,
                                                     Scope scope)
{
    logMessage(kLogDebug, "Smart Filter: beginning filter data collection");
    const bool hasEvents = dbAnyTriggerEventExists(connection);
    // Read before the old pass is replaced, so that the new one can take over its groups. If
    // collecting the data throws, the old pass is still there and goes on waiting.
    const auto awaited = m_pass ? m_pass->awaitedGroups() : std::unordered_set<ucgid_t>();
    auto data =
        ZT::SmartFilterMembershipData::getTheData(connection, scope, m_with.userNames, awaited);
    logMessage(kLogDebug, "Smart Filter: done with filter data collection");

    takeOutcome(); // what is no longer awaited, but hasn't been written yet
    m_pass.reset();
    m_pass = std::make_unique<Pass>(std::move(data), m_with.inquirer);
    // Only a normal pass settles the requests, and only once it has started: a failure before this
    // keeps them.
    if (scope == Scope::Published)
        m_reasons = 0;
    if (hasEvents)
        m_with.filterDataChanged();
}

void SmartFilterSchedule::takeOutcome()
{
    if (!m_pass)
        return;
    // The other way round, the pass could deliver its last outcome and finish between the two
    // calls, and that outcome would go with it. Once it is finished, nothing more comes.
    const bool isFinished = m_pass->isFinished(); // before its last outcome is taken
    auto outcome = m_pass->takeOutcome();
    if (isFinished)
        m_pass.reset();
    if (!outcome)
        return;
    logMessage(kLogDebug,
               "Smart Filter: %1filter evaluation thread completed - results being queued",
               outcome->isFastOnly ? "fast " : "");
    if (outcome->reportFailed)
        logMessage(kLogWarn, "Smart Filters: at least one integrated report failed, operating on "
                             "cached membership information");
    if (outcome->hasFailed) {
        // A failed normal pass is asked for again, a fast one isn't: its interval brings the next.
        // The hold puts the repetition off.
        m_reasons |= outcome->isFastOnly ? 0 : Request;
        m_isHeldBack = true;
    }
    // Of a group in both the newer counts; what an earlier model's rules have given, never again.
    if (m_found && m_found->modelNumber == outcome->modelNumber)
        outcome->results.merge(m_found->results);
    // A fast pass doesn't cause this search.
    if (!outcome->isFastOnly)
        m_reports.lookForNewIds();
    m_found = std::move(outcome);
    m_areProfilesToBeAssigned = true;
}

SmartGroupCache::Clients
SmartFilterSchedule::writeResults(const ZT::DatabaseConnectionPtr& connection,
                                  const char* transactionName)
{
    logMessage(kLogTrace, "Smart Filter: processing evaluation matches.  %1 to sync to the DB",
               m_found ? 1 : 0);
    // The returned clients are those that have changed. An empty list may also mean that there was
    // nothing to write or that it was put off.
    if (!m_found)
        return {};
    ZT::DatabaseTransaction transaction(QLatin1String(transactionName), connection);
    // Before any filter is held: a model update that deletes one would wait for it with this lock.
    if (!connection->advisoryTransactionLock(kCycleLock, ZT::DatabaseConnection::TryLock |
                                                             ZT::DatabaseConnection::SharedLock)) {
        // The lock is only tried, so this never waits for a model update. m_found is kept, and a
        // later check tries again.
        logMessage(kLogDebug, "Smart Filter: the results wait for the end of a model update");
        return {};
    }
    // Members by the rules of one model mustn't get what another one has associated.
    const auto published = quint32(loadModelInfo(connection));
    if (m_found->modelNumber != published) {
        logMessage(kLogInfo, "Smart Filter: the results of model %1 are dropped, the model is %2",
                   m_found->modelNumber, published);
        // Results of model 7 are of no use once 8 is published, so they aren't kept for another
        // try.
        m_found.reset();
        return {};
    }
    if (published != m_with.modelNumber()) {
        logMessage(kLogDebug, "Smart Filter: the results wait until the new model is served");
        // The results fit the published model, but this process still serves another one. They are
        // kept, and held back until a working run or until onModelUpdate asks for a pass.
        m_isHeldBack = true;
        return {};
    }
    SmartGroupCache::Clients changed =
        m_with.cache.processSmartFilterMatches(connection, m_found->results);
    // The cache is told and the results are let go only after the commit. If anything throws
    // before it, m_found is still there for the next attempt.
    transaction.commit();
    m_with.cache.committed();
    m_found.reset();
    logMessage(kLogDebug, "Smart Filter: results written, %1 clients have changed", changed.size());
    if (!changed.empty())
        m_with.filterDataChanged();
    return changed;
}
