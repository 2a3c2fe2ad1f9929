#include "smartgroups/evaluation/reports.h"

#include "admindb/clients/client_lookups.h"
#include "inventory/component_registry.h"
#include "inventory/query.h"
#include "rest/json.h"
#include "runtime/log.h"
#include "smartgroups/changes/inquirer.h"

#include <QScopeGuard>

#include <condition_variable>
#include <mutex>

namespace {

using Results = std::unordered_map<HashTaggedJsonQuery, UcgIDVector>;

struct Answered {
    Results results; // without the queries that have failed
    bool byService = false;
};

// A rule with an empty value makes a query that is never sent.
bool canBeAsked(const HashTaggedJsonQuery& stored)
{
    Query query = Query::fromVariantMap(stored.jsonQuery);
    query.columns = {InventoryQueryField()}; // the inquirer sets its own
    return ZTIComponentRegistry::isEmpty() || query.isValid();
}

// Filled on the inquirer's thread while the pass waits.
class Answers {
public:
    void onPopulating(const UniqueJsonQueries& queries, bool isSubset)
    {
        const std::lock_guard lock(m_mutex);
        if (!isSubset) {
            m_isWaiting = true;
            m_answered = {};
            m_awaited = queries;
            logMessage(kLogDebug,
                       "Smart Filter: waiting for results from %1 reports (new set of reports "
                       "populated)",
                       m_awaited.size());
        } else if (m_isWaiting) {
            m_awaited.insert(queries.begin(), queries.end());
            logMessage(kLogDebug,
                       "Smart Filter: waiting for results from %1 reports (%2 idle reports to be "
                       "refreshed)",
                       m_awaited.size(), queries.size());
        }
    }

    void onClientsReceived(const HashTaggedJsonQuery& query, const UcgIDVector& clients,
                           bool executedOrCached)
    {
        const std::lock_guard lock(m_mutex);
        if (!m_isWaiting)
            return;
        m_answered.byService |= executedOrCached;
        // One about anything else is never run, and has no clients.
        if (executedOrCached || !buildClientQuery(query.jsonQuery))
            m_answered.results[query] = clients;
        else
            logMessage(kLogDebug, "[%1] new failed query: %2", __func__,
                       toJsonBody(query.jsonQuery));
        m_awaited.erase(query);
        if (!m_awaited.empty())
            return;
        logMessage(kLogDebug, "Smart Filter: finished waiting for results from reports");
        m_isWaiting = false;
        m_isComplete = true;
        m_completed.notify_all();
    }

    std::optional<Answered> wait(std::stop_token stop)
    {
        std::unique_lock lock(m_mutex);
        if (!m_completed.wait(lock, stop, [this] { return m_isComplete; }))
            return std::nullopt;
        return m_answered;
    }

private:
    std::mutex m_mutex;
    std::condition_variable_any m_completed;
    bool m_isWaiting = false; // what comes before our set is announced belongs to an earlier one
    bool m_isComplete = false;
    UniqueJsonQueries m_awaited;
    Answered m_answered;
};

std::optional<Answered> ask(IntegratedInventoryInquirer& inquirer, const UniqueJsonQueries& queries,
                            std::stop_token stop)
{
    const auto answers = std::make_shared<Answers>();
    const auto announced =
        QObject::connect(&inquirer, &IntegratedInventoryInquirer::populatingJsonQueries,
                         [answers](const UniqueJsonQueries& some, bool isSubset) {
                             answers->onPopulating(some, isSubset);
                         });
    const auto answered = QObject::connect(
        &inquirer, &IntegratedInventoryInquirer::clientsReceived,
        [answers](const HashTaggedJsonQuery& query, const UcgIDVector& clients, bool isValid) {
            answers->onClientsReceived(query, clients, isValid);
        });
    const auto disconnect = qScopeGuard([&] {
        QObject::disconnect(announced);
        QObject::disconnect(answered);
    });
    emit inquirer._populateNewJsonQueries(queries);
    return answers->wait(stop);
}

} // namespace

std::optional<IntegratedReports> collectIntegratedReports(ZT::SmartFilterMembershipData& data,
                                                          IntegratedInventoryInquirer& inquirer,
                                                          std::stop_token stop)
{
    UniqueJsonQueries queries;
    for (const auto& [id, group] : data.groups) {
        logMessage(kLogDebug,
                   "Smart Filter: starting to collect integrated reports: FAST EVALUATION SG %1",
                   int(group.isFast));
        logMessage(kLogDebug,
                   "Smart Filter: starting to collect integrated reports: FAST EVALUATION FLAG %1",
                   int(data.isFastOnly));
        queries.merge(inventoryQueriesOf(group.rule.get()));
    }
    if (queries.empty())
        return IntegratedReports();
    std::optional<Answered> answered = ask(inquirer, queries, stop);
    if (!answered)
        return std::nullopt;
    Results& results = answered->results;

    const size_t removed = std::erase_if(data.groups, [&](const auto& entry) {
        const auto& [id, group] = entry;
        if (std::ranges::all_of(inventoryQueriesOf(group.rule.get()),
                                [&](const auto& query) { return results.contains(query); }))
            return false;
        logMessage(kLogInfo,
                   "Smart Filter: removing smart filter from evaluation set due to failed reports; "
                   "smartFilterID: %1, ucgID: %2",
                   group.filterId, id);
        return true;
    });
    if (removed > 0)
        logMessage(kLogWarn, "Smart Filter: one ore more integrated reports failed");
    const bool isServiceSilent =
        !answered->byService && std::ranges::any_of(queries, [&](const auto& query) {
            return !results.contains(query) && canBeAsked(query);
        });
    return IntegratedReports{std::move(results), removed > 0, isServiceSilent};
}
