// A proxy for HTTP on 127.0.0.1 that asks for a name and a password.
#pragma once

#include "support/wait_for.h"

#include <QFile>
#include <QProcess>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTemporaryDir>

#include <gtest/gtest.h>

// Once constructed, the proxy accepts connections, or else the test has a recorded failure. It
// runs for as long as the object lives.
class GuardedProxy {
public:
    static constexpr char kUser[] = "admin", kPassword[] = "open-sesame";

    // With further lines of its configuration, a hosts file that it alone reads, and any port
    // unless told.
    explicit GuardedProxy(const QByteArray& settings, const QString& hosts = {},
                          quint16 wantedPort = 0)
    {
        // With port 0 the system picks a free port. The probe has to let go of it before tinyproxy
        // can bind the same one.
        QTcpServer freePort;
        EXPECT_TRUE(freePort.listen(QHostAddress::LocalHost, wantedPort));
        port = freePort.serverPort();
        freePort.close();
        QFile file(m_folder.filePath("tinyproxy.conf"));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write("Port " + QByteArray::number(port) + "\nListen 127.0.0.1\nBasicAuth " + kUser +
                   ' ' + kPassword + '\n' + settings + '\n');
        file.close();
        // With -d the proxy stays in the foreground, so m_process is the proxy itself. The exec
        // after the mount keeps that true for the second way, where the bind mount lies in a mount
        // namespace of its own and other programs still see the real /etc/hosts.
        if (hosts.isEmpty())
            m_process.start("tinyproxy", {"-d", "-c", file.fileName()});
        else
            m_process.start("unshare", {"--mount", "sh", "-c",
                                        "mount --bind \"$0\" /etc/hosts && "
                                        "exec tinyproxy -d -c \"$1\"",
                                        hosts, file.fileName()});
        EXPECT_TRUE(waitFor([this] {
            QTcpSocket socket;
            socket.connectToHost(QHostAddress::LocalHost, port);
            return socket.waitForConnected(100);
        }));
    }
    ~GuardedProxy()
    {
        // Waiting after the kill frees the port before the destructor returns.
        m_process.kill();
        m_process.waitForFinished();
    }

    quint16 port = 0;

private:
    const QTemporaryDir m_folder;
    QProcess m_process;
};
