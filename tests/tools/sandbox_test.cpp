// What happens where no sandbox is allowed, as in most containers. They withhold a right, and so do
// these tests.
#include "runtime/host/files.h"
#include "runtime/process/process_executor.h"
#include "support/own_folders.h"

#include <QDir>

namespace {

// Runs a command without one right. Taken from the bounding set, as in --bounding-set=-sys_admin,
// it can't be regained by programs started later, even as root. Success and silence have to go
// together: an error without a message fails here, and so does a message without an error.
QByteArray errorWithout(const char* right, const QStringList& command)
{
    const ProcessOutcome outcome =
        runProcess({"setpriv", QStringList(QString("--bounding-set=-") + right) + command});
    EXPECT_EQ(outcome.succeeded(), outcome.errorOutput.isEmpty());
    return outcome.errorOutput;
}

} // namespace

TEST(Sandbox, IsReplacedByLinksThatSpareAnInstallation)
{
    if (!inOwnFolders())
        return;
    const QTemporaryDir folder;
    const auto links = [&](const char* command) {
        return errorWithout("sys_admin",
                            {sourcePath("tools/folder-links"), command, folder.path()});
    };
    // Both commands name the first path that is in the way. Each round then unmounts and removes
    // that path, so the next round meets the following one, and after the third nothing is left to
    // complain about.
    for (const char* fixed : {"/private", "/usr/local/zephtor", "/usr/local/bin/ztcontrol"}) {
        EXPECT_TRUE(links("check").startsWith(fixed));
        EXPECT_TRUE(links("make").startsWith(fixed));
        EXPECT_EQ(QProcess::execute("sh", {"-c", "umount -q $0; rm -d $0", fixed}), 0);
    }
    EXPECT_EQ(links("check"), "");
    // "check" must not create anything.
    EXPECT_FALSE(QFile::exists("/private"));

    for (int i = 0; i < 2; ++i) // the second over what a crash has left
        EXPECT_EQ(links("make"), "");
    // The command writes to /private, and the file has to turn up in the folder behind the link.
    EXPECT_EQ(errorWithout("sys_admin", {sourcePath("tools/sandbox"), folder.path(), "sh", "-c",
                                         "echo log >/private/log"}),
              "");
    EXPECT_EQ(readFileContents(folder.filePath("private/log")), "log\n");
    EXPECT_EQ(links("remove"), "");
    // isSymLink() also notices a link whose target is gone, which QFile::exists() would miss.
    EXPECT_FALSE(QFileInfo("/private").isSymLink() || QFileInfo("/usr/local/zephtor").isSymLink());
}

TEST(Sandbox, SaysThatItsNetworkIsNotAllowed)
{
    if (!inOwnFolders())
        return;
    const QTemporaryDir folder;
    const QString sandbox = sourcePath("tools/sandbox");
    EXPECT_TRUE(errorWithout("net_admin", {sandbox, "-n", folder.path(), "true"})
                    .contains("start the container with --privileged"));
    // --check has to report the missing right as well, without a command to run.
    EXPECT_NE(errorWithout("net_admin", {sandbox, "-n", "--check"}), "");
}
