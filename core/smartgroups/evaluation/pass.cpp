/*
 * Finds the members of smart groups by asking each group's rule about the clients, spread over
 * several threads. What groups have in common, the directory members and each client's directory
 * entries, is prepared once and then only read. A pass runs on a thread of its own: it evaluates
 * the groups whose reports are there, delivers the result, and waits for more reports until no
 * group is awaited or it is stopped. The outcome, the awaited groups and the busy flag are shared
 * with other threads under one mutex.
 */
#include "smartgroups/evaluation/pass.h"

#include "runtime/db/database_mgr.h"
#include "runtime/log.h"
#include "runtime/process/crash_handler.h"
#include "runtime/process/thread_name.h"
#include "smartgroups/evaluation/directory.h"
#include "smartgroups/evaluation/reports.h"

#include <QScopeGuard>
#include <QThread>

#include <atomic>
#include <future>
#include <ranges>
#include <span>

namespace {

using Data = ZT::SmartFilterMembershipData;
using Groups = std::map<ucgid_t, Data::Group>;

// A thread asks so many groups about so many clients in a row, which then stay in the processor's
// cache: all clients don't fit into it.
constexpr size_t kGroupsInBlock = 8;
constexpr size_t kClientsInBlock = 1024;

// Calls `work` with each number below `count`, here and on threads of its own.
template <typename Work>
void inParallel(size_t count, const std::stop_token& stop, const Work& work)
{
    // Each number is handed out once, since next++ is atomic, and a thread that is done early
    // simply takes the next one. A stop is noticed between two numbers, not within `work`.
    std::atomic<size_t> next{0};
    const auto takeTurns = [&] {
        for (size_t number = next++; number < count && !stop.stop_requested(); number = next++)
            work(number);
    };
    // Declared after what the threads refer to: if `work` throws on this thread, the futures are
    // destroyed first, and those of std::async wait for their threads.
    std::vector<std::future<void>> others;
    // The calling thread is one of the workers: for 3 numbers on 8 processors 2 threads are
    // started, for 0 or 1 none.
    while (others.size() + 1 < std::min(count, size_t(QThread::idealThreadCount())))
        others.push_back(std::async(std::launch::async, takeTurns));
    takeTurns();
    // Waits for the others, and passes on an exception that one of them has met.
    for (std::future<void>& other : others)
        other.get();
}

template <typename Element>
std::vector<std::span<Element>> blocksOf(std::vector<Element>& all, size_t size)
{
    // 2500 elements in blocks of 1024 give spans of 1024, 1024 and 452. They point into `all`,
    // which mustn't grow or move while they are in use.
    std::vector<std::span<Element>> blocks;
    for (size_t first = 0; first < all.size(); first += size)
        blocks.emplace_back(&all[first], std::min(size, all.size() - first));
    return blocks;
}

std::map<DirectoryGroup, DirectoryMembers> membersOfNamedGroups(const Data& data,
                                                                const ZT::LDAPDataCache& directory,
                                                                const std::stop_token& stop)
{
    // Several rules may name the same group; it is walked once. All places are made before the
    // threads start, and a std::map doesn't move its nodes, so each thread writes to a value of
    // its own while the map itself stays as it is.
    std::map<DirectoryGroup, DirectoryMembers> members;
    std::vector<decltype(members)::iterator> places;
    for (const auto& [id, group] : data.groups) {
        for (const ExpressionRule* rule : collectExpressionRules(group.rule.get())) {
            if (!rule->field().isDirectoryField())
                continue;
            const auto [place, isNew] = members.try_emplace(DirectoryGroup::namedBy(*rule));
            if (isNew)
                places.push_back(place);
        }
    }
    inParallel(places.size(), stop, [&](size_t number) {
        places[number]->second = DirectoryMembers(directory.membersOf(places[number]->first));
    });
    return members;
}

void findInDirectory(PerUserExpressionData& client, const Data& data,
                     const ZT::LDAPDataCache& directory)
{
    // The computer is looked up by the client's name in any case. For the user the authenticated
    // name, if there is one, excludes the reported identities; these count only without it, and
    // then all of them do.
    directory.findComputer(client.name, client.ldapComputerEntries);
    if (!client.authUsername.isEmpty())
        return directory.findUser(client.authUsername, client.ldapUserEntries);
    const auto identities = data.identities.find(client.ucgId);
    if (identities == data.identities.end())
        return;
    for (const DB_UserIdentityRecord& identity : identities->second)
        directory.findUser(identity.short_name, client.ldapUserEntries);
}

void prepareDirectory(Data& data, EvaluationContext& context, const std::stop_token& stop)
{
    // Takes the rows out of `data` and lives only as long as this function. What remains
    // afterwards are ids, in the context and in the clients.
    const ZT::LDAPDataCache directory(std::move(data.directory));
    logMessage(kLogDebug, "Smart Filter: starting prep of LDAP group members, for %1 groups",
               directory.count());
    context.groupMembers = membersOfNamedGroups(data, directory, stop);
    logMessage(kLogDebug,
               "Smart Filter: completed prep of %1 LDAP DN entries, preparing per-user data",
               context.groupMembers.size());
    const auto blocks = blocksOf(data.perUser, kClientsInBlock);
    // An empty directory gives no blocks to work on, so the clients aren't looked at in vain.
    inParallel(directory.count() > 0 ? blocks.size() : 0, stop, [&](size_t number) {
        for (PerUserExpressionData& client : blocks[number])
            findInDirectory(client, data, directory);
    });
    logMessage(kLogDebug, "Smart Filter: completed prep of %1 user records", data.perUser.size());
}

// One group's share of the work. The result lies in a std::map, whose nodes stay where they are,
// so the pointer holds while further groups are added.
struct GroupTask {
    ExpressionBuilder builder;
    EvaluationResult* result;
};

// `ids` are those of the clients, close together.
void evaluateBlock(std::span<GroupTask> tasks, const std::vector<PerUserExpressionData>& clients,
                   const std::vector<ucgid_t>& ids)
{
    // The answers come first: lists of members that grew would take twice the memory.
    std::vector<quint8> answers(tasks.size() * clients.size());
    const auto answersFor = [&](size_t task) {
        return std::span(answers).subspan(task * clients.size(), clients.size());
    };
    // All groups of the block are asked about the first 1024 clients before any is asked about the
    // next, so that these clients are still in the cache.
    for (size_t first = 0; first < clients.size(); first += kClientsInBlock) {
        const size_t end = std::min(first + kClientsInBlock, clients.size());
        for (size_t task = 0; task < tasks.size(); ++task) {
            const auto isMember = answersFor(task);
            for (size_t client = first; client < end; ++client)
                isMember[client] = tasks[task].builder.evaluate(clients[client]);
        }
    }
    for (size_t task = 0; task < tasks.size(); ++task) {
        const auto isMember = answersFor(task);
        std::vector<ucgid_t>& members = tasks[task].result->members;
        // Counted beforehand, so that the list is allocated once. It is filled in the order of
        // `ids`, which is that of the clients.
        members.reserve(size_t(std::ranges::count(isMember, quint8(true))));
        for (size_t client = 0; client < ids.size(); ++client) {
            if (isMember[client])
                members.push_back(ids[client]);
        }
    }
}

// What all groups of a pass have in common is prepared once.
class Evaluation {
public:
    // The ids are taken in the order of perUser, so one index serves both in evaluateBlock. The
    // number and order of the clients mustn't change after this.
    Evaluation(Data data, std::stop_token stop) : m_data(std::move(data)), m_stop(std::move(stop))
    {
        prepareDirectory(m_data, m_context, m_stop);
        m_ids.resize(m_data.perUser.size());
        std::ranges::transform(m_data.perUser, m_ids.begin(), &PerUserExpressionData::ucgId);
    }

