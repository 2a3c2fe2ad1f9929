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

#include <QEventLoop>

SmartFilterSchedule::SmartFilterSchedule(Surroundings surroundings)
    : m_with(std::move(surroundings)), m_detector(m_with.inquirer)
{
    connect(&m_with.userNames, &UserCache::firstLoaded, this,
            &SmartFilterSchedule::askForNormalPass);
}

void SmartFilterSchedule::setEvaluationIntervals(int normalMinutes, int fastMinutes)
{
    m_normal.length = refreshPeriod(normalMinutes);
    m_fast.length = refreshPeriod(fastMinutes);
    m_with.inquirer.setRefreshPeriod(normalMinutes);
    logMessage(kLogDebug, "Smart Filter: groups are evaluated every %1 minutes, fast ones every %2",
               m_normal.length.count(), m_fast.length.count());
}

void SmartFilterSchedule::askForNormalPass()
{
    m_isNormalPassWanted = true;
    m_isHeldBack = false;
}

void SmartFilterSchedule::onModelUpdate()
{
    emit m_with.inquirer._refreshAllQueries();
    m_hasModelChanged = true;
    askForNormalPass();
}

void SmartFilterSchedule::refreshSmartGroupQueries(const QByteArray& definition)
{
    const UniqueJsonQueries queries =
        inventoryQueriesOf(deserializeSmartGroupDefinition(definition).get());
    emit m_with.inquirer._refreshSpecificQueries(queries);
    // After a fast pass the inquirer has only the queries of the fast groups.
    if (!m_with.inquirer.follows(queries))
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
    const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
    m_with.cache.load(connection);
    if (!tries([&] { startSmartFilterEvaluation(connection, Scope::Published); }))
        return FirstPass::Failed;

    QEventLoop loop;
    QTimer look;
    connect(&look, &QTimer::timeout, &loop, [&] {
        if (m_pass->isFinished() || isCancelled())
            loop.quit();
    });
    look.start(std::chrono::milliseconds(10));
    loop.exec();
    if (!m_pass->isFinished() || isCancelled()) {
        m_pass.reset();
        return FirstPass::BrokenOff;
    }
    const bool hasInventory = queueResults();
    // The first report covers all devices anyway.
    tries([&] {
        writeResults(connection, "ZTEvaluateSmartFiltersCompleted_WriteToDatabaseImmediately");
    });
    logMessage(kLogDebug, "Smart Filter: filter evaluation was completed synchronously");
    return hasInventory ? FirstPass::Done : FirstPass::Failed;
}

void SmartFilterSchedule::check(bool isWorkingRun)
{
    if (m_detector.takeChanged()) {
        logMessage(kLogDebug, "handlePeriodicChecks, inventory cache changed");
        m_hasInventoryChanged = true;
        askForNormalPass();
    }
    if (m_pass && m_pass->isFinished())
        onPassFinished();
    const bool hasWork =
        m_queuedResults || m_reports.hasNews() || (m_isNormalPassWanted && !m_pass);
    if (!isWorkingRun && (m_isHeldBack || !hasWork))
        return;
    m_isHeldBack = false;

    ZT::DatabaseConnectionPtr connection;
    if (!tries([&] { connection = ZT::DatabaseMgr::getConnection(); }))
        return;
    const bool isWritten = tries([&] {
        m_reports.add(writeResults(connection, "Smart Filter: writing results"));
        if (isWorkingRun || m_reports.hasNews())
            m_reports.sendSmartGroupUpdatesToMDM(connection, m_with.cache, m_with.modelNumber());
        if (!m_queuedResults && std::exchange(m_areProfilesToBeAssigned, false))
            m_reports.applyProfileAutoAssignment();
    });
    if (isWritten || connection->isOpen())
        tries([&] { startDuePass(connection); });
}

bool SmartFilterSchedule::hasElapsed(const Interval& interval) const
{
    return !interval.lastCompletion || m_with.clock() - *interval.lastCompletion >= interval.length;
}

