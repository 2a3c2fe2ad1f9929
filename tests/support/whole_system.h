// All that the server processes stand on, at the places where they expect it: certificates, keys,
// PostgreSQL, the message bus and the companion's services; and the processes themselves.
//
//     TEST(Thing, WorksInTheWholeSystem)
//     {
//         if (!inOwnFolders(Network::Own))
//             return;
//         WholeSystem system;
//         ServerProcess server("-s");
//         ASSERT_TRUE(server.waitForLog("now listening"));
//         … clientServerPort() on 127.0.0.1 …
//     }
#pragma once

#include "support/companion.h"
#include "support/database.h"
#include "support/own_folders.h"
#include "support/wait_for.h"

#include <QProcess>

#include <csignal>
#include <memory>

// Runs tools/<tool>; throws std::runtime_error when it fails.
void runTool(const QString& tool, const QStringList& arguments);

class WholeSystem {
public:
    WholeSystem();
    ~WholeSystem();

    QString certificates() const;               // made by tools/test-ca
    void runTestCa(const QStringList& command); // such as {"issue", "device7"}

    TestDatabase database;
    std::unique_ptr<Companion> companion; // ports 20443 and 20445
    void startMessageBus();
    void stopMessageBus();

private:
    QProcess m_messageBus;
};

// `ztxserver` with one option, or another program, and its log.
class ServerProcess {
public:
    explicit ServerProcess(const QString& option);
    ServerProcess(const QString& program, const QStringList& arguments, const QString& logName);
    ~ServerProcess();

    QByteArray log() const; // of this process: an earlier one has written to the same file
    bool waitForLog(const QByteArray& text, int timeoutMs = 30000);
    void signal(int number)
    {
        if (const pid_t id = pid_t(m_process.processId())) // 0 would be the whole process group
            kill(id, number);
    }
    // The exit code, minus the signal that ended it, or -1000 when it goes on running.
    int waitForEnd(int timeoutMs = 30000);
    qint64 peakMemoryKiB() const; // the most that was resident so far

private:
    const QString m_log;
    const qint64 m_logStart;
    QProcess m_process;
};
