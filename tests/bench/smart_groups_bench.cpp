// What evaluating smart groups costs beside bare loops that make the same comparisons, and a whole
// pass beside a plain COPY of the rows that it writes.
#include "admindb/clients/user_names.h"
#include "runtime/db/fast_copy.h"
#include "runtime/db/transaction.h"
#include "smartgroups/evaluation/pass.h"
#include "smartgroups/membership.h"
#include "smartgroups/rules/definition.h"
#include "support/database.h"
#include "support/smart_groups.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QHostAddress>

#include <cstdio>
#include <ctime>

namespace {

using Data = ZT::SmartFilterMembershipData;
using Client = PerUserExpressionData;

// Each comparison runs 200 groups over 50,000 clients, ten million pairs a round, once through
// evaluateSmartFilters() and once through a hand-written loop that must find equally many members.
// The generators below are pure functions of a number, so the rules and the loops agree on the
// data without sharing any state.
constexpr int kClients = 50'000;
constexpr int kGroups = 200;
constexpr int kDirectoryGroups = 10; // each with as many members as there are clients
constexpr int kRounds = 3;

// Processor time of all threads, the least of several rounds; `prepare` isn't counted.
template <typename Prepare, typename Work>
double processorMs(const Prepare& prepare, const Work& work)
{
    double least = 1e9;
    for (int round = 0; round < kRounds; ++round) {
        // Made anew for each round, because the work may consume its input.
        auto input = prepare();
        const std::clock_t began = std::clock();
        work(std::move(input));
        least = std::min(least, double(std::clock() - began) * 1000 / CLOCKS_PER_SEC);
    }
    return least;
}

// Client 1234 is named SITE34-1234; each site has one client in a hundred.
QString site(int number)
{
    return QString("SITE%1-").arg(number % 100);
}

QString room(int number)
{
    // The semicolon ends the number, so that a search for "room 1;" doesn't also find "room 13;".
    return QString("room %1;").arg(number % 37);
}

Data clients(int count)
{
    Data data;
    for (int number = 0; number < count; ++number) {
        Client& client = data.perUser.emplace_back();
        // Client ids start at 1000, above the group ids, which run from 1 to kGroups.
        client.ucgId = ucgid_t(1000 + number);
        client.name = site(number) + QString::number(number);
        client.comment = "in " + room(number);
        client.platform = number % 3 ? 'D' : '3';
        client.setAddress(QHostAddress(quint32(0x0a000000 + number)));
        client.authUsername = QString("user%1").arg(number);
    }
    return data;
}

// Odd groups need all of three conditions, even groups any of two. bareMixed() repeats these by
// hand, so a change here needs the same change there.
QByteArray mixedRules(int group)
{
    if (group % 2)
        return allOf({rule("client_platform", "is", "D"),
                      rule("client_comment", "contains", room(group)),
                      rule("client_name", ">", site(group))});
    return anyOf({rule("client_name", "begins", site(group)),
                  rule("client_subnet", "is", QString::number(group))});
}

size_t bareMixed(const Data& data)
{
    size_t count = 0;
    for (int group = 0; group < kGroups; ++group) {
        // Built once per group, outside the loop over the clients, so that the loop costs little
        // more than the comparisons.
        const QString name = site(group), comment = room(group), subnet = QString::number(group);
        // The members are collected, not just counted, because the evaluation has to collect them
        // too.
        std::vector<ucgid_t> members;
        for (const Client& client : data.perUser) {
            if (group % 2 ? client.platform == 'D' && client.comment.contains(comment) &&
                                client.name.compare(name, Qt::CaseInsensitive) > 0
                          : client.name.startsWith(name) || client.subnet == subnet)
                members.push_back(client.ucgId);
        }
        count += members.size();
    }
    return count;
}

// Users are entries from 1000 on; each group has clones of half of them.
bool isInGroup(int user, int group)
{
    return (user + group) % 2 == 0;
}

void addDirectory(Data& data)
{
    // Twice as many users as clients, half of them in each group, gives each group as many members
    // as there are clients: 100,000 users, 50,000 members. User n has the id 1000 + n, which is
    // also the id of client n.
    const int users = 2 * int(data.perUser.size());
    quint32 id = 1000;
    for (int user = 0; user < users; ++user)
        data.directory.push_back({id++, 0, 0, 2, 0, QString("cn=User %1,dc=example").arg(user),
                                  QString("user%1").arg(user), QString("User %1").arg(user)});
    for (int group = 0; group < kDirectoryGroups; ++group) {
        data.directory.push_back({quint32(group + 1), 0, 0, 1, 0, QString::number(group), {}, {}});
        for (int user = 0; user < users; ++user) {
            if (isInGroup(user, group))
                data.directory.push_back(
                    {id++, quint32(group + 1), 0, 4, quint32(1000 + user), {}, {}, {}});
        }
    }
    // The groups have ids from 1 to 10 but were added after the users, so the rows aren't in order
    // of id until now.
    std::ranges::sort(data.directory, {}, &ZT::LDAPExtractInformation::id);
}

QByteArray directoryRules(int group)
{
    // The number is the name that addDirectory() gives the group; its id is one higher, so group
    // "3" has id 4.
    return anyOf({rule("ldap_computer", "in", QString::number(group % kDirectoryGroups)),
                  rule("ldap_user", "in", QString::number(group % kDirectoryGroups))});
}

// The sets are there already, and each client knows its entry.
size_t bareLookUps(const std::vector<QSet<quint32>>& sets, const Data& data)
{
    size_t count = 0;
    for (int group = 0; group < kGroups; ++group) {
        const QSet<quint32>& set = sets[group % kDirectoryGroups];
        std::vector<ucgid_t> members;
        for (const Client& client : data.perUser) {
            // Works because a client and its user's entry have the same number; see
            // addDirectory().
            if (set.contains(quint32(client.ucgId)))
                members.push_back(client.ucgId);
        }
        count += members.size();
    }
    return count;
}

size_t memberCount(const EvaluationResults& results)
{
    size_t count = 0;
    for (const auto& [group, result] : results)
        count += result.members.size();
    return count;
}

template <typename Bare>
double compare(const char* what, Data data, QByteArray (*rules)(int), const Bare& bare)
{
    // Groups are numbered from 1, while the rules are made from the number counted from 0.
    for (int group = 0; group < kGroups; ++group)
        data.groups[group + 1] = {quint32(group + 1),
                                  deserializeSmartGroupDefinition(rules(group))};
    size_t ours = 0, theirs = 0;
    const double pass = processorMs(
        [&] { return data; },
        [&](Data copy) { ours = memberCount(ZT::evaluateSmartFilters(std::move(copy), {})); });
    const double loop = processorMs([] { return 0; }, [&](int) { theirs = bare(data); });
    // Times are comparable only if both did the same work. Equal totals are what is checked, not
    // the members one by one.
    if (ours != theirs)
        qFatal("%zu members, but the bare loop has %zu", ours, theirs);
    std::printf("%s, %zu clients: %.0f ms, bare %.0f ms: %.1f times (goal: at most 5)\n", what,
                data.perUser.size(), pass, loop, pass / loop);
    return pass;
}

double withMixedRules(int count)
{
    return compare("mixed rules", clients(count), mixedRules, bareMixed);
}

double withDirectoryRules(int count)
{
    Data data = clients(count);
    addDirectory(data);
    std::vector<QSet<quint32>> sets(kDirectoryGroups);
    for (const auto& entry : data.directory) {
        // Only clones have an original; users and groups have 0 there. Parent ids start at 1,
        // hence the index one lower.
        if (entry.original_id)
            sets[entry.parent_id - 1].insert(entry.original_id);
    }
    // With no groups to evaluate, what remains is the cost of preparing the clients and the
    // directory. It's measured before `data` is moved into compare().
    const double indexing = processorMs(
        [&] { return data; }, [](Data copy) { ZT::evaluateSmartFilters(std::move(copy), {}); });
    std::printf("without any group, %zu directory rows and %d clients take %.0f ms\n",
                data.directory.size(), count, indexing);
    return compare("directory rules", std::move(data), directoryRules,
                   [&](const Data& all) { return bareLookUps(sets, all); });
}

void wholePass()
{
    TestDatabase database;
    const auto connection = database.connection();
    ZT::CopyRows users;
    for (const Client& client : clients(kClients).perUser)
        users.add(client.ucgId, client.name, client.comment, QString(QChar(client.platform)),
                  QHostAddress(client.address).toIPv4Address(), 0);
    // Filled through the same fast COPY that later serves as the yardstick.
    databaseFastCopy(connection,
                     "admin.user (ucg_id, name, comment, platform, ip_address, new_user_flag)",
                     {users.text()});
    QString groups;
    for (int group = 0; group < kGroups; ++group)
        groups += smartGroup(group + 1, mixedRules(group));
    database.run(groups + kPublishFilters);

    const UserCache names;
    SmartGroupCache cache;
    cache.load(connection);
    // Outlives the lambda's calls, because the rows for the plain COPY are made from the last
    // results.
    EvaluationResults results;
    const auto pass = [&](const char* what) {
        QElapsedTimer clock;
        clock.start();
        Data data = Data::getTheData(connection, Data::Published, names);
        // Each restart() ends one stage and begins the next, so the three times don't overlap.
        const qint64 reading = clock.restart();
        results = ZT::evaluateSmartFilters(std::move(data), {});
        const qint64 evaluating = clock.restart();
        ZT::DatabaseTransaction transaction("write", connection);
        const size_t changed = cache.processSmartFilterMatches(connection, results).size();
        transaction.commit();
        // Told only after the commit; if that throws, the cache never hears that its changes were
        // saved.
        cache.committed();
        std::printf(
            "%s: reading %lld ms, evaluating %lld ms, writing %lld ms; %zu clients changed\n", what,
            reading, evaluating, clock.elapsed(), changed);
        return reading + evaluating + clock.elapsed();
    };
    const qint64 first = pass("first pass");
    // Evaluates the same data again, so the number of changed clients printed shows whether the
    // cache recognises what is already written.
    pass("unchanged pass");

    ZT::CopyRows rows;
    for (const auto& [group, result] : results) {
        for (const ucgid_t member : result.members)
            rows.add(result.filterId, group, member);
    }
    // The COPY starts with an empty table, as its rows are the same that the passes wrote. Making
    // the rows and emptying the table both come before the clock.
    database.run("TRUNCATE admin.smart_group_membership");
    QElapsedTimer clock;
    clock.start();
    databaseFastCopy(
        connection,
        "admin.smart_group_membership (smart_filter_id, smart_group_ucg_id, member_ucg_id)",
        {rows.text()});
    std::printf("plain COPY of its %zu rows: %lld ms; the first pass takes %.1f times as long\n",
                memberCount(results), clock.elapsed(), double(first) / double(clock.elapsed()));

    clock.restart();
    for (ucgid_t client = 1000; client < 1000 + kClients; ++client)
        cache.fetchSmartFilterMatchesByUCGID(client);
    // Nanoseconds to microseconds, then per client: 25 ms for 50,000 look-ups is 0.5 us each.
    std::printf("the groups of one client: %.1f us\n", clock.nsecsElapsed() / 1000.0 / kClients);
}

} // namespace

int main(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    // Each function is run with kClients and with twice as many. A ratio near 2 means that the
    // time grows in step with the clients; 4 would mean that it grows with their square.
    for (const auto measure : {withMixedRules, withDirectoryRules}) {
        const double single = measure(kClients);
        std::printf("  twice the clients: %.1f times (goal: about 2)\n",
                    measure(2 * kClients) / single);
    }
    wholePass();
}
