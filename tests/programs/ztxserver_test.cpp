/*
 * Starts the ztxserver program as a process of its own in a temporary Sandbox and judges it from
 * outside, by its log, its output, the files it creates, its HTTP answer and its exit code. Most
 * tests wait for a certain log line before they act, since a signal or a file that came earlier
 * would meet a program that is still starting. The environment, the umask and the current folder
 * are inherited by the child, so a test sets them before it starts the program. Tests of the
 * fixture have a database; the plain ones do without.
 */
#include "support/database.h"
#include "support/sandboxed_program.h"

#include <gtest/gtest.h>

#include <sys/stat.h>

namespace {

SandboxedProgram startAdmin(const Sandbox& sandbox)
{
    return SandboxedProgram(sandbox, "ztxserver", {"-a"});
}

// The log outlives its process: a second start in the same sandbox adds this line once more, so
// there it has to be counted and not just looked for.
const char* const kRunning = "ZT Admin Process: now listening";

class ZtxServer : public testing::Test {
protected:
    TestDatabase database; // the programs find it by themselves
};

} // namespace

TEST_F(ZtxServer, CreatesItsFoldersServesMetricsAndEndsInOrder)
{
    const Sandbox sandbox;
    // With a umask of 0 nothing is taken away from the modes that the program asks for, so the
    // check of permissions below sees its own choice and not the setting of whoever runs the
    // tests.
    const mode_t usual = umask(0);
    SandboxedProgram server = startAdmin(sandbox);
    umask(usual);
    ASSERT_TRUE(server.waitForLog(kRunning));
    for (const char* folder : {"zephtor/ztxserver/DB", "zephtor/ztxserver/Data Folder",
                               "private/tmp", "private/var/log/ZTAdmin Audit"})
        EXPECT_TRUE(QFile::exists(sandbox.path(folder))) << folder;
    EXPECT_TRUE(server.fetch("http://127.0.0.1:21102/metrics").contains("exposer_"));

    // Nobody but its owner may write what it creates.
    const auto forOthers = QFile::WriteGroup | QFile::WriteOther;
    // A mode of 0644 passes here, while 0664 fails by its WriteGroup bit.
    for (const char* created : {"private/var/log/ztxadmin.log", "private/var/log/ZTAdmin Audit",
                                "private/var/run/ztxserveradmin.pid", "zephtor/ztxserver/DB"})
        EXPECT_FALSE(QFile(sandbox.path(created)).permissions() & forOthers) << created;

    server.signal(SIGTERM);
    ASSERT_TRUE(server.waitForEnd());
    EXPECT_EQ(server.exitCode(), 0);
    // Comparing the end of the log also shows that nothing is logged after the footer.
    EXPECT_TRUE(server.log().endsWith("============= FOOTER =============\n\n"));
}

TEST_F(ZtxServer, TakesARelativeBasePathFromWhereItWasStarted)
{
    const Sandbox sandbox;
    const QString usual = QDir::currentPath();
    // The relative "tmp/base" has to be resolved against this folder. The test's own folder is put
    // back right after the start, as it belongs to the whole process.
    QDir::setCurrent(sandbox.path(""));
    SandboxedProgram server(sandbox, "ztxserver", {"-a", "--basepath", "tmp/base"});
    QDir::setCurrent(usual);
    ASSERT_TRUE(server.waitForLog(kRunning));
    EXPECT_TRUE(QFile::exists(sandbox.path("tmp/base/Data Folder")));
}

TEST_F(ZtxServer, TakesItsLogLevelFromTheLevelFile)
{
    const Sandbox sandbox;
    SandboxedProgram server = startAdmin(sandbox);
    ASSERT_TRUE(server.waitForLog(kRunning));
    // The file is written while the server runs, so the new level has to be noticed without a
    // restart or a signal. Closing the file makes sure that the text has left the buffer before
    // the wait begins.
    QFile level(sandbox.path("etc/server.lvl"));
    ASSERT_TRUE(level.open(QIODevice::WriteOnly));
    level.write("101\n");
    level.close();
    EXPECT_TRUE(server.waitForLog("changing log level threshold to: 101", 6000));
}

TEST_F(ZtxServer, RefusesASecondInstanceAndTakesOverADeadOnes)
{
    const Sandbox sandbox;
    {
        SandboxedProgram first = startAdmin(sandbox);
        ASSERT_TRUE(first.waitForLog(kRunning));
        SandboxedProgram second = startAdmin(sandbox);
        ASSERT_TRUE(second.waitForEnd());
        EXPECT_EQ(second.exitCode(), 10);
        // The second instance gives up only after 20 attempts to get the lock, and it must not
        // disturb the first one meanwhile.
        EXPECT_EQ(second.log().count("retries left"), 20);
        EXPECT_TRUE(second.log().contains("there was an error running this process - aborting"));
    } // killed: its lock file stays behind
    EXPECT_TRUE(QFile::exists(sandbox.path("private/var/run/ztxserveradmin.pid")));
    SandboxedProgram third = startAdmin(sandbox);
    // One line is from the first instance and one from the third. Waiting for a single one would
    // succeed at once, before the third has started up.
    EXPECT_TRUE(waitFor([&] { return third.log().count(kRunning) == 2; }));
    third.signal(SIGINT);
    ASSERT_TRUE(third.waitForEnd());
    EXPECT_EQ(third.exitCode(), 0);
}

