#include "agent/inventory/desktop_applications.h"

#include "agent/inventory/desktop_entry.h"
#include "agent/inventory/local_files.h"
#include "agent/packages/package_owners.h"
#include "support/made_up_machine.h"

#include <fcntl.h>
#include <sys/mount.h>
#include <thread>

namespace {

const QString kSystem = "/usr/local/share/applications/";
const QString kUser = "/private/home/kim/.local/share/applications/";
const QString kProgram = "/usr/local/zephtor/bin/painter";

QByteArray entry(const QString& name, const QString& exec = "/bin/true")
{
    return ("[Desktop Entry]\nType=Application\nName=" + name + "\nExec=" + exec + "\n").toUtf8();
}

// A line for each application, of the values under these keys.
std::vector<std::string> scanned(const QStringList& keys,
                                 const QFutureWatcherBase* cancel = nullptr)
{
    std::vector<std::string> lines;
    for (const ZTIApplication& application : scanDesktopApplications(cancel)) {
        QStringList values;
        for (const QString& key : keys)
            values.append(application.value(key).toString());
        lines.push_back(values.join('|').toStdString());
    }
    return lines;
}

void addKim(const MadeUpMachine& machine)
{
    machine.write("/etc/passwd",
                  "root:x:0:0::/root:/bin/sh\nkim:x:5000:5000::/private/home/kim:/bin/sh\n");
    QDir().mkpath(kUser);
}

} // namespace

TEST(DesktopEntry, OnlyThePlainKeysOfItsOwnGroupCount)
{
    const std::pair<const char*, const char*> cases[] = {
        {"Name=Early\n[Desktop Entry]\r\n Type = "
         "Application\nName=A\\sB\\\\s\\x\\\nNoDisplay=true\n"
         "#Name=Comment\n[Desktop Action new]\nName=Late\nHidden=true",
         "A B\\s\\x\\"},
        {"[Desktop Entry]\nType=Application\nName[de]=Nur", nullptr},
        {"[Desktop Entry]\nType=Application\nName=A\nHidden=TRUE", nullptr},
        {"[Desktop Entry]\nType=Link\nName=A", nullptr},
    };
    for (const auto& [content, name] : cases) {
        const DesktopEntry parsed = parseDesktopEntry(content);
        EXPECT_EQ(parsed.isApplication() ? parsed.name : QString(), QString(name)) << content;
    }
}

TEST(DesktopEntry, TheProgramIsTheFirstWord)
{
    const std::pair<const char*, const char*> cases[] = {
        {" \t/opt/a --new %U", "/opt/a"},
        {R"("/opt/my app/\$\"\x" %f)", R"(/opt/my app/$"\x)"},
        {"/opt/100%%", "/opt/100%"},
        {"env A=1 b", "/usr/bin/env"},
        {"found-nowhere", "found-nowhere"},
        {"%U", ""},
        {"/opt/%%%", ""},
        {"\"/opt/open", ""},
        {"\"/opt/a\"b", ""},
        {"  ", ""},
    };
    for (const auto& [exec, program] : cases)
        EXPECT_EQ(execProgramPath(exec), program) << exec;
}

