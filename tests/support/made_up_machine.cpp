/*
 * Covers folders and files of the machine with mounts, so that a test can fill them without
 * touching the real ones. The constructor checks that it runs in folders of the test's own, then
 * lays the mounts. After that, buildPackage() writes a tree and has dpkg-deb pack it, and
 * install() hands the resulting path to dpkg. All state lies in the file system and none in the
 * object. Failed steps reach the caller as exceptions through require().
 */
#include "support/made_up_machine.h"

#include "runtime/process/process_executor.h"

#include <QDir>

#include <sys/mount.h>
#include <sys/stat.h>

namespace {

// Lies below the covered /var/lib, so its presence tells install() that the database is the
// made-up one.
constexpr char kMark[] = "/var/lib/dpkg/made-up";

void require(bool holds, const QString& what)
{
    if (!holds)
        throw std::runtime_error("the made-up machine can't " + what.toStdString());
}

} // namespace

MadeUpMachine::MadeUpMachine()
{
    require(hasOwnFolders(), "exist outside inOwnFolders");
    // New files get 0644 and new folders 0755, whatever mask the test was started with.
    umask(022);
    for (const char* folder : {"/run", "/sys/class", "/var/lib", "/var/log", "/usr/local/share",
                               "/usr/share/applications"}) {
        if (QFileInfo::exists(folder)) // none is created among the real ones
            mountEmptyFolder(folder);
    }
    const std::pair<QString, QByteArray> files[] = {
        {"/etc/passwd", "root:x:0:0::/root:/bin/sh\n"},
        {"/etc/login.defs", ""},
        {"/etc/nsswitch.conf", "passwd: files extrausers\ngroup: files\nhosts: files\n"},
        {"/proc/cpuinfo", ""},
    };
    // A bind mount needs a source that exists, so the content goes to a place such as
    // /private/made-up/etc/passwd first and then covers /etc/passwd.
    for (const auto& [path, content] : files) {
        write("/private/made-up" + path, content);
        require(mount(qPrintable("/private/made-up" + path), qPrintable(path), nullptr, MS_BIND,
                      nullptr) == 0,
                "cover " + path);
    }
    // These come after the mounts, or they would land in the real /var/lib.
    for (const char* file : {kMark, "/var/lib/dpkg/status"})
        write(file, "");
    for (const char* folder : {"/var/lib/dpkg/info", "/var/lib/dpkg/updates"})
        QDir().mkpath(folder);
}

void MadeUpMachine::write(const QString& path, const QByteArray& content) const
{
    QDir().mkpath(QFileInfo(path).path());
    // The file is overwritten in place. Replacing it by a rename would fail for the bind-mounted
    // ones, because a mount point can't be renamed over.
    QFile file(path);
    require(file.open(QIODevice::WriteOnly) && file.write(content) == content.size(),
            "write " + path);
}

QByteArray MadeUpMachine::shell(const QString& command) const
{
    // With -e the shell stops at the first command that fails, so a later success doesn't hide it.
    const ProcessOutcome outcome = runProcess({"/bin/sh", {"-ec", command}, 90000});
    require(outcome.succeeded(), "run " + command + ": " + outcome.errorOutput);
    return outcome.output;
}

void MadeUpMachine::mountEmptyFolder(const QString& path) const
{
    // The mode is named because the root of a tmpfs is otherwise writable by everybody.
    require(mount("made-up", qPrintable(path), "tmpfs", 0, "mode=755") == 0, "cover " + path);
}

QString MadeUpMachine::buildPackage(const QString& name, const QString& version,
                                    const QMap<QString, QByteArray>& files,
                                    const QByteArray& control,
                                    const QMap<QString, QByteArray>& scripts) const
{
    // For "tool" and "1.0" the tree is /private/packages/tool_1.0, and the package lies beside it
    // as tool_1.0.deb.
    const QString tree = "/private/packages/" + name + "_" + version;
    // What `control` holds follows the description, so it must be whole fields, each ended by a
    // newline.
    write(tree + "/DEBIAN/control",
          "Package: " + name.toUtf8() + "\nVersion: " + version.toUtf8() +
              "\nArchitecture: all\nMaintainer: Maker <maker@example.org>\nDescription: made up\n" +
              control);
    for (const auto& [script, content] : scripts.asKeyValueRange()) {
        write(tree + "/DEBIAN/" + script, content);
        // write() leaves scripts without the right to execute, and dpkg-deb refuses such
        // maintainer scripts.
        chmod(qPrintable(tree + "/DEBIAN/" + script), 0755);
    }
    for (const auto& [path, content] : files.asKeyValueRange())
        write(tree + path, content);
    shell(QString("dpkg-deb --root-owner-group -b '%1' '%1.deb'").arg(tree));
    return tree + ".deb";
}

void MadeUpMachine::install(const QString& package) const
{
    require(QFile::exists(kMark), "install into the real database");
    // dpkg insists on finding helpers such as ldconfig in PATH, and they lie in the sbin folders.
    shell(QString("PATH=$PATH:/usr/sbin:/sbin dpkg --admindir=/var/lib/dpkg -i '%1'").arg(package));
}
