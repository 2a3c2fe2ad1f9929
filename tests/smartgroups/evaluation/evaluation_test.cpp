// Passes against a real database and the companion's stand-in, by a clock that the tests set.

#include "admindb/clients/user_names.h"
#include "admindb/locks.h"
#include "admindb/settings/preferences.h"
#include "inventory/component_registry.h"
#include "messaging/message.h"
#include "rest/clients.h"
#include "rest/django_service.h"
#include "rest/inventory_client.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "smartgroups/admin_rebuild.h"
#include "smartgroups/changes/ios_digest.h"
#include "smartgroups/evaluation/directory.h"
#include "smartgroups/evaluation/schedule.h"
#include "smartgroups/reported_identities.h"
#include "support/companion.h"
#include "support/database.h"
#include "support/reports.h"
#include "support/test_ca.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <gmock/gmock.h>

#include <future>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::UnorderedElementsAre;
using FirstPass = SmartFilterSchedule::FirstPass;

namespace {

// Requests by method and path. The tests use them to set the companion's answer and to look up
// what it has been asked.
const char* const kReports = "POST inv/api/v1/query/execute/";
const char* const kIosReports = "POST api/mdm_command/smart_groups";
const char* const kEmmReports = "POST android/emm/update_smart_groups/12";
const char* const kDesktopCounts = "PUT dashboard/server/set_desktop_smart_group_count";
const char* const kViewRefreshes = "POST dashboard_datasource/refresh_dashboard_association";
const char* const kProfileAssignments = "POST apple/dep/apply_profile_auto_assignment_rules_all";

// Holds 101 and 102 at first, since they are LAB-1 and LAB-2. Tests move clients in and out by
// renaming them.
const QByteArray kLab = allOf({rule("client_name", "begins", "LAB")});

// One group with a user and a computer in it. The names are in mixed case on purpose: client 103
// is "Office" and must find "OFFICE".
const QString kStaff =
    "INSERT INTO admin.ldap_extract (id, server_id, parent_id, type, dn, uid_part, pretty_name) "
    "VALUES (1, 1, 0, 1, 'cn=staff', NULL, 'Staff'), (2, 1, 1, 2, 'cn=ann', 'Ann', 'Ann A.'), "
    "(3, 1, 1, 3, 'cn=office', NULL, 'OFFICE');";

// The authority and the companion are made once for each suite that uses this fixture or one
// derived from it, while each test has its own database member with three desktop clients. The
// clock moves only where a test adds to it, so no interval passes by itself.
class Evaluation : public testing::Test, protected Reports {
protected:
    static void SetUpTestSuite()
    {
        s_ca = std::make_unique<TestCa>();
        s_companion = std::make_unique<Companion>(s_ca->folder());
        QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
        tls.setCaCertificates({s_ca->certificate("ca_for_clients")});
        // The clients under test aren't handed a certificate, so the authority goes into the
        // default of the process before they are configured.
        QSslConfiguration::setDefaultConfiguration(tls);
        const quint16 port = s_companion->port();
        InventoryClient::instance().configure("localhost", port, "secret", true);
        ZT::DjangoService::instance().configure("localhost", port, "secret", false);
        DashBoardClient::instance().configure("localhost", port, "secret", false);
        // The registry fills only some time after the services have been configured, and no test
        // should meet it empty.
        ASSERT_TRUE(waitFor([] { return !ZTIComponentRegistry::isEmpty(); }));
    }
    static void TearDownTestSuite()
    {
        // The companion works in the folder of the authority, so it has to go first.
        s_companion.reset();
        s_ca.reset();
    }

    Evaluation() : Reports(s_ca->folder())
    {
        database.run(desktopClient(101, "LAB-1") + desktopClient(102, "LAB-2") +
                     desktopClient(103, "Office"));
        // The companion outlives a test, so the answers to these two requests are set anew for
        // each one. A test that changes another request has to set it back itself.
        companion.change(kReports, kByName);
        companion.change(kIosReports, {});
    }

    void rename(int client, const char* name)
    {
        // The name is stored in three places. Where a client has no row of that kind, the update
        // simply finds nothing.
        database.run(QString("UPDATE admin.user SET name = '%2' WHERE ucg_id = %1;"
                             "UPDATE admin.mobile_user SET name = '%2' WHERE ucg_id = %1;"
                             "UPDATE admin.user_clone_group SET name = '%2' WHERE id = %1")
                         .arg(QString::number(client), name));
    }
    std::string read(const QString& sql) { return database.read(sql).toStdString(); }

    static inline std::unique_ptr<TestCa> s_ca;
    static inline std::unique_ptr<Companion> s_companion;
    Companion& companion = *s_companion;
    TestDatabase database;
    IntegratedInventoryInquirer inquirer;
    UserCache userNames;
    std::chrono::steady_clock::time_point now;
};

// What devices are told

class Schedule : public Evaluation {
protected:
    // Stored and served model agree from the start. While they differ, results aren't taken over.
    Schedule() { storeModelNumber(servedModel); }

    void storeModelNumber(int number)
    {
        gpb_server::ModelInfo model;
        model.set_model_number(number);
        DB_Preferences::setConfiguration(database.connection(), "model_info", model);
    }
    void publish(const QString& statements)
    {
        // The copies of the filters are what a pass reads, so they are made along with the
        // statements, and then the cache learns which groups there are.
        database.run(statements + kPublishFilters);
        cache.readSmartFilterCopyUcgIds(database.connection());
    }
    FirstPass start()
    {
        // The callback says whether to break off. With false the first pass goes on to its end.
        return schedule.evaluateAtStart([] { return false; });
    }
    // A working run, and the seconds after it until all is done; gives the members in the table,
    // which must be those of the cache.
    std::string work()
    {
        schedule.check(true);
        EXPECT_TRUE(waitFor([&] {
            schedule.check(false);
            return schedule.isIdle();
        }));
        const std::string stored = read(kStoredMembers);
        EXPECT_EQ(cached(), stored);
        return stored;
    }
    // Without waiting for all reports.
    bool becomes(const std::string& expected)
    {
        const bool isSo = waitFor([&] {
            schedule.check(false);
            return cached() == expected;
        });
        // The wait only tells whether it came to this. Comparing once more shows the actual
        // members if it didn't.
        EXPECT_EQ(cached(), expected);
        EXPECT_EQ(read(kStoredMembers), expected);
        return isSo;
    }
    std::string evaluate()
    {
        // Asks for a pass without regard to the time, so the clock needn't be moved.
        schedule.askForNormalPass();
        return work();
    }
    std::string cached() const
    {
        // The cache answers by client, so its answers are turned round into groups, in the form of
        // the stored ones: "1:101,102 2:103". The map orders the groups and the loop the clients.
        // A client with an id of 200 or more would not be seen.
        QMap<ucgid_t, QStringList> members;
        for (ucgid_t client = 0; client < 200; ++client) {
            for (const SmartFilterMatch& match : cache.fetchSmartFilterMatchesByUCGID(client))
                members[match.ucgId].append(QString::number(client));
        }
        QStringList lines;
        for (const auto& [group, ids] : members.asKeyValueRange())
            lines.append(QString::number(group) + ':' + ids.join(','));
        return lines.join(' ').toStdString();
    }
    // What the companion has been told once it is so much.
    QByteArrayList bodies(const char* request, qsizetype count)
    {
        // The companion's log is read from its start on each try, so the list is emptied first.
        // The count is a minimum, and requests of earlier tests are included unless the test has
        // removed requests.jsonl.
        QByteArrayList found;
        EXPECT_TRUE(waitFor([&] {
            work();
            found.clear();
            for (const QJsonObject& one : companion.requests(request))
                found += one["body"].toString().toUtf8();
            return found.size() >= count;
        }));
        return found;
    }
    void report(ucgid_t client, const char* shortName)
    {
        gpb_server::ClientIdentitySet set;
        set.add_client()->set_shortname(shortName);
        identities.addIdentitiesForClient(client, set);
    }

    SmartGroupCache cache;
    ReportedIdentities identities;
    int servedModel = 12;
    int noticesForAdminServer = 0;
    // Declared last, so that it is gone before the cache and the identities it works on. It asks
    // for the served model and the time through functions, and a test changes them by setting the
    // members.
    SmartFilterSchedule schedule{{cache, identities, inquirer, userNames,
                                  [this] { return servedModel; },
                                  [this] { ++noticesForAdminServer; }, [this] { return now; }}};
};

} // namespace

