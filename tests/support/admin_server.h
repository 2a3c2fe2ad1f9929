// A running admin server process with all that it needs, and administrators who log on to it. To be
// made where a test has the folders and the network to itself, see whole_system.h.
#pragma once

#include "adminserver/result_codes.h"
#include "runtime/paths.h"
#include "support/whole_system.h"
#include "ztconsole/console_client.h"

#include <QDir>

#include <gtest/gtest.h>

// The result that an answer carries. A missing answer fails the test, and gives no known result.
inline int resultOf(const std::optional<ConsoleAnswer>& answer)
{
    EXPECT_TRUE(answer) << "the server did not answer";
    return answer ? answer->result() : std::numeric_limits<int>::min();
}

class AdminServer {
public:
    AdminServer()
    {
        // The auth service knows the sessions that the test opens, and no others.
        system.companion->change("POST auth/api/v1/check_session",
                                 {{"file", "sessions/$session_key_hash.json"}});
        EXPECT_TRUE(process.waitForLog("All previous sessions successfully terminated"));
    }

    // Each returns the session's key. The message bus is told of those that are announced.
    QString openSession(const QString& user, const QString& permissions = {},
                        const QStringList& options = {})
    {
        return openSessionWithAllKeys(user, QStringList{"--permissions", permissions} + options);
    }
    // Options such as {"--user-ids", "2"}: see tools/admin-session.
    QString openSessionWithAllKeys(const QString& user, const QStringList& options = {})
    {
        session("open", user, QStringList{user} + options);
        QFile key(keyFile(user));
        return key.open(QIODevice::ReadOnly) ? QString::fromLatin1(key.readAll()) : QString();
    }
    QString announceSession(const QString& user) { return openSession(user, {}, m_bus); }
    void endSession(const QString& user) { session("end", user, m_bus); }
    void forgetSession(const QString& user) { session("end", user, {}); } // tells nobody

    std::unique_ptr<ConsoleClient> connect(const QString& key = {}) const
    {
        auto console = std::make_unique<ConsoleClient>(key);
        EXPECT_TRUE(console->connectTo(
            "localhost", 20016,
            QSslCertificate::fromPath(system.certificates() + "/ca_for_clients.crt")))
            << console->socket().errorString().toStdString();
        return console;
    }
    std::unique_ptr<ConsoleClient> logOn(const QString& key) const
    {
        auto console = connect(key);
        EXPECT_EQ(resultOf(console->ask(gpb_server::ZTS_ADMIN_REQUEST_LOGON)),
                  admin_result::kLoggedOn);
        return console;
    }

    QByteArray auditTrail() const
    {
        QByteArray text;
        const QDir folder(logFolderPath() + "/ZTAdmin Audit");
        for (const QString& name : folder.entryList(QDir::Files)) {
            QFile file(folder.filePath(name));
            file.open(QIODevice::ReadOnly);
            text += file.readAll();
        }
        return text;
    }

    WholeSystem system;
    ServerProcess process{"-a"};

private:
    QString keyFile(const QString& user) const { return system.certificates() + "/" + user; }
    void session(const QString& command, const QString& user, const QStringList& arguments)
    {
        runTool("admin-session",
                QStringList{command, system.certificates(), keyFile(user)} + arguments);
    }

    const QStringList m_bus{"--bus", "20022", "--certificates", system.certificates()};
};