    // May be called again with other groups as reports come in. The report results are replaced
    // each time, the directory part of the context stays. After a stop some blocks may not have
    // been evaluated.
    EvaluationResults of(const Groups& groups, const IntegratedReports::Results& reportResults)
    {
        logMessage(kLogDebug, "Smart Filter: running %1 rules across %2 users", groups.size(),
                   m_ids.size());
        m_context.reportResults = reportResults;
        EvaluationResults results;
        std::vector<GroupTask> tasks;
        for (const auto& [id, group] : groups) {
            // Entered before the rule is set up: a group for which setRule gives false is still in
            // the results, with no members. If it were absent, it would keep those that it has.
            results[id].filterId = group.filterId;
            results[id].definition = group.definition;
            GroupTask task{{}, &results[id]};
            if (task.builder.setRule(group.rule.get(), m_context))
                tasks.push_back(std::move(task));
        }
        // Only now, when `tasks` has stopped growing, may spans point into it.
        const auto blocks = blocksOf(tasks, kGroupsInBlock);
        inParallel(blocks.size(), m_stop,
                   [&](size_t number) { evaluateBlock(blocks[number], m_data.perUser, m_ids); });
        logMessage(kLogDebug, "Smart Filter: done with rules");
        return results;
    }

private:
    Data m_data;
    const std::stop_token m_stop;
    EvaluationContext m_context;
    std::vector<ucgid_t> m_ids; // of the clients, close together
};

UniqueJsonQueries queriesOf(const Data& data)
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
    return queries;
}

