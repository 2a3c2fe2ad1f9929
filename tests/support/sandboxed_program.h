// One program of the system, running with fixed folders and a network of its own.
//
//     Sandbox sandbox;
//     SandboxedProgram server(sandbox, "ztxserver", {"-a"});
//     ASSERT_TRUE(server.waitForLog("running ADMIN ONLY"));
#pragma once

#include "support/locations.h"
#include "support/wait_for.h"

#include <QDir>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <csignal>

// The folders; several programs may share them. Programs start with DEBUG lines in their log.
class Sandbox {
public:
    Sandbox()
    {
        QDir().mkpath(path("etc"));
        QFile level(path("etc/server.lvl"));
        level.open(QIODevice::WriteOnly);
        level.write("99");
    }

    QString path(const QString& name) const { return m_folder.filePath(name); }
    QString logFile(const QString& name) const { return path("private/var/log/" + name); }

    QByteArray read(const QString& file) const
    {
        QFile opened(file);
        return opened.open(QIODevice::ReadOnly) ? opened.readAll() : QByteArray();
    }

private:
    QTemporaryDir m_folder;
};

class SandboxedProgram {
public:
    SandboxedProgram(const Sandbox& sandbox, const QString& program, const QStringList& arguments,
                     const QString& logName = "ztxadmin.log")
        : m_sandbox(sandbox), m_log(sandbox.logFile(logName))
    {
        m_process.setProcessChannelMode(QProcess::MergedChannels);
        m_process.start(sourcePath("tools/sandbox"),
                        QStringList{"-n", sandbox.path(""), buildPath("bin/" + program)} +
                            arguments);
        m_process.waitForStarted();
    }

    ~SandboxedProgram()
    {
        m_process.kill();
        m_process.waitForFinished();
    }

    QByteArray log() const { return m_sandbox.read(m_log); }
    bool waitForLog(const QByteArray& text, int timeoutMs = 20000)
    {
        return waitFor([&] { return log().contains(text); }, timeoutMs);
    }

    void signal(int number)
    {
        if (const pid_t id = pid_t(m_process.processId())) // 0 would be the whole process group
            kill(id, number);
    }
    bool waitForEnd(int timeoutMs = 30000) { return m_process.waitForFinished(timeoutMs); }
    // The exit code, or minus the signal that ended it.
    int exitCode() const
    {
        return m_process.exitStatus() == QProcess::NormalExit ? m_process.exitCode()
                                                              : -m_process.exitCode();
    }
    QByteArray output() { return m_process.readAll(); }

    // What a URL on the program's own loopback answers.
    QByteArray fetch(const QString& url) const
    {
        QProcess curl;
        curl.start("nsenter", {"--target", QString::number(m_process.processId()), "--net", "curl",
                               "-s", "--max-time", "5", url});
        curl.waitForFinished();
        return curl.readAll();
    }

private:
    const Sandbox& m_sandbox;
    const QString m_log;
    QProcess m_process;
};