void SmartFilterSchedule::startDuePass(const ZT::DatabaseConnectionPtr& connection)
{
    const bool isFast = !m_isNormalPassWanted && hasElapsed(m_fast);
    if (m_pass || !(m_isNormalPassWanted || isFast || hasElapsed(m_normal)))
        return;
    logMessage(kLogDebug,
               "Smart Filter: %1, merging new identities with DB, modelUpdateOccurred: %2, "
               "inventoryCacheChanged: %3",
               "void handlePeriodicChecks()", m_hasModelChanged, m_hasInventoryChanged);
    m_with.identities.syncUserIdentities(connection);
    logMessage(kLogDebug, "Smart Filter: queueing up the request to re-eval all smart filters");
    logMessage(kLogDebug, "Smart Filter: queueing up the request to re-eval all %1 smart filters",
               isFast ? "FAST" : "NORMAL");
    startSmartFilterEvaluation(connection, isFast ? Scope::PublishedFast : Scope::Published);
    logMessage(kLogDebug, "Smart Filter: filter evaluation was kicked off in a thread");
}

void SmartFilterSchedule::startSmartFilterEvaluation(const ZT::DatabaseConnectionPtr& connection,
                                                     Scope scope)
{
    logMessage(kLogDebug, "Smart Filter: beginning filter data collection");
    const bool hasEvents = dbAnyTriggerEventExists(connection);
    auto data = ZT::SmartFilterMembershipData::getTheData(connection, scope, m_with.userNames);
    logMessage(kLogDebug, "Smart Filter: done with filter data collection");

    m_pass = std::make_unique<ZT::SmartFilterEvaluationThread>(std::move(data), m_with.inquirer);
    m_passScope = scope;
    m_hasModelChanged = m_hasInventoryChanged = false;
    if (scope == Scope::Published)
        m_isNormalPassWanted = false;
    if (hasEvents)
        m_with.filterDataChanged();
}

// False when the pass has failed, or the inventory is out of reach.
bool SmartFilterSchedule::queueResults()
{
    auto outcome = std::exchange(m_pass, nullptr)->takeOutcome();
    if (!outcome) {
        m_isNormalPassWanted |= m_passScope == Scope::Published;
        m_isHeldBack = true;
        return false;
    }
    if (outcome->reportFailed)
        logMessage(kLogWarn, "Smart Filters: at least one integrated report failed, operating on "
                             "cached membership information");
    if (m_queuedResults)
        outcome->results.merge(*m_queuedResults); // of a group in both the newer stays
    m_queuedResults = std::move(outcome->results);
    return !outcome->isInventorySilent;
}

void SmartFilterSchedule::onPassFinished()
{
    const bool isFast = m_passScope == Scope::PublishedFast;
    logMessage(kLogDebug,
               "Smart Filter: %1filter evaluation thread completed - results being queued",
               isFast ? "fast " : "");
    queueResults();
    (isFast ? m_fast : m_normal).lastCompletion = m_with.clock();
    m_areProfilesToBeAssigned = true;
}

SmartGroupCache::Clients
SmartFilterSchedule::writeResults(const ZT::DatabaseConnectionPtr& connection,
                                  const char* transactionName)
{
    logMessage(kLogTrace, "Smart Filter: processing evaluation matches.  %1 to sync to the DB",
               m_queuedResults ? 1 : 0);
    if (!m_queuedResults)
        return {};
    ZT::DatabaseTransaction transaction(QLatin1String(transactionName), connection);
    // Before any filter is held: a model update that deletes one would wait for it with this lock.
    if (!connection->advisoryTransactionLock(kCycleLock, ZT::DatabaseConnection::TryLock |
                                                             ZT::DatabaseConnection::SharedLock)) {
        logMessage(kLogDebug, "Smart Filter: the results wait for the end of a model update");
        return {};
    }
    // Members by the rules of a new model mustn't get what the old one has associated.
    if (quint32(loadModelInfo()) != m_with.modelNumber()) {
        logMessage(kLogDebug, "Smart Filter: the results wait until the new model is served");
        m_isHeldBack = true;
        return {};
    }
    SmartGroupCache::Clients changed =
        m_with.cache.processSmartFilterMatches(connection, *m_queuedResults);
    transaction.commit();
    m_with.cache.committed();
    m_queuedResults.reset();
    logMessage(kLogDebug, "Smart Filter: results written, %1 clients have changed", changed.size());
    if (!changed.empty())
        m_with.filterDataChanged();
    return changed;
}