// Takes the groups out of `awaited` for which no report is missing any more, and gives those that
// can be evaluated.
Groups takeAnswered(Groups& awaited, const IntegratedReports::Answers& answers)
{
    // A group goes one of three ways: it stays in `awaited` while a report is missing, is dropped
    // from both if one has failed, or is moved to the result. One whose rule has no queries moves
    // at once.
    Groups answered;
    for (auto entry = awaited.begin(); entry != awaited.end();) {
        // The iterator steps on first, because erase and extract invalidate the one to the group.
        const auto group = entry++;
        const UniqueJsonQueries queries = inventoryQueriesOf(group->second.rule.get());
        const auto isAwaited = [&](const auto& query) { return answers.awaited.contains(query); };
        const auto hasFailed = [&](const auto& query) { return !answers.results.contains(query); };
        // This test must precede the one for failure: a query that is still awaited usually has no
        // result either, and would pass for a failed one.
        if (std::ranges::any_of(queries, isAwaited))
            continue;
        if (std::ranges::any_of(queries, hasFailed)) {
            logMessage(kLogInfo,
                       "Smart Filter: removing smart filter from evaluation set due to failed "
                       "reports; smartFilterID: %1, ucgID: %2",
                       group->second.filterId, group->first);
            awaited.erase(group);
        } else {
            answered.insert(awaited.extract(group));
        }
    }
    return answered;
}

} // namespace

