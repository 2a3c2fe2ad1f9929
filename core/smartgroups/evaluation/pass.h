// One evaluation of smart groups: asks every group's rules about every client. Groups that need
// reports of the inventory follow when these have come. It never touches the database.
#pragma once

#include "smartgroups/evaluation/results.h"
#include "smartgroups/evaluation/snapshot.h"

#include <chrono>
#include <mutex>
#include <optional>
#include <thread>
#include <unordered_set>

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
    // What has been found since the last one was taken, and of which model.
    struct Outcome {
        quint32 modelNumber = 0;
        bool isFastOnly = false;
        EvaluationResults results;
        bool reportFailed = false; // the groups that use it are missing
        bool isInventorySilent = false;
        bool hasFailed = false; // the pass itself, which has ended with it; the log tells why
    };

    // Starts at once, and reads the directory if need be. `onOutcome` is called on the pass's
    // thread when there is something to take.
    SmartFilterEvaluationThread(SmartFilterMembershipData data,
                                IntegratedInventoryInquirer& inquirer,
                                std::function<void()> onOutcome = {});
    // Breaks off, and waits for that.
    ~SmartFilterEvaluationThread() = default;

    // Any thread may call these. A pass that does nothing but wait for reports isn't busy: another
    // may take its place, with the groups that it still awaits.
    bool isBusy() const;
    bool isFinished() const;
    std::unordered_set<ucgid_t> awaitedGroups() const;
    bool hasOutcome() const;
    std::optional<Outcome> takeOutcome();

private:
    using Groups = std::map<ucgid_t, SmartFilterMembershipData::Group>;

    void run(SmartFilterMembershipData data, IntegratedInventoryInquirer& inquirer,
             const std::stop_token& stop);
    void deliver(Outcome outcome, const Groups& awaited);

    const quint32 m_modelNumber;
    const bool m_isFastOnly;
    const std::function<void()> m_onOutcome;
    mutable std::mutex m_mutex; // for these three
    bool m_isBusy = true;
    std::unordered_set<ucgid_t> m_awaited;
    std::optional<Outcome> m_outcome;
    std::jthread m_thread; // the last: it uses the others
};

} // namespace ZT
