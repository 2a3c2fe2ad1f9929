// Somebody else's TLS server, `openssl s_server`, with a certificate of the test CA.
#pragma once

#include "support/wait_for.h"

#include <QProcess>
#include <QTcpSocket>

#include <gtest/gtest.h>

// The constructor returns once the port accepts connections; if that doesn't happen in time, the
// test fails but the object still exists.
class OpenSslServer {
public:
    // The address is fixed: for tests that have the network to themselves.
    OpenSslServer(const QString& certificateAndKey, const QString& host, quint16 port,
                  const QStringList& options = {})
    {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("LD_LIBRARY_PATH", OPENSSL_LIBRARY_DIR);
        m_process.setProcessEnvironment(environment);
        // Nobody reads the output, so it is discarded and can't fill a pipe and block the server.
        m_process.setStandardOutputFile(QProcess::nullDevice());
        m_process.setStandardErrorFile(QProcess::nullDevice());
        // One base path gives both files: "x/server" becomes x/server.crt and x/server.key.
        m_process.start(OPENSSL_PROGRAM, QStringList{"s_server", "-www", "-accept",
                                                     host + ':' + QString::number(port), "-cert",
                                                     certificateAndKey + ".crt", "-key",
                                                     certificateAndKey + ".key"} +
                                             options);
        // Attempts are refused while the server is still starting, so each one uses a fresh
        // socket. This proves a TCP connection, not a TLS handshake.
        EXPECT_TRUE(waitFor([&] {
            QTcpSocket socket;
            socket.connectToHost(host, port);
            return socket.waitForConnected(1000);
        }));
    }
    ~OpenSslServer()
    {
        // Waiting after the kill makes sure that the process has gone before its QProcess is
        // destroyed.
        m_process.kill();
        m_process.waitForFinished();
    }

private:
    QProcess m_process;
};
