// The consoles' way in: each connection is served on a thread of its own for as long as it lasts.
//
// Nobody keeps the others out. Whoever hasn't shown a session yet has threads apart, by turns of
// the addresses. When all threads for sessions are taken and somebody waits, the console that has
// asked nothing for the longest time is cut off: its session goes on with its next connection. An
// administrator who has more than a few from one machine gives way first, also at work.
#pragma once

#include <QTcpServer>
#include <QTimer>

#include <memory>

class Entrance;

// Listens for consoles. The devices' listeners are ZT::SslServer (transport/ssl_server.h).
class SslServer : public QTcpServer {
public:
    explicit SslServer(QObject* parent);
    ~SslServer() override;

protected:
    void incomingConnection(qintptr descriptor) override;

private:
    void letIn();

    const std::shared_ptr<Entrance> m_entrance;
    QTimer m_nextLook; // for an idle console, while somebody waits
};

// For the end of the process: whoever still sends to a console or waits for it goes on at once.
void cutConsoles();
