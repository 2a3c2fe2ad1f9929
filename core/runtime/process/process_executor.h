// The one way in which the core runs an external program and collects what it prints.
//
//     const ProcessOutcome outcome =
//         runProcess({.program = "/usr/bin/lsb_release", .arguments = {"-ds"}, .timeoutMs =
//         30000});
//     if (!outcome.succeeded())
//         ...
//
// The calling thread waits. The program runs in a process group of its own, and when its time is up
// the whole group is ended; its output so far is returned.
#pragma once

#include <QByteArray>
#include <QProcess>
#include <QString>
#include <QStringList>

#include <optional>

struct ProcessCall {
    QString program;
    QStringList arguments = {};
    int timeoutMs = 30000;
    QByteArray input = {};                               // without any, the null device
    std::optional<QProcessEnvironment> environment = {}; // else that of this process
    int politeStopMs = 0; // after the time-out: from SIGTERM to SIGKILL; 0 kills at once
};

struct ProcessOutcome {
    enum class End { Exited, Crashed, TimedOut, NotStarted };

    End end = End::NotStarted;
    int exitCode = -1;      // -1 unless the program exited by itself, also when it was asked to
    int signal = 0;         // that has ended it; still 0 when even the kill has not
    bool wasKilled = false; // it timed out, and no polite stop ended it
    QByteArray output = {};
    QByteArray errorOutput = {};
    QString errorText = {}; // why it didn't exit in time, for a log line

    bool succeeded() const { return end == End::Exited && exitCode == 0; }
};

namespace ZT {

class ProcessExecutorInterface {
public:
    virtual ~ProcessExecutorInterface() = default;

    [[nodiscard]] virtual ProcessOutcome run(const ProcessCall& call) = 0;

    // Short forms of `run`. They return whether the program started and ended within the time-out,
    // which isn't yet success: the exit code, which may be null, tells that.
    [[nodiscard]] bool execute(const QString& program, const QStringList& arguments, int timeoutMs,
                               QByteArray& output, int* exitCode);
    [[nodiscard]] bool executeWithInput(const QString& program, const QStringList& arguments,
                                        int timeoutMs, const QByteArray& input, QByteArray& output,
                                        int* exitCode);
};

class ProcessExecutor : public ProcessExecutorInterface {
public:
    ProcessOutcome run(const ProcessCall& call) override;
};

} // namespace ZT

[[nodiscard]] ProcessOutcome runProcess(const ProcessCall& call);
[[nodiscard]] bool runProcess(const QString& program, const QStringList& arguments, int timeoutMs,
                              QByteArray& output, int* exitCode = nullptr);
[[nodiscard]] bool runProcessWithInput(const QString& program, const QStringList& arguments,
                                       int timeoutMs, const QByteArray& input, QByteArray& output,
                                       int* exitCode = nullptr);

// While an override is set, the functions above hand every call to it and start nothing
// themselves. It stays the caller's and must outlive its use.
void setProcessExecutorOverride(ZT::ProcessExecutorInterface* executor);
void clearProcessExecutorOverride();

// For those who follow a child by its signals instead of waiting for it.
void startInOwnGroup(QProcess& process, const QString& program, const QStringList& arguments);
// Ends such a child and all that it has started, and waits for that. True when it took the kill.
bool endProcessGroup(QProcess& process, int politeStopMs);
