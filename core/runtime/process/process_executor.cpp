/*
 * Runs programs in process groups of their own and turns what became of them into a
 * ProcessOutcome. The free functions go to the override if one is set, else to a single standard
 * executor. The short forms are built on run, so a replacement has to implement only that. Each
 * run has its own QProcess and blocks its thread through start, input, waiting and, after a
 * time-out, the end of the group.
 */
#include "runtime/process/process_executor.h"

#include <QProcess>

#include <atomic>
#include <csignal>
#include <unistd.h>

namespace {

constexpr int kStartMs = 30000;
constexpr int kAfterKillMs = 5000;

std::atomic<ZT::ProcessExecutorInterface*> executorOverride{nullptr};

ZT::ProcessExecutorInterface& currentExecutor()
{
    static ZT::ProcessExecutor standard;
    // Loaded once, so that the test and the use see the same pointer even if another thread clears
    // it in between.
    ZT::ProcessExecutorInterface* const replacement = executorOverride;
    return replacement ? *replacement : standard;
}

} // namespace

void startInOwnGroup(QProcess& process, const QString& program, const QStringList& arguments)
{
    // Runs in the child between fork and exec, where only async-signal-safe calls are allowed. The
    // child's process id becomes its group's id, which is what lets endProcessGroup signal -pid.
    process.setChildProcessModifier([] { setpgid(0, 0); });
    process.start(program, arguments);
}

bool endProcessGroup(QProcess& process, int politeStopMs)
{
    if (process.state() == QProcess::Starting) // it may not have its group yet
        process.waitForStarted(kStartMs);
    const auto group = pid_t(process.processId());
    // Without a running child the id is 0, and kill with 0 would hit the group of this process.
    if (group <= 0)
        return false;
    const bool gaveWay =
        politeStopMs > 0 && kill(-group, SIGTERM) == 0 && process.waitForFinished(politeStopMs);
    // Sent even when the child gave way, as programs it started may have ignored SIGTERM and live
    // on in the group.
    kill(-group, SIGKILL);
    if (!gaveWay)
        process.waitForFinished(kAfterKillMs);
    return !gaveWay;
}

ProcessOutcome ZT::ProcessExecutor::run(const ProcessCall& call)
{
    QProcess process;
    if (call.environment)
        process.setProcessEnvironment(*call.environment);
    // Must precede the start. A program that reads its input then meets the end at once instead of
    // waiting on an open pipe.
    if (call.input.isEmpty())
        process.setStandardInputFile(QProcess::nullDevice());
    startInOwnGroup(process, call.program, call.arguments);
    if (!process.waitForStarted(kStartMs))
        return {.errorText = process.errorString()};
    if (!call.input.isEmpty()) {
        process.write(call.input);
        // The channel closes once the input has been written; a program that reads to the end
        // would otherwise wait until the time-out.
        process.closeWriteChannel();
    }

    using End = ProcessOutcome::End;
    ProcessOutcome outcome;
    if (process.waitForFinished(call.timeoutMs))
        outcome.end = process.exitStatus() == QProcess::NormalExit ? End::Exited : End::Crashed;
    else
        outcome.end = End::TimedOut;
    // Read before the group is killed, since the kill would replace the time-out's text by that of
    // a crash.
    if (outcome.end != End::Exited)
        outcome.errorText = process.errorString();
    if (outcome.end == End::TimedOut)
        outcome.wasKilled = endProcessGroup(process, call.politeStopMs);
    // After a crash Qt's exit code is the signal's number: a killed program gives signal 9 and
    // exit code -1. One that answers SIGTERM by exiting with 0 gets exit code 0, but its end stays
    // TimedOut, so it hasn't succeeded. If it still runs, both keep their defaults.
    if (process.state() == QProcess::NotRunning)
        (process.exitStatus() == QProcess::NormalExit ? outcome.exitCode : outcome.signal) =
            process.exitCode();
    outcome.output = process.readAllStandardOutput();
    outcome.errorOutput = process.readAllStandardError();
    return outcome;
}

bool ZT::ProcessExecutorInterface::execute(const QString& program, const QStringList& arguments,
                                           int timeoutMs, QByteArray& output, int* exitCode)
{
    return executeWithInput(program, arguments, timeoutMs, {}, output, exitCode);
}

bool ZT::ProcessExecutorInterface::executeWithInput(const QString& program,
                                                    const QStringList& arguments, int timeoutMs,
                                                    const QByteArray& input, QByteArray& output,
                                                    int* exitCode)
{
    // The error output, the signal and the error text are dropped here. A crash returns true with
    // exit code -1.
    const ProcessOutcome outcome = run({program, arguments, timeoutMs, input});
    output = outcome.output;
    if (exitCode)
        *exitCode = outcome.exitCode;
    return outcome.end == ProcessOutcome::End::Exited ||
           outcome.end == ProcessOutcome::End::Crashed;
}

ProcessOutcome runProcess(const ProcessCall& call)
{
    return currentExecutor().run(call);
}

bool runProcess(const QString& program, const QStringList& arguments, int timeoutMs,
                QByteArray& output, int* exitCode)
{
    return currentExecutor().execute(program, arguments, timeoutMs, output, exitCode);
}

bool runProcessWithInput(const QString& program, const QStringList& arguments, int timeoutMs,
                         const QByteArray& input, QByteArray& output, int* exitCode)
{
    return currentExecutor().executeWithInput(program, arguments, timeoutMs, input, output,
                                              exitCode);
}

void setProcessExecutorOverride(ZT::ProcessExecutorInterface* executor)
{
    executorOverride = executor;
}

void clearProcessExecutorOverride()
{
    executorOverride = nullptr;
}