TEST(DesktopApplications, GetVersionVendorAndSizeFromTheirPackage)
{
    if (!inOwnFolders())
        return;
    const MadeUpMachine machine;
    addKim(machine);
    const QMap<QString, QByteArray> files{{kSystem + "paint.desktop", entry("Paint", kProgram)},
                                          {kProgram, ""},
                                          {"/usr/local/zephtor/bin/python3.11", ""}};
    machine.install(machine.buildPackage("painter", "1.0", files, "Installed-Size: 12\n"));
    const QStringList keys{"product_id", "name", "version", "vendor", "install_size", "source"};
    EXPECT_EQ(scanned(keys),
              std::vector<std::string>{
                  "paint|Paint|1.0|Maker <maker@example.org>|12288|desktop-entry+dpkg"});

    machine.install(machine.buildPackage("painter", "1:2.0", files));
    machine.write(kSystem + "painter.DESKTOP", entry("By id"));
    machine.write(kSystem + "by-name.desktop", entry("By name", "/gone/painter"));
    machine.write(kSystem + "relative.desktop", entry("Relative", "here"));
    machine.write(kSystem + "script.desktop",
                  entry("Script", "/usr/local/zephtor/bin/python3.11 x"));
    machine.write(kSystem + "deep/unseen.desktop", entry("Unseen"));
    machine.write("/var/lib/snapd/desktop/applications/boxed.desktop", entry("Boxed", kProgram));
    machine.write(kUser + "paint.desktop", entry("Kim's paint"));
    machine.write(kUser + "script.desktop", entry("Kim's script", kProgram));
    machine.write(kUser + "org/app/Own.desktop", entry("Own", "/private/here"));
    machine.write(kUser + "claims.desktop", entry("Claims", "/gone/painter"));
    machine.write(kUser + "unseen.DESKTOP", entry("Unseen"));
    machine.shell("ln -s " + kProgram + " /private/here; ln -s " + kSystem + "paint.desktop " +
                  kUser + "again.desktop");
    QDir::setCurrent("/private");
    EXPECT_EQ(scanned({"product_id", "name", "version", "source"}),
              (std::vector<std::string>{
                  "boxed|Boxed||snap", "by-name|By name|1:2.0|desktop-entry+dpkg",
                  "claims|Claims||desktop-entry", "org-app-Own|Own|1:2.0|desktop-entry+dpkg",
                  "paint|Paint|1:2.0|desktop-entry+dpkg", "painter|By id|1:2.0|desktop-entry+dpkg",
                  "relative|Relative||desktop-entry", "script|Script|1:2.0|desktop-entry+dpkg"}));
    QFile::remove(kUser + "script.desktop");
    EXPECT_EQ(scanned({"product_id", "version"}).back(), "script|")
        << "an interpreter lends no package";

    { // Scans that meet at both caches, while those are filled anew.
        machine.shell("touch -d 2020-01-01 /var/lib/dpkg/status");
        std::vector<std::jthread> scans;
        for (int i = 0; i < 4; ++i)
            scans.emplace_back([] { EXPECT_EQ(scanned({"version"}).at(1), "1:2.0"); });
    }

    // Nothing of dpkg's is read again while its times stay.
    const auto before = scanned(keys);
    machine.shell("cd /var/lib/dpkg; touch -r status /private/time; : >status; : "
                  ">info/painter.list; touch -r /private/time status");
    EXPECT_EQ(scanned(keys), before);

    const QFutureWatcher<void> cancelled;
    EXPECT_TRUE(scanned(keys, &cancelled).empty());
    machine.write("/var/lib/dpkg/info/other:amd64.list", "/other");
    EXPECT_TRUE(packageOwners("/var/lib/dpkg", {"/other"}, [] { return true; }).isEmpty());
    EXPECT_EQ(packageOwners("/var/lib/dpkg", {"/other"}).value("/other"), "other");
}

