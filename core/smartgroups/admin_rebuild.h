// Keeps the consoles' tree up to date: below each smart group there is a clone of each member.
//
//     check → (commit) → the pass runs → completion → merge → (commit)
//
// Groups that need reports of the inventory are merged when these have come, by a completion of
// their own; a rebuild that only waits for reports makes room for the next one.
//
// Any thread may call, with a transaction of its own open.
#pragma once

#include "smartgroups/changes/detector.h"
#include "smartgroups/evaluation/pass.h"

#include <mutex>

struct SmartFilterChanges {
    struct Clone {
        ucgid_t id;
        ucgid_t group;
        ucgid_t member;
    };
    std::vector<Clone> created;
    std::vector<ucgid_t> deleted; // the clones' own ids
};

class SmartFilterRebuild {
public:
    // All stay the caller's, and outlive the rebuild.
    struct Surroundings {
        IntegratedInventoryInquirer& inquirer;
        UserCache& userNames;
        std::function<bool()> takeDeviceListChanged;
        std::function<void()> completion; // there is something to merge; on any thread
        PassClock clock = std::chrono::steady_clock::now;
    };
    explicit SmartFilterRebuild(Surroundings surroundings);

    // The caller's promise to call this once when its transaction has ended, however that was.
    using AtEnd = std::function<void(std::function<void(bool isCommitted)>)>;

    // Starts a rebuild when something has changed and the last start is at least so long ago. Then
    // it has taken the trigger events, and gives the items that were added without a console.
    std::optional<std::vector<ucgid_t>>
    checkSmartFilterRebuild(const ZT::DatabaseConnectionPtr& connection,
                            std::chrono::seconds startInterval, const AtEnd& atEnd);

    // Writes what a finished pass has found; without one it changes nothing.
    SmartFilterChanges mergeSmartFilterChanges(const ZT::DatabaseConnectionPtr& connection,
                                               const AtEnd& atEnd);

    // Something has changed that leaves no event.
    void markFilterDataChanged() { m_isWanted = true; }
    // Somebody else may have changed the clones, as a revert of the model does.
    void forgetWrittenMembership();
    // From its start until what it has found is merged. Awaited reports don't count.
    bool isPending() const;
    // Breaks off the pass, and starts no other.
    void releasePendingSmartFilterTask();

private:
    using Pass = ZT::SmartFilterEvaluationThread;
    enum class State { Idle, Starting, Merging, Stopped }; // beside the pass

    bool claimStart(std::chrono::seconds startInterval);
    bool hasNewData(const ZT::DatabaseConnectionPtr& connection);
    void endStart(std::optional<ZT::SmartFilterMembershipData>& data, bool isCommitted);
    std::optional<Pass::Outcome> claimMerge();
    void becomeIdle();

    const Surroundings m_with;
    InventorySmartGroupCacheChangeDetector m_detector;
    std::atomic<bool> m_isWanted{false};

    mutable std::mutex m_mutex; // for these three
    State m_state = State::Idle;
    std::optional<std::chrono::steady_clock::time_point> m_lastStart;
    std::unique_ptr<Pass> m_pass;

    EvaluationResults m_writtenMembership; // of whoever starts or merges
    std::atomic<bool> m_isWrittenOutdated{false};
};
