/*
 * Compares each answer of the inquirer with the previous one to the same query and raises a flag
 * when they differ. An announcement of queries comes first and fills the sets of awaited ones; the
 * answers then empty them. Apart from the published flag, the state is used on the inquirer's
 * thread alone.
 */
#include "smartgroups/changes/detector.h"

#include "runtime/log.h"

InventorySmartGroupCacheChangeDetector::InventorySmartGroupCacheChangeDetector(
    const IntegratedInventoryInquirer& inquirer)
{
    // Without the move the slots would run on the constructing thread, and the containers they
    // change have no lock.
    moveToThread(inquirer.thread());
    connect(&inquirer, &IntegratedInventoryInquirer::populatingJsonQueries, this,
            &InventorySmartGroupCacheChangeDetector::onPopulating);
    connect(&inquirer, &IntegratedInventoryInquirer::clientsReceived, this,
            &InventorySmartGroupCacheChangeDetector::onClientsReceived);
}

void InventorySmartGroupCacheChangeDetector::onPopulating(const UniqueJsonQueries& queries,
                                                          bool isSubset)
{
    if (isSubset) {
        m_awaited.insert(queries.begin(), queries.end());
        logMessage(kLogDebug,
                   "Inventory change detector: waiting for results from %1 reports (%2 idle "
                   "queries to be refreshed)",
                   m_awaited.size(), queries.size());
        return;
    }
    m_awaited = m_awaitedByPass = queries;
    logMessage(kLogDebug,
               "Inventory change detector: waiting for results from %1 reports (new set of reports "
               "populated)",
               m_awaited.size());
    std::erase_if(m_answers, [&](const auto& entry) { return !queries.contains(entry.first); });
}

void InventorySmartGroupCacheChangeDetector::onClientsReceived(const HashTaggedJsonQuery& query,
                                                               const UcgIDVector& clients,
                                                               bool executedOrCached)
{
    // The first answer after a full populate belongs to the pass, later ones don't. If A is
    // populated and answers 3, 5, no flag is set; when a refresh then gives 3, 5, 9, it is.
    const bool isForPass = m_awaitedByPass.erase(query) > 0;
    const Answer answer{clients, executedOrCached};
    // A query without a stored answer gets this one, so the comparison finds no difference: a
    // first answer is no change.
    Answer& stored = m_answers.try_emplace(query, answer).first->second;
    if (stored != answer) {
        logMessage(kLogDebug,
                   "Inventory change detector: addedQuery %1, storedClients %2, newClients %3, "
                   "query %4",
                   0, stored.clients.size(), clients.size(),
                   query.jsonQuery.value(QStringLiteral("name")).toString());
        stored = answer;
        if (!isForPass) // at once: another query may never be answered
            m_isPublished = m_hasBatchChanged = true;
    }
    m_awaited.erase(query);
    if (!m_awaited.empty())
        return;
    // Reading the batch flag here also clears it for the next batch.
    logMessage(kLogDebug,
               "Inventory change detector: finished waiting for results from reports, changes "
               "detected: %1",
               int(std::exchange(m_hasBatchChanged, false)));
}