TEST(Directory, GroupsHoldWhatIsInThemAndWhatTheirClonesCopy)
{
    enum : quint32 { Group = 1, User, Computer, Clone, Domain, GroupClone };
    // A row has an id, its parent, a number that isn't 0 for entries to be passed over, a type,
    // the id that a clone copies, and names. Among them are traps: 9 and 10 copy each other, 14
    // copies an entry that doesn't exist, and 8 copies a group that it lies in itself.
    std::vector<ZT::LDAPExtractInformation> rows{
        {1, 0, 0, Domain, 0, "dc", {}, {}},      {2, 1, 0, Group, 0, "top", {}, {}},
        {3, 2, 0, User, 0, "ann", "ANN", "Ann"}, {4, 2, 0, Group, 0, "sub", {}, {}},
        {5, 4, 0, Computer, 0, "pc", {}, "PC"},  {6, 1, 0, User, 0, "bob", "bob", {}},
        {7, 2, 0, Clone, 6, "bob", "bob", {}},   {8, 4, 0, GroupClone, 2, "top", {}, {}},
        {9, 2, 0, Clone, 10, {}, {}, {}},        {10, 2, 0, Clone, 9, {}, {}, {}},
        {11, 2, 4, User, 0, "cy", "cy", {}},     {12, 4, 0, User, 0, "cy", "cy", {}},
        {13, 2, 4, User, 0, "ann", "ann", {}},   {14, 2, 0, Clone, 19, {}, {}, {}},
        {20, 1, 0, Group, 0, "deep", {}, {}}};
    // 200,000 groups, each inside the one before. A walk by recursion would run out of stack here.
    for (quint32 id = 21; id < 200'020; ++id)
        rows.push_back({id, id - 1, 0, Group, 0, QString::number(id), {}, {}});
    const ZT::LDAPDataCache directory(std::move(rows));

    // The group itself counts, and so does 6, which only its clone 7 brings in. Clones never
    // appear under their own ids. 11 and 13 are passed over, and 5 and 12 lie a level deeper, so
    // they come only with the nested groups.
    EXPECT_THAT(directory.membersOf({"top", false}), UnorderedElementsAre(2, 3, 4, 6));
    EXPECT_THAT(directory.membersOf({"top", true}), UnorderedElementsAre(2, 3, 4, 5, 6, 12));
    // 2 is here through its clone 8, but what 2 holds is not, since nesting isn't asked for.
    EXPECT_THAT(directory.membersOf({"sub", false}), UnorderedElementsAre(2, 4, 5, 12));
    EXPECT_EQ(directory.membersOf({"deep", true}).size(), 200'000u);
    // Names are matched with regard to case, and only groups have members: "dc" is a domain and
    // "ann" a user.
    for (const char* other : {"Top", "dc", "ann", ""})
        EXPECT_TRUE(directory.membersOf({other, true}).empty()) << other;

    DirectoryEntries found;
    // Users and computers are found without regard to case, unlike groups. Each find adds to the
    // list: 3 for Ann, 12 for cy, since 11 is passed over, and nothing for the empty or unknown
    // name.
    for (const char* user : {"Ann", "cy", "", "nobody"})
        directory.findUser(user, found);
    directory.findComputer("pC", found);
    EXPECT_THAT(found, ElementsAre(3, 12, 5));
}

TEST(Directory, OfNamesakesTheOneCountsThatWasReadLast)
{
    enum : quint32 { Group = 1, User, Clone = 4 };
    constexpr quint32 kGone = 0x14; // and seen by the import
    // Gives the members of staff with nested groups, so each case below needs only its rows.
    const auto membersOf = [](std::vector<ZT::LDAPExtractInformation> rows) {
        return ZT::LDAPDataCache(std::move(rows)).membersOf({"staff", true});
    };
    // After the base was widened, the old tree waits for its removal.
    EXPECT_THAT(membersOf({{1, 0, kGone, Group, 0, "staff", {}, {}},
                           {2, 0, kGone, User, 0, "ann", {}, {}},
                           {3, 1, kGone, Clone, 2, {}, {}, {}},
                           {4, 0, 0, Group, 0, "staff", {}, {}},
                           {5, 0, 0, User, 0, "bob", {}, {}},
                           {6, 4, 0, Clone, 5, {}, {}, {}}}),
                UnorderedElementsAre(4, 5));
    // Two servers of one domain. The second has brought cy while the first one couldn't be read.
    const auto twoServers = [&](bool isFirstStale, bool isSecondStale) {
        // Each server has its own staff group and its own cy, who joins through a clone. The last
        // value of a row marks it as stale.
        return membersOf({{1, 0, 0, Group, 0, "staff", {}, {}, isFirstStale},
                          {2, 0, 0, Group, 0, "staff", {}, {}, isSecondStale},
                          {3, 0, 0, User, 0, "cy", {}, {}, isSecondStale},
                          {4, 2, 0, Clone, 3, {}, {}, {}, isSecondStale},
                          {5, 0, 0, User, 0, "cy", {}, {}, isFirstStale},
                          {6, 1, 0, Clone, 5, {}, {}, {}, isFirstStale}});
    };
    // With both up to date the lower id stands for its namesakes: group 1 holds a clone of 5, and
    // 5 is counted as 3. If one server is stale, group and user both come from the other.
    EXPECT_THAT(twoServers(false, false), UnorderedElementsAre(1, 3));
    EXPECT_THAT(twoServers(true, false), UnorderedElementsAre(2, 3));
    EXPECT_THAT(twoServers(false, true), UnorderedElementsAre(1, 5));
}

TEST(Directory, MembersAreFoundHoweverTheirIdsLie)
{
    // No ids, unsorted ones with a duplicate, ids far apart, and the very end of the range, where
    // adding 1 to the largest would give 0.
    const std::vector<quint32> groups[] = {{},        {0},           {9, 7, 9, 200},
                                           {7, 5000}, {0, UINT_MAX}, {UINT_MAX - 1, UINT_MAX}};
    for (const auto& ids : groups) {
        const DirectoryMembers members(ids);
        // Besides the members their neighbours are tried, where a bound that is off by one would
        // show.
        for (const quint32 id : {0u, 1u, 6u, 7u, 8u, 9u, 200u, 201u, 5000u, UINT_MAX - 1, UINT_MAX})
            EXPECT_EQ(members.contains(id), std::ranges::count(ids, id) > 0)
                << id << " in " << testing::PrintToString(ids);
    }
}

TEST_F(Evaluation, AnImportDuringTheCollectionEmptiesNoDirectoryGroup)
{
    using Data = ZT::SmartFilterMembershipData;
    database.run(kStaff + smartGroup(1, allOf({rule("ldap_computer", "in", "cn=staff")})) +
                 kPublishFilters);
    const auto importer = ZT::DatabaseMgr::createConnection("importer", false);
    for (const Data::Scope scope : {Data::Published, Data::Administered}) {
        // TRUNCATE keeps other connections from reading the table until this transaction ends.
        ZT::DatabaseTransaction import("import", importer);
        importer->execute("TRUNCATE admin.ldap_extract;" + kStaff);
        // On a thread of its own, for the pass will block until the commit below, which this
        // thread has to make.
        auto pass = std::async(std::launch::async, [&] {
            // The connection belongs to the thread and has to be given back before the thread
            // ends.
            const auto release = qScopeGuard([] { ZT::DatabaseMgr::releaseThreadConnection(); });
            const auto connection = ZT::DatabaseMgr::getConnection();
            Data data = Data::getTheData(connection, scope, userNames);
            data.readDirectory(connection);
            return ZT::evaluateSmartFilters(std::move(data), {});
        });
        // Waits until the pass really hangs on the lock. Committing earlier would test nothing.
        EXPECT_TRUE(waitFor([&] {
            return read("SELECT count(*) FROM pg_locks WHERE NOT granted AND database = "
                        "(SELECT oid FROM pg_database WHERE datname = current_database())") == "1";
        }));
        import.commit();
        // In PostgreSQL a snapshot taken before a TRUNCATE was committed sees an empty table
        // afterwards. The group keeps 103 only if the directory is read with a snapshot taken
        // after the wait.
        EXPECT_THAT(pass.get()[1].members, ElementsAre(103));
    }
}

TEST_F(Evaluation, LargeSetsOfIdentitiesShareTheirRoomUntilTheyAreWritten)
{
    // Room for 100,000 in this instance, which is small enough to fill with a few reports.
    ReportedIdentities identities(100'000);
    const auto report = [&](ucgid_t client, int count) {
        gpb_server::ClientIdentitySet set;
        // An identity has just over 1000 characters, so 48 of them come to about 48,000.
        for (int number = 0; number < count; ++number)
            set.add_client()->set_shortname(std::to_string(number) + std::string(1000, 'x'));
        identities.addIdentitiesForClient(client, set);
    };
    const auto written = [&] {
        identities.syncUserIdentities(database.connection());
        return read("SELECT string_agg(DISTINCT ucg_id::text, ',') FROM admin.user_identity");
    };
    report(101, 48);
    report(102, 48);
    report(103, 2);
    // 102 came when 101 had taken up too much, while the two identities of 103 still fitted in.
    // What was refused isn't kept for later.
    EXPECT_EQ(written(), "101,103");
    // Writing has freed the room, so the same report is now accepted.
    report(102, 48);
    EXPECT_EQ(written(), "101,102,103");
}

TEST_F(Schedule, ClientsOfAllKindsAreJudgedByWhatIsKnownOfThem)
{
    // Each group asks for something that is known from another place: names, network and device
    // type, directory users, directory computers, platform. 106 is still flagged as new and
    // another row has no client id, so neither may turn up, although both names begin with LAB.
    publish(kStaff + mobileClient(104, 24, "LAB-Pad") + mobileClient(105, 38, "Droid") +
            "INSERT INTO public.ios_device (udid, device_type, auth_username) "
            "VALUES ('m104', 1, 'ANN');"
            "UPDATE admin.user SET ip_address = 167774721, platform = 'D' WHERE ucg_id = 101;"
            "INSERT INTO admin.user (name, ucg_id, new_user_flag) "
            "VALUES ('LAB-new', 106, 1), ('LAB-without-item', NULL, 0);" +
            smartGroup(1, kLab) +
            smartGroup(2, anyOf({rule("client_subnet", "is", "10"),
                                 rule("ios_device_type", "is", "ipad")})) +
            smartGroup(3, allOf({rule("ldap_user", "in", "cn=staff")})) +
            smartGroup(4, allOf({rule("ldap_computer", "in", "cn=staff")})) +
            smartGroup(5, allOf({rule("client_platform", "is", "L")})));
    // Names by device. 103 has none, so only for this client does the reported identity count.
    userNames.setNames({{"m101", "Ann"}, {"m102", "bob"}, {"m105", "ann"}});
    report(102, "ann"); // its own user name holds
    report(103, "");
    ASSERT_EQ(start(), FirstPass::Done);
    // In group 3 are 101 and 105 by their user names and 104 by the one stored with the Apple
    // device. 102 is bob, and his report as ann changes nothing. 101 is missing from group 5
    // because its platform was changed.
    EXPECT_EQ(evaluate(), "1:101,102,104 2:101,104 3:101,104,105 4:103 5:102,103");
    // The report fills the gap for 103, and again case doesn't matter.
    report(103, "aNN");
    EXPECT_THAT(evaluate(), testing::HasSubstr(" 3:101,103,104,105 "));
}

TEST_F(Schedule, DirectoryUsersStayMembersUntilTheUserNamesHaveCome)
{
    publish(kStaff + smartGroup(1, allOf({rule("ldap_user", "in", "cn=staff")})) +
            smartGroup(2, kLab));
    // Members from before a restart. Without user names nobody would match, and the group would be
    // emptied by mistake.
    database.run("INSERT INTO admin.smart_group_membership VALUES (1, 1, 101), (1, 1, 102)");
    ASSERT_EQ(start(), FirstPass::Done);
    // Only the rule on user names waits. Group 2 is evaluated as usual.
    EXPECT_EQ(work(), "1:101,102 2:101,102");
    // From now on the names count as known, and 102, who has none, loses its place.
    userNames.setNames({{"m101", "ann"}});
    EXPECT_EQ(work(), "1:101 2:101,102");
}

TEST_F(Schedule, FastGroupsFollowEveryMinuteAndOthersWhenTheirTimeHasCome)
{
    publish(smartGroup(1, kLab, true) + smartGroup(2, kLab));
    // Ordinary groups get ten minutes, which the steps below add up to: 59 seconds, 1 second and 9
    // minutes.
    schedule.setEvaluationIntervals(10, 0);
    ASSERT_EQ(start(), FirstPass::Done);
    work();
    rename(101, "x");
    now += 59s;
    // One second short of a minute, nothing is due yet.
    EXPECT_EQ(work(), "1:101,102 2:101,102");
    now += 1s;
    // Only the fast group has followed the new name.
    EXPECT_EQ(work(), "1:102 2:101,102");
    now += 9min;
    EXPECT_EQ(work(), "1:102 2:102");

    // Asked for while a pass runs, and with a fast one due.
    now += 1min;
    // This pass begins before 103 is renamed, so the one asked for afterwards must not be taken as
    // done with it. It has to cover both groups although a fast one is due too.
    schedule.check(true);
    rename(103, "LAB-3");
    now += 1min;
    EXPECT_EQ(evaluate(), "1:102,103 2:102,103");
}

TEST_F(Schedule, FastPassesThatLastAsLongAsTheirIntervalHoldUpNoOther)
{
    publish(smartGroup(1, kLab, true) + smartGroup(2, kLab));
    ASSERT_EQ(start(), FirstPass::Done);
    work();
    rename(101, "x");
    EXPECT_TRUE(waitFor([&] {
        // Time runs a minute with each try, so a fast pass is due whenever the schedule looks. The
        // ordinary group must get its turn all the same.
        now += 1min;
        schedule.check(true);
        return cached() == "1:102 2:102";
    }));
}

TEST_F(Schedule, GroupsFollowTheirReportsAndKeepTheirMembersWhenOneFails)
{
    // The answer has a 0, which is no client, and isn't sorted. Neither may show in the members.
    answer("a", {103, 0, 101});
    publish(smartGroup(1, allOf({inReport("a")})) +
            smartGroup(2, anyOf({inReport("a"), inReport("apps", "Application")})));
    const auto before = companion.requests(kReports).size();
    ASSERT_EQ(start(), FirstPass::Done);
    const auto asked = companion.requests(kReports).mid(before);
    // Two groups use the report, and it is asked for once.
    ASSERT_EQ(asked.size(), 1);
    EXPECT_TRUE(asked[0]["path"].toString().contains("sort=Client.zephtor_id"));
    EXPECT_EQ(work(), "1:101,103 2:101,103");

    answer("a", {102});
    // Asks again for the reports of this definition without waiting until they are due. Both
    // groups follow, since they share the answer.
    schedule.refreshSmartGroupQueries(allOf({inReport("a")}));
    EXPECT_TRUE(waitFor([&] { return work() == "1:102 2:102"; }));

    // One has its previous answer, the other none.
    QFile::remove(s_ca->path("query-a.json"));
    publish(smartGroup(2, allOf({inReport("b")})) + smartGroup(3, kLab));
    // Group 1 goes by the previous answer of its report. Group 2 now depends on one that has never
    // been answered, so it keeps the members it had under its old rule.
    EXPECT_EQ(evaluate(), "1:102 2:102 3:101,102");
    // An empty answer is an answer: group 2 loses its members and no longer appears.
    answer("b", {});
    // With so short an interval the report is asked for again almost at once.
    inquirer.setInterval(1ms, true);
    EXPECT_TRUE(waitFor([&] { return work() == "1:102 3:101,102"; }));
}

TEST_F(Schedule, AnAwaitedReportHoldsUpNobodyElse)
{
    answer("quick", {101});
    hold("slow");
    publish(smartGroup(1, kLab) + smartGroup(2, allOf({inReport("quick")})) +
            smartGroup(3, allOf({inReport("slow")})) + smartGroup(4, allOf({inReport("quick")})));
    // A member from before, who has to stay while the report for group 3 is awaited.
    database.run("INSERT INTO admin.smart_group_membership VALUES (3, 3, 102)");
    // The start would wait for the slow report, and the callback cuts that short.
    EXPECT_EQ(schedule.evaluateAtStart([] { return true; }), FirstPass::BrokenOff);
    ASSERT_EQ(start(), FirstPass::Done);
    // The other groups have their members although the slow report is still held back.
    ASSERT_TRUE(becomes("1:101,102 2:101 3:102 4:101"));

    rename(103, "LAB-3");
    answer("quick", {103});
    // Passes can be asked for and finished while that report is still on its way.
    schedule.askForNormalPass();
    ASSERT_TRUE(becomes("1:101,102,103 2:103 3:102 4:103"));
    // Another answer of the inventory is noticed all the same.
    answer("quick", {102});
    schedule.refreshSmartGroupQueries(allOf({inReport("quick")}));
    ASSERT_TRUE(becomes("1:101,102,103 2:102 3:102 4:102"));

    // Nor is the slow one forgotten over the passes for fast groups.
    for (int minute = 0; minute < 3; ++minute) {
        now += 1min;
        schedule.check(true);
    }
    // The late answer is used as soon as it arrives, without a further request for a pass.
    release("slow", {101, 103});
    ASSERT_TRUE(becomes("1:101,102,103 2:102 3:101,103 4:102"));
    EXPECT_EQ(work(), "1:101,102,103 2:102 3:101,103 4:102");
}

TEST_F(Schedule, WhatAPassLearnsFromItsReportsBringsNoOther)
{
    answer("a", {101});
    publish(smartGroup(1, allOf({inReport("a")})));
    ASSERT_EQ(start(), FirstPass::Done);
    work();
    answer("a", {102});
    const auto before = companion.requests(kReports).size();
    EXPECT_EQ(evaluate(), "1:102");
    // Exactly one more question. If the new answer itself asked for a pass, that pass would ask
    // the inventory again, and so on.
    EXPECT_EQ(companion.requests(kReports).size(), before + 1);
}

TEST_F(Schedule, StartsWithoutSomeReportsButNotWithoutTheInventory)
{
    QJsonObject empty = inReport("empty");
    QJsonObject query = empty["qualifier"].toObject();
    // A criterion with nothing to compare with, as an administrator may leave it. The start has to
    // get by without such a report.
    query["criteria"] =
        QJsonObject{{"logic", "and"},
                    {"expressions", QJsonArray{QJsonObject{{"component", "Client"},
                                                           {"column", "serial_number"},
                                                           {"operator", "is"},
                                                           {"qualifier", ""}}}}};
    empty["qualifier"] = query;
    publish(smartGroup(1, allOf({empty})) + smartGroup(2, kLab));
    EXPECT_EQ(start(), FirstPass::Done);
    publish(smartGroup(3, allOf({inReport("gone")})));
    // The service as a whole is out of order now, so nothing can be said about any report and the
    // start fails. A refusal of a single report, as below, doesn't stop it.
    companion.change(kReports, {{"status", 503}});
    EXPECT_EQ(start(), FirstPass::Failed);
    companion.change(kReports, kByName); // refuses it: an administrator may have broken it
    EXPECT_EQ(start(), FirstPass::Done);
}

TEST_F(Schedule, AFastPassServesAllGroupsWithItsReports)
{
    answer("a", {101});
    answer("b", {101});
    publish(smartGroup(1, allOf({inReport("a")}), true) + smartGroup(2, allOf({inReport("a")})) +
            smartGroup(3, allOf({inReport("a"), inReport("b")})) + smartGroup(4, kLab));
    ASSERT_EQ(start(), FirstPass::Done);
    work();
    work();
    answer("a", {102});
    answer("b", {102});
    rename(103, "LAB-3");
    now += 1min;
    // The fast pass has a new answer for report a only. Groups 1 and 2 need no other and follow.
    // Group 3 also needs b, and mixing the new a with the old b would leave it empty, so it keeps
    // 101. Group 4 has no report and waits for an ordinary pass, in spite of the new name of 103.
    EXPECT_EQ(work(), "1:102 2:102 3:101 4:101,102");
}

TEST_F(Schedule, AGroupCanBeRefreshedBesideFastPasses)
{
    answer("fast", {101});
    answer("slow", {101});
    publish(smartGroup(1, allOf({inReport("fast")}), true) +
            smartGroup(2, allOf({inReport("slow")})));
    ASSERT_EQ(start(), FirstPass::Done);
    work();
    answer("slow", {102});
    // Group 2 isn't due yet, so only this request can bring its new answer.
    schedule.refreshSmartGroupQueries(allOf({inReport("slow")}));
    EXPECT_TRUE(becomes("1:101 2:102"));

    // Nor does one take the new answer away that has begun, but not asked the inventory yet.
    EXPECT_EQ(evaluate(), "1:101 2:102");
    now += 1min;
    // Begins a fast pass, so the refresh below meets one that is under way.
    schedule.check(true);
    answer("slow", {103});
    schedule.refreshSmartGroupQueries(allOf({inReport("slow")}));
    EXPECT_TRUE(becomes("1:101 2:103"));
}

TEST_F(Schedule, ResultsWaitForAModelUpdateAndTheNewestCount)
{
    publish(smartGroup(1, kLab) + smartGroup(2, kLab));
    ASSERT_EQ(start(), FirstPass::Done);
    work();
    database.run("DELETE FROM admin.admin_trigger_event");

    // A second connection plays the model update, whose locks the schedule has to respect.
    const auto other = ZT::DatabaseMgr::createConnection("other", false);
    const auto passes = [&](const char* name) {
        // A pass has collected its data once it has written the identities.
        rename(103, name);
        // The name is reported as an identity too. Its row in the table is the sign that the pass
        // with this name has come far enough.
        report(101, name);
        schedule.askForNormalPass();
        return waitFor([&] {
            schedule.check(false);
            return database.read("SELECT max(short_name) FROM admin.user_identity") == name;
        });
    };
    {
        ZT::DatabaseTransaction update("model update", other);
        // As long as this lock is held, no pass can write its results.
        other->advisoryTransactionLock(kCycleLock);
        ASSERT_TRUE(passes("LAB-3"));
        rename(101, "x");
        ASSERT_TRUE(passes("LAB-4"));
        ASSERT_TRUE(passes("LAB-5"));
        // Three passes have collected their data, and none has shown a result.
        EXPECT_EQ(cached(), "1:101,102 2:101,102");
        other->execute("DELETE FROM admin.smart_filter_copy WHERE id = 2");
        update.commit();
    }
    cache.readSmartFilterCopyUcgIds(database.connection());
    noticesForAdminServer = 0;
    // Only the last of the three counts: 103 is LAB-5 by then and 101 is out. Group 2 was deleted
    // in the meantime, and its result must not bring it back.
    EXPECT_EQ(work(), "1:102,103");
    // One result was written, so there is one notice and not three.
    EXPECT_EQ(noticesForAdminServer, 1);

    ZT::DatabaseTransaction holding("holding", other);
    // Locks the rows of the filters themselves instead of the cycle.
    other->execute("SELECT FROM admin.smart_filter_copy FOR UPDATE");
    rename(102, "x");
    // The pass ends without writing instead of hanging on the locked rows. The next one, after the
    // rollback, brings the change.
    EXPECT_EQ(evaluate(), "1:102,103");
    holding.rollback();
    EXPECT_EQ(evaluate(), "1:103");
}

TEST_F(Schedule, TheRulesOfANewModelCountOnlyOnceItIsServed)
{
    publish(smartGroup(1, kLab));
    ASSERT_EQ(start(), FirstPass::Done);
    work();
    // The notice of this update is lost, and a pass comes before the next cycle.
    database.run(smartGroup(1, allOf({rule("client_name", "is", "Office")})) + kPublishFilters);
    // The database is a model ahead of the one being served, which is still 12.
    storeModelNumber(13);
    schedule.askForNormalPass();
    schedule.check(false);
    // The second pass starts after the first one's results have had their turn.
    report(101, "ann");
    schedule.askForNormalPass();
    ASSERT_TRUE(waitFor([&] {
        schedule.check(false);
        // The identity is the sign that the second pass has run.
        return read("SELECT short_name FROM admin.user_identity") == "ann";
    }));
    // Both passes have read the new rule, but devices still get the old model, so the members have
    // to fit that one.
    EXPECT_EQ(cached(), "1:101,102");
    // With the new model served, the rule counts, and Office is client 103.
    servedModel = 13;
    EXPECT_EQ(work(), "1:103");
}

TEST_F(Schedule, WhoWasJudgedByTheRulesOfAnEarlierModelNeverJoins)
{
    publish(smartGroup(1, kLab));
    ASSERT_EQ(start(), FirstPass::Done);
    work();
    rename(103, "LAB-3");
    schedule.askForNormalPass();
    schedule.check(true); // the pass has its data now
    publish(smartGroup(1, allOf({rule("client_name", "is", "LAB-2")})));
    storeModelNumber(13);
    servedModel = 13;
    // 103 matched the old rule under its new name, but the result comes after the model has
    // changed. It is dropped, and the members stay as they were.
    EXPECT_EQ(work(), "1:101,102");
    schedule.onModelUpdate();
    // The new rule names LAB-2, which is 102.
    EXPECT_EQ(work(), "1:102");
}

TEST_F(Schedule, ANewModelComesWithItsMembers)
{
    answer("a", {101});
    publish(smartGroup(1, kLab) + smartGroup(2, allOf({inReport("a")})));
    ASSERT_EQ(start(), FirstPass::Done);
    work();
    // Does what a model update does: new rules and members in one transaction, then the notice
    // once it is committed.
    const auto takeOver = [&](const char* name, bool isCommitted) {
        ZT::DatabaseTransaction transaction("test", database.connection());
        database.connection()->execute(smartGroup(1, allOf({rule("client_name", "is", name)})) +
                                       kPublishFilters);
        schedule.evaluateNewModel(database.connection());
        // Until the commit the cache keeps the old members, also for those who ask during the
        // update.
        EXPECT_EQ(cached(), "1:101,102 2:101");
        // Leaving without a commit rolls the transaction back, and the members worked out for it
        // must go too.
        if (!isCommitted)
            return;
        transaction.commit();
        schedule.onModelUpdate();
    };
    takeOver("Office", false);
    takeOver("LAB-2", true);
    // Nothing has been checked since, so these members came with the model and not from a pass.
    EXPECT_EQ(cached(), "1:102 2:101");
    EXPECT_EQ(read(kStoredMembers), "1:102 2:101");
    EXPECT_EQ(work(), "1:102 2:101");
}

TEST_F(Schedule, OnlyAPassWaitsForTheDirectoryUnlessAModelBringsARuleOnIt)
{
    const auto staff = [](const char* name) { return allOf({rule("ldap_computer", "in", name)}); };
    const auto connection = ZT::DatabaseMgr::getConnection();
    const auto takeOver = [&](const QString& groups) {
        ZT::DatabaseTransaction transaction("test", connection);
        connection->execute(groups + kPublishFilters);
        // The update may add a group, and the cache has to know of it before its members are
        // worked out.
        cache.readSmartFilterCopyUcgIds(connection);
        schedule.evaluateNewModel(connection);
        transaction.commit();
        schedule.onModelUpdate();
        return cached();
    };
    publish(kStaff + smartGroup(1, staff("cn=staff")) + smartGroup(2, kLab));
    ASSERT_EQ(start(), FirstPass::Done);
    ASSERT_EQ(work(), "1:103 2:101,102");

    const auto importer = ZT::DatabaseMgr::createConnection("importer", false);
    ZT::DatabaseTransaction import("import", importer);
    // Nobody else can read the directory until this transaction ends.
    importer->execute("SET LOCAL idle_in_transaction_session_timeout = '20s';" // or we'd hang
                      "LOCK TABLE admin.ldap_extract");
    schedule.askForNormalPass();
    schedule.check(true);
    // The pass asked for has started and now waits for the directory.
    EXPECT_FALSE(schedule.isIdle());
    // The new rule is about a name, and the one on the directory hasn't changed, so the update
    // does without the directory. If it did wait, it would wait for this very thread, which holds
    // the lock until the commit below.
    EXPECT_EQ(takeOver(smartGroup(2, allOf({rule("client_name", "is", "LAB-2")}))), "1:103 2:102");
    import.commit();
    EXPECT_EQ(work(), "1:103 2:102");
    // Here the model brings a rule on the directory for a group that has none yet, so the
    // directory is read during the update and 103 is in at once.
    EXPECT_EQ(takeOver(smartGroup(3, staff("cn=staff"))), "1:103 2:102 3:103");
    // There is no such group in the directory, so the changed rule leaves group 1 without members.
    EXPECT_EQ(takeOver(smartGroup(1, staff("cn=others"))), "2:102 3:103");
}

TEST_F(Schedule, StoredMembersOutlastAnUpdateThatMakesTheFiltersAnew)
{
    answer("a", {101});
    publish(smartGroup(1, allOf({inReport("a")})));
    ASSERT_EQ(start(), FirstPass::Done);
    ASSERT_EQ(work(), "1:101");
    // Each row is printed whole, with the time in it. Rows that were deleted and written again
    // would show by a new time.
    const QString rows = "SELECT string_agg(m::text, ' ') FROM admin.smart_group_membership m";
    const std::string before = read(rows);
    // The copies of the filters are removed and made again in one go, as an update does.
    publish("DELETE FROM admin.smart_filter_copy;");
    EXPECT_EQ(read(rows), before);
}

TEST_F(Schedule, GroupsKeepTheirMembersWhileTheirRulesCannotBeRead)
{
    const QByteArray isLinux = allOf({rule("client_platform", "is", "L")});
    // Text that is no JSON, a definition with a number changed, a rule on a column that isn't
    // known beside a good one, and a zero byte. Half understood isn't enough: the third must not
    // be judged by its good rule alone, which would bring in 103 as well.
    const QByteArray unreadable[] = {
        "{broken",
        QByteArray(kLab).replace(":2", ":3"),
        allOf({rule("client_platform", "is", "L"), rule("client_serial", "is", "x")}),
        QByteArray::fromHex("00"),
    };
    publish(smartGroup(1, kLab));
    ASSERT_EQ(start(), FirstPass::Done);
    work();
    for (const QByteArray& definition : unreadable) {
        publish(smartGroup(1, definition));
        // The definition is encoded for the message, since a zero byte would cut it off.
        EXPECT_EQ(evaluate(), "1:101,102") << definition.toPercentEncoding().constData();
    }
    publish(smartGroup(1, isLinux));
    // A readable definition counts again at once, so the group wasn't given up.
    EXPECT_EQ(evaluate(), "1:101,102,103");
    // A platform that nobody has is no error. The rule can be read and matches nobody.
    const QJsonObject unknown = rule("client_platform", "is", "?");
    // These are understood, unlike the ones above, so the group is really emptied or changed. No
    // rules at all mean no members.
    const std::pair<QByteArray, const char*> readable[] = {
        {{}, ""},
        {allOf({}), ""},
        {allOf({unknown}), ""},
        {anyOf({unknown, rule("client_name", "is", "LAB-2")}), "1:102"},
    };
    for (const auto& [definition, members] : readable) {
        publish(smartGroup(1, definition));
        EXPECT_EQ(evaluate(), members) << definition.constData();
        // Fills the group again, so that the next empty result can't be taken for members that
        // were merely kept.
        publish(smartGroup(1, isLinux));
        evaluate();
    }
}

TEST_F(Schedule, OfSeveralFiltersOfAGroupTheLastOneCounts)
{
    publish(smartGroup(1, kLab, true));
    ASSERT_EQ(start(), FirstPass::Done);
    work();
    // A second filter for the same group, which isn't a fast one, unlike the first.
    publish("INSERT INTO admin.smart_filter (id, ucg_id, filter_data) VALUES (2, 1, '\\x" +
            allOf({rule("client_name", "is", "Office")}).toHex() + "');");
    EXPECT_EQ(evaluate(), "1:103");
    // The first filter would be due as a fast one now. It mustn't bring its own members back.
    now += 1min;
    EXPECT_EQ(work(), "1:103");
}

TEST_F(Schedule, ALostConnectionCostsNeitherResultsNorIdentities)
{
    publish(kStaff + smartGroup(1, allOf({rule("ldap_user", "in", "cn=staff")})));
    // The list is empty but known, so the rule on directory users is evaluated and doesn't wait.
    userNames.setNames({});
    ASSERT_EQ(start(), FirstPass::Done);
    work();
    // An insert into either table ends its own connection. The count of these deaths is kept in a
    // sequence because nextval() isn't undone when the transaction is lost. The sleep keeps the
    // insert from finishing before the connection ends.
    database.run("CREATE FUNCTION die() RETURNS trigger LANGUAGE plpgsql SECURITY DEFINER AS $$ "
                 "BEGIN PERFORM nextval('deaths'), pg_terminate_backend(pg_backend_pid()), "
                 "pg_sleep(10); RETURN NULL; END $$; CREATE SEQUENCE deaths;"
                 "CREATE TRIGGER die AFTER INSERT ON admin.user_identity EXECUTE FUNCTION die();"
                 "CREATE TRIGGER die AFTER INSERT ON admin.smart_group_membership "
                 "EXECUTE FUNCTION die()");
    const auto diesFor = [&](const char* time) {
        schedule.check(true);
        return waitFor([&] {
            schedule.check(false);
            // A new sequence has the value 1 before its first use too, so is_called is needed to
            // tell one death from none.
            return database.read("SELECT last_value FROM deaths WHERE is_called") == time;
        });
    };
    report(102, "ann");
    schedule.askForNormalPass();
    // The first connection dies while the identities are written.
    ASSERT_TRUE(diesFor("1"));
    database.run("DROP TRIGGER die ON admin.user_identity");
    // With the identities let through, the next one dies over the members.
    ASSERT_TRUE(diesFor("2"));
    // What the database hasn't got must not be shown by the cache.
    EXPECT_EQ(cached(), "");
    database.run("DROP TRIGGER die ON admin.smart_group_membership");
    // Both have been kept through two lost connections: 102 is a member because of the reported
    // name.
    EXPECT_EQ(work(), "1:102");
}

TEST_F(Schedule, OnlyDifferencesAreWritten)
{
    publish(smartGroup(1, kLab));
    // The time lies far in the future, so it can be recognized later and no new row has it by
    // chance.
    database.run(
        "INSERT INTO admin.smart_group_membership VALUES (1, 1, 101, to_timestamp(5000000000))");
    const auto connection = database.connection();
    cache.load(connection);
    // Hands the cache the members of group 1 and gives back the clients that changed.
    const auto write = [&](std::vector<ucgid_t> members) {
        ZT::DatabaseTransaction transaction("test", connection);
        const auto changed = cache.processSmartFilterMatches(connection, {{1, {1, members}}});
        // PostgreSQL gives a transaction an id only when it writes, so null means that nothing was
        // written.
        const bool hasWritten =
            ZT::DatabaseQuery(connection, "SELECT txid_current_if_assigned() IS NOT NULL")
                .scalarBool();
        EXPECT_EQ(hasWritten, !changed.empty());
        transaction.commit();
        return changed;
    };
    EXPECT_TRUE(write({101}).empty());
    // The cache takes over the new state only with this call, after the commit.
    cache.committed();
    // The database keeps this one, and we never hear of it.
    EXPECT_THAT(write({101, 102}), UnorderedElementsAre(102));
    EXPECT_EQ(cached(), "1:101");
    // 102 is in the table although the cache was never told of the commit. It has to be removed
    // nonetheless, so the comparison can't rest on what the cache shows.
    EXPECT_THAT(write({101, 103}), UnorderedElementsAre(102, 103));
    cache.committed();
    EXPECT_EQ(read(kStoredMembers), "1:101,103");
    EXPECT_EQ(cached(), "1:101,103");
    // 101 still has its first time, since a member that stays isn't written again.
    EXPECT_THAT(cache.fetchSmartFilterMatchesByUCGID(101),
                ElementsAre(SmartFilterMatch{1, 5'000'000'000, 1}));

    // A cache loaded from the table must give the same times as the one that wrote them.
    SmartGroupCache restarted;
    restarted.load(connection);
    EXPECT_EQ(restarted.fetchSmartFilterMatchesByUCGID(103),
              cache.fetchSmartFilterMatchesByUCGID(103));

    write({101, 102, 103});
    cache.committed();
    const auto inGroup = [](ucgid_t client) { return testing::Pair(client, ElementsAre(1)); };
    EXPECT_THAT(cache.memberSnapshot({102}), ElementsAre(inGroup(102)));
    // 104 was asked for but is in no group, so it is left out.
    EXPECT_THAT(cache.memberSnapshot({102, 103, 104}),
                UnorderedElementsAre(inGroup(102), inGroup(103)));
}

TEST_F(Schedule, TheWebApplicationHearsOfAllDevicesThenOfChangesAndAgainAfterAFailure)
{
    // The numbers of requests below are counted from here, without those of earlier tests.
    QFile::remove(s_ca->path("requests.jsonl"));
    // The list for Apple devices is a protobuf message, so it is parsed to be compared.
    const auto devicesIn = [](const QByteArray& body) {
        zt_rest_server::DeviceSmartGroupsList list;
        EXPECT_TRUE(list.ParseFromArray(body.data(), int(body.size())));
        std::vector<std::string> devices;
        for (const auto& device : list.groups())
            devices.push_back(device.ShortDebugString());
        return devices;
    };
    publish(mobileClient(104, 24, "LAB-Pad") + mobileClient(105, 24, "Pad") +
            mobileClient(106, 38, "LAB-Droid") + mobileClient(107, 38, "Droid") +
            smartGroup(1, kLab));
    ASSERT_EQ(start(), FirstPass::Done);
    // The first report names devices without groups too, like 107, so that the other side can
    // clear what it may still have.
    EXPECT_THAT(bodies(kEmmReports, 1), ElementsAre(R"({"106":[1],"107":[]})"));
    EXPECT_THAT(devicesIn(bodies(kIosReports, 1).value(0)),
                UnorderedElementsAre("udid: \"m104\" smart_group_ids: 1", "udid: \"m105\""));
    EXPECT_THAT(bodies("PUT dashboard/server/set_ios_smart_group_count", 1), ElementsAre("1"));

    // The next report on Apple devices is to fail, while the others go through.
    companion.change(kIosReports, {{"status", 503}});
    rename(104, "x");
    rename(101, "x");
    evaluate();
    bodies(kIosReports, 2);
    companion.change(kIosReports, {});
    // The second request failed, and the third repeats what it said: 104 alone, now without
    // groups. 105 hasn't changed and isn't sent again.
    EXPECT_THAT(devicesIn(bodies(kIosReports, 3).value(2)), ElementsAre("udid: \"m104\""));
    // No Android device has changed, and the failure for the Apple ones doesn't bring their report
    // again.
    EXPECT_EQ(bodies(kEmmReports, 1).size(), 1);
    // The number goes from 0 to 1 and stays there when one of two desktops leaves, so it stands
    // for the group and not for its members.
    EXPECT_THAT(bodies(kDesktopCounts, 2), ElementsAre("0", "1"));
    bodies(kProfileAssignments, 1);

    // Without an Android enterprise all about these devices is refused.
    companion.change(kEmmReports, {{"status", 400}});
    rename(104, "LAB-Pad");
    rename(106, "x");
    // 104 and 106 change together. The refusal for one kind must not keep the other from being
    // reported.
    evaluate();
    EXPECT_THAT(devicesIn(bodies(kIosReports, 4).value(3)),
                ElementsAre("udid: \"m104\" smart_group_ids: 1"));
    // The fixture doesn't set this answer back for the next test.
    companion.change(kEmmReports, {});
}

TEST_F(Schedule, TheWebApplicationHearsOnceOfReportsThatComeOneAfterTheOther)
{
    QFile::remove(s_ca->path("requests.jsonl"));
    const std::pair<const char*, int> reports[] = {{"a", 101}, {"b", 102}, {"c", 103}};
    QString groups;
    for (const auto& [report, client] : reports) {
        // With all three held back, the groups fill one after the other in the order chosen below.
        hold(report);
        groups += smartGroup(client - 100, allOf({inReport(report)}));
    }
    publish(groups);
    ASSERT_EQ(start(), FirstPass::Done);
    schedule.check(true);
    std::string members;
    for (const auto& [report, client] : reports) {
        release(report, {client});
        members +=
            fillText("%1%2:%3", members.empty() ? "" : " ", client - 100, client).toStdString();
        // The members are there as soon as their report is, one group at a time: "1:101", then
        // "1:101 2:102".
        ASSERT_TRUE(becomes(members));
    }
    // Devices are served at once, but the web application is told when the last report is in: from
    // 0 to 3, without 1 and 2 in between.
    EXPECT_THAT(bodies(kDesktopCounts, 2), ElementsAre("0", "3"));
    EXPECT_EQ(bodies(kViewRefreshes, 2).size(), 2);
    EXPECT_EQ(bodies(kProfileAssignments, 1).size(), 1);
}

TEST_F(Schedule, TheWebApplicationHearsOfAllDevicesButThoseThatItRefuses)
{
    QFile::remove(s_ca->path("requests.jsonl"));
    // There is an answer only to a report that names none of these.
    QString devices, answer = "of-", others = "of-";
    // 40 devices that will be refused, beside 106, which will not.
    for (int id = 107; id < 147; ++id) {
        devices += mobileClient(id, 38, "Droid");
        // The companion puts a device's value from the report into the file name, or "None" where
        // the report doesn't name it. Only a report without these 40 gives the name of the file
        // made below.
        answer += fillText("$%1", id);
        others += "None";
    }
    QFile file(s_ca->path(others));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    companion.change(kEmmReports, {{"file", answer}});
    publish(mobileClient(106, 38, "LAB-Droid") + devices + smartGroup(1, kLab));
    ASSERT_EQ(start(), FirstPass::Done);
    EXPECT_TRUE(waitFor([&] {
        work();
        // One refused device spoils a whole report, so reports have to be divided until 106 goes
        // through without the others.
        return std::ranges::any_of(companion.requests(kEmmReports), [](const QJsonObject& one) {
            return one["status"] == 200 && one["body"].toString() == R"({"106":[1]})";
        });
    }));
    companion.change(kEmmReports, {});
}

TEST_F(Schedule, ADeviceThatIsRefusedAloneIsReportedAgainWhenItChanges)
{
    QFile::remove(s_ca->path("requests.jsonl"));
    constexpr int kPhones = 60; // so many are alone at the third try only
    QString phones;
    for (int id = 0; id < kPhones; ++id)
        phones += mobileClient(110 + id, 38, "LAB-Droid");
    companion.change(kEmmReports, {{"status", 400}});
    publish(phones + mobileClient(104, 24, "Pad") + smartGroup(1, kLab));
    ASSERT_EQ(start(), FirstPass::Done);
    // Between the lists of two devices there is "],", which a report on one alone doesn't have.
    const auto isAlone = [](const QJsonObject& report) {
        return !report["body"].toString().contains("],");
    };
    ASSERT_TRUE(waitFor([&] {
        schedule.check(true);
        // Waits until each phone has been refused in a report of its own, after which there is
        // nothing left to divide.
        return std::ranges::count_if(companion.requests(kEmmReports), isAlone) == kPhones;
    }));
    const auto refused = companion.requests(kEmmReports).size();
    // The refusals don't hold up the other notices.
    EXPECT_EQ(bodies(kDesktopCounts, 1).size(), 1);
    EXPECT_EQ(bodies(kViewRefreshes, 1).size(), 1);

    companion.change(kEmmReports, {});
    // An Apple device changes, which makes a new round of reports.
    rename(104, "LAB-Pad");
    evaluate();
    bodies(kIosReports, 2);
    // The phones would be accepted now, but none has changed, so none is sent again.
    EXPECT_EQ(companion.requests(kEmmReports).size(), refused);
    rename(110, "x");
    evaluate();
    // 110 has left the group, which makes it worth another report, and it goes alone.
    EXPECT_EQ(bodies(kEmmReports, refused + 1).last(), R"({"110":[]})");
    // Same groups but a new device id: for the web application this is another device, so it is
    // reported too.
    database.run("UPDATE admin.mobile_user SET unique_machine_id = 'new' WHERE ucg_id = 111");
    evaluate();
    EXPECT_EQ(bodies(kEmmReports, refused + 2).last(), R"({"111":[1]})");
}

TEST_F(Schedule, TheWebApplicationHearsOfADeviceThatEnrolsWhenItIsAMemberAlready)
{
    QFile::remove(s_ca->path("requests.jsonl"));
    // Without this id a device can't be named to the web application, though it can be a member.
    publish(mobileClient(104, 24, "LAB-Pad") + mobileClient(105, 24, "Pad") + smartGroup(1, kLab) +
            "UPDATE admin.mobile_user SET unique_machine_id = NULL;");
    ASSERT_EQ(start(), FirstPass::Done);
    EXPECT_EQ(work(), "1:101,102,104");
    const auto isTold = [&](const char* id) {
        // Gives each mobile client an id made of the letter and its number, such as m104.
        database.run(
            QString("UPDATE admin.mobile_user SET unique_machine_id = '%1' || ucg_id").arg(id));
        return waitFor([&] {
            evaluate();
            const auto reports = companion.requests(kIosReports);
            // The message byte by byte: an entry of 8 bytes, which holds an id of 4 bytes and then
            // group 1. 105 is in no group and isn't mentioned.
            return !reports.isEmpty() &&
                   reports.last()["body"] == "\n\x08\n\x04" + QString(id) + "104\x10\x01";
        });
    };
    EXPECT_TRUE(isTold("m")); // when it has arrived
    EXPECT_TRUE(isTold("n")); // and after a reset
    evaluate();
    // One for each new id. The last pass found nothing new to tell.
    EXPECT_EQ(companion.requests(kIosReports).size(), 2);
}

TEST_F(Evaluation, UserNamesComeFromTheInventoryServiceAndFromNotices)
{
    const char* const request = "POST inv/api/v1/auth_usernames";
    // The second name is a number, which has to come out as the text 7.
    companion.change(request, {{"json", QJsonObject{{"m1", "Ann"}, {"m2", 7}}}});
    AuthUsernamesCache names;
    ASSERT_TRUE(waitFor([&] { return names.isLoaded(); }));
    // Ids are matched with regard to case, so M1 finds nothing.
    EXPECT_EQ(names.lookup("m1") + names.lookup("m2") + names.lookup("M1"), "Ann7");
    // The first load doesn't count as a change.
    EXPECT_FALSE(names.takeChanged());

    const auto notice = [](const char* text) { return msg::Message{"subject", text, nullptr, 0}; };
    // A notice without a name is ignored.
    names.onUserNameChanged(notice(R"({"udid": "m1"})"));
    EXPECT_FALSE(names.takeChanged());
    // The name is found although its key is none that is expected.
    names.onUserNameChanged(notice(R"({"udid": "m2", "whatever": "Bob"})"));
    EXPECT_TRUE(names.takeChanged());
    EXPECT_EQ(names.lookup("m2"), "Bob");

    // An answer that is no JSON leaves the names, and is asked for again later.
    companion.change(request, {{"text", "<html>"}});
    const auto answered = companion.requests(request).size();
    // The signal that the service is back makes the cache ask again, which saves the test a wait.
    emit InventoryClient::instance().statusChanged(true);
    ASSERT_TRUE(waitFor([&] { return companion.requests(request).size() > answered; }));
    EXPECT_EQ(names.lookup("m1"), "Ann");
    companion.change(request, {{"json", QJsonObject{{"m3", "Cy"}}}});
    ASSERT_TRUE(waitFor([&] { return names.lookup("m3") == "Cy"; }));
    // A new answer replaces the whole list, so names it doesn't have are gone.
    EXPECT_EQ(names.lookup("m1"), "");
    EXPECT_TRUE(names.takeChanged());

    // What a notice says is newer than an answer that is still under way.
    companion.change(request, {{"json", QJsonObject{{"m3", "Cy"}, {"m4", "Di"}}}, {"delay", 0.3}});
    // The answer takes 0.3 seconds, and the notice arrives before it with another name for m3.
    emit InventoryClient::instance().statusChanged(true);
    names.onUserNameChanged(notice(R"({"udid": "m3", "name": "Eve"})"));
    ASSERT_TRUE(waitFor([&] { return names.lookup("m4") == "Di"; }));
    // m4 shows that the answer has been taken in, yet it hasn't overwritten m3.
    EXPECT_EQ(names.lookup("m3"), "Eve");

    // So is it newer than the answer to an earlier question.
    const auto asked = companion.requests(request).size();
    emit InventoryClient::instance().statusChanged(true);
    ASSERT_TRUE(waitFor([&] { return companion.requests(request).size() > asked; }));
    // The earlier question will still be answered with Cy and the later one with Eve. The longer
    // delay leaves time for the outdated answer to do harm.
    companion.change(request, {{"json", QJsonObject{{"m3", "Eve"}, {"m4", "Flo"}}}, {"delay", 1}});
    emit InventoryClient::instance().statusChanged(true);
    bool staysEve = true;
    ASSERT_TRUE(waitFor([&] {
        // Looked at on each try, for a wrong name might be there only until the second answer
        // comes.
        staysEve &= names.lookup("m3") == "Eve";
        return names.lookup("m4") == "Flo";
    }));
    EXPECT_TRUE(staysEve);
}

TEST_F(Evaluation, TheInventoryIsAskedOnceAMinuteAtMost)
{
    const QTimer& timer = *inquirer.findChild<QTimer*>();
    // Zero and negative numbers would make a timer that fires without pause, so they give a
    // minute.
    for (const auto& [stored, period] : {std::pair(15, 15min), {0, 1min}, {-3, 1min}}) {
        inquirer.setRefreshPeriod(stored);
        EXPECT_EQ(timer.intervalAsDuration(), period);
    }
    inquirer.setRefreshPeriod(std::numeric_limits<int>::max());
    // So many minutes are more milliseconds than an int holds. The period may be cut down but must
    // not wrap round to a short one.
    EXPECT_GT(timer.intervalAsDuration(), 24h);
}

TEST_F(Evaluation, AChangedListOfAppleDevicesIsNoticedOnce)
{
    database.run("INSERT INTO public.ios_device (udid) VALUES ('a')");
    // Looks at the table every 20 milliseconds, so the test sees many rounds in a short time.
    ZT::IOSExpressionDataRetrieval retrieval(20ms);
    int lists = 0;
    QObject::connect(&retrieval, &ZT::IOSExpressionDataRetrieval::newDeviceList, [&] { ++lists; });
    emit retrieval.startTimerRequested(true);
    ASSERT_TRUE(waitFor([&] { return retrieval.takeDeviceListChanged(); }));
    database.run("UPDATE public.ios_device SET auth_username = 'ann'");
    ASSERT_TRUE(waitFor([&] { return retrieval.takeDeviceListChanged(); }));
    // The first list and the changed one. The rounds in between found the same devices and sent
    // nothing.
    EXPECT_EQ(lists, 2);
}

// The consoles' tree

namespace {

class Rebuild : public Evaluation {
protected:
    // As a request does it.
    template <typename Work>
    auto inTransaction(const Work& work, bool commits = true)
    {
        // The work leaves an action here for the end of its transaction. It is called with true
        // after the commit and otherwise with false.
        std::function<void(bool)> atEnd = [](bool) {};
        // Declared before the transaction, so on the way out the rollback comes first and the
        // action after it.
        const auto rollBack = qScopeGuard([&] { atEnd(false); });
        ZT::DatabaseTransaction transaction("test", database.connection());
        const auto result = work([&](std::function<void(bool)> action) { atEnd = action; });
        if (commits) {
            transaction.commit();
            // Takes the action out as it is called, or the guard would call it a second time with
            // false.
            std::exchange(atEnd, [](bool) {})(true);
        }
        return result;
    }
    std::optional<std::vector<ucgid_t>> check(bool commits = true)
    {
        return inTransaction(
            [&](const auto& atEnd) {
                // Thirty seconds have to lie between two rebuilds. Without a value none was
                // started.
                return rebuild.checkSmartFilterRebuild(database.connection(), 30s, atEnd);
            },
            commits);
    }
    SmartFilterChanges mergeNow(bool commits = true)
    {
        return inTransaction(
            [&](const auto& atEnd) {
                return rebuild.mergeSmartFilterChanges(database.connection(), atEnd);
            },
            commits);
    }
    SmartFilterChanges merge(bool commits = true)
    {
        // The exchange uses the signal up, so the next merge waits for a completion of its own.
        EXPECT_TRUE(waitFor([&] { return isCompleted.exchange(false); }));
        return mergeNow(commits);
    }
    std::string rebuildLater()
    {
        // Moves the clock just as far as the interval asks, so a refusal can only mean that
        // nothing has changed.
        now += 30s;
        if (!check())
            return "not started";
        merge();
        return read(kClonesInTree);
    }

    // Atomic because the callback may come from another thread than the one that waits.
    std::atomic<bool> isCompleted{false};
    SmartFilterRebuild rebuild{{inquirer, userNames, [] { return false; },
                                [this] { isCompleted = true; }, [this] { return now; }}};
};

} // namespace

TEST_F(Rebuild, ClonesComeAndGoAndNothingElseDoes)
{
    // 103 lies inside group 1 as an ordinary child, and two administrators have different rights
    // on that group. Both have to come through the rebuild unharmed.
    database.run(kStaff + smartGroup(1, kLab) + mobileClient(104, 38, "Droid") +
                 smartGroup(2, allOf({rule("ldap_user", "in", "cn=staff")})) +
                 "INSERT INTO admin.admin_ucg_permissions VALUES (5, 1, 2), (6, 1, 1);"
                 "UPDATE admin.user_clone_group SET parent_id = 1 WHERE id = 103;"
                 "INSERT INTO admin.auto_enrolled_device VALUES (104)");
    userNames.setNames({{"m104", "Ann"}});
    // What is returned here is the device that enrolled by itself.
    EXPECT_EQ(check(), std::vector<ucgid_t>{104});
    EXPECT_EQ(merge().created.size(), 3u);
    // The clones of group 1 take over the rights of both administrators. Group 2 has none, so
    // neither has its clone.
    EXPECT_EQ(read(kClonesInTree), "1:101,102 2:104");
    EXPECT_EQ(read("SELECT string_agg(original_id || ' ' || admin_id || ' ' || permissions, ', ' "
                   "ORDER BY original_id, admin_id) FROM admin.user_clone_group "
                   "JOIN admin.admin_ucg_permissions ON ucg_id = id WHERE type = 15"),
              "101 5 2, 101 6 1, 102 5 2, 102 6 1");
    // Nothing has changed since, so there is nothing to rebuild although the interval is over.
    EXPECT_EQ(rebuildLater(), "not started");

    // Looked up now, for the clone will be gone when its id is compared.
    const ucgid_t clone =
        database.read("SELECT id FROM admin.user_clone_group WHERE original_id = 101")
            .toULongLong();
    rename(101, "x");
    ASSERT_TRUE(check());
    const SmartFilterChanges changes = merge();
    EXPECT_TRUE(changes.created.empty());
    EXPECT_THAT(changes.deleted, ElementsAre(clone));
    // 103 was never a clone, so it isn't cleared away although it matches no rule of its group.
    EXPECT_EQ(read("SELECT parent_id FROM admin.user_clone_group WHERE id = 103"), "1");

    database.run("INSERT INTO admin.user_clone_group (id, type, name) VALUES (105, 13, 'LAB-5')");
    // One second short of the interval that began with the last rebuild.
    now += 29s;
    EXPECT_FALSE(check());
    EXPECT_EQ(rebuildLater(), "1:102,105 2:104");
    // 104 no longer belongs to Ann, so group 2 loses its only clone.
    userNames.onUserNameChanged({"subject", R"({"udid": "m104", "name": "Bob"})", nullptr, 0});
    EXPECT_EQ(rebuildLater(), "1:102,105");
}

TEST_F(Rebuild, StaysWantedUntilItHasBeenMerged)
{
    database.run(smartGroup(1, kLab) + "DELETE FROM admin.admin_trigger_event");
    ASSERT_TRUE(check(false));
    // The rollback takes the start back, so nothing is left pending, and the next check may begin
    // at once without waiting out the interval.
    EXPECT_FALSE(rebuild.isPending());
    ASSERT_TRUE(check());
    // The request for the merge gets lost.
    ASSERT_TRUE(waitFor([&] { return isCompleted.exchange(false); }));
    // No second rebuild is started while one waits to be merged. The completion is signalled
    // again, though, and merge() below depends on that.
    EXPECT_FALSE(check());
    EXPECT_EQ(merge(false).created.size(), 2u);
    // The merge before was rolled back, so its two clones have to be made once more.
    EXPECT_EQ(rebuildLater(), "1:101,102");
}

TEST_F(Rebuild, ClonesThatARevertHasTakenAwayComeBack)
{
    database.run(smartGroup(1, kLab));
    ASSERT_TRUE(check());
    merge();
    database.run("DELETE FROM admin.user_clone_group WHERE type = 15");
    // The rules and members are the same as before, so without this call the rebuild would find
    // nothing to do and the clones would stay away.
    rebuild.forgetWrittenMembership();
    EXPECT_EQ(rebuildLater(), "1:101,102");
}

TEST_F(Rebuild, AMemberThatComesBackUnderItsIdGetsItsCloneAgain)
{
    database.run(mobileClient(104, 24, "LAB-Pad") + smartGroup(1, kLab));
    ASSERT_TRUE(check());
    merge();
    // The client and its clone both go, and the client returns under the same id. By its members
    // the group looks unchanged, so only the missing clone can show that there is work.
    database.run("DELETE FROM admin.user_clone_group WHERE 104 IN (id, original_id);"
                 "INSERT INTO admin.user_clone_group (id, type, name) VALUES (104, 24, 'LAB-Pad')");
    EXPECT_EQ(rebuildLater(), "1:101,102,104");
}

TEST_F(Rebuild, NothingIsMergedEarlyOrForAGroupThatIsGone)
{
    answer("a", {101});
    const QByteArray definition = allOf({inReport("a")});
    // Group 4 has a clone already, and its report will have no answer.
    database.run(smartGroup(1, definition) + smartGroup(2, definition) + smartGroup(3, definition) +
                 smartGroup(4, allOf({inReport("failing")})) +
                 "INSERT INTO admin.user_clone_group (type, parent_id, original_id) "
                 "VALUES (15, 4, 103)");
    ASSERT_TRUE(check());
    // The inquirer can't have answered: no events have been delivered.
    EXPECT_TRUE(mergeNow().created.empty());
    // Group 1 disappears altogether, and group 2 only loses its filter. Their results are on the
    // way at this moment.
    database.run("DELETE FROM admin.user_clone_group WHERE id = 1;"
                 "DELETE FROM admin.smart_filter WHERE id = 2");
    merge();
    // Only group 3 still wants its result. Group 4 keeps 103, since a missing answer doesn't mean
    // that nobody matches.
    EXPECT_EQ(read(kClonesInTree), "3:101 4:103");
}

TEST_F(Rebuild, AnAwaitedReportHoldsUpNobodyElse)
{
    hold("slow");
    database.run(smartGroup(1, kLab) + smartGroup(2, allOf({inReport("slow")})));
    ASSERT_TRUE(check());
    EXPECT_EQ(merge().created.size(), 2u);
    // A held report doesn't keep the rebuild pending, or no other could start before its answer.
    EXPECT_FALSE(rebuild.isPending());
    rename(103, "LAB-3");
    EXPECT_EQ(rebuildLater(), "1:101,102,103");
    release("slow", {103});
    // No check was made since the release: the late answer signals a completion by itself, which
    // this waits for.
    merge();
    EXPECT_EQ(read(kClonesInTree), "1:101,102,103 2:103");
}