namespace ZT {

EvaluationResults
evaluateSmartFilters(SmartFilterMembershipData data,
                     std::unordered_map<HashTaggedJsonQuery, UcgIDVector> reportResults,
                     std::stop_token stop)
{
    // Copied before `data` is moved away in the next line.
    const Groups groups = data.groups;
    return Evaluation(std::move(data), std::move(stop)).of(groups, reportResults);
}

// The thread starts as the last member is initialised, when the others that it uses are ready; the
// model number and the flag have been read from `data` before it is moved into the lambda. The
// inquirer is held by reference and must outlive the pass. On destruction the jthread goes first,
// which requests a stop and joins.
SmartFilterEvaluationThread::SmartFilterEvaluationThread(SmartFilterMembershipData data,
                                                         IntegratedInventoryInquirer& inquirer,
                                                         std::function<void()> onOutcome)
    : m_modelNumber(data.modelNumber), m_isFastOnly(data.isFastOnly),
      m_onOutcome(std::move(onOutcome)),
      m_thread([this, &inquirer, data = std::move(data)](std::stop_token stop) mutable {
          nameThisThread("smart groups");
          reportStackOverflowsOfThisThread();
          try {
              run(std::move(data), inquirer, stop);
          } catch (const std::exception& error) {
              logMessage(kLogFatal, "failed to evaluate smart filters because of error: %1",
                         error.what());
              // An exception that left the thread would end the process. Instead an outcome
              // without results is delivered, with nothing awaited, so that the pass counts as
              // finished.
              Outcome outcome;
              outcome.hasFailed = true;
              deliver(std::move(outcome), {});
          }
      })
{}

void SmartFilterEvaluationThread::run(SmartFilterMembershipData data,
                                      IntegratedInventoryInquirer& inquirer,
                                      const std::stop_token& stop)
{
    // Made before the directory is read, so that the inventory can work in the meantime.
    IntegratedReports reports(inquirer, queriesOf(data)); // they run while we evaluate
    Groups awaited = data.groups;
    if (data.asksForDirectory()) {
        // Gives the connection back as soon as the directory is read, also after an exception. The
        // pass may wait long for reports and needn't hold it meanwhile.
        const auto release = qScopeGuard([] { DatabaseMgr::releaseThreadConnection(); });
        data.readDirectory(DatabaseMgr::getConnection());
    }
    Evaluation evaluation(std::move(data), stop);
    // In the first round all queries are usually still awaited, so it serves the groups that need
    // no reports. Each later round follows news from the inventory.
    do {
        {
            const std::lock_guard lock(m_mutex);
            m_isBusy = true;
        }
        const size_t before = awaited.size();
        const Groups answered = takeAnswered(awaited, reports.answers());
        Outcome outcome;
        // Failed groups are in neither set: with 10 before, 4 still awaited and 5 answered, 9 < 10
        // tells that one was dropped.
        outcome.reportFailed = awaited.size() + answered.size() < before;
        outcome.isInventorySilent = reports.isServiceSilent();
        if (outcome.reportFailed)
            logMessage(kLogWarn, "Smart Filter: one ore more integrated reports failed");
        if (!answered.empty())
            outcome.results = evaluation.of(answered, reports.answers().results);
        // A stop may have left the results incomplete, so they must not be delivered.
        if (stop.stop_requested())
            return;
        deliver(std::move(outcome), awaited);
    } while (!awaited.empty() && reports.waitForMore(stop));
}

void SmartFilterEvaluationThread::deliver(Outcome outcome, const Groups& awaited)
{
    outcome.modelNumber = m_modelNumber;
    outcome.isFastOnly = m_isFastOnly;
    // With nothing awaited the outcome is stored even if it is empty, so that the end of the pass
    // and its flags can be noticed.
    const bool isLast = awaited.empty();
    bool isTold = false;
    {
        // The busy flag, the awaited groups and the outcome change under one lock, so no other
        // thread sees the pass finished without its last outcome.
        const std::lock_guard lock(m_mutex);
        m_isBusy = false;
        const auto ids = std::views::keys(awaited);
        m_awaited = {ids.begin(), ids.end()};
        if (outcome.results.empty() && !isLast)
            return;
        isTold = m_outcome.has_value();
        if (isTold) {
            // Nobody has taken the previous outcome yet, so it is joined to this one. merge keeps
            // what is already there, so the newer result of a group would win.
            outcome.results.merge(m_outcome->results);
            outcome.reportFailed |= m_outcome->reportFailed;
        }
        m_outcome = std::move(outcome);
    }
    // Called without the lock, since the callback may well take the outcome, and the mutex can't
    // be locked twice by one thread. While an earlier outcome is still waiting, its call stands
    // for this one too.
    if (m_onOutcome && !isTold)
        m_onOutcome();
}

bool SmartFilterEvaluationThread::isBusy() const
{
    const std::lock_guard lock(m_mutex);
    return m_isBusy;
}

bool SmartFilterEvaluationThread::isFinished() const
{
    const std::lock_guard lock(m_mutex);
    // Nothing is awaited before the first delivery either; it is the busy flag, true from the
    // start, that keeps a new pass from looking finished.
    return !m_isBusy && m_awaited.empty();
}

std::unordered_set<ucgid_t> SmartFilterEvaluationThread::awaitedGroups() const
{
    const std::lock_guard lock(m_mutex);
    return m_awaited;
}

bool SmartFilterEvaluationThread::hasOutcome() const
{
    const std::lock_guard lock(m_mutex);
    return m_outcome.has_value();
}

std::optional<SmartFilterEvaluationThread::Outcome> SmartFilterEvaluationThread::takeOutcome()
{
    const std::lock_guard lock(m_mutex);
    // exchange is needed here: an optional that was merely moved from still has a value, and
    // hasOutcome would stay true.
    return std::exchange(m_outcome, std::nullopt);
}

} // namespace ZT
