// Reading dpkg's database must take no longer than dpkg's own tool does, on this machine's
// database.

#include "agent/packages/installed_packages.h"
#include "agent/packages/package_owners.h"
#include "runtime/process/process_executor.h"

#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>

#include <cstdio>

namespace {

template <typename Work>
double millisecondsOf(Work work)
{
    QElapsedTimer timer;
    timer.start();
    work();
    return double(timer.nsecsElapsed()) / 1e6;
}

// The yardstick runs once untimed and then once timed, always before our own code, so the ratio
// printed is first / theirs. With first at 12 ms and theirs at 40 ms it shows 0.30.
template <typename Work>
void compare(const char* what, Work ours, const QStringList& query)
{
    const auto yardstick = [&] { (void)runProcess({"dpkg-query", query, 120000}); };
    yardstick(); // both find the files in memory
    const double theirs = millisecondsOf(yardstick);
    qsizetype found = 0;
    // The first call is timed by itself and leaves its element count in `found`; the printf below
    // calls `ours` once more, so "again" shows what a repeated call costs.
    const double first = millisecondsOf([&] { found = ours().size(); });
    std::printf("%s (%lld): %.1f ms, %.2f of dpkg-query %s (goal: at most 1); again %.3f ms\n",
                what, qlonglong(found), first, first / theirs, qPrintable(query.first()),
                millisecondsOf(ours));
}

} // namespace

int main(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    compare("installed packages", [] { return installedPackages(); }, {"-W"});

    // "-S" has to stay the first element, because compare() prints query.first() as the command
    // measured.
    QStringList query{"-S"};
    QSet<QByteArray> paths;
    // Both sides get the same paths: the query as strings, the set as UTF-8 bytes. mid() yields
    // fewer than 400 names where the folder holds fewer.
    for (const QString& name : QDir("/usr/bin").entryList({"[a-z]*"}, QDir::Files).mid(0, 400)) {
        query.append("/usr/bin/" + name);
        paths.insert(query.last().toUtf8());
    }
    compare(
        "owners of 400 programs", [&] { return packageOwners(kDpkgDirectory, paths); }, query);
}
