// A message bus server with client certificates and streams, run for one test, and controllers that
// are connected to it.
//
//     NatsServer server;
//     auto controller = server.connect("server");
//     server.stop(); … server.start(); // same port, same streams
#pragma once

#include "messaging/connection.h"
#include "messaging/messaging_controller.h"
#include "support/test_ca.h"

#include <QProcess>
#include <QTemporaryDir>

#include <csignal>

using NatsConnection = NatsHandle<natsConnection, natsConnection_Destroy>;

class NatsServer {
public:
    enum class Permissions { None, AsInstalled };

    // Servers with one CA can stand in for each other.
    explicit NatsServer(std::shared_ptr<TestCa> ca = std::make_shared<TestCa>(),
                        Permissions permissions = Permissions::None);
    ~NatsServer();

    void start();
    void stop();
    void freeze() { signal(SIGSTOP); }
    void thaw() { signal(SIGCONT); }

    TestCa& ca() { return *m_ca; }
    quint16 port() const { return m_port; }
    // With the certificate `name` of the test CA.
    gpb_server::NatsConfiguration configuration(const QString& name = "nats_server") const;

    // Retries every 100 ms, so that tests needn't wait.
    static msg::nats::Intervals quickIntervals();
    // Connected when it returns.
    std::unique_ptr<msg::nats::MessagingController>
    connect(const QString& name = "nats_server") const;
    // Past the system's own code.
    NatsConnection connectPlain(const QString& name = "nats_server") const;
    // A stream that keeps what is published to the subject.
    void createStream(const char* stream, const char* subject) const;

private:
    void signal(int number)
    {
        if (const pid_t id = pid_t(m_process.processId())) // 0 would be the whole process group
            kill(id, number);
    }

    const std::shared_ptr<TestCa> m_ca;
    const Permissions m_permissions;
    QTemporaryDir m_folder;
    quint16 m_port = 0;
    QProcess m_process;
};
