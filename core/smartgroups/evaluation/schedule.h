// Keeps what devices are told up to date: starts passes, one at a time, writes what they find, and
// tells the web application.
//
// It lives on the main thread, and works in transactions of its own on that thread's connection:
// none may be open when it is called.
#pragma once

#include "smartgroups/changes/detector.h"
#include "smartgroups/evaluation/pass.h"
#include "smartgroups/mdm_reports.h"

class ReportedIdentities;

class SmartFilterSchedule : public QObject {
public:
    // All stay the caller's, and outlive the schedule.
    struct Surroundings {
        SmartGroupCache& cache;
        ReportedIdentities& identities;
        IntegratedInventoryInquirer& inquirer;
        const UserCache& userNames;
        std::function<quint32()> modelNumber;    // of the model that devices are served
        std::function<void()> filterDataChanged; // the consoles' tree may be behind
        PassClock clock = std::chrono::steady_clock::now;
    };
    explicit SmartFilterSchedule(Surroundings surroundings);

    // From one pass to the next: of all groups, and of those marked as fast.
    void setEvaluationIntervals(int normalMinutes, int fastMinutes);

    // All groups are evaluated by a pass that starts after this call, before any fast one.
    void askForNormalPass() { askForNormalPass(Request); }

    // Inside the transaction that takes over a new model: who is in its groups, so that devices
    // hear of both at once. Groups that need reports of the inventory keep their members until
    // these have come. Those that ask for the directory keep theirs until the next pass has read
    // it, unless their rule is new: a device would lose what has moved from another group to this
    // one.
    void evaluateNewModel(const ZT::DatabaseConnectionPtr& connection);
    // Once it has been committed. All groups are evaluated after the inventory has been asked all
    // queries again.
    void onModelUpdate();
    // Has the inventory answer the queries of this definition again, and evaluates all groups.
    void refreshSmartGroupQueries(const QByteArray& definition);

    // Loads the cache, evaluates all groups and writes the results. Events are delivered meanwhile;
    // it breaks off when the application is told to exit, or `isCancelled` says so. Reports that
    // let it wait are left to the checks.
    enum class FirstPass { Done, Failed, BrokenOff };
    [[nodiscard]] FirstPass evaluateAtStart(const std::function<bool()>& isCancelled);

    // Every second. Results are written and a pass that was asked for starts at once. In a working
    // run the intervals are looked at, what has failed is tried again, and the web application is
    // told: once for all results since the last one, since each time costs it a look at all
    // devices. Never throws.
    void check(bool isWorkingRun);

    // Nothing runs, and nothing waits to be started or written.
    bool isIdle() const { return !m_pass && !m_reasons && !m_found; }

private:
    using Pass = ZT::SmartFilterEvaluationThread;
    using Scope = ZT::SmartFilterMembershipData::Scope;
    // Why all groups are to be evaluated before their time.
    enum Reason { Request = 1, ModelUpdate = 2, InventoryChange = 4 };
    struct Interval {
        std::chrono::minutes length;
        std::optional<std::chrono::steady_clock::time_point> lastStart;
    };

    void askForNormalPass(Reason reason);
    bool hasElapsed(const Interval& interval) const;
    void startDuePass(const ZT::DatabaseConnectionPtr& connection);
    void startSmartFilterEvaluation(const ZT::DatabaseConnectionPtr& connection, Scope scope);
    void takeOutcome();
    SmartGroupCache::Clients writeResults(const ZT::DatabaseConnectionPtr& connection,
                                          const char* transactionName);
    template <typename Step>
    bool tries(const Step& step);

    const Surroundings m_with;
    InventorySmartGroupCacheChangeDetector m_detector;
    MembershipReports m_reports;

    Interval m_normal{std::chrono::minutes(10), {}};
    Interval m_fast{std::chrono::minutes(1), {}};
    int m_reasons = 0;
    bool m_isHeldBack = false; // by a failure or a model not yet served, until the next working run

    std::unique_ptr<Pass> m_pass;
    std::optional<Pass::Outcome> m_found;                   // until it is committed
    std::optional<SmartGroupCache::Clients> m_movedByModel; // until the new model is committed
    bool m_areProfilesToBeAssigned = false;
};
