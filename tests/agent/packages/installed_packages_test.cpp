/*
 * Holds the program's own reading of dpkg's data against dpkg itself: the list of installed
 * packages against dpkg-query and then against a handwritten status file, and the order of
 * versions against dpkg --compare-versions. Lists go through one helper that turns packages into
 * lines of text, so that a single comparison covers a whole list. The last test needs no dpkg: it
 * checks how a file's name, and its being a folder, give the installer's kind.
 */
#include "agent/packages/installed_packages.h"

#include "agent/packages/installer_info.h"
#include "peers/version_compare.h"
#include "runtime/process/process_executor.h"
#include "support/made_up_machine.h"
#include "zephtor/zt_gpb/InstallersInfo.pb.h"

#include <sys/resource.h>

namespace {

// The size is divided by 1024 because dpkg's Installed-Size counts KiB, so that both sides of a
// comparison show the same figure.
std::map<QString, QString> described(const QMap<QString, InstalledPackage>& packages)
{
    std::map<QString, QString> lines;
    for (const InstalledPackage& one : packages)
        lines[one.name] =
            one.version + "|" + one.maintainer + "|" + QString::number(one.installedSize / 1024);
    return lines;
}

} // namespace

TEST(InstalledPackages, AreThoseThatDpkgLists)
{
    // A whole package gives a line such as "ok installed|name|1.0|maintainer|1234"; a bad error
    // flag or another state changes the beginning.
    const QString listing =
        runProcess(
            {"dpkg-query",
             {"-Wf",
              "${db:Status-Eflag} "
              "${db:Status-Status}|${Package}|${Version}|${Maintainer}|${Installed-Size}\n"}})
            .output;
    std::map<QString, QString> expected;
    for (const QString& line : listing.split('\n')) {
        // A package without Installed-Size ends its line with a bar. The "0" added there matches
        // what described() prints for a size that is not known.
        if (line.startsWith("ok installed|"))
            expected[line.section('|', 1, 1)] =
                line.section('|', 2) + (line.endsWith('|') ? "0" : "");
    }
    // Without this, two empty lists would pass as equal if dpkg-query failed.
    ASSERT_GT(expected.size(), 50U);
    EXPECT_EQ(described(installedPackages()), expected);
}

TEST(InstalledPackages, OnlyWholeOnesCountAndAFailedReadIsTriedAgain)
{
    if (!inOwnFolders())
        return;
    (void)installedPackages(); // the sanitizer needs a descriptor when it first meets a class
    const MadeUpMachine machine;
    // The first four paragraphs each break one condition: the state, the error flag, the blanks
    // between the words, the name. "held" comes twice and the later one counts. In it "many" is no
    // number and gives 0, the indented "Version: 9" merely continues the description, and the
    // maintainer's second line loses its leading blank.
    machine.write(
        "/var/lib/dpkg/status",
        "Package: gone\nStatus: deinstall ok config-files\n\n"
        "Package: broken\nStatus: install reinstreq installed\n\n"
        "Package: tabs\nStatus: install\tok installed\n\n"
        "Status: install ok installed\n\n"
        "Package: held\nStatus:  hold  ok installed \nVersion: 1\nInstalled-Size: 1234\n\n"
        "Package: held\nStatus: hold ok installed\nVersion: 2.0-1\nInstalled-Size: many\n"
        "Description: text\n Version: 9\nMaintainer: two\n lines");
    rlimit files = {}, none = {};
    getrlimit(RLIMIT_NOFILE, &files);
    // Only the soft limit drops to 0, so no file can be opened; the hard limit has to stay, or the
    // old value could not be set again.
    none.rlim_max = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &none);
    const bool hasFailed = installedPackages().isEmpty();
    setrlimit(RLIMIT_NOFILE, &files);
    EXPECT_TRUE(hasFailed);
    // The same process asks again after the failure, so an empty list from a failed read must not
    // be kept.
    EXPECT_EQ(described(installedPackages()),
              (std::map<QString, QString>{{"held", "2.0-1|two\nlines|0"}}));
    EXPECT_TRUE(isPackageStatusHold("hold ok unpacked") && !isPackageStatusHold("hold ok"));

    const auto isInstalled = [](const char* name, const char* version, bool checkVersion) {
        gpb_installer::InstallerInfo info;
        info.set_unique_identifier(name);
        if (version)
            info.set_version(version);
        return isInstallerPackageInstalled(info, checkVersion);
    };
    // An installed 2.0-1 satisfies a wish for itself or for something older, and 2.0~rc1 sorts
    // before 2.0. Without the version check the name is enough, and so it is when no version is
    // named.
    EXPECT_TRUE(isInstalled("held", "2.0-1", true) && isInstalled("held", "2.0~rc1", true));
    EXPECT_TRUE(isInstalled("held", "3", false) && isInstalled("held", nullptr, true));
    EXPECT_FALSE(isInstalled("held", "2.0-2", true) || isInstalled("gone", nullptr, false));
}

