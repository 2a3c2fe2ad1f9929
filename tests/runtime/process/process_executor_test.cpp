/*
 * Runs real shell scripts and checks what the caller learns about them: output, exit code, and
 * whether they ended by themselves, crashed, timed out or never started. Further tests check that
 * a timeout leaves no process behind, that large input and output can pass at the same time, and
 * that an override takes the place of real processes. The time limits are generous where a script
 * should finish, and short where it should not.
 */
#include "runtime/process/process_executor.h"

#include "support/wait_for.h"

#include <QElapsedTimer>
#include <QFile>

#include <gtest/gtest.h>

#include <csignal>

namespace {

constexpr int kPatience = 20000;

struct Outcome {
    bool finished = false;
    QByteArray output;
    int exitCode = 0;
};

Outcome shell(const char* script, int timeoutMs = kPatience)
{
    Outcome outcome;
    outcome.finished =
        runProcess("/bin/sh", {"-c", script}, timeoutMs, outcome.output, &outcome.exitCode);
    return outcome;
}

TEST(ProcessExecutor, TellsSuccessFromFailure)
{
    // What goes to the error output must not appear in the output.
    const Outcome good = shell("echo fine; echo hidden >&2");
    EXPECT_TRUE(good.finished);
    EXPECT_EQ(good.output, "fine\n");
    EXPECT_EQ(good.exitCode, 0);

    const Outcome bad = shell("echo partly; exit 3");
    EXPECT_TRUE(bad.finished);
    EXPECT_EQ(bad.output, "partly\n");
    EXPECT_EQ(bad.exitCode, 3);

    // Death by a signal gives no exit code and is reported as -1. Outcome starts with 0, so the -1
    // has to come from the call.
    EXPECT_EQ(shell("kill -9 $$").exitCode, -1);

    Outcome missing;
    EXPECT_FALSE(runProcess("/no/such/program", {}, kPatience, missing.output, &missing.exitCode));
    EXPECT_EQ(missing.exitCode, -1);
}

TEST(ProcessExecutor, EndsWhatNeverEnds)
{
    QElapsedTimer timer;
    timer.start();
    // exec puts sleep in the place of the shell, so the number printed before is that of the
    // process that has to be ended.
    const Outcome outcome = shell("echo $$; exec sleep 600", 300);
    EXPECT_FALSE(outcome.finished);
    EXPECT_EQ(outcome.exitCode, -1);
    EXPECT_LT(timer.elapsed(), kPatience);
    const int process = outcome.output.trimmed().toInt();
    ASSERT_GT(process, 0);
    // Signal 0 sends nothing and just tests whether the process exists. A dead child that nobody
    // has reaped still exists, so this also proves that it was reaped.
    EXPECT_EQ(kill(process, 0), -1) << "still running";
}

TEST(ProcessExecutor, TellsHowAProgramEnded)
{
    using End = ProcessOutcome::End;
    // In the first row cat can end only if its input is closed. The third script catches the
    // polite signal and exits with 7 before it would be killed; its sleep runs in the background
    // because a shell runs a trap only after a foreground command, while wait is interrupted. The
    // fourth ignores the signal and is killed 100 ms later. Their limit of 2 seconds leaves time
    // to set the trap first.
    const struct {
        const char* script;
        int timeoutMs;
        int politeStopMs;
        End end;
        int exitCode;
        bool wasKilled;
    } cases[] = {
        {"cat; echo $WORD >&2; exit 3", kPatience, 0, End::Exited, 3, false},
        {"echo $WORD >&2; kill -9 $$", kPatience, 0, End::Crashed, -1, false},
        {"trap 'exit 7' TERM; echo $WORD >&2; sleep 600 & wait", 2000, kPatience, End::TimedOut, 7,
         false},
        {"trap '' TERM; echo $WORD >&2; sleep 600", 2000, 100, End::TimedOut, -1, true},
    };
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    // The scripts print this word to the error output, so one comparison covers both the
    // environment and the captured errors.
    environment.insert("WORD", "complaint");
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.script);
        const ProcessOutcome outcome = runProcess({"/bin/sh",
                                                   {"-c", expected.script},
                                                   expected.timeoutMs,
                                                   {},
                                                   environment,
                                                   expected.politeStopMs});
        EXPECT_EQ(outcome.end, expected.end);
        EXPECT_EQ(outcome.exitCode, expected.exitCode);
        EXPECT_EQ(outcome.wasKilled, expected.wasKilled);
        EXPECT_EQ(outcome.errorOutput, "complaint\n");
    }
    EXPECT_EQ(runProcess({"/no/such/program"}).end, End::NotStarted);
}

TEST(ProcessExecutor, LeavesNoGrandchildBehind)
{
    // The shell prints the number of its background child and waits until the timeout ends it. The
    // output written before that must still be returned.
    const QByteArray grandchild = shell("sleep 600 & echo $!; wait", 2000).output.trimmed();
    ASSERT_FALSE(grandchild.isEmpty());
    // One that is dead has no program any more, also while nobody has reaped it.
    EXPECT_TRUE(waitFor([&] { return !QFile::exists("/proc/" + grandchild + "/exe"); }));
}

TEST(ProcessExecutor, GivesInputAndItsEnd)
{
    // More than a pipe holds, both ways.
    const QByteArray input(1 << 20, 'x');
    // With no bytes at all cat still has to see the end of its input. The large input is 1 MiB:
    // cat stops reading once its own output pipe is full, so a caller that wrote everything before
    // reading would block for good.
    for (const QByteArray& bytes : {QByteArray(), QByteArray("line\n"), input}) {
        QByteArray output;
        int exitCode = -1;
        EXPECT_TRUE(runProcessWithInput("/bin/cat", {}, kPatience, bytes, output, &exitCode));
        EXPECT_EQ(output, bytes);
        EXPECT_EQ(exitCode, 0);
    }
}

TEST(ProcessExecutor, OverrideTakesEveryCall)
{
    struct : ZT::ProcessExecutorInterface {
        ProcessOutcome run(const ProcessCall&) override { return {.output = "replaced"}; }
    } replacement;
    // The override is a plain pointer to a local object, so it has to be cleared before this test
    // returns.
    setProcessExecutorOverride(&replacement);
    EXPECT_EQ(shell("echo real").output, "replaced");
    clearProcessExecutorOverride();
    EXPECT_EQ(shell("echo real").output, "real\n");
}

} // namespace
