#include "runtime/process/process_executor.h"

#include <QElapsedTimer>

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
    const Outcome good = shell("echo fine; echo hidden >&2");
    EXPECT_TRUE(good.finished);
    EXPECT_EQ(good.output, "fine\n");
    EXPECT_EQ(good.exitCode, 0);

    const Outcome bad = shell("echo partly; exit 3");
    EXPECT_TRUE(bad.finished);
    EXPECT_EQ(bad.output, "partly\n");
    EXPECT_EQ(bad.exitCode, 3);

    EXPECT_EQ(shell("kill -9 $$").exitCode, -1);

    Outcome missing;
    EXPECT_FALSE(runProcess("/no/such/program", {}, kPatience, missing.output, &missing.exitCode));
    EXPECT_EQ(missing.exitCode, -1);
}

TEST(ProcessExecutor, EndsWhatNeverEnds)
{
    QElapsedTimer timer;
    timer.start();
    const Outcome outcome = shell("echo $$; exec sleep 600", 300);
    EXPECT_FALSE(outcome.finished);
    EXPECT_EQ(outcome.exitCode, -1);
    EXPECT_LT(timer.elapsed(), kPatience);
    const int process = outcome.output.trimmed().toInt();
    ASSERT_GT(process, 0);
    EXPECT_EQ(kill(process, 0), -1) << "still running";
}

TEST(ProcessExecutor, GivesInputAndItsEnd)
{
    // More than a pipe holds, both ways.
    const QByteArray input(1 << 20, 'x');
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
        bool execute(const QString&, const QStringList&, int, QByteArray& output, int*) override
        {
            output = "replaced";
            return true;
        }
        bool executeWithInput(const QString&, const QStringList&, int, const QByteArray&,
                              QByteArray&, int*) override
        {
            return false;
        }
    } replacement;
    setProcessExecutorOverride(&replacement);
    EXPECT_EQ(shell("echo real").output, "replaced");
    clearProcessExecutorOverride();
    EXPECT_EQ(shell("echo real").output, "real\n");
}

} // namespace
