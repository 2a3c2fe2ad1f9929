#include "smartgroups/evaluation/pass.h"

#include "runtime/log.h"
#include "runtime/process/crash_handler.h"
#include "smartgroups/evaluation/directory.h"
#include "smartgroups/evaluation/reports.h"

#include <QThread>

#include <future>
#include <span>

namespace {

using Data = ZT::SmartFilterMembershipData;

// A thread asks so many groups about so many clients in a row, which then stay in the processor's
// cache: all clients don't fit into it.
constexpr size_t kGroupsInBlock = 8;
constexpr size_t kClientsInBlock = 1024;

// Calls `work` with each number below `count`, here and on threads of its own.
template <typename Work>
void inParallel(size_t count, const std::stop_token& stop, const Work& work)
{
    std::atomic<size_t> next{0};
    const auto takeTurns = [&] {
        for (size_t number = next++; number < count && !stop.stop_requested(); number = next++)
            work(number);
    };
    std::vector<std::future<void>> others;
    while (others.size() + 1 < std::min(count, size_t(QThread::idealThreadCount())))
        others.push_back(std::async(std::launch::async, takeTurns));
    takeTurns();
    for (std::future<void>& other : others)
        other.get();
}

template <typename Element>
std::vector<std::span<Element>> blocksOf(std::vector<Element>& all, size_t size)
{
    std::vector<std::span<Element>> blocks;
    for (size_t first = 0; first < all.size(); first += size)
        blocks.emplace_back(&all[first], std::min(size, all.size() - first));
    return blocks;
}

std::map<DirectoryGroup, DirectoryMembers> membersOfNamedGroups(const Data& data,
                                                                const ZT::LDAPDataCache& directory,
                                                                const std::stop_token& stop)
{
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
    const ZT::LDAPDataCache directory(std::move(data.directory));
    logMessage(kLogDebug, "Smart Filter: starting prep of LDAP group members, for %1 groups",
               directory.count());
    context.groupMembers = membersOfNamedGroups(data, directory, stop);
    logMessage(kLogDebug,
               "Smart Filter: completed prep of %1 LDAP DN entries, preparing per-user data",
               context.groupMembers.size());
    const auto blocks = blocksOf(data.perUser, kClientsInBlock);
    inParallel(directory.count() > 0 ? blocks.size() : 0, stop, [&](size_t number) {
        for (PerUserExpressionData& client : blocks[number])
            findInDirectory(client, data, directory);
    });
    logMessage(kLogDebug, "Smart Filter: completed prep of %1 user records", data.perUser.size());
}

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
        members.reserve(size_t(std::ranges::count(isMember, quint8(true))));
        for (size_t client = 0; client < ids.size(); ++client) {
            if (isMember[client])
                members.push_back(ids[client]);
        }
    }
}

} // namespace

namespace ZT {

EvaluationResults
evaluateSmartFilters(SmartFilterMembershipData data,
                     std::unordered_map<HashTaggedJsonQuery, UcgIDVector> reportResults,
                     std::stop_token stop)
{
    EvaluationContext context{std::move(reportResults), {}};
    prepareDirectory(data, context, stop);

    logMessage(kLogDebug, "Smart Filter: running %1 rules across %2 users", data.groups.size(),
               data.perUser.size());
    EvaluationResults results;
    std::vector<GroupTask> tasks;
    for (const auto& [id, group] : data.groups) {
        results[id].filterId = group.filterId;
        GroupTask task{{}, &results[id]};
        if (task.builder.setRule(group.rule.get(), context))
            tasks.push_back(std::move(task));
    }
    std::vector<ucgid_t> ids(data.perUser.size());
    std::ranges::transform(data.perUser, ids.begin(), &PerUserExpressionData::ucgId);
    const auto groupBlocks = blocksOf(tasks, kGroupsInBlock);
    inParallel(groupBlocks.size(), stop,
               [&](size_t number) { evaluateBlock(groupBlocks[number], data.perUser, ids); });
    logMessage(kLogDebug, "Smart Filter: done with rules");
    return results;
}

SmartFilterEvaluationThread::SmartFilterEvaluationThread(SmartFilterMembershipData data,
                                                         IntegratedInventoryInquirer& inquirer,
                                                         std::function<void()> completion)
    : m_thread([this, &inquirer, data = std::move(data),
                completion = std::move(completion)](std::stop_token stop) mutable {
          QThread::currentThread()->setObjectName(QStringLiteral("smart groups"));
          reportStackOverflowsOfThisThread();
          try {
              if (auto reports = collectIntegratedReports(data, inquirer, stop))
                  m_outcome = Outcome{
                      evaluateSmartFilters(std::move(data), std::move(reports->results), stop),
                      reports->anyFailed, reports->isServiceSilent};
          } catch (const std::exception& error) {
              logMessage(kLogFatal, "failed to evaluate smart filters because of error: %1",
                         error.what());
          }
          if (stop.stop_requested())
              return;
          m_isFinished = true;
          if (completion)
              completion();
      })
{}

} // namespace ZT
