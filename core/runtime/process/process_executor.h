// The one way in which the core runs an external program and collects what it prints.
//
//     QByteArray output;
//     int exitCode = 0;
//     if (!runProcess("/usr/bin/lsb_release", {"-ds"}, 30000, output, &exitCode) || exitCode != 0)
//     ...
//
// Every operation returns whether the program started and ended within the time-out, which isn't
// yet success: the exit code tells that, and is -1 for a program that was killed or never ran. One
// that is still running is killed; its output so far is returned. Standard error is dropped. The
// calling thread waits, up to twice the time-out.
#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>

namespace ZT {

class ProcessExecutorInterface {
public:
    virtual ~ProcessExecutorInterface() = default;

    // `exitCode` may be null.
    [[nodiscard]] virtual bool execute(const QString& program, const QStringList& arguments,
                                       int timeoutMs, QByteArray& output, int* exitCode) = 0;
    // The program reads `input` to its end.
    [[nodiscard]] virtual bool executeWithInput(const QString& program,
                                                const QStringList& arguments, int timeoutMs,
                                                const QByteArray& input, QByteArray& output,
                                                int* exitCode) = 0;
};

class ProcessExecutor : public ProcessExecutorInterface {
public:
    bool execute(const QString& program, const QStringList& arguments, int timeoutMs,
                 QByteArray& output, int* exitCode) override;
    bool executeWithInput(const QString& program, const QStringList& arguments, int timeoutMs,
                          const QByteArray& input, QByteArray& output, int* exitCode) override;
};

} // namespace ZT

[[nodiscard]] bool runProcess(const QString& program, const QStringList& arguments, int timeoutMs,
                              QByteArray& output, int* exitCode = nullptr);
[[nodiscard]] bool runProcessWithInput(const QString& program, const QStringList& arguments,
                                       int timeoutMs, const QByteArray& input, QByteArray& output,
                                       int* exitCode = nullptr);

// While an override is set, the two functions above hand every call to it and start nothing
// themselves. It stays the caller's and must outlive its use.
void setProcessExecutorOverride(ZT::ProcessExecutorInterface* executor);
void clearProcessExecutorOverride();