TEST(DesktopApplications, AHostileHomeFolderStopsNothingAndShowsNothing)
{
    if (!inOwnFolders())
        return;
    const MadeUpMachine machine;
    addKim(machine);
    const QString eight = "1/2/3/4/5/6/7/8/";
    machine.write(kUser + eight + "deep.desktop", entry("Deep"));
    machine.write(kUser + eight + "9/deeper.desktop", entry("Too deep"));
    machine.write(kUser + "full.desktop", entry("Full").leftJustified(1048576, '\n'));
    machine.write(kUser + "over.desktop", entry("Too large").leftJustified(1048577, '\n'));
    machine.write(kUser + "long.desktop", entry("Long", QString("/a").repeated(400000)));
    machine.write(kUser + "remote.desktop",
                  entry("Remote program", "/private/dead server/program"));
    machine.write("/private/secret", entry("Secret"));
    machine.write("/private/elsewhere/public", entry("Linked"));
    machine.write("/private/elsewhere/behind.desktop", entry("Behind a link"));
    machine.shell("cd " + kUser + R"(; chmod 600 /private/secret; mkfifo x.desktop
        mkdir mounted dead '/private/dead server' ../flatpak
        ln -s /dev/zero zero.desktop; ln -s /proc/kmsg proc.desktop; ln -s self.desktop self.desktop
        ln -s /private/secret secret.desktop; ln -s /private/elsewhere/public linked.desktop
        ln -s /private/elsewhere folder; ln -s '/private/dead server/x' network.desktop
        odd=$(printf '\377'); ln -s '/private/dead server' ../flatpak/$odd; ln -s $odd ../flatpak/exports
        ln -s '/private/dead server' /private/home/away
        echo away:x:5001:5001::/private/home/away:/bin/sh >>/etc/passwd)");
    machine.mountEmptyFolder(kUser + "mounted");
    machine.write(kUser + "mounted/foreign.desktop", entry("On another file system"));

    // Nobody answers for these, so whoever touches them hangs.
    std::vector<FileDescriptor> servers;
    for (const QString& point : {QString("/private/dead server"), kUser + "dead"}) {
        const FileDescriptor& fuse = servers.emplace_back(open("/dev/fuse", O_RDWR | O_CLOEXEC));
        const QString options =
            QString("fd=%1,rootmode=40000,user_id=0,group_id=0").arg(fuse.get());
        if (fuse) {
            ASSERT_EQ(mount("server:", qPrintable(point), "fuse.sshfs", 0, qPrintable(options)), 0);
        }
    }
    machine.write("/private/table",
                  "1 0 0:1 / /private/dead\\040server rw shared:1 - nfs4 server: rw\n");
    EXPECT_TRUE(isPathOutsideLocalFileSystems(kUser + "network.desktop", "/private/table"));
    EXPECT_FALSE(isPathOutsideLocalFileSystems(kUser + "linked.desktop", "/private/table"));

    const auto descriptors = [] {
        return QDir("/proc/self/fd").entryList(QDir::System | QDir::AllEntries).size();
    };
    const qsizetype open = descriptors();
    EXPECT_EQ(scanned({"name"}),
              (std::vector<std::string>{"Deep", "Full", "Linked", "Long", "Remote program"}));
    EXPECT_EQ(descriptors(), open);
    EXPECT_TRUE(openOwnedRegularFile("/private/secret", 0)) << "its owner may";

    machine.shell("ln -s " + QString("a/../").repeated(800) + " /private/detour");
    for (const QString& path :
         {QString("/private/detour"), QString("/private/dead server") + QChar()})
        EXPECT_FALSE(resolveLocalPath(path, readMountInfo("/private/table")));
}

TEST(DesktopApplications, OneLargeEntryUnderManyNamesCostsOnlyItsOwnFolder)
{
    if (!inOwnFolders())
        return;
    const MadeUpMachine machine;
    addKim(machine);
    machine.write("/private/home/kim/large",
                  entry(QString(1000000, 'x')).leftJustified(1048576, '\n'));
    machine.shell("cd " + kUser +
                  "; for i in $(seq 40); do ln /private/home/kim/large $i.desktop; done");
    machine.write(kUser + "../flatpak/exports/share/applications/later.desktop", entry("Later"));
    const std::vector<std::string> ids = scanned({"product_id"});
    ASSERT_EQ(ids.size(), 32 + 1U);
    EXPECT_EQ(ids.back(), "later");
}

TEST(Storage, FixedIsWhatIsNeitherRemovableNorMissing)
{
    if (!inOwnFolders())
        return;
    const MadeUpMachine machine;
    QDir().mkpath("/run/media/stick");
    machine.mountEmptyFolder("/run/media/stick");
    machine.mountEmptyFolder("/media");
    QDir().mkpath("/media/stick");
    machine.mountEmptyFolder("/media/stick");
    EXPECT_TRUE(isLocalFixedStorage("/var/log"));
    for (const char* path : {"/media/stick", "/run/media/stick", "/var/log/missing"})
        EXPECT_FALSE(isLocalFixedStorage(path)) << path;
}
