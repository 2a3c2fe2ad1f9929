/*
 * Brings up what the servers need in a fixed order: certificates first, because the companion and
 * the message bus are given their folder, then the key file and the log level, then the two
 * services. A tool, a file or a message bus that fails ends the setup with std::runtime_error.
 * Server processes are separate objects, to be made once a WholeSystem stands. Their output is
 * followed through the log file, from the size that it had before the start.
 */
#include "support/whole_system.h"

#include "runtime/host/files.h"
#include "runtime/paths.h"
#include "support/locations.h"

#include <QDir>
#include <QRandomGenerator>
#include <QTcpSocket>

#include <stdexcept>

namespace {

void write(const QString& path, const QByteArray& content)
{
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    if (!file.open(QIODevice::WriteOnly) || file.write(content) != content.size())
        throw std::runtime_error(("cannot write " + path).toStdString());
}

QByteArray randomBytes(int size)
{
    QByteArray bytes(size, 0);
    for (char& byte : bytes)
        byte = char(QRandomGenerator::system()->generate());
    return bytes;
}

} // namespace

void runTool(const QString& tool, const QStringList& arguments)
{
    QProcess process;
    process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    process.start(sourcePath("tools/" + tool), arguments);
    // waitForFinished() is also false for a tool that couldn't be started, so the exit code is
    // read only of one that has ended.
    if (!process.waitForFinished(60000) || process.exitCode() != 0)
        throw std::runtime_error(("tools/" + tool + " failed").toStdString());
}

WholeSystem::WholeSystem()
{
    runTool("test-ca", {certificates()});
    write(symmetricKeyFilePath(), randomBytes(32) + "\n__sep__\n" + randomBytes(16));
    write("/usr/local/etc/server.lvl", "99"); // programs start with DEBUG lines in their log
    companion = std::make_unique<Companion>(certificates(), QList<quint16>{20443, 20445});
    startMessageBus();
}

WholeSystem::~WholeSystem()
{
    stopMessageBus();
}

QString WholeSystem::certificates() const
{
    return certificatesPath();
}

void WholeSystem::runTestCa(const QStringList& command)
{
    runTool("test-ca", QStringList{certificates()} + command);
}

void WholeSystem::startMessageBus()
{
    m_messageBus.start(sourcePath("tools/nats"),
                       {installRootPath() + "/nats", certificates(), "20022"});
    // A connection shows that the port is served, which a started process alone doesn't. Each try
    // takes a new socket and at most 100 ms.
    const bool answers = waitFor([] {
        QTcpSocket socket;
        socket.connectToHost(QHostAddress::LocalHost, 20022);
        return socket.waitForConnected(100);
    });
    if (!answers)
        throw std::runtime_error("the message bus does not start");
}

void WholeSystem::stopMessageBus()
{
    m_messageBus.terminate();
    // Without this wait, startMessageBus() could find the same QProcess still running and would
    // not start it again.
    m_messageBus.waitForFinished();
}

ServerProcess::ServerProcess(const QString& option)
    : ServerProcess("ztxserver", {option}, option == "-a" ? "ztxadmin.log" : "ztxserver.log")
{}

// m_logStart is computed from m_log, so m_log has to stay declared before it. A log that doesn't
// exist yet has size 0; one with 500 bytes makes log() begin at byte 500.
ServerProcess::ServerProcess(const QString& program, const QStringList& arguments,
                             const QString& logName)
    : m_log(logFolderPath() + "/" + logName), m_logStart(QFileInfo(m_log).size())
{
    m_process.setProcessChannelMode(QProcess::ForwardedChannels);
    m_process.start(buildPath("bin/" + program), arguments);
    m_process.waitForStarted();
}

ServerProcess::~ServerProcess()
{
    // Kills at once, so a server that hangs can't hold up the test. Who wants an orderly end calls
    // signal() and waitForEnd() before. The log is printed after the end, when nothing more is
    // added to it.
    m_process.kill();
    m_process.waitForFinished();
    if (testing::Test::HasFailure())
        fprintf(stderr, "%s", log().constData());
}

QByteArray ServerProcess::log() const
{
    // A file that isn't there yet reads as empty, so waitForLog() can begin before the server has
    // written anything.
    QFile file(m_log);
    return file.open(QIODevice::ReadOnly) && file.seek(m_logStart) ? file.readAll() : QByteArray();
}

bool ServerProcess::waitForLog(const QByteArray& text, int timeoutMs)
{
    return waitFor([&] { return log().contains(text); }, timeoutMs);
}

int ServerProcess::waitForEnd(int timeoutMs)
{
    // The state is asked first because waitForFinished() returns false for a process that has
    // already ended.
    if (m_process.state() != QProcess::NotRunning && !m_process.waitForFinished(timeoutMs))
        return -1000;
    // After a crash QProcess gives the signal's number as exit code: SIGKILL becomes -9.
    return m_process.exitStatus() == QProcess::NormalExit ? m_process.exitCode()
                                                          : -m_process.exitCode();
}

qint64 ServerProcess::peakMemoryKiB() const
{
    const QByteArrayList status =
        readFileContents(QString("/proc/%1/status").arg(m_process.processId()))
            .simplified()
            .split(' ');
    // simplified() has turned tabs and line ends into single spaces, so the number is the word
    // after its label: "VmHWM: 5120 kB" gives 5120.
    const qsizetype label = status.indexOf("VmHWM:");
    if (label < 0)
        throw std::runtime_error("the server process is gone");
    return status[label + 1].toLongLong();
}