TEST_F(ZtxServer, KillModeEndsOnlyTheHolderOfTheLock)
{
    const Sandbox sandbox;
    SandboxedProgram server = startAdmin(sandbox);
    ASSERT_TRUE(server.waitForLog(kRunning));
    // A second sandbox has a lock file of its own, so both servers can run at once. The killer
    // below shares its sandbox with the first server and must not pick its target by the program's
    // name.
    const Sandbox elsewhere;
    SandboxedProgram bystander = startAdmin(elsewhere);
    ASSERT_TRUE(bystander.waitForLog(kRunning));

    SandboxedProgram killer(sandbox, "ztxserver", {"-k"});
    ASSERT_TRUE(killer.waitForEnd());
    EXPECT_EQ(killer.exitCode(), 0);
    ASSERT_TRUE(server.waitForEnd());
    EXPECT_EQ(server.exitCode(), 0);
    EXPECT_FALSE(bystander.log().contains("shutting down"));
}

TEST_F(ZtxServer, LogsACrashAndDiesOfItsSignal)
{
    const Sandbox sandbox;
    SandboxedProgram server(sandbox, "ztxserver", {"-a"});
    ASSERT_TRUE(server.waitForLog(kRunning));
    server.signal(SIGSEGV);
    ASSERT_TRUE(server.waitForEnd());
    // A negative code stands for the signal that ended the process. Logging the crash and then
    // leaving with an ordinary exit code would not pass.
    EXPECT_EQ(server.exitCode(), -SIGSEGV);
    EXPECT_TRUE(
        server.log().contains("|FATAL|ADM|*** CRASHED WITH SIGNAL 11 (Segmentation fault) ***"));
    EXPECT_TRUE(server.log().contains("|FATAL|ADM|****[stack]**** "));
}

TEST(ZtxServerStart, EndsWithoutADatabase)
{
    // For libpq a host that begins with a slash is the folder of a socket, so no network is
    // involved in this failure.
    qputenv("PGHOST", "/nowhere");
    const Sandbox sandbox;
    SandboxedProgram server = startAdmin(sandbox);
    ASSERT_TRUE(server.waitForEnd());
    EXPECT_EQ(server.exitCode(), 10);
    EXPECT_TRUE(server.log().contains("Unable to open the admin database, aborting startup"));
}

TEST(ZtxServerOptions, AnswersItsInformationalOptions)
{
    struct {
        QStringList arguments;
        // Adds a base path below /dev/null, where no folder can exist. The version is still told
        // then, with exit code 0, but the help ends with 255.
        bool brokenInstallation;
        int exitCode;
        const char* output;
    } const cases[] = {
        {{"-V"}, false, 0, "ztxserver 17.0.0\n"},
        {{"-a", "-V"}, true, 0, "ztxserver 17.0.0\n"},
        {{"-VV"}, true, 0, "ztxserver 1700 ("},
        {{"-h"}, false, 0, "Usage: ztxserver [OPTION]\n    -v          log to console\n"},
        {{"-h"}, true, 255, "serious install error (basePath: /dev/null/nowhere)\r\n"},
        {{}, false, 10, ""},
        {{"-a", "--basepath"}, false, 255, "serious install error (basePath: )\r\n"},
        {{"-renewdbkey", "old.key"}, false, 1, "it doesn't know the argument old.key"},
        {{"-renewdbkey", "--oldkey", "FILE"}, false, 1, "it doesn't know the argument --oldkey"},
        {{"-oldKey", "FILE", "-renewdbkey"}, false, 1, "it doesn't know the argument -oldKey"},
        {{"-m", "-force"}, false, 1, "it doesn't know the argument -force"},
        {{"-restore", "7", "8", "-force"}, false, 1, "it doesn't know the argument 8"},
        {{"-v", "-p", "-af", "x"}, false, 0, ""},
        {{"-v", "-p", "-sf", "-1"}, false, 0, ""},
    };
    for (const auto& c : cases) {
        const Sandbox sandbox;
        SandboxedProgram program(sandbox, "ztxserver",
                                 c.brokenInstallation
                                     ? c.arguments + QStringList{"--basepath", "/dev/null/nowhere"}
                                     : c.arguments);
        ASSERT_TRUE(program.waitForEnd());
        EXPECT_EQ(program.exitCode(), c.exitCode) << c.arguments.join(' ').toStdString();
        EXPECT_TRUE(program.output().contains(c.output)) << c.output;
    }
}

TEST(ZtxServerStart, HasNotFailedWhenItWasAskedToEnd)
{
    qputenv("PGHOST", "/nowhere");
    // The first pair is spelled out so that the type of the list can be deduced; the second one
    // follows it.
    for (const auto& [mode, log] : {std::pair{"-a", "ztxadmin.log"}, {"-s", "ztxserver.log"}}) {
        SCOPED_TRACE(mode);
        const Sandbox sandbox;
        SandboxedProgram server(sandbox, "ztxserver", {mode}, log);
        // From here on the server would end with 10 by itself, as in EndsWithoutADatabase. The
        // signal has to arrive while it still tries, and turns the result into 0.
        ASSERT_TRUE(server.waitForLog("cannot open database connection"));
        server.signal(SIGTERM);
        ASSERT_TRUE(server.waitForEnd());
        EXPECT_EQ(server.exitCode(), 0);
    }
}
