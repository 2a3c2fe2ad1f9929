/*
 * Gathers what the inquirer answers to the queries of one pass. Signals arrive at a listener,
 * which keeps the current answers under a mutex and wakes the waiting pass. The pass reads a copy
 * of its own, which changes only in waitForMore, so that one round sees the same answers
 * throughout. A query is awaited, has a result, or is in neither set, which means that it has
 * failed.
 */
#include "smartgroups/evaluation/reports.h"

#include "admindb/clients/client_lookups.h"
#include "inventory/component_registry.h"
#include "inventory/query.h"
#include "rest/json.h"
#include "runtime/log.h"
#include "smartgroups/changes/inquirer.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <optional>

namespace {

// A rule with an empty value makes a query that is never sent.
bool canBeAsked(const HashTaggedJsonQuery& stored)
{
    // The columns are replaced in a copy, so that those of the stored query don't decide whether
    // it is valid. With an empty component registry every query passes.
    Query query = Query::fromVariantMap(stored.jsonQuery);
    query.columns = {InventoryQueryField()}; // the inquirer sets its own
    return ZTIComponentRegistry::isEmpty() || query.isValid();
}

} // namespace

// Told on the inquirer's thread, also while its owner goes.
class IntegratedReports::Listener {
public:
    explicit Listener(const UniqueJsonQueries& queries) : m_queries(queries) {}

    void onPopulating(const UniqueJsonQueries& queries, bool isSubset)
    {
        const std::lock_guard lock(m_mutex);
        if (!isSubset) {
            if (queries != m_queries) // of another pass, which this one replaces or is replaced by
                return;
            // Begins afresh: earlier results are dropped, and the whole set is awaited again.
            m_answers = Answers{{}, queries};
            logMessage(kLogDebug,
                       "Smart Filter: waiting for results from %1 reports (new set of reports "
                       "populated)",
                       queries.size());
        } else if (m_answers) { // the answer that we have is good enough
            logMessage(kLogDebug,
                       "Smart Filter: waiting for results from %1 reports (%2 idle reports to be "
                       "refreshed)",
                       m_answers->awaited.size(), queries.size());
        }
    }

    void onClientsReceived(const HashTaggedJsonQuery& query, const UcgIDVector& clients,
                           bool executedOrCached)
    {
        const std::lock_guard lock(m_mutex);
        if (!m_answers)
            return;
        // One about anything else is never run, and has no clients.
        if (executedOrCached || !buildClientQuery(query.jsonQuery))
            m_answers->results[query] = clients;
        else
            logMessage(kLogDebug, "[%1] new failed query: %2", __func__,
                       toJsonBody(query.jsonQuery));
        // Done for a failure too. The query is then in neither set, and waiting for it ends.
        m_answers->awaited.erase(query);
        if (m_answers->awaited.empty())
            logMessage(kLogDebug, "Smart Filter: finished waiting for results from reports");
        m_hasNews = true;
        m_news.notify_all();
    }

    std::optional<Answers> wait(const std::stop_token& stop)
    {
        std::unique_lock lock(m_mutex);
        // The flag keeps news that came while nobody waited, and several answers may count as one
        // piece of news. A stop gives nothing only if there is no news. The flag is set only when
        // m_answers exists, so news brings answers with it.
        if (!m_news.wait(lock, stop, [this] { return m_hasNews; }))
            return std::nullopt;
        m_hasNews = false;
        return m_answers;
    }

private:
    const UniqueJsonQueries m_queries;
    std::mutex m_mutex;
    std::condition_variable_any m_news;
    bool m_hasNews = false;
    std::optional<Answers> m_answers; // what comes before our set is announced isn't for us
};

// Connected before the queries are sent, so that no early signal is missed. The lambdas share
// ownership of the listener, so a call that is still running while this object goes has a listener
// to work on. Until the first news all queries count as awaited.
IntegratedReports::IntegratedReports(IntegratedInventoryInquirer& inquirer,
                                     UniqueJsonQueries queries)
    : m_inquirer(inquirer), m_queries(std::move(queries)), m_answers{{}, m_queries},
      m_listener(std::make_shared<Listener>(m_queries)),
      m_announced(
          QObject::connect(&inquirer, &IntegratedInventoryInquirer::populatingJsonQueries,
                           [listener = m_listener](const UniqueJsonQueries& some, bool isSubset) {
                               listener->onPopulating(some, isSubset);
                           })),
      m_answered(
          QObject::connect(&inquirer, &IntegratedInventoryInquirer::clientsReceived,
                           [listener = m_listener](const HashTaggedJsonQuery& query,
                                                   const UcgIDVector& clients, bool isValid) {
                               listener->onClientsReceived(query, clients, isValid);
                           }))
{
    if (!m_queries.empty())
        emit inquirer._populateNewJsonQueries(m_queries);
}

IntegratedReports::~IntegratedReports()
{
    QObject::disconnect(m_announced);
    QObject::disconnect(m_answered);
}

bool IntegratedReports::waitForMore(const std::stop_token& stop)
{
    auto answers = m_listener->wait(stop);
    if (answers)
        m_answers = std::move(*answers);
    // Still true after the move above: moving the value out doesn't empty the optional.
    return answers.has_value();
}

bool IntegratedReports::isServiceSilent() const
{
    // Silence is only certain once nothing is awaited. At least one query without a result must
    // also be one that could be sent; if all of them have empty values, or there are none, the
    // service isn't to blame.
    return !m_inquirer.hasBeenAnswered() && m_answers.awaited.empty() &&
           std::ranges::any_of(m_queries, [this](const auto& query) {
               return !m_answers.results.contains(query) && canBeAsked(query);
           });
}
