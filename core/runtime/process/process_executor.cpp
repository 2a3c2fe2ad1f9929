#include "runtime/process/process_executor.h"

#include <QProcess>

#include <atomic>

namespace {

std::atomic<ZT::ProcessExecutorInterface*> executorOverride{nullptr};

ZT::ProcessExecutorInterface& currentExecutor()
{
    static ZT::ProcessExecutor standard;
    ZT::ProcessExecutorInterface* const replacement = executorOverride;
    return replacement ? *replacement : standard;
}

// The destructor of the process kills what is still running.
bool waitForResult(QProcess& process, int timeoutMs, QByteArray& output, int* exitCode)
{
    const bool finished = process.waitForFinished(timeoutMs);
    output = process.readAllStandardOutput();
    if (exitCode) {
        const bool exited = finished && process.exitStatus() == QProcess::NormalExit;
        *exitCode = exited ? process.exitCode() : -1;
    }
    return finished;
}

} // namespace

bool ZT::ProcessExecutor::execute(const QString& program, const QStringList& arguments,
                                  int timeoutMs, QByteArray& output, int* exitCode)
{
    QProcess process;
    process.setStandardErrorFile(QProcess::nullDevice());
    process.start(program, arguments, QIODevice::ReadOnly);
    return waitForResult(process, timeoutMs, output, exitCode);
}

bool ZT::ProcessExecutor::executeWithInput(const QString& program, const QStringList& arguments,
                                           int timeoutMs, const QByteArray& input,
                                           QByteArray& output, int* exitCode)
{
    QProcess process;
    process.setStandardErrorFile(QProcess::nullDevice());
    process.start(program, arguments, QIODevice::ReadWrite | QIODevice::Text);
    process.waitForStarted(timeoutMs);
    process.write(input);
    process.closeWriteChannel(); // without input too, or the program waits for some
    return waitForResult(process, timeoutMs, output, exitCode);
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
