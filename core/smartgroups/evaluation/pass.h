// One evaluation of smart groups: waits for the inventory, then asks every group's rules about
// every client. It never touches the database.
#pragma once

#include "smartgroups/evaluation/results.h"
#include "smartgroups/evaluation/snapshot.h"

#include <atomic>
#include <chrono>
#include <optional>
#include <thread>

class IntegratedInventoryInquirer;

// What tells those who start passes the time. Not the time of day, which may be set back.
using PassClock = std::function<std::chrono::steady_clock::time_point()>;

namespace ZT {

// The part that computes, on as many threads as there are processors; they end with the call. After
// a stop the results are incomplete.
EvaluationResults
evaluateSmartFilters(SmartFilterMembershipData data,
                     std::unordered_map<HashTaggedJsonQuery, UcgIDVector> reportResults,
                     std::stop_token stop = {});

class SmartFilterEvaluationThread {
public:
    struct Outcome {
        EvaluationResults results;
        bool reportFailed = false; // then the groups that use it are missing
        bool isInventorySilent = false;
    };

    // Starts at once. `completion` is called on the pass's thread when it has finished, and not
    // when it is broken off.
    SmartFilterEvaluationThread(SmartFilterMembershipData data,
                                IntegratedInventoryInquirer& inquirer,
                                std::function<void()> completion = {});
    // Breaks off, and waits for that.
    ~SmartFilterEvaluationThread() = default;

    bool isFinished() const { return m_isFinished; }
    // Of a finished pass, once. Nothing when it has failed, which the log tells.
    std::optional<Outcome> takeOutcome() { return std::exchange(m_outcome, std::nullopt); }

private:
    std::optional<Outcome> m_outcome;
    std::atomic<bool> m_isFinished{false};
    std::jthread m_thread;
};

} // namespace ZT
