// The client server's listeners with a toy handler, on free ports of this machine, and the devices
// that talk to them.
//
//     TlsServer server([](ZT::SslSocket*& socket) { ... });
//     TlsPeer device(server);
//     device.send(requestBytes("ZBHB"));
//     EXPECT_EQ(device.read(20), ...);
//
// Both sides need the events of the test's thread, which waitFor() and the peers' calls deliver.
#pragma once

#include "support/test_ca.h"
#include "support/wait_for.h"
#include "transport/ssl_server.h"

#include <QSslSocket>

#include <functional>

class TlsServer {
public:
    // Runs on IO threads. A socket that it leaves in place stays open.
    using Handler = std::function<void(ZT::SslSocket*& socket)>;

    explicit TlsServer(Handler handler, uint ioThreads = 1, uint dedicatedThreads = 1);
    ~TlsServer();

    static TestCa& ca(); // one for all tests of a program
    // Otherwise each certificate may hold any number of connections.
    static inline std::atomic<bool> limitsCertificates{false};
    // Makes the server know what its CA has revoked.
    static void refreshRevocations();

    quint16 port() const { return ZT::SslServer::instance().acceptor()->sslPort(); }
    quint16 highPriorityPort() const
    {
        return ZT::SslServer::instance().acceptor()->highPriorityPort();
    }
};

class TlsPeer {
public:
    explicit TlsPeer(const TlsServer& server, const QString& certificate = "device")
        : TlsPeer(server.port(), certificate)
    {}
    explicit TlsPeer(quint16 port, const QString& certificate = "device");

    void send(const QByteArray& bytes) { m_socket.write(bytes); }
    // Waits for `size` bytes; returns what came.
    QByteArray read(qsizetype size);
    // Waits until the server has ended the connection.
    [[nodiscard]] bool isCutOff(int timeoutMs = 20000);

    QSslSocket& socket() { return m_socket; }

private:
    QSslSocket m_socket;
};

// Of the whole process, as the system counts them.
int openSockets();

// A request header, with `payload` announced in the word that its kind reads.
QByteArray requestBytes(const char (&code)[5], char subType = 0, const QByteArray& payload = {});
