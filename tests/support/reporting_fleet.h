// A few devices that talk to `ztxserver -s` through `ztdevice`, with all that the server stands on.
#pragma once

#include "messaging/messaging_controller.h"
#include "runtime/host/files.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/text.h"
#include "support/whole_system.h"

#include <QSslCertificate>

#include <gtest/gtest.h>

#include "transport/trust/serial_number.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

// Not "localhost", which is ::1 on some machines: the servers keep only IPv4 addresses of clients.
inline const QStringList kTls{"--tls", "127.0.0.1:20017"};
inline const QStringList kBus{"--nats", "localhost:20022"};

// On failure the message holds the whole text that was searched, which a bare contains() in an
// EXPECT_TRUE wouldn't show.
inline testing::AssertionResult has(const QString& text, const char* part)
{
    return text.contains(part) ? testing::AssertionSuccess()
                               : testing::AssertionFailure() << text.toStdString();
}

// Clients 101 and 102 with the certificates "one" and "two"; "new" and "booster" belong to nobody.
class Fleet : public WholeSystem {
public:
    // Prepares certificates, rows and the bus connection, but doesn't launch the server: a test
    // can still change the database before it calls start(). The certificates have to be issued
    // first, because addCertificate() reads their files.
    Fleet()
    {
        // The common name has to match the unique_machine_id that addClient() writes: "one" gives
        // machine-one in both places.
        for (const QString name : {"one", "two", "new", "booster"})
            runTestCa({"issue", name, "--cn", "machine-" + name, "--san",
                       fillText("DNS:%1.nats.zephtor", name == "booster" ? "booster" : "client")});
        database.run("INSERT INTO admin.user_clone_group (id, type, name) VALUES (12, 14, 'New');"
                     "INSERT INTO admin.preferences (id) VALUES (1)");
        addClient(101, "one");
        addClient(102, "two");
        // NULL lands unquoted in the SQL, so "new" is stored as a certificate without a client.
        // "booster" gets no row at all.
        addCertificate("NULL", "new");
        msg::nats::loadNatsConfiguration(m_bus, "test");
        EXPECT_TRUE(waitFor([&] { return m_bus.isConnected(); }));
    }

    // One id serves as group, user and generic client. A certificate called `name` must have been
    // issued before, unless withCertificate is false.
    void addClient(int id, const QString& name, bool withCertificate = true)
    {
        database.run(fillText(
            "INSERT INTO admin.user_clone_group (id, type, name) VALUES (%1, 13, 'Lab-%2');"
            "INSERT INTO admin.user (id, ucg_id, name, unique_machine_id, platform, state, "
            "new_user_flag) VALUES (%1, %1, 'Lab-%2', 'machine-%2', 'L', 0, 0);"
            "INSERT INTO public.generic_genericclient (id, zephtor_id) VALUES (%1, %1)",
            id, name));
        if (withCertificate)
            addCertificate(QString::number(id), name);
    }
    // The prefix is added here: pass "x" to store the key committed_x.
    void commitPreference(const char* key, const char* value)
    {
        database.run(fillText("INSERT INTO public.ios_preferences (key, value) "
                              "VALUES ('committed_%1', '%2')",
                              key, value));
    }

    // A further call restarts the server, the old process object being destroyed before the new
    // one is made. The assertions leave just this function, so a caller that must not go on has to
    // check for a fatal failure itself.
    void start()
    {
        server.reset();
        server.emplace("-s");
        ASSERT_TRUE(server->waitForLog("now listening", 60000));
        ASSERT_TRUE(server->waitForLog("request/reply stored in K/V"));
    }

    void publish(const char* subject, const QByteArray& body)
    {
        m_bus.publish({subject, body, nullptr, 0});
    }
    // Lets cycles run until the query gives that.
    testing::AssertionResult comesTo(const QString& query, const QString& value)
    {
        if (cyclesUntil([&] { return database.read(query) == value; }))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << database.read(query).toStdString();
    }
    // Tells the server up to five times that a model update has finished, and checks the condition
    // after a cycle has completed. Needs start() first, since it reads the server's log.
    bool cyclesUntil(const std::function<bool()>& condition)
    {
        for (int cycle = 0; cycle < 5; ++cycle) {
            // Cycles are told apart by counting log lines: with two such lines before the message,
            // the wait ends when a third appears. A wait that times out uses up one of the five
            // attempts, and the condition isn't looked at.
            const auto finished = [&] { return server->log().count("syncData() finished"); };
            const auto before = finished();
            publish(nats_subjects::kServerUpdateModelFinished, "{}");
            if (waitFor([&] { return finished() > before; }) && condition())
                return true;
        }
        return false;
    }

    // What `ztdevice` prints.
    QString ask(const QStringList& road, const QString& identity, const QString& request,
                const char* seconds = "20")
    {
        // The request is split at single spaces, so no argument in it can contain one. A non-zero
        // exit code becomes "no answer", the text that isRefused() compares with.
        QProcess tool;
        tool.start(buildPath("bin/ztdevice"),
                   road +
                       QStringList{"--timeout", seconds, "--identity",
                                   certificates() + "/" + identity, "--ca",
                                   certificates() + "/ca_for_clients.crt"} +
                       request.split(' '));
        EXPECT_TRUE(tool.waitForFinished(60000));
        return tool.exitCode() == 0 ? tool.readAllStandardOutput() : "no answer";
    }
    // No answer, and the log says why: silence on the bus alone might be a slow machine.
    bool isRefused(const QStringList& road, const QString& identity, const QString& request,
                   const char* why)
    {
        // Counted before asking, so that an earlier refusal for the same reason isn't taken for
        // this one. On the bus the tool waits one second instead of 20, as a refusal there shows
        // itself as silence.
        const auto before = server->log().count(why);
        return ask(road, identity, request, road == kBus ? "1" : "20") == "no answer" &&
               waitFor([&] { return server->log().count(why) > before; });
    }

    // Empty until start(); cyclesUntil(), comesTo() and isRefused() dereference it without a
    // check. Members go in reverse order, so the bus connection ends first, then this server, and
    // the WholeSystem base last.
    std::optional<ServerProcess> server;

private:
    // `client` is put into the statement as SQL text: a number or NULL.
    void addCertificate(const QString& client, const QString& name)
    {
        const QByteArray pem = readFileContents(certificates() + "/" + name + ".crt");
        database.run(fillText("INSERT INTO public.ztauth_clientcertificate (client_id, "
                              "serial_number, pem_data) VALUES (%1, %2, '%3')",
                              client, decimalSerialNumber(QSslCertificate(pem)), pem));
    }

    msg::nats::MessagingController m_bus{nullptr};
};

// One line for all devices, such as "101/7=1 102/7=1" for revision 7 with status 1 on both. A row
// with a NULL in one of the three columns drops out, because || then yields NULL and string_agg
// skips it.
inline const char* const kStatuses =
    "SELECT string_agg(user_id || '/' || fileset_revision_id || '=' || "
    "last_status, ' ' ORDER BY user_id, fileset_revision_id) "
    "FROM admin.user_status";
