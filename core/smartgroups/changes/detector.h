// Notices when an inventory query gives another answer than the last time. It lives on the
// inquirer's thread.
#pragma once

#include "smartgroups/changes/inquirer.h"

#include <atomic>

class InventorySmartGroupCacheChangeDetector : public QObject {
public:
    explicit InventorySmartGroupCacheChangeDetector(const IntegratedInventoryInquirer& inquirer);

    // From any thread: whether there was a change since the last call; true for the first. One that
    // a pass finds is none: the pass evaluates that answer itself, and reports hardly ever give the
    // same twice.
    bool takeChanged() { return m_isPublished.exchange(false); }

private:
    struct Answer {
        UcgIDVector clients;
        bool isValid; // the groups of a query that has failed are still to be evaluated
        bool operator==(const Answer&) const = default;
    };

    void onPopulating(const UniqueJsonQueries& queries, bool isSubset);
    void onClientsReceived(const HashTaggedJsonQuery& query, const UcgIDVector& clients,
                           bool executedOrCached);

    std::unordered_map<HashTaggedJsonQuery, Answer> m_answers;
    UniqueJsonQueries m_awaited;
    UniqueJsonQueries m_awaitedByPass;
    bool m_hasBatchChanged = false;
    std::atomic<bool> m_isPublished{true};
};
