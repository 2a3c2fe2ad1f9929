// One whole tick of ztldap, with its move, beside ldapsearch making the same four paged searches.
#include "runtime/host/files.h"
#include "runtime/text.h"
#include "support/directory_server.h"
#include "support/whole_system.h"

#include <QElapsedTimer>

#include <algorithm>
#include <cstdio>

namespace {

// These counts fix the shape of the directory: each unit holds 2,200 users, 200 computers and 100
// groups, and each group has 44,000 / 2,000 = 22 members.
constexpr int kUnits = 20, kUsers = 44000, kComputers = 4000, kGroups = 2000;
constexpr int kRounds = 3;

QString organisation()
{
    // Gives the name without the directory's base. User 2021 becomes "cn=User 2021,ou=Unit 1", as
    // 2021 % 20 is 1. Entries and member values both take their names from here, so they can't
    // drift apart.
    const auto name = [](const char* kind, int i) {
        return fillText("cn=%1 %2,ou=Unit %3", kind, i, i % kUnits);
    };
    // The units come before the entries beneath them: in a directory a parent must exist before
    // its child is added.
    QString entries;
    for (int i = 0; i < kUnits; ++i)
        entries += ldif(fillText("ou=Unit %1", i), "organizationalUnit");
    for (int i = 0; i < kUsers; ++i)
        entries += ldif(name("User", i), "inetOrgPerson", {"sn: x", fillText("uid: user%1", i)});
    for (int i = 0; i < kComputers; ++i)
        entries += ldif(name("Computer", i), "device computer");
    for (int i = 0; i < kGroups; ++i) {
        QStringList members;
        // The step deals each user to exactly one group: group 5 gets users 5, 2005, 4005 and so
        // on up to 42005.
        for (int user = i; user < kUsers; user += kGroups)
            members.append("member: " + name("User", user) + ",$BASE");
        entries += ldif(name("Group", i), "group", members);
    }
    return entries;
}

double secondsOfSearches(const DirectoryServer& slapd)
{
    // Each list is a filter followed by the attributes wanted, the order in which ldapsearch takes
    // them after its options.
    const QStringList searches[] = {
        {"(objectclass=group)", "cn"},
        {"(objectclass=computer)", "cn"},
        {"(&(objectclass=person)(!(objectclass=computer)))", "cn", "uid"},
        {"(|(objectclass=group)(objectclass=groupofnames)(objectclass=groupofuniquenames)"
         "(objectclass=organizationalunit))",
         "member"},
    };
    QElapsedTimer clock;
    clock.start();
    for (const QStringList& search : searches) {
        QProcess client;
        // Without this, QProcess would collect the whole output in our memory, and that work would
        // count as time of the search.
        client.setStandardOutputFile(QProcess::nullDevice());
        // The exclamation mark makes paging critical, so a server that can't page has to refuse.
        // With 1,000 entries a page, the 44,000 users take some 44 round trips.
        client.start("ldapsearch",
                     slapd.clientArguments() +
                         QStringList{"-LLL", "-b", kDirectoryBase, "-E", "!pr=1000/noprompt"} +
                         search);
        // A search that was cut short would make the yardstick too fast, so a timeout or an error
        // code ends the benchmark.
        if (!client.waitForFinished(60000) || client.exitCode() != 0)
            throw std::runtime_error("ldapsearch failed");
    }
    return double(clock.elapsed()) / 1000;
}

struct Tick {
    double seconds;
    int peakMiB;
};

// From the tick's first line in the log until the dashboard has heard of it.
Tick runTick(const WholeSystem& system)
{
    // The companion outlives the single tick and keeps earlier requests, so a new report shows
    // only as a count above the one taken before the importer starts.
    const auto reports = [&] { return system.companion->requests("PUT dashboard/*").size(); };
    const auto before = reports();
    ImporterProcess importer({"-i", "3600"});
    if (!importer.waitForLog("Check if some extractions are needed"))
        throw std::runtime_error("ztldap does not start");
    QElapsedTimer clock;
    clock.start();
    // The report alone isn't enough: the log must also say that the move is done. Otherwise the
    // whole log becomes the error's text.
    if (!waitFor([&] { return reports() > before; }, 60000) ||
        !importer.log().contains("to ldap_extract - done"))
        throw std::runtime_error(importer.log().toStdString());
    const double seconds = double(clock.elapsed()) / 1000;
    // Has to be read while the importer still runs, as its entry in /proc goes with it. "VmHWM:
    // 51200 kB", the peak of resident memory, gives 50 MiB.
    const QString status =
        readFileContents(fillText("/proc/%1/status", importer.process.processId()));
    return {seconds, status.section("VmHWM:", 1).section("kB", 0, 0).toInt() / 1024};
}

void print(const char* what, std::vector<Tick> ticks, double searches, int goal)
{
    // The round is chosen by time alone; the memory printed is that of the same round, not the
    // lowest of all.
    const Tick best = std::ranges::min(ticks, {}, &Tick::seconds);
    std::printf("  %-18s %.2f s, %.1f times as long (goal: at most %d), peak memory %d MiB\n", what,
                best.seconds, best.seconds / searches, goal, best.peakMiB);
}

} // namespace

int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    // The first run only starts this program again inside the sandbox and passes on its exit code.
    // The child inherits the variable, and the temporary folder lasts until the child has ended.
    if (!hasOwnFolders()) {
        const QTemporaryDir folder;
        qputenv("TEST_HAS_OWN_FOLDERS", "1");
        return QProcess::execute(sourcePath("tools/sandbox"),
                                 {"-n", folder.path(), QCoreApplication::applicationFilePath()});
    }

    WholeSystem system;
    QFile::remove("/usr/local/etc/server.lvl");
    const DirectoryServer slapd(system.certificates(), organisation());
    storeDirectoryServer(system.database, slapd.record(2));

    std::vector<double> searches;
    std::vector<Tick> first, unchanged;
    for (int round = 0; round < kRounds; ++round) {
        // Empty tables make the next tick a first import. The tick after it finds those rows in
        // place, so the two calls of runTick can't change places.
        system.database.run("TRUNCATE admin.ldap_extract, admin.ldap_extract_tmp");
        searches.push_back(secondsOfSearches(slapd));
        first.push_back(runTick(system));
        unchanged.push_back(runTick(system));
    }
    // The shortest time is the one least disturbed by other load, so searches and ticks are both
    // judged by their best round.
    const double yardstick = std::ranges::min(searches);
    std::printf("%s rows; ldapsearch takes %.2f s; the best of %d rounds each:\n",
                qPrintable(system.database.read("SELECT count(*) FROM admin.ldap_extract")),
                yardstick, kRounds);
    print("the first import", first, yardstick, 4);
    print("an unchanged one", unchanged, yardstick, 3);
}