TEST(DebianVersions, SortAsDpkgSortsThem)
{
    // Thirty digits don't fit into 64 bits, so this catches a comparison that converts them to a
    // number. With a leading zero the value is equal, and with the last 0 replaced by 1 it is
    // greater by one.
    const QString digits = "123456789012345678901234567890";
    QStringList versions{"1.0~~",      "1.0~",
                         "1.0~rc1",    "1.0",
                         "1.00",       "1.0-0",
                         "1.0-1",      "1.0-1~b",
                         "1.0a",       "1.0A",
                         "1.0+",       "1.0.0",
                         "0:1.0",      "1:0.1",
                         "10:0",       "2:0",
                         "1.010",      "1.9",
                         digits,       digits + "0",
                         "0" + digits, digits.chopped(1) + "1"};
    const qsizetype chosen = versions.size();
    for (const InstalledPackage& package : installedPackages()) {
        if (versions.size() < 300 && !versions.contains(package.version))
            versions.append(package.version);
    }
    // Each against its neighbour in our order: when dpkg agrees with all, the orders are the same.
    for (QStringList some : {versions.mid(0, chosen), versions.mid(chosen)}) {
        std::ranges::sort(some, [](const QString& a, const QString& b) {
            return compareDebianVersions(a, b) < 0;
        });
        QByteArray claims;
        for (qsizetype i = 1; i < some.size(); ++i) {
            const int order = compareDebianVersions(some[i], some[i - 1]);
            // The claim states the order that our comparison found, such as "1.0 gt 1.0~rc1". The
            // shell splits it unquoted into dpkg's three arguments and echoes it when dpkg
            // disagrees.
            claims += (some[i] +
                       (order > 0    ? " gt "
                        : order == 0 ? " eq "
                                     : " lt ") +
                       some[i - 1] + "\n")
                          .toUtf8();
        }
        const ProcessOutcome dpkg = runProcess(
            {"/bin/sh",
             {"-c", "while read claim; do dpkg --compare-versions $claim || echo $claim; done"},
             120000,
             claims});
        EXPECT_TRUE(dpkg.succeeded());
        // A refuted claim doesn't make the loop fail, since echo succeeds; it shows only in the
        // output.
        EXPECT_EQ(dpkg.output.toStdString(), "");
    }
}

TEST(InstallerInfo, TheSuffixTellsTheKind)
{
    const QTemporaryDir folder;
    for (const char* name : {"Bundle.pkg", "Bundle.mpkg"})
        QDir(folder.path()).mkdir(name);
    // Only the two bundles exist, as folders, and that tells them from flat packages. A flat .mpkg
    // is valid although its kind is unknown. Capital letters in the suffix or a name without a dot
    // are not accepted.
    const std::tuple<const char*, const char*, bool> cases[] = {
        {"Bundle.pkg", "folder_pkg", true},   {"Flat.pkg", "pkg", true},
        {"Bundle.mpkg", "folder_mpkg", true}, {"Flat.mpkg", "unknown", true},
        {"Setup.msi", "msi", true},           {"archive.tar.deb", "deb", true},
        {"Setup.PKG", "unknown", false},      {"deb", "unknown", false},
    };
    for (const auto& [name, kind, isValid] : cases) {
        const InstallerInfo info(folder.filePath(name));
        EXPECT_STREQ(installerKindName(info.kind()), kind) << name;
        EXPECT_EQ(info.isValid(), isValid) << name;
        EXPECT_EQ(info.fileName(), name);
    }
}
