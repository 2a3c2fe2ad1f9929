// What a newcomer sees first. The script ends at the first step that fails, and compares what the
// device has downloaded with what was uploaded.
#include "runtime/host/files.h"
#include "support/locations.h"
#include "support/wait_for.h"

#include <QProcess>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <unistd.h>

namespace {

// Starts the system, checks what it prints, sees a second start refused and ends it. The folder
// stays usable for another run.
void runTheStory(const QTemporaryDir& build)
{
    QProcess system;
    system.setProcessChannelMode(QProcess::MergedChannels);
    system.setStandardOutputFile(build.filePath("output"));
    // Users other than root need -r, which makes them root in a user namespace, to get a network
    // of their own. Its loopback device is down at first. Through exec the script takes the
    // shell's place, so that terminate() reaches the script itself.
    system.start("unshare",
                 {geteuid() == 0 ? "-n" : "-rn", "sh", "-c", "ip link set lo up && exec \"$@\"",
                  "-", sourcePath("tools/run-system"), build.path()});
    const auto output = [&] { return readFileContents(build.filePath("output")); };
    const auto hasSettled = [&] {
        // A script that has failed counts as settled too, so its failure shows without the wait of
        // four minutes.
        return output().contains("the system runs") || system.state() == QProcess::NotRunning;
    };
    EXPECT_TRUE(waitFor(hasSettled, 240'000));
    for (const char* text : {"fileset 1000 \"Hello\", revision 1000, version 1", ": Success",
                             "smart group 1", "\"status\": 4\n", "cn=alice", "the system runs"})
        EXPECT_TRUE(output().contains(text)) << text;

    QProcess second;
    second.start(sourcePath("tools/run-system"), {build.path()});
    EXPECT_TRUE(second.waitForFinished() && second.exitCode() == 1);
    EXPECT_TRUE(second.readAllStandardError().startsWith("The system runs already"));

    // Read while the system runs, since the path is needed again after its end to see that the
    // folder has gone.
    const QByteArray databaseFolder =
        readFileContents(build.filePath("sandbox/postgres/postgres.folder")).trimmed();
    EXPECT_TRUE(QFile::exists(databaseFolder));
    system.terminate();
    EXPECT_TRUE(system.waitForFinished(60'000) && system.exitCode() == 0);
    EXPECT_FALSE(QFile::exists(databaseFolder)) << "PostgreSQL still runs";
    if (testing::Test::HasFailure())
        fputs(output().constData(), stderr);
}

} // namespace

TEST(RunSystem, TakesAFilesetToADeviceAndItsReportToTheConsole)
{
    const QTemporaryDir build;
    // Just the programs come from the real build folder; what the system writes goes to the
    // temporary one.
    ASSERT_TRUE(QFile::link(buildPath("bin"), build.filePath("bin")));
    runTheStory(build);
    runTheStory(build); // over what the first has left
}
